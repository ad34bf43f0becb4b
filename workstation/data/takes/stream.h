#pragma once

#include <algorithm>
#include <atomic>
#include <cassert>
#include <chrono>
#include <ctime>
#include <deque>
#include <exception>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "camera-library/core/toolkit/lock_item.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "workstation/base/event.h"
#include "workstation/base/log.h"
#include "workstation/base/record_search.h"
#include "workstation/data/takes/recording_file.h"

// Records of one kind in the order in which they were captured, and the one that readers treat as
// "now". A record is anything with a GetTimeStamp() in seconds.
//
// Records are shared: whoever was given one may keep it, whatever happens to the stream meanwhile,
// and nobody changes a record that is in a stream. Any thread may call anything; each call takes
// the stream's lock for a moment.
//
// A stream either grows, or it is a live ring: a fixed number of slots of which the oldest is
// always the next to be replaced. Slots of a ring that weren't reached yet are null.
template <typename T>
class CStream {
 public:
  using Record = std::shared_ptr<T>;

  // With the ring's number of slots, or 0 for a stream that grows.
  explicit CStream(int ring_length = 0) : ring_length_(ring_length) {}
  virtual ~CStream() = default;
  CStream(const CStream&) = delete;
  CStream& operator=(const CStream&) = delete;

  // For callers that need several calls to agree with each other. It may be taken again by the
  // thread that holds it. The capturing thread waits for it, so nobody keeps it for long.
  LockItem& GetLock() const { return lock_; }

  // Slots in use, those of a ring all at once.
  int GetCount() const {
    std::lock_guard guard(lock_);
    return static_cast<int>(records_.size());
  }
  bool IsEmpty() const { return GetCount() == 0; }
  // Index -1 means the current record. Null outside the stream.
  Record GetAt(int index) const {
    std::lock_guard guard(lock_);
    if (index == -1) index = current_index_;
    return index >= 0 && index < GetCount() ? records_[index] : nullptr;
  }
  // A snapshot of all records.
  std::vector<Record> GetAll() const {
    std::lock_guard guard(lock_);
    return records_;
  }

  int GetCurrentIndex() const {
    std::lock_guard guard(lock_);
    return current_index_;
  }

  // Appends to a stream that grows; the current record stays. Returns the new record's index.
  int Add(Record record) {
    std::lock_guard guard(lock_);
    records_.push_back(std::move(record));
    return GetCount() - 1;
  }
  // Replaces everything by what was loaded; the first record becomes the current one.
  void SetAll(std::vector<Record> records) {
    std::lock_guard guard(lock_);
    records_.swap(records);
    current_index_ = 0;
  }
  // Puts the record into the ring's slot behind the current one and makes it current. Returns its
  // index.
  int AddToRing(Record record) {
    std::lock_guard guard(lock_);
    records_.resize(ring_length_);
    current_index_ = (current_index_ + 1) % ring_length_;
    std::swap(records_[current_index_], record);
    return current_index_;
  }
  void RemoveAll() { SetAll({}); }

  // As FindRecordByTime, also for a ring. -1 when the stream is disabled, too.
  int FindIndexByTime(float time) const {
    std::lock_guard guard(lock_);
    if (!enabled_) return -1;
    return ring_length_ > 0 ? FindInRing(time) : FindRecordByTime(records_, time);
  }
  // Fills `times` with the time stamps of the records at first, first + step and so on, up to the
  // stream's end or the first empty slot. Returns how many they are, -1 when the stream is empty or
  // disabled.
  int SampleTimes(std::span<float> times, int first, int step) const {
    std::lock_guard guard(lock_);
    if (!enabled_ || records_.empty()) return -1;
    size_t count = 0;
    for (int64_t index = first; count < times.size(); index += step) {
      if (index < 0 || index >= GetCount() || records_[index] == nullptr) break;
      times[count++] = records_[index]->GetTimeStamp();
    }
    return static_cast<int>(count);
  }
  // Makes the record at this time the current one. False when it already is or there is none.
  virtual bool SeekTime(float time) {
    std::lock_guard guard(lock_);
    const int index = FindIndexByTime(time);
    if (index < 0 || index == current_index_) return false;
    current_index_ = index;
    return true;
  }
  // Of the last record, 0 when there is none.
  float GetLastTime() const {
    const Record last = GetAt(GetCount() - 1);
    return last != nullptr ? last->GetTimeStamp() : 0;
  }

  // A disabled stream finds no record by time.
  bool IsEnabled() const { return enabled_; }
  void SetEnabled(bool value) { enabled_ = value; }
  // Frames per second.
  int GetFrameRate() const { return frame_rate_; }
  void SetFrameRate(int value) { frame_rate_ = value; }
  // 0 for a stream that grows.
  int GetRingLength() const { return ring_length_; }

 protected:
  mutable LockItem lock_;
  std::vector<Record> records_;  // under lock_, as the current index
  int current_index_ = 0;

 private:
  int FindInRing(float time) const {
    int found = -1;
    int first = -1;
    for (int i = 0; i < GetCount(); ++i) {
      if (records_[i] == nullptr) continue;
      const auto record_time = records_[i]->GetTimeStamp();
      if (first < 0 || record_time < records_[first]->GetTimeStamp()) first = i;
      if (static_cast<float>(record_time) > time) continue;
      if (found < 0 || record_time >= records_[found]->GetTimeStamp()) found = i;
    }
    return found >= 0 ? found : first;
  }

  const int ring_length_;
  std::atomic<bool> enabled_{true};
  std::atomic<int> frame_rate_{100};
};

// A stream that can record. Between StartWriter and StopWriter a writer thread puts the records
// into a temporary file, in blocks, so that memory stays flat and the capturing thread never waits
// for the disk. The stream itself then holds only the block that is being collected. What a slow
// disk hasn't taken yet waits in memory; when that gets too much, the recording ends there, because
// a machine without memory would lose all of it. Twice a second all that was captured goes to the
// disk, complete block or not, so that a killed program or a power cut costs less than a second.
//
// Recording is the same for all kinds of records:
//
//   stream.PrepareWriter();             // makes the file, which may take the disk a while
//   stream.StartWriter();               // at once; throws when nothing can be recorded
//   stream.AddCaptured(record);         // from the capturing thread, again and again
//   stream.FinishWriter();              // the rest reaches the disk by itself
//   if (!stream.StopWriter()) ...       // it broke off: GetWriterError() says why
//   recording = stream.GetRecording();  // belongs to the take; see CRecordingFile for its content
//
// A derived class says how the head and one record are stored. Its destructor must call
// AbortWriter, because the writer thread uses the derived class.
template <typename T>
class CFileStream : public CStream<T> {
 public:
  using Record = typename CStream<T>::Record;

  // Records that are handed to the writer at once.
  static constexpr int kBlockSize = 100;

  // Temporary files are named after the recording name: "temppt2.bin".
  explicit CFileStream(std::string_view recording_name, int ring_length = 0)
      : CStream<T>(ring_length), recording_name_(recording_name) {}
  ~CFileStream() override { assert(!IsWriterRunning()); }

  // Takes in a captured record and makes it the current one. It goes into the ring of a live
  // stream, to the end of a stream that keeps its take in memory, or else to the writer.
  void AddCaptured(Record record) {
    std::lock_guard guard(this->lock_);
    if (this->GetRingLength() > 0) {
      this->AddToRing(std::move(record));
    } else {
      this->current_index_ =
          in_memory_ ? this->Add(std::move(record)) : EnqueueRecord(std::move(record));
    }
  }

  // A take that is kept in memory instead of being written while it is recorded.
  bool GetInMemory() const { return in_memory_; }
  void SetInMemory(bool value) { in_memory_ = value; }

  // Collects a record for the writer. Returns its index in the block that is being collected.
  // Without a writer, and after the recording has broken off, complete blocks are dropped.
  int EnqueueRecord(Record record) {
    std::lock_guard guard(this->lock_);
    if (this->GetCount() >= kBlockSize) {
      std::vector<Record> block;
      block.reserve(kBlockSize);
      block.swap(this->records_);
      block.erase(block.begin(), block.begin() + std::exchange(taken_early_, 0));
      if (state_ == WriterState::kRecording && !disk_too_slow_) {
        queue_.push_back(std::move(block));
        disk_too_slow_ = recording_->EstimateSize(queue_.size() * kBlockSize) > most_waiting_;
        writer_event_.Set();
      }
    }
    ++captured_count_;
    return this->Add(std::move(record));
  }

  // The take that is being recorded, or the next one, should it have to be recovered.
  void SetRecordedTake(const std::string& title, std::time_t beginning) {
    std::lock_guard guard(this->lock_);
    take_title_ = title;
    take_beginning_ = beginning;
  }

  // Makes the file of the next recording, so that StartWriter needn't wait for the disk, and
  // returns its path. Throws an ArchiveFileError when that can't be done.
  std::string PrepareWriter() {
    std::shared_ptr<CRecordingFile> recording = MakeRecording();
    const std::string path = recording->GetPath();
    std::lock_guard guard(this->lock_);
    prepared_.swap(recording);
    return path;
  }

  // Empties the stream and starts a new recording in a file of its own. Throws an ArchiveFileError
  // when that can't be done; the stream then keeps what it has.
  void StartWriter() {
    AbortWriter();
    std::shared_ptr<CRecordingFile> recording = TakePreparedRecording();
    if (recording == nullptr) recording = MakeRecording();
    std::vector<Record> dropped;  // freed when others may have the lock again
    std::lock_guard guard(this->lock_);
    state_ = WriterState::kRecording;
    if (!writer_.StartThread([this, recording](ThreadInfo& thread) {
          thread.SetHighestPropriority();
          WriteBlocks(*recording);
        })) {
      state_ = WriterState::kNone;
      throw ArchiveFileError("Nothing can be recorded: the system has no thread to give.");
    }
    recording_ = std::move(recording);
    this->records_.swap(dropped);
    this->current_index_ = 0;
    taken_early_ = 0;
    captured_count_ = 0;
    start_time_ = 0;
  }

  // Nothing is captured any more. The writer goes on until everything is in the file, and
  // StopWriter is still to be called.
  void FinishWriter() {
    {
      std::lock_guard guard(this->lock_);
      if (state_ != WriterState::kRecording) return;
      state_ = WriterState::kFinishing;
    }
    writer_event_.Set();
  }
  // Of what was captured since StartWriter, the share that is in the file, from 0 to 1.
  double GetWrittenShare() const {
    return static_cast<double>(GetRecordsWritten()) / std::max(GetCapturedCount(), 1);
  }
  // Waits until everything that was captured is in the file; nothing may be captured any more.
  // False when the recording broke off: what reached the disk until then is kept. True when there
  // is no writer.
  [[nodiscard]] bool StopWriter() {
    if (!EndWriter(WriterState::kFinishing)) return true;
    return GetWriterError().empty();
  }

  // From StartWriter to StopWriter, also after the recording has broken off.
  bool IsWriterRunning() const { return state_ != WriterState::kNone; }
  // Nothing more is recorded, although nobody has stopped the writer yet.
  bool HasBrokenOff() const { return state_ == WriterState::kBrokenOff || disk_too_slow_; }
  // Why the recording broke off, as one sentence; empty when all is well.
  std::string GetWriterError() const {
    const auto recording = GetRecording();
    return recording != nullptr ? recording->GetError() : std::string();
  }
  // Complete records in the recording; 0 without one.
  int GetRecordsWritten() const {
    const auto recording = GetRecording();
    return recording != nullptr ? recording->GetRecordCount() : 0;
  }
  // Records that EnqueueRecord has taken in since StartWriter, written or not.
  int GetCapturedCount() const { return captured_count_; }

  // The latest recording, or null.
  std::shared_ptr<CRecordingFile> GetRecording() const {
    std::lock_guard guard(this->lock_);
    return recording_;
  }
  // Gives the stream another take's recording, or none (null). Not while the writer runs.
  void SetRecording(std::shared_ptr<CRecordingFile> recording) {
    std::lock_guard guard(this->lock_);
    recording_.swap(recording);
  }

  // What stored times count from, in seconds. 0 after StartWriter; the document sets it when the
  // first record of a take has arrived.
  double GetStartTime() const { return start_time_; }
  void SetStartTime(double value) { start_time_ = value; }

 protected:
  // Stores all that it takes to make a take of the records. Runs on the writer thread without the
  // stream's lock, before every block and at the end, because it may change during a take.
  virtual void WriteHead(CArchive& archive) = 0;
  // Stores one record, its time relative to GetStartTime(). Runs on the writer thread without the
  // stream's lock. What it throws ends the recording.
  virtual void WriteRecord(const T& record, CArchive& archive) = 0;

  // Ends the writer at once. What it hasn't written yet is lost.
  void AbortWriter() { EndWriter(WriterState::kAborting); }

  // Bytes that may wait for the disk.
  uint64_t most_waiting_ = CRecordingFile::GetMostWaiting();
  // Half the second that may be lost; the other half is the disk's.
  std::chrono::milliseconds sync_interval_{500};

 private:
  using Clock = std::chrono::steady_clock;

  enum class WriterState {
    kNone,
    kRecording,
    kBrokenOff,  // the thread has given up
    kFinishing,  // writes what there is and ends
    kAborting,   // ends after the present record
  };

  std::shared_ptr<CRecordingFile> MakeRecording() const {
    std::unique_lock guard(this->lock_);
    const std::string title = take_title_;
    const std::time_t beginning = take_beginning_;
    guard.unlock();
    return std::make_shared<CRecordingFile>(recording_name_, title, beginning);
  }

  std::string GetTakeTitle() const {
    std::lock_guard guard(this->lock_);
    return take_title_;
  }

  std::shared_ptr<CRecordingFile> TakePreparedRecording() {
    std::lock_guard guard(this->lock_);
    return std::exchange(prepared_, nullptr);
  }

  // False when there is no writer.
  bool EndWriter(WriterState how) {
    std::lock_guard one_by_one(end_lock_);
    {
      std::lock_guard guard(this->lock_);
      if (state_ == WriterState::kNone) return false;
      state_ = how;
    }
    writer_event_.Set();
    writer_.StopThread();
    std::lock_guard guard(this->lock_);
    queue_.clear();
    taken_early_ = 0;
    disk_too_slow_ = false;
    state_ = WriterState::kNone;
    return true;
  }

  void WriteBlocks(CRecordingFile& recording) {
    try {
      for (bool is_last = false; !is_last;) {
        const Clock::time_point sync_time = Clock::now() + sync_interval_;
        do {
          WriteBlock(NextBlock(sync_time, is_last), recording);
        } while (!is_last && Clock::now() < sync_time);
        if (!is_last) WriteBlock(TakeCollected(), recording);
        recording.Sync();
      }
      if (disk_too_slow_) throw ArchiveFileError("The disk is too slow.");
    } catch (const std::exception& error) {
      LogError("The recording broke off: %s", error.what());
      recording.BreakOff(error.what());
      std::lock_guard guard(this->lock_);
      queue_.clear();
      if (state_ == WriterState::kRecording) state_ = WriterState::kBrokenOff;
    }
  }

  void WriteBlock(const std::vector<Record>& block, CRecordingFile& recording) {
    if (block.empty() && recording.GetRecordCount() == 0) return;
    recording.WriteTitle(GetTakeTitle());
    std::vector<uint8_t> bytes;
    CArchive archive(&bytes);
    WriteHead(archive);
    recording.WriteHead(bytes);
    for (const Record& record : block) {
      if (state_ == WriterState::kAborting) break;
      bytes.clear();
      WriteRecord(*record, archive);
      recording.WriteRecord(bytes);
    }
  }

  // Waits for a complete block, or takes the last one at the end. Empty when the time is up.
  std::vector<Record> NextBlock(Clock::time_point limit, bool& is_last) {
    std::chrono::milliseconds left{};
    do {
      std::vector<Record> block;
      std::lock_guard guard(this->lock_);
      if (state_ != WriterState::kAborting && !queue_.empty()) {
        block = std::move(queue_.front());
        queue_.pop_front();
        return block;
      }
      is_last = state_ != WriterState::kRecording || disk_too_slow_;
      if (is_last) return TakeCollected();
      left = std::chrono::ceil<std::chrono::milliseconds>(limit - Clock::now());
    } while (left.count() > 0 && writer_event_.Wait(left));
    return {};
  }

  // What the writer hasn't had yet of the block that is being collected. Readers keep the block.
  std::vector<Record> TakeCollected() {
    std::lock_guard guard(this->lock_);
    // It must not overtake blocks that wait, nor leave a hole where some were dropped.
    if (!queue_.empty() || disk_too_slow_) return {};
    const int count = this->GetCount();
    const int first = std::min(std::exchange(taken_early_, count), count);
    return {this->records_.begin() + first, this->records_.end()};
  }

  const std::string recording_name_;
  std::string take_title_;  // under the lock, as its beginning
  std::time_t take_beginning_ = std::time(nullptr);
  std::atomic<bool> in_memory_{false};
  std::atomic<double> start_time_{0};  // seconds
  std::atomic<int> captured_count_{0};

  std::atomic<WriterState> state_{WriterState::kNone};  // changes under the lock
  std::atomic<bool> disk_too_slow_{false};              // the same
  std::deque<std::vector<Record>> queue_;               // complete blocks, under the lock
  int taken_early_ = 0;  // records of the collected block that the writer has, under the lock
  std::shared_ptr<CRecordingFile> recording_;  // under the lock
  std::shared_ptr<CRecordingFile> prepared_;   // for the next StartWriter, under the lock
  CEvent writer_event_;
  ThreadInfo writer_;
  std::mutex end_lock_;  // two who end it wait for each other; the writer never takes it
};
