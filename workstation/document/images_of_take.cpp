#include "workstation/document/images_of_take.h"

#include <filesystem>
#include <string>

#include "workstation/base/text.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/doors/doc.h"

namespace {

// What the files of one recording have in common. Empty for a take without a file.
std::string RecordingNameOf(const std::string& take_path) {
  return std::filesystem::path(TakeFilePath(take_path)).replace_extension();
}

// A take that was trajectorized more than once has a counter behind it, "walk(1).pt3".
std::string RecordingNameOf3D(const std::string& take_path) {
  std::string name = RecordingNameOf(take_path);
  const size_t counter = name.rfind('(');
  if (name.ends_with(')') && counter != std::string::npos && counter > 0) name.resize(counter);
  return name;
}

bool BelongsToATake(const std::string& images) {
  if (images.empty()) return false;
  for (int take = 0; take < DocGet2DTakeCount(); ++take) {
    if (CaselessStringEqual(images, RecordingNameOf(DocGet2DTakeFilePath(take)))) return true;
  }
  for (int take = 0; take < DocGet3DTakeCount(true); ++take) {
    if (CaselessStringEqual(images, RecordingNameOf3D(DocGet3DTakeFilePath(take)))) return true;
  }
  return false;
}

std::string RecordingNameOfCurrentTake() {
  return DocIs3DDataActive() ? RecordingNameOf3D(DocGet3DTakeFilePath(-1))
                             : RecordingNameOf(DocGet2DTakeFilePath(-1));
}

}  // namespace

bool SelectImagesOfCurrentTake() {
  const std::string name = RecordingNameOfCurrentTake();
  const auto name_of_images = [](int images) {
    return RecordingNameOf(DocGetGrayscaleTakeFilePath(images));
  };
  for (int images = 0; !name.empty() && images < DocGetGrayscaleTakeCount(); ++images) {
    if (!CaselessStringEqual(name, name_of_images(images))) continue;
    DocSelectGrayscaleTake(images, true);
    return true;
  }
  const int selected = DocGetGrayscaleCurrentTakeIndex();
  if (selected >= 0 && BelongsToATake(name_of_images(selected))) {
    CurrentDocument().GetGrayscaleTakes()->LeaveTake();
  }
  return false;
}
