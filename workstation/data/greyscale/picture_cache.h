#pragma once

#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>
#include <thread>

#include "workstation/data/greyscale/grayscale_stream.h"

// The latest picture of each camera, for all windows that show it. A compressed image is decoded
// once, on a thread of the cache's own, and only when somebody has asked for it; images that come
// faster than that are skipped. Any thread may call anything, and nothing waits for the decoding.
class PictureCache {
 public:
  // Of the stream's current image when that is ready, else the camera's one before; without pixels
  // when there was none. The pixels are the same object for as long as the picture is the same.
  GrayscalePicture GetPicture(CGrayscaleFrameStream& stream, int slot);
  // What the slot has shown so far is never shown again.
  void Forget(int slot);
  void ForgetAll();

 private:
  using ImageToShow = CGrayscaleFrameStream::ImageToShow;
  struct Entry {
    ImageToShow wanted;
    bool is_due = false;
    uint64_t era = 0;  // a picture that was begun in another one is dropped
    GrayscalePicture picture;
  };

  void DecodeWhatIsDue(std::stop_token stop);

  std::mutex lock_;
  std::condition_variable_any work_came_;
  std::map<int, Entry> entries_;  // by slot; none is ever removed
  std::jthread decoder_;          // begins with the first compressed image
};
