#include "workstation/cameras/camera_selection.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

#include "camera-library/core/frames/video_mode.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_list.h"
#include "camera-library/devices/camera_manager.h"
#include "workstation/base/app_mode.h"
#include "workstation/base/text.h"
#include "workstation/cameras/bar_calibration.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

using Camera = std::shared_ptr<CCameraBase>;

// UIDs of the cameras that are ready.
std::vector<int> ListReadyCameras() {
  std::vector<int> uids;
  const Vistrel::CameraList list;
  for (int i = 0; i < list.Count(); ++i) {
    if (list[i].State() == eCameraState::kInitialized) uids.push_back(list[i].UID());
  }
  return uids;
}

// The further imagers of a bar can't be asked for their numbers.
void WaitForImagerNumbers(const std::vector<std::shared_ptr<Vistrel::Camera>>& devices) {
  constexpr std::chrono::milliseconds kPause{10};
  constexpr int kMostPauses = 200;
  const auto is_untold = [](const auto& device) {
    return device->IsTBar() && !device->CameraIDValid() && !device->IsDisconnected();
  };
  for (int i = 0; i < kMostPauses && std::ranges::any_of(devices, is_untold); ++i) {
    std::this_thread::sleep_for(kPause);
  }
}

// Gives the cameras their numbers. Some tell theirs only with their frames, and a USB camera
// forgets it when it is stopped.
void WarmUp(const std::vector<std::shared_ptr<CLumoraCam>>& cameras) {
  constexpr std::chrono::milliseconds kWarmUpTime{200};
  std::vector<std::shared_ptr<Vistrel::Camera>> started;
  for (const auto& camera : cameras) {
    auto device = camera->GetDevice();
    if (device->IsCameraRunning()) continue;
    device->SetVideoType(eVideoMode::kObject);  // Others send far more, for nothing.
    device->Start();
    started.push_back(std::move(device));
  }
  if (!started.empty()) std::this_thread::sleep_for(kWarmUpTime);
  WaitForImagerNumbers(started);
  for (const auto& camera : cameras) camera->number = camera->GetDevice()->CameraID();
  for (const auto& device : started) device->Stop();
}

// The camera that the document has for this device, else a new one, which takes over what is known
// of an earlier connection.
std::shared_ptr<CLumoraCam> MakeCamera(int uid) {
  auto camera = std::make_shared<CLumoraCam>();
  if (!camera->Bind(uid)) return nullptr;
  const Camera known = DocFindCamera(camera->GetId(), false);
  if (const auto bound = std::dynamic_pointer_cast<CLumoraCam>(known)) {
    if (bound->GetDevice() == camera->GetDevice()) return bound;
  }
  if (known != nullptr) camera->CopySettings(*known);
  return camera;
}

std::vector<std::shared_ptr<CLumoraCam>> FindConnectedCameras() {
  const WaitCursor wait;
  Vistrel::CameraManager::X().WaitForInitialization();
  std::vector<std::shared_ptr<CLumoraCam>> cameras;
  for (const int uid : ListReadyCameras()) {
    if (auto camera = MakeCamera(uid)) cameras.push_back(std::move(camera));
  }
  WarmUp(cameras);
  for (const auto& camera : cameras) camera->Initialize();
  UseBarCalibrations(cameras);
  // All this takes a while, in which a cable can be pulled.
  std::erase_if(cameras, [](const auto& camera) { return camera->GetDevice()->IsDisconnected(); });
  std::ranges::stable_sort(cameras, {}, [](const auto& camera) { return camera->number; });
  return cameras;
}

// They pace the cameras or tell about timecode and recording inputs, but see nothing. They are
// looked up before the document lets go of them: one that nobody holds is reset, and can't be found
// for a moment.
void ConnectSyncDevices() {
  std::vector<Vistrel::Camera*> found;
  const Vistrel::HardwareDeviceList devices;
  for (int i = 0; i < devices.Count(); ++i) {
    Vistrel::Camera* const device = Vistrel::CameraManager::X().GetDevice(devices[i].UID());
    if (device != nullptr) found.push_back(device);
  }
  DocRemoveAllLibraryCameras();
  for (Vistrel::Camera* const device : found) DocAddLibraryCamera(device);
}

// That of the cameras in use, also while a take is played; 0 without any.
int FrameRateInUse() {
  for (const int32_t serial : SerialsInUse()) {
    const auto camera = DocFindCamera(serial, false);
    if (camera != nullptr && !camera->IsVirtual()) return camera->GetFrameRate();
  }
  return 0;
}

void Activate(const Camera& camera) {
  if (DocFindCamera(camera->GetId(), false) == camera) {
    DocActivateCamera(camera->GetId());
  } else {
    DocAddCamera(camera);
  }
  if (auto* const bound = dynamic_cast<CLumoraCam*>(camera.get())) {
    CCameraFrameListener::Get().AddCamera(*bound);
    bound->ShowNumber(true);
  }
}

}  // namespace

void UseCameras(const std::vector<Camera>& cameras) {
  if (CamerasRunning && !StartStopAllCameras(false)) return;
  const int frame_rate = FrameRateInUse();
  for (int i = 0; const auto camera = DocGetCamera(i, SceneItemType::kLumoraCam); ++i) {
    static_cast<CLumoraCam&>(*camera).ShowNumber(false);
  }
  CCameraFrameListener::Get().RemoveAllCameras();
  DocRemoveActiveCameraAt(-1);
  if (cameras.empty()) {
    DocRemoveAllLibraryCameras();
  } else {
    ConnectSyncDevices();
  }
  for (const Camera& camera : cameras) Activate(camera);
  if (frame_rate > 0) ApplyFrameRate(frame_rate, true);  // One that joins may be new.
  DocRebuildActiveCameras();
  NoteChange(Change::kCameras);
  GetHost().RefreshViews(CurrentAppMode);
}

std::vector<int32_t> SerialsInUse() {
  std::vector<int32_t> serials;
  if (C2DStreamManager* const takes = CurrentDocument().Get2DTakes()) {
    for (const C2DCamera& camera : takes->GetLiveStream().GetCameras()) {
      serials.push_back(static_cast<int32_t>(camera.serial));
    }
  }
  return serials;
}

void ConnectCameras() {
  if (CamerasRunning && !StartStopAllCameras(false)) return;
  Vistrel::CameraManager::X().ScanForCameras();  // one that has failed gets another try
  const auto cameras = FindConnectedCameras();
  UseCameras({cameras.begin(), cameras.end()});
}

bool IsAnyDeviceFound() { return Vistrel::CameraList().Count() > 0; }

bool CameraSearch::IsUnderWay() const {
  constexpr std::chrono::seconds kFirstSign{5}, kLoading{20};
  const auto waited = std::chrono::steady_clock::now() - begin_;
  return waited < kFirstSign || (waited < kLoading && IsAnyDeviceFound());
}

std::vector<std::string> DescribeUnavailableDevices() {
  return Vistrel::CameraManager::X().UnavailableDevices();
}

void FillCameraList(CameraChoices& list, SceneItemType kind) {
  for (const auto& camera : FindConnectedCameras()) {
    if (kind == SceneItemType::kLumoraCam) {
      list.push_back({camera, {}});
      continue;
    }
    auto plain = std::make_shared<CCameraBase>(camera->GetId());
    plain->number = camera->number;
    plain->name = camera->name;
    plain->image_width = camera->image_width;
    plain->image_height = camera->image_height;
    plain->imager_width = camera->imager_width;
    plain->imager_height = camera->imager_height;
    plain->usb_path = camera->usb_path;
    plain->SetFrameRate(camera->GetFrameRate());
    list.push_back({std::move(plain), {}});
  }
}

void SelectCameraListItems(CameraChoices& list, SceneItemType kind,
                           const std::vector<int32_t>* ids) {
  for (CameraChoice& choice : list) {
    if (choice.camera->GetTypeCode() != kind) continue;
    choice.checked =
        ids == nullptr || std::ranges::find(*ids, choice.camera->GetId()) != ids->end();
  }
}

bool ApplyCameraListSelection(const CameraChoices& list) {
  std::vector<Camera> chosen;
  for (const CameraChoice& choice : list) {
    if (choice.checked) chosen.push_back(choice.camera);
  }
  if (chosen.empty()) return false;
  UseCameras(chosen);
  return true;
}

bool RefreshCameraListIfChanged(CameraChoices& list) {
  Vistrel::CameraManager::X().ScanForCameras();
  if (ListReadyCameras().size() == list.size()) return false;
  const SceneItemType kind =
      list.empty() ? SceneItemType::kLumoraCam : list.front().camera->GetTypeCode();
  ClearCameraList(list);
  FillCameraList(list, kind);
  return true;
}

void SortCameraList(CameraChoices& list) {
  for (const CameraChoice& choice : list) {
    if (auto* const bound = dynamic_cast<CLumoraCam*>(choice.camera.get()))
      bound->ShowNumber(false);
  }
  std::ranges::stable_sort(list, {}, [](const CameraChoice& c) { return c.camera->number; });
  for (CameraChoice& choice : list) choice.label = Format("Camera %d", choice.camera->number);
}

void ClearCameraList(CameraChoices& list, int index) {
  if (index < 0) {
    list.clear();
  } else if (index < static_cast<int>(list.size())) {
    list.erase(list.begin() + index);
  }
}
