#include "workstation/cameras/camera_page_settings.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "camera-library/core/toolkit/error.h"
#include "camera-library/core/toolkit/serializer.h"
#include "camera-library/devices/camera_manager.h"
#include "workstation/base/archive.h"
#include "workstation/base/settings_block.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/data/takes-2d/object_filter.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

using PageSetup = CameraPageSettings::Setup;
using Vistrel::sSyncSettings;

constexpr int32_t kCameraBlockVersion = 3;
constexpr int32_t kFirstVersionWithSync = 2;
constexpr int32_t kFirstVersionWithSceneCameras = 3;
constexpr int32_t kSyncRecordRoom = 256;  // bytes, more than it needs

// Stores the setup, or returns the one that is loaded in its place.
PageSetup SerializeSetup(CArchive& block, PageSetup setup = {}) {
  CameraSettings& settings = setup.settings;
  SerializeInt32(block, settings.threshold, settings.exposure, settings.intensity,
                 settings.frame_rate, settings.video_type, settings.leds_on, settings.leds_strobed,
                 settings.ir_filter, settings.high_power, setup.numeric_leds);
  if (block.IsLoading() && settings.frame_rate < 1) {
    throw ArchiveDataError("The project's camera settings are damaged.");
  }
  return setup;
}

SceneCameraSetup SerializeSceneCamera(CArchive& block, SceneCameraSetup setup = {}) {
  constexpr int kStrongestDecimation = 8;
  setup.settings = SerializeSetup(block, {setup.settings}).settings;
  SerializeInt32(block, setup.settings.agc, setup.settings.aec, setup.gain, setup.image_divisor,
                 setup.frame_interval, setup.is_recorded);
  for (const int decimation : {setup.image_divisor, setup.frame_interval}) {
    if (decimation < 0 || decimation > kStrongestDecimation) {
      throw ArchiveDataError("The project's settings of a scene camera are damaged.");
    }
  }
  return setup;
}

void ApplySetup(const PageSetup& setup, CLumoraCam& camera) {
  const CameraSettings& settings = setup.settings;
  camera.SetVideoType(settings.video_type);
  camera.SetFrameRate(settings.frame_rate);  // before the exposure, whose range depends on it
  camera.SetImageSettings(settings);
  camera.ShowNumber(setup.numeric_leds);
}

// Their number is 0 when there are no settings.
void WriteSync(CArchive& block, const std::optional<sSyncSettings>& settings) {
  Core::cSerializer stored(kSyncRecordRoom);
  if (settings) settings->Save(stored);
  std::vector<uint8_t> bytes(stored.Size());
  stored.ReadData(bytes.data(), bytes.size());
  block.WriteCount(bytes.size());
  block.WriteBytes(bytes.data(), bytes.size());
}

std::optional<sSyncSettings> ReadSync(CArchive& block) {
  std::vector<uint8_t> bytes(block.ReadCount(1));
  if (bytes.empty()) return {};
  block.ReadBytes(bytes.data(), bytes.size());
  Core::cSerializer stored(kSyncRecordRoom);
  stored.WriteData(bytes.data(), bytes.size());
  sSyncSettings settings;
  settings.Load(stored);
  if (settings.mode < eSyncMode::kDefault || settings.mode > eSyncMode::kGoggles) {
    throw ArchiveDataError("The project's synchronisation is damaged.");
  }
  return settings;
}

std::optional<sSyncSettings> GetPresentSync() {
  if (!Vistrel::CameraManager::IsActive()) return {};
  sSyncSettings settings;
  Vistrel::CameraManager::X().GetSyncSettings(settings);
  return settings;
}

}  // namespace

int SnapFrameRate(int wish, int fastest) {
  if (fastest > 100) return wish;
  return wish >= 75 ? 100 : wish >= 50 ? 50 : 25;
}

void CameraPageSettings::Reset() {
  *this = {};
  SetObjectFilterSettings({});
  ScenePreviewEnabled = true;
  SceneVideoRecordingEnabled = true;
  SetWaitingSceneCameras({});
}

void CameraPageSettings::FollowCameras() {
  HandOverWaitingSetups();
  LetWaitingSceneCamerasFilm();
  HandOverSynchronisation();
  if (selected_camera > GetPhysicalCameraCount()) selected_camera = 0;
  chosen_ = GetChosenSetups();
  if (!chosen_.empty()) shown = chosen_.front();
  const std::optional<CameraPace> pace = GetPace();
  CaptureFrameRate = pace ? pace->frames_per_second : shown.settings.frame_rate;
}

std::vector<PageSetup> CameraPageSettings::GetChosenSetups() const {
  std::vector<PageSetup> setups;
  for (const auto& camera : GetBoundCameras(GetCameraIndex())) {
    setups.push_back({camera->GetSettings(), camera->ShowsNumber()});
  }
  return setups;
}

std::optional<CameraPace> CameraPageSettings::GetPace() const {
  const auto cameras = GetBoundCameras(GetCameraIndex());
  return cameras.empty() ? std::nullopt : std::optional(GetCameraPace(*cameras.front()));
}

void CameraPageSettings::HandOverWaitingSetups() {
  bool any = false;
  for (const auto& camera : GetBoundCameras()) {
    if (const auto entry = waiting_.extract(camera->GetId())) {
      ApplySetup(entry.mapped(), *camera);
      any = true;
    }
  }
  // All keep the same pace, also those that were away when it was changed, or are new.
  if (any) ApplyFrameRate(shown.settings.frame_rate, true);
}

void CameraPageSettings::HandOverSynchronisation() {
  if (!waiting_sync_ || !MayChangeFrameRate() || !Vistrel::CameraManager::IsActive()) return;
  if (Vistrel::CameraManager::X().SyncDeviceName().empty()) return;
  sSyncSettings settings = *std::exchange(waiting_sync_, {});
  settings.cameraExposure = GetCommonCameraSettings().exposure;
  settings.cameraRate = GetCommonCameraSettings().frame_rate;
  try {
    ChangeSynchronisation(settings);
  } catch (const Vistrel::Error& refusal) {
    GetHost().ShowMessage(refusal.what());
  }
  GetHost().PostMessage(HostMessage::kSyncSettingsChanged);
}

// ---- The project file ----

void CameraPageSettings::Serialize(CArchive& archive) {
  SerializeSettingsBlock(archive, kCameraBlockVersion, [this](CArchive& block, int32_t version) {
    block.IsStoring() ? Store(block) : Load(block, version);
  });
}

void CameraPageSettings::Store(CArchive& block) const {
  SerializeSetup(block, shown);
  const ObjectFilterSettings filter = GetObjectFilterSettings();
  for (const int32_t value : std::initializer_list<int32_t>{
           block_border[0], block_border[1], ScenePreviewEnabled, SceneVideoRecordingEnabled,
           filter.size_filter, filter.minimum_area, filter.maximum_area, filter.roundness_filter}) {
    block.Write<int32_t>(value);
  }
  block.Write<float>(filter.minimum_roundness);

  std::map<int32_t, PageSetup> setups = waiting_;
  for (int i = 0; const auto camera = DocGetCamera(i, SceneItemType::kLumoraCam, false); ++i) {
    const auto& bound = static_cast<const CLumoraCam&>(*camera);
    PageSetup setup{bound.GetMarkerSettings(), bound.ShowsNumber()};
    // The display of a camera that isn't in use is dark whatever the user wants.
    if (DocFindCamera(camera->GetId(), true) == nullptr) setup.numeric_leds = shown.numeric_leds;
    setups.try_emplace(camera->GetId(), setup);
  }
  block.WriteCount(setups.size());
  for (const auto& [serial, setup] : setups) {
    block.Write<int32_t>(serial);
    SerializeSetup(block, setup);
  }
  WriteSync(block, waiting_sync_ ? waiting_sync_ : GetPresentSync());
  const SceneCameras scene_cameras = GetSceneCameras();
  block.WriteCount(scene_cameras.size());
  for (const auto& [serial, setup] : scene_cameras) {
    block.Write<int32_t>(serial);
    SerializeSceneCamera(block, setup);
  }
}

void CameraPageSettings::Load(CArchive& block, int32_t version) {
  CameraPageSettings loaded;
  loaded.shown = SerializeSetup(block);
  for (int& border : loaded.block_border) {
    border = std::clamp(block.Read<int32_t>(), 0, kWidestBorder);
  }
  bool previews_video = false;
  bool records_video = false;
  SerializeInt32(block, previews_video, records_video);
  ObjectFilterSettings filter;
  SerializeInt32(block, filter.size_filter, filter.minimum_area, filter.maximum_area,
                 filter.roundness_filter);
  const float roundness = block.Read<float>();
  if (std::isfinite(roundness)) filter.minimum_roundness = std::clamp(roundness, 0.01F, 1.0F);
  for (size_t left = block.ReadCount(sizeof(int32_t)); left > 0; --left) {
    const int32_t serial = block.Read<int32_t>();
    loaded.waiting_[serial] = SerializeSetup(block);
  }
  if (version >= kFirstVersionWithSync) loaded.waiting_sync_ = ReadSync(block);
  SceneCameras scene_cameras;
  const bool tells_scene_cameras = version >= kFirstVersionWithSceneCameras;
  for (size_t left = tells_scene_cameras ? block.ReadCount(sizeof(int32_t)) : 0; left > 0; --left) {
    const int32_t serial = block.Read<int32_t>();
    scene_cameras[serial] = SerializeSceneCamera(block);
  }

  *this = std::move(loaded);
  SetObjectFilterSettings(filter);
  ScenePreviewEnabled = previews_video;
  SceneVideoRecordingEnabled = records_video;
  SetWaitingSceneCameras(std::move(scene_cameras));
  FollowCameras();
}
