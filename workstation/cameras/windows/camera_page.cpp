/*
 * Lays out the controls for the cameras' settings and keeps them in step with the cameras. Each
 * control is bound to a field of values_.shown or of the global object filter; a change to a
 * camera setting runs a handler from ForChosen, which sends the value to the chosen cameras and
 * then follows what they hold. UpdatePage goes the other way: it takes the cameras' state into
 * values_, adapts choices and ranges, and loads the controls. A timer repeats that when the
 * capture has moved on, and renews what is enabled at each tick.
 */
#include "workstation/cameras/windows/camera_page.h"

#include <QComboBox>
#include <QPushButton>
#include <QSlider>
#include <QSpinBox>
#include <QTimer>
#include <cmath>

#include "workstation/base/mocap_archive.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/takes-2d/object_filter.h"
#include "workstation/doors/doc.h"
#include "workstation/ui/prompt.h"

namespace {

// Without cameras.
const NumberRange kUsualExposures{0, 480};
const NumberRange kUsualFrameRates{25, 100};
// Fast cameras go beyond the slider's end, and take of a typed rate what they can.
constexpr int kFastestTypedRate = 1000;
constexpr int kCaptureWatchMilliseconds = 100;

using FilterArea = ObjectFilterSettings::Area;

// Each set reads the whole filter anew, changes one member and writes it all back, so no binding
// holds a copy that could undo another's change. Areas are shown as plain int because the controls
// work with that.
template <typename Stored,
          typename Shown = std::conditional_t<std::is_same_v<Stored, FilterArea>, int, Stored>>
Binding<Shown> FilterValue(Stored ObjectFilterSettings::*member) {
  return {[member] { return GetObjectFilterSettings().*member; },
          [member](Shown value) {
            ObjectFilterSettings filter = GetObjectFilterSettings();
            filter.*member = value;
            // Limits that cross would let no marker through: the other one gives way.
            if constexpr (std::is_same_v<Stored, FilterArea>) {
              // With limits 50 and 200, typing 30 as the maximum gives 30 and 30; typing 300 as
              // the minimum gives 300 and 300. The value just typed wins in both cases.
              filter.minimum_area = std::min<int>(filter.minimum_area, value);
              filter.maximum_area = std::max<int>(filter.maximum_area, value);
            }
            SetObjectFilterSettings(filter);
          }};
}

// A template, so that const settings give a const reference to GetValue and mutable ones a
// writable reference to SetValue. Whatever is neither threshold nor exposure ends at the
// intensity.
template <typename Settings>
auto& ValueIn(Settings& settings, CameraSettingsPage::Value which) {
  using enum CameraSettingsPage::Value;
  return which == kThreshold  ? settings.threshold
         : which == kExposure ? settings.exposure
                              : settings.intensity;
}

}  // namespace

// --- The values ---

template <typename T>
Binding<T> CLMCamParamPageDlg::Shared(T& shown,
                                      std::function<T(const CameraPageSettings::Setup&)> value_of) {
  // The binding keeps a pointer to the shown value, so that must live as long as the controls do;
  // the fields of values_ qualify. The comparison runs on whole setups instead, hence the separate
  // value_of.
  Binding<T> value(&shown);
  value.differs = [this, value_of = std::move(value_of)] { return values_.Differ(value_of); };
  return value;
}

Binding<int> CLMCamParamPageDlg::Setting(int CameraSettings::*member) {
  return Shared<int>(values_.shown.settings.*member,
                     [member](const auto& setup) { return setup.settings.*member; });
}

Binding<bool> CLMCamParamPageDlg::Setting(bool CameraSettings::*member) {
  return Shared<bool>(values_.shown.settings.*member,
                      [member](const auto& setup) { return setup.settings.*member; });
}

int CLMCamParamPageDlg::GetFrameRate() const {
  // The order matters: an external signal overrules the pace of the cameras, and the stored
  // setting counts only when neither is known.
  if (const std::optional<int> rate = GetRateOfExternalSignal()) return *rate;
  const std::optional<CameraPace> pace = values_.GetPace();
  return pace ? pace->frames_per_second : values_.shown.settings.frame_rate;
}

// --- The controls ---

std::function<void()> CLMCamParamPageDlg::ForChosen(std::function<void(int)> apply) {
  // The camera index is read when the handler runs, not when it is built, so one handler serves
  // whatever camera is chosen later. Following the cameras must come after the change, or the page
  // would keep a value they didn't take.
  return [this, apply = std::move(apply)] {
    apply(values_.GetCameraIndex());
    values_.FollowCameras();
  };
}

void CLMCamParamPageDlg::Build(FormRows& rows) {
  // Place 0 is "All Camera" and stands for index -1, so places and indexes are one apart: place 3
  // is the camera with index 2.
  QComboBox* const choice = rows.Choice(kCameraChoice, {}, {"All Camera"},
                                        {[this] { return values_.GetCameraIndex() + 1; },
                                         [this](int place) { values_.ChooseCamera(place - 1); }},
                                        [this] { values_.FollowCameras(); });
  choice->setAccessibleName("Camera");
  choice->setPlaceholderText("Choose a camera");
  if (blocking_first_) BuildBlockingRows(rows);
  BuildImageRows(rows);
  BuildLightRows(rows);
  BuildProcessingRows(rows);
  if (!blocking_first_) BuildBlockingRows(rows);
  BuildFilterRows(rows);
  rows.Check(kScenePreview, "Enable Preview", &ScenePreviewEnabled,
             [] { Recording::Get().FollowScenePreview(); });
  rows.Check(kSceneRecording, "Enable Recording", &SceneVideoRecordingEnabled);
  ShowItem(kScenePreview, false);
  ShowItem(kSceneRecording, false);
}

void CLMCamParamPageDlg::BuildImageRows(FormRows& rows) {
  // The handlers below capture this reference and so read the value of the moment they run. It
  // leads into values_, which outlives this method; a local copy would not.
  CameraSettings& s = values_.shown.settings;
  rows.Heading("Image");
  rows.Slider(kThresholdSlider, kThresholdNumber, "Thresh", {1, 253},
              Setting(&CameraSettings::threshold),
              ForChosen([&s](int camera) { SetCameraThreshold(camera, s.threshold); }))
      ->setToolTip("Threshold: how bright a pixel must be to belong to an object");
  rows.Slider(kExposureSlider, kExposureNumber, "Expos", kUsualExposures,
              Setting(&CameraSettings::exposure),
              ForChosen([&s](int camera) { SetCameraExposure(camera, s.exposure, s.frame_rate); }))
      ->setToolTip("Exposure: how long each image gathers light");
  rows.Slider(kIntensitySlider, kIntensityNumber, "Intensity", {0, 15},
              Setting(&CameraSettings::intensity),
              ForChosen([&s](int camera) { SetCameraIntensity(camera, s.intensity); }))
      ->setToolTip("How bright the infrared LEDs shine");
  Binding<int> frame_rate = Setting(&CameraSettings::frame_rate);
  // Only the reading is replaced. The control shows the rate that is in force, while a change
  // still goes to the stored setting.
  frame_rate.get = [this] { return GetFrameRate(); };
  rows.Slider(kFrameRateSlider, kFrameRateNumber, "FPS", kUsualFrameRates, frame_rate,
              ForChosen([this, &s](int camera) {
                // The snapped rate is stored before it is sent, so the page and the cameras get
                // the same number. The limit is read through the page at each call, because
                // ShowCamerasAndRanges may have changed it since.
                s.frame_rate = SnapFrameRate(s.frame_rate, fastest_rate_);
                SetCameraFrameRate(camera, s.frame_rate);
              }))
      ->setToolTip(
          "Frames per second, the same for all cameras. Fixed during a take, and for camera bars; "
          "while an external signal sets the rate, this is the measured one");
  Item<QSlider>(kIntensitySlider)->setPageStep(1);
  // A number typed below the range goes to the nearest limit instead of back to the previous
  // value: 7 becomes 25 when the range starts there.
  Item<QSpinBox>(kFrameRateNumber)->setCorrectionMode(QSpinBox::CorrectToNearestValue);

  // The slider owns the timer, so the ticks end when the controls are destroyed.
  auto* const watch = new QTimer(Item(kFrameRateSlider));
  QObject::connect(watch, &QTimer::timeout, [this] { WatchCapture(); });
  watch->start(kCaptureWatchMilliseconds);
}

void CLMCamParamPageDlg::BuildLightRows(FormRows& rows) {
  // The values are the places of the radio buttons below, so both lists must keep the same order.
  enum { kStrobed, kContinuous, kOff };
  CameraPageSettings::Setup& shown = values_.shown;
  CameraSettings& s = shown.settings;
  const auto get_mode = [&s] {
    return !s.leds_on ? kOff : s.leds_strobed ? kStrobed : kContinuous;
  };
  const auto set_mode = [&s](int mode) {
    s.leds_on = mode != kOff;
    // Switching off leaves the strobe flag as it was: strobed, then off, is stored as leds_on
    // false and leds_strobed true.
    if (s.leds_on) s.leds_strobed = mode == kStrobed;
  };
  Binding<int> light(get_mode, set_mode);
  // One group of buttons stands for two fields, so the cameras are compared by both together.
  light.differs = [this] {
    return values_.Differ([](const CameraPageSettings::Setup& setup) {
      return std::pair(setup.settings.leds_on, setup.settings.leds_strobed);
    });
  };
  rows.Heading("Light");
  rows.Radios({{kLEDsStrobed, "IR LED Strobed"},
               {kLEDsContinuous, "IR LED Continuous"},
               {kLEDsOff, "IR LED Off"}},
              light,
              ForChosen([&s](int camera) { SetCameraLEDMode(camera, s.leds_on, s.leds_strobed); }));
  rows.Check(kNumericLEDs, "Numeric LEDs Enabled",
             Shared<bool>(shown.numeric_leds, [](const auto& setup) { return setup.numeric_leds; }),
             ForChosen([&shown](int camera) { SetCameraNumericLEDs(camera, shown.numeric_leds); }));
  rows.Check(kIRFilter, "IR Band-Pass Filter", Setting(&CameraSettings::ir_filter),
             ForChosen([&s](int camera) { SetCameraIRFilter(camera, s.ir_filter); }));
  rows.Check(kHighPower, "High Power Mode", Setting(&CameraSettings::high_power),
             ForChosen([&s](int camera) { SetCameraHighPower(camera, s.high_power); }));
}

void CLMCamParamPageDlg::BuildProcessingRows(FormRows& rows) {
  int& type = values_.shown.settings.video_type;  // 0, 2 and 4
  // Halving turns the types into places and doubling turns them back: type 4 is place 2,
  // "Precision Greyscale".
  Binding<int> place([&type] { return type / 2; }, [&type](int chosen) { type = 2 * chosen; });
  place.differs = Setting(&CameraSettings::video_type).differs;
  rows.Heading("Processing");
  rows.Radios({{kSegments, "Segments"},
               {kHardwareObjects, "HW Objects"},
               {kPrecisionGreyscale, "Precision Greyscale"}},
              place, ForChosen([&type](int camera) {
                // Choosing a kind of processing also leaves the greyscale image, and does so
                // before the new type is set.
                SetCameraImageMode(camera, false);
                SetCameraVideoType(camera, type);
              }));
}

void CLMCamParamPageDlg::BuildBlockingRows(FormRows& rows) {
  rows.Heading("Blocking");
  rows.Button(kBlockVisible, "Block All Visible Points", [this] { BlockAllVisiblePoints(); })
      ->setToolTip(
          "Masks all that the cameras see now; take the markers out of the room first. Disabled "
          "during takes");
  rows.Button(kRemoveBlocking, "Remove All Blocking",
              [this] { ClearCameraBlocking(values_.GetCameraIndex()); })
      ->setToolTip("Disabled during takes");
  const NumberRange border{0, CameraPageSettings::kWidestBorder, "px"};
  // These have no handler, as a border changes nothing by itself: it is used at the next press of
  // "Block All Visible Points". The first number is the width, the second the height.
  rows.Numbers("Border", {{kBorderWidth, border, &values_.block_border[0]},
                          {kBorderHeight, border, &values_.block_border[1]}});
  Item(kBorderWidth)->setToolTip("Masked to the left and right of each visible point");
  Item(kBorderHeight)->setToolTip("Masked above and below each visible point");
}

void CLMCamParamPageDlg::BuildFilterRows(FormRows& rows) {
  using Filter = ObjectFilterSettings;
  const Binding<float> roundness = FilterValue(&Filter::minimum_roundness);
  rows.Heading("Object filter");
  rows.Check(kSizeSwitch, "Size", FilterValue(&Filter::size_filter));
  const NumberRange area{FilterArea::kMinimum, FilterArea::kMaximum, "px"};
  rows.Numbers("From, to", {{kLeastSize, area, FilterValue(&Filter::minimum_area)},
                            {kMostSize, area, FilterValue(&Filter::maximum_area)}});
  rows.Check(kRoundnessSwitch, "Roundness", FilterValue(&Filter::roundness_filter));
  // The filter stores a fraction and the control shows percent. Rounding matters because a product
  // just short of 57 would otherwise be cut to 56. Both functions copy the binding, since the
  // local one is gone once the rows are built.
  rows.Number(kRoundness, "At least", {1, 100, "%"},
              {[=] { return static_cast<int>(std::lround(roundness.get() * 100)); },
               [=](int percent) { roundness.set(static_cast<float>(percent) / 100); }});
}

void CLMCamParamPageDlg::BlockAllVisiblePoints() {
  // The button is only enabled or disabled when the page loads or the timer ticks, so a take may
  // have begun since; the answer at the press decides.
  if (!MayMaskCameras()) return;
  if (!CamerasRunning) {
    return GetPrompt().Tell("Stopped cameras see nothing that could be blocked: start them first.");
  }
  // Greyscale images give no markers, so the cameras must return to objects before their points
  // can be blocked. Without a rectangle, the request is for all visible points, each with the
  // border around it.
  SetCameraImageMode(values_.GetCameraIndex(), false);
  BlockVisiblePoints(values_.GetCameraIndex(), nullptr, values_.block_border);
}

// --- Showing ---

void CLMCamParamPageDlg::OnLoad() {
  const int camera = values_.GetCameraIndex();
  // Switches that none of the chosen cameras offers are hidden as well as disabled, so these rows
  // come and go with the choice.
  for (const auto& [id, is_offered] : {std::pair(kIRFilter, AnyCameraHasFilterSwitch(camera)),
                                       std::pair(kHighPower, AnyCameraHasHighPowerMode(camera))}) {
    EnableItem(id, is_offered);
    ShowItem(id, is_offered);
  }
  EnableWhatCounts();
  const ObjectFilterSettings filter = GetObjectFilterSettings();
  EnableItem(kLeastSize, filter.size_filter);
  EnableItem(kMostSize, filter.size_filter);
  EnableItem(kRoundness, filter.roundness_filter);

  // A step leads to the next of the few rates of slow cameras; less would snap back.
  const int step = fastest_rate_ > 100 ? 1 : values_.shown.settings.frame_rate > 50 ? 50 : 25;
  // Depends on the rate shown, so it is set at each load. For cameras that end at 100, the step is
  // 50 at a rate of 100, which leads down to 50, and there it is 25, which leads down to 25.
  Item<QSlider>(kFrameRateSlider)->setSingleStep(step);
  Item<QSlider>(kFrameRateSlider)->setPageStep(step);
  Item<QSpinBox>(kFrameRateNumber)->setSingleStep(step);
}

// What it shows of the capture changes without anybody telling the page.
void CLMCamParamPageDlg::WatchCapture() {
  // Without the slider there are no controls to update.
  if (Item(kFrameRateSlider) == nullptr) return;
  values_.HandOverSynchronisation();
  // Reloading is left out while nothing has changed, since this runs ten times a second. What is
  // enabled depends on more than the values, such as whether a take allows masks, so that is
  // renewed regardless.
  if (!values_.IsUpToDate() || GetFrameRate() != shown_rate_) UpdatePage(false);
  EnableWhatCounts();
}

void CLMCamParamPageDlg::EnableWhatCounts() {
  const bool any = values_.HasCameras();
  EnableItem(kCameraChoice, !GetBoundCameras().empty());
  for (const int id : {kThresholdSlider, kExposureSlider, kIntensitySlider, kSegments,
                       kHardwareObjects, kPrecisionGreyscale, kLEDsStrobed, kLEDsContinuous,
                       kLEDsOff, kNumericLEDs, kBorderWidth, kBorderHeight}) {
    EnableItem(id, any);
  }
  const std::optional<CameraPace> pace = values_.GetPace();
  // All of these must hold: there are cameras, their pace is known and adjustable, the capture
  // allows a change now, and no external signal sets the rate.
  EnableItem(kFrameRateSlider, any && pace && pace->is_adjustable && MayChangeFrameRate() &&
                                   !ExternalSignalSetsFrameRate());
  for (const int id : {kBlockVisible, kRemoveBlocking}) EnableItem(id, any && MayMaskCameras());
}

void CLMCamParamPageDlg::ShowCamerasAndRanges() {
  QStringList choices{"All Camera"};
  // Ends at the first index without a camera. The entries must stay in index order, as the choice
  // box turns its place into an index by subtracting one.
  for (int i = 0; const auto camera = GetPhysicalCamera(i); ++i) {
    choices << QString("Camera #%1").arg(camera->number);
  }
  SetItemChoices(kCameraChoice, choices);

  NumberRange exposures = kUsualExposures;
  GetCamerasExposureRange(exposures.minimum, exposures.maximum);
  SetItemRange(kExposureSlider, exposures.minimum, exposures.maximum);

  NumberRange rates = kUsualFrameRates;
  GetCamerasFrameRateRange(rates.minimum, rates.maximum);
  // Used for snapping a chosen rate and for the steps in OnLoad, so it must be known before the
  // controls are loaded.
  fastest_rate_ = rates.maximum;
  // A hub or a signal may pace the cameras beyond what can be chosen.
  shown_rate_ = GetFrameRate();
  // Widens the range so that the rate in force fits: with rates of 25 to 100 and a measured 120,
  // the slider goes from 25 to 120. Otherwise Qt would cut the shown value to 100.
  const auto set_range = [&](auto* control, int maximum) {
    if (control == nullptr) return;
    control->setRange(std::min(rates.minimum, shown_rate_), std::max(maximum, shown_rate_));
  };
  // In Qt a new range can move the value and signal that as a change, so the ranges are set inside
  // ChangeControls.
  ChangeControls([&] {
    set_range(Item<QSlider>(kFrameRateSlider), rates.maximum);
    // With cameras that reach 250, the slider ends at 250 but the box accepts up to 1000; with a
    // maximum of 100 both end there.
    set_range(Item<QSpinBox>(kFrameRateNumber),
              rates.maximum > 100 ? kFastestTypedRate : rates.maximum);
  });
}

// The order counts. The ranges follow from the cameras' state, and they must be set before the
// values are loaded, or a value beyond the old range would be cut.
void CLMCamParamPageDlg::UpdatePage(bool reset) {
  if (reset) values_.Reset();
  values_.FollowCameras();
  ShowCamerasAndRanges();
  Load();
}

// One call serves saving and loading; only after loading is there something new to show.
void CLMCamParamPageDlg::SerializePage(CMoCapArchive& archive) {
  values_.Serialize(archive);
  if (archive.IsLoading()) UpdatePage(false);
}

// --- For modules and wizards ---

int CLMCamParamPageDlg::GetValue(Value which) const {
  return ValueIn(values_.shown.settings, which);
}

// Changes the shown value and the controls only. Nothing is sent to the cameras here.
void CLMCamParamPageDlg::SetValue(Value which, int value) {
  ValueIn(values_.shown.settings, which) = value;
  Load();
}
