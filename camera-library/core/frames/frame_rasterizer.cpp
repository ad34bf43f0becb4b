/*
 * Draws a frame into a bitmap as layers: the grayscale image or black, then runs, blob circles,
 * blob numbers and texts, and at the end whatever the camera's own hook adds. A later layer paints
 * over the earlier ones, so the order of the calls in Frame::Rasterize decides what stays visible.
 * Blobs and runs carry sensor coordinates while the bitmap starts at the window's corner, so their
 * helpers subtract the window's left and top. Texts depend on the image width alone and ignore
 * where the window lies.
 */
#include <string>

#include "camera-library/core/frames/bitmap.h"
#include "camera-library/core/frames/bitmap_fonts.h"
#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/frames/pixel.h"
#include "camera-library/core/toolkit/text_format.h"

namespace Vistrel {
namespace {

constexpr int kWhite = 0xFFFFFF;
constexpr int kTextColor = 0xFFBEBE;
constexpr int kWarningColor = 0xFF8C8C;
constexpr int kLineHeight = 11;  // pixels

std::string ModeText(eVideoMode mode) {
  switch (mode) {
    case eVideoMode::kSegment:
      return "Segment Mode";
    case eVideoMode::kGrayscale:
      return "Grayscale Mode";
    case eVideoMode::kObject:
      return "Object Mode";
    case eVideoMode::kPrecision:
      return "Precision Mode";
    case eVideoMode::kMJPEG:
      return "MJPEG Mode";
    case eVideoMode::kNone:
      return "Unknown Mode";
    // Modes without a case above, such as kBitPacked and kInterleavedGrayscale, end up here and
    // show their number.
    default:
      return Core::Format("Unknown Mode (%d)", static_cast<int>(mode));
  }
}

void DrawBackground(Frame& frame, const Window& window, Bitmap& bitmap) {
  const int width = window.Width(), height = window.Height();
  const std::uint8_t* image = frame.GetGrayscaleData();
  // Rows are found by offset, so the buffer must match the window exactly: 640 x 200 needs 128000
  // bytes. Otherwise the bitmap is blacked out, since its old contents would show through.
  if (!frame.KeepsImage() || image == nullptr ||
      frame.GetGrayscaleDataSize() != std::size_t(width) * height) {
    bitmap.Clear(0);
    return;
  }
  for (int y = 0; y < height; ++y) {
    // The last x is inclusive, hence width - 1. Widening y before the multiplication keeps the
    // offset from overflowing an int.
    bitmap.HorizontalLineFrom8BitSource(0, y, width - 1, image + std::size_t(y) * width);
  }
}

void DrawSegments(Frame& frame, const Window::Edges& window, int colour, Bitmap& bitmap) {
  for (int i = 0; i < frame.SegmentCount(); ++i) {
    const Segment& run = *frame.GetSegment(i);
    // Both ends of a run belong to it. With a window at (20, 10), the run 30 to 39 in row 15 is
    // drawn from 10 to 19 in row 5.
    bitmap.HorizontalLine(run.startX - window.left, run.startY - window.top,
                          run.StopX() - window.left, colour);
  }
}

void DrawObjects(const Frame& frame, const Window::Edges& window, int colour, Bitmap& bitmap) {
  for (int i = 0; i < frame.ObjectCount(); ++i) {
    const cObject& object = *frame.Object(i);
    // Position and radius are cut to whole pixels separately: an area of 100 has a radius of 5.64
    // and is drawn with 5.
    bitmap.FillCircle(TruncateToPixel(object.X()) - window.left,
                      TruncateToPixel(object.Y()) - window.top, TruncateToPixel(object.Radius()),
                      colour);
  }
}

void DrawObjectNumbers(const Frame& frame, const Window::Edges& window, Bitmap& bitmap) {
  for (int i = 0; i < frame.ObjectCount(); ++i) {
    const cObject& object = *frame.Object(i);
    const std::string number = Core::Format("%d", i);
    // Half an advance per digit centres the number on the blob, so a second digit moves the start
    // further left by the same amount again.
    const int half_width = kSmallFont.advance / 2 * static_cast<int>(number.length());
    bitmap.Print(TruncateToPixel(object.X()) - window.left - half_width,
                 TruncateToPixel(object.Y()) - window.top - 3, number.c_str(), kWhite);
  }
}

// What the frame itself says, in a column on the left.
void DrawFrameTexts(const Frame& frame, const FrameCamera& camera, Bitmap& bitmap) {
  const auto print = [&](int y, const std::string& text, int colour = kTextColor) {
    bitmap.PrintMedium(16, y, text.c_str(), colour);
  };
  const eVideoMode type = frame.FrameType();
  const bool has_segments = type == eVideoMode::kSegment || type == eVideoMode::kPrecision;

  bitmap.PrintLarge(5, 5, ModeText(type).c_str(), kWhite);
  print(23, Core::Format("Data    %3.1fKB/s", camera.DataRate() / 1000));
  print(34, Core::Format("Time    %.2fs", frame.TimeStamp()));
  print(48, Core::Format("FrameID %03d", frame.FrameID()));
  int y = 59;
  if (type != eVideoMode::kGrayscale) {
    print(y, Core::Format("Objects %03d", frame.ObjectCount()));
    y += kLineHeight;
  }
  if (has_segments) {
    print(y, Core::Format("Segment %04d", frame.SegmentCount()));
    y += kLineHeight;
  }
  if (has_segments || type == eVideoMode::kObject) {
    print(y, Core::Format("Merge   %04d", frame.LinkCount()));
    // The double step leaves an empty row before the warnings. In segment mode Merge stands at 81,
    // so the warnings go to 103 and 114; in grayscale mode y is still 59.
    y += 2 * kLineHeight;
  }
  if (frame.IsEmpty()) print(y, "Empty Frame", kWarningColor);
  // The row is fixed whether or not "Empty Frame" was written above it, so y isn't advanced in
  // between.
  if (frame.IsInvalid()) print(y + kLineHeight, "Corrupt Frame", kWarningColor);
}

// What the camera says, aligned to the right edge of the image. Returns the y below the name.
int DrawCameraName(const std::string& name, int image_width, Bitmap& bitmap) {
  const int length = static_cast<int>(name.length());
  if (image_width >= 640) {
    bitmap.PrintLarge(image_width - kLargeFont.advance * length - 5, 5, name.c_str(), kWhite);
    // The caller goes on at this y, which leaves more room below the large font than the 19 does
    // below the medium one.
    return 23;
  }
  bitmap.PrintMedium(image_width - kMediumFont.advance * length - 5, 5, name.c_str(), kWhite);
  return 19;
}

void DrawCameraTexts(const FrameCamera& camera, int image_width, Bitmap& bitmap) {
  const auto print = [&](int y, const std::string& text) {
    // Right-aligned by character count: 13 characters of 8 pixels in a 640 pixel image start at
    // 640 - 104 - 15 = 521.
    const int x = image_width - kMediumFont.advance * static_cast<int>(text.length()) - 15;
    bitmap.PrintMedium(x, y, text.c_str(), kTextColor);
  };
  int y = DrawCameraName(camera.Name(), image_width, bitmap);
  if (camera.CustomFPGABits()) {
    print(y, Core::Format("%.1f%% Custom Bitstream", camera.CustomFPGABitDifference() * 100));
    y += kLineHeight;
  }
  print(y, CameraStateText(camera.State()));
  if (camera.CameraIDValid()) {
    // y moves only for lines that are written, so the three rows below hang under the last one.
    // With a bitstream line and an ID they stand at 59, 70 and 81 in a wide image; with neither,
    // in a narrow one, at 33, 44 and 55.
    y += kLineHeight;
    print(y, Core::Format("Camera ID %3d", camera.CameraID()));
  }
  print(y + 14, Core::Format("Exposure  %3d", camera.Exposure()));
  print(y + 25, Core::Format("Threshold %3d", camera.Threshold()));
  print(y + 36, Core::Format("Intensity %3d", camera.Intensity()));
}

}  // namespace

void Frame::Rasterize(Bitmap& bitmap) {
  FrameCamera nobody;  // stands in for the camera of a frame that has none
  FrameCamera& camera = camera_ != nullptr ? *camera_ : nobody;
  const Window window = camera.ImageWindow();
  const Window::Edges edges = window.Extents();

  DrawBackground(*this, window, bitmap);
  // In precision mode the runs would cover the gray values they were found in, so the image is
  // left bare.
  if (frame_type_ != eVideoMode::kPrecision) {
    DrawSegments(*this, edges, camera.ObjectColor(), bitmap);
  }
  if (frame_type_ == eVideoMode::kObject) {
    DrawObjects(*this, edges, camera.ObjectColor(), bitmap);
  }
  if (camera.MarkerOverlay()) DrawObjectNumbers(*this, edges, bitmap);
  if (camera.TextOverlay()) {
    camera.Health().Rasterize(bitmap);
    DrawFrameTexts(*this, camera, bitmap);
    DrawCameraTexts(camera, window.Width(), bitmap);
  }
  // Runs last and regardless of the overlay settings, so the camera can paint over everything
  // drawn before.
  camera.ModuleFrameRasterize(this, bitmap);
}

void Frame::Rasterize(int width, int height, int byte_span, int bits_per_pixel,
                      std::uint8_t* buffer) {
  // The cast to ColorDepth holds for these four values alone; any other depth leaves the buffer
  // untouched.
  switch (bits_per_pixel) {
    case Bitmap::kDepth8:
    case Bitmap::kDepth16:
    case Bitmap::kDepth24:
    case Bitmap::kDepth32: {
      Bitmap bitmap(width, height, byte_span, static_cast<Bitmap::ColorDepth>(bits_per_pixel),
                    buffer);
      Rasterize(bitmap);
      break;
    }
    default:
      break;
  }
}

}  // namespace Vistrel
