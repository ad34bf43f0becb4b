/*
 * Matches images to takes by file name alone. Each name that the played take's recording may have
 * is tried in turn against the loaded greyscale takes, without extension and regardless of case.
 * If none matches, the selected images are left only when some 2D or 3D take claims them, so
 * images that belong to nobody stay.
 */
#include "workstation/document/images_of_take.h"

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

#include "workstation/base/text.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/recording_of_take.h"
#include "workstation/doors/doc.h"

namespace {

std::vector<std::string> NamesOf(const std::string& take_path) {
  return RecordingNamesOf(TakeFilePath(take_path));
}

bool BelongsTo(const std::string& take_path, const std::string& images) {
  return std::ranges::any_of(NamesOf(take_path), [&](const std::string& name) {
    return CaselessStringEqual(images, name);
  });
}

bool BelongsToATake(const std::string& images) {
  for (int take = 0; take < DocGet2DTakeCount(); ++take) {
    if (BelongsTo(DocGet2DTakeFilePath(take), images)) return true;
  }
  for (int take = 0; take < DocGet3DTakeCount(true); ++take) {
    if (BelongsTo(DocGet3DTakeFilePath(take), images)) return true;
  }
  return false;
}

std::string NameOfImages(int images) {
  return std::filesystem::path(TakeFilePath(DocGetGrayscaleTakeFilePath(images)))
      .replace_extension();
}

}  // namespace

int FindImagesOfCurrentTake() {
  // The names are the outer loop, so an earlier name wins even when a later one matches images
  // further up the list.
  for (const std::string& name : NamesOf(GetFileOfPlayedTake())) {
    for (int images = 0; images < DocGetGrayscaleTakeCount(); ++images) {
      if (CaselessStringEqual(name, NameOfImages(images))) return images;
    }
  }
  return -1;
}

bool SelectImagesOfCurrentTake() {
  if (const int images = FindImagesOfCurrentTake(); images >= 0) {
    DocSelectGrayscaleTake(images, true);
    return true;
  }
  const int selected = DocGetGrayscaleCurrentTakeIndex();
  // Without selected images the index is -1, and the check must stop before a path is asked for
  // it.
  if (selected >= 0 && BelongsToATake(NameOfImages(selected))) {
    CurrentDocument().GetGrayscaleTakes()->LeaveTake();
  }
  return false;
}
