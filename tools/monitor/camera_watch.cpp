/*
 * Compares the cameras that are ready now with those of the previous call and puts the differences
 * into sentences. The comparison goes by UID, while gone_ remembers names, since a returning
 * camera has a new UID.
 */
#include "tools/monitor/camera_watch.h"

#include "camera-library/devices/camera_list.h"
#include "workstation/cameras/camera_selection.h"

// A camera that is listed but not initialized is left out, so it counts as gone.
CameraWatch::Names CameraWatch::NamesOfReadyCameras() {
  Names names;
  const Vistrel::CameraList list;
  for (int i = 0; i < list.Count(); ++i) {
    if (list[i].State() == eCameraState::kInitialized) names[list[i].UID()] = list[i].Name();
  }
  return names;
}

std::string CameraWatch::Changes() {
  std::string changes;
  const Names now = NamesOfReadyCameras();
  for (const auto& [uid, name] : names_) {
    if (now.contains(uid)) continue;
    changes += name + " is gone.\n";
    gone_.insert(name);
  }
  for (const auto& [uid, name] : now) {
    if (names_.contains(uid)) continue;
    // Erasing tells whether the name was missed, and forgets it for the next time.
    changes += name + (gone_.erase(name) > 0 ? " has come up again, and joins the others.\n"
                                             : " has come up. It joins when you start again.\n");
  }
  names_ = now;
  for (const std::string& sentence : DescribeUnavailableDevices()) {
    if (told_problems_.insert(sentence).second) changes += sentence + '\n';
  }
  return changes;
}
