#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/takes/take_id.h"

// Where the frames of a take are.
enum class TakeState {
  kListed,     // in its file only; a take without a file has none
  kLoaded,     // in its file and in memory
  kDamaged,    // the same, but memory has only the part of them that could be read
  kRecording,  // on their way into the take
  kUnsaved,    // in the recording's temporary file, and in memory while they are played
  kScratch,    // in memory, for as long as somebody needs them
};

// What is known of a take of any kind.
struct TakeEntry {
  int id = MakeTakeId();
  std::string path;  // of its file, empty before there is one; see TakeFilePath
  std::string title;
  std::string notes;
  bool modified = false;  // its file has another title or other notes
  TakeState state = TakeState::kListed;

  // Whether what its file has of it is in memory.
  bool IsLoaded() const { return state == TakeState::kLoaded || state == TakeState::kDamaged; }
  // Another take, or none, has its place in memory from now on.
  void LeaveMemory() {
    if (IsLoaded()) state = TakeState::kListed;
  }
  // Throws when storing the take in this file would replace its own damaged one, and with it what
  // couldn't be loaded.
  void CheckTarget(const std::string& file) const;
};

// The takes of a stream manager, of which one can be the current one. An index below 0 means that
// one. Take is a TakeEntry with whatever else the manager keeps of each.
template <typename Take>
class TakeList {
 public:
  int GetCount() const { return static_cast<int>(takes_.size()); }
  int GetCurrent() const { return current_; }  // -1 for none
  void SetCurrent(int index) {
    if (Take* const former = Find(current_)) former->LeaveMemory();
    if (index != current_) before_recording_ = -1;
    current_ = index;
  }
  int Resolve(int index) const { return index < 0 ? current_ : index; }

  // Null when there is no such take.
  const Take* Find(int index) const {
    index = Resolve(index);
    return index >= 0 && index < GetCount() ? &takes_[index] : nullptr;
  }
  Take* Find(int index) { return const_cast<Take*>(std::as_const(*this).Find(index)); }
  // An empty one when there is no such take.
  const Take& Get(int index) const {
    static const Take nothing;
    const Take* const take = Find(index);
    return take != nullptr ? *take : nothing;
  }

  // Throws when another take lies in the file.
  void CheckIsNoOthersFile(int index, const std::string& file) const {
    const Take* const own = Find(index);
    for (const Take& take : takes_) {
      if (&take == own) continue;
      CheckIsNotFileOf(take.path, take.title, take.state != TakeState::kListed, file);
    }
  }

  // Adds an empty take at the end. The current take stays the current one.
  Take& Add() {
    if (IsRecordingPrepared()) ++pending_;
    return takes_.emplace_back();
  }
  // Removes a take that is there. The current take stays the current one. When it is the one to go,
  // the one in front of it takes its place, else the first; but a provisional recording gives its
  // place back to the take that had it before.
  void Remove(int index) {
    index = Resolve(index);
    const bool is_provisional = pending_ == index || takes_[index].state == TakeState::kScratch;
    takes_.erase(takes_.begin() + index);
    if (before_recording_ == index) before_recording_ = -1;
    if (before_recording_ > index) --before_recording_;
    if (current_ > index) {
      --current_;
    } else if (current_ == index) {
      const bool gives_back = is_provisional && before_recording_ >= 0;
      current_ = gives_back ? before_recording_ : std::max(index - 1, 0);
      current_ = std::min(current_, GetCount() - 1);
      before_recording_ = -1;
    }
    if (pending_ == index) {
      pending_ = -1;
    } else if (pending_ > index) {
      --pending_;
    }
  }
  void Clear() {
    takes_.clear();
    current_ = pending_ = before_recording_ = -1;
  }

  // A recording that was prepared gets its take when it begins. That take is pending until it is
  // settled whether it stays; takes of other recordings never are.
  void PrepareRecording() { pending_ = GetCount(); }
  bool IsRecordingPrepared() const { return pending_ >= GetCount(); }  // and hasn't begun
  // Adds an empty take and makes it the current one.
  Take& BeginRecording() {
    const int before = current_;
    Take& take = Add();
    SetCurrent(GetCount() - 1);
    before_recording_ = before;
    if (pending_ >= 0) pending_ = current_;
    take.state = TakeState::kRecording;
    return take;
  }
  bool IsCurrentPending() const { return current_ >= 0 && current_ == pending_; }
  void SettleRecording() { pending_ = -1; }

 private:
  std::vector<Take> takes_;
  int current_ = -1;
  int pending_ = -1;  // the index that the prepared recording's take has or will get
  // The take that was current when the current one began to be recorded; -1 for none, and when the
  // current one wasn't recorded here.
  int before_recording_ = -1;
};
