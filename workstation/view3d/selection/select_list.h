#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "workstation/view3d/selection/select_object.h"

class CSkeleton2;

// What the user has picked in the 3D windows, the marker list or a wizard, in the order of picking.
// What has gone isn't in it any more, whoever removed it, because each entry looks for its own
// object. For the user interface's thread.
class CSelectList {
 public:
  using Entry = std::shared_ptr<CSelectObject>;

  // These return its index; -1, and nothing is added, for null.
  int Add(std::unique_ptr<CSelectObject> entry);
  // A marker, a bone, a bone marker, a camera or a custom view, see CSelectObject.
  int AddNew(CData& object);
  // As far as there are such entries.
  void RemoveAt(int index, int count = 1);
  void Remove(const CSelectObject& entry);
  void RemoveAll() { entries_.clear(); }
  // The bones and the bone markers of a model that is about to go.
  void RemoveOfModel(const CSkeleton2& model);

  int GetCount() const;
  std::vector<Entry> GetAll() const;
  std::vector<Entry> GetAll(SceneItemType type) const;
  // Outside the list these are null, 0, nothing and kData.
  Entry GetAt(int index) const;
  int32_t GetIdAt(int index) const;
  std::shared_ptr<CData> GetObjectAt(int index) const;
  std::optional<CVector3> GetPositionAt(int index) const;
  SceneItemType GetTypeAt(int index) const;
  // Those of the entries of bones.
  std::vector<std::shared_ptr<CBone2>> GetBones() const;

  // The first entry that stands for the same thing, or -1. Copies will do: markers, cameras and
  // views go by their ids, bones by their models' ids too, bone markers by their bones too.
  int Find(const CData& object) const;
  int FindById(SceneItemType type, int32_t id) const;
  int FindType(SceneItemType type) const;

  // The Delete key: closes the models of selected bones, or deletes only the bones while a model
  // is being edited; deletes custom views, and with the assignment tool bone markers. It asks
  // first. False when the user wants to keep a view, which ends it there.
  bool DeleteSelected();

 private:
  template <typename Test>
  int FindFirst(const Test& test) const;
  void ForgetTheGone();

  std::vector<Entry> entries_;  // also of what has gone since the last change
};

// The program's one selection.
CSelectList& GetSelectList();

inline bool IsMarkerSelected(int32_t id) {
  return GetSelectList().FindById(SceneItemType::k3DMarker, id) >= 0;
}
// In the order of picking.
std::vector<int32_t> GetSelectedMarkerIds();
