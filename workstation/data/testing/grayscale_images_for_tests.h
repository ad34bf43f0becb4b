#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/testing/grey_jpeg_scan_for_tests.h"
#include "camera-library/core/toolkit/bytes.h"
#include "workstation/data/greyscale/grayscale_frame.h"
#include "workstation/data/greyscale/grayscale_stream.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/testing/frame_groups_for_tests.h"
#include "workstation/data/testing/scripts_for_tests.h"

// Runs grayscale_take_format_for_tests.py, which knows the .grs format by itself.
inline std::string AskGrayscaleTakeFormat(const std::string& arguments) {
  return RunScript("grayscale_take_format_for_tests.py", arguments);
}

// The device behind a camera's frames, with images of any size.
class ImageDevice : public Vistrel::FrameCamera {
 public:
  ImageDevice(int serial, int width, int height, int revision = 11)
      : serial_(serial), revision_(revision) {
    window_.SetExtents(0, 0, width - 1, height - 1);
  }
  int Serial() const override { return serial_; }
  int Revision() const override { return revision_; }
  int CameraID() const override { return 5; }
  bool CameraIDValid() const override { return true; }
  Vistrel::Window ImageWindow() const override { return window_; }
  int Width() const { return window_.Width(); }
  int Height() const { return window_.Height(); }

 private:
  int serial_;
  int revision_;
  Vistrel::Window window_;
};

// A camera of the workstation whose device can compress its images.
class CompressingCamera : public CCameraBase, public ImageSource {
 public:
  explicit CompressingCamera(const ImageDevice& device) : CCameraBase(device.Serial()) {
    image_width = device.Width();
    image_height = device.Height();
  }
  bool SupportsMJPEG() const override { return true; }
  DecoderCamera::Model GetDecoderModel() const override {
    return {11, GetId(), image_width, image_height};
  }
};

// Each camera has a pattern of its own that moves from image to image.
inline uint8_t TestPixel(int camera, int image, int x, int y) {
  return static_cast<uint8_t>(camera * 50 + (camera % 2 == 0 ? x : y) + image);
}

inline void SetRawImage(Vistrel::Frame& frame, ImageDevice& device, int camera, int image) {
  frame.SetCamera(&device);
  frame.SetFrameType(eVideoMode::kGrayscale);
  std::vector<uint8_t> pixels;
  for (int y = 0; y < device.Height(); ++y) {
    for (int x = 0; x < device.Width(); ++x) pixels.push_back(TestPixel(camera, image, x, y));
  }
  frame.PrepareFrameBuffer(pixels.size(), false);
  frame.FillFrameBuffer(pixels);
}

// What a compressed image of this level (8 to 15) is everywhere.
constexpr int CompressedGrey(int level) { return 128 + level; }

// The packet in which devices of revision 11 send it.
inline void SetCompressedImage(Vistrel::Frame& frame, ImageDevice& device, int level) {
  constexpr uint16_t kImagePacket = 0x1003;
  constexpr uint8_t kStandardQuality = 2;
  frame.SetCamera(&device);
  frame.SetFrameType(eVideoMode::kMJPEG);
  std::vector<uint8_t> packet(25);
  WriteLittle(packet, 0, kImagePacket);
  WriteLittle(packet, 20, frame.FrameID());
  packet[24] = kStandardQuality;
  const std::vector<uint8_t> scan = GreyJpegScan(device.Width(), device.Height(), level);
  packet.insert(packet.end(), scan.begin(), scan.end());
  frame.FillPacketData(packet);
}
