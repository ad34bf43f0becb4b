/*
 * Keeps what the camera page shows and stores it in the project along with the cameras' settings.
 * What was loaded for a camera waits under its serial number until FollowCameras finds the camera
 * and hands it over; after that the shown values come from the cameras. Saving goes the other way:
 * Collect merges what still waits with what the cameras have now. The object filter, the video
 * switches and the waiting scene cameras live outside the class, so Reset and Serialize have to
 * cover them too.
 */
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
#include "workstation/cameras/camera_selection.h"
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
constexpr size_t kLeastEntryBytes = 5 * sizeof(int32_t);  // with the serial number
constexpr int32_t kSyncRecordRoom = 256;                  // bytes, more than it needs

void SerializeSetup(StoredSettings& fields, PageSetup& setup) {
  CameraSettings& settings = setup.settings;
  fields(settings.threshold, settings.exposure, settings.intensity, settings.frame_rate,
         settings.video_type, settings.leds_on, settings.leds_strobed, settings.ir_filter,
         settings.high_power, setup.numeric_leds);
  if (fields.archive.IsLoading() && settings.frame_rate < 1) {
    throw ArchiveDataError("The project's camera settings are damaged.");
  }
}

void SerializeSetup(StoredSettings& fields, SceneCameraSetup& setup) {
  constexpr int kStrongestDecimation = 8;
  PageSetup shared{setup.settings};
  // Goes through a page setup so that both kinds share one layout. The numeric_leds in it are
  // stored as well, but dropped on loading.
  SerializeSetup(fields, shared);
  setup.settings = shared.settings;
  fields(setup.settings.agc, setup.settings.aec, setup.gain, setup.image_divisor,
         setup.frame_interval, setup.is_recorded);
  for (const int decimation : {setup.image_divisor, setup.frame_interval}) {
    if (decimation < 0 || decimation > kStrongestDecimation) {
      throw ArchiveDataError("The project's settings of a scene camera are damaged.");
    }
  }
}

void SerializeSetup(StoredSettings& fields, BlockingRectangle& mask) {
  fields(mask.left, mask.top, mask.right, mask.bottom);
}

// By the cameras' serial numbers.
template <typename Setups>
void SerializeSetups(StoredSettings& fields, Setups& setups) {
  // The keys in a map are const and can't be read into, hence a vector of plain pairs. Back in the
  // container, a map keeps one setup for each serial number, while several masks may share one.
  std::vector<std::pair<int32_t, typename Setups::mapped_type>> entries(setups.begin(),
                                                                        setups.end());
  entries.resize(fields.Count(entries.size(), kLeastEntryBytes));
  for (auto& [serial, setup] : entries) {
    fields(serial);
    SerializeSetup(fields, setup);
  }
  setups = {entries.begin(), entries.end()};
}

void ApplySetup(const PageSetup& setup, CLumoraCam& camera) {
  const CameraSettings& settings = setup.settings;
  camera.SetVideoType(settings.video_type);
  camera.SetFrameRate(settings.frame_rate);  // before the exposure, whose range depends on it
  camera.SetImageSettings(settings);
  // Not anew: while a take is shown, the camera may have another number than on its display.
  if (camera.ShowsNumber() != setup.numeric_leds) camera.ShowNumber(setup.numeric_leds);
}

// Nothing takes no bytes.
void SerializeSync(StoredSettings& fields, std::optional<sSyncSettings>& settings) {
  Core::cSerializer stored(kSyncRecordRoom);
  if (settings) settings->Save(stored);
  std::vector<uint8_t> bytes(stored.Size());
  stored.ReadData(bytes.data(), bytes.size());
  bytes.resize(fields.Count(bytes.size(), 1));
  for (uint8_t& byte : bytes) fields(byte);
  if (fields.archive.IsStoring() || bytes.empty()) return;
  // On loading, settings has to come in empty: then nothing was saved into stored above, and it
  // holds just the bytes from the archive.
  stored.WriteData(bytes.data(), bytes.size());
  settings.emplace().Load(stored);
  // To the archive the record is mere bytes, so a mode out of range shows only after Load.
  if (settings->mode < eSyncMode::kDefault || settings->mode > eSyncMode::kGoggles) {
    throw ArchiveDataError("The project's synchronisation is damaged.");
  }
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
  // Cameras that reach at most 100 get one of three rates: a wish of 49 gives 25, 74 gives 50, and
  // 75 gives 100.
  return wish >= 75 ? 100 : wish >= 50 ? 50 : 25;
}

void CameraPageSettings::Reset() {
  *this = {};
  SetObjectFilterSettings({});
  ScenePreviewEnabled = true;
  SceneVideoRecordingEnabled = true;
  SetWaitingSceneCameras({});
}

int CameraPageSettings::GetCameraIndex() const {
  if (!camera_) return -1;
  for (int i = 0; const auto camera = GetPhysicalCamera(i); ++i) {
    if (camera->GetId() == camera_) return i;
  }
  // Differs from -1, which would mean all cameras. No place matches -2, so GetChosenSetups finds
  // nothing while the chosen camera is away.
  constexpr int kNone = -2;
  return kNone;
}

void CameraPageSettings::ChooseCamera(int index) {
  const auto camera = GetPhysicalCamera(index);
  // Remembers the id, because places shift when cameras come and go. An index outside the list, -1
  // included, chooses all.
  camera_ = camera != nullptr ? std::optional(camera->GetId()) : std::nullopt;
}

void CameraPageSettings::FollowCameras() {
  // The order matters: the synchronisation copies the cameras' exposure and rate, and chosen_
  // reads their settings, so the waiting setups have to reach them first.
  HandOverWaitingSetups();
  LetWaitingSceneCamerasFilm();
  HandOverSynchronisation();
  chosen_ = GetChosenSetups();
  if (!chosen_.empty()) {
    shown = chosen_.front();
  } else if (!GetBoundCameras().empty()) {
    shown.settings.frame_rate = GetCommonCameraSettings().frame_rate;  // which all share
  }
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
  auto cameras = GetBoundCameras(GetCameraIndex());
  if (cameras.empty()) cameras = GetBoundCameras();
  return cameras.empty() ? std::nullopt : std::optional(GetCameraPace(*cameras.front()));
}

void CameraPageSettings::HandOverWaitingSetups() {
  bool any = false;
  for (const auto& camera : GetBoundCameras()) {
    // Taking the setup out applies it just once, so a later call can't undo what the user has
    // changed since.
    if (const auto entry = waiting_.extract(camera->GetId())) {
      ApplySetup(entry.mapped(), *camera);
      any = true;
    }
    std::vector<BlockingRectangle> masks;  // that a calibration file hasn't brought
    // Several masks may wait under one serial number, and each extract takes one of them. One that
    // the camera already has is dropped.
    while (const auto entry = waiting_masks_.extract(camera->GetId())) {
      if (std::ranges::count(camera->blocking_rectangles, entry.mapped()) > 0) continue;
      masks.push_back(entry.mapped());
    }
    camera->AddBlockingRectangles(masks);
  }
  // All keep the same pace, also those that were away when it was changed, or are new.
  if (any) ApplyFrameRate(shown.settings.frame_rate, true);
}

void CameraPageSettings::HandOverSynchronisation() {
  if (!waiting_sync_ || !MayChangeFrameRate() || !Vistrel::CameraManager::IsActive()) return;
  // The default mode needs no synchronisation device when it has to end another mode. Otherwise
  // the settings go on waiting until a device has a name.
  const bool ends_another = waiting_sync_->mode == eSyncMode::kDefault &&
                            Vistrel::CameraManager::X().SyncMode() != eSyncMode::kDefault;
  if (Vistrel::CameraManager::X().SyncDeviceName().empty() && !ends_another) return;
  // Emptied before the attempt, so a refused setting is reported once and not tried again at the
  // next call. Its exposure and rate give way to those that the cameras have now.
  sSyncSettings settings = *std::exchange(waiting_sync_, {});
  const CameraSettings cameras =
      GetBoundCameras().empty() ? shown.settings : GetCommonCameraSettings();
  settings.cameraExposure = cameras.exposure;
  settings.cameraRate = cameras.frame_rate;
  try {
    ChangeSynchronisation(settings);
  } catch (const Vistrel::Error& refusal) {
    GetHost().ShowMessage(refusal.what());
  }
  GetHost().PostMessage(HostMessage::kSyncSettingsChanged);
}

// ---- The project file ----

void CameraPageSettings::KeepSetups(bool keep) {
  // While a copy is kept, Collect returns that one, so a second call with true doesn't replace it
  // by newer values.
  kept_ = keep ? std::make_shared<const CameraPageSettings>(Collect()) : nullptr;
}

// With what all cameras have now. What waits for a camera is newer.
CameraPageSettings CameraPageSettings::Collect() const {
  if (kept_ != nullptr) return *kept_;
  CameraPageSettings page = *this;
  const std::vector<int32_t> in_use = SerialsInUse();
  for (int i = 0; const auto camera = DocGetCamera(i, kAnyCamera, false); ++i) {
    const int32_t serial = camera->GetId();
    const auto* const bound = dynamic_cast<const CLumoraCam*>(camera.get());
    if (bound != nullptr) {
      Setup setup{bound->GetMarkerSettings(), bound->ShowsNumber()};
      // The display of a camera that isn't in use is dark whatever the user wants.
      if (DocFindCamera(serial, true) == nullptr) setup.numeric_leds = shown.numeric_leds;
      // A setup that still waits wins over the camera's own, and the masks of that camera are then
      // passed over too.
      if (!page.waiting_.try_emplace(serial, setup).second) continue;
    }
    // The calibration file has the masks of calibrated cameras, unless they are left out.
    const bool is_left_out = bound != nullptr && std::ranges::count(in_use, serial) == 0;
    if (camera->calibrated && !is_left_out) continue;
    if (page.waiting_masks_.contains(serial)) continue;
    for (const BlockingRectangle& mask : camera->blocking_rectangles) {
      page.waiting_masks_.emplace(serial, mask);
    }
  }
  if (!page.waiting_sync_) page.waiting_sync_ = GetPresentSync();
  return page;
}

void CameraPageSettings::Serialize(CArchive& archive) {
  const bool stores = archive.IsStoring();
  // Loading fills local copies, which are taken over only after the whole block has been read. An
  // error thrown on the way leaves the page and the settings outside it as they were.
  CameraPageSettings page = stores ? Collect() : CameraPageSettings();
  SceneCameras scene_cameras = stores ? GetSceneCameras() : SceneCameras();
  ObjectFilterSettings filter = GetObjectFilterSettings();
  bool previews_video = ScenePreviewEnabled;
  bool records_video = SceneVideoRecordingEnabled;
  SerializeSettingsBlock(archive, kCameraBlockVersion, [&](StoredSettings& fields) {
    SerializeSetup(fields, page.shown);
    fields(page.block_border, previews_video, records_video, filter.size_filter,
           filter.minimum_area, filter.maximum_area, filter.roundness_filter,
           filter.minimum_roundness);
    SerializeSetups(fields, page.waiting_);
    SerializeSync(fields, page.waiting_sync_);
    SerializeSetups(fields, scene_cameras);
    SerializeSetups(fields, page.waiting_masks_);
  });
  if (stores) return;

  for (int& border : page.block_border) border = std::clamp(border, 0, kWidestBorder);
  float& roundness = filter.minimum_roundness;
  // The clamp alone would let NaN through, because comparisons with it are false. So 1.7 becomes
  // 1, but NaN and infinity become the usual value.
  roundness = std::isfinite(roundness) ? std::clamp(roundness, 0.01F, 1.0F)
                                       : ObjectFilterSettings().minimum_roundness;
  *this = std::move(page);
  SetObjectFilterSettings(filter);
  ScenePreviewEnabled = previews_video;
  SceneVideoRecordingEnabled = records_video;
  SetWaitingSceneCameras(std::move(scene_cameras));
  // Comes last, because it hands out the setups and scene cameras that were put in place just
  // before.
  FollowCameras();
}
