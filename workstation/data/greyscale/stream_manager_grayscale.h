#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "workstation/base/export_report.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/data/greyscale/grayscale_stream.h"
#include "workstation/data/greyscale/picture_cache.h"
#include "workstation/data/takes/take_manager.h"

class CCameraBase;

struct GrayscaleTakeEntry : TakeEntry {
  std::shared_ptr<const GrayscaleTakeBody> recorded;
};

// The camera images of a document: what the cameras see now, the take that is recorded or played,
// and the list of all greyscale takes. It is the twin of C2DStreamManager and recorded, stopped and
// saved along with it; without a camera whose images are to be recorded, that does nothing here.
//
// A recording stays with its take until that is saved or removed. See CTakeManager for what all
// kinds of takes share, and for which thread may call what.
class CGrayscaleStreamManager final
    : public CTakeManager<CGrayscaleFrameStream, GrayscaleTakeEntry> {
 public:
  static constexpr int kLiveSets = 2;

  CGrayscaleStreamManager() : CTakeManager(kLiveSets, "The recording of images") {}
  ~CGrayscaleStreamManager() override { RemoveAllTakes(); }

  // Streams.

  // The current stream, which views see.
  CGrayscaleFrameStream& GetActiveStream() const { return GetCurrentStream(); }
  void SetActiveStream(CGrayscaleFrameStream& stream) { SetCurrentStream(stream); }

  // Takes the images out of what all cameras sent at one instant. Groups that come while a take is
  // played are ignored.
  void AddFrameGroup(const Vistrel::FrameGroup& group);

  // The live cameras, and those of a recording that is running. Other takes keep the cameras that
  // they were recorded with.
  void SetCamera(int slot, const CCameraBase& camera, bool on);
  // The serial numbers of the cameras in frame groups, by their slots there, from now on.
  void FollowCameras(const std::vector<uint32_t>& serials);
  void ToggleRecordedCamera(uint32_t camera_id);

  // All of these are about the active stream; see there.
  bool GetNewImageFlag(int slot) const { return GetActiveStream().GetNewImageFlag(slot); }
  bool HasRecordedCameras() const { return GetActiveStream().HasRecordedCameras(); }
  bool IsInCameraList(uint32_t camera_id) const {
    return GetActiveStream().IsInCameraList(camera_id);
  }
  bool IsInRecordedList(uint32_t camera_id) const {
    return GetActiveStream().IsInRecordedList(camera_id);
  }
  bool DrawCameraImage(int slot, Vistrel::Bitmap& bitmap) {
    return GetActiveStream().DrawCameraImage(slot, bitmap);
  }
  bool FillCameraTexture(int slot, const TexturePixels& texture, int columns, int rows) {
    return GetActiveStream().FillCameraTexture(slot, texture, columns, rows);
  }
  int GetImageDivisor(int slot) const { return GetActiveStream().GetImageDivisor(slot); }
  void SetImageDivisor(int slot, int value) { GetActiveStream().SetImageDivisor(slot, value); }
  int GetFrameInterval(int slot) const { return GetActiveStream().GetFrameInterval(slot); }
  void SetFrameInterval(int slot, int value) { GetActiveStream().SetFrameInterval(slot, value); }
  bool GetImageSize(int slot, int& width, int& height) const {
    return GetActiveStream().GetImageSize(slot, width, height);
  }
  void GetLastFrameInfo(int slot, int& frame_id, float& time) const {
    GetActiveStream().GetLastFrameInfo(slot, frame_id, time);
  }
  int GetFrameRate() const { return GetActiveStream().GetFrameRate(); }
  // For windows, which ask with every frame; see PictureCache.
  GrayscalePicture GetPicture(int slot) { return pictures_.GetPicture(GetActiveStream(), slot); }

  // Takes. An index below 0 means the current take.

  // Empty for a take that isn't there.
  std::string GetTakeFilePath(int index) const { return takes_.Get(index).path; }
  std::string GetTakeTitle(int index) const { return takes_.Get(index).title; }
  std::string GetTakeComments(int index) const { return takes_.Get(index).notes; }
  // These do nothing for a take that isn't there. For -1 they also do nothing without cameras to be
  // recorded: then the current take isn't the one that was just recorded.
  void SetTakeTitle(int index, const std::string& title);
  void SetTakeComments(int index, const std::string& comments);
  // Gives the take's file a name with the date.
  void SetTakeDatedFilePath(int index, const std::string& base_name);
  // The part to be played. Always false: nothing marks one in greyscale takes.
  bool GetTakeRange(int index, int& start, int& end) const;
  // In camera frames, of which only some left an image.
  int GetTakeFrameCount(int index) const override;
  // The time of its last images in frames. A take that isn't in memory tells only how many sets of
  // images it has, and the answer is the count above.
  int GetTakeLength(int index) const;

  // Recording.

  void PrepareRecording();
  void CommitRecordingTake() { takes_.SettleRecording(); }
  void DiscardRecordingTake() { DiscardPendingTake(); }
  // Adds a take and records into it, to the disk or, for a scratch take, in memory. The next new
  // take replaces a scratch take. False, with a message, when nothing can be recorded.
  bool AddTake(bool scratch, std::string* message = nullptr);

  // Files.

  // Saves a take; the old file stays until the new one is complete. Returns false and writes
  // nothing when the take has no images or is a scratch take. Throws an ArchiveError when it can't
  // be saved; the take is then as it was.
  bool SaveTake(int index, const std::string& path);
  // Loads the take and writes its AVI files; see CGrayscaleFrameStream::ExportAvi. A take without
  // images that could be loaded, or a scratch take, gives kBadArgument.
  AviResult ExportTakeAvi(
      int index, const std::string& path, const ExportProgress& progress = [](double) {});

  // Loading: adds a take, with its images when the archive says so; false when only a part of them
  // could be read. Storing: writes the take that the archive names, false when there is nothing to
  // write; call MarkTakeSaved when the file is complete.
  bool Serialize(CMoCapArchive& archive);

 private:
  using Take = GrayscaleTakeEntry;

  bool KeepRecording() override;
  std::optional<LoadedFrames> LoadFrames(int index) override;
  void ClearStream(CGrayscaleFrameStream& stream) override { stream.ClearSets(); }
  void UnloadTake(bool completely) override;

  LoadedFrames ShowTake(int index, GrayscaleTakeBody body, const std::string& path);
  bool AddTakeFrom(CMoCapArchive& archive);
  bool StoreTake(CMoCapArchive& archive) const;

  PictureCache pictures_;
};
