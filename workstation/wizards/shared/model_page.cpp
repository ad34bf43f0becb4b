#include "workstation/wizards/shared/model_page.h"

#include <utility>

#include "workstation/base/app_mode.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/widgets.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/views/view.h"

ModelPage::ModelPage(int id, CWizardMainDlg& frame, Slot slot, Setup setup)
    : CWizardPageDlg(id, frame, std::move(setup)), slot_(slot) {
  ticks_.setInterval(100);
  QObject::connect(&ticks_, &QTimer::timeout,
                   [this] { frame_.GetCurrentPage() == this ? OnTick() : ticks_.stop(); });
}

CROSkeleton* ModelPage::GetModelObject() const {
  return GetModel() != nullptr ? FindModelObject(*GetModel()) : nullptr;
}

void ModelPage::ShowTake() {
  frame_.TrackWizardModels(false);
  SetAppMode(AppMode::kEdit);
  frame_.Attach3DView(Item(kViewHost));
  frame_.AttachTimeFrameBar(this);
}

void ModelPage::ShowFrontView() { frame_.ConfigureView(0, C3DView::kFront, false); }
void ModelPage::ShowPerspectiveView() { frame_.ConfigureView(0, C3DView::kUser, true); }

void ModelPage::RunTakeIn() {
  constexpr int kFrames = 10;
  frame_.EnableReconstruction(true);
  if (CurrentFrame != 0 || DocIs3DDataActive()) return frame_.GoToFrame(CurrentFrame);
  const int first =
      static_cast<int>(static_cast<float>(TimelineFrameRate) * DocGet2DFirstFrameTime());
  for (int i = 0; i < kFrames; ++i) frame_.GoToFrame(first + i);
  GetHost().RefreshTimeline();
}

void ModelPage::StartTicks() { ticks_.start(); }

WelcomePage::WelcomePage(int id, CWizardMainDlg& frame, Setup setup, QStringList paragraphs)
    : CWizardPageDlg(id, frame, std::move(setup)), paragraphs_(std::move(paragraphs)) {}

void WelcomePage::BuildPage(FormRows& rows) {
  for (const QString& text : paragraphs_) rows.Add(0, {}, MakeLabel(text))->setWordWrap(true);
}

ReviewPage::ReviewPage(int id, CWizardMainDlg& frame, Slot slot, int next_id)
    : ModelPage(id, frame, slot,
                {.next_id = next_id,
                 .step = "Review",
                 .title = "Review",
                 .subtitle = "Review the result"}) {}

void ReviewPage::BuildPage(FormRows& rows) {
  AddHost(kViewHost);
  SetControlsWidth(176);
  rows.Note(1248, "Perform some motion and check the tracking is working ok.");
  rows.Note(0, "Play the take with the timeline below. Go back if something needs correcting.");
}

void ReviewPage::OnEnterPage(bool) {
  ShowTake();
  ShowPerspectiveView();
  frame_.TrackWizardModels(true);
}

void ReviewPage::OnLeavePage(bool forward) {
  if (!forward) frame_.TrackWizardModels(false);
}
