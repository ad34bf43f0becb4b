#pragma once

#include <memory>
#include <vector>

#include "workstation/shell/bars/dock_pane.h"
#include "workstation/ui/tool_page.h"

class QTabWidget;

// The "Settings" panel: one tab for each page. A page that is too long scrolls.
class CToolTabDlg : public DockPane {
 public:
  explicit CToolTabDlg(QWidget* parent = nullptr);
  ~CToolTabDlg() override;

  // Behind those that are there.
  void AddPage(const QString& title, std::unique_ptr<CToolPageDlg> page);
  void DestroyPages();

  // Both null when there is no such page.
  CToolPageDlg* FindPage(SettingsPage id) const;
  CToolPageDlg* GetPage(int tab) const;

  // Calls UpdatePage of the page, or of all for kAll.
  void NotifyPages(SettingsPage id, bool reset);
  // In the order of the tabs: the pages' blocks, then their additions, which older files don't have
  // and older programs don't read. A page that throws ends it.
  void SerializePages(CMoCapArchive& archive);

 private:
  QTabWidget* const tabs_;
  std::vector<std::unique_ptr<CToolPageDlg>> pages_;
};
