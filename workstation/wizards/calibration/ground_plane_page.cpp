/*
 * Finds the L of three markers on the floor and moves the calibrated cameras into the world it
 * marks. A timer calls LookForTriangle, which takes new marker frames through
 * RecogniseFloorTriangle, IsMirrored and the FloorWatch, and leaves a steady L in accepted_.
 * SetGroundPlane uses up accepted_ and moves the cameras, the wand's path and the view. The
 * advice, the button to press next and the question on leaving are derived from this state.
 * OnEnterPage puts the capture volume's limits aside and OnLeavePage brings them back, so the two
 * have to stay paired.
 */
#include "workstation/wizards/calibration/ground_plane_page.h"

#include <QCheckBox>
#include <QPushButton>
#include <QSpinBox>
#include <algorithm>
#include <cmath>

#include "workstation/calibration-modules/wand/wand_module.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/settings_field.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/objects/markers.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/pane/window.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/stage/calibration_lines.h"
#include "workstation/view3d/views/view.h"
#include "workstation/wizards/frame/drawing.h"
#include "workstation/wizards/frame/wizard_main.h"

namespace {

// The ids of a group follow the order of FloorAxis, so base plus axis gives the button: 1213 + 2 =
// 1215 is Z. OnLoadPage relies on it.
constexpr int kFirstAxisButtons = 1213;  // X, Y and Z
constexpr int kSecondAxisButtons = 1210;
constexpr int kFloorDrawingHeight = 196;

// As they are when the L was on the floor already, and was blocked before the wanding.
bool IsAnyPlaceBlocked() {
  for (int i = 0; const auto camera = DocGetCamera(i); ++i) {
    if (!camera->blocking_rectangles.empty()) return true;
  }
  return false;
}

}  // namespace

CCalWizTrackDlg::CCalWizTrackDlg(CWizardMainDlg& frame, std::shared_ptr<CalibrationRun> run)
    : CWizardPageDlg(
          CalPage::kGroundPlane, frame,
          {.next_id = CalPage::kReview,
           .step = "Floor",
           .title = "Ground Plane",
           .subtitle = "Setting the Ground Plane aligns the coordinate system for tracking."}),
      run_(std::move(run)) {
  // The watch accepts the sixth look that agrees, so an L has to lie still for at least about half
  // a second.
  looks_.setInterval(100);
}

// --- The controls ---

void CCalWizTrackDlg::BuildPage(FormRows& rows) {
  AddHost(kView);
  SetControlsWidth(304);
  auto* const drawing = rows.Add(233, {}, new WizardDrawing("pictures/floor_markers.svg"));
  drawing->setFixedHeight(kFloorDrawingHeight);
  drawing->setAccessibleName("The L from above: the long arm ahead, the short one to the right");
  rows.Note(0,
            "An L laid the other way round, with its short arm to the left, would turn the world "
            "upside down.");
  rows.Heading({}, kMarkerCount);
  rows.Note(kAdvice);
  Theme::SetRole(rows.Button(kSetGroundPlane, "Set Ground Plane", [this] { SetGroundPlane(); }),
                 Theme::Role::kLarge);
  rows.Number(kHeightOffset, "Height Offset (mm)", {-5000, 5000}, &height_offset_);
  rows.Note(0, "This is the markers' height above the floor.");
  // The scale is applied together with the floor, so a change here makes a floor that was set
  // before count as not set.
  rows.Check(kScaleVolume, "Scale Capture Volume", &scales_, [this] { is_set_ = false; })
      ->setToolTip("Takes all lengths from the L's long arm; needed after a wand with one marker");
  rows.Number(kAxisDistance, "Long Arm (mm)", {1, 1000}, &axis_distance_);
  BuildPointCloudRows(rows);
  BuildHiddenRows(rows);
  QObject::connect(&looks_, &QTimer::timeout, rows.Edited([this] { LookForTriangle(); }));
}

void CCalWizTrackDlg::BuildPointCloudRows(FormRows& rows) {
  using Settings = ReconstructionSettings;
  const SettingsFields field(GetReconstructionSettings, SetReconstructionSettings);
  rows.Heading("Point Cloud");
  rows.Number(1087, "Residual", field(&Settings::residual), "mm");
  rows.Number(1091, "Min Ray Count", field(&Settings::minimum_ray_count));
  rows.Number(1095, "Min Angle", field(&Settings::minimum_angle), "°");
  rows.Number(1101, "Min Ray Len", field(&Settings::minimum_ray_length), "cm");
  rows.Number(1097, "Max Ray Len", field(&Settings::maximum_ray_length), "cm");
}

void CCalWizTrackDlg::BuildHiddenRows(FormRows& page_rows) {
  using Settings = ReconstructionSettings;
  const SettingsFields field(GetReconstructionSettings, SetReconstructionSettings);
  // The rows on this panel are bound like the others but stay out of sight, so the axes keep their
  // defaults, Z for the long arm and X for the short one.
  auto* const panel = page_rows.Add(0, {}, new QWidget);
  panel->hide();
  FormRows rows(*this, panel);
  rows.Number(1093, "Synch Diff", field(&Settings::synchronisation_difference), "ms");
  rows.Number(1099, "Edge Width", field(&Settings::edge_width), "px");
  rows.Number(1103, "Track Diff", field(&Settings::track_difference), "ms");
  rows.Radios({{1026, "Time"}, {1027, "ID"}, {1028, "Last"}}, field(&Settings::synchronisation));
  for (const auto& [x, axis] :
       {std::pair(kFirstAxisButtons, &first_axis_), std::pair(kSecondAxisButtons, &second_axis_)}) {
    rows.Radios({{x, "X"}, {x + 1, "Y"}, {x + 2, "Z"}}, axis);
  }
}

void CCalWizTrackDlg::OnLoadPage() {
  SetItemText(kMarkerCount, marker_count_);
  SetItemText(kAdvice, GetAdvice().text);
  EnableItem(kSetGroundPlane, accepted_.has_value());
  EnableItem(kAxisDistance, scales_);
  for (int axis = 0; axis < 3; ++axis) {
    // An axis taken by one arm is barred for the other, because FloorFromWorld needs two that
    // differ.
    EnableItem(kFirstAxisButtons + axis, FloorAxis{axis} != second_axis_);
    EnableItem(kSecondAxisButtons + axis, FloorAxis{axis} != first_axis_);
  }
}

// Names the button that helps the user on: Back where an earlier page has to put something right,
// Set Ground Plane while that is still to be done, and none once the floor is set or when the
// cameras are away. A floor set with a doubtful arm length doesn't count as done.
QPushButton* CCalWizTrackDlg::GetNextButton() const {
  if (GetAdvice().leads_back) return frame_.GetBackButton();
  const bool is_done = is_set_ && !IsWandInDoubt();
  return is_live_ && !is_done ? Item<QPushButton>(kSetGroundPlane) : nullptr;
}

// The first case that holds wins, so the order matters. Doubt about the wand comes before is_set_
// and accepted_, which would otherwise tell the user to go on with a wrong scale. The reasons why
// no marker can be found come last, as they matter only while there is no L.
CCalWizTrackDlg::Advice CCalWizTrackDlg::GetAdvice() const {
  if (!is_live_) {
    return {
        "Floor and scale can't be set without the cameras that recorded this take. Next goes on "
        "without them."};
  }
  if (!DocIsCalibrated()) {
    return {"The cameras have no calibration: go back and make a full one.", true};
  }
  // A calibration from before can't be calculated anew with another size.
  const bool is_of_this_wand = DocGetWandModule()->IsResultApplied();
  if ((is_set_ || accepted_) && IsWandInDoubt()) {
    return {
        QString("The L's long arm measures %1 mm in place of %2. If it is the usual L, ")
                .arg(std::lround(1000 * seen_arm_))
                .arg(axis_distance_) +
            (is_of_this_wand ? "another size was chosen than that of the wand: go back to "
                               "Cameras and choose the right one."
                             : "tick \"Scale Capture Volume\" below, and set the ground plane."),
        is_of_this_wand};
  }
  if (is_set_) {
    return {"The ground plane is set: the L's corner is the origin now. Go on with Next."};
  }
  if (accepted_) return {"The L was found and lies still, so the ground plane can be set now."};
  if (is_mirrored_) {
    return {
        "The L lies the other way round, which would put all cameras below the floor: turn its "
        "short arm to the right, as in the drawing."};
  }
  const int cameras = DocGetCameraCount();
  if (const int rays = GetReconstructionSettings().minimum_ray_count; rays > cameras) {
    // The text has %2 twice, and one arg fills both places.
    return {QString("No marker can be found: \"Min Ray Count\" asks for %1 cameras that see it, "
                    "and %2 are in use. Set it to %2 below.")
                .arg(rays)
                .arg(cameras)};
  }
  if (IsVolumeOutOfReach()) {
    return {QString("No marker can be found: by this calibration the cameras stand farther away, "
                    "and \"Max Ray Len\" ends at %1 cm. ")
                    .arg(static_cast<int>(GetReconstructionSettings().maximum_ray_length)) +
                (is_of_this_wand ? "If the room is smaller, another size was chosen than that of "
                                   "the wand: go back to Cameras and choose the right one."
                                 : "Raise it below. If the room is smaller, tick \"Scale Capture "
                                   "Volume\", too."),
            is_of_this_wand};
  }
  QString text =
      "Lay the L on the floor. If other markers are seen too, select its three in the picture.";
  if (IsAnyPlaceBlocked()) text += " If it lies where markers were blocked, lay it elsewhere.";
  return {text};
}

// With scaling on, the arm itself gives the lengths, so there is nothing to doubt. Otherwise an
// arm of 400 mm may measure up to 40 mm more or less: 370 passes and 320 doesn't. Until an L has
// been recognised seen_arm_ is 0, which would look like doubt, so callers test is_set_ or
// accepted_ first.
bool CCalWizTrackDlg::IsWandInDoubt() const {
  constexpr float kMostDifference = 0.1F;  // of the arm; sizes of wands differ by a fifth or more
  const float arm = axis_distance_ / 1000.0F;
  return !scales_ && std::abs(seen_arm_ - arm) > kMostDifference * arm;
}

// The origin is in the middle of the wave, or where the L was before.
bool CCalWizTrackDlg::IsVolumeOutOfReach() const {
  const ReconstructionSettings settings = GetReconstructionSettings();
  int in_reach = 0;
  for (int i = 0; const auto camera = DocGetCamera(i); ++i) {
    // Positions are in metres and the longest ray in centimetres: a camera 6 m from the origin
    // counts as 600 and is out of reach of a limit of 500.
    in_reach += 100 * Distance(camera->position, {}) < settings.maximum_ray_length;
  }
  // A marker needs rays from this many cameras, so fewer in reach means that none can be found
  // near the origin.
  return in_reach < settings.minimum_ray_count;
}

// --- Coming and going ---

bool CCalWizTrackDlg::AreCamerasAtHand() const {
  if (run_->IsLive()) return true;
  const auto in_use = CurrentDocument().Get2DTakes()->GetLiveStream().GetCameras();
  const auto is_connected = [](const C2DCamera& entry) {
    const auto camera = DocFindCamera(static_cast<int32_t>(entry.serial), false);
    return camera != nullptr && camera->GetTypeCode() == SceneItemType::kLumoraCam;
  };
  // For a take that isn't live, the cameras in use have to be exactly those that recorded it, in
  // any order. One more, one less or one exchanged is enough to refuse.
  return std::ranges::is_permutation(in_use, run_->GetTake().body.cameras, {}, &C2DCamera::serial,
                                     &C2DCamera::serial) &&
         std::ranges::all_of(in_use, is_connected);
}

void CCalWizTrackDlg::OnEnterPage(bool forward) {
  is_live_ = AreCamerasAtHand();
  if (is_live_) SetAppMode(AppMode::kCapture);
  frame_.Attach3DView(Item(kView));
  frame_.SetViewLayout(0);
  frame_.ConfigureView(0, C3DView::kUser, true);
  // Only the way forward starts afresh. Coming back from the next page keeps the user's lengths
  // and a floor that was set.
  if (forward) {
    const bool facial = CurrentCaptureSpace == CaptureSpace::kFacial;
    axis_distance_ = facial ? 200 : 400;
    height_offset_ = facial ? 800 : 53;
    // One marker alone gives no known length, so the scale has to come from the L.
    scales_ = run_->GetMarkerCount() == 1;
    is_set_ = false;
    frame_.EnableReconstruction(true);
  }
  eye_.reset();  // the next page has stepped back from the markers
  seeks_triangle_ = !is_set_;
  // Read before they are cleared, since OnLeavePage puts back what is kept here. Until the floor
  // is set the L may lie anywhere, also outside these limits.
  limits_ = GetCaptureVolumeLimits();
  SetCaptureVolumeLimits({});
  watch_ = {};
  accepted_.reset();
  marker_count_ = "0 Markers";
  is_mirrored_ = false;
  // This return has to stay below the saving of the limits, because OnLeavePage restores them
  // whether or not the cameras are at hand.
  if (!is_live_) return;
  DocHas3DMarkerStreamChanged(this, 1, true);  // what is there yet may have been the wand
  frame_.SetCamerasRunning(true);
  looks_.start();
}

bool CCalWizTrackDlg::CanLeavePage(bool forward) {
  const auto can_set = [this] { return accepted_ && !IsWandInDoubt(); };
  // The question comes only on the way forward with live cameras and no floor set in this visit,
  // and then only if an L is ready to be used or the run still has no floor at all.
  if (!forward || !is_live_ || is_set_ || !(can_set() || run_->LacksFloor())) return true;
  const std::string loss =
      !run_->LacksFloor() ? ""
      : run_->GetMarkerCount() == 1
          ? "Neither scale nor floor is set yet: nobody would be found.\n\n"
          : "The floor isn't set yet: everybody would stand half below it.\n\n";
  const Answer answer = GetPrompt().Ask(loss + "Set the ground plane by the L before you go on?",
                                        Prompt::Choices::kYesNoCancel, Answer::kYes);
  // The L may have been laid meanwhile. Where none lies yet, the page tells what to do.
  if (answer == Answer::kYes && can_set()) SetGroundPlane();
  // No goes on without a floor. Yes goes on only if the floor could really be set, and Cancel
  // stays.
  return answer == Answer::kNo || is_set_;
}

void CCalWizTrackDlg::OnLeavePage(bool forward) {
  looks_.stop();
  SetCaptureVolumeLimits(limits_);
  if (auto* const markers = GetRenderObject<CRO3DMarkers>()) markers->ShowLabels(false);
  // The next page goes on with running cameras and reconstruction, so they are turned off only on
  // the way back or on cancelling.
  if (forward) return;
  frame_.EnableReconstruction(false);
  frame_.SetCamerasRunning(false);
}

void CCalWizTrackDlg::OnCancelPage() { OnLeavePage(false); }

// --- The floor ---

void CCalWizTrackDlg::LookForTriangle() {
  // Without a new frame the last result stands. Otherwise one frame could be counted several
  // times, and an L would seem to lie still without having been looked at again.
  if (!DocHas3DMarkerStreamChanged(this, 1, true)) return;
  std::vector<CVector3> all, selected;
  if (const auto frame = DocGet3DMarkerSet(-1)) {
    for (const auto& marker : frame->GetAll()) {
      all.push_back(marker->position);
      if (IsMarkerSelected(marker->GetId())) selected.push_back(marker->position);
    }
  }
  if (!all.empty() && !accepted_) KeepInPicture(all);
  // A selection goes before everything else that is seen, so three selected markers make an L even
  // among strays.
  const std::vector<CVector3>& used = selected.empty() ? all : selected;
  marker_count_ = CountText(used.size(), "Marker") + (selected.empty() ? "" : " Selected");
  // An L counts only as long as the latest frame shows it. Cover one marker and the button is
  // disabled again.
  accepted_.reset();
  is_mirrored_ = false;
  if (used.size() != 3) return;
  if (const auto triangle = RecogniseFloorTriangle({used[0], used[1], used[2]})) {
    is_mirrored_ = IsMirrored(*triangle);
    // A mirrored L never gets to the watch, so it can't be accepted.
    if (is_mirrored_) return;
    seen_arm_ = Distance(triangle->first, triangle->origin);
    accepted_ = watch_.Observe(*triangle);
    // What came first may have been the wand.
    if (accepted_ && std::exchange(seeks_triangle_, false)) LookAt(used);
  }
}

// No camera sees through the floor.
bool CCalWizTrackDlg::IsMirrored(const FloorTriangle& triangle) {
  // With the default axes, up is the cross product of the long arm and the short one. Laying the
  // short arm on the other side turns it round, and all cameras come out at a height of 0 or less.
  // A single camera above the plane is enough to clear the L.
  const CMatrix4 floor_from_world = FloorFromWorld(triangle);
  for (int i = 0; const auto camera = DocGetCamera(i); ++i) {
    if (TransformPoint(camera->position, floor_from_world).y > 0) return false;
  }
  return true;
}

// Whatever is seen can be selected, until the floor is set or the user turns the picture.
void CCalWizTrackDlg::KeepInPicture(const std::vector<CVector3>& markers) {
  const C3DView& view = *frame_.GetViewWindow(0)->GetViews()[C3DView::kUser];
  const auto is_in_picture = [&](const CVector3& marker) {
    const std::optional<QPointF> place = view.Project(marker);
    return place && QRectF(0, 0, view.GetWidth(), view.GetHeight()).contains(*place);
  };
  // LookAt notes the eye as the view reports it, so any difference means that something else has
  // moved the view since, such as the user.
  const bool is_turned = eye_ && *eye_ != view.GetEye();
  // Without a noted eye nothing holds the view back, so the first markers seen are always framed.
  if (eye_ && (is_set_ || is_turned || std::ranges::all_of(markers, is_in_picture))) return;
  LookAt(markers);
}

// Until the floor is set, the L may lie anywhere in the world, at any scale. So the view goes where
// the cameras are known to see it from.
void CCalWizTrackDlg::LookAt(const std::vector<CVector3>& markers) {
  CVector3 sum;
  for (const CVector3& marker : markers) sum = sum + marker;
  // The list must not be empty, as its size divides here. Callers pass at least one marker.
  const CVector3 middle = sum / static_cast<float>(markers.size());
  const auto camera = DocGetCamera(0);
  if (camera == nullptr) return;
  C3DView& view = *frame_.GetViewWindow(0)->GetViews()[C3DView::kUser];
  view.LookFrom(camera->position, middle);
  view.Frame(markers);
  // Noted last, after both calls that may move the eye, or KeepInPicture would take the page's own
  // move for the user's.
  eye_ = view.GetEye();
}

void CCalWizTrackDlg::SetGroundPlane() {
  Store();
  // Taken out, not just read: the L was measured in the old world, and using it a second time
  // would move the cameras again by the same step.
  const std::optional<FloorTriangle> triangle = std::exchange(accepted_, std::nullopt);
  if (!triangle) return;
  // Its candidate is from the old world too, and new looks would first have to count it down.
  watch_ = {};
  is_set_ = true;
  run_->FloorIsSet();

  const CMatrix4 floor_from_world = FloorFromWorld(*triangle, first_axis_, second_axis_);
  // An arm of 400 mm that measures 0.32 m gives 400 / 320 = 1.25, by which all lengths grow.
  const float scale =
      scales_ ? axis_distance_ / (1000 * Distance(triangle->first, triangle->origin)) : 1;
  const float height = height_offset_ / 1000.0F;
  std::vector<int32_t> moved;
  // Also those that are away or were left out, which fit the others once they are in use again.
  for (int i = 0; const auto camera = DocGetCamera(i, kAnyCamera, false); ++i) {
    camera->ApplyGroundPlane(floor_from_world, scale, height);
    moved.push_back(camera->GetId());
  }
  // The wand's path goes along with the cameras. The matrices apply from left to right, so the
  // height is added after the scaling and stays in real millimetres.
  if (auto* const lines = GetRenderObject<CROCalibLines>()) {
    lines->Transform3DLine(floor_from_world * CMatrix4::Scaling({scale, scale, scale}) *
                           CMatrix4::Translation({0, height, 0}));
  }
  const float arm = axis_distance_ / 1000.0F;
  // Where an L of the usual shape lies in the new world with the default axes: for 400 and 53 mm
  // at (0, 0.053, 0), (0, 0.053, 0.4) and (0.2, 0.053, 0). LookAt starts from a camera's position,
  // so this has to follow the loop that moves them.
  LookAt({{0, height, 0}, {0, height, arm}, {arm / 2, height, 0}});
  DocTakeOverCalibration(moved);
  NoteChange(Change::kCalibrations);
  CReconstruct3D::ReloadCameras();
}
