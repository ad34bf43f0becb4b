// Saves the pictures of the 3D scene that take more than a few clicks to set up. It is run by
// tools/screenshots, which gives it a display and the simulated studio.

#include <cstdio>
#include <cstdlib>

#include "tools/scene-pictures/sitting.h"
#include "workstation/shell/desktop.h"
#include "workstation/ui/theme.h"

namespace {

constexpr void (*kTopics[])(Sitting&) = {
    PictureSceneVideo, PictureCameras,          PictureRays,        PictureCaptureVolume,
    PictureBackground, PictureCalibrationLines, PictureCameraImage, PictureGizmos,
    PictureMannequin,  PictureStride,           PictureFace,        PictureProps,
    PictureCharacter,  PicturePreview,          PictureAssets,      PictureVideoSources,
    PictureExports,    PictureTrackEditor,      PictureModules,
};

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) {
    std::fputs("usage: scene-pictures PROJECT FOLDER\n", stderr);
    return EXIT_FAILURE;
  }
  const std::unique_ptr<QApplication> qt = ConnectToDisplay(argc, argv);
  Theme::Apply();
  Sitting sitting(argv[1], argv[2]);
  for (const auto topic : kTopics) {
    sitting.Reset();
    topic(sitting);
  }
  return sitting.HasSavedAll() ? EXIT_SUCCESS : EXIT_FAILURE;
}
