#pragma once

#include <string>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/data_set.h"
#include "workstation/data/scene/data_set_stream.h"
#include "workstation/data/scene/scene_item.h"

class CModel;

// Where something is and how it is turned.
class CPose : public CData {
 public:
  CPose() : CData(-1) {}

  const CVector3& GetPosition() const { return position_; }
  void SetPosition(const CVector3& value) { position_ = value; }
  const CQuaternion& GetRotation() const { return rotation_; }
  // Of any length; it is kept at length 1.
  void SetRotation(const CQuaternion& value) {
    rotation_ = value;
    rotation_.Normalize();
  }

  // From a pose, a bone or anything else that has these three.
  template <typename Posed>
  void CopyFrom(const Posed& item) {
    SetId(item.GetId());
    position_ = item.GetPosition();
    rotation_ = item.GetRotation();
  }

 private:
  CVector3 position_;  // metres
  CQuaternion rotation_;
};

// The poses of a model's bones in one frame.
using CPoseSet = CDataSet<CPose>;

// Recorded poses. Playing them back prepares a model for each new frame.
class CPoseSetStream : public CDataSetStream<CPoseSet> {
 public:
  CPoseSetStream() : CDataSetStream(100) {}

  // The model must outlive the stream or be taken away first (null).
  void SetSkeleton(CModel* skeleton) { skeleton_ = skeleton; }
  CModel* GetSkeleton() const { return skeleton_; }

  // False when the current frame stays the same or there is none. At time 0 the model's root
  // returns to its reference pose; at other times its bones forget their markers.
  bool SeekTime(float time) override;

  std::vector<std::string> labels;  // from the project file, which also gives them their meaning

 private:
  CModel* skeleton_ = nullptr;
};
