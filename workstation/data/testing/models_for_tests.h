/*
 * Stands in for models, their bones and markers, and the document that holds them. A test fills in
 * the public fields, and the overrides report them to the code under test. ModelDocument makes
 * itself the current document and is its own solver: a request to solve a frame calls the test's
 * function, which can then change the fields of the models as tracking would. Calls that change a
 * model write to the same fields, so a test can read the effect there.
 */
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "workstation/data/scene/marker_3d.h"
#include "workstation/data/scene/model.h"
#include "workstation/doors/doc.h"

// Models whose state the test writes down, in place of what the tracking would find out.

struct FakeMarker : ModelMarker {
  // There is no default for world_position: a test must set it before anything asks for the world
  // position, as calling an empty std::function throws.
  FakeMarker(int32_t marker_id, std::string marker_name)
      : id(marker_id), name(std::move(marker_name)) {}

  int32_t GetId() const override { return id; }
  std::string GetName() const override { return name; }
  const C3DMarker* GetAssignedMarker() const override { return assigned.get(); }
  bool GetSolvedPosition(CVector3& position) const override {
    // Without a solved position the caller's vector keeps its value, and only the result tells.
    if (solved) position = *solved;
    return solved.has_value();
  }
  CVector3 GetWorldPosition() const override { return world_position(); }

  int32_t id;
  std::string name;
  std::shared_ptr<C3DMarker> assigned;
  std::optional<CVector3> solved;
  std::function<CVector3()> world_position;
};

// A bone that stores what it is given. SetRotation reports success whatever the value.
struct FakeBone : ModelBone {
  ModelBone* GetParent() override { return parent; }
  int32_t GetSolvedCount() const override { return solved_count; }
  void ClearSolvedCount() override { solved_count = 0; }
  bool TurnsWithParent() const override { return turns_with_parent; }
  bool Translates() const override { return translates; }
  CVector3 GetPosition() const override { return position; }
  void VisitAndRefresh(const CVector3& value) override { position = value; }
  CQuaternion GetRotation() const override { return rotation; }
  bool SetRotation(const CQuaternion& value) override {
    rotation = value;
    return true;
  }

  ModelBone* parent = nullptr;
  int32_t solved_count = 0;
  bool turns_with_parent = false;
  bool translates = false;
  CVector3 position;
  CQuaternion rotation;
};

struct FakeModel : CModel {
  FakeModel(int32_t model_id, std::string model_name, const std::vector<std::string>& marker_names)
      : id(model_id), name(std::move(model_name)) {
    for (const std::string& marker : marker_names) {
      // Ids start at 1 while indices start at 0, so the marker at index 0 has id 1.
      markers.emplace_back(static_cast<int32_t>(markers.size()) + 1, marker);
    }
  }

  int32_t GetId() const override { return id; }
  std::string GetName() const override { return name; }
  bool IsEnabled() const override { return enabled; }
  SceneItemType GetTypeCode() const override { return type; }
  int GetMarkerCount() const override { return static_cast<int>(markers.size()); }
  // Points into the vector, so a test must not add markers while the code under test holds one.
  // The index is not checked.
  ModelMarker* GetMarker(int index) override { return &markers[index]; }
  // Every marker hangs on the one bone, which is also the root. Its solved count thus speaks for
  // the whole model.
  ModelBone* GetMarkerBone(int) override { return &bone; }
  ModelBone* GetRootBone() override { return &bone; }
  CMatrix4 GetRootMatrix() const override {
    // Worked out from the bone at each call, so a pose set by the solve function shows at once.
    return RotationMatrixFromQuaternion(bone.rotation) * CMatrix4::Translation(bone.position);
  }
  CVector3 GetRootPosition() const override { return bone.position; }
  ModelRecordingOptions GetRecordingOptions() const override { return options; }
  void ClearAssignedMarkers() override {
    for (FakeMarker& marker : markers) marker.assigned.reset();
  }
  void ResetRootToReference() override {}
  void BumpReaders() override {}

  int32_t id;
  std::string name;
  bool enabled = true;
  SceneItemType type = SceneItemType::kSkeleton;
  std::vector<FakeMarker> markers;
  FakeBone bone;
  ModelRecordingOptions options;
};

// The current document for as long as it exists. Solving a frame is what the test says.
struct ModelDocument : DocumentAccess, CModelSolver {
  // Only one of these may exist at a time: the end of any of them leaves no current document, even
  // if another is still there.
  ModelDocument() { SetCurrentDocument(this); }
  ~ModelDocument() override { SetCurrentDocument(nullptr); }

  std::vector<std::shared_ptr<CModel>> HoldModels() override {
    std::vector<std::shared_ptr<CModel>> held;
    // The deleter does nothing, so the shared pointers keep no model alive. The models must
    // outlive them.
    for (CModel* model : models) held.emplace_back(model, [](CModel*) {});  // they are the test's
    return held;
  }
  CModelSolver* GetModelSolver() override { return this; }
  void SolveSkeletonsAtFrame(int frame, int /*mode*/) override {
    // The frame is passed on as it came, including the -1 with which the C3D export asks for the
    // playback position. Without a function the models stay as they are.
    if (solve) solve(frame);
  }
  void SolveModelAtFrame(CModel& /*model*/, int frame) override {
    if (solve) solve(frame);
  }

  std::vector<CModel*> models;
  std::function<void(int frame)> solve;
};
