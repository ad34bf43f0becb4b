/*
 * Turns packet bytes into runs, blobs and grey images. For precision frames the order matters:
 * ErasePrecisionImage blackens and sizes the image, ReadPrecisionRecords draws into it and lists
 * the runs, and RefineCentroids reads the grey values back once the blobs exist. All three index
 * the image by the window's width, so they must get the same window for one frame. The list of
 * drawn records links one frame to the next, since it tells the eraser what to blacken.
 */
#include "camera-library/devices/blob_decoding.h"

#include <algorithm>
#include <array>
#include <span>

namespace Vistrel {
namespace {

// The weight rises linearly from 0 at grey 32 to 255 at grey 255, with fractions cut off: grey 143
// gives 111 / 223 * 255, so 126.
constexpr std::array<int, 256> kPrecisionWeights = [] {
  constexpr int kNoiseFloor = 32;  // below this grey value a pixel carries nothing but noise
  std::array<int, 256> weights{};
  for (int value = kNoiseFloor; value < 256; ++value) {
    weights[value] =
        static_cast<int>(static_cast<double>(value - kNoiseFloor) / (255 - kNoiseFloor) * 255);
  }
  return weights;
}();

void SetPrecisionRun(Segment& run, std::size_t x, std::size_t y, std::size_t length) {
  constexpr std::size_t kLongestRun = 30000;  // a run counts its pixels in 16 bits
  const int first = static_cast<int>(x);
  // The end is inclusive, so a run of 3 pixels from column 10 ends at 12.
  run.SetSegment(first, static_cast<int>(y),
                 first + static_cast<int>(std::min(length, kLongestRun)) - 1);
}

}  // namespace

// The last byte supplies bits 8 and 9 of all three numbers, and bit 10 of both ends. With flags
// 0x82 and a second byte of 5, start is 5 + 256 + 1024 = 1285. The record must hold at least four
// bytes.
RunRecord ReadRunRecord(Bytes record) {
  const auto high_bit = [flags = record[3]](int bit, int weight) {
    return (flags >> bit & 1) << weight;
  };
  return {.y = record[0] | high_bit(2, 8) | high_bit(5, 9),
          .start = record[1] | high_bit(1, 8) | high_bit(4, 9) | high_bit(7, 10),
          .stop = record[2] | high_bit(0, 8) | high_bit(3, 9) | high_bit(6, 10)};
}

void ReadObjectRecords(Frame& frame, Bytes records) {
  constexpr std::size_t kRecordSize = 20;
  constexpr int kDivisor = 1024;
  constexpr float kAreaUnit = 255;
  // An incomplete record at the end is dropped: 50 bytes give two blobs.
  const int count = static_cast<int>(
      std::min(records.size() / kRecordSize, static_cast<std::size_t>(Frame::kMaxObjects)));
  for (int i = 0; i < count; ++i) {
    const Bytes record = records.subspan(i * kRecordSize, kRecordSize);
    // The area arrives as an integer in 255ths, so 2550 means 10.
    const float area = static_cast<float>(ReadLittle<std::int32_t>(record, 12)) / kAreaUnit;
    cObject& object = *frame.Object(i);
    object.Clear();
    object.SetObject(ReadLittle<float>(record, 0), ReadLittle<float>(record, 4), area, kDivisor);
    object.SetRoundness(ReadLittle<float>(record, 8));
  }
  frame.SetObjectCount(count);
}

int PrecisionWeight(std::uint8_t value) { return kPrecisionWeights[value]; }

// Blackens the listed records one by one, then prepares the buffer for the window. The old draw
// list must still be there, which is why this comes before the frame is cleared.
void ErasePrecisionImage(Frame& frame, const Window& window) {
  const std::size_t width = window.Width();
  // A full list may lack some of what was drawn.
  const int drawn = frame.DrawSegmentCount();
  if (frame.FrameType() == eVideoMode::kPrecision && !frame.IsInvalid() &&
      drawn < Frame::kMaxSegments) {
    const std::span<std::uint8_t> image(frame.GetLateDecodeBuffer(), frame.GetGrayscaleDataSize());
    for (int i = 0; i < drawn; ++i) {
      const Segment& run = *frame.GetDrawSegment(i);
      // A listed record may reach past its row, and in the last row past the image, so both its
      // start and its length are cut to the buffer.
      const std::size_t begin = std::min(run.startY * width + run.startX, image.size());
      const std::size_t length =
          std::min(static_cast<std::size_t>(run.length), image.size() - begin);
      std::ranges::fill(image.subspan(begin, length), 0);
    }
    // The flag may be set because each listed record is now zero; ReadPrecisionRecords takes it
    // back when it draws.
    frame.SetGrayscaleClear(true);
  }
  frame.PrepareFrameBuffer(width * window.Height(), true);
  frame.ClearGrayscale();
}

PrecisionOverflow ReadPrecisionRecords(Frame& frame, const Window& window, Bytes records,
                                       int threshold, const PrecisionFormat& format) {
  const std::size_t position_size = format.packed_position ? 3 : 4;
  const std::size_t width = window.Width(), height = window.Height();
  // Unused columns still count in the row stride, but nothing is drawn or searched there.
  const std::size_t used_width = width - std::min<std::size_t>(format.unused_columns, width);
  std::uint8_t* const image = frame.GetLateDecodeBuffer();
  int segments = 0, listed = 0;
  bool closed_by_pixel = false;

  // A position without at least one grey value after it is not a record.
  while (records.size() > position_size && segments < Frame::kMaxSegments &&
         !(format.limits_records && listed == Frame::kMaxSegments)) {
    // In the packed form the third byte holds two high bits of the column and, above them, one of
    // the row: 0x10, 0x20, 0x05 is column 272, row 288.
    const std::size_t x = format.packed_position ? records[0] | (records[2] & 3) << 8
                                                 : ReadLittle<std::uint16_t>(records, 0);
    const std::size_t y = format.packed_position ? records[1] | (records[2] >> 2 & 1) << 8
                                                 : ReadLittle<std::uint16_t>(records, 2);
    records = records.subspan(position_size);
    // This check keeps the copy below inside the image.
    if (x >= width || y >= height) break;

    // Without a closing 0 the record extends to the end of the packet.
    const std::size_t length = std::ranges::find(records, 0) - records.begin();
    const std::size_t read = std::min(length + 1, records.size());  // with the closing 0
    const std::size_t in_row = std::min(read, used_width - std::min(x, used_width));
    // The closing 0 is not copied, so it can't darken a pixel that another record has drawn.
    std::copy_n(records.begin(), std::min(in_row, length), image + y * width + x);
    // With threshold 50, the values 60 70 20 80 0 at column 100 make a run of two pixels at 100
    // and one of a single pixel at 103.
    for (std::size_t i = 0; i < in_row && segments < Frame::kMaxSegments;) {
      if (records[i] <= threshold) {
        ++i;
        continue;
      }
      const std::size_t start = i;
      while (i < in_row && records[i] > threshold) ++i;
      closed_by_pixel = i < in_row;
      // A run that is still open at the row's end has the length that the device reported.
      SetPrecisionRun(*frame.GetSegment(segments++), x + start, y,
                      (closed_by_pixel ? i : length) - start);
    }
    // The listed length includes the closing 0 and ignores the row's end. Once the list is full,
    // further records are drawn but not listed, and ErasePrecisionImage then doesn't rely on the
    // list.
    if (listed < Frame::kMaxSegments) SetPrecisionRun(*frame.GetDrawSegment(listed++), x, y, read);
    records = records.subspan(read);
  }
  frame.SetSegmentCount(segments);
  frame.SetDrawSegmentCount(listed);
  frame.SetGrayscaleClear(false);
  if (segments < Frame::kMaxSegments) return PrecisionOverflow::kNone;
  // The flag still describes the last run made. The closing 0 counts as a pixel that closes a run.
  return closed_by_pixel ? PrecisionOverflow::kInsideRecord : PrecisionOverflow::kAtRecordEnd;
}

void RefineCentroids(Frame& frame, const Window& window, int threshold,
                     const RefinementLimits& limits) {
  constexpr int kMargin = 2;  // a pixel's neighbourhood reaches this far
  constexpr int kDivisor = 255;
  const int width = window.Width(), height = window.Height();
  const std::uint8_t* const image = frame.GetLateDecodeBuffer();

  // Looks at the 5 by 5 pixels around a position. The caller must keep two pixels away from each
  // border, or the reads would leave the image.
  const auto beside_bright_pixel = [&](int x, int y) {
    for (int row = y - kMargin; row <= y + kMargin; ++row) {
      const std::uint8_t* const first = image + row * width + x - kMargin;
      if (std::any_of(first, first + 2 * kMargin + 1,
                      [=](int value) { return value >= threshold; })) {
        return true;
      }
    }
    return false;
  };
  const int seen = std::min(frame.ObjectCount(), limits.most_seen);
  int refined = 0;
  for (int i = 0; i < seen && refined < limits.most_refined; ++i) {
    cObject& object = *frame.Object(i);
    // Larger blobs are passed over without using up the allowance for refined ones, though they do
    // count as seen.
    if (!(object.Area() < limits.area)) continue;
    ++refined;
    const int left = std::max(object.Left() - kMargin, kMargin);
    // At a width of 640 the last column is 637, whose neighbourhood ends exactly at 639.
    const int right = std::min(object.Right() + kMargin + 1, width - kMargin - 1);
    const int top = std::max(object.Top() - kMargin, kMargin);
    const int bottom = std::min(object.Bottom() + kMargin + 1, height - kMargin - 1);
    // The rectangle around a long thin blob may hold much more than the blob itself.
    std::int64_t x_sum = 0, y_sum = 0, weight = 0;
    for (int y = top; y <= bottom; ++y) {
      for (int x = left; x <= right; ++x) {
        const std::uint8_t value = image[y * width + x];
        // A pixel above the threshold counts at once. A dimmer one needs a bright neighbour, and
        // one equal to the threshold passes because the search includes the pixel itself.
        if (value == 0 || (value <= threshold && !beside_bright_pixel(x, y))) continue;
        const int w = kPrecisionWeights[value];
        // Weights of 255 at column 10 and 126 at column 11 sum to 3936 over 381, a centroid of
        // about 10.33.
        x_sum += x * w;
        y_sum += y * w;
        weight += w;
      }
    }
    // A blob at the very edge or darker than the noise floor keeps the centroid of its runs.
    if (weight > 0) object.SetSums(x_sum, y_sum, weight, kDivisor);
  }
}

}  // namespace Vistrel
