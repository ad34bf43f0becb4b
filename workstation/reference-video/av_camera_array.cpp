/*
 * Writes the scene's video cameras to a project and adds them to the document again. A calibration
 * block of fixed size comes first, then a heading, the index of the camera in use and the pairs of
 * names. The two parts are matched by position alone, so both must be written in the order of the
 * array. The block has to be valid, but the names may be absent; then names are made from the ids,
 * and whichever camera can be selected is used.
 */
#include "workstation/reference-video/av_camera_array.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "workstation/base/archive.h"
#include "workstation/base/text.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reference-video/calibration_block.h"
#include "workstation/reference-video/source_settings.h"

namespace {

// What follows the block: this, the index of the camera in use, and the names of each camera and of
// its microphone. Older readers stop before it.
constexpr const char* kNamesHeading = "Video cameras, version 1";

// An index of -1 means that none was in use. The pairs stand in the order of the calibrations in
// the block.
struct StoredNames {
  int32_t in_use = -1;
  std::vector<std::pair<std::string, std::string>> cameras;  // and microphones
};

void StoreSceneCameras(const CAVCameraArray& cameras, CArchive& archive, bool enciphered) {
  std::vector<FilmedFrom> stored;
  for (const auto& camera : cameras) stored.push_back({camera->GetID(), camera->GetFilmedFrom()});
  const std::vector<uint8_t> block = MakeCalibrationBlock(stored, enciphered);
  archive.WriteBytes(block.data(), block.size());

  archive.WriteString(kNamesHeading);
  // A current camera that isn't in this array is stored as -1.
  const auto in_use = std::ranges::find(cameras, DocGetCurrentSceneAVCamera());
  archive.Write<int32_t>(in_use != cameras.end() ? static_cast<int32_t>(in_use - cameras.begin())
                                                 : -1);
  for (const auto& camera : cameras) {
    archive.WriteString(camera->GetName());
    archive.WriteString(camera->audio_source);
  }
}

// Nothing from a file by an older program, nor from a damaged one.
std::optional<StoredNames> LoadNames(CArchive& archive, size_t count) {
  try {
    // An older file may end here or go on with something else, so a failed read and a different
    // text both mean that there are no names.
    if (archive.ReadString() != kNamesHeading) return {};
    StoredNames names{archive.Read<int32_t>(), {}};
    for (size_t i = 0; i < count; ++i) {
      std::string camera = archive.ReadString();
      // The first name is read in a statement of its own: C++ doesn't fix the order in which
      // arguments are evaluated, and two reads in one call could swap camera and microphone.
      names.cameras.emplace_back(std::move(camera), archive.ReadString());
    }
    return names;
  } catch (const ArchiveError&) {
    return {};
  }
}

// Only one is shown. A camera that isn't there now leaves its place to another.
void UseAnyCamera(int last) {
  while (last >= 0 && !DocSelectSceneAVCamera(last)) --last;
}

void LoadSceneCameras(CArchive& archive, bool enciphered) {
  std::vector<uint8_t> block(kCalibrationBlockSize);
  // Cut to what was really read, so that a file that ends early isn't taken for a whole block
  // padded with zeros.
  block.resize(archive.ReadUpTo(block.data(), block.size()));
  const auto stored = ReadCalibrationBlock(block, enciphered);
  // Thrown before the loop, while the document is still unchanged.
  if (!stored) throw ArchiveDataError("It holds no calibration of video cameras.");
  const std::optional<StoredNames> names = LoadNames(archive, stored->size());
  int in_use = -1;
  bool has_nameless_webcam = false;
  for (size_t i = 0; i < stored->size(); ++i) {
    const auto& [id, calibration] = (*stored)[i];
    // Without stored names, a camera's name is built from its id, as "Lumora Camera7" for 7. That
    // doesn't work for id 0, so it is skipped and the user is told once, after the loop.
    if (!names && id == 0) {
      has_nameless_webcam = true;
      continue;
    }
    const int index =
        DocAddSceneAVCamera(names ? names->cameras[i].first : Format("Lumora Camera%d", id), id);
    if (const auto source = DocGetSceneAVCamera(index)) {
      source->SetFilmedFrom(calibration);
      if (names) source->audio_source = names->cameras[i].second;
    }
    DocRemoveCamera(id, true);  // it films now and tracks no markers
    // Takes the document's index, which can differ from i when cameras were skipped or were there
    // before. Without names the last one added wins, and UseAnyCamera goes down from it: 2, then
    // 1, then 0.
    if (!names || names->in_use == static_cast<int32_t>(i)) in_use = index;
  }
  names ? UseVideoDeviceAgain(in_use) : UseAnyCamera(in_use);
  if (has_nameless_webcam) {
    GetHost().ShowMessage(
        "The project was saved by an older version, which didn't keep the names of webcams. "
        "Add yours again under \"Scene AV Cameras\".");
  }
}

}  // namespace

void CAVCameraArray::Serialize(CArchive& archive, bool enciphered) {
  archive.IsStoring() ? StoreSceneCameras(*this, archive, enciphered)
                      : LoadSceneCameras(archive, enciphered);
}
