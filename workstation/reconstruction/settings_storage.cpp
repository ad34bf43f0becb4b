/*
 * Moves the settings and limits between the process and a project file, and resets them for a new
 * project. Loading works on local copies, which are adopted only after the block has been read and
 * checked, so an exception leaves the process as it was.
 */
#include "workstation/reconstruction/settings_storage.h"

#include "workstation/base/settings_block.h"
#include "workstation/reconstruction/capture_space.h"
#include "workstation/reconstruction/reconstruction_settings.h"

namespace {

constexpr int32_t kReconstructionBlockVersion = 1;

void AdoptProjectSettings(ReconstructionSettings settings, const CaptureVolumeLimits& limits) {
  const ReconstructionSettings present = GetReconstructionSettings();
  // Only when both sides are automatic does the present synchronisation stay. A project with a
  // manual choice brings its own, and one that replaces a manual choice brings its stored value.
  if (settings.automatic_synchronisation && present.automatic_synchronisation) {
    settings.synchronisation = present.synchronisation;
  }
  SetReconstructionSettings(settings);
  SetCaptureVolumeLimits(limits);
}

}  // namespace

void ResetReconstructionSettings() {
  AdoptProjectSettings(ReconstructionSettings::Defaults(CurrentCaptureSpace), {});
  ForgetOtherCaptureSpace();
}

void SerializeReconstructionSettings(CArchive& archive) {
  ReconstructionSettings settings = GetReconstructionSettings();
  CaptureVolumeLimits limits = GetCaptureVolumeLimits();
  // One list serves storing and loading, so the order of the fields is the layout of the block.
  SerializeSettingsBlock(archive, kReconstructionBlockVersion, [&](StoredSettings& fields) {
    fields(settings.residual, settings.minimum_ray_count, settings.minimum_angle,
           settings.minimum_ray_length, settings.maximum_ray_length,
           settings.synchronisation_difference, settings.edge_width, settings.track_difference,
           settings.synchronisation, settings.automatic_synchronisation, limits.x_upper,
           limits.x_lower, limits.y_upper, limits.y_lower, limits.z_upper, limits.z_lower);
  });
  if (archive.IsStoring()) return;
  // The enumerator comes from a file and may hold any number; it is checked here, before anything
  // is set.
  if (settings.synchronisation < Synchronisation{} ||
      settings.synchronisation > Synchronisation::kLast) {
    throw SettingsBlockError("The project's point cloud settings are damaged.");
  }
  AdoptProjectSettings(settings, limits);
}
