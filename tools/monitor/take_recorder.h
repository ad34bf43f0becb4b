#pragma once

#include <string>

#include "workstation/data/stream_manager_2d.h"

namespace Vistrel {
class Camera;
class FrameGroup;
}  // namespace Vistrel

// Records what the cameras see into a take.
class TakeRecorder {
 public:
  // Throws an ArchiveError when the take could never be saved there.
  explicit TakeRecorder(const std::string& path);

  // The camera's slot in the take, which is the user value that its frames must carry.
  int AddCamera(const Vistrel::Camera& camera);
  // False, with a message, when nothing can be recorded.
  bool Start();
  void Add(const Vistrel::FrameGroup& group) { manager_.AddFrameGroup(group); }
  // Saves the take and says where. When it can't be saved there any more, it goes into the user's
  // folder of takes. False when nothing was saved.
  bool Finish();

 private:
  bool Save(const std::string& path);

  std::string path_;
  C2DStreamManager manager_;
};
