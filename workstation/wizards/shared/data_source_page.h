#pragma once

#include <string>
#include <utility>
#include <vector>

#include "workstation/ui/form_rows.h"
#include "workstation/wizards/frame/wizard_page.h"

// Asks which take a model is made from: one that is yet to be recorded, the project's current one,
// or a file. Next loads the file, and the page stays when that can't be done.
class DataSourcePage : public CWizardPageDlg {
 public:
  enum class Source { kNewTake, kCurrentTake, kFile };
  struct Choice {
    Source source;
    int id;  // of its radio button
    QString text;
    QString explanation = {};
  };
  struct Controls {
    std::vector<Choice> choices;  // from top to bottom
    int file_field;
    int browse_button;
    // Where Next leads when nothing is to be recorded; 0 for the same page as otherwise.
    int next_id_without_capture = 0;
  };

  // It begins with kNewTake, which leads to the setup's next page.
  DataSourcePage(int id, CWizardMainDlg& frame, Setup setup, Controls controls);

  bool RecordsNewTake() const { return source_ == Source::kNewTake; }

  bool CanLeavePage(bool forward) override;
  void OnLeavePage(bool forward) override;

 protected:
  // The three sources in words that suit any model, with the ids of their radio buttons.
  static std::vector<Choice> PointDataChoices(int new_take, int current_take, int file);

  void BuildPage(FormRows& rows) override;
  // For a page that also decides the routes of others.
  virtual void OnSourceChanged() {}

 private:
  void OnLoadPage() override;
  void Choose(Source source);
  void Browse();

  const Controls controls_;
  const int next_id_with_capture_;
  Source source_ = Source::kNewTake;
  std::string path_;
  std::pair<Source, std::string> used_{Source::kNewTake, ""};  // when the page was left last
};
