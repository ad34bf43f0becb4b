#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "camera-library/core/frames/time_code.h"
#include "workstation/base/export_report.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/data/greyscale/avi_writer.h"
#include "workstation/data/greyscale/grayscale_frame.h"
#include "workstation/data/greyscale/grayscale_take.h"
#include "workstation/data/takes/stream.h"

class CCameraBase;

namespace Vistrel {
class Bitmap;
class FrameGroup;
}  // namespace Vistrel

// A camera that is bound to a device tells the streams of images how that delivers them.
class ImageSource {
 public:
  virtual ~ImageSource() = default;
  // The device can send compressed images.
  virtual bool SupportsMJPEG() const = 0;
  // It sends images now, and no markers.
  virtual bool SendsImages() const { return true; }
  // What its compressed frames need to be decoded later.
  virtual DecoderCamera::Model GetDecoderModel() const = 0;
};

// The images of the cameras: the latest ones while they are live, or those of a take, which is
// being recorded or played. A camera is known by its serial number; its slot is the one that its
// frames have in frame groups, and changes when other cameras come and go. Any thread may call
// anything.
class CGrayscaleFrameStream final : public CFileStream<CGrayscaleFrameSet> {
 public:
  using Image = CGrayscaleFrameSet::Image;

  static constexpr std::string_view kRecordingName = "tempgs.bin";

  explicit CGrayscaleFrameStream(int ring_length = 0) : CFileStream(kRecordingName, ring_length) {}
  ~CGrayscaleFrameStream() override { AbortWriter(); }

  // Adds a camera to the stream, its images to be recorded too, or takes it out. A camera that is
  // also an ImageSource says itself how its images come.
  void SetCamera(int slot, const CCameraBase& camera, bool on);
  // The cameras of frame groups have these serial numbers, by their slots there, from now on. Each
  // camera of this stream follows, and one that has left comes back as it was.
  void FollowCameras(const std::vector<uint32_t>& serials);
  // The same for a stream whose records must keep their slots.
  void FollowGroups(const std::vector<uint32_t>& serials);
  // Records the camera's images from now on, or no longer.
  void ToggleRecordedCamera(uint32_t camera_id);
  bool IsInCameraList(uint32_t camera_id) const;
  bool IsInRecordedList(uint32_t camera_id) const;
  bool HasRecordedCameras() const;

  // The cameras in the order in which they were added. 0 outside the list and for an unknown id.
  int GetCameraListSize() const;
  int GetListSlot(int position) const;
  uint32_t GetListCameraId(int position) const;

  // See GrayscaleCamera. 0 for a slot without a camera; setting does nothing there.
  int GetImageDivisor(int slot) const;
  void SetImageDivisor(int slot, int value);
  int GetFrameInterval(int slot) const;
  void SetFrameInterval(int slot, int value);
  int GetLongestFrameInterval() const;
  // The size of the slot's images in pixels. False when it isn't known.
  bool GetImageSize(int slot, int& width, int& height) const;

  // Copies the cameras, what was last seen of them included.
  void CopyCameraConfig(const CGrayscaleFrameStream& other);
  void ClearCameraConfig();
  // Drops all images. The cameras stay.
  void ClearSets();

  // Takes the images that are due out of a group of camera frames. A camera's frame is the one
  // whose user value is its slot.
  void AddFrameGroup(const Vistrel::FrameGroup& group);
  // The same in two steps, of which only the second changes the stream's images. Null when no image
  // is due.
  Record ReadFrameGroup(const Vistrel::FrameGroup& group);
  void AddSet(Record set);

  bool SeekTime(float time) override;
  // While it is on, the stream's timecode is that of the current set.
  void SetTimecodeTracking(bool on);
  Vistrel::sTimeCode GetTimecode() const;

  // Whether the slot's current image is one that nobody has fetched yet.
  bool GetNewImageFlag(int slot) const;
  // Of the slot's latest image; 0 when there was none.
  void GetLastFrameInfo(int slot, int& frame_id, float& time) const;
  // Null when the set (-1: the current one) has no image of this camera.
  Image GetCameraImage(int slot, int set_index = -1);
  // See CGrayscaleFrame. They never wait: false also when the stream is busy.
  bool DrawCameraImage(int slot, Vistrel::Bitmap& bitmap);
  bool FillCameraTexture(int slot, const TexturePixels& texture, int columns, int rows);
  // The slot's current image with what it takes to decode it; nothing when the stream is busy.
  struct ImageToShow {
    Image image{};
    std::shared_ptr<const DecoderCamera> decoder{};
    uint32_t camera_id = 0;
  };
  ImageToShow TryGetImageToShow(int slot);

  // The take that the stream holds, or that it has just recorded.
  GrayscaleTakeBody GetTake() const;
  void SetTake(GrayscaleTakeBody take);
  // Loads or stores a take behind its header. False when a damaged file gave only the images in
  // front of the damage; throws when it gave nothing, and then changes nothing.
  bool Serialize(CMoCapArchive& archive);

  // Writes an AVI file for each camera of the take: the path for the first one, names made from it
  // for the others. Cameras without images that can be shown get none. Shows the user what went
  // wrong and returns the first such result; the other cameras' files are written all the same,
  // unless the user cancels.
  AviResult ExportAvi(
      const std::string& path, const ExportProgress& progress = [](double) {});

 protected:
  void WriteHead(CArchive& archive) override { GetTake().cameras.Store(archive); }
  void WriteRecord(const CGrayscaleFrameSet& record, CArchive& archive) override;

 private:
  // What has been seen of one camera.
  struct SlotState {
    int frame_counter = 1;  // frames since the last kept one
    bool has_new_image = false;
    int last_frame_id = 0;
    float last_time = 0;  // seconds
    // Of the camera in frame groups, once that isn't this slot any more; -1 when it has left.
    std::optional<int> group_slot;
  };
  // A camera that has left.
  struct AbsentCamera {
    GrayscaleCamera camera;
    bool is_shown = false;
    bool is_recorded = false;
  };

  // All of these under the lock.
  int FindSlot(uint32_t camera_id) const;
  SlotState& State(int slot);
  void NoteImages(const CGrayscaleFrameSet& set);
  void FollowTimecode();

  // With the slots that their frames have in groups.
  std::vector<std::pair<int, int>> TakeDueSlots();

  // All of it under the lock.
  GrayscaleCameraTable cameras_;
  std::vector<SlotState> states_;  // by slot, as far as there was anything to keep
  std::vector<AbsentCamera> absent_cameras_;
  bool timecode_tracking_ = false;
  Vistrel::sTimeCode timecode_;
};
