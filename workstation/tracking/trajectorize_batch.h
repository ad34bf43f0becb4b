#pragma once

#include <functional>
#include <memory>
#include <string>

#include "camera-library/core/toolkit/thread_info.h"
#include "workstation/base/file_list.h"
#include "workstation/tracking/trajectorize_options.h"

class C3DTrackStreamArray;
class TakeTrajectorizer;

// One run of C3DTracker::StartTrajectorize through some of the document's 2D takes. Takes are
// loaded, opened, closed and saved on the user interface's thread, which calls everything here;
// only their frames are worked through on a thread of the batch's own.
class TrajectorizeBatch : public std::enable_shared_from_this<TrajectorizeBatch> {
 public:
  // The 2D takes from the first up to, but not including, the end. It is held by a shared pointer.
  TrajectorizeBatch(TrajectorizeProgress& progress, int first_take, int end_take,
                    const TrajectorizeOptions& options);
  ~TrajectorizeBatch();

  void Start();
  // Removes the take at hand; those that are finished stay.
  void Cancel();
  bool IsOver() const { return is_over_; }
  // For a C3DTracker::Start that comes while the batch has the models.
  void StartTrackerAtEnd() { restarts_tracker_ = true; }

 private:
  void BeginNextTake();
  bool OpenTake();
  void WorkThroughTake(ThreadInfo& thread, int step_count);
  void CloseTake();
  void GiveUpTake(const std::string& why);
  void LeaveOut(const std::string& name, const std::string& why);
  void DiscardTake();
  void End();
  void Post(std::function<void()> function);

  TrajectorizeProgress& progress_;
  const TrajectorizeOptions options_;
  C3DTrackStreamArray* const takes_;  // null without a document

  int take_ = -1;  // the 2D take at hand
  int next_take_;
  const int end_take_;
  bool restarts_tracker_ = false;
  bool has_made_take_ = false;
  bool has_failed_ = false;
  FileList remarks_;  // on takes that were left out or are damaged, a sentence for each
  // Checked after everything that may show a message, since the user can cancel meanwhile.
  bool is_over_ = false;

  std::unique_ptr<TakeTrajectorizer> work_;  // while a 3D take is open; the thread's while it runs
  ThreadInfo thread_;
};
