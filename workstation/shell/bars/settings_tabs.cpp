/*
 * Holds the settings pages as tabs and passes their settings to and from an archive. AddPage
 * appends to pages_ and tabs_ alike and DestroyPages empties both, so the index of a tab is also
 * that of its page. SerializePages goes over the pages twice, since the additions of all of them
 * stand behind the last block.
 */
#include "workstation/shell/bars/settings_tabs.h"

#include <QScrollArea>
#include <QScrollBar>
#include <QTabWidget>
#include <optional>
#include <utility>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/settings_block.h"

namespace {

// Always wide enough for its page.
class PageScroller : public QScrollArea {
 public:
  explicit PageScroller(QWidget* page) {
    setWidget(page);
    setWidgetResizable(true);
    setFrameShape(NoFrame);
    setFocusPolicy(Qt::NoFocus);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  }

  QSize minimumSizeHint() const override {
    // Nothing scrolls sideways, so the room for the vertical bar is counted even while it is
    // hidden: a page of 300 and a bar of 16 ask for 316.
    return {widget()->minimumSizeHint().width() + verticalScrollBar()->sizeHint().width(),
            QScrollArea::minimumSizeHint().height()};
  }
  QSize sizeHint() const override {
    return {minimumSizeHint().width(), widget()->sizeHint().height()};
  }
};

}  // namespace

CToolTabDlg::CToolTabDlg(QWidget* parent)
    : DockPane("Settings", Qt::RightDockWidgetArea, parent), tabs_(new QTabWidget) {
  constexpr int kLeastWidth = 166;
  tabs_->setObjectName("5000");
  tabs_->setUsesScrollButtons(false);
  setWidget(tabs_);
  titleBarWidget()->setMinimumWidth(kLeastWidth);
}

CToolTabDlg::~CToolTabDlg() { DestroyPages(); }

void CToolTabDlg::AddPage(const QString& title, std::unique_ptr<CToolPageDlg> page) {
  pages_.push_back(std::move(page));
  tabs_->addTab(new PageScroller(pages_.back()->Open()), title);
}

void CToolTabDlg::DestroyPages() {
  // pages_ is empty before anything is deleted, so a lookup made meanwhile finds no page. The
  // local vector keeps the page objects alive until their widgets are gone.
  const std::vector<std::unique_ptr<CToolPageDlg>> pages = std::exchange(pages_, {});
  while (tabs_->count() > 0) delete tabs_->widget(0);
}

CToolPageDlg* CToolTabDlg::FindPage(SettingsPage id) const {
  for (const auto& page : pages_) {
    if (page->GetPageId() == id) return page.get();
  }
  return nullptr;
}

CToolPageDlg* CToolTabDlg::GetPage(int tab) const {
  return tab >= 0 && tab < std::ssize(pages_) ? pages_[tab].get() : nullptr;
}

void CToolTabDlg::NotifyPages(SettingsPage id, bool reset) {
  for (const auto& page : pages_) {
    if (id == SettingsPage::kAll || id == page->GetPageId()) page->UpdatePage(reset);
  }
}

void CToolTabDlg::SerializePages(CMoCapArchive& archive) {
  std::optional<SettingsBlockError> damage;
  const auto serialize = [&](const auto& work) {
    for (const auto& page : pages_) {
      // Only a SettingsBlockError is put off; another exception ends the run at once.
      try {
        work(*page);
      } catch (const SettingsBlockError& error) {
        damage = error;  // The other pages have theirs all the same.
      }
    }
  };
  serialize([&](CToolPageDlg& page) {
    if (archive.IsStoring()) page.Store();
    page.SerializePage(archive);
  });
  if (archive.IsStoring() || archive.BytesLeft() > 0) {
    constexpr int32_t kVersion = 1;
    serialize([&](CToolPageDlg& page) {
      SerializeSettingsBlock(archive, kVersion,
                             [&](StoredSettings& fields) { page.SerializeAdditions(fields); });
      if (archive.IsLoading()) page.Load();
    });
  }
  // Thrown once each page has had its turn. When several are damaged, the last error is the one
  // that gets out.
  if (damage) throw *damage;
}
