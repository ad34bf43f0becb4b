#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <span>
#include <stdexcept>
#include <utility>
#include <vector>

#include "workstation/base/record_search.h"
#include "workstation/data/scene/map_status.h"

enum class StreamMode : int {
  kLive = 1,      // each frame replaces the oldest one of a ring
  kRecord = 2,    // frames are appended
  kPlayback = 3,  // the current frame is chosen by time
};

// Frames in the order in which they were made, and the one that readers treat as "now". A frame is
// anything with GetCount() and a GetTimeStamp() in seconds.
//
// Indices 0 to 59 are the live ring; recorded frame n has the index n + 60. Frames are shared:
// whoever was given one may keep it, whatever happens to the stream meanwhile. Any thread may call
// anything.
template <typename Set>
class CDataSetStream {
 public:
  using Frame = std::shared_ptr<Set>;
  using Reader = CMapStatus::Reader;

  static constexpr int kRingLength = 60;
  // Stand for an index: the current frame, and the one that was current before it.
  static constexpr int kCurrent = -1;
  static constexpr int kPrevious = -2;

  explicit CDataSetStream(int frame_rate = 1) : frames_(kRingLength), frame_rate_(frame_rate) {}
  virtual ~CDataSetStream() = default;
  CDataSetStream(const CDataSetStream&) = delete;
  CDataSetStream& operator=(const CDataSetStream&) = delete;

  // Recorded frames; those of the live ring don't count.
  int GetCount() const {
    std::lock_guard guard(lock_);
    return Count();
  }

  int GetCurrentIndex() const {
    std::lock_guard guard(lock_);
    return current_index_;
  }

  // Makes a new frame the current one and tells all readers. It is appended while recording and
  // goes into the live ring otherwise. One without items counts as well: what was there has gone.
  // Returns its index, -1 for null.
  int AddFrame(Frame frame) {
    if (frame == nullptr) return -1;
    std::lock_guard guard(lock_);
    previous_index_ = current_index_;
    if (mode_ == StreamMode::kRecord) {
      current_index_ = AppendFrame(std::move(frame));
    } else {
      current_index_ = (current_index_ + 1) % kRingLength;
      frames_[current_index_].swap(frame);
    }
    readers_.IncrementAll();
    return current_index_;
  }
  // The same for a frame that comes from a take while it is being loaded: it is appended in every
  // mode, and readers aren't told.
  int AddLoadedFrame(Frame frame) {
    if (frame == nullptr) return -1;
    std::lock_guard guard(lock_);
    previous_index_ = current_index_;
    current_index_ = AppendFrame(std::move(frame));
    return current_index_;
  }

  // Null when there is no such frame, when the stream is disabled, and for the previous frame
  // when it is the current one. A reader that is given a frame has seen all frames until now. Other
  // negative indices throw std::out_of_range.
  Frame GetFrame(int index = kCurrent, Reader reader = nullptr) {
    std::lock_guard guard(lock_);
    if (!enabled_) return nullptr;
    if (index == kPrevious && previous_index_ == current_index_) return nullptr;
    if (index == kCurrent) index = current_index_;
    if (index == kPrevious) index = previous_index_;
    if (index >= Size()) return nullptr;
    CheckIndex(index);
    readers_.SetSeen(reader);
    return frames_[index];
  }
  // Recorded frame n, or the current or the previous frame.
  Frame GetFrameByNumber(int number, Reader reader = nullptr) {
    return GetFrame(number < 0 ? number : number + kRingLength, reader);
  }
  // Recorded frame n; negative numbers have no meaning of their own.
  Frame GetRecordedFrame(int number, Reader reader = nullptr) {
    return GetFrame(number + kRingLength, reader);
  }

  // Later recorded frames move down; in the live ring the place stays empty. Throws
  // std::out_of_range when there is no such place.
  void RemoveFrameAt(int index) {
    Frame removed;
    std::lock_guard guard(lock_);
    CheckIndex(index);
    removed.swap(frames_[index]);
    if (index >= kRingLength) frames_.erase(frames_.begin() + index);
  }
  void RemoveAllFrames() {
    std::vector<Frame> removed(kRingLength);
    std::lock_guard guard(lock_);
    frames_.swap(removed);
    current_index_ = previous_index_ = 0;
  }

  // Whether at least so many frames came since the reader last fetched one; see
  // CMapStatus::HasChanges.
  bool HasNewFrames(Reader reader, int minimum = 1, bool reset = false) {
    return readers_.HasChanges(reader, minimum, reset);
  }
  // Tells every reader of one more frame.
  void BumpReaders() { readers_.IncrementAll(); }

  StreamMode GetMode() const {
    std::lock_guard guard(lock_);
    return mode_;
  }
  // A change to recording removes all frames and makes room for so many; the other modes keep them.
  void SetMode(StreamMode mode, int reserve = 0) {
    std::vector<Frame> removed;
    std::lock_guard guard(lock_);
    if (mode == mode_) return;
    if (mode == StreamMode::kRecord) {
      removed.resize(kRingLength);
      frames_.swap(removed);
      frames_.reserve(kRingLength + std::max(reserve, 0));
    }
    mode_ = mode;
    current_index_ = previous_index_ = mode == StreamMode::kLive ? 0 : kRingLength;
  }

  // During playback, makes the recorded frame at this time the current one. False when it already
  // is or there is none.
  virtual bool SeekTime(float time) {
    std::lock_guard guard(lock_);
    if (Count() == 0 || !enabled_ || mode_ != StreamMode::kPlayback) return false;
    const int index = FindByTime(time);
    if (index == current_index_) return false;
    previous_index_ = index > kRingLength ? current_index_ : index;
    readers_.IncrementAll(std::abs(index - current_index_));
    current_index_ = index;
    return true;
  }
  // The index of the recorded frame that is in force at this time: the last one that isn't later,
  // or the first one for a time before it. 0 when there is none or the stream is disabled. Where
  // times run backwards the answer is some recorded frame.
  int FindFrameIndexByTime(float time) const {
    std::lock_guard guard(lock_);
    return enabled_ && Count() > 0 ? FindByTime(time) : 0;
  }

  // Of recorded frames first, first + step and so on, as long as there are such frames and room.
  // Returns how many; -1 when nothing is recorded or the stream is disabled.
  int GetTimeStamps(std::span<float> values, int first, int step) const {
    std::lock_guard guard(lock_);
    if (Count() == 0 || !enabled_) return -1;
    size_t taken = 0;
    for (int64_t n = first; n >= 0 && n < Count() && taken < values.size(); n += step) {
      values[taken++] = frames_[n + kRingLength]->GetTimeStamp();
    }
    return static_cast<int>(taken);
  }
  // Of the last recorded frame, 0 when there is none.
  float GetLastTimeStamp() const {
    std::lock_guard guard(lock_);
    return Count() > 0 ? frames_.back()->GetTimeStamp() : 0;
  }

  // A disabled stream gives no frames.
  bool IsEnabled() const { return enabled_; }
  void SetEnabled(bool value) { enabled_ = value; }
  // Frames per second.
  int GetFrameRate() const { return frame_rate_; }
  void SetFrameRate(int value) { frame_rate_ = value; }

 protected:
  // Replaces all frames by what was loaded, which may have frames without items but no null, and
  // changes to playback from the first one.
  void SetLoadedFrames(std::vector<Frame> frames) {
    frames.insert(frames.begin(), kRingLength, nullptr);
    std::lock_guard guard(lock_);
    frames_.swap(frames);
    mode_ = StreamMode::kPlayback;
    current_index_ = previous_index_ = kRingLength;
  }

  // The recorded frames at this moment.
  std::vector<Frame> GetRecordedFrames() const {
    std::lock_guard guard(lock_);
    return {frames_.begin() + kRingLength, frames_.end()};
  }

 private:
  // All of these under the lock.
  int Size() const { return static_cast<int>(frames_.size()); }
  int Count() const { return Size() - kRingLength; }
  void CheckIndex(int index) const {
    if (index < 0 || index >= Size()) throw std::out_of_range("no such frame in the stream");
  }
  int AppendFrame(Frame frame) {
    frames_.push_back(std::move(frame));
    return Size() - 1;
  }
  int FindByTime(float time) const {
    return kRingLength + FindRecordByTime(std::span(frames_).subspan(kRingLength), time);
  }

  mutable std::mutex lock_;
  std::vector<Frame> frames_;  // the ring, with null where nothing came yet, then what is recorded
  int current_index_ = 0;
  int previous_index_ = 0;
  StreamMode mode_ = StreamMode::kLive;
  CMapStatus readers_;
  std::atomic<bool> enabled_{true};
  std::atomic<int> frame_rate_;
};
