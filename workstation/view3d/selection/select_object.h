#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/scene_item.h"

class C3DLine;
class C3DMarker;
class C3DView;
class CBone2;
class CBoneMarker;
class CCameraBase;

// One thing that the user has picked. It never keeps its object alive, and notices when that has
// gone. For the user interface's thread.
class CSelectObject {
 public:
  struct InfoRow {
    std::string label;
    std::string value;
  };
  // The further rows of a bone.
  struct InfoOptions {
    bool tracked_frames;
    bool rigid_body_error;
  };

  // It has a copy of the marker, with the rays while the residual is shown.
  static std::unique_ptr<CSelectObject> OfMarker(const C3DMarker& marker);
  // The model's own bone. Null when it belongs to no model.
  static std::unique_ptr<CSelectObject> OfBone(CBone2& bone);
  // The marker with this id on the model's own bone; null when it has none.
  static std::unique_ptr<CSelectObject> OfBoneMarker(CBone2& bone, int32_t marker_id);
  // One of the document's active cameras.
  static std::unique_ptr<CSelectObject> OfCamera(const CCameraBase& camera);
  // A custom view, or a camera's.
  static std::unique_ptr<CSelectObject> OfView(const C3DView& view);
  static std::unique_ptr<CSelectObject> OfLine(const std::shared_ptr<C3DLine>& line);

  int32_t GetId() const { return id_; }
  SceneItemType GetType() const { return type_; }
  // Null once it has gone, or has been taken out of its model.
  std::shared_ptr<CData> GetObject() const;
  // The bone, or the one that a bone marker is on; null for anything else.
  std::shared_ptr<CBone2> GetBone() const;
  std::shared_ptr<CBoneMarker> GetBoneMarker() const;

  // A 3D marker is now this one of a later frame.
  void FollowMarker(const C3DMarker& marker);

  // What the information table says about it.
  std::vector<InfoRow> GetInfo(InfoOptions options = {}) const;
  // The table's labels, and its values, each ended by a semicolon.
  std::string GetInfoHeader(InfoOptions options = {}) const;
  std::string GetInfoText(InfoOptions options = {}) const;

  // Of a 3D marker or a bone marker, where it was picked or last seen. Metres.
  std::optional<CVector3> position;

 private:
  CSelectObject(const CData& object, std::weak_ptr<CData> watched);

  int32_t id_;
  SceneItemType type_;
  std::weak_ptr<CData> object_;
  std::shared_ptr<C3DMarker> marker_copy_;
};

// The user has changed this bone: its model is drawn anew, and the project has something to save.
// The caller doesn't hold the model's lock.
void NoteModelEdit(const CBone2& bone);

// The user has changed something for good, as its name says ("Resetting a pose"): a model by this
// bone, or something else without one. The next Undo says so, and takes back nothing older.
void NoteLastingEdit(const std::string& name, CBone2* bone = nullptr);
// The same for what the tools do.
void NoteManipulation(CBone2* bone = nullptr);
