#pragma once

#include <string>

#include "workstation/ui/form.h"

// Shows an item's file and lets its title and comments be edited. It knows nothing of the document:
// the caller fills it, runs it with DoModal and stores the two texts after OK.
class CFilePropDlg : public Form {
 public:
  enum Control : int { kTitle = 1478, kComments = 1479, kFile = 1481 };

  CFilePropDlg() : Form(332, "Properties") {}

  std::string file;
  std::string title;
  std::string comments;

 private:
  void Build(FormRows& rows) override;
  void OnInitDialog() override;
};
