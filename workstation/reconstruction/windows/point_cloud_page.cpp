/*
 * Lays out a settings page and ties its widgets to two stores, the reconstruction settings and the
 * limits of the capture volume. The code here keeps no copy of a value: a binding reads the store,
 * and an entry fetches the whole struct, changes it and sets it again. Build makes the rows, and
 * OnLoad disables those that another setting rules. When the stores change without an entry, by a
 * reset or a loaded project, Load must follow so that the widgets catch up.
 */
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

// There is no flag for this: limits that equal a default-constructed CaptureVolumeLimits count as
// off.
bool AreLimitsOn() { return GetCaptureVolumeLimits() != CaptureVolumeLimits{}; }

// Either way the limits set before are lost: off empties them, on starts again from the defaults
// of the current capture space.
void SwitchLimits(bool on) {
  SetCaptureVolumeLimits(on ? CaptureVolumeLimits::Defaults(CurrentCaptureSpace)
                            : CaptureVolumeLimits{});
}

// One of two bounds. A value that would cross the other one, which leaves no markers, takes that
// along: a lower bound to `distance` above itself, an upper one below.
template <typename Settings, int kLeast, int kMost>
BoundedBinding Bound(Settings (*get)(), void (*set)(const Settings&),
                     Bounded<kLeast, kMost> Settings::*bound,
                     Bounded<kLeast, kMost> Settings::*other, int distance) {
  const auto replace = [=](int value) {
    Settings settings = get();
    settings.*bound = value;
    // With distance 1, a least length of 900 beside a greatest of 100 gives max(100, 901) = 901.
    // With -1, a greatest of 100 beside a least of 900 gives min(900, 99) = 99. Bounds that don't
    // cross stay as they are.
    settings.*other = distance > 0 ? std::max<int>(settings.*other, value + distance)
                                   : std::min<int>(settings.*other, value + distance);
    set(settings);
  };
  // The range stops short at one end to leave room for the other bound: with distance 1 it is
  // kLeast to kMost - 1, with -1 it is kLeast + 1 to kMost.
  return {{[=] { return get().*bound; }, replace},
          std::max(kLeast, kLeast - distance),
          std::min(kMost, kMost - distance)};
}

}  // namespace

void CReconst3DParamPageDlg::Build(FormRows& rows) {
  using Settings = ReconstructionSettings;
  const SettingsFields field(GetReconstructionSettings, SetReconstructionSettings);
  rows.Heading("Markers");
  rows.Number(kResidual, "Residual (mm)", field(&Settings::residual))
      ->setToolTip("The farthest that a ray may pass by its marker");
  rows.Number(kMinimumRays, "Min Rays", field(&Settings::minimum_ray_count))
      ->setToolTip("How many cameras must see a marker");
  rows.Number(kMinimumAngle, "Min Angle", field(&Settings::minimum_angle), "°")
      ->setToolTip("Two of a marker's rays must meet at this angle or a wider one");
  const auto ray_length = [](auto bound, auto other, int distance) {
    return Bound(GetReconstructionSettings, SetReconstructionSettings, bound, other, distance);
  };
  rows.Number(kMinimumRayLength, "Min Ray Len (cm)",
              ray_length(&Settings::minimum_ray_length, &Settings::maximum_ray_length, 1))
      ->setToolTip("The least distance of a marker from a camera");
  rows.Number(kMaximumRayLength, "Max Ray Len (cm)",
              ray_length(&Settings::maximum_ray_length, &Settings::minimum_ray_length, -1))
      ->setToolTip("The greatest distance of a marker from a camera");
  rows.Number(kEdgeWidth, "Image Edge", field(&Settings::edge_width), "px")
      ->setToolTip("Points this near to the border of an image don't count");

  rows.Heading("Frame Synchronization");
  rows.Check(kAutomaticSynchronisation, "Automatic", field(&Settings::automatic_synchronisation))
      ->setToolTip("The cameras, or the take, decide between time and frame ID");
  rows.Choice(kSynchronisation, "Match by", {"Time", "ID", "Last"},
              field(&Settings::synchronisation));
  rows.Number(kSynchronisationDifference, "Max Difference",
              field(&Settings::synchronisation_difference), "ms")
      ->setToolTip("Frames that are matched by time may be this far apart");

  using Limits = CaptureVolumeLimits;
  using Limit = Limits::Limit Limits::*;
  // The limits come as pointers to members, so one function serves the three axes.
  const auto from_to = [](int lower_id, Limit lower, int upper_id, Limit upper) {
    const auto limit = [](int id, Limit bound, Limit other, int distance) {
      const BoundedBinding value =
          Bound(GetCaptureVolumeLimits, SetCaptureVolumeLimits, bound, other, distance);
      return FormRows::NumberField{id, {value.minimum, value.maximum, "cm"}, value};
    };
    return std::vector{limit(lower_id, lower, upper, 1), limit(upper_id, upper, lower, -1)};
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
  // Counts on the ids from kXLower to kZUpper standing together in ItemId; one put between them
  // would be switched along.
  for (int id = kXLower; id <= kZUpper; ++id) EnableItem(id, AreLimitsOn());
}

void CReconst3DParamPageDlg::UpdatePage(bool reset) {
  if (reset) ResetReconstructionSettings();
  Load();
}

void CReconst3DParamPageDlg::SerializePage(CMoCapArchive& archive) {
  SerializeReconstructionSettings(archive);
  // Storing changes nothing that the page shows. When loading throws, this isn't reached and the
  // widgets stay as they were.
  if (archive.IsLoading()) Load();
}
