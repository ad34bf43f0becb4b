#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "workstation/base/archive.h"
#include "workstation/calibration-engine/files/result_block.h"

namespace Core {
class cSerializer;
}

// A value of a calibration profile that may not be set.
template <typename T>
class Property {
 public:
  bool IsSet() const { return value_.has_value(); }
  // Throws an ArchiveDataError when the value isn't set.
  const T& Get() const {
    if (!value_) throw ArchiveDataError("Accessing uninitialized property");
    return *value_;
  }
  void Set(T value) { value_ = std::move(value); }

  bool operator==(const Property&) const = default;

 private:
  std::optional<T> value_;
};

// One camera of a profile. Fields are written when they are set; the reserved ones have no meaning
// and are only carried along.
struct CameraRecord {
  // Part of the image that is masked, in pixels.
  struct Rectangle {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;

    bool operator==(const Rectangle&) const = default;
  };
  struct Mask {
    int32_t width = 0;   // in cells
    int32_t height = 0;  // in cells
    int32_t cell_width = 0;
    int32_t cell_height = 0;
    std::vector<uint8_t> cells;  // width * height of them

    bool operator==(const Mask&) const = default;
  };
  enum CalibrationForm : int32_t {
    kFromResult = 0,  // `calibration` holds it
    kFromParts = 1,   // the principal point and all fields below it hold it
  };

  Property<int32_t> id;        // the camera's serial number
  Property<int32_t> revision;  // of the hardware
  Property<int32_t> model;
  Property<int32_t> reserved_1;
  Property<int32_t> width;   // of the image, pixels
  Property<int32_t> height;  // of the image, pixels
  Property<int32_t> exposure;
  Property<int32_t> threshold;
  Property<int32_t> intensity;  // of the LEDs
  Property<bool> continuous_illumination;
  Property<int32_t> video_type;
  Property<int32_t> frame_rate;
  Property<int32_t> device_option;
  Property<int32_t> reserved_2;
  Property<int32_t> reserved_3;
  Property<bool> ir_filter;
  Property<bool> automatic_gain;
  Property<bool> automatic_exposure;
  Property<bool> high_power;
  Property<double> reserved_4;
  Property<bool> fan_off_while_recording;

  Property<int32_t> calibration_form;  // a CalibrationForm
  Property<StoredCalibration> calibration;
  Property<double> principal_point_x;  // pixels
  Property<double> principal_point_y;
  Property<double> focal_length_x;  // pixels
  Property<double> focal_length_y;
  std::array<Property<double>, 3> radial_distortion;      // k1, k2, k3
  std::array<Property<double>, 2> tangential_distortion;  // p1, p2
  std::array<Property<double>, 3> position;               // metres
  // The camera's axes (right, up, forward) by columns, multiplied on the left by diag(-1, 1, -1).
  std::array<Property<double>, 9> orientation;

  std::vector<Rectangle> blocking_rectangles;  // at most 256
  Property<Mask> blocking_mask;

  bool operator==(const CameraRecord&) const = default;
};

// The settings of the 3D reconstruction that belong to a calibration.
struct SettingsRecord {
  Property<bool> reconstruction_on;
  Property<double> residual;  // metres
  std::array<Property<double>, 2> reserved_1;
  Property<double> minimum_angle;  // radians
  Property<int32_t> minimum_ray_count;
  Property<double> minimum_ray_length;  // metres
  Property<double> maximum_ray_length;  // metres
  Property<int32_t> edge_width;         // pixels
  std::array<Property<int32_t>, 2> reserved_2;
  Property<bool> ray_ranking_on;
  Property<int32_t> ray_ranking;
  Property<bool> volume_limits_on;
  std::array<Property<double>, 6> volume_limits;  // x, y, z: minimum and maximum of each, metres
  Property<bool> reserved_3;
  std::array<Property<int32_t>, 2> reserved_4;

  bool operator==(const SettingsRecord&) const = default;
};

enum class CalibrationProfileError : int32_t {
  kNone = 0,
  kTooOld = 2,
  kNoProfile = 4,  // the data is something else
  kNoContent = 7,
  kDamaged = 8,
};

// What a calibration file holds: the cameras with their settings and calibrations, and how the
// reconstruction was set.
class CalibrationProfile {
 public:
  static constexpr int32_t kHeader = 35071;  // the first word of a stored profile
  static constexpr int kMaxRecords = 256;
  // A stored profile of this size is no profile but a bare result block, the format before.
  static constexpr int32_t kRetiredSize = 8480;
  static constexpr const char* kRetiredText =
      "This calibration file is not longer supported. Please recalibrate";

  // Replaces this profile by the one that fills the rest of the stream, which must know its size.
  // False when it can't be read; error_code then says why, and a number that isn't finite counts as
  // damage. Throws an ArchiveDataError for the retired format and for values that no profile can
  // have. After a failure of either kind the records are as they were.
  bool Load(Core::cSerializer& input);
  // Appends the profile. Throws an ArchiveDataError when it couldn't be loaded again: it needs 1 to
  // 256 records of each kind.
  void Save(Core::cSerializer& output);

  std::vector<CameraRecord> cameras;
  std::vector<SettingsRecord> settings;  // usually one
  std::vector<int32_t> left_out;         // ids of the cameras that weren't in use
  CalibrationProfileError error_code = CalibrationProfileError::kNone;
};
