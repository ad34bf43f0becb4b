/*
 * Passes the user's choices on to video sources and their devices. What is set while a source is
 * closed is kept in the source: properties in waiting_settings, the microphone in audio_source.
 * Reading looks at the waiting values before it asks the device, and RestoreDeviceSettings hands
 * them over, so it has to run after the source is opened. The functions at the end choose or add
 * cameras through the document and tell of a failure in a message of their own.
 */
#include "workstation/reference-video/source_settings.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>

#include "workstation/base/text.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/reference-video/scene_av_sources.h"
#include "workstation/reference-video/scene_recorder.h"

namespace {

// A waiting value wins over the device's, so what was chosen while the source was closed is read
// back unchanged. Nothing is returned when the device doesn't answer.
std::optional<int32_t> GetDeviceProperty(CAVSource& source, DeviceProperty property) {
  const auto waiting = source.waiting_settings.find(property);
  if (waiting != source.waiting_settings.end()) return waiting->second;
  int32_t value = 0;
  int returned = 0;
  if (!source.GetDevice().GetKSProperty(static_cast<long>(property), &value, sizeof value,
                                        &returned)) {
    return {};
  }
  return value;
}

// Whoever calls this tells the user himself.
bool SelectQuietly(int index) {
  // The switch holds for the library's messages in general, not for this camera, so it goes back
  // on whether or not the camera opened.
  ShowLibraryMessages(false);
  const bool is_open = DocSelectSceneAVCamera(index);
  ShowLibraryMessages(true);
  return is_open;
}

}  // namespace

std::vector<std::shared_ptr<CAVSource>> ListVideoSources() {
  std::vector<std::shared_ptr<CAVSource>> sources;
  // Both loops end at the first index without a source. The place among its own kind is therefore
  // a source's index, and CAVPane counts on that.
  for (int i = 0; const auto camera = DocGetSceneAVCamera(i); ++i) sources.push_back(camera);
  for (int i = 0; const auto file = DocGetSceneAVFile(i); ++i) sources.push_back(file);
  return sources;
}

int ReadDeviceSettings(CAVSource& source) {
  for (const auto& [property, field] :
       {std::pair(DeviceProperty::kExposure, &source.exposure),
        {DeviceProperty::kLedIntensity, &source.led_intensity},
        {DeviceProperty::kVideoType, &source.video_type},
        {DeviceProperty::kFrameDecimation, &source.frame_decimation},
        {DeviceProperty::kSizeDecimation, &source.size_decimation}}) {
    *field = GetDeviceProperty(source, property).value_or(*field);
  }
  if (source.size_decimation == 0) source.size_decimation = 1;  // nobody has set it yet
  const int rate = GetDeviceProperty(source, DeviceProperty::kFrameRate).value_or(0);
  // 50 stays 50, while 30, or the 0 that stands for no answer, becomes 25.
  return rate == 50 || rate == 100 ? rate : 25;
}

void SetDeviceProperty(CAVSource& source, DeviceProperty property, int32_t value) {
  if (!source.IsOpen()) {
    source.waiting_settings[property] = value;
    return;
  }
  const auto id = static_cast<long>(property);
  if (property == DeviceProperty::kIRFilter) {
    // The filter is sent as a single byte, 0 or 1, so a value of 5 goes out as 1. The other
    // properties go out as four bytes.
    const uint8_t on = value != 0;
    source.GetDevice().SetKSProperty(id, &on, sizeof on);
  } else {
    source.GetDevice().SetKSProperty(id, &value, sizeof value);
  }
}

void SetAudioSource(CAVSource& source, const std::string& name) {
  if (!source.IsOpen()) {
    source.audio_source = name;
    return;
  }
  const bool was_playing = source.IsPlaying();
  AVDevice& device = source.GetDevice();
  // A device takes only one microphone, so the former one has to go first.
  if (!source.audio_source.empty()) device.SetAudioSource("");
  // The name is kept only when the device took it; otherwise RestoreDeviceSettings would later
  // wait for a microphone that was never in use.
  source.audio_source = !name.empty() && device.SetAudioSource(name.c_str()) ? name : "";
  if (was_playing) source.Play();
}

void RestoreDeviceSettings(CAVSource& source) {
  // The map is taken out of the source before the loop, because SetDeviceProperty writes into
  // waiting_settings again if the source isn't open, and that mustn't change the map being walked.
  for (const auto& [property, value] : std::exchange(source.waiting_settings, {})) {
    SetDeviceProperty(source, property, value);
  }
  if (!source.audio_source.empty()) {
    source.GetDevice().AwaitAudioSource(source.audio_source.c_str());
  }
}

std::vector<std::string> ListAudioSources() {
  std::array<std::array<char, kAVNameSize>, kAVMaxNames> names{};
  std::array<char*, kAVMaxNames> buffers;
  std::ranges::transform(names, buffers.begin(), [](auto& name) { return name.data(); });
  const int count = AVHelper::EnumerateAudioCaptureDevices(buffers.data());
  return {buffers.begin(), buffers.begin() + count};
}

void MoveSource(CAVSource& source, const CVector3& position) {
  CurrentDocument().SetModifiedFlag(true);
  CMatrix4 transform = source.GetTransform();
  transform.SetTranslation(position);
  source.SetTransform(transform);
  CCameraBase& camera = source.GetCalibrationCamera();
  // The calibration camera has its own copy of the place. Pose, position and view, the inverse of
  // the pose, have to change together or they contradict each other.
  camera.pose = transform;
  camera.position = position;
  camera.view = transform.Inverse();
}

std::vector<std::string> ListNewVideoDevices() {
  std::vector<std::string> names;
  AVHelper::GetCaptureDevices(&names);
  std::erase_if(names, [](const std::string& name) {
    return name == "Lumora Camera" || DocFindSceneAVCameraByName(name) != nullptr;
  });
  return names;
}

void SelectVideoDevice(int index) {
  if (!SelectQuietly(index)) {
    GetHost().ShowMessage("An error ocurred while attempting to add device.");
  }
}

void UseVideoDeviceAgain(int index) {
  const auto camera = DocGetSceneAVCamera(index);
  if (camera == nullptr || SelectQuietly(index)) return;
  // Without windows nothing is opened, and then nothing is wrong.
  if (CAVCamera::IsAvailable(camera->GetName())) return;
  // It stays the one in use, and films again when it is back.
  CurrentDocument().GetSceneAVSources()->selected_camera = index;
  GetHost().ShowMessage(
      Format("The video camera \"%s\" can't be opened, so takes are recorded without its video.",
             camera->GetName().c_str()));
}

void AddVideoDevices(const std::vector<std::string>& names) {
  for (const std::string& name : names) {
    const int index = DocAddSceneAVCamera(name, 0);
    // Without a camera at the index nothing was added, so the document doesn't count as modified.
    if (DocGetSceneAVCamera(index) == nullptr) continue;
    CurrentDocument().SetModifiedFlag(true);
    SelectVideoDevice(index);
  }
}
