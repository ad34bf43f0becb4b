/*
 * Keeps two lists of cameras under camera_lock_: the known ones, and the active ones, whose order
 * gives the slots of the frames. Queries copy shared pointers out under the lock, so that callers
 * work with the cameras after it is free. Adding or removing single cameras needs Recording's
 * IsKept(), and changes the frame listener along with the lists. RebuildActiveCameras instead
 * takes the active list from the camera table of the current 2D stream, then decides whether the
 * reconstruction stops, starts or only reloads. Devices that are no active cameras are held
 * separately in library_cameras_, which is used without that lock.
 */
#include <algorithm>
#include <utility>
#include <vector>

#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_list.h"
#include "camera-library/devices/camera_manager.h"
#include "workstation/base/log.h"
#include "workstation/calibration-modules/wand/wand_module.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/scene/calibration_set.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/reconstruction/reconstruction_settings.h"

namespace {

using Camera = std::shared_ptr<CCameraBase>;

// Null for a plain camera and for an empty pointer, so callers can pass on what a search gave
// them. The result owns nothing.
CLumoraCam* AsBound(const Camera& camera) { return dynamic_cast<CLumoraCam*>(camera.get()); }

// Goes backwards because RemoveAt moves the later entries down. With the ids 4, 2, 2 and id 2, it
// removes index 2, then 1; going forwards would skip the second one.
void Remove(CCameraArray& cameras, int32_t id) {
  for (int i = cameras.GetCount() - 1; i >= 0; --i) {
    if (cameras.GetAt(i)->GetId() == id) cameras.RemoveAt(i);
  }
}

// Null when no such camera is connected.
Camera ConnectCamera(int32_t serial) {
  const Vistrel::CameraList devices;
  for (int i = 0; i < devices.Count(); ++i) {
    if (devices[i].Serial() != serial) continue;
    auto camera = std::make_shared<CLumoraCam>();
    // A device that is there but can't be bound ends the search with null, too.
    if (!camera->Bind(devices[i].UID())) return nullptr;
    camera->ShowNumber(false);
    camera->Initialize();
    return camera;
  }
  return nullptr;
}

// The reconstruction works with copies of the cameras, in the order of the active ones.
void UpdateReconstruction() {
  // To be called after a change of the active list, once camera_lock_ is free again.
  if (CReconstruct3D::IsRunning()) CReconstruct3D::ReloadCameras();
}

// With the present cameras and from the current frame on, which came before.
void StartReconstruction() {
  if (!CReconstruct3D::IsRunning()) CReconstruct3D::Start();
  UpdateReconstruction();
}

}  // namespace

// --- Asking ---

std::vector<Camera> CMoCapDoc::GetCameras(bool active) {
  std::lock_guard guard(camera_lock_);
  return (active ? active_cameras_ : known_cameras_).GetAll();
}

// For a given kind, n counts the cameras of that kind only. With a plain camera before a bound
// one, kLumoraCam and n = 0 pass over the first without lowering n and return the second; n = 1
// runs out and gives null.
Camera CMoCapDoc::GetCamera(int n, SceneItemType kind, bool active) {
  std::lock_guard guard(camera_lock_);
  const CCameraArray& cameras = active ? active_cameras_ : known_cameras_;
  if (kind == kAnyCamera) return cameras.GetAt(n);
  for (const Camera& camera : cameras.GetAll()) {
    if (camera->GetTypeCode() == kind && n-- == 0) return camera;
  }
  return nullptr;
}

std::vector<Camera> CMoCapDoc::GetShownCameras() {
  std::vector<Camera> cameras = GetCameras(true);
  for (Camera& camera : cameras) {
    // in_take belongs to the very camera that this assignment may let go, so it is copied first.
    // Cameras without one stay as they are, which keeps count and order the same as in the active
    // list.
    if (camera->in_take != nullptr) camera = Camera(camera->in_take);
  }
  return cameras;
}

// The type code has to match exactly: a bound camera isn't counted as kCameraBase.
int CMoCapDoc::GetCameraCount(SceneItemType kind, bool active) {
  std::lock_guard guard(camera_lock_);
  const CCameraArray& cameras = active ? active_cameras_ : known_cameras_;
  return static_cast<int>(std::ranges::count_if(cameras.GetAll(), [&](const Camera& camera) {
    return kind == kAnyCamera || camera->GetTypeCode() == kind;
  }));
}

Camera CMoCapDoc::FindCamera(int32_t id, bool active) {
  std::lock_guard guard(camera_lock_);
  return (active ? active_cameras_ : known_cameras_).Find(id);
}

int CMoCapDoc::GetMaxCameraFrameRate() {
  // The least that is ever returned: no cameras, or a single one with 60, still give 100. Virtual
  // cameras don't count.
  int rate = 100;
  for (const Camera& camera : GetCameras(true)) {
    if (!camera->IsVirtual()) rate = std::max(rate, camera->GetFrameRate());
  }
  return rate;
}

// --- Adding and removing ---

void CMoCapDoc::AddCamera(Camera camera) {
  if (camera == nullptr || !Recording::Get().IsKept()) return;
  const int32_t id = camera->GetId();
  const Camera older = FindCamera(id, false);
  // A plain camera never displaces a known one with its id. The known one takes its place here and
  // is at most made active again.
  if (older != nullptr && AsBound(camera) == nullptr) camera = older;
  if (camera != older) {
    // The older object gives up its device before the newer one goes to the listener and is
    // started.
    if (CLumoraCam* const replaced = AsBound(older)) replaced->Release();
  }
  {
    std::lock_guard guard(camera_lock_);
    if (camera != older) {
      Remove(known_cameras_, id);
      // A replaced camera loses its slot: the newer one is added at the end of the active list.
      Remove(active_cameras_, id);
      known_cameras_.Add(camera);
    }
    if (active_cameras_.Find(id) == nullptr) active_cameras_.Add(camera);
  }
  // Only ever raised here; removing the camera later doesn't lower it.
  highest_frame_rate_ = std::max(highest_frame_rate_, camera->GetFrameRate());
  if (CLumoraCam* const bound = AsBound(camera)) {
    CCameraFrameListener::Get().AddCamera(*bound);
    if (CamerasRunning) bound->Start();  // else the others' frames would wait for its
  }
  ShowCameraStatus();
}

// The serial number serves as the id. A camera that RemoveCamera kept as known comes back without
// a new connection.
void CMoCapDoc::ActivateCamera(int32_t serial) {
  if (!Recording::Get().IsKept() || FindCamera(serial, true) != nullptr) return;
  Camera camera = FindCamera(serial, false);
  if (camera == nullptr) camera = ConnectCamera(serial);
  if (camera == nullptr) return;
  AddCamera(camera);
  // AddCamera doesn't do this itself, so without it the reconstruction would keep its copies of
  // the former list.
  UpdateReconstruction();
}

// With keep_known, the camera is only stopped and can be activated again; otherwise its device is
// released and both lists forget it. The listener lets go of it first, while the known list still
// has it.
void CMoCapDoc::RemoveCamera(int32_t id, bool keep_known) {
  if (!Recording::Get().IsKept()) return;
  if (CLumoraCam* const bound = AsBound(FindCamera(id, false))) {
    CCameraFrameListener::Get().RemoveCamera(*bound);
    keep_known ? bound->Stop() : bound->Release();
  }
  {
    std::lock_guard guard(camera_lock_);
    Remove(active_cameras_, id);
    if (!keep_known) Remove(known_cameras_, id);
  }
  UpdateReconstruction();
}

// A negative index empties the active list, and the cameras stay known. An index without a camera
// changes nothing.
void CMoCapDoc::RemoveActiveCameraAt(int index) {
  if (!Recording::Get().IsKept()) return;
  if (index >= 0) {
    const Camera camera = GetCamera(index, kAnyCamera, true);
    if (camera != nullptr) RemoveCamera(camera->GetId(), true);
    return;
  }
  {
    std::lock_guard guard(camera_lock_);
    active_cameras_.RemoveAll();
  }
  UpdateReconstruction();
}

void CMoCapDoc::RemoveAllCameras() {
  // This copy keeps the cameras alive once the lists are empty, so that they can be released
  // outside the lock.
  const std::vector<Camera> cameras = GetCameras(false);
  {
    std::lock_guard guard(camera_lock_);
    active_cameras_ = {};
    known_cameras_ = {};
  }
  // Others may still hold some of them.
  for (const Camera& camera : cameras) {
    if (CLumoraCam* const bound = AsBound(camera)) bound->Release();
  }
  RemoveAllLibraryCameras();
}

void CMoCapDoc::RebuildActiveCameras() {
  const bool is_take = takes_2d_.IsPlaying();
  const std::vector<C2DCamera> table = takes_2d_.GetCurrentStream().GetCameras();
  // Copies made for the former take go from all known cameras, also from those that the new table
  // doesn't name.
  for (const Camera& camera : GetCameras(false)) camera->in_take.reset();
  {
    std::lock_guard guard(camera_lock_);
    active_cameras_.RemoveAll();
    for (const C2DCamera& entry : table) active_cameras_.Add(KnowCamera(entry, is_take));
  }
  if (is_take) ShowTakeCalibration();
  SetCalibrationLoaded(IsAnyCalibrated(GetShownCameras()));
  if (!IsCalibrated() || takes_2d_.GetCurrentFrame() == nullptr) {
    // Nothing would replace the markers of what was shown before.
    CReconstruct3D::Stop();
    frames_3d_.RemoveAllFrames();
    frames_3d_.BumpReaders();
  }
  // With a calibration but no current frame, the reconstruction was stopped above and starts again
  // on emptied frames. With both, a running one goes on and only reloads its cameras.
  if (IsCalibrated()) StartReconstruction();
}

// The camera with the serial number, shown as the table has it. Under the lock.
Camera CMoCapDoc::KnowCamera(const C2DCamera& entry, bool is_of_take) {
  const auto id = static_cast<int32_t>(entry.serial);
  Camera camera = known_cameras_.Find(id);
  if (camera == nullptr) {
    // A table may name a camera that isn't known here. A plain one stands in for it, so that its
    // slot isn't lost.
    camera = std::make_shared<CCameraBase>(id);
    camera->Reset();
    known_cameras_.Add(camera);
  }
  camera->number = static_cast<int32_t>(entry.number);
  const auto set_size = [&entry](CCameraBase& of) {
    of.image_width = entry.width;
    of.image_height = entry.height;
  };
  // The size of a calibrated or bound camera isn't overwritten by a take. If it has 832 x 832 and
  // the take 640 x 480, only its in_take copy gets 640 x 480.
  const bool is_only_of_takes = !camera->calibrated && AsBound(camera) == nullptr;
  if (!is_of_take || is_only_of_takes) set_size(*camera);
  // Copied last, so that the copy has the new number as well as the calibration of the camera.
  if (is_of_take) set_size(*(camera->in_take = std::make_shared<CCameraBase>(*camera)));
  return camera;
}

// --- Devices that are no active cameras ---

void CMoCapDoc::AddLibraryCamera(Vistrel::Camera* camera) {
  // The list holds one reference to each device, so the one that came with a repeated device is
  // given back.
  if (std::ranges::find(library_cameras_, camera) != library_cameras_.end()) {
    camera->Release();
    return;
  }
  camera->SendEmptyFrames(true);
  library_cameras_.push_back(camera);
  if (camera->IsHub()) return;  // It sends no frames, for which every group would wait.
  CCameraFrameListener::Get().GetSynchroniser().AddCamera(camera, -1);
}

void CMoCapDoc::RemoveAllLibraryCameras() {
  // The member is emptied before the first device is touched. Each device leaves the synchroniser
  // before its reference is given up.
  for (Vistrel::Camera* const camera : std::exchange(library_cameras_, {})) {
    camera->Stop();
    CCameraFrameListener::Get().GetSynchroniser().RemoveCamera(camera);
    camera->Release();
  }
}

void CMoCapDoc::TakeBackLibraryCameras() {
  if (GetCameraCount(SceneItemType::kLumoraCam, true) == 0) return;
  const Vistrel::HardwareDeviceList present;
  for (int i = 0; i < present.Count(); ++i) {
    const auto held =
        std::ranges::find(library_cameras_, present[i].Serial(), &Vistrel::Camera::Serial);
    const bool is_held = held != library_cameras_.end();
    if (is_held && !(*held)->IsDisconnected()) continue;
    Vistrel::Camera* const device = Vistrel::CameraManager::X().GetDevice(present[i].UID());
    if (device == nullptr) continue;  // It isn't ready yet.
    if (is_held) {
      // The lost object goes only now that its replacement is there; while the device isn't ready,
      // it stays in the list and the next call tries again. The pointer is saved because erase
      // makes the iterator invalid.
      Vistrel::Camera* const lost = *held;
      library_cameras_.erase(held);
      CCameraFrameListener::Get().GetSynchroniser().RemoveCamera(lost);
      lost->Release();
    }
    AddLibraryCamera(device);
    // The new object missed what the others were told earlier, so it is brought to the present
    // state.
    if (Recording::Get().IsRunning()) device->Internal_ApplicationRecordingState(true);
    if (CamerasRunning) device->Start();
  }
}

void CMoCapDoc::StartAllCameras(bool start) {
  for (Vistrel::Camera* const camera : library_cameras_) start ? camera->Start() : camera->Stop();
}

// --- Calibration ---

bool CMoCapDoc::IsCalibrated() {
  std::lock_guard guard(camera_lock_);
  return active_cameras_.IsCalibrated();
}

void CMoCapDoc::SetCalibrationLoaded(bool loaded) {
  {
    std::lock_guard guard(camera_lock_);
    active_cameras_.SetCalibrated(loaded);
  }
  const bool present = GetCameraCount(SceneItemType::kLumoraCam, true) > 0;
  // The status also needs an active bound camera: for a calibrated take without one, the pane
  // shows kNotCalibrated although IsCalibrated() may be true.
  int state = loaded && present ? kCalibrated : kNotCalibrated;
  // A camera that a file doesn't know, or that came later, adds nothing to any marker.
  const std::vector<Camera> cameras = GetShownCameras();
  const auto calibrated = std::ranges::count_if(cameras, &CCameraBase::calibrated);
  // Takes at least one camera with and one without: 3 of 4 are partly calibrated, 4 of 4 are not.
  if (state == kCalibrated && calibrated > 0 && calibrated < std::ssize(cameras)) {
    state = kPartlyCalibrated;
  }
  ShowStatus(StatusPane::kCalibration, state);
}

// The result is empty both without a wand module and without samples, so callers can't tell these
// cases apart.
std::vector<std::array<float, 6>> DocGetRecentWandSamples(int32_t serial, int max_count) {
  std::vector<std::array<float, 6>> wands;
  if (const cModuleCorvCalibration* const module = DocGetWandModule()) {
    for (const WandObservation& sample : module->GetRecentSamples(serial, max_count)) {
      wands.push_back(sample.points);
    }
  }
  return wands;
}
