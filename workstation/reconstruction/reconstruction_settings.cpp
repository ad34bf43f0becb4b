/*
 * Holds the process-wide settings and volume limits behind one mutex and converts them between
 * people's whole units and the metres, seconds and radians of the engines and calibration records.
 * Getters hand out copies, so a caller changes its copy and sets it back whole. The
 * synchronisation window also lives in SynchronisationWindow, which the setter writes and the
 * getter reads. The conversions go through these getters and setters, which take the mutex
 * themselves, so none may be called with it held.
 */
#include "workstation/reconstruction/reconstruction_settings.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <numbers>

#include "workstation/calibration-engine/files/calibration_profile.h"
#include "workstation/data/scene/reconstruction_input.h"

namespace {

constexpr float kRadians = std::numbers::pi_v<float> / 180;

std::mutex settings_lock;
ReconstructionSettings current_settings;  // under the lock, as the limits
CaptureVolumeLimits current_limits;

// Clamping comes first because lround's result and the cast to int couldn't hold a huge value from
// a record.
int Rounded(double value) { return static_cast<int>(std::lround(std::clamp(value, -1e6, 1e6))); }

// Takes a value of a record over, when it has it, as so many of the settings' units.
template <typename T, typename Setting>
void Take(const Property<T>& value, double units, Setting& setting) {
  // Rounding undoes what binary fractions lose: 29 cm is stored as 0.29, and 0.29 * 100 is
  // slightly below 29, which a plain cast would make 28. The Bounded setting then limits the
  // result to its range.
  if (value.IsSet()) setting = Rounded(value.Get() * units);
}

}  // namespace

ReconstructionSettings ReconstructionSettings::Defaults(CaptureSpace space) {
  ReconstructionSettings settings;
  if (space == CaptureSpace::kFacial) {
    settings.residual = 2;
    settings.minimum_ray_length = 10;
  }
  return settings;
}

CaptureVolumeLimits CaptureVolumeLimits::Defaults(CaptureSpace space) {
  // The values follow the order of the members, upper before lower for each axis, so here y runs
  // from -10 to 150 cm.
  if (space == CaptureSpace::kFacial) return {50, -50, 150, -10, 50, -50};
  return {200, -200, 250, -10, 200, -200};
}

ReconstructionSettings GetReconstructionSettings() {
  std::lock_guard guard(settings_lock);
  ReconstructionSettings settings = current_settings;
  // The window's own value wins over the copy in current_settings, so readers of either see the
  // same difference.
  settings.synchronisation_difference = SynchronisationWindow.load();
  return settings;
}

void SetReconstructionSettings(const ReconstructionSettings& settings) {
  std::lock_guard guard(settings_lock);
  current_settings = settings;
  SynchronisationWindow = settings.synchronisation_difference;
}

void SetSynchronisationState(int state) {
  std::lock_guard guard(settings_lock);
  if (!current_settings.automatic_synchronisation) return;
  // The range is checked before the cast, so -1 or a number above kLast becomes kFrameId and no
  // invalid enumerator is kept.
  const bool is_known = state >= 0 && state <= static_cast<int>(Synchronisation::kLast);
  current_settings.synchronisation =
      is_known ? static_cast<Synchronisation>(state) : Synchronisation::kFrameId;
}

CaptureVolumeLimits GetCaptureVolumeLimits() {
  std::lock_guard guard(settings_lock);
  return current_limits;
}

void SetCaptureVolumeLimits(const CaptureVolumeLimits& limits) {
  std::lock_guard guard(settings_lock);
  current_limits = limits;
}

PointCloudSettings GetPointCloudSettings() {
  const ReconstructionSettings settings = GetReconstructionSettings();
  const CaptureVolumeLimits limits = GetCaptureVolumeLimits();
  const auto metres = [](int centimetres) { return static_cast<float>(centimetres) / 100; };

  PointCloudSettings result;
  result.residual = static_cast<float>(settings.residual) / 1000;
  result.minimum_ray_count = settings.minimum_ray_count;
  result.minimum_angle = static_cast<float>(settings.minimum_angle) * kRadians;
  result.minimum_ray_length = metres(settings.minimum_ray_length);
  result.maximum_ray_length = metres(settings.maximum_ray_length);
  result.edge_width = settings.edge_width;
  result.synchronisation = settings.synchronisation;
  result.synchronisation_difference =
      static_cast<float>(settings.synchronisation_difference) / 1000;
  // Limits with an empty axis, such as y alone from -10 to 150, enclose nothing, so the result
  // keeps the limits it was made with.
  if (limits.HasAllAxes()) {
    result.limits = {{metres(limits.x_lower), metres(limits.y_lower), metres(limits.z_lower)},
                     {metres(limits.x_upper), metres(limits.y_upper), metres(limits.z_upper)}};
  }
  return result;
}

SettingsRecord StoreReconstructionSettings() {
  const ReconstructionSettings settings = GetReconstructionSettings();
  const CaptureVolumeLimits limits = GetCaptureVolumeLimits();
  SettingsRecord record;
  record.reconstruction_on.Set(true);
  record.residual.Set(settings.residual / 1000.0);
  record.minimum_angle.Set(settings.minimum_angle * std::numbers::pi / 180);
  record.minimum_ray_count.Set(settings.minimum_ray_count);
  record.minimum_ray_length.Set(settings.minimum_ray_length / 100.0);
  record.maximum_ray_length.Set(settings.maximum_ray_length / 100.0);
  record.edge_width.Set(settings.edge_width);
  record.ray_ranking_on.Set(false);
  record.ray_ranking.Set(0);
  // One axis is enough here, unlike for the point cloud, so that incomplete limits survive
  // storing.
  record.volume_limits_on.Set(limits.HasAnyAxis());
  // Lower before upper, x to z: the record's order, not that of the struct.
  // ApplyReconstructionSettings must list them alike.
  const int values[] = {limits.x_lower, limits.x_upper, limits.y_lower,
                        limits.y_upper, limits.z_lower, limits.z_upper};
  for (size_t i = 0; i < std::size(values); ++i) record.volume_limits[i].Set(values[i] / 100.0);
  return record;
}

void ApplyReconstructionSettings(const SettingsRecord& record) {
  // Starting from the present settings keeps what the record lacks, and also the synchronisation
  // and track difference, which aren't taken from it.
  ReconstructionSettings settings = GetReconstructionSettings();
  Take(record.residual, 1000, settings.residual);
  Take(record.minimum_angle, 180 / std::numbers::pi, settings.minimum_angle);
  Take(record.minimum_ray_count, 1, settings.minimum_ray_count);
  Take(record.minimum_ray_length, 100, settings.minimum_ray_length);
  Take(record.maximum_ray_length, 100, settings.maximum_ray_length);
  Take(record.edge_width, 1, settings.edge_width);
  SetReconstructionSettings(settings);

  if (!record.volume_limits_on.IsSet()) return;
  // These start at zero, so a record whose switch is off removes the limits, and one that is on
  // but lacks a value gets 0 there. Without the switch the present limits stay.
  CaptureVolumeLimits limits;
  if (record.volume_limits_on.Get()) {
    CaptureVolumeLimits::Limit* const values[] = {&limits.x_lower, &limits.x_upper,
                                                  &limits.y_lower, &limits.y_upper,
                                                  &limits.z_lower, &limits.z_upper};
    for (size_t i = 0; i < std::size(values); ++i) Take(record.volume_limits[i], 100, *values[i]);
  }
  SetCaptureVolumeLimits(limits);
}
