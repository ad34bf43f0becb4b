#include "workstation/wizards/frame/wizard_displays.h"

#include <QBoxLayout>
#include <QScrollArea>

#include "workstation/doors/doc.h"
#include "workstation/shell/bars/tool_bar.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/objects/registry.h"

namespace {

constexpr int kWizardTakeSeconds = 30;

}  // namespace

WizardDisplays::WizardDisplays(CommandHub& commands)
    : view_3d(new QWidget),
      scene(new C3DPane(C3DPane::Role::kGuest)),
      cameras(new CVideoPane),
      timeline(new CTimeFrameBar),
      preview(new C3DHelperWnd) {
  auto* const tool_bar = new CCustomToolBar(commands, false);
  tool_bar->LoadToolBar(CCustomToolBar::kMainTools);
  tool_bar->setIconSize({Theme::kIconSize, Theme::kIconSize});  // for all to fit beside a page
  auto* const column = new QVBoxLayout(view_3d);
  column->setContentsMargins({});
  column->setSpacing(0);
  // A tool bar that runs out of room has all layouts above it worked out anew, in the midst of
  // their work, and the page's bar would lose its place. A scroll area keeps that from them.
  auto* const strip = new QScrollArea;
  strip->setFrameShape(QFrame::NoFrame);
  strip->setFocusPolicy(Qt::NoFocus);
  strip->setWidgetResizable(true);
  strip->setFixedHeight(tool_bar->sizeHint().height());
  strip->setWidget(tool_bar);
  column->addWidget(strip);
  column->addWidget(scene, 1);
  scene->ShowStatusDialog(false);
  BeginGuestPane(
      {&scene->GetWindow(0), &scene->GetWindow(1), &scene->GetWindow(2), &scene->GetWindow(3)});

  capture_bar.Open();
  capture_bar.HideTakeTitle();
  capture_bar.SetRecordingLength(kWizardTakeSeconds);
  capture_bar.RefreshButtons(DocGetCameraCount() > 0);
  timeline->HideTrajectorizeButton();
  TakeAllBack();
}

WizardDisplays::~WizardDisplays() {
  TakeAllBack();
  EndGuestPane();
}

void WizardDisplays::Lend(QWidget* display, QWidget* host) {
  if (host == nullptr) return display->setParent(&store_);
  host->layout()->addWidget(display);
  host->show();
  display->show();
}

void WizardDisplays::TakeAllBack() {
  for (QWidget* const display : std::initializer_list<QWidget*>{
           view_3d, cameras, capture_bar.GetWindow(), timeline, preview}) {
    Lend(display, nullptr);
  }
}

void WizardDisplays::Render(float time) {
  if (scene->isVisible() && scene->UpdateFrame(time, true) && scene->RenderWindows()) {
    scene->PresentWindows();
  }
  if (preview->isVisible()) {
    preview->Update(time);
    if (preview->Render()) preview->Present();
  }
  if (cameras->isVisible()) cameras->SetTime(time);
}
