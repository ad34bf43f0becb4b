#include "workstation/reconstruction/windows/point_cloud_page.h"

#include <QCheckBox>
#include <QComboBox>
#include <QSpinBox>
#include <algorithm>
#include <vector>

#include "workstation/base/mocap_archive.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/reconstruction/settings_storage.h"
#include "workstation/ui/settings_field.h"

namespace {

bool AreLimitsOn() { return GetCaptureVolumeLimits() != CaptureVolumeLimits{}; }

void SwitchLimits(bool on) {
  SetCaptureVolumeLimits(on ? CaptureVolumeLimits::Defaults(CurrentCaptureSpace)
                            : CaptureVolumeLimits{});
}

// One of two bounds. A value that would cross the other one, which leaves no markers, takes that
// along: a lower bound to `distance` above itself, an upper one below.
template <typename Settings>
Binding<int> Bound(Settings (*get)(), void (*set)(const Settings&), int Settings::*bound,
                   int Settings::*other, int distance) {
  return {[=] { return get().*bound; },
          [=](int value) {
            Settings settings = get();
            settings.*bound = value;
            settings.*other = distance > 0 ? std::max(settings.*other, value + distance)
                                           : std::min(settings.*other, value + distance);
            set(settings);
          }};
}

}  // namespace

void CReconst3DParamPageDlg::Build(FormRows& rows) {
  using Settings = ReconstructionSettings;
  const SettingsFields field(GetReconstructionSettings, SetReconstructionSettings);
  rows.Heading("Markers");
  rows.Number(kResidual, "Residual", {1, 200, "mm"}, field(&Settings::residual))
      ->setToolTip("The farthest that a ray may pass by its marker");
  rows.Number(kMinimumRays, "Min Rays", {2, 256}, field(&Settings::minimum_ray_count))
      ->setToolTip("How many cameras must see a marker");
  rows.Number(kMinimumAngle, "Min Angle", {0, 180, "°"}, field(&Settings::minimum_angle))
      ->setToolTip("Two of a marker's rays must meet at this angle or a wider one");
  const auto ray_length = [](int Settings::*bound, int Settings::*other, int distance) {
    return Bound(GetReconstructionSettings, SetReconstructionSettings, bound, other, distance);
  };
  rows.Number(kMinimumRayLength, "Min Ray Len", {0, 999, "cm"},
              ray_length(&Settings::minimum_ray_length, &Settings::maximum_ray_length, 1))
      ->setToolTip("The least distance of a marker from a camera");
  rows.Number(kMaximumRayLength, "Max Ray Len", {1, 1000, "cm"},
              ray_length(&Settings::maximum_ray_length, &Settings::minimum_ray_length, -1))
      ->setToolTip("The greatest distance of a marker from a camera");
  rows.Number(kEdgeWidth, "Image Edge", {0, 1000, "px"}, field(&Settings::edge_width))
      ->setToolTip("Points this near to the border of an image don't count");

  rows.Heading("Frame Synchronization");
  rows.Check(kAutomaticSynchronisation, "Automatic", field(&Settings::automatic_synchronisation))
      ->setToolTip("The cameras, or the take, decide between time and frame ID");
  rows.Choice(kSynchronisation, "Match by", {"Time", "ID", "Last"},
              field(&Settings::synchronisation));
  rows.Number(kSynchronisationDifference, "Max Difference", {0, 1000, "ms"},
              field(&Settings::synchronisation_difference))
      ->setToolTip("Frames that are matched by time may be this far apart");

  using Limits = CaptureVolumeLimits;
  const auto from_to = [](int lower_id, int Limits::*lower, int upper_id, int Limits::*upper) {
    const auto limit = [](int Limits::*bound, int Limits::*other, int distance) {
      return Bound(GetCaptureVolumeLimits, SetCaptureVolumeLimits, bound, other, distance);
    };
    return std::vector<FormRows::NumberField>{
        {lower_id, {-5000, 4999, "cm"}, limit(lower, upper, 1)},
        {upper_id, {-4999, 5000, "cm"}, limit(upper, lower, -1)}};
  };
  rows.Heading("Capture Volume");
  rows.Check(kLimitsOn, "Limit the Volume", {AreLimitsOn, SwitchLimits})
      ->setToolTip("Markers beyond the limits are left out");
  rows.Numbers("X from, to", from_to(kXLower, &Limits::x_lower, kXUpper, &Limits::x_upper));
  rows.Numbers("Y from, to", from_to(kYLower, &Limits::y_lower, kYUpper, &Limits::y_upper));
  rows.Numbers("Z from, to", from_to(kZLower, &Limits::z_lower, kZUpper, &Limits::z_upper));
}

void CReconst3DParamPageDlg::OnLoad() {
  EnableItem(kSynchronisation, !GetReconstructionSettings().automatic_synchronisation);
  for (int id = kXLower; id <= kZUpper; ++id) EnableItem(id, AreLimitsOn());
}

void CReconst3DParamPageDlg::UpdatePage(bool reset) {
  if (reset) ResetReconstructionSettings();
  Load();
}

void CReconst3DParamPageDlg::SerializePage(CMoCapArchive& archive) {
  SerializeReconstructionSettings(archive);
  if (archive.IsLoading()) Load();
}
