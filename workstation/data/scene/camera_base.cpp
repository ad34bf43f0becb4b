#include "workstation/data/scene/camera_base.h"

#include "workstation/base/archive.h"

void CCameraBase::Reset() {
  number = 0;
  name.clear();
  image_width = image_height = 0;
  calibrated = calibrated_from_parts = false;
  calib_result = {};
  blocking_rectangles.clear();

  position = {};
  pose = view = projection = lens = CMatrix4();
  lens.m[0][2] = lens.m[1][2] = -1;  // no principal point yet
  tangential = {};
  field_of_view = principal_offset_x = principal_offset_y = skew = 0;
  pixel_aspect = 1;
  error_deviation = mean_error = 0;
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
  ApplyCalibResult(result);
  blocking_rectangles.resize(archive.ReadCount(sizeof(BlockingRectangle)));
  for (BlockingRectangle& rectangle : blocking_rectangles) {
    rectangle.left = archive.Read<int32_t>();
    rectangle.top = archive.Read<int32_t>();
    rectangle.right = archive.Read<int32_t>();
    rectangle.bottom = archive.Read<int32_t>();
  }
}
