#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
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

// One thing that the user has picked, and all that the tools, the Delete key and the information
// table know of it. It never keeps the thing alive, and notices when that has gone. For the user
// interface's thread.
//
// Each kind is a class in a file of this folder, such as select_bone.cpp. For a new one:
//   1. write that class, and declare here how it is made
//   2. let its render object's Pick functions make one, and MakeSelectObject (select_list.cpp)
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
  struct Turning {
    CQuaternion from;       // its orientation when the drag began
    CQuaternion to;         // its orientation now
    bool mirrored = false;  // a bone's mirror bone turns, too
  };
  // What the user has said since the Delete key was pressed.
  struct DeleteAnswers {
    bool bone_markers = false;   // they may go
    std::set<int32_t> models{};  // the ids of those that were asked about
  };

  // It has a copy of the marker, with the rays while the residual is shown.
  static std::unique_ptr<CSelectObject> OfMarker(const C3DMarker& marker);
  // The model's own bone. Null when it belongs to no model.
  static std::unique_ptr<CSelectObject> OfBone(CBone2& bone);
  // The marker with this id on the model's own bone; null when it has none.
  static std::unique_ptr<CSelectObject> OfBoneMarker(CBone2& bone, int32_t marker_id);
  // One of the document's active cameras.
  static std::unique_ptr<CSelectObject> OfCamera(const CCameraBase& camera);
  // Null for one that isn't a custom view.
  static std::unique_ptr<CSelectObject> OfView(const C3DView& view);
  static std::unique_ptr<CSelectObject> OfLine(const std::shared_ptr<C3DLine>& line);

  CSelectObject(const CSelectObject&) = delete;
  CSelectObject& operator=(const CSelectObject&) = delete;
  virtual ~CSelectObject() = default;

  int32_t GetId() const { return id_; }
  SceneItemType GetType() const { return type_; }
  // Null once it has gone, or has been taken out of its model. The selection hands out no such
  // entry, and only what stands in this block may be asked of one.
  virtual std::shared_ptr<CData> GetObject() const = 0;
  virtual bool IsPresent() const { return GetObject() != nullptr; }
  // The bone, or the one that a bone marker is on; null for anything else.
  virtual std::shared_ptr<CBone2> GetBone() const { return nullptr; }
  virtual std::shared_ptr<CBoneMarker> GetBoneMarker() const { return nullptr; }
  // Whether it is the same thing; a copy will do.
  virtual bool StandsFor(const CData& object) const;

  // What the information table says about it.
  virtual std::vector<InfoRow> GetInfo(InfoOptions options) const = 0;
  // The table's labels, and its values, each ended by a semicolon.
  std::string GetInfoHeader(InfoOptions options = {}) const;
  std::string GetInfoText(InfoOptions options = {}) const;

  // From its own space to the world. A bone marker has that of its bone.
  virtual CMatrix4 GetFrame() const { return {}; }
  // Where a 3D marker or a bone marker is; empty for anything else. Metres.
  virtual std::optional<CVector3> GetMarkerPosition() const { return {}; }
  CVector3 GetItemPosition() const;
  // A bone's is that in its parent, and its markers have the same.
  virtual CQuaternion GetItemOrientation() const;
  // In the world; nothing for what has no parent.
  virtual CQuaternion GetParentRotation() const { return {}; }
  virtual CVector3 GetScale() const { return {1, 1, 1}; }

  // The tools' changes, which note themselves. A thing that can't be changed so stays as it is.
  // Before the first change of a drag, or a typed one. Only the places of bone markers can be taken
  // back, of all selected ones together.
  virtual void KeepForUndo() {}
  // To a position in the world.
  void Move(const CVector3& position);
  void Turn(const Turning& turning);
  // Before a drag that turns them: selected bone markers swing from where they are.
  virtual void CaptureMarkerOffsets() {}
  void Scale(const CVector3& scale);
  // Asks first. False when the user wants to keep a view or a model's unsaved edits, which ends it
  // for the others, too.
  virtual bool Delete(DeleteAnswers&) { return true; }

  // A 3D marker is now this one of a later frame.
  virtual void FollowMarker(const C3DMarker&) {}

 protected:
  explicit CSelectObject(const CData& object) : id_(object.GetId()), type_(object.GetTypeCode()) {}

  // Metres.
  static InfoRow PositionRow(const CVector3& position);

 private:
  // False when nothing has changed.
  virtual bool MoveItem(const CVector3&) { return false; }
  virtual bool TurnItem(const Turning&) { return false; }
  virtual bool ScaleItem(const CVector3&) { return false; }
  // After one of these.
  virtual void NoteEdit() const;

  const int32_t id_;
  const SceneItemType type_;
};

// The user has changed this bone: its model is drawn anew, and the project has something to save.
// The caller doesn't hold the model's lock.
void NoteModelEdit(const CBone2& bone);

// The user has changed something for good, as its name says ("Resetting a pose"): a model by this
// bone, or something else without one. The next Undo says so, and takes back nothing older.
void NoteLastingEdit(const std::string& name, CBone2* bone = nullptr);
// The same for what the tools do.
void NoteManipulation(CBone2* bone);
