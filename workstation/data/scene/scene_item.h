#pragma once

#include <cstdint>

// What a scene item is, for lists that hold several kinds.
enum class SceneItemType : int {
  kData = 0,  // poses and marker rays, too
  k2DMarker = 1,
  k3DMarker = 2,
  kSkeleton = 3,
  kBone = 4,
  kBoneMarker = 5,
  k3DView = 6,
  kCustomView = 7,
  kSceneCameraView = 8,
  kCameraBase = 9,
  kLumoraCam = 10,
  k3DLine = 13,
  kSkinnedMesh = 14,
  kCameraView = 15,
  kGrayscaleView = 16,
};

// Anything that stands in a scene: it has an id and a kind.
class CData {
 public:
  CData() = default;
  explicit CData(int32_t id) : id_(id) {}
  virtual ~CData() = default;

  int32_t GetId() const { return id_; }
  void SetId(int32_t id) { id_ = id; }
  virtual SceneItemType GetTypeCode() const { return SceneItemType::kData; }

 private:
  int32_t id_ = 0;
};
