#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/scene_item.h"

class CArchive;
struct CameraRecord;

namespace Core {
struct DistortionModel;
}

// One camera's calibration as files and recordings keep it: the 43 four-byte slots of the
// calibration engine's CALIB_RESULT. The first two, the image size, and the last two hold int32
// values bit by bit, the others numbers.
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

  bool operator==(const BlockingRectangle&) const = default;
};

// A camera of the scene: where it stands, how it sees, and what it was told to ignore. Plain data;
// the cameras that are bound to a device derive from it.
class CCameraBase : public CData {
 public:
  using CData::CData;  // The id is the camera's serial number.
  SceneItemType GetTypeCode() const override { return SceneItemType::kCameraBase; }

  // Back to a generic camera without calibration; the id stays.
  virtual void Reset();

  // Takes over what another object for the same camera knows: its calibration, what is masked and
  // its frame rate. Id, number and name stay.
  virtual void CopySettings(const CCameraBase& other);

  // A virtual camera films the scene and doesn't track markers.
  bool IsVirtual() const { return virtual_; }
  void SetVirtual(bool on) { virtual_ = on; }
  // Frames per second; 0 while it isn't known.
  virtual int GetFrameRate() const { return frame_rate_; }
  virtual void SetFrameRate(int frames_per_second) { frame_rate_ = frames_per_second; }
  // Width and height: the stored ones, else by the resolution; 0 for an unknown one.
  std::pair<float, float> GetImagerSizeMm() const;

  // Takes a calibration over; one without an image size marks the camera as uncalibrated.
  virtual void ApplyCalibResult(const StoredCalibResult& result);
  // The same from a lens, whose polynomial takes observed to ideal image points, and a place. The
  // columns of the orientation, which is given row by row, are the camera's axes in the world:
  // left, up and backward.
  void SetCalibrationFromParts(int32_t width, int32_t height,
                               const Core::DistortionModel& lens_model,
                               const CVector3& new_position,
                               const std::array<float, 9>& orientation);
  // Moves a calibrated camera into another frame of the world: its pose goes through the rotation
  // and translation, then its position is scaled and raised by the offset in metres.
  void ApplyGroundPlane(const CMatrix4& transform, float scale, float height_offset);

  // The id, the calibration and the masked rectangles, as recordings keep them.
  void Serialize(CArchive& archive);

  int32_t number = 0;  // on the camera's own display
  std::string name;
  int32_t image_width = 0;   // pixels
  int32_t image_height = 0;  // pixels
  float imager_width = 0;    // millimetres; 0 when no device has told it
  float imager_height = 0;   // millimetres
  // The controller and the hubs that lead to the device, each ended by a backslash. Empty for
  // cameras on Ethernet.
  std::string usb_path;
  bool calibrated = false;
  bool calibrated_from_parts = false;  // decides what the lens coefficients mean
  StoredCalibResult calib_result;
  std::vector<BlockingRectangle> blocking_rectangles;
  // What a file says of the camera that will be connected under this id.
  std::shared_ptr<const CameraRecord> waiting_record;

  // The camera as the take that is played has it: its calibration and the size of its images. Null
  // while the live cameras are shown. The document gives it and takes it back.
  std::shared_ptr<CCameraBase> in_take;
  // For whoever draws or reconstructs. For the user interface's thread.
  const CCameraBase& Shown() const { return in_take != nullptr ? *in_take : *this; }

  CVector3 position;  // metres
  CMatrix4 pose;      // from the camera to the world
  CMatrix4 view;      // from the world to the camera
  CMatrix4 projection;
  // Focal lengths at [0][0] and [1][1], principal point at [0][2] and [1][2], in pixels; the radial
  // coefficients in the last row. With a calibration from parts these take observed to ideal image
  // points, else the other way round.
  CMatrix4 lens;
  std::array<float, 2> tangential{};  // goes with the radial coefficients
  float field_of_view = 0;            // between top and bottom, radians
  float principal_offset_x = 0;       // pixels from the image's middle
  float principal_offset_y = 0;       // pixels from the image's middle
  float pixel_aspect = 1;
  float skew = 0;
  float error_deviation = 0;  // of the calibration's reprojection errors, pixels
  float mean_error = 0;       // pixels

 private:
  void SetPose(const CMatrix4& new_pose);
  // All in pixels; the skew is how far a line that rises by the focal length leans sideways.
  void SetIntrinsics(float focal_x, float focal_y, float centre_x, float centre_y, float lean);

  bool virtual_ = false;
  int frame_rate_ = 0;
};
