/*
 * Builds the rows of label and value that describe a selected thing, and joins either column into
 * one text. GetInfo tries the possible kinds in a fixed order and takes the first that fits; what
 * fits none gets no rows. The header and the text each call GetInfo anew, so their columns match
 * only when both are asked with the same options. Lengths come in metres and angles in radians,
 * and are converted only while a row is made.
 */
#include <algorithm>
#include <vector>

#include "workstation/base/text.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/tracking/model/geometry.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/view3d/selection/select_object.h"
#include "workstation/view3d/views/camera_view.h"

namespace {

using InfoRows = std::vector<CSelectObject::InfoRow>;

std::string PlaceAsText(const CVector3& place) {
  return Format("%0.3f, %0.3f, %0.3f", place.x, place.y, place.z);
}

std::string FieldOfViewAsText(float radians) { return Format("%0.3f", radians * kDegreesInRadian); }

// Half the mean gap between two of its rays, in metres. Parallel rays count as meeting.
float ResidualOfRays(const C3DMarker& marker) {
  const auto rays = marker.rays.GetAll();
  float gaps = 0;
  int pairs = 0;
  for (size_t i = 0; i < rays.size(); ++i) {
    for (size_t j = i + 1; j < rays.size(); ++j, ++pairs) {
      // For a ray from (0, 0, 0) along x and one from (1, 0.003, -1) along z, the two points are
      // (1, 0, 0) and (1, 0.003, 0), which adds a gap of 0.003.
      gaps += Distance(rays[i]->ClosestPointToRay(*rays[j]), rays[j]->ClosestPointToRay(*rays[i]));
    }
  }
  // Fewer than two rays make no pair, and the test keeps that from dividing by 0. A single gap of
  // 0.003 gives 0.0015, which the table shows as 1.500 mm.
  return pairs > 0 ? gaps / (2 * pairs) : 0;
}

InfoRows DescribeMarker(const C3DMarker& marker, const CVector3& place) {
  const int32_t id = marker.GetId();
  // An id from 0 up shows only its low 16 bits, so 65541 appears as 5. A negative one is shown
  // whole, as the mask would turn -3 into 65533.
  InfoRows rows = {{"Type", "3D Marker"},
                   {"ID", std::to_string(id < 0 ? id : id & 0xFFFF)},
                   {"Position(m)", PlaceAsText(place)}};
  if (ResidualOption != 0) {
    rows.push_back({"Residual(mm)", Format("%0.3f", ResidualOfRays(marker) * 1000)});
  }
  return rows;
}

InfoRows DescribeBone(const CBone2& bone, CSelectObject::InfoOptions options) {
  // Held until the rows are complete, so that the count, the position and the rotation belong to
  // the same state of the model.
  const auto model_lock = bone.LockOwner();
  // Adding 0 takes the sign from a -0.
  const CVector3 turn = QuaternionToEuler(bone.GetRotation()) * kDegreesInRadian + CVector3{};
  InfoRows rows = {{"Type", "Rigid Body"},
                   {"Name", bone.GetName()},
                   {"No. of Markers", std::to_string(bone.GetMarkerCount())},
                   {"Position(m)", PlaceAsText(bone.GetPosition())},
                   {"Rotation(deg)", Format("%0.2f, %0.2f, %0.2f", turn.x, turn.y, turn.z)}};
  if (options.tracked_frames) {
    rows.push_back({"Tracked Frames", std::to_string(bone.tracked_frames)});
  }
  if (options.rigid_body_error) {
    rows.push_back({"Rigid Body Error(mm)", Format("%0.3f", bone.rigid_body_error * 1000)});
  }
  return rows;
}

InfoRows DescribeCamera(const CCameraBase& camera, float field_of_view) {
  return {{"Type", "Lumora Camera"},
          {"ID", std::to_string(camera.GetId())},
          {"Resolution", Format("%d, %d", camera.image_width, camera.image_height)},
          {"Position(m)", PlaceAsText(camera.position)},
          {"FOV(deg)", FieldOfViewAsText(field_of_view)},
          {"FPS", std::to_string(camera.GetFrameRate())}};
}

InfoRows DescribeView(const C3DView& view) {
  const float field_of_view = view.GetStance().field_of_view;
  // A view through a camera gets the camera's rows, but with the view's field of view, which may
  // differ from the camera's own. If the document doesn't find the camera, there are no rows.
  if (const auto* const through = dynamic_cast<const CCameraView*>(&view)) {
    const std::shared_ptr<CCameraBase> camera = DocFindCamera(through->GetCameraId(), true);
    return camera != nullptr ? DescribeCamera(*camera, field_of_view) : InfoRows{};
  }
  if (view.GetTypeCode() != SceneItemType::kCustomView) return {};
  return {{"Type", "View"},
          {"Name", view.GetName()},
          {"Position(m)", PlaceAsText(view.GetEye())},
          {"FOV(deg)", FieldOfViewAsText(field_of_view)}};
}

std::string JoinInfoColumn(const InfoRows& rows, std::string CSelectObject::InfoRow::*column) {
  std::string text;
  for (const CSelectObject::InfoRow& row : rows) text += row.*column + ';';
  return text;
}

}  // namespace

InfoRows CSelectObject::GetInfo(InfoOptions options) const {
  // Keeps the object alive while it is described. If it is null, the casts further down give null
  // as well and the result is empty.
  const std::shared_ptr<CData> object = GetObject();
  if (const std::shared_ptr<CBoneMarker> marker = GetBoneMarker()) {
    return {{"Type", "3D Marker"},
            {"Name", marker->GetName()},
            {"Position(m)", PlaceAsText(marker->GetWorldPosition())}};
  }
  if (marker_copy_ != nullptr) {
    return DescribeMarker(*marker_copy_, position.value_or(CVector3{}));
  }
  if (const auto* const bone = dynamic_cast<CBone2*>(object.get())) {
    return DescribeBone(*bone, options);
  }
  if (const auto* const view = dynamic_cast<C3DView*>(object.get())) return DescribeView(*view);
  const auto* const camera = dynamic_cast<CCameraBase*>(object.get());
  return camera != nullptr ? DescribeCamera(*camera, camera->field_of_view) : InfoRows{};
}

std::string CSelectObject::GetInfoHeader(InfoOptions options) const {
  return JoinInfoColumn(GetInfo(options), &InfoRow::label);
}

std::string CSelectObject::GetInfoText(InfoOptions options) const {
  return JoinInfoColumn(GetInfo(options), &InfoRow::value);
}
