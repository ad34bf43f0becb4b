#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/scene_item.h"

class C3DMarker;

// Skeletons, rigid bodies and face templates as takes see them. The tracking side implements these.

// A marker's place on a model.
class ModelMarker {
 public:
  virtual ~ModelMarker() = default;
  virtual int32_t GetId() const = 0;
  virtual std::string GetName() const = 0;
  // The marker of the present frame that was found to be this one, or null.
  virtual const C3DMarker* GetAssignedMarker() const = 0;
  // Where the solver puts the marker now; false when the bone that carries it isn't solved.
  virtual bool GetSolvedPosition(CVector3& position) const = 0;
  // Where it is in the world with its bone as that stands now, solved or moved by hand.
  virtual CVector3 GetWorldPosition() const = 0;
};

// A bone, as far as gaps of its markers are filled by moving it.
class ModelBone {
 public:
  virtual ~ModelBone() = default;
  virtual ModelBone* GetParent() = 0;  // null for a root
  virtual int32_t GetSolvedCount() const = 0;
  virtual void ClearSolvedCount() = 0;
  virtual bool TurnsWithParent() const = 0;  // the parent's rotation counts as well as its own
  virtual bool Translates() const = 0;       // the bone has a position of its own
  virtual CVector3 GetPosition() const = 0;
  // Gives it this position, and moves what hangs on it too.
  virtual void VisitAndRefresh(const CVector3& position) = 0;
  virtual CQuaternion GetRotation() const = 0;
  // False when the bone's limits refuse it.
  virtual bool SetRotation(const CQuaternion& rotation) = 0;
};

// How a model's markers are written into trajectories.
struct ModelRecordingOptions {
  bool local_frame = false;  // relative to the root bone
  CMatrix4 matrix;           // applied in the local frame
  int32_t offset_mode = 0;   // 0 to 3
  CVector3 offset;
  bool root_frame = false;  // exports may express positions in the root bone's frame
};

// CSkeleton2 as takes see it.
class CModel {
 public:
  virtual ~CModel() = default;
  virtual int32_t GetId() const = 0;  // above 0
  virtual std::string GetName() const = 0;
  virtual bool IsEnabled() const = 0;
  virtual SceneItemType GetTypeCode() const = 0;

  virtual int GetMarkerCount() const = 0;
  virtual ModelMarker* GetMarker(int index) = 0;
  // The bone that carries a marker, or null.
  virtual ModelBone* GetMarkerBone(int index) = 0;
  virtual ModelBone* GetRootBone() = 0;
  virtual CMatrix4 GetRootMatrix() const = 0;  // from the root bone to the world
  virtual CVector3 GetRootPosition() const = 0;
  virtual ModelRecordingOptions GetRecordingOptions() const = 0;

  // Every bone forgets the markers that were assigned to it.
  virtual void ClearAssignedMarkers() = 0;
  virtual void ResetRootToReference() = 0;
  // Tells the model's readers that it has moved.
  virtual void BumpReaders() = 0;
};

// The solver that puts models onto the markers of a frame.
class CModelSolver {
 public:
  static constexpr int kFromTrajectories = 2;  // the only mode

  virtual ~CModelSolver() = default;
  // Assigns the labelled trajectory points of a frame (-1: the current one) to all enabled models
  // and solves their bones.
  virtual void SolveSkeletonsAtFrame(int frame, int mode) = 0;
  // The same for one of them.
  virtual void SolveModelAtFrame(CModel& model, int frame) = 0;
};
