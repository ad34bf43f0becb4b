/*
 * Puts each line together as text, from the inside out: lists of blobs, markers and bones, then
 * the cameras, then the whole object. FrameID opens the object and Ending closes it, so they must
 * be used as a pair. GroupAsJson and FrameAsJson differ in what they put between the two and in
 * where they get cameras and frame ID. Numbers are formatted with fixed decimals, and model names
 * go through the JSON library.
 */
#include "tools/monitor/json_line.h"

#include <nlohmann/json.hpp>

#include "tools/monitor/seen_group.h"
#include "workstation/base/text.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/data/takes-2d/point_set_take.h"

namespace {

// Joins items with ", ", and puts none before the first; without items the text is empty, which
// leaves valid brackets around it.
class List {
 public:
  void Add(const std::string& item) { text_ += (text_.empty() ? "" : ", ") + item; }
  const std::string& GetText() const { return text_; }

 private:
  std::string text_;
};

// Null points give an empty list, so a camera that saw nothing keeps its key.
std::string CameraAsJson(int serial, const CS2DPointSet* points) {
  List blobs;
  if (points != nullptr) {
    for (const s2DPoint& blob : points->points) {
      blobs.Add(Format("[%.4f, %.4f, %.2f]", blob.x, blob.y, blob.area));
    }
  }
  return Format("\"%d\": [", serial) + blobs.GetText() + "]";
}

// The mask keeps the low 24 bits: 0x1000005 prints as 5. The brace stays open for Ending.
std::string FrameID(int id) { return Format("{\"frame\": %d, ", id & 0xFFFFFF); }

std::string MarkersAsJson(const C3DMarkerSet& markers) {
  List list;
  for (const auto& marker : markers.GetAll()) {
    const CVector3& position = marker->position;
    list.Add(Format("[%d, %.6f, %.6f, %.6f]", marker->GetId(), position.x, position.y, position.z));
  }
  return "[" + list.GetText() + "]";
}

// Users name their models as they like.
std::string Quoted(const std::string& text) {
  // Escapes quotes and backslashes. Bytes that aren't valid UTF-8 are replaced, as dumping them
  // would throw by default; the indent of -1 keeps the text on one line.
  return nlohmann::json(text).dump(-1, ' ', false, nlohmann::json::error_handler_t::replace);
}

std::string BonesAsJson(std::span<const TrackedBone> bones) {
  List list;
  // Binds the members by position, so this list has to follow their order in TrackedBone.
  for (const auto& [model, bone, tracked, position, rotation] : bones) {
    list.Add("{\"name\": " + Quoted(model + "_" + bone) +
             Format(", \"tracked\": %s, \"position\": [%.6f, %.6f, %.6f], "
                    "\"rotation\": [%.7f, %.7f, %.7f, %.7f]}",
                    tracked ? "true" : "false", position.x, position.y, position.z, rotation.x,
                    rotation.y, rotation.z, rotation.w));
  }
  return "[" + list.GetText() + "]";
}

// Null markers or bones without a value leave out their key, while empty ones print as []. Readers
// can thus tell "not asked for" from "none found".
std::string Ending(const List& cameras, const C3DMarkerSet* markers, const FrameBones& bones) {
  std::string text = "\"cameras\": {" + cameras.GetText() + "}";
  if (markers != nullptr) text += ", \"markers\": " + MarkersAsJson(*markers);
  if (bones) text += ", \"bodies\": " + BonesAsJson(*bones);
  return text + "}";
}

}  // namespace

std::string GroupAsJson(const SeenGroup& group, const C3DMarkerSet* markers,
                        const FrameBones& bones) {
  List cameras;
  // The slot is the camera's place in the frame, the serial its key in the line.
  for (const auto& [serial, slot] : group.cameras) {
    cameras.Add(CameraAsJson(serial, group.frame != nullptr ? group.frame->GetAt(slot) : nullptr));
  }
  return FrameID(group.frame_id) +
         Format("\"mode\": %d, \"time\": %.9f, \"spread\": %.6f, ", group.mode, group.time,
                group.spread) +
         Ending(cameras, markers, bones);
}

std::string FrameAsJson(const C2DPointSetArray& frame, std::span<const C2DCamera> cameras,
                        const C3DMarkerSet* markers, const FrameBones& bones) {
  List list;
  int id = 0;
  // Cameras and slots are matched by index, so the list must have the order of the frame's slots.
  for (int slot = 0; slot < static_cast<int>(cameras.size()); ++slot) {
    const CS2DPointSet* const points = frame.GetAt(slot);
    // The last camera with points decides the frame's ID; it stays 0 when there is none.
    if (points != nullptr) id = points->frame_id;
    list.Add(CameraAsJson(static_cast<int>(cameras[slot].serial), points));
  }
  return FrameID(id) + Format("\"time\": %.9f, ", frame.GetTimeStamp()) +
         Ending(list, markers, bones);
}
