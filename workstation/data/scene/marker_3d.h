#pragma once

#include <cstdint>
#include <memory>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/marker_ray.h"
#include "workstation/data/scene/scene_item.h"

class C3DMarkerSet;

// A marker in space, and the camera rays that it was found from.
class C3DMarker : public CData {
 public:
  C3DMarker() = default;
  // With up to two rays. The position counts as it is given.
  explicit C3DMarker(int32_t id, const CVector3& marker_position = {},
                     std::shared_ptr<CMarkerRay> ray = nullptr,
                     std::shared_ptr<CMarkerRay> second_ray = nullptr);
  C3DMarker(int32_t id, const CVector3& marker_position, uint32_t cameras)
      : CData(id), position(marker_position), camera_mask(cameras) {}

  SceneItemType GetTypeCode() const override { return SceneItemType::k3DMarker; }

  // A marker of its own, its rays included.
  virtual std::shared_ptr<C3DMarker> Clone() const;
  bool IsSameId(const C3DMarker& other) const { return GetId() == other.GetId(); }

  // These move the marker to where its rays say. A marker has at most one ray of each camera: false
  // when it already has one.
  bool AddRay(std::shared_ptr<CMarkerRay> ray);
  // Takes over the rays of cameras that this marker has none of.
  void MergeRays(const C3DMarker& other);
  void RemoveRay(int index);

  // The mean of the points halfway between every two rays. Parallel rays have no such point;
  // without any the marker stays where it is.
  void UpdatePosition();
  // Makes the mask that of the rays.
  void UpdateCameraMask();

  // Leaves every ray that both markers have to one of them: to the one that is nearer to a marker
  // of the reference, when there is one within 2 cm, else to the one with more rays.
  void ResolveSharedRays(C3DMarker& other, const C3DMarkerSet* reference);

  CVector3 position;         // metres
  CMarkerRaySet rays;        // only there while somebody looks at them
  int32_t user_value = 0;    // for whoever works with the marker
  uint32_t camera_mask = 0;  // bit n - 1 for camera n; camera 33 shares the bit of camera 1
};
