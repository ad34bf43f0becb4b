#pragma once

#include <string>

#include "workstation/ui/form.h"

// Collects what a merge of two calibrations over a common take would need. Nothing is merged.
class CCalibMergeDlg : public Form {
 public:
  CCalibMergeDlg() : Form(381, "Calib Merge") {}

  bool uses_current_calibration = false;  // as the first, in place of its file
  std::string first_file;
  std::string second_file;
  std::string common_take;
  int points = 5000;
  int iterations = 100;

 private:
  void Build(FormRows& rows) override;
  void OnInitDialog() override { SetItemText(kOkButton, "&Merge"); }
};
