#pragma once

#include <QFileDialog>
#include <memory>
#include <optional>

#include "workstation/ui/file_request.h"
#include "workstation/ui/form.h"

// Qt's file dialog with a panel of our options below the files. Callers go through
// Prompt::ChooseFile.
class CCustomFileDialog : public QFileDialog {
 public:
  CCustomFileDialog(FileRequest request, QWidget* parent);

  // With the user's choices, once the dialog was accepted.
  const FileRequest& GetRequest() const { return request_; }

  void accept() override;

 private:
  void Propose(const QString& path);
  void FollowFilter();
  void AddPanel();
  void ShowOptions(int filter);  // of an export
  void FollowName();
  void Tidy();
  int GetChosenFilter() const;
  QStringList GetNamedFiles() const;
  // The filter that the name itself chooses, where it may.
  std::optional<int> FindTypedFilter(const QString& path) const;
  QString WithExtension(const QString& path) const;
  bool MayBeSavedAs(const QString& path);

  FileRequest request_;
  int proposal_;  // the filter whose proposal was made last
  std::unique_ptr<Form> panel_;
};
