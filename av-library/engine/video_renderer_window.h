// The end of the picture's way: scales it and draws it into a child of the owner window.
#pragma once

#include <mutex>

#include "av-library/common/gstreamer.h"
#include "av-library/common/x_connection.h"

namespace mediaweave {

// The place of a picture in a client rectangle: as large as fits, in the source's proportions.
AVRect FitPicture(PictureSize source, const AVRect& client);

class VideoRendererWindow {
 public:
  // Without an X11 window the pictures are timed all the same, and dropped. A device's get a queue,
  // so that a slow display costs the recording no frame.
  VideoRendererWindow(uintptr_t owner, bool is_live);
  // Before the object goes and when nothing streams; X ends a process that draws into a dead
  // window.
  void Close();

  // All of it as one filter; null when something isn't installed.
  GstElement* Filter() const { return filter_.get(); }
  GstElement* Sink() const { return sink_.get(); }
  // The picture gets `size` from the next frame on, and `place` cuts it. True when that changed.
  bool Place(const AVRect& place, PictureSize size);
  // Draws the last picture once more, in the size that it has now. For a device that is stopped,
  // from which no other one comes.
  void DrawAgain();
  void Repaint();

 private:
  // An interlaced picture has half of its lines in each field, and the scaler needs one in both.
  static constexpr PictureSize kLeastSize{2, 2};

  void SetSize();

  Ref<GstElement> filter_;
  Ref<GstElement> scaler_;
  Ref<GstElement> size_filter_;
  Ref<GstElement> converter_;
  Ref<GstElement> sink_;
  std::unique_ptr<XConnection> connection_;
  uintptr_t frame_ = 0;
  uintptr_t picture_ = 0;  // inside the frame
  PictureSize size_ = kLeastSize;
  std::mutex last_picture_lock_;
  Ref<GstSample> last_picture_;  // of a device, unscaled; under the lock
};

}  // namespace mediaweave
