#pragma once

#include "workstation/doors/host.h"
#include "workstation/ui/form.h"

class CMoCapArchive;
class StoredSettings;

// A page of the "Settings" panel. Its settings usually live in its subsystem; the page shows,
// resets and stores them. Enter and Escape never close it, and the main window's keys work on it.
class CToolPageDlg : public Form {
 public:
  explicit CToolPageDlg(SettingsPage page) : Form(static_cast<int>(page)) {}

  SettingsPage GetPageId() const { return static_cast<SettingsPage>(GetId()); }

  // Shows the present settings; with `reset` they get their defaults first.
  virtual void UpdatePage(bool /*reset*/) {}
  // Loads or stores the page's block of the project file. Storing leaves the page as it is.
  virtual void SerializePage(CMoCapArchive& /*archive*/) {}
  // The same for what that block has no room for: older programs take whatever follows its last
  // field for the next page's. These blocks stand behind those of all pages, and may grow.
  virtual void SerializeAdditions(StoredSettings& /*fields*/) {}

 protected:
  // The project is modified when its file would have other blocks afterwards.
  void RunEdit(const std::function<void()>& work) override;
};
