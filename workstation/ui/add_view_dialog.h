#pragma once

#include <string>
#include <vector>

#include "workstation/ui/form.h"

// Asks for the name of a new custom view; one that is taken is refused.
class CAddViewDlg : public Form {
 public:
  static constexpr int kNameField = 1140;

  explicit CAddViewDlg(std::vector<std::string> taken_names);

  const std::string& GetName() const { return name_; }

 private:
  void Build(FormRows& rows) override;
  void OnInitDialog() override;
  bool OnOK() override;
  bool IsTaken(const std::string& name) const;

  const std::vector<std::string> taken_names_;
  std::string name_;
};
