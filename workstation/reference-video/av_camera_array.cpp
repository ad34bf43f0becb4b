#include "workstation/reference-video/av_camera_array.h"

#include "workstation/base/archive.h"
#include "workstation/base/text.h"
#include "workstation/doors/doc.h"
#include "workstation/reference-video/calibration_block.h"

namespace {

void StoreSceneCameras(const CAVCameraArray& cameras, CArchive& archive, bool enciphered) {
  std::vector<FilmedFrom> stored;
  for (const auto& camera : cameras) {
    stored.push_back({camera->GetID(), camera->GetCalibrationCamera().calib_result});
  }
  const std::vector<uint8_t> block = MakeCalibrationBlock(stored, enciphered);
  archive.WriteBytes(block.data(), block.size());
}

void LoadSceneCameras(CArchive& archive, bool enciphered) {
  std::vector<uint8_t> block(kCalibrationBlockSize);
  block.resize(archive.ReadUpTo(block.data(), block.size()));
  const auto stored = ReadCalibrationBlock(block, enciphered);
  if (!stored) throw ArchiveDataError("It holds no calibration of video cameras.");
  int last = -1;
  for (const FilmedFrom& camera : *stored) {
    last = DocAddSceneAVCamera(Format("Lumora Camera%d", camera.source_id), camera.source_id);
    const auto source = DocGetSceneAVCamera(last);
    if (source) source->GetCalibrationCamera().ApplyCalibResult(camera.calibration);
    DocRemoveCamera(camera.source_id, true);  // it films now and tracks no markers
  }
  // Only one is shown. A camera that isn't there now leaves its place to another, and so does a
  // webcam: it has no id, and its name isn't kept, so another camera would film in its place.
  while (last >= 0 && (DocGetSceneAVCamera(last)->GetID() == 0 || !DocSelectSceneAVCamera(last))) {
    --last;
  }
}

}  // namespace

void CAVCameraArray::Serialize(CArchive& archive, bool enciphered) {
  archive.IsStoring() ? StoreSceneCameras(*this, archive, enciphered)
                      : LoadSceneCameras(archive, enciphered);
}
