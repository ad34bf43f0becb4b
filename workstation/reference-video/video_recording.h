#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// The place of one video from its first picture until it lies beside its take: a folder of its own
// among the user's recordings, because the library that records writes other files beside the one
// that it was told. As long as the object lives, other programs know that the video wasn't left
// behind.
//
// Whatever can't be done throws an ArchiveError.
class VideoRecording {
 public:
  // `take_recording` is the file into which the markers are recorded meanwhile, by which the video
  // finds its take when the program dies; empty for none.
  VideoRecording(int32_t source_id, const std::string& take_recording);
  // A video that is still there stays for the next start.
  ~VideoRecording();
  VideoRecording(const VideoRecording&) = delete;
  VideoRecording& operator=(const VideoRecording&) = delete;

  // Takes over those that ended runs have left behind.
  static std::vector<std::unique_ptr<VideoRecording>> AdoptAll();

  int32_t GetSourceId() const { return source_id_; }
  // The file into which the markers were recorded.
  std::string GetTakeRecording() const;
  std::string GetOutputPath() const { return folder_ + "/video.avi"; }
  // What there is of the video, finished or not; empty for nothing.
  std::string Find() const;

  // Moves the video there, on whatever disk that is, but never in another file's place. Returns its
  // path; when it can't be moved, it stays where it is.
  std::string MoveTo(const std::string& wanted_path);
  // For the next start, in case the program dies before the video has been moved there.
  void NoteDestination(const std::string& path);
  // What was noted; nothing when nobody has.
  struct Destination {
    std::string path;
    std::optional<std::string> project;  // see DocumentAccess::GetProjectFile
  };
  std::optional<Destination> GetDestination() const;
  // Deletes it.
  void Discard();

 private:
  VideoRecording(std::string folder, int descriptor);

  std::string DestinationFile() const { return folder_ + "/destination"; }

  std::string folder_;
  int descriptor_ = -1;  // of the folder, locked
  int32_t source_id_ = 0;
  std::string take_recording_;  // its name without extension
};
