#pragma once

#include <atomic>
#include <cstdint>

#include "workstation/base/app_mode.h"
#include "workstation/base/bounded.h"
#include "workstation/reconstruction/point_cloud_settings.h"

struct SettingsRecord;

// The settings of the reconstruction as people see them. They are process-wide; every frame is
// reconstructed with those that hold when it begins. Any thread may call the functions.

struct ReconstructionSettings {
  Bounded<1, 200> residual = 10;  // mm
  Bounded<2, 256> minimum_ray_count = 3;
  Bounded<0, 180> minimum_angle = 5;                 // degrees
  Bounded<0, 1000> minimum_ray_length = 20;          // cm
  Bounded<0, 1000> maximum_ray_length = 1000;        // cm
  Bounded<0, 1000> synchronisation_difference = 16;  // ms
  Bounded<0, 1000> edge_width = 15;                  // pixels
  Bounded<0, 1000> track_difference = 0;             // ms; only kept
  Synchronisation synchronisation = Synchronisation::kFrameId;
  bool automatic_synchronisation = true;  // the cameras decide between time and frame id

  // Those for a whole body, or for a face in front of near cameras.
  static ReconstructionSettings Defaults(CaptureSpace space);

  bool operator==(const ReconstructionSettings&) const = default;
};

ReconstructionSettings GetReconstructionSettings();
void SetReconstructionSettings(const ReconstructionSettings& settings);
// A Synchronisation, as the cameras or a take's file tell it; what it can't be means kFrameId. Has
// an effect only while the synchronisation is automatic.
void SetSynchronisationState(int state);

// Where markers count. Made without any limit.
struct CaptureVolumeLimits {
  using Limit = Bounded<-5000, 5000>;  // cm

  Limit x_upper = 0;
  Limit x_lower = 0;
  Limit y_upper = 0;
  Limit y_lower = 0;
  Limit z_upper = 0;
  Limit z_lower = 0;

  // What the limits are when they are switched on.
  static CaptureVolumeLimits Defaults(CaptureSpace space);

  // Enough to be drawn and to be stored with a calibration.
  bool HasAnyAxis() const { return x_upper > x_lower || y_upper > y_lower || z_upper > z_lower; }
  // Markers are only left out when the limits enclose a volume.
  bool HasAllAxes() const { return x_upper > x_lower && y_upper > y_lower && z_upper > z_lower; }

  bool operator==(const CaptureVolumeLimits&) const = default;
};

CaptureVolumeLimits GetCaptureVolumeLimits();
void SetCaptureVolumeLimits(const CaptureVolumeLimits& limits);

// The settings and limits in the engines' units.
PointCloudSettings GetPointCloudSettings();

// As they are kept with a calibration. What a record doesn't have stays as it is.
SettingsRecord StoreReconstructionSettings();
void ApplyReconstructionSettings(const SettingsRecord& record);

// Whether anybody wants to see how near the rays pass by their markers.
inline std::atomic<int32_t> ResidualOption{0};
// The windows that show the rays of selected markers, one bit for each.
inline std::atomic<uint32_t> SelectedRaysMask{0};
inline bool AreMarkerRaysWanted() { return ResidualOption != 0 || SelectedRaysMask != 0; }

// Whether the reconstructed frames are counted for the display.
inline std::atomic<int32_t> ReconstructionRateCounting{1};
