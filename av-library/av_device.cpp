/*
 * Passes plain C arguments on to one DVRecorder and turns its answers into bools, counts and text
 * in the caller's buffers. Incoming text becomes a std::string through TextOrEmpty, and text that
 * goes into a caller's buffer is cut by CopyText or CopyNames. The engine holds the state of the
 * device and is created with it, so these methods add no locking and no state of their own.
 * AVHelper needs no device: it hands the names from the catalogue on in the same way.
 */
#include "av-library/av_device.h"

#include <algorithm>
#include <cstring>

#include "av-library/api/ks_property_set.h"
#include "av-library/common/texts.h"
#include "av-library/engine/dv_recorder.h"
#include "av-library/lookup/catalog.h"

using mediaweave::DVRecorder;
using mediaweave::Failed;

namespace {

// A std::string can't be built from a null pointer, so null is taken as the empty text, with
// whatever meaning that has for the engine.
std::string TextOrEmpty(const char* text) { return text ? text : ""; }

// CutText gets size - 1, which is 259 for the default buffer of 260 bytes, so that strcpy has a
// byte left for the terminator. A null buffer is left alone and gives false.
bool CopyText(const std::string& text, char* buffer, size_t size = kAVTextSize) {
  if (buffer) std::strcpy(buffer, mediaweave::CutText(text, size - 1).c_str());
  return buffer != nullptr;
}

// The caller provides the buffers, so the count is capped: of 120 names the first 100 are copied
// and 100 is returned. A null array gives 0. A null entry in it is skipped by CopyText but still
// counts.
int CopyNames(const std::vector<std::string>& names, char** buffers) {
  const int count = buffers ? std::min<int>(names.size(), kAVMaxNames) : 0;
  for (int i = 0; i < count; ++i) CopyText(names[i], buffers[i], kAVNameSize);
  return count;
}

}  // namespace

AVDevice::AVDevice() : engine_(std::make_shared<DVRecorder>()) {}

bool AVDevice::Initialize(AVWindow* window) { return !Failed(engine_->Initialize(window)); }
bool AVDevice::Uninitialize() { return !Failed(engine_->Teardown()); }
void AVDevice::EnableClock(bool enable) { engine_->UseGraphClock(enable); }

bool AVDevice::SetSource(const char* source) {
  const std::string text = TextOrEmpty(source);
  if (Failed(engine_->SetSource(text))) return false;
  // Logged after the engine has accepted the source, and not for an empty text, since that sets
  // nothing.
  if (!text.empty()) engine_->GetLog().PostLogText("[AV Device] Source Set: " + text);
  return true;
}

// The text still belongs to its string. The caller must not free it, and should copy it to keep it
// beyond later calls.
const char* AVDevice::GetSource() { return engine_->GetSource().c_str(); }

bool AVDevice::SetAudioSource(const char* name) {
  return !Failed(engine_->SetAudioSource(TextOrEmpty(name), false));
}

// Differs from SetAudioSource in the flag alone: true accepts a microphone that isn't there yet,
// where false makes its absence a failure.
bool AVDevice::AwaitAudioSource(const char* name) {
  return !Failed(engine_->SetAudioSource(TextOrEmpty(name), true));
}

bool AVDevice::SetFormat(int index) { return !Failed(engine_->SetFormat(index)); }
const char* AVDevice::GetFormat() { return engine_->GetFormat().c_str(); }

int AVDevice::EnumerateSourceFormats(char** formats) {
  return CopyNames(engine_->EnumerateSourceFormats(), formats);
}

int AVDevice::GetFormatMajor(char* name) {
  CopyText(engine_->GetFormatNames().major, name);
  return 0;
}

int AVDevice::GetFormatMinor(char* name) {
  CopyText(engine_->GetFormatNames().subtype, name);
  return 0;
}

// With the origin at 0, right and bottom equal the size: a source of 1280 by 720 gives {0, 0,
// 1280, 720}.
void AVDevice::GetSourceRect(AVRect& rect) {
  rect = {0, 0, engine_->GetSourceSize().width, engine_->GetSourceSize().height};
}

bool AVDevice::GetFileInfo(AVFileInfo* info) {
  if (info) *info = {engine_->GetFileTiming().FrameRate(), engine_->GetFileTiming().frame_count};
  return info != nullptr;
}

void AVDevice::ResizeWindow() { engine_->FitVideoWindow(); }
void AVDevice::SetScaleRect(AVRect rect) { engine_->SetScaleRect(rect); }
void AVDevice::GetDisplayRect(AVRect& rect) { rect = engine_->GetDisplayRect(); }
void AVDevice::Redraw() { engine_->Redraw(); }

void AVDevice::DrawPoster() {
  engine_->Redraw();
  engine_->StepFrames(1);
}

bool AVDevice::ShowFilterProperties(const char* filter) {
  return !Failed(engine_->ShowFilterProperties(TextOrEmpty(filter)));
}

void AVDevice::SetFrameCallback(AVFrameCallback callback, void* user) {
  engine_->SetFrameCallback(callback, user);
}

bool AVDevice::EnableSampleGrabber(bool enable) {
  return !Failed(enable ? engine_->AddSampleGrabber() : engine_->RemoveSampleGrabber());
}

void AVDevice::SetAudioFrameCallback(AVAudioFrameCallback callback, void* user) {
  engine_->SetAudioFrameCallback(callback, user);
}

// Adding the grabber can fail, while removing it yields nothing to check, so disabling reports
// success.
bool AVDevice::EnableAudioSampleGrabber(bool enable) {
  if (enable) return !Failed(engine_->AddAudioSampleGrabber());
  engine_->RemoveAudioSampleGrabber();
  return true;
}

void AVDevice::SetMessageCallback(AVMessageCallback callback, void* user) {
  engine_->GetLog().SetCallback(callback, user);
}

bool AVDevice::Play(long frame, long start, long stop) {
  return !Failed(engine_->VideoPlay(frame, start, stop));
}

bool AVDevice::Pause() { return !Failed(engine_->Pause()); }
bool AVDevice::Stop() { return !Failed(engine_->Stop()); }
bool AVDevice::FinishRecording() { return !Failed(engine_->EndRecording()); }
bool AVDevice::Rewind() { return !Failed(engine_->Rewind()); }
bool AVDevice::Record() { return !Failed(engine_->Record()); }
bool AVDevice::CanContinueRecording() const { return engine_->CanContinueRecording(); }
void AVDevice::SetRecordingTime(double seconds) { engine_->SetRecordingTime(seconds); }
// Recording is a state of its own, so this is false while a camera records, although its pictures
// go on.
bool AVDevice::IsPlaying() { return engine_->GetPlayState() == DVRecorder::PlayState::kPlaying; }
bool AVDevice::HasFailed() const { return engine_->HasFailed(); }
long AVDevice::GetFrameCount() { return engine_->GetFileTiming().frame_count; }
bool AVDevice::SetCurrentFrame(long frame) { return !Failed(engine_->SeekFrame(frame)); }
long AVDevice::GetCurrentFrame() { return engine_->GetCurrentFrame(); }

// True says that the name was passed on, not that such a compressor exists or works. That shows
// when a recording starts.
bool AVDevice::SetCompressor(const char* name) {
  engine_->SetCompressor(TextOrEmpty(name));
  return true;
}

bool AVDevice::GetCompressor(char* name) { return CopyText(engine_->GetCompressor(), name); }

bool AVDevice::SetOutputFilename(const char* name) {
  return !Failed(engine_->SetOutputFilename(TextOrEmpty(name)));
}

// CopyText has to come first: it gives false for a null buffer, which keeps *name from being read.
// An empty output name is copied too, but the result is false.
bool AVDevice::GetOutputFilename(char* name) {
  return CopyText(engine_->GetOutputFilename(), name) && *name != '\0';
}

int AVDevice::AddFilter(const char* filter, const char* instance, int mode) {
  return engine_->AddFilter(TextOrEmpty(filter), TextOrEmpty(instance), mode);
}

// The compressor, output name and source stay set on the device afterwards. A refused output name
// ends the call before the source is opened. A null or empty source counts as success in
// SetSource, so the current source is converted.
long AVDevice::Convert(const char* source, const char* output, const char* compressor, long first,
                       long last, AVProgressCallback progress, void* user) {
  SetCompressor(compressor);
  if (!SetOutputFilename(output) || !SetSource(source)) return -1;
  return engine_->Convert(first, last, progress, user);
}

// The sign is checked before the cast, as -1 would become a huge size_t. Null data is accepted
// with size 0, as an empty block.
bool AVDevice::File_AddCustomHeaderData(const char* name, const void* data, int size) {
  return size >= 0 && (data || size == 0) &&
         engine_->AddCustomHeaderData(TextOrEmpty(name),
                                      {static_cast<const uint8_t*>(data), size_t(size)});
}

bool AVDevice::File_GetCustomHeaderData(const char* name, void** data, int* size) {
  const auto block = engine_->GetCustomHeaderData(TextOrEmpty(name));
  // The size goes out as an int, so a larger block is refused. All checks come before the
  // allocation, so a false result leaves the caller's variables alone and nothing to release.
  if (!block || !data || !size || block->size() > INT32_MAX) return false;
  auto* copy = new uint8_t[block->size()];
  std::ranges::copy(*block, copy);
  *data = copy;
  *size = int(block->size());
  return true;
}

// The cast back to uint8_t* must match the new[] in File_GetCustomHeaderData, because a void
// pointer can't be deleted. Null is allowed.
void AVDevice::File_ReleaseCustomHeaderData(void* data) { delete[] static_cast<uint8_t*>(data); }
void AVDevice::File_ClearCustomHeaderData() { engine_->ClearCustomHeaderData(); }

// The signal's parameter is an int, hence the narrowing. Should there be no capture device,
// HasKsPropertySet answers false for null and the call fails quietly.
bool AVDevice::SetKSProperty(long id, const void* data, int size) {
  return mediaweave::SetKsProperty(engine_->GetCaptureDevice(), int(id), data, size);
}

bool AVDevice::GetKSProperty(long id, void* data, int size, int* returned) {
  return mediaweave::GetKsProperty(engine_->GetCaptureDevice(), int(id), data, size, returned);
}

// FindFilter's result is a temporary that lives to the end of the whole expression, so it holds
// the element while the signal runs. Keeping just the raw pointer for a later statement would lose
// that hold.
bool AVDevice::SetKSProperty(const char* filter, long id, const void* data, int size) {
  return mediaweave::SetKsProperty(engine_->FindFilter(TextOrEmpty(filter)).get(), int(id), data,
                                   size);
}

bool AVDevice::GetKSProperty(const char* filter, long id, void* data, int size, int* returned) {
  return mediaweave::GetKsProperty(engine_->FindFilter(TextOrEmpty(filter)).get(), int(id), data,
                                   size, returned);
}

int AVHelper::EnumerateCaptureDevices(char** names) {
  return CopyNames(mediaweave::EnumerateVideoInputDevices(), names);
}

int AVHelper::EnumerateAudioCaptureDevices(char** names) {
  return CopyNames(mediaweave::EnumerateAudioInputDevices(), names);
}

int AVHelper::EnumerateCompressors(char** names) {
  return CopyNames(mediaweave::EnumerateVideoCompressors(), names);
}

// A vector grows as needed, so unlike with the buffers neither the count of 100 nor the length of
// a name is limited here.
int AVHelper::GetCaptureDevices(std::vector<std::string>* names) {
  if (!names) return 0;
  *names = mediaweave::EnumerateVideoInputDevices();
  return int(names->size());
}

void AVHelper::SetMessageBox(AVMessageBox box) { mediaweave::SetMessageBox(std::move(box)); }
