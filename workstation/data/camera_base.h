#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/data/scene_item.h"

class CArchive;

// One camera's calibration as files and recordings keep it: the 43 four-byte slots of the
// calibration engine's CALIB_RESULT, of which the last two are counters and the others numbers.
struct StoredCalibResult {
  static constexpr int kSlots = 43;
  std::array<float, kSlots> slots{};

  bool operator==(const StoredCalibResult&) const = default;
};
static_assert(sizeof(StoredCalibResult) == 172);

// A rectangle of the image that is masked, in pixels.
struct BlockingRectangle {
  int32_t left = 0;
  int32_t top = 0;
  int32_t right = 0;
  int32_t bottom = 0;
};

// A camera of the scene: where it stands, how it sees, and what it was told to ignore. Plain data;
// the cameras that are bound to a device derive from it.
class CCameraBase : public CData {
 public:
  using CData::CData;  // The id is the camera's serial number.
  SceneItemType GetTypeCode() const override { return SceneItemType::kCameraBase; }

  // Back to a generic camera without calibration; the id stays.
  virtual void Reset();
  // Takes a calibration over; one without an image size marks the camera as uncalibrated.
  virtual void ApplyCalibResult(const StoredCalibResult& result);

  // The id, the calibration and the masked rectangles, as recordings keep them.
  void Serialize(CArchive& archive);

  int32_t number = 0;  // on the camera's own display
  std::string name;
  int32_t image_width = 0;   // pixels
  int32_t image_height = 0;  // pixels
  bool calibrated = false;
  StoredCalibResult calib_result;
  std::vector<BlockingRectangle> blocking_rectangles;

  CVector3 position;  // metres
  CMatrix4 pose;      // from the camera to the world
  CMatrix4 view;      // from the world to the camera
  CMatrix4 projection;
  CMatrix4 lens;
  float field_of_view = 0;       // between top and bottom, radians
  float principal_offset_x = 0;  // pixels from the image's middle
  float principal_offset_y = 0;  // pixels from the image's middle
  float pixel_aspect = 1;
  float skew = 0;
};
