#include "workstation/reconstruction/windows/point_cloud_page.h"

#include <QCheckBox>
#include <QComboBox>
#include <QSpinBox>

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

}  // namespace

void CReconst3DParamPageDlg::Build(FormRows& rows) {
  using Settings = ReconstructionSettings;
  const SettingsFields field(GetReconstructionSettings, SetReconstructionSettings);
  rows.Heading("Markers");
  rows.Number(kResidual, "Residual (mm)", {1, 200}, field(&Settings::residual))
      ->setToolTip("The farthest that a ray may pass by its marker");
  rows.Number(kMinimumRays, "Min Rays", {2, 256}, field(&Settings::minimum_ray_count))
      ->setToolTip("How many cameras must see a marker");
  rows.Number(kMinimumAngle, "Min Angle (°)", {0, 180}, field(&Settings::minimum_angle))
      ->setToolTip("Two of a marker's rays must meet at this angle or a wider one");
  rows.Number(kMinimumRayLength, "Min Ray Len (cm)", {0, 1000},
              field(&Settings::minimum_ray_length))
      ->setToolTip("The least distance of a marker from a camera");
  rows.Number(kMaximumRayLength, "Max Ray Len (cm)", {0, 1000},
              field(&Settings::maximum_ray_length))
      ->setToolTip("The greatest distance of a marker from a camera");
  rows.Number(kEdgeWidth, "Image Edge (px)", {0, 1000}, field(&Settings::edge_width))
      ->setToolTip("Points this near to the border of an image don't count");

  rows.Heading("Frame Synchronization");
  rows.Check(kAutomaticSynchronisation, "Automatic", field(&Settings::automatic_synchronisation))
      ->setToolTip("The cameras, or the take, decide between time and frame ID");
  rows.Choice(kSynchronisation, "Match by", {"Time", "ID", "Last"},
              field(&Settings::synchronisation));
  rows.Number(kSynchronisationDifference, "Max Difference (ms)", {0, 1000},
              field(&Settings::synchronisation_difference))
      ->setToolTip("Frames that are matched by time may be this far apart");

  using Limits = CaptureVolumeLimits;
  const SettingsFields limit(GetCaptureVolumeLimits, SetCaptureVolumeLimits);
  const NumberRange range{-5000, 5000};
  rows.Heading("Capture Volume");
  rows.Check(kLimitsOn, "Limit the Volume", {AreLimitsOn, SwitchLimits})
      ->setToolTip("Markers beyond the limits are left out");
  rows.Numbers("X from, to (cm)", {{kXLower, range, limit(&Limits::x_lower)},
                                   {kXUpper, range, limit(&Limits::x_upper)}});
  rows.Numbers("Y from, to (cm)", {{kYLower, range, limit(&Limits::y_lower)},
                                   {kYUpper, range, limit(&Limits::y_upper)}});
  rows.Numbers("Z from, to (cm)", {{kZLower, range, limit(&Limits::z_lower)},
                                   {kZUpper, range, limit(&Limits::z_upper)}});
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
  Load();
}
