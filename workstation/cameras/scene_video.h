#pragma once

#include <optional>
#include <string>

// The scene's video sources, as the capture needs them. They record with every take but scratch
// ones, unless SceneVideoRecordingEnabled is off. Each recording is ended and kept, or dropped.
//
// Devices and disks may be slow: what begins, ends, notes, keeps or drops a recording is called on
// the thread of Host::DoOnDisk, and everything else on the user interface's.
class SceneVideo {
 public:
  virtual ~SceneVideo() = default;
  virtual void Play(bool on) = 0;
  // Before a take begins.
  virtual void GetReady() {}
  // With the temporary file of the 2D take.
  virtual void StartRecording(const std::string& take_recording) = 0;
  // Whenever somebody looks: the time in the take, in seconds; empty until that begins. The video
  // keeps step with it.
  virtual void FollowTake(std::optional<double> take_time) = 0;
  // The take goes on without its video, which would fill the disk. What there is of it is kept.
  virtual void GiveWay() = 0;
  virtual void StopRecording() = 0;
  // The take is being saved there. Should the program die now, its video will come beside it.
  // Returns where; empty for none.
  virtual std::string NoteTake(const std::string& /*take_path*/) { return {}; }
  // The recorded video belongs to this take now and gets its name from it, see TakeVideoPath.
  // Returns the video's path; empty for none.
  virtual std::string KeepRecordings(const std::string& take_path) = 0;
  // Then lists it among the project's videos. Returns what the user is to be told of it, if
  // anything.
  virtual std::string ListRecordings() { return {}; }
  virtual void DropRecordings() = 0;
  // The take goes on without the camera, which was unplugged.
  virtual bool IsAway() const { return false; }
};
