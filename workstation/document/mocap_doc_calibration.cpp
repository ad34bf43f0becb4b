/*
 * Moves calibrations between the cameras, the played take, calibration files and the project's
 * notes. While a take is played, the active cameras are the take's and the live ones are looked up
 * separately, so each method first settles which group it means. A new calibration, from a file or
 * elsewhere, ends in TakeOverCalibration, which clears the cameras it doesn't cover and updates
 * either the take or the live state. Storing goes through StoreLiveCalibration, also when the
 * content is only wanted in memory for a comparison. Profiles are tried on copies or after a
 * snapshot, so that one that fits no camera changes nothing.
 */
#include <algorithm>
#include <utility>

#include "camera-library/devices/camera_list.h"
#include "camera-library/devices/camera_manager.h"
#include "workstation/base/log.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/data/scene/calibration_set.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/reconstruction/reconstruction_settings.h"

// Whose calibration the cameras have, and whose is shown. RebuildActiveCameras decides the second.

namespace {

using Cameras = std::vector<std::shared_ptr<CCameraBase>>;

// A take is worth having without its calibration.
std::optional<CalibrationProfile> ReadCameraBlock(const std::vector<uint8_t>& block) {
  // A damaged block is logged and gives no profile, so the callers keep what they have. Only an
  // ArchiveError is handled this way.
  try {
    CArchive archive(block);
    return LoadCalibrationProfile(archive);
  } catch (const ArchiveError& error) {
    LogWarning("The take's calibration can't be read: %s", error.what());
    return {};
  }
}

std::vector<int32_t> IdsOfCalibrated(const Cameras& cameras) {
  std::vector<int32_t> ids;
  for (const auto& camera : cameras) {
    if (camera->calibrated) ids.push_back(camera->GetId());
  }
  return ids;
}

std::vector<int32_t> IdsOfConnected(const Cameras& cameras) {
  std::vector<int32_t> ids;
  // Returns before a device list is made, so that asking doesn't need a running camera library.
  if (!Vistrel::CameraManager::IsActive()) return ids;
  const Vistrel::CameraList devices;
  for (const auto& camera : cameras) {
    if (FindReadyDevice(devices, camera->GetId())) ids.push_back(camera->GetId());
  }
  return ids;
}

bool CalibratesAny(const CalibrationProfile& profile, const Cameras& cameras) {
  Cameras copies;
  // The trial is made on copies, whose calibration is taken away first. So true means that the
  // profile itself calibrates one of them, and the real cameras stay untouched.
  for (const auto& camera : cameras) copies.push_back(std::make_shared<CCameraBase>(*camera));
  CalibrationSet().GiveTo(copies);
  return ApplyCalibrationProfile(profile, copies, ProfileUse::kCalibrationOnly);
}

Cameras Without(Cameras cameras, const Cameras& others) {
  // Compares pointers and not ids, so both lists must hold the same camera objects.
  std::erase_if(cameras,
                [&](const auto& camera) { return std::ranges::count(others, camera) > 0; });
  return cameras;
}

}  // namespace

// The cameras are shown with the live calibration until now, and stay so when the take has none.
void CMoCapDoc::ShowTakeCalibration() {
  const auto profile = ReadCameraBlock(takes_2d_.GetPlayedCalibration());
  if (!profile) return;
  const Cameras cameras = GetShownCameras();
  // The snapshot has to be made before the next line clears the cameras, since it is what they get
  // back when the profile fits none of them.
  const CalibrationSet live(cameras);
  CalibrationSet().GiveTo(cameras);
  if (!ApplyCalibrationProfile(*profile, cameras, ProfileUse::kCalibrationOnly)) {
    live.GiveTo(cameras);
  }
}

void CMoCapDoc::TakeOverCalibration(const std::vector<int32_t>& cameras) {
  // Starts from all known cameras, not only the active ones. If 1 to 4 are known and 1 to 3 are
  // passed, 4 loses its calibration, because an old one wouldn't belong to the same space.
  Cameras others = GetCameras(false);
  std::erase_if(
      others, [&](const auto& camera) { return std::ranges::count(cameras, camera->GetId()) > 0; });
  CalibrationSet().GiveTo(others);
  const Cameras active = GetCameras(true);
  if (takes_2d_.IsPlaying()) {
    std::vector<uint8_t> block;
    // Without a calibrated camera the block stays empty, and the take is then left without a
    // calibration.
    if (IsAnyCalibrated(active)) {
      CArchive archive(&block);
      StoreTakeCameras(archive, active, StoreReconstructionSettings());
    }
    DocLoadPlayedFrames();  // without which it couldn't be saved
    takes_2d_.OpenCalibration(std::move(block));
    // Shows the take with its new calibration, because this also decides whose is displayed.
    RebuildActiveCameras();
  } else {
    SetCalibrationLoaded(IsAnyCalibrated(active));
  }
  SetModifiedFlag(true);
}

void CMoCapDoc::SetCalibrationProvisional(bool provisional) {
  // Takes the former content out in any case, so that a trial that ends leaves nothing kept. Empty
  // content is still a value here: a trial that began without a calibration is noticed too.
  const auto former = std::exchange(kept_calibration_, {});
  const std::vector<uint8_t> content = ContentOfLiveCalibration();
  if (provisional) {
    kept_calibration_ = content;
  } else if (former && content != *former) {
    SetModifiedFlag(true);
    // Until the project is saved, no file has what a wizard has found out for a user who didn't
    // want one. Not by WaitForDisk: its events would meet a wizard that is half gone.
    if (project_notes) project_notes->Keep(kUntitledCalibration, content);
  }
}

std::vector<uint8_t> CMoCapDoc::ContentOfLiveCalibration() {
  std::vector<uint8_t> content;
  const Cameras live = GetLiveCameras();
  // While there are none, it is that of those that will be selected.
  if (!IsAnyCalibrated(live.empty() ? GetCamerasToStore() : live)) return content;
  CMoCapArchive archive(&content, kUntitledCalibration);
  StoreLiveCalibration(archive);
  // The archive writes into the content, so it is closed before that is returned.
  archive.Close();
  return content;
}

void CMoCapDoc::SerializeCameras(CArchive& archive) {
  if (archive.IsStoring()) {
    // A take without one is shown with the live cameras'.
    if (IsCalibrated()) {
      // Nothing is written when there is no calibration, so the reader gets an empty block.
      StoreTakeCameras(archive, GetShownCameras(), StoreReconstructionSettings());
    }
    return;
  }
  // Takes all that is left in the archive, so the block has to be the last thing in it. It is read
  // even when no take is played and it isn't used.
  std::vector<uint8_t> block(archive.BytesLeft());
  archive.ReadBytes(block.data(), block.size());
  if (!takes_2d_.IsPlaying() || !ReadCameraBlock(block)) return;
  DocLoadPlayedFrames();  // without which it couldn't be saved
  takes_2d_.OpenCalibration(std::move(block));
  RebuildActiveCameras();
}

// --- Files ---

std::vector<std::shared_ptr<CCameraBase>> CMoCapDoc::GetLiveCameras() {
  if (!takes_2d_.IsPlaying()) return GetCameras(true);
  Cameras cameras;
  for (const C2DCamera& entry : takes_2d_.GetLiveStream().GetCameras()) {
    // A camera of the live stream that is no longer known is left out.
    if (auto camera = FindCamera(static_cast<int32_t>(entry.serial), false)) {
      cameras.push_back(std::move(camera));
    }
  }
  return cameras;
}

Cameras CMoCapDoc::GetCamerasToStore() {
  Cameras cameras = GetLiveCameras();
  for (const auto& other : Without(GetCameras(false), cameras)) {
    // With 1 and 2 live, 3 calibrated but away and 4 without calibration, the result is 1, 2, 3.
    // Live cameras are listed whether they are calibrated or not.
    if (other->calibrated) cameras.push_back(other);
  }
  return cameras;
}

void CMoCapDoc::KnowCameras(const CalibrationProfile& profile) {
  for (const CameraRecord& record : profile.cameras) {
    // Only adds: a camera that is already known keeps its object and its values, and a record
    // without an id is skipped.
    if (!record.id.IsSet() || known_cameras_.Find(record.id.Get()) != nullptr) continue;
    const auto camera = std::make_shared<CCameraBase>(record.id.Get());
    camera->Reset();
    camera->image_width = record.width.IsSet() ? record.width.Get() : 0;
    camera->image_height = record.height.IsSet() ? record.height.Get() : 0;
    known_cameras_.Add(camera);
  }
}

void CMoCapDoc::LoadCalibration(CMoCapArchive& archive) {
  const auto profile = LoadCalibrationProfile(archive);
  if (!profile) throw ArchiveDataError("\"" + archive.GetFilePath() + "\" is empty.");
  // Checked before anything is changed, so a file that fits neither the shown nor the live cameras
  // leaves the document as it was.
  if (!CalibratesAny(*profile, GetCameras(true)) && !CalibratesAny(*profile, GetLiveCameras())) {
    throw ArchiveDataError("\"" + archive.GetFilePath() +
                           "\" holds no calibration for the present cameras.");
  }
  {
    // Held only for the two lists. The cameras get their values after it is released.
    std::lock_guard guard(camera_lock_);
    KnowCameras(*profile);
    active_cameras_.file_paths = {archive.GetFilePath()};
  }
  // Fetched again after KnowCameras, so that cameras known only from the file get their
  // calibration as well.
  const Cameras cameras = GetCameras(false);
  CalibrationSet().GiveTo(cameras);
  ApplyCalibrationProfile(*profile, cameras, ProfileUse::kEverything);
  if (!profile->settings.empty()) ApplyReconstructionSettings(profile->settings.front());
  // Passes on those that the file has really calibrated, and so brings the played take or the live
  // state in line.
  TakeOverCalibration(IdsOfCalibrated(GetCameras(false)));
  if (!CReconstruct3D::IsRunning()) CReconstruct3D::Start();
  CReconstruct3D::ReloadCameras();
}

void CMoCapDoc::StoreLiveCalibration(CMoCapArchive& archive) {
  const Cameras cameras = GetCamerasToStore(), live = GetLiveCameras();
  // While none is in use, nobody has left any out.
  const Cameras left_out = live.empty() ? live : Without(cameras, live);
  StoreCalibrationFile(archive, cameras, StoreReconstructionSettings(), IdsOfConnected(left_out));
}

void CMoCapDoc::StoreCalibration(CMoCapArchive& archive) {
  // The live calibration goes first, even while a take with another one is shown.
  if (IsAnyCalibrated(GetLiveCameras())) return StoreLiveCalibration(archive);
  // Whoever has none can still get that of the take.
  StoreShownCalibration(archive, GetCameras(true), StoreReconstructionSettings());
}
