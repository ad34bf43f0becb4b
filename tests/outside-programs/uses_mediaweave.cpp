// uses-mediaweave VIDEO FRAME: goes to one frame of a video, and prints what came.
#include <cstdio>
#include <cstdlib>

#include "av-library/av_device.h"

namespace {

class NoWindow : public AVWindow {
  uintptr_t GetNativeHandle() override { return 0; }
  AVRect GetClientRect() override { return {}; }
  void PostMessage(AVMessage) override {}
  void ShowPropertyPages(const std::string&, std::vector<AVProperty>) override {}
};

// The untyped pointer is the one given to SetFrameCallback and must point to an AVRect; a later
// frame overwrites the size of an earlier one.
void OnFrame(double, unsigned char*, long, int width, int height, void* seen) {
  *static_cast<AVRect*>(seen) = {0, 0, width, height};
}

}  // namespace

int main(int, char** arguments) {
  NoWindow window;
  AVRect seen;
  AVDevice device;
  device.Initialize(&window);
  device.SetFrameCallback(OnFrame, &seen);
  // The source comes first, as || skips the jump when it fails. Text that isn't a number counts as
  // frame 0.
  if (!device.SetSource(arguments[1]) || !device.SetCurrentFrame(std::atol(arguments[2]))) {
    return EXIT_FAILURE;
  }
  std::printf("%dx%d\n", seen.Width(), seen.Height());
  std::printf("%ld of %ld\n", device.GetCurrentFrame(), device.GetFrameCount());
}
