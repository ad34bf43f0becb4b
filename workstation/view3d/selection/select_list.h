#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "workstation/data/scene/map_status.h"
#include "workstation/view3d/selection/select_object.h"

class CSkeleton2;

// What the user has picked in the 3D windows, the marker list or a wizard, in the order of picking.
// An entry whose object has gone leaves the list by itself, so that none is ever handed out.
//
//   if (GetSelectList().GetChanges().HasChanges(this, 1, true)) ShowSelection();
//
// Every operation takes the list's lock, and entries are removed on the user interface's thread.
class CSelectList {
 public:
  using Entry = std::shared_ptr<CSelectObject>;

  // These return its index; -1, and nothing is added, for null.
  int Add(std::unique_ptr<CSelectObject> entry);
  // A marker, a bone, a bone marker, a camera or a view, see CSelectObject.
  int AddNew(CData& object);
  // As far as there are such entries.
  void RemoveAt(int index, int count = 1);
  void RemoveAll();
  // The bones and the bone markers of a model that is about to go.
  void RemoveOfModel(const CSkeleton2& model);

  int GetCount();
  std::vector<Entry> GetAll();
  // Outside the list these are null, 0, nothing and kData.
  Entry GetAt(int index);
  int32_t GetIdAt(int index);
  std::shared_ptr<CData> GetObjectAt(int index);
  std::optional<CVector3> GetPositionAt(int index);
  SceneItemType GetTypeAt(int index);
  // Those of the entries of bones.
  std::vector<std::shared_ptr<CBone2>> GetBones();

  // The first entry that stands for the same thing, or -1. Copies will do: markers, cameras and
  // views go by their ids, bones by their models' ids too, bone markers by their bones too.
  int Find(const CData& object);
  int FindById(SceneItemType type, int32_t id);
  int FindBone(int32_t model_id, int32_t bone_id);
  // The bone is the model's own; it is only compared.
  int FindBoneMarker(const CBone2* bone, int32_t marker_id);
  int FindType(SceneItemType type, int start = 0);

  // The Delete key: closes the models of selected bones, or deletes only the bones while a model
  // is being edited; deletes custom views, and with the assignment tool bone markers. It asks
  // first. False when the user wants to keep a view, which ends it there.
  bool DeleteSelected();

  // Whatever comes or goes is a change.
  CMapStatus& GetChanges();

 private:
  template <typename Test>
  int FindFirst(int start, const Test& test);
  void ForgetTheGone();
  void Remove(const Entry& entry);

  std::recursive_mutex lock_;
  std::vector<Entry> entries_;
  CMapStatus changes_;
};

// The program's one selection.
CSelectList& GetSelectList();

inline bool IsMarkerSelected(int32_t id) {
  return GetSelectList().FindById(SceneItemType::k3DMarker, id) >= 0;
}
