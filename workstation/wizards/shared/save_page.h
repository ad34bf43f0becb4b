#pragma once

#include <string>

#include "workstation/doors/host.h"
#include "workstation/wizards/shared/model_page.h"

// The last page of a model's wizard. Finish writes the files that the user asks for, and the model
// joins the project; a file whose dialog is cancelled is left out. When one can't be written, the
// page says why and stays.
class SavePage : public ModelPage {
 public:
  struct Controls {
    DataKind kind;  // of the file
    int name_field;
    int comment_field;
    int save_box;
    QString save_text;
    bool needs_free_name = true;  // one that no model of the project has
  };

  // Its step is "Save".
  SavePage(int id, CWizardMainDlg& frame, Slot slot, QString title, QString subtitle,
           Controls controls);

  static constexpr int kOriginalNote = 1660;

  void OnEnterPage(bool forward) override;
  bool CanLeavePage(bool forward) override;
  void OnLeavePage(bool forward) override;

 protected:
  void BuildPage(FormRows& rows) override;
  void OnLoadPage() override;
  // After the model's file. False, with a message, when one can't be written.
  virtual bool SaveOtherFiles() { return true; }
  // Date, time and title as a name that is free in the folder of the takes.
  static std::string ProposeFile(const std::string& title, const std::string& extension);

 private:
  bool AcceptName() const;
  // False when it can't be written, or the name that the dialog ends with is refused.
  bool SaveModelFile();

  const Controls controls_;
  std::string name_;
  std::string comment_;
  bool saves_model_ = true;
  std::string path_;  // empty when Finish hasn't written the model
};
