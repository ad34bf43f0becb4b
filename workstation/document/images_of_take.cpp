#include "workstation/document/images_of_take.h"

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

#include "workstation/base/text.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/doors/doc.h"

namespace {

// What the files of one recording have in common. Empty for a take without a file.
std::string RecordingNameOf(const std::string& take_path) {
  return std::filesystem::path(TakeFilePath(take_path)).replace_extension();
}

// One that was trajectorized more than once has a counter behind the recording's name,
// "walk(1).pt3"; but a title may end with a bracket, too.
std::vector<std::string> RecordingNamesOf3D(const std::string& take_path) {
  const std::string name = RecordingNameOf(take_path);
  const size_t counter = name.ends_with(')') ? name.rfind('(') : std::string::npos;
  if (counter == std::string::npos || counter == 0) return {name};
  return {name, name.substr(0, counter)};
}

bool BelongsToATake(const std::string& images) {
  if (images.empty()) return false;
  const auto are_images = [&](const std::string& name) {
    return CaselessStringEqual(images, name);
  };
  for (int take = 0; take < DocGet2DTakeCount(); ++take) {
    if (are_images(RecordingNameOf(DocGet2DTakeFilePath(take)))) return true;
  }
  for (int take = 0; take < DocGet3DTakeCount(true); ++take) {
    if (std::ranges::any_of(RecordingNamesOf3D(DocGet3DTakeFilePath(take)), are_images)) {
      return true;
    }
  }
  return false;
}

std::vector<std::string> RecordingNamesOfCurrentTake() {
  if (DocIs3DDataActive()) return RecordingNamesOf3D(DocGet3DTakeFilePath(-1));
  return {RecordingNameOf(DocGet2DTakeFilePath(-1))};
}

}  // namespace

bool SelectImagesOfCurrentTake() {
  const auto name_of_images = [](int images) {
    return RecordingNameOf(DocGetGrayscaleTakeFilePath(images));
  };
  for (const std::string& name : RecordingNamesOfCurrentTake()) {
    for (int images = 0; !name.empty() && images < DocGetGrayscaleTakeCount(); ++images) {
      if (!CaselessStringEqual(name, name_of_images(images))) continue;
      DocSelectGrayscaleTake(images, true);
      return true;
    }
  }
  const int selected = DocGetGrayscaleCurrentTakeIndex();
  if (selected >= 0 && BelongsToATake(name_of_images(selected))) {
    CurrentDocument().GetGrayscaleTakes()->LeaveTake();
  }
  return false;
}
