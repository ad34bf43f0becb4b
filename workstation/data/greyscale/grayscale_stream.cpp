/*
 * Keeps the images of several cameras by slot, from capturing them to showing, recording and
 * replaying them. A frame group passes through TakeDueSlots, which picks the cameras whose turn it
 * is, then is copied without the lock, and AddSet puts the finished set into the stream. To show
 * an image, its pointer and decoder are fetched under the lock and decoded after it is released.
 * Whole takes go in and out through SetTake and GetTake, on which Serialize builds. Methods that
 * hold lock_ call others that take it again, so it has to be recursive.
 */
#include "workstation/data/greyscale/grayscale_stream.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "camera-library/core/modules/frame_group.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/takes/held_frame.h"

namespace {

// Without compression a camera's images are kept less often and are smaller.
constexpr int kRawFrameInterval = 4;
// Applies to width and height alike, so such an image has a quarter of the pixels.
constexpr int kRawImageDivisor = 2;

bool Contains(const std::vector<int>& slots, int slot) {
  return std::ranges::find(slots, slot) != slots.end();
}

void AddOnce(std::vector<int>& slots, int slot) {
  if (!Contains(slots, slot)) slots.push_back(slot);
}

// Goes by the user value, since a frame's position in the group needn't be its slot. Null when no
// frame has this one.
HeldFrame FindFrame(const Vistrel::FrameGroup& group, int slot) {
  for (int i = 0; i < group.Count(); ++i) {
    if (group.GetFrameUserData(i) == slot) return HeldFrame(group.GetFrame(i));
  }
  return nullptr;
}

}  // namespace

// ---- Cameras ----

void CGrayscaleFrameStream::SetCamera(int slot, const CCameraBase& camera, bool on) {
  // The same limit as in CGrayscaleFrameSet::Load, which refuses a file with a slot beyond it.
  if (slot < 0 || slot >= CGrayscaleFrameSet::kMaxSlots) return;
  std::lock_guard guard(lock_);
  // Done for switching on and off alike: the frame counter starts again, and a group slot set by
  // FollowGroups is forgotten.
  State(slot) = {};
  if (slot >= static_cast<int>(cameras_.slots.size())) cameras_.slots.resize(slot + 1);
  GrayscaleCamera& entry = cameras_.slots[slot];
  if (!on) {
    std::erase(cameras_.shown, slot);
    std::erase(cameras_.recorded, slot);
    // The decoder outlives the reset of the entry; the id, sizes and calibration don't.
    auto decoder = std::move(entry.decoder);
    entry = {};
    entry.decoder = std::move(decoder);
    return;
  }
  // A camera that is added again keeps its place in both lists.
  AddOnce(cameras_.shown, slot);
  AddOnce(cameras_.recorded, slot);
  const auto* const source = dynamic_cast<const ImageSource*>(&camera);
  const bool compressed = source != nullptr && source->SupportsMJPEG();
  entry.id = static_cast<uint32_t>(camera.GetId());
  entry.image_width = camera.image_width;
  entry.image_height = camera.image_height;
  entry.image_divisor = compressed ? 1 : kRawImageDivisor;
  entry.frame_interval = compressed ? 1 : kRawFrameInterval;
  entry.calibration = camera.calib_result;
  if (source != nullptr) {
    entry.decoder = std::make_shared<const DecoderCamera>(slot, source->GetDecoderModel());
  }
}

// Works in two passes: first all known cameras move to absent_cameras_, then those whose serial is
// listed come back at their new slots. With serials 5 and 7, a camera 7 that was in slot 0 returns
// in slot 1. One that isn't listed waits there, with its settings and list memberships, for a
// later call.
void CGrayscaleFrameStream::FollowCameras(const std::vector<uint32_t>& serials) {
  std::lock_guard guard(lock_);
  for (int slot = 0; slot < static_cast<int>(cameras_.slots.size()); ++slot) {
    // Id 0 marks an empty slot. As none gets among the absent cameras, a serial of 0 finds nothing
    // below.
    if (cameras_.slots[slot].id == 0) continue;
    absent_cameras_.push_back({std::move(cameras_.slots[slot]), Contains(cameras_.shown, slot),
                               Contains(cameras_.recorded, slot)});
  }
  cameras_ = {};
  states_.clear();
  for (int slot = 0; slot < static_cast<int>(serials.size()); ++slot) {
    const auto found = std::ranges::find(absent_cameras_, serials[slot],
                                         [](const AbsentCamera& each) { return each.camera.id; });
    if (found == absent_cameras_.end()) continue;
    // The slot only rises in this loop, so this never cuts off an entry. Slots passed over are
    // filled with empty ones.
    cameras_.slots.resize(slot + 1);
    cameras_.slots[slot] = std::move(found->camera);
    if (found->is_shown) cameras_.shown.push_back(slot);
    if (found->is_recorded) cameras_.recorded.push_back(slot);
    // Has to come last, as it invalidates `found`. It also means that a serial listed twice gets
    // its camera at the first place only.
    absent_cameras_.erase(found);
  }
  RemoveAll();  // the images are in the former slots
}

// Leaves cameras and images in their slots and notes just where the frames are now. If the camera
// of slot 2 comes first in the serials, its group_slot becomes 0: its frames are looked up under 0
// and their images still stored under 2.
void CGrayscaleFrameStream::FollowGroups(const std::vector<uint32_t>& serials) {
  std::lock_guard guard(lock_);
  for (int slot = 0; slot < static_cast<int>(cameras_.slots.size()); ++slot) {
    const auto found = std::ranges::find(serials, cameras_.slots[slot].id);
    State(slot).group_slot =
        found != serials.end() ? static_cast<int>(found - serials.begin()) : -1;
  }
}

int CGrayscaleFrameStream::FindSlot(uint32_t camera_id) const {
  const auto found = std::ranges::find(cameras_.slots, camera_id, &GrayscaleCamera::id);
  // Empty slots have id 0 too, so without this test a search for 0 would find one of them.
  if (camera_id == 0 || found == cameras_.slots.end()) return -1;
  return static_cast<int>(found - cameras_.slots.begin());
}

void CGrayscaleFrameStream::ToggleRecordedCamera(uint32_t camera_id) {
  std::lock_guard guard(lock_);
  const int slot = FindSlot(camera_id);
  // A successful erase means that the camera was being recorded, and then the toggle is done.
  if (slot < 0 || std::erase(cameras_.recorded, slot) > 0) return;
  cameras_.recorded.push_back(slot);
}

bool CGrayscaleFrameStream::IsInCameraList(uint32_t camera_id) const {
  std::lock_guard guard(lock_);
  // An unknown camera gives slot -1, which SetCamera and FollowCameras never put into a list.
  return Contains(cameras_.shown, FindSlot(camera_id));
}

bool CGrayscaleFrameStream::IsInRecordedList(uint32_t camera_id) const {
  std::lock_guard guard(lock_);
  return Contains(cameras_.recorded, FindSlot(camera_id));
}

bool CGrayscaleFrameStream::HasRecordedCameras() const {
  std::lock_guard guard(lock_);
  return !cameras_.recorded.empty();
}

int CGrayscaleFrameStream::GetCameraListSize() const {
  std::lock_guard guard(lock_);
  return static_cast<int>(cameras_.shown.size());
}

int CGrayscaleFrameStream::GetListSlot(int position) const {
  std::lock_guard guard(lock_);
  // GetCameraListSize locks again. Holding the lock around both keeps the list from shrinking
  // between the check and the access.
  return position >= 0 && position < GetCameraListSize() ? cameras_.shown[position] : 0;
}

uint32_t CGrayscaleFrameStream::GetListCameraId(int position) const {
  std::lock_guard guard(lock_);
  if (position < 0 || position >= GetCameraListSize()) return 0;
  const GrayscaleCamera* const camera = cameras_.Find(cameras_.shown[position]);
  return camera != nullptr ? camera->id : 0;
}

int CGrayscaleFrameStream::GetImageDivisor(int slot) const {
  std::lock_guard guard(lock_);
  const GrayscaleCamera* const camera = cameras_.Find(slot);
  return camera != nullptr ? camera->image_divisor : 0;
}

void CGrayscaleFrameStream::SetImageDivisor(int slot, int value) {
  std::lock_guard guard(lock_);
  if (cameras_.Find(slot) != nullptr) cameras_.slots[slot].image_divisor = value;
}

int CGrayscaleFrameStream::GetFrameInterval(int slot) const {
  std::lock_guard guard(lock_);
  const GrayscaleCamera* const camera = cameras_.Find(slot);
  return camera != nullptr ? camera->frame_interval : 0;
}

void CGrayscaleFrameStream::SetFrameInterval(int slot, int value) {
  std::lock_guard guard(lock_);
  if (cameras_.Find(slot) != nullptr) cameras_.slots[slot].frame_interval = value;
}

int CGrayscaleFrameStream::GetLongestFrameInterval() const {
  std::lock_guard guard(lock_);
  return cameras_.GetLongestFrameInterval();
}

bool CGrayscaleFrameStream::GetImageSize(int slot, int& width, int& height) const {
  std::lock_guard guard(lock_);
  const GrayscaleCamera* const camera = cameras_.Find(slot);
  if (camera == nullptr || camera->image_width == 0) return false;
  // SetImageDivisor takes any value, so 0 and negative ones count as 1 here. A width of 1280 with
  // divisor 2 gives 640.
  const int divisor = std::max(camera->image_divisor, 1);
  width = camera->image_width / divisor;
  height = camera->image_height / divisor;
  return true;
}

void CGrayscaleFrameStream::CopyCameraConfig(const CGrayscaleFrameStream& other) {
  GrayscaleCameraTable cameras;
  std::vector<SlotState> states;
  {
    // The two locks are held one after the other, never together, so two streams that copy from
    // each other can't block one another.
    std::lock_guard guard(other.lock_);
    cameras = other.cameras_;
    states = other.states_;
  }
  for (SlotState& state : states) {
    state.frame_counter = 1;
    state.has_new_image = false;
    // Without a value, TakeDueSlots looks for the frames under the camera's own slot again.
    state.group_slot.reset();
  }
  std::lock_guard guard(lock_);
  cameras_ = std::move(cameras);
  states_ = std::move(states);
}

void CGrayscaleFrameStream::ClearCameraConfig() {
  std::lock_guard guard(lock_);
  cameras_ = {};
  states_.clear();
  absent_cameras_.clear();
}

// ---- Capturing ----

CGrayscaleFrameStream::SlotState& CGrayscaleFrameStream::State(int slot) {
  // Grows on demand, which can move the states: a reference from an earlier call may no longer be
  // used. The slot must not be negative.
  if (slot >= static_cast<int>(states_.size())) states_.resize(slot + 1);
  return states_[slot];
}

// Counts one group for each shown camera, so it may be called once per group only. With interval 4
// the counter goes 1, 2, 3, 4 and the fourth group is due, then each fourth after it; with
// interval 1 every group is. A turn is used up even if the group turns out to have no frame of
// that camera.
std::vector<std::pair<int, int>> CGrayscaleFrameStream::TakeDueSlots() {
  std::lock_guard guard(lock_);
  std::vector<std::pair<int, int>> due;
  for (const int slot : cameras_.shown) {
    const GrayscaleCamera* const camera = cameras_.Find(slot);
    SlotState& state = State(slot);
    if (camera != nullptr && state.frame_counter < camera->frame_interval) {
      ++state.frame_counter;
    } else {
      state.frame_counter = 1;
      due.emplace_back(slot, state.group_slot.value_or(slot));
    }
  }
  return due;
}

void CGrayscaleFrameStream::AddFrameGroup(const Vistrel::FrameGroup& group) {
  if (Record set = ReadFrameGroup(group)) AddSet(std::move(set));
}

// Copying the images takes its time, so it is done without the lock.
CGrayscaleFrameStream::Record CGrayscaleFrameStream::ReadFrameGroup(
    const Vistrel::FrameGroup& group) {
  // Left before TakeDueSlots, so that an empty group doesn't count towards the intervals.
  if (group.Count() == 0) return nullptr;
  Record set;
  for (const auto& [slot, group_slot] : TakeDueSlots()) {
    // A group slot of -1 belongs to a camera that has left the groups.
    const HeldFrame frame = group_slot >= 0 ? FindFrame(group, group_slot) : nullptr;
    if (frame == nullptr || !frame->IsGrayscale()) continue;
    // Made with the first image that is found, so null tells AddFrameGroup that there is nothing
    // to add.
    if (set == nullptr) {
      set = std::make_shared<CGrayscaleFrameSet>();
      set->SetTimeStamp(static_cast<float>(group.TimeStamp()));
    }
    auto image = std::make_shared<CGrayscaleFrame>();
    image->SetFromFrame(*frame);
    set->SetImage(slot, std::move(image));
  }
  return set;
}

void CGrayscaleFrameStream::AddSet(Record set) {
  std::lock_guard guard(lock_);
  // Comes first because the next line gives the set away. One lock spans both, so no other thread
  // sees new flags with the old images.
  NoteImages(*set);
  AddCaptured(std::move(set));
}

void CGrayscaleFrameStream::NoteImages(const CGrayscaleFrameSet& set) {
  // Flags go for all slots, but the last frame's id and time stay for a camera that this set has
  // no image of.
  for (SlotState& state : states_) state.has_new_image = false;
  for (const int slot : cameras_.shown) {
    const Image image = set.GetImage(slot);
    if (image == nullptr) continue;
    State(slot).has_new_image = true;
    State(slot).last_frame_id = image->GetFrameID();
    State(slot).last_time = image->GetTimeStamp();
  }
}

void CGrayscaleFrameStream::WriteRecord(const CGrayscaleFrameSet& record, CArchive& archive) {
  std::vector<int> recorded;
  {
    // Held just to copy the list, so that writing the images doesn't keep other threads waiting.
    std::lock_guard guard(lock_);
    recorded = cameras_.recorded;
  }
  record.Store(archive, recorded, GetStartTime());
}

// ---- Playing and showing ----

bool CGrayscaleFrameStream::SeekTime(float time) {
  std::lock_guard guard(lock_);
  if (!CFileStream::SeekTime(time)) return false;
  // Images reached by seeking count as new, just as captured ones do.
  if (const Record set = GetAt(-1)) NoteImages(*set);
  FollowTimecode();
  return true;
}

void CGrayscaleFrameStream::FollowTimecode() {
  const Record set = GetAt(-1);
  // With tracking off or no current set, the timecode keeps its last value.
  if (timecode_tracking_ && set != nullptr) timecode_ = set->GetTimecode();
}

void CGrayscaleFrameStream::SetTimecodeTracking(bool on) {
  std::lock_guard guard(lock_);
  timecode_tracking_ = on;
  FollowTimecode();
}

Vistrel::sTimeCode CGrayscaleFrameStream::GetTimecode() const {
  std::lock_guard guard(lock_);
  return timecode_;
}

bool CGrayscaleFrameStream::GetNewImageFlag(int slot) const {
  std::lock_guard guard(lock_);
  return slot >= 0 && slot < static_cast<int>(states_.size()) && states_[slot].has_new_image;
}

void CGrayscaleFrameStream::GetLastFrameInfo(int slot, int& frame_id, float& time) const {
  std::lock_guard guard(lock_);
  const bool known = slot >= 0 && slot < static_cast<int>(states_.size());
  frame_id = known ? states_[slot].last_frame_id : 0;
  time = known ? states_[slot].last_time : 0;
}

CGrayscaleFrameStream::Image CGrayscaleFrameStream::GetCameraImage(int slot, int set_index) {
  std::lock_guard guard(lock_);
  // GetNewImageFlag also checks the range of the slot, so the access behind it stays within
  // states_.
  if (GetNewImageFlag(slot)) states_[slot].has_new_image = false;
  const Record set = GetAt(set_index);
  return set != nullptr ? set->GetImage(slot) : nullptr;
}

CGrayscaleFrameStream::ImageToShow CGrayscaleFrameStream::TryGetImageToShow(int slot) {
  // Image and decoder are taken under one lock, so they belong together. Both are shared pointers
  // and stay valid for the caller when the stream moves on.
  const std::unique_lock guard(lock_, std::try_to_lock);
  if (!guard.owns_lock()) return {};
  const GrayscaleCamera* const camera = cameras_.Find(slot);
  if (camera == nullptr) return {GetCameraImage(slot)};
  return {GetCameraImage(slot), camera->decoder, camera->id};
}

// Decoding takes milliseconds, for which the capturing thread must not wait.

bool CGrayscaleFrameStream::DrawCameraImage(int slot, Vistrel::Bitmap& bitmap) {
  const ImageToShow shown = TryGetImageToShow(slot);
  return shown.image != nullptr && shown.image->Draw(shown.decoder.get(), bitmap);
}

bool CGrayscaleFrameStream::FillCameraTexture(int slot, const TexturePixels& texture, int columns,
                                              int rows) {
  const ImageToShow shown = TryGetImageToShow(slot);
  return shown.image != nullptr &&
         shown.image->FillTexture(shown.decoder.get(), texture, columns, rows);
}

// ---- Takes ----

void CGrayscaleFrameStream::ClearSets() {
  RemoveAll();
  SetRecording(nullptr);
  std::lock_guard guard(lock_);
  for (SlotState& state : states_) state.has_new_image = false;
}

GrayscaleTakeBody CGrayscaleFrameStream::GetTake() const {
  std::lock_guard guard(lock_);
  GrayscaleTakeBody take;
  take.cameras = cameras_;
  take.recording = GetRecording();
  // A recording stands for the images by itself; the sets in memory are handed over only when
  // there is none.
  if (take.recording == nullptr) take.sets = records_;
  return take;
}

void CGrayscaleFrameStream::SetTake(GrayscaleTakeBody take) {
  std::lock_guard guard(lock_);
  // What was there goes into `take`, which is freed when others may have the lock again.
  records_.swap(take.sets);
  current_index_ = 0;
  // The cameras must be in place before NoteImages below, which goes through their list of shown
  // slots.
  std::swap(cameras_, take.cameras);
  SetRecording(std::move(take.recording));
  if (const Record set = GetAt(-1)) {
    NoteImages(*set);
  } else {
    for (SlotState& state : states_) state.has_new_image = false;
  }
  FollowTimecode();
}

bool CGrayscaleFrameStream::Serialize(CMoCapArchive& archive) {
  if (archive.IsStoring()) {
    GetTake().Store(archive);
    return true;
  }
  // Reads everything into a local take first. If this throws, the stream still has its former
  // cameras and images.
  GrayscaleTakeBody take = ReadGrayscaleTakeBody(archive);
  for (size_t slot = 0; slot < take.cameras.slots.size(); ++slot) {
    // An interval already set in this stream wins over the file's: with 4 here and 1 in the file
    // it stays 4. For a slot without a camera here GetFrameInterval gives 0, and the file's value
    // is used.
    const int interval = GetFrameInterval(static_cast<int>(slot));
    if (interval > 0) take.cameras.slots[slot].frame_interval = interval;
  }
  // Read out before the take is moved away.
  const bool complete = take.complete;
  SetTake(std::move(take));
  return complete;
}
