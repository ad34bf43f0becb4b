/*
 * Shows the settings of one target, a CAVSource or a CLumoraCam, as rows in a property grid and
 * applies each edit at once. Choosing a target, showing and hiding all lead to Refill, which
 * throws away the row bookkeeping and builds rows only for a visible window. Some rows are bound
 * straight to a field of the source. Those that must do more register a function in changes_,
 * which OnValueChanged looks up by row. A timer keeps the rows in locked_in_takes_ read-only as
 * the state of the recording demands.
 */
#include "workstation/reference-video/windows/av_properties_dialog.h"

#include <QBoxLayout>
#include <QTimer>
#include <algorithm>

#include "camera-library/core/frames/camera_traits.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/doors/doc.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/reference-video/source_settings.h"
#include "workstation/ui/controls/property_grid.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"

namespace {

constexpr char kExposureText[] =
    "Adjusts the cameras electronic exposure control, allowing for brighter or darker images.";
constexpr char kIntensityText[] =
    "Controls the intensity (brightness) of the IR illumination LEDs on the camera.";
constexpr char kSizeDecimationText[] =
    "Controls the cameras grayscale image down-sampling (resizing) feature. This feature can be "
    "enabled when there is not enough bandwidth to transfer the entire grayscale frame.";
constexpr int kMostIntensity = 15;

// The values are 1 and 0 because the setters built by set_camera take any nonzero value as on.
const PropertyChoices kOnOff{{"On", 1}, {"Off", 0}};
const PropertyChoices kSizeDecimations{{"Full Size", 1}, {"Half Size", 2}, {"Quarter Size", 4}};
// Serves the device rows and those cameras for which HasFixedFrameRates holds. A rate that isn't
// in the list can't be shown: with the device at 60, the row reads "25".
const PropertyChoices kFixedFrameRates{{"25", 25}, {"50", 50}, {"100", 100}};

// The value is a power of two, not a divisor: 2 sends every fourth frame and 5 every
// thirty-second. The similar row in AddCameraRows stores the divisor itself (1, 2, 4, 8), so the
// two lists can't be shared. Returns the new row, so that AddDeviceRows can also attach a device
// property to it.
PropertyItem& AddFrameDecimation(PropertyItem& settings, CAVSource& source) {
  return settings
      .AddChoice("Frame Decimation", &source.frame_decimation,
                 {{"Drop No Frames", 0},
                  {"Send Every Other", 1},
                  {"Send Every Fourth", 2},
                  {"Send Every Eighth", 3},
                  {"Send Every Sixteenth", 4},
                  {"Send Every Thirtysecondth", 5}})
      .SetDescription(
          "Controls the cameras auto-frame discarding (decimation) feature, this allows the camera "
          "to expose at fast shutter speeds while delivering a reduced number of frames (every "
          "Nth) to the PC.");
}

}  // namespace

CAVPropertiesDlg::CAVPropertiesDlg(QWidget* parent)
    : QDialog(parent),
      grid_(new PropertyGrid),
      empty_hint_(MakeEmptyHint("Select a source under \"Scene AV Cameras\" or \"Scene AV Files\" "
                                "to see its settings.")) {
  constexpr int kTakeWatchMilliseconds = 100;
  setObjectName("397");
  auto* const layout = new QVBoxLayout(this);
  layout->setContentsMargins(QMargins() + Theme::kControlGap);
  layout->addWidget(grid_);
  layout->addWidget(empty_hint_);
  resize(400, 520);
  grid_->setAccessibleName("Settings");
  connect(grid_, &PropertyGrid::ValueChanged, this, &CAVPropertiesDlg::OnValueChanged);
  // The signal isn't checked for which button it was, because "Reset" is the only button these
  // rows have. It exists only in AddSourceRows, so source_ is set when Reset runs. A second button
  // would need a distinction here.
  connect(grid_, &PropertyGrid::ButtonPressed, this, [this] { RunGuarded([this] { Reset(); }); });

  // The recording state is polled, so a take that starts or ends elsewhere shows in the rows about
  // 100 ms later. The timer is a child of the dialog and ends with it.
  auto* const watch = new QTimer(this);
  connect(watch, &QTimer::timeout, this, &CAVPropertiesDlg::LockRowsInTakes);
  watch->start(kTakeWatchMilliseconds);
}

// --- Whose settings ---

void CAVPropertiesDlg::ShowSource(const std::shared_ptr<CAVSource>& source) {
  source_ = source;
  camera_ = nullptr;
  Refill();
}

void CAVPropertiesDlg::ShowCamera(const std::shared_ptr<CLumoraCam>& camera) {
  source_ = nullptr;
  camera_ = camera;
  Refill();
}

void CAVPropertiesDlg::ClearTarget() {
  // The rows point into the fields of the source, and source_ may be the last owner. The local
  // copy keeps the object alive until Refill has removed the rows.
  const auto source = std::exchange(source_, nullptr);  // until its rows are gone
  camera_ = nullptr;
  Refill();
}

// Compares objects, not names or ids. A camera counts as gone when it is no longer virtual, or
// when the document now has another object, or none, under its id. With no target set, both
// conditions are false and nothing is rebuilt.
void CAVPropertiesDlg::ClearTargetIfGone() {
  const bool is_source_gone =
      source_ != nullptr && std::ranges::count(ListVideoSources(), source_) == 0;
  const bool is_camera_gone =
      camera_ != nullptr &&
      (!camera_->IsVirtual() || DocFindCamera(camera_->GetId(), true) != camera_);
  if (is_source_gone || is_camera_gone) ClearTarget();
}

void CAVPropertiesDlg::showEvent(QShowEvent* event) {
  QDialog::showEvent(event);
  Refill();
}

void CAVPropertiesDlg::hideEvent(QHideEvent* event) {
  QDialog::hideEvent(event);
  // The window already counts as invisible here, so this removes the rows and with them the
  // pointers into the source.
  Refill();
}

// The one place where rows come and go. The maps and row pointers are keyed to the old rows, so
// they are emptied before the grid is rebuilt; the Add functions then fill them again. Any
// PropertyItem pointer held by a caller must be taken as invalid afterwards.
void CAVPropertiesDlg::Refill() {
  changes_.clear();
  locked_in_takes_.clear();
  camera_rate_ = camera_exposure_ = nullptr;
  grid_->Rebuild([this] {
    if (!isVisible()) return;
    // A source with its own camera settings gets the device rows instead of the placement rows,
    // never both.
    if (source_ != nullptr) source_->IsOwnCameraSource() ? AddDeviceRows() : AddSourceRows();
    // A camera that has stopped filming can still be the target until ClearTargetIfGone is called,
    // so its mode is checked again.
    if (camera_ != nullptr && camera_->IsVirtual()) AddCameraRows();
  });
  // New rows would otherwise stay editable during a take until the next tick of the timer.
  LockRowsInTakes();
  const bool has_target = source_ != nullptr || camera_ != nullptr;
  grid_->setVisible(has_target);
  empty_hint_->setVisible(!has_target);
  const std::string name = source_ != nullptr ? source_->GetName()
                           : has_target       ? camera_->name
                                              : "Video Source";
  setWindowTitle(ToQt(name) + " Properties");
}

// --- Webcams and files ---

void CAVPropertiesDlg::AddPlacementRows(PropertyItem& settings) {
  static constexpr std::pair<char, float CVector3::*> kAxes[] = {
      {'X', &CVector3::x}, {'Y', &CVector3::y}, {'Z', &CVector3::z}};
  const CMatrix4 transform = source_->GetTransform();
  for (const auto& [letter, coordinate] : kAxes) {
    PropertyItem& row =
        settings.AddDecimal(QString(letter), transform.GetTranslation().*coordinate, "%0.3f");
    row.SetUnit("m").SetDescription(
        QString("Physical %1 position of camera in world coordinates (meters).").arg(letter));
    row.SetReadOnly(source_->IsFile());  // the scene is seen from where it was filmed
    changes_[&row] = [this, coordinate](const PropertyItem& changed) {
      // Reads the present position anew and replaces one coordinate, so the other two keep what
      // was entered since the rows were built. With (1.5, 0, 0), entering -2 for Z moves the
      // source to (1.5, 0, -2).
      CVector3 position = source_->GetTransform().GetTranslation();
      position.*coordinate = static_cast<float>(changed.GetValue());
      MoveSource(*source_, position);
      Refill();  // for the matrix
    };
  }
  PropertyItem& matrix = settings.AddText("Calibration Matrix").SetReadOnly();
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) {
      // Captions count from 1, row first. The translation is in the last row, so X appears as
      // "41", which is m[3][0].
      const QString caption = QString("%1%2").arg(row + 1).arg(column + 1);
      matrix.AddDecimal(caption, transform.m[row][column], "%0.3f").SetReadOnly();
    }
  }
}

// The choices are numbered by their place, with 0 for no microphone, so names start at 1. The
// numbers hold only for this list; what is stored in the source is the name.
void CAVPropertiesDlg::AddMicrophoneRow(PropertyItem& settings) {
  std::vector<std::string> names = ListAudioSources();
  const std::string& current = source_->audio_source;
  // One that is away now is still the chosen one.
  if (!current.empty() && std::ranges::count(names, current) == 0) names.push_back(current);
  PropertyChoices microphones{{"[None]", 0}};
  int chosen = 0;
  for (const std::string& name : names) {
    // The size before the push is the place that the new entry gets: the first name is added when
    // only "[None]" is there, so it becomes 1.
    const int place = static_cast<int>(microphones.size());
    microphones.push_back({ToQt(name), place});
    if (name == current) chosen = place;
  }
  PropertyItem& sound = settings.AddChoice("Audio Source", chosen, microphones);
  sound.SetDescription("Sets the audio source device for this camera.");
  locked_in_takes_.push_back(&sound);
  changes_[&sound] = [this](const PropertyItem& row) {
    // Place 0 must become an empty name, or the caption "[None]" would be taken for a device.
    // SetAudioSource does the work here, since the row isn't bound to audio_source.
    SetAudioSource(*source_, row.GetInteger() > 0 ? row.GetText().toStdString() : "");
    CurrentDocument().SetModifiedFlag(true);
  };
}

// Most of these rows are given a pointer to a field and need no function of their own. Only what
// must also reach the document or the device is entered in changes_.
void CAVPropertiesDlg::AddSourceRows() {
  CAVSource& source = *source_;
  PropertyItem& settings = grid_->AddCategory("Settings").SetDescription("Settings Category");
  AddPlacementRows(settings);
  settings.AddDecimal("ViewPlaneDistance", &source.view_plane_distance)
      .SetSlider(0, 3000)
      .SetUnit("mm")
      .SetDescription("Physical distance ( in mm ) from camera to view plane (e.g. face).");
  PropertyItem& field_of_view =
      settings.AddDecimal("FieldOfView", &source.field_of_view, "%0.3f").SetSlider(0, 180);
  field_of_view.SetUnit("°").SetDescription("Field Of View (or View Angle) (degrees).");
  field_of_view.SetReadOnly(source.IsFile());
  changes_[&field_of_view] = [](const PropertyItem&) {
    CurrentDocument().SetModifiedFlag(true);  // a project keeps it, as it keeps the place
  };
  for (const auto& [axis, offset] :
       {std::pair('X', &source.x_offset), {'Y', &source.y_offset}, {'Z', &source.z_offset}}) {
    settings.AddSpin(QString("%1 offset").arg(axis), offset, "%0.3f")
        .SetUnit("m")
        .SetDescription(QString("%1 offset of video plane (in world coords).").arg(axis));
  }
  settings.AddDecimal("Opacity", &source.opacity, "%0.3f")
      .SetDescription("Opacity of the displayed video image in the 3D view.");
  // A file has no microphone to choose.
  if (!source.IsFile()) AddMicrophoneRow(settings);
  locked_in_takes_.push_back(&settings.AddButton("Reset", "Reset"));
  PropertyItem& clock = settings.AddCheck("Enable Clock", &source.enable_clock);
  clock.SetDescription("Turns on/off low level audio/video synch clock.");
  changes_[&clock] = [this](const PropertyItem& row) {
    // The bound field only remembers the choice; the device has to be told as well.
    source_->GetDevice().EnableClock(row.GetValue() != 0);
  };
  settings.AddInteger("Frame Offset", &source.frame_offset)
      .SetSlider(-50, 50)
      .SetDescription("Number of frames to delay video behind marker data.");
  AddFrameDecimation(settings, source);
  settings.AddCheck("Audio Synched Playback", &source.audio_synched_playback)
      .SetDescription("Stream AV file playback according to audio data playback rate.");
}

// The microphone is cleared before reopening, so that the source is opened again without it. The
// refill is needed because the microphone row shows a place worked out when it was built and would
// go on naming the old one.
void CAVPropertiesDlg::Reset() {
  source_->audio_source.clear();
  source_->Reopen();
  Refill();
}

// --- Video cameras by the makers of the marker cameras ---

void CAVPropertiesDlg::AddDeviceRows() {
  CAVSource& source = *source_;
  // Must come before the rows, which take their first values from the source's fields. The frame
  // rate is returned instead, and its row holds a plain value with no field behind it.
  const int frame_rate = ReadDeviceSettings(source);
  PropertyItem& settings = grid_->AddCategory("Lumora").SetDescription("Lumora Cameras Settings");
  // The device keeps these, too.
  const auto hand_on = [this](PropertyItem& row, DeviceProperty property) -> PropertyItem& {
    changes_[&row] = [this, property](const PropertyItem& changed) {
      SetDeviceProperty(*source_, property, changed.GetInteger());
    };
    return row;
  };

  AddMicrophoneRow(settings);
  settings.AddSpin("Audio Waveform Scale", &source.waveform_scale, "%0.2f")
      .SetDescription("Scales the audio values for display.");

  hand_on(settings.AddChoice("Framerate", frame_rate, kFixedFrameRates), DeviceProperty::kFrameRate)
      .SetDescription("Sets the capture rate on the camera.");
  hand_on(settings.AddInteger("Exposure", &source.exposure), DeviceProperty::kExposure)
      .SetSlider(0, 479)
      .SetDescription(kExposureText);
  hand_on(settings.AddInteger("LED Intensity", &source.led_intensity),
          DeviceProperty::kLedIntensity)
      .SetSlider(0, kMostIntensity)
      .SetDescription(kIntensityText);
  hand_on(settings.AddChoice("Video Type", &source.video_type,
                             {{"Segment", 0},
                              {"Greyscale", 1},
                              {"HW Object", 2},
                              {"Interleaved Greyscale", 3},
                              {"Selective Greyscale", 4},
                              {"Greyscale Segment", 5}}),
          DeviceProperty::kVideoType)
      .SetDescription("Selects the type of video data sent by the camera.");
  hand_on(AddFrameDecimation(settings, source), DeviceProperty::kFrameDecimation);
  hand_on(settings.AddChoice("Size Decimation", &source.size_decimation, kSizeDecimations),
          DeviceProperty::kSizeDecimation)
      .SetDescription(kSizeDecimationText);
  settings
      .AddChoice("TimeStamp", &source.style.time_stamp,
                 {{"None", FrameStyle::kNone},
                  {"System Clock", FrameStyle::kSystemClock},
                  {"Sample Time", FrameStyle::kSampleTime}})
      .SetDescription("Sets the 'burned in' timestamp source for the image.");
  hand_on(settings.AddChoice("IR Band-Pass Filter", &source.ir_filter, kOnOff),
          DeviceProperty::kIRFilter)
      .SetDescription("Filters through IR light only.");
}

// --- Marker cameras that film the scene ---

void CAVPropertiesDlg::AddCameraRateRows(PropertyItem& settings) {
  const CLumoraCam& camera = *camera_;
  const QString rate_text = "Sets the capture rate on the camera.";
  if (HasFixedFrameRates(camera)) {
    camera_rate_ = &settings.AddChoice("Framerate", camera.GetFrameRate(), kFixedFrameRates);
    camera_rate_->SetDescription(rate_text);
  } else {
    int slowest, fastest;
    camera.GetFrameRateRange(slowest, fastest);
    camera_rate_ = &settings.AddInteger("Framerate", camera.GetFrameRate());
    camera_rate_->SetSlider(slowest, fastest)
        .SetDescription(rate_text + QString(" Maximum is %1.").arg(fastest));
  }
  locked_in_takes_.push_back(camera_rate_);
  changes_[camera_rate_] = [this](const PropertyItem& row) {
    SetSceneCameraFrameRate(*camera_, row.GetInteger());
    // A new rate also changes the permitted exposures, so the exposure row has to follow at once.
    FollowFrameRate();
  };

  int shortest, longest;
  camera.GetExposureRange(shortest, longest);
  camera_exposure_ = &settings.AddInteger("Exposure", camera.GetSettings().exposure);
  camera_exposure_->SetSlider(shortest, longest).SetDescription(kExposureText);
  changes_[camera_exposure_] = [this](const PropertyItem& row) {
    camera_->SetExposure(row.GetInteger());
  };
}

void CAVPropertiesDlg::AddCameraRows() {
  const CLumoraCam& camera = *camera_;
  const CameraSettings& now = camera.GetSettings();
  const int32_t id = camera.GetId();
  PropertyItem& settings = grid_->AddCategory("Lumora").SetDescription("Lumora Cameras Settings");
  AddCameraRateRows(settings);
  // Adds a choice whose function gets the chosen number. The setter is copied into changes_,
  // because it is called long after this function has returned. The row is returned for callers
  // that also want to lock it.
  const auto add_choice = [&](const char* caption, int value, const PropertyChoices& choices,
                              const char* description, const std::function<void(int)>& set) {
    PropertyItem& row = settings.AddChoice(caption, value, choices).SetDescription(description);
    changes_[&row] = [set](const PropertyItem& changed) { set(changed.GetInteger()); };
    return &row;
  };
  // Adapts a setter that takes a bool to the int that add_choice passes on. It uses camera_ at the
  // time of the change, not the local reference.
  const auto set_camera = [this](void (CLumoraCam::*set)(bool)) {
    return [this, set](int on) { (*camera_.*set)(on != 0); };
  };

  PropertyItem& intensity = settings.AddInteger("LED Intensity", now.intensity);
  intensity.SetSlider(0, kMostIntensity).SetDescription(kIntensityText);
  changes_[&intensity] = [this](const PropertyItem& row) {
    camera_->SetIntensity(row.GetInteger());
  };
  // There is no choice, because the camera sends the best that it can.
  const bool is_compressed = camera.SupportsMJPEG();
  settings.AddChoice("Video Type", 0, {{is_compressed ? "MJPEG" : "Greyscale", 0}})
      .SetDescription("Selects the type of video data sent by the camera.");
  add_choice("Frame Decimation", DocGetCameraGrayscaleFrameDecimation(id),
             {{"Drop No Frames", 1},
              {"Every Other Frames", 2},
              {"Every Fourth Frames", 4},
              {"Every Eighth Frames", 8}},
             "Sets the frame discarding rate.",
             [id](int value) { DocSetCameraGrayscaleFrameDecimation(id, value); });
  const int mode = camera.GetGrayscaleMode();
  locked_in_takes_.push_back(
      add_choice("Size Decimation", mode >= 0 ? mode : DocGetCameraGrayscaleSizeDecimation(id),
                 kSizeDecimations, kSizeDecimationText,
                 [this](int value) { SetSceneCameraSizeDecimation(*camera_, value); }));
  add_choice("IR Band-Pass Filter", now.ir_filter, kOnOff, "Filters through IR light only.",
             set_camera(&CLumoraCam::SetIRFilter));
  // Manual steps and automatic control exclude each other: a camera with gain steps gets only the
  // first row, others get the two automatic ones, and a camera without automatic control gets
  // none.
  if (Vistrel::TraitsOf(camera.GetRevision()).has_gain_steps) {
    add_choice("Manual Gain Control", camera.GetImagerGain(),
               {{"Low (Short Range)", 0}, {"Medium (Mid Range)", 1}, {"High (Long Range)", 2}},
               "Manually adjusts gain.", [this](int step) { camera_->SetImagerGain(step); });
  } else if (!camera.IsWithoutAutomaticControl()) {
    add_choice("Automatic Gain Control", now.agc, kOnOff, "Automatically adjusts gain.",
               set_camera(&CLumoraCam::SetAGC));
    add_choice("Automatic Exposure Control", now.aec, kOnOff, "Automatically adjusts exposure.",
               set_camera(&CLumoraCam::SetAEC));
  }
}

void CAVPropertiesDlg::FollowFrameRate() {
  if (camera_rate_ == nullptr) return;
  // The exposure is fitted to the new rate first, so that the value and range read below are the
  // ones that now hold.
  FitSceneCameraExposure(*camera_);
  int shortest, longest;
  camera_->GetExposureRange(shortest, longest);
  camera_rate_->SetValue(camera_->GetFrameRate());
  camera_exposure_->SetValue(camera_->GetSettings().exposure).SetSlider(shortest, longest);
}

// --- Changes ---

void CAVPropertiesDlg::OnValueChanged(PropertyItem* row) {
  const auto found = changes_.find(row);
  if (found == changes_.end()) return;
  const Change change = found->second;  // it may replace all rows
  RunGuarded([&] { change(*row); });
  // For a source, the functions that need it set the flag themselves.
  if (camera_ != nullptr) CurrentDocument().SetModifiedFlag(true);  // a project keeps all of it
}

void CAVPropertiesDlg::LockRowsInTakes() {
  for (PropertyItem* const row : locked_in_takes_) row->SetReadOnly(!Recording::Get().IsKept());
}
