#pragma once

#include <atomic>
#include <ctime>
#include <optional>
#include <string>
#include <vector>

#include "workstation/cameras/room_for_markers.h"
#include "workstation/doors/disk_steps.h"

class SceneVideo;

// The take at hand. It alone knows how far that is, and so what may be done: whatever doesn't fit
// the state does nothing, whoever asks for it and however long the disk takes. For the user
// interface's thread; any thread may ask for the state.
class Recording {
 public:
  enum class State {
    kKept,       // nothing is going on: the last take lies where it belongs
    kPreparing,  // its files are being made, and the video cameras started
    kRunning,    // it has frames, or waits for its trigger: see GetTimeInTake
    kEnding,     // it has all its frames, and is being saved
  };
  static Recording& Get();

  State GetState() const { return state_; }
  bool IsKept() const { return state_ == State::kKept; }
  bool IsRunning() const { return state_ == State::kRunning; }
  bool IsChanging() const { return state_ == State::kPreparing || state_ == State::kEnding; }

  // The steps from one state to the next. They return at once; where the disk has to be waited for,
  // the rest follows when it is done. See SetRecordingState for what they do, and for whoever wants
  // to see it done.
  DiskSteps Begin(bool scratch);
  DiskSteps End(bool preview_goes_on = true);
  // Lets a change come to its end, while the window lives on: anything may have happened then.
  // False when it can't, because it is asked for in the middle of that change.
  bool Settle() const;

  bool IsScratch() const { return take_.is_scratch; }
  // Whether the take at hand, or else the last one, has broken off: the disk is full, too slow or
  // at fault. It is to be ended then, which keeps what there is and tells the user why.
  bool HasBrokenOff() const;
  // What the user calls the take that runs, or else the next one.
  void SetTitle(const std::string& title) const;

  // Null when there are no video sources any more.
  void SetVideo(SceneVideo* video);
  bool IsVideoAway() const;
  // To be called when ScenePreviewEnabled has changed.
  void FollowScenePreview() const;
  // To be called now and then. Ends the take's video and its images early when they would take the
  // markers' room on the disk.
  void KeepFilmsInStep();

 private:
  struct Take {
    std::time_t beginning = 0;
    bool is_scratch = false;
    bool has_images = false;
    bool has_video = false;
    std::optional<RoomForMarkers> room_for_markers = {};  // none once the others have given way
    bool images_gave_way = false;
    bool has_broken_off = false;  // known at its end
  };

  void SetState(State state);
  std::string MakeFiles(const std::string& title) const;
  bool AddTake(std::string& problem);
  // What the user is to be told comes among the remarks.
  DiskSteps Keep(const std::string& title, bool trigger_came, std::vector<std::string>& remarks);

  std::atomic<State> state_ = State::kKept;
  Take take_;  // the last one when there is none
  SceneVideo* video_ = nullptr;
};
