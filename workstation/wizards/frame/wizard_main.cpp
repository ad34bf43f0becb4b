/*
 * Runs one wizard at a time over the workstation's shared state. Create makes the pages, saves
 * what the run will change and opens the window; Turn then leads from page to page by their ids,
 * asking the page that is left first. A run ends through Finish, which keeps the models, or
 * Abandon, which drops them and restores more settings, and both close with EndRun. A set window_
 * marks a run, and displays_ and current_ are there to be used only during one. The model slots
 * are shared between the pages, the scene and the tracker.
 */
#include "workstation/wizards/frame/wizard_main.h"

#include <QPushButton>
#include <algorithm>
#include <set>
#include <utility>

#include "workstation/base/log.h"
#include "workstation/base/timeline_values.h"
#include "workstation/calibration-modules/wand/wand_module.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/cameras/windows/camera_page.h"
#include "workstation/document/recording_of_take.h"
#include "workstation/document/undo_action.h"
#include "workstation/reconstruction/capture_space.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/shell/bars/tool_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"
#include "workstation/ui/prompt.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/markers.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/wizards/frame/take_files.h"
#include "workstation/wizards/frame/wizard_displays.h"
#include "workstation/wizards/frame/wizard_window.h"

namespace {

using Slot = CWizardMainDlg::Slot;
// Abandon empties exactly these slots. One that was missing here would keep its model beyond a
// cancelled run.
constexpr Slot kWizardSlots[] = {Slot::kSkeleton, Slot::kRigidBody, Slot::kFaceTemplate};

// Null when there is no such page, which each caller checks.
CLMCamParamPageDlg* FindCamerasPage() {
  return dynamic_cast<CLMCamParamPageDlg*>(FindSettingsPage(SettingsPage::kCameras));
}

}  // namespace

CWizardMainDlg::CWizardMainDlg(CMainFrame& main_frame, PageMaker make_pages)
    : main_frame_(main_frame), make_pages_(std::move(make_pages)) {}

// Does nothing unless a wizard is still open. The class is named because a destructor reaches no
// override of a derived class.
CWizardMainDlg::~CWizardMainDlg() { CWizardMainDlg::Abandon(); }

// --- The start ---

bool CWizardMainDlg::Create(int start_page_id, const QString& title) {
  if (window_ != nullptr) return false;
  make_pages_(*this, pages_);
  // The pages are there before the window, so a wrong start id or cameras that won't stop can
  // still end the start with no window opened and no state saved.
  if (LookUp(start_page_id) == nullptr) {
    pages_.clear();
    return false;
  }
  if (!SetCamerasRunning(false)) {
    pages_.clear();
    return false;
  }
  // Comes before the next line, which overwrites one of the saved values.
  SaveState();
  CVideoPane::ShowAll = true;

  const auto on_button = [this](int id) {
    RunGuarded([=, this] {
      // The window is deleted late, so a press can still arrive when the run is over.
      if (window_ == nullptr) return;
      // Nearly every step of a calibration changes the cameras, and so does its end.
      if (kept_cameras_ && !MayChangeCameras()) return;
      if (id == kExit) Exit();
      if (id == kFinish) Finish();
      if (id == kNext || id == kBack) Turn(id == kNext);
    });
  };
  window_ = new WizardWindow(&main_frame_, title, on_button);
  displays_ = std::make_unique<WizardDisplays>(main_frame_.GetCommands());
  main_frame_.SetWizardFrame(this);

  // Needs the displays made above, and brings their camera views up to date before the first page
  // borrows them.
  RefreshViews();
  CReconstruct3D::Stop();
  ShowRenderObjectType(RenderType::kSkeleton, false);
  DocRemove3DMarkerFrame(-1);
  main_frame_.StopPlayback();
  GoToFrame(0);
  // The id was looked up successfully above and window_ is set by now, so FindPage returns a page
  // here. It is entered before the window is shown, which therefore appears complete.
  Enter(*FindPage(start_page_id), true);
  window_->show();
  window_->activateWindow();
  return true;
}

QWidget* CWizardMainDlg::GetWindow() const { return window_; }

// Marks the run as one that changes the cameras. From then on the buttons ask MayChangeCameras
// first, cancelling puts the kept setups back, and finishing doesn't return to the former mode.
void CWizardMainDlg::KeepCameras() {
  if (CLMCamParamPageDlg* const page = FindCamerasPage()) page->GetValues().KeepSetups(true);
  kept_cameras_.emplace();
}

void CWizardMainDlg::SaveState() {
  CLMCamParamPageDlg* const cameras = FindCamerasPage();
  saved_ = {.tracking = GetTracker().IsRunning(),
            .mode = CurrentAppMode,
            .shows_trajectories = DocIs3DDataActive(),
            .take = GetFileOfPlayedTake(),
            .frame = CurrentFrame,
            .show_all = CVideoPane::ShowAll,
            .video_type = cameras != nullptr ? cameras->GetValues().shown.settings.video_type
                                             : GetCommonCameraSettings().video_type,
            .space = CurrentCaptureSpace,
            .reconstruction = GetReconstructionSettings(),
            .limits = GetCaptureVolumeLimits()};
  // The first place without a camera ends the loop. Types are stored by the camera's id, so they
  // still fit if the places change.
  for (int place = 0; const auto camera = GetPhysicalCamera(place); ++place) {
    const auto* const bound = dynamic_cast<const CLumoraCam*>(camera.get());
    if (bound != nullptr) saved_.video_types[bound->GetId()] = bound->GetSettings().video_type;
  }
}

// --- Pages ---

CWizardPageDlg* CWizardMainDlg::LookUp(int id) const {
  const auto found = std::ranges::find(pages_, id, &CWizardPageDlg::GetId);
  if (found != pages_.end()) return found->get();
  // An id of 0 stands for no page and is an ordinary answer at either end of a route, so it isn't
  // logged.
  if (id != 0 && !pages_.empty()) LogError("The wizards have no page %d.", id);
  return nullptr;
}

// Unlike LookUp, this opens the page's window on the first visit. Planning a route or listing
// steps uses LookUp and so builds no windows.
CWizardPageDlg* CWizardMainDlg::FindPage(int id) {
  CWizardPageDlg* const page = window_ != nullptr ? LookUp(id) : nullptr;
  if (page != nullptr && !page->HasWindow()) window_->AddPage(page->Open());
  return page;
}

CWizardPageDlg* CWizardMainDlg::SetPageNextId(int id, int next_id) {
  CWizardPageDlg* const page = LookUp(id);
  if (page != nullptr) page->SetNextId(next_id);
  return page;
}

void CWizardMainDlg::Next() { Turn(true); }
void CWizardMainDlg::Back() { Turn(false); }

void CWizardMainDlg::Turn(bool forward) {
  CWizardPageDlg& left = *current_;
  // Asked twice, before and after the page is left, so it is a function and not a value.
  const auto target_id = [&] { return forward ? left.GetNextId() : left.GetPreviousId(); };
  // Before CanLeavePage, which can then judge what the controls show now.
  left.Store();
  if (LookUp(target_id()) == nullptr || !left.CanLeavePage(forward)) return;
  main_frame_.StopPlayback();
  left.OnLeavePage(forward);
  // The displays come back before the next page borrows them, and before that page's window is
  // shown.
  displays_->TakeAllBack();
  // Leaving may have changed the route.
  CWizardPageDlg* const page = FindPage(target_id());
  // OnLeavePage has already run, so a route that now ends nowhere enters the same page again to
  // set it up anew.
  if (page == nullptr) return Enter(left, false);
  left.GetWindow()->hide();
  // Set only on the way forward, so Back retraces the way that was taken. When page 1 leads
  // straight to page 3, Back on 3 returns to 1 and not to a skipped page 2.
  if (forward) page->previous_id_ = left.GetId();
  Enter(*page, forward);
}

// The page becomes the current one first, since its OnEnterPage may call functions here that go by
// current_. Load follows OnEnterPage, so the controls show what that has set, and only then is the
// page shown.
void CWizardMainDlg::Enter(CWizardPageDlg& page, bool forward) {
  current_ = &page;
  // A next id of 0 makes a page the last one, where Finish takes the place of Next.
  const bool is_last = page.GetNextId() == 0;
  window_->GetButton(kNext).setVisible(!is_last);
  window_->GetButton(kFinish).setVisible(is_last);
  ShowSteps();
  page.OnEnterPage(forward);
  page.Load();
  page.GetWindow()->show();
  QPushButton& onward = window_->GetButton(is_last ? kFinish : forward ? kNext : kBack);
  // Space must never find the exit button in place of one that is disabled.
  onward.isEnabled() ? onward.setFocus() : window_->setFocus();
}

// Needs a current page. A busy page disables all four buttons, Exit included. Next and Finish are
// never enabled together, because they ask for opposite next ids.
void CWizardMainDlg::ShowNavigation() {
  const bool may_leave = !current_->IsBusy();
  const bool may_go_on = may_leave && current_->MayGoOn();
  window_->GetButton(kBack).setEnabled(may_leave && current_->GetPreviousId() != 0);
  window_->GetButton(kNext).setEnabled(may_go_on && current_->GetNextId() != 0);
  window_->GetButton(kFinish).setEnabled(may_go_on && current_->GetNextId() == 0);
  window_->GetButton(kExit).setEnabled(may_leave);
  QPushButton* const next = current_->GetNextButton();
  // A page can name a control of its own as the next thing to press. Otherwise it is the button
  // that leads on.
  window_->PointOut(
      next != nullptr ? *next : window_->GetButton(current_->GetNextId() != 0 ? kNext : kFinish));
}

QPushButton* CWizardMainDlg::GetBackButton() const { return &window_->GetButton(kBack); }

// Builds the list of steps from the route as it stands now: first back from the current page, then
// on from it. Neighbouring pages with the same step share one entry, so pages with "Source",
// "Create", "Create" and "Labels" give three steps.
void CWizardMainDlg::ShowSteps() {
  if (current_ == nullptr) return;
  QStringList steps;
  std::set<const CWizardPageDlg*> listed;  // a route may lead in a circle
  for (auto* page = current_; page != nullptr && listed.insert(page).second;
       page = LookUp(page->GetPreviousId())) {
    // On an empty list value(0) is an empty string, which equals no real step, so the first one is
    // added.
    if (!page->GetStep().isEmpty() && steps.value(0) != page->GetStep()) {
      steps.prepend(page->GetStep());
    }
  }
  // Taken between the two walks, while the current step is the last in the list. After "Source",
  // "Layout", "Create" it is 2.
  const int present = static_cast<int>(steps.size()) - 1;
  // The set of listed pages carries over from the walk back, so a page that was passed there ends
  // this walk.
  for (auto* page = LookUp(current_->GetNextId()); page != nullptr && listed.insert(page).second;
       page = LookUp(page->GetNextId())) {
    if (!page->GetStep().isEmpty() && steps.value(steps.size() - 1) != page->GetStep()) {
      steps.append(page->GetStep());
    }
  }
  window_->ShowSteps(steps, present);
}

// --- The end ---

bool CWizardMainDlg::Exit() {
  // True means that no wizard is open any more, so it also holds when there was none.
  if (window_ == nullptr) return true;
  if (!GetPrompt().Confirm("Are you sure you want to exit the wizard?")) return false;
  Abandon();
  return true;
}

// The way out without a result. Tracking stops before the models go, and the saved settings return
// before EndRun clears the run's data.
void CWizardMainDlg::Abandon() {
  if (window_ == nullptr) return;
  TrackWizardModels(false);
  // Guarded, so that a page that fails here can't keep the rest from being cleaned up.
  RunGuarded([this] { current_->OnCancelPage(); });
  if (cModuleCorvCalibration* const wand = DocGetWandModule()) wand->DiscardEngine();
  RemoveScratchTakes();
  for (const Slot slot : kWizardSlots) SetWizardModel(slot, nullptr);
  RestoreState();
  EndRun();
}

void CWizardMainDlg::RestoreState() {
  // First, since each space has its own residual. That of faces hides a body's markers or doubles
  // them.
  SetCaptureSpace(saved_.space);
  // The residual is restored after every cancelled run. The other reconstruction settings follow
  // below only if the cameras were kept.
  ReconstructionSettings settings = GetReconstructionSettings();
  settings.residual = saved_.reconstruction.residual;
  SetReconstructionSettings(settings);
  SetCaptureVolumeLimits(saved_.limits);

  if (kept_cameras_) {
    settings = saved_.reconstruction;
    // This one belongs to what is shown, cameras or a take.
    settings.synchronisation = GetReconstructionSettings().synchronisation;
    SetReconstructionSettings(settings);
    kept_cameras_->Restore();
    // EndRun sees this as a run without kept cameras, so a cancelled calibration does return to
    // the former mode.
    kept_cameras_.reset();
    ShowCameraStatus();
  }
  // The markers at hand stand where the wizard's calibration had put them.
  DocRemove3DMarkerFrame(-1);
  // Abandon has emptied the slots by now, so a tracker that ran before starts again without a
  // newcomer.
  TrackWizardModels(saved_.tracking);
}

void CWizardMainDlg::RestoreVideoTypes() const {
  SetCameraImageMode(-1, false);
  for (int place = 0; const auto camera = GetPhysicalCamera(place); ++place) {
    const auto saved = saved_.video_types.find(camera->GetId());
    // A camera that wasn't there at the start, or whose type couldn't be read then, gets the
    // common type saved beside the others.
    SetCameraVideoType(place,
                       saved != saved_.video_types.end() ? saved->second : saved_.video_type);
  }
}

// Stores and asks the page just as Turn does, and a refusal leaves the wizard open. Unlike
// Abandon, it doesn't restore the capture space, the reconstruction settings or the volume limits.
void CWizardMainDlg::Finish() {
  current_->Store();
  if (!current_->CanLeavePage(true)) return;
  ShowFinishedModels();
  current_->OnLeavePage(true);
  if (cModuleCorvCalibration* const wand = DocGetWandModule()) wand->DiscardEngine();
  RemoveScratchTakes();
  // Emptied directly and not through SetWizardModel, which would take a model that the document
  // doesn't hold out of the scene.
  models_ = {};
  EndRun();
}

// Changes how the results are drawn once the wizard's pages are gone. It needs the slots still
// filled, and an empty one is passed over.
void CWizardMainDlg::ShowFinishedModels() {
  if (CROSkeleton* const skeleton = ShowWizardModel(Slot::kSkeleton)) skeleton->masks.bones = 0;
  if (CROSkeleton* const body = ShowWizardModel(Slot::kRigidBody)) {
    body->masks.bones = MaskOf(0);
    body->masks.label = MaskOf(kAllWindows);
  }
  if (CROSkeleton* const face = ShowWizardModel(Slot::kFaceTemplate)) {
    face->masks.markers = face->masks.bones = 0;
  }
}

// The common end of both ways out. It needs window_, displays_ and the pages, and leaves all of
// them empty for the next Create.
void CWizardMainDlg::EndRun() {
  window_->hide();
  // First of all the main window lets go of this frame, whose displays vanish below.
  main_frame_.SetWizardFrame(nullptr);
  main_frame_.StopPlayback();
  for (const auto& page : pages_) page->OnEndWizard();
  // The next step is where the user came from. But a calibration leads to the cameras it is for.
  if (!kept_cameras_) SetAppMode(saved_.mode);
  main_frame_.ClearSelection();
  SelectTool(Tool::kSelect);
  RestoreVideoTypes();
  CVideoPane::ShowAll = saved_.show_all;
  MarkersOnTop = false;
  WandOverlayMode = WandOverlay::kOff;
  ExpectedObjectCount = -1;

  // The displays must leave the pages' windows before the pages are destroyed, and current_ must
  // not point to a page that is gone.
  displays_->TakeAllBack();
  current_ = nullptr;
  pages_.clear();
  displays_.reset();
  if (CLMCamParamPageDlg* const page = FindCamerasPage()) page->GetValues().KeepSetups(false);
  kept_cameras_.reset();
  original_.reset();
  // window_ is null at once, so the run counts as over. The widget itself is deleted later,
  // because this may be running inside the handler of one of its buttons.
  std::exchange(window_, nullptr)->deleteLater();

  // Asks for the mode after it was set above, so trajectories are played again only if the run
  // ended in edit mode and there is still a 3D take.
  const bool has_trajectories = CurrentAppMode == AppMode::kEdit && DocGet3DTakeCount(true) > 0;
  if (saved_.shows_trajectories && has_trajectories) DocPlay(PlayedData::k3D);
  DocFollowPlayedTake();
  DocRebuildActiveCameras();  // with their reconstruction, which wizards turn on and off
  main_frame_.RefreshViews(CurrentAppMode);
  // The timeline begins anew with another take only.
  GetFileOfPlayedTake() == saved_.take
      ? GoToFrame(std::clamp<int>(saved_.frame, RangeStart, RangeEnd))
      : main_frame_.RefreshTimeline();
  NoteChange(Change::kProject);  // a wizard may have changed anything
}

// --- What pages borrow ---

void CWizardMainDlg::Attach3DView(QWidget* host) { displays_->Lend(displays_->view_3d, host); }
void CWizardMainDlg::AttachCameraViews(QWidget* host) { displays_->Lend(displays_->cameras, host); }

void CWizardMainDlg::AttachCameraControlBar(CWizardPageDlg* page) {
  // A null page takes the bar back into the store, and the same goes for the time frame bar below.
  displays_->Lend(displays_->capture_bar.GetWindow(), page != nullptr ? page->bar_host_ : nullptr);
}

void CWizardMainDlg::AttachTimeFrameBar(CWizardPageDlg* page) {
  displays_->Lend(displays_->timeline, page != nullptr ? page->bar_host_ : nullptr);
}

void CWizardMainDlg::AttachTemplatePreview(QWidget* host) {
  displays_->Lend(displays_->preview, host);
  if (host == nullptr) return;
  // The preview is set up by the current page's id, so the page that borrows it must be the
  // current one already.
  displays_->preview->SetPageView(current_->GetId());
  displays_->preview->SetPagePose(current_->GetId());
  displays_->preview->SetPageHighlight(current_->GetId());
}

CVideoPane& CWizardMainDlg::GetCameraViews() { return *displays_->cameras; }
CCameraControlDlg& CWizardMainDlg::GetCameraControlBar() { return displays_->capture_bar; }
C3DHelperWnd& CWizardMainDlg::GetTemplatePreview() { return *displays_->preview; }

C3DWnd* CWizardMainDlg::GetViewWindow(int index) {
  return index >= 0 && index < kSceneWindowCount ? &displays_->scene->GetWindow(index) : nullptr;
}

// Here view is a place in the window's list, not an id. A window or place out of range changes
// nothing.
void CWizardMainDlg::ConfigureView(int window, int view, bool perspective) {
  C3DWnd* const target = GetViewWindow(window);
  if (target == nullptr || view < 0 || view >= std::ssize(target->GetViews())) return;
  C3DView& chosen = *target->GetViews()[view];
  chosen.SetPerspective(perspective);
  target->SelectView(chosen.GetId());
}

void CWizardMainDlg::SetViewLayout(int layout) {
  displays_->scene->SetLayout(ScenePane::Layout{layout});
}

void CWizardMainDlg::EnableHostedControl1035(bool enable) {
  // Does nothing between runs, when there are no displays.
  if (displays_ != nullptr) displays_->capture_bar.RefreshButtons(enable);
}

// --- The workstation ---

void CWizardMainDlg::SelectTool(Tool tool) {
  constexpr std::pair<Tool, Command> kButtons[] = {
      {Tool::kSelect, Command::kSelectTool}, {Tool::kMove, Command::kMoveTool},
      {Tool::kRotate, Command::kRotateTool}, {Tool::kScale, Command::kScaleTool},
      {Tool::kAssign, Command::kAssignTool}, {Tool::kMeasure, Command::kMeasureTool},
      {Tool::kTarget, Command::kTargetTool},
  };
  // Goes through the tool bar's command, as a press on its button would. A tool that isn't in the
  // table changes nothing.
  for (const auto& [known, button] : kButtons) {
    if (known == tool) CCustomToolBar::ApplyCommand(button, true);
  }
}

void CWizardMainDlg::EnableReconstruction(bool on) {
  // Turning it on with no camera present stops it instead.
  const bool starts = on && DocGetCameraCount() > 0;
  starts ? CReconstruct3D::Start() : CReconstruct3D::Stop();
  SceneDirty = true;
}

bool CWizardMainDlg::SetCamerasRunning(bool on) {
  // Cameras that are already in the wanted state count as success and aren't touched.
  return on == CamerasRunning || StartStopAllCameras(on);
}

void CWizardMainDlg::GoToFrame(int index) { Timeline::Get().SetCurrentFrame(index); }

// --- The models under construction ---

void CWizardMainDlg::SetWizardModel(Slot slot, std::shared_ptr<CSkeleton2> model) {
  const auto former = std::exchange(models_.at(static_cast<int>(slot)), std::move(model));
  // The slot holds the new model by now, so setting the same one again counts as no change.
  if (former == nullptr || former == GetWizardModel(slot)) return;
  // A model that the document has taken over keeps its place in the scene, the selection and the
  // undo steps.
  if (std::ranges::count(DocHoldSkeletons(), former) > 0) return;
  // The tracker may have this model as its newcomer, so it stops before the model's traces are
  // removed.
  TrackWizardModels(false);
  GetSelectList().RemoveOfModel(*former);
  if (UndoStack* const undo = CurrentDocument().GetUndoStack()) undo->ForgetSkeleton(*former);
  RemoveModelObject(*former);
}

const std::shared_ptr<CSkeleton2>& CWizardMainDlg::GetWizardModel(Slot slot) const {
  return models_.at(static_cast<int>(slot));
}

void CWizardMainDlg::DropModelsOfTake() {
  for (const Slot slot : {Slot::kRigidBody, Slot::kFaceTemplate}) SetWizardModel(slot, nullptr);
  // A skeleton is there before its take, which has only given it its markers.
  if (const auto& skeleton = GetWizardModel(Slot::kSkeleton)) {
    skeleton->ReleaseMarkers();
    skeleton->BumpReaders();
  }
}

// Null for an empty slot. Otherwise the model gets its object in the scene, is made visible, and
// its readers are told.
CROSkeleton* CWizardMainDlg::ShowWizardModel(Slot slot) {
  const std::shared_ptr<CSkeleton2>& model = GetWizardModel(slot);
  if (model == nullptr) return nullptr;
  CROSkeleton& object = AddModelObject(model);
  ShowSkeletonRenderObject(&object, true);
  model->BumpReaders();
  return &object;
}

void CWizardMainDlg::TrackWizardModels(bool on) {
  // The tracker takes one model besides the document's, and a wizard makes only one.
  std::shared_ptr<CSkeleton2> newcomer;
  for (const auto& model : models_) {
    // Models of the document are left out, since the tracker has those anyway. A null newcomer is
    // therefore normal once a wizard's model has been added there.
    if (model != nullptr && std::ranges::count(DocHoldSkeletons(), model) == 0) newcomer = model;
  }
  GetTracker().SetNewcomer(on ? newcomer : nullptr, original_);
  on ? GetTracker().Start() : GetTracker().Stop();
}

// --- For the main window ---

bool CWizardMainDlg::IsShown() const { return window_ != nullptr && window_->isVisible(); }
void CWizardMainDlg::RenderFrame(float time) { displays_->Render(time); }

void CWizardMainDlg::RefreshViews() {
  // Both the scene's camera views and the camera windows are made anew here, whereas
  // RefreshCameraViews only updates those of the scene.
  displays_->scene->RebuildCameraViews(CurrentAppMode);
  displays_->cameras->CreateCameraWindows();
}

void CWizardMainDlg::RefreshCameraViews() { displays_->scene->UpdateCameraViews(); }
void CWizardMainDlg::RefreshCameraButtons(bool present) { EnableHostedControl1035(present); }
void CWizardMainDlg::FollowCaptureSpace() { displays_->scene->FollowCaptureSpace(); }

bool CWizardMainDlg::UsesLiveCameras() const {
  // The wand page answers for the whole wizard, and without one the answer is false.
  return GetWandPage() != nullptr && GetWandPage()->UsesLiveCameras();
}

bool CWizardMainDlg::IsWanding() const {
  return DocGetWandModule() != nullptr && DocGetWandModule()->IsWanding();
}

void CWizardMainDlg::RecordWandData(bool on) {
  if (WandPage* const page = GetWandPage()) page->RecordWandData(on);
}

void CWizardMainDlg::ShowExposure(int exposure, int minimum, int maximum) {
  // The main window may report an exposure when no page is open, and it is then dropped.
  if (current_ != nullptr) current_->ShowExposure(exposure, minimum, maximum);
}

void CWizardMainDlg::OnWandingDone() {
  if (WandPage* const page = GetWandPage()) page->OnWandingDone();
}
