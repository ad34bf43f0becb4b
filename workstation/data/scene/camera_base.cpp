/*
 * Resets a camera, copies its settings and moves it through an archive. Of the calibration, the
 * archive gets only the raw result; ApplyCalibResult works out pose, lens and projection again on
 * loading. Serialize has to read in exactly the order in which it writes.
 */
#include "workstation/data/scene/camera_base.h"

#include "workstation/base/archive.h"

void CCameraBase::Reset() {
  number = 0;
  name.clear();
  image_width = image_height = 0;
  imager_width = imager_height = 0;
  usb_path.clear();
  frame_rate_ = 0;
  calibrated = calibrated_from_parts = false;
  calib_result = {};
  blocking_rectangles.clear();
  waiting_record.reset();

  position = {};
  pose = view = projection = lens = CMatrix4();
  lens.m[0][2] = lens.m[1][2] = -1;  // no principal point yet
  tangential = {};
  field_of_view = principal_offset_x = principal_offset_y = skew = 0;
  pixel_aspect = 1;
  error_deviation = mean_error = 0;
}

void CCameraBase::CopySettings(const CCameraBase& other) {
  // A camera without calibration passes on its mask and frame rate, but doesn't take away a
  // calibration that is already here.
  if (&other == this) return;
  blocking_rectangles = other.blocking_rectangles;
  frame_rate_ = other.GetFrameRate();
  if (!other.calibrated) return;
  // Has to come before the lines below: it clears calibrated_from_parts and fills the lens from
  // the result, and the exact values then replace these.
  ApplyCalibResult(other.calib_result);
  // The result holds a lens from parts only nearly.
  calibrated_from_parts = other.calibrated_from_parts;
  lens = other.lens;
  tangential = other.tangential;
}

std::pair<float, float> CCameraBase::GetImagerSizeMm() const {
  // Both sides must be known. A width of 4.5 with a height of 0 still goes by the resolution.
  if (imager_width > 0 && imager_height > 0) return {imager_width, imager_height};
  const std::pair resolution(image_width, image_height);
  if (resolution == std::pair(640, 480)) return {3.84F, 2.88F};
  if (resolution == std::pair(832, 832)) return {6.1568F, 6.1568F};
  if (resolution == std::pair(1280, 1024)) return {6.144F, 4.9152F};
  return {0.0F, 0.0F};
}

void CCameraBase::Serialize(CArchive& archive) {
  if (archive.IsStoring()) {
    archive.Write<int32_t>(GetId());
    archive.WriteBytes(calib_result.slots.data(), sizeof(calib_result.slots));
    archive.WriteCount(blocking_rectangles.size());
    for (const BlockingRectangle& rectangle : blocking_rectangles) {
      archive.Write<int32_t>(rectangle.left);
      archive.Write<int32_t>(rectangle.top);
      archive.Write<int32_t>(rectangle.right);
      archive.Write<int32_t>(rectangle.bottom);
    }
    return;
  }
  SetId(archive.Read<int32_t>());
  StoredCalibResult result;
  archive.ReadBytes(result.slots.data(), sizeof(result.slots));
  // Sets the derived fields as well, which assigning calib_result alone would leave stale.
  ApplyCalibResult(result);
  blocking_rectangles.resize(archive.ReadCount(sizeof(BlockingRectangle)));
  for (BlockingRectangle& rectangle : blocking_rectangles) {
    rectangle.left = archive.Read<int32_t>();
    rectangle.top = archive.Read<int32_t>();
    rectangle.right = archive.Read<int32_t>();
    rectangle.bottom = archive.Read<int32_t>();
  }
}
