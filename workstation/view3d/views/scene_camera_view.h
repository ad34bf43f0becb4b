#pragma once

#include <memory>

#include "workstation/view3d/views/camera_view.h"

class CAVSource;

// Looks through a video camera, or as a video file was filmed, and has the picture behind the
// scene. It finds its source anew every time, so it never holds one that was removed.
class CSceneCameraView : public CCameraView {
 public:
  explicit CSceneCameraView(const CAVSource& source);

  SceneItemType GetTypeCode() const override { return SceneItemType::kSceneCameraView; }

  bool IsOfFile() const;
  // A file is found by its name, a camera by its id. Cameras without an id share the view through
  // the active source.
  bool LooksThrough(const CAVSource& source) const;
  // Only the active source delivers pictures, and it may have filmed from another place.
  std::shared_ptr<CAVSource> FindPictures() const;

 protected:
  bool BuildMatrices() override;

 private:
  std::shared_ptr<CAVSource> FindSource() const;

  int key_;  // -1 for a file, 0 for the active source, else the camera's id
  std::string source_name_;
};
