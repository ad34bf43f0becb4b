#pragma once

#include <string>
#include <utility>
#include <vector>

// What is known of a take of any kind, whether its frames are loaded or not.
struct TakeEntry {
  std::string path;  // of its file, empty before there is one; see TakeFilePath
  std::string title;
  std::string notes;
  bool modified = false;    // its file has another title or other notes
  bool incomplete = false;  // its file is damaged, and only a part could be loaded

  // The take now lies in this file, and nothing of it is missing there.
  void MarkSaved(const std::string& file);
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
  void SetCurrent(int index) { current_ = index; }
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

  // Adds an empty take at the end. The current take stays the current one.
  Take& Add() {
    if (IsRecordingPrepared()) ++pending_;
    return takes_.emplace_back();
  }
  // Removes a take that is there. The current take stays the current one; when it is the one to go,
  // the one in front of it takes its place, if there is one.
  void Remove(int index) {
    index = Resolve(index);
    takes_.erase(takes_.begin() + index);
    if (current_ >= index) --current_;
    if (pending_ == index) {
      pending_ = -1;
    } else if (pending_ > index) {
      --pending_;
    }
  }
  void Clear() {
    takes_.clear();
    current_ = pending_ = -1;
  }

  // A recording that was prepared gets its take when it begins. That take is pending until it is
  // settled whether it stays; takes of other recordings never are.
  void PrepareRecording() { pending_ = GetCount(); }
  bool IsRecordingPrepared() const { return pending_ >= GetCount(); }  // and hasn't begun
  // Adds an empty take and makes it the current one.
  Take& BeginRecording() {
    Take& take = Add();
    current_ = GetCount() - 1;
    if (pending_ >= 0) pending_ = current_;
    return take;
  }
  bool IsCurrentPending() const { return current_ >= 0 && current_ == pending_; }
  void SettleRecording() { pending_ = -1; }

 private:
  std::vector<Take> takes_;
  int current_ = -1;
  int pending_ = -1;  // the index that the prepared recording's take has or will get
};
