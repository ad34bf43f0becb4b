/*
 * Turns connected devices into document cameras and makes a chosen set of them the active one.
 * FindConnectedCameras binds each ready device, asks for its number and sorts the results into
 * choices; SelectCameraListItems ticks some, and ApplyCameraListSelection hands the ticked ones to
 * UseCameras, which replaces the document's active set. Until then a number stands in the choice
 * alone, so a list can be shown and dropped without renumbering the cameras in use. Cameras that
 * run are stopped before the set changes, and if that is refused, nothing changes.
 */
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
    // Devices in any other state are left out, so one that becomes ready later changes the count
    // that RefreshCameraListIfChanged compares.
    if (list[i].State() == eCameraState::kInitialized) uids.push_back(list[i].UID());
  }
  return uids;
}

// The further imagers of a bar can't be asked for their numbers.
void WaitForImagerNumbers(const std::vector<std::shared_ptr<CLumoraCam>>& cameras) {
  constexpr std::chrono::milliseconds kPause{10};
  // 200 pauses of 10 ms limit the wait to about two seconds; after that ReadNumbers takes the
  // numbers as they are.
  constexpr int kMostPauses = 200;
  const auto is_untold = [](const auto& camera) {
    const auto device = camera->GetDevice();
    // A device that was pulled out will not tell its number any more, so it must not hold up the
    // others until the limit.
    return device->IsTBar() && !device->CameraIDValid() && !device->IsDisconnected();
  };
  for (int i = 0; i < kMostPauses && std::ranges::any_of(cameras, is_untold); ++i) {
    std::this_thread::sleep_for(kPause);
  }
}

// Some cameras tell their number only with their frames, and a USB camera forgets it when it is
// stopped.
std::vector<int> ReadNumbers(const std::vector<std::shared_ptr<CLumoraCam>>& cameras) {
  constexpr std::chrono::milliseconds kWarmUpTime{200};
  std::vector<std::shared_ptr<CLumoraCam>> started;
  for (const auto& camera : cameras) {
    const auto device = camera->GetDevice();
    // A camera that runs already is neither set to another mode here nor stopped at the end, since
    // it never gets into the started list.
    if (device->IsCameraRunning()) continue;
    device->SetVideoType(eVideoMode::kObject);  // Others send far more, for nothing.
    device->Start();
    started.push_back(camera);
  }
  // One pause serves all the cameras together: five of them take 200 ms, not a second. If all were
  // running already, there is none.
  if (!started.empty()) std::this_thread::sleep_for(kWarmUpTime);
  WaitForImagerNumbers(started);
  std::vector<int> numbers;
  // Has to come before the cameras are stopped. The result runs parallel to the argument:
  // numbers[i] belongs to cameras[i], on which FindConnectedCameras relies.
  for (const auto& camera : cameras) numbers.push_back(camera->GetDevice()->CameraID());
  // A camera that shows its number is stopped with false, so that its display keeps it.
  for (const auto& camera : started) camera->GetDevice()->Stop(!camera->ShowsNumber());
  return numbers;
}

// The camera that the document has for this device, else a new one, which takes over what is known
// of an earlier connection.
std::shared_ptr<CLumoraCam> MakeCamera(int uid) {
  auto camera = std::make_shared<CLumoraCam>();
  if (!camera->Bind(uid)) return nullptr;
  const Camera known = DocFindCamera(camera->GetId(), false);
  if (const auto bound = std::dynamic_pointer_cast<CLumoraCam>(known)) {
    // After a reconnection the ID is the same but the device is another object; the old camera
    // would then still hold the lost device, so only its settings are taken over.
    if (bound->GetDevice() == camera->GetDevice()) return bound;
  }
  if (known != nullptr) camera->CopySettings(*known);
  return camera;
}

// In the order of their numbers.
CameraChoices FindConnectedCameras() {
  const WaitCursor wait;
  Vistrel::CameraManager::X().WaitForInitialization();
  std::vector<std::shared_ptr<CLumoraCam>> cameras;
  for (const int uid : ListReadyCameras()) {
    if (auto camera = MakeCamera(uid)) cameras.push_back(std::move(camera));
  }
  const std::vector<int> numbers = ReadNumbers(cameras);
  for (const auto& camera : cameras) camera->Initialize();
  UseBarCalibrations(cameras);
  CameraChoices choices;
  // Nothing may be added to, removed from or moved within the cameras between ReadNumbers and this
  // loop, which pairs both lists by index.
  for (size_t i = 0; i < cameras.size(); ++i) {
    // All this takes a while, in which a cable can be pulled.
    if (!cameras[i]->GetDevice()->IsDisconnected()) choices.push_back({cameras[i], numbers[i]});
  }
  // Cameras with equal numbers stay in the order in which the devices were listed.
  std::ranges::stable_sort(choices, {}, &CameraChoice::number);
  return choices;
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
    // The first camera that is in the document and not virtual speaks for all of them.
    if (camera != nullptr && !camera->IsVirtual()) return camera->GetFrameRate();
  }
  return 0;
}

void Activate(const Camera& camera) {
  // Compares the objects, not just the IDs: the document may still hold a camera from an earlier
  // connection under this ID, and activating by ID would bring that one back.
  if (DocFindCamera(camera->GetId(), false) == camera) {
    DocActivateCamera(camera->GetId());
  } else {
    DocAddCamera(camera);
  }
  // A plain camera has no device, so there are neither frames to listen to nor a display to set.
  if (auto* const bound = dynamic_cast<CLumoraCam*>(camera.get())) {
    CCameraFrameListener::Get().AddCamera(*bound);
    bound->ShowNumber(true);
  }
}

}  // namespace

void UseCameras(const std::vector<Camera>& cameras) {
  if (CamerasRunning && !StartStopAllCameras(false)) return;
  // Taken down while the old set is still in place, because the steps below let go of it.
  const int frame_rate = FrameRateInUse();
  // Ends at the first index without a camera. Asking for this kind only is what permits the cast
  // below.
  for (int i = 0; const auto camera = DocGetCamera(i, SceneItemType::kLumoraCam); ++i) {
    static_cast<CLumoraCam&>(*camera).ShowNumber(false);
  }
  CCameraFrameListener::Get().RemoveAllCameras();
  // -1 stands for all of them; Activate then brings back those that stay.
  DocRemoveActiveCameraAt(-1);
  if (cameras.empty()) {
    DocRemoveAllLibraryCameras();
  } else {
    ConnectSyncDevices();
  }
  for (const Camera& camera : cameras) Activate(camera);
  // Has to follow the activation to reach the newcomers: when two cameras at 200 are joined by a
  // third, all three are set to 200. With 0 there was no camera to follow, and each keeps its own
  // rate.
  if (frame_rate > 0) ApplyFrameRate(frame_rate, true);  // One that joins may be new.
  DocRebuildActiveCameras();
  NoteChange(Change::kCameras);
  GetHost().RefreshViews(CurrentAppMode);
}

std::vector<int32_t> SerialsInUse() {
  std::vector<int32_t> serials;
  if (C2DStreamManager* const takes = CurrentDocument().Get2DTakes()) {
    // The live stream keeps its cameras while a take is played, when the active ones are those of
    // the take.
    for (const C2DCamera& camera : takes->GetLiveStream().GetCameras()) {
      serials.push_back(static_cast<int32_t>(camera.serial));
    }
  }
  return serials;
}

void ConnectCameras() {
  // Asked before the search, so that a refusal costs no time. UseCameras then finds the cameras at
  // rest and doesn't ask again.
  if (CamerasRunning && !StartStopAllCameras(false)) return;
  Vistrel::CameraManager::X().ScanForCameras();  // one that has failed gets another try
  CameraChoices cameras = FindConnectedCameras();
  SelectCameraListItems(cameras, SceneItemType::kLumoraCam);
  // Without any camera to choose, the empty set clears what was active before.
  if (!ApplyCameraListSelection(cameras)) UseCameras({});
}

bool IsAnyDeviceFound() { return Vistrel::CameraList().Count() > 0; }

bool CameraSearch::IsUnderWay() const {
  constexpr std::chrono::seconds kFirstSign{5}, kLoading{20};
  const auto waited = std::chrono::steady_clock::now() - begin_;
  // Without a device the search ends after 5 seconds, with one after 20. At 7 seconds it is
  // therefore still under way only if something has been found.
  return waited < kFirstSign || (waited < kLoading && IsAnyDeviceFound());
}

std::vector<std::string> DescribeUnavailableDevices() {
  return Vistrel::CameraManager::X().UnavailableDevices();
}

void FillCameraList(CameraChoices& list, SceneItemType kind) {
  // Appends to what the list holds already; whoever wants it filled anew clears it first.
  for (const CameraChoice& choice : FindConnectedCameras()) {
    if (kind == SceneItemType::kLumoraCam) {
      list.push_back(choice);
      continue;
    }
    const Camera& camera = choice.camera;
    auto plain = std::make_shared<CCameraBase>(camera->GetId());
    // The copy belongs to the list alone, so it can have its number at once, unlike a bound
    // camera, which may be in use.
    plain->number = choice.number;
    plain->name = camera->name;
    plain->image_width = camera->image_width;
    plain->image_height = camera->image_height;
    plain->imager_width = camera->imager_width;
    plain->imager_height = camera->imager_height;
    plain->usb_path = camera->usb_path;
    plain->SetFrameRate(camera->GetFrameRate());
    list.push_back({std::move(plain), choice.number});
  }
}

void SelectCameraListItems(CameraChoices& list, SceneItemType kind,
                           const std::vector<int32_t>* ids) {
  for (CameraChoice& choice : list) {
    // Items of another kind keep their check mark as it was.
    if (choice.camera->GetTypeCode() != kind) continue;
    choice.checked =
        ids == nullptr || std::ranges::find(*ids, choice.camera->GetId()) != ids->end();
  }
}

bool ApplyCameraListSelection(const CameraChoices& list) {
  std::vector<Camera> chosen;
  for (const CameraChoice& choice : list) {
    if (!choice.checked) continue;
    choice.camera->number = choice.number;
    chosen.push_back(choice.camera);
  }
  // Has to be caught here, since UseCameras takes an empty set as the order to let go of all
  // cameras.
  if (chosen.empty()) return false;
  UseCameras(chosen);
  return true;
}

bool RefreshCameraListIfChanged(CameraChoices& list) {
  Vistrel::CameraManager::X().ScanForCameras();
  if (ListReadyCameras().size() == list.size()) return false;
  // Read before the list is cleared, as only its first item tells the kind.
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
  // Sorts by the number in the choice, which can differ from the one that the camera still has.
  std::ranges::stable_sort(list, {}, &CameraChoice::number);
}

void ClearCameraList(CameraChoices& list, int index) {
  if (index < 0) {
    list.clear();
  } else if (index < static_cast<int>(list.size())) {
    // An index past the end is ignored.
    list.erase(list.begin() + index);
  }
}
