/*
 * Lays out what all wizard pages have in common and leaves the controls to each page's BuildPage.
 * Title, subtitle and help link stand on top, below them the pictures beside a scrolling column of
 * controls, and at the bottom a place for the frame's bars. Whether there is a picture is known
 * only after BuildPage, so the widths are settled after it.
 */
#include "workstation/wizards/frame/wizard_page.h"

#include <QBoxLayout>
#include <QCoreApplication>
#include <QDesktopServices>
#include <QFileInfo>
#include <QScrollArea>
#include <QUrl>
#include <utility>

#include "workstation/ui/controls/markup_static.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"
#include "workstation/wizards/frame/drawing.h"
#include "workstation/wizards/frame/wizard_main.h"

namespace {

// Indexed by HeaderPicture, so the order must be that of its enumerators. The null stands for
// kNone, which Build never looks up.
constexpr const char* kHeaderPictures[] = {nullptr, "pictures/wizard.svg",
                                           "pictures/wizard_prop.svg", "pictures/wizard_face.svg"};
constexpr int kLongestLine = 560;  // logical pixels, of text beside a header picture

QWidget* MakeWizardHost() {
  auto* const host = new QWidget;
  (new QVBoxLayout(host))->setContentsMargins({});
  return host;
}

}  // namespace

// The title is read before setup is moved from, because the base class is initialized ahead of the
// members.
CWizardPageDlg::CWizardPageDlg(int id, CWizardMainDlg& frame, Setup setup)
    : Form(id, setup.title), frame_(frame), setup_(std::move(setup)) {}

void CWizardPageDlg::SetNextId(int id) {
  setup_.next_id = id;
  frame_.ShowSteps();
}

void CWizardPageDlg::Build(FormRows& rows) {
  rows.Add(kTitle, {}, MakeLabel(setup_.title, Theme::Role::kTitle));
  rows.Add(kSubtitle, {}, MakeLabel(setup_.subtitle))->setWordWrap(true);
  auto* const link =
      rows.Add(kHelpLink, {}, new CMarkupStatic("<a href=\"help\">Click for more information</a>"));
  QObject::connect(link, &QLabel::linkActivated, rows.Edited([this] { OpenHelp(); }));

  auto* const body = rows.Add(0, {}, new QWidget, true);
  auto* const pictures = new QWidget;
  auto* const controls = new QWidget;
  auto* const scroller = new QScrollArea;
  scroller->setFrameShape(QFrame::NoFrame);
  scroller->setFocusPolicy(Qt::NoFocus);
  // Lets the controls follow the width of the scroll area instead of keeping their own size.
  scroller->setWidgetResizable(true);
  scroller->setWidget(controls);
  auto* const line = new QHBoxLayout(body);
  line->setContentsMargins(0, Theme::kStep, 0, 0);
  line->setSpacing(Theme::kGroupGap);
  line->addWidget(pictures, 1);
  line->addWidget(scroller, 1);
  bar_host_ = rows.Add(0, {}, MakeWizardHost());
  bar_host_->hide();

  FormRows picture_rows(*this, pictures);
  FormRows control_rows(*this, controls);
  // Points to a local of this function, so AddHost and AddPicture work only until BuildPage
  // returns; after that the pointer is null again.
  picture_rows_ = &picture_rows;
  if (setup_.header_picture != HeaderPicture::kNone) {
    AddPicture(0, new WizardDrawing(kHeaderPictures[static_cast<int>(setup_.header_picture)]));
    // Set ahead of BuildPage, so a page that calls SetControlsWidth itself still has the last
    // word.
    SetControlsWidth(kLongestLine);
  }
  BuildPage(control_rows);
  picture_rows_ = nullptr;

  if (!has_picture_) pictures->hide();
  if (has_picture_) {
    controls->setContentsMargins(0, 0, Theme::kStep, 0);  // off the scroll bar
    // The controls get a fixed width and the pictures all the rest: with the default of 264, a
    // body 1000 pixels wide leaves 736 for them, less the gap.
    scroller->setFixedWidth(controls_width_);
  }
  SetHelpFile(setup_.help_file);
}

void CWizardPageDlg::OnLoad() {
  OnLoadPage();
  // Comes after OnLoadPage, so the buttons reflect what the page has just worked out. A page that
  // isn't the current one must not change them.
  if (frame_.GetCurrentPage() == this) frame_.ShowNavigation();
}

void CWizardPageDlg::AddHost(int id) { AddPicture(id, MakeWizardHost()); }

void CWizardPageDlg::AddPicture(int id, QWidget* picture, bool grows) {
  picture_rows_->Add(id, {}, picture, grows);
  has_picture_ = true;
}

QWidget* CWizardPageDlg::AddChoicePanel(FormRows& rows) {
  auto* const panel = rows.Add(0, {}, new QWidget);
  panel->setContentsMargins(2 * Theme::kPanelMargin, 0, 0, Theme::kControlGap);
  return panel;
}

// Takes the name by value, so Build can pass setup_.help_file itself. The link has to exist
// already, which is why Build calls this at its end.
void CWizardPageDlg::SetHelpFile(std::string name) {
  setup_.help_file = std::move(name);
  ShowItem(kHelpLink, QFileInfo(GetHelpPath()).isFile());
}

void CWizardPageDlg::OpenHelp() const {
  if (QDesktopServices::openUrl(QUrl::fromLocalFile(GetHelpPath()))) return;
  GetPrompt().Tell("No browser could be started for " + GetHelpPath().toStdString() + ".");
}

QString CWizardPageDlg::GetHelpPath() const {
  return QCoreApplication::applicationDirPath() + "/Help/" + ToQt(setup_.help_file);
}
