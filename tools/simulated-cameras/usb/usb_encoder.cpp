#include "tools/simulated-cameras/usb/usb_encoder.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <initializer_list>
#include <numeric>

#include "tools/simulated-cameras/frame_encoder.h"
#include "tools/simulated-cameras/mjpeg.h"

namespace simulated_cameras {
namespace {

constexpr int kHeaderCheck = 0xAA;

// The low byte of each.
void AppendEach(Bytes& bytes, std::initializer_list<long> values) {
  for (const long value : values) bytes.push_back(static_cast<std::uint8_t>(value));
}

void AppendAll(Bytes& bytes, ByteView more) { bytes.insert(bytes.end(), more.begin(), more.end()); }

void AppendHeaderCheck(Bytes& header) {
  AppendEach(header, {std::accumulate(header.begin(), header.end(), kHeaderCheck, std::bit_xor())});
}

int MovedBit(int value, int from, int to) { return (value >> from & 1) << to; }

ByteView PixelsOf(const SpotImage& image, PixelRun run) {
  return image.pixels().subspan(static_cast<std::size_t>(run.row) * image.width() + run.first,
                                run.last - run.first + 1);
}

// ---- Segments ----

// The bits above the low bytes take turns in the fourth byte, the lowest ones at its low end.
void AppendRisingRecord(Bytes& payload, int row, int start, int stop) {
  const int high = MovedBit(stop, 8, 0) | MovedBit(start, 8, 1) | MovedBit(row, 8, 2) |
                   MovedBit(stop, 9, 3) | MovedBit(start, 9, 4) | MovedBit(row, 9, 5) |
                   MovedBit(stop, 10, 6) | MovedBit(start, 10, 7);
  AppendEach(payload, {row, start, stop, high});
}

// As the head trackers have it: the lowest ones at its high end.
void AppendFallingRecord(Bytes& payload, int row, int start, int stop) {
  const int high = MovedBit(start, 8, 7) | MovedBit(stop, 8, 6) | MovedBit(row, 8, 5) |
                   MovedBit(start, 9, 4) | MovedBit(stop, 9, 3) | MovedBit(row, 9, 2) |
                   MovedBit(start, 10, 1) | MovedBit(stop, 10, 0);
  AppendEach(payload, {row, start, stop, high});
}

// The half pixels between the places where the brightness crosses the outline's level. The middle
// of column 0 has the number `origin`.
Bytes HalfPixelSegments(const SpotImage& image, double origin) {
  constexpr std::uint8_t kLevel = SpotImage::outline_level();
  const auto beyond = [](double inner, double outer) { return (inner - kLevel) / (inner - outer); };
  Bytes payload;
  for (const PixelRun& run : image.Runs(kLevel)) {
    // No spot touches the image's border.
    const ByteView pixels = PixelsOf(image, {run.row, run.first - 1, run.last + 1});
    const double left = run.first - beyond(pixels[1], pixels.front());
    const double right = run.last + beyond(pixels[pixels.size() - 2], pixels.back());
    const int start = static_cast<int>(std::ceil(2 * left + origin));
    const int stop = static_cast<int>(std::floor(2 * right + origin));
    if (start <= stop) AppendRisingRecord(payload, run.row, start, stop);
  }
  return payload;
}

Bytes WindowSegments(const SpotImage& image, const ImageWindow& window) {
  Bytes payload;
  for (const PixelRun& run : image.Runs(SpotImage::outline_level())) {
    AppendRisingRecord(payload, run.row - window.top, run.first - window.left,
                       run.last - window.left);
  }
  return payload;
}

// The imager counts from a corner outside the image, and `steps` times for each pixel of a row.
Bytes TrackerSegments(const SpotImage& image, int first_row, int first_step, int steps) {
  Bytes payload;
  for (const PixelRun& run : image.Runs(SpotImage::outline_level())) {
    AppendFallingRecord(payload, first_row + run.row, first_step + steps * run.first,
                        first_step + steps * (run.last + 1) - 1);
  }
  return payload;
}

Bytes BitPackedSegments(const SpotImage& image, const ImageWindow& window) {
  constexpr int kDark = SpotImage::dark_level();
  constexpr int kLongest = 64;  // pixels; the sums of more might not fit
  Bytes payload;
  for (const PixelRun& run : image.Runs(kDark + 1)) {
    for (int first = run.first; first <= run.last; first += kLongest) {
      const int last = std::min(run.last, first + kLongest - 1);
      std::uint64_t length = 0, column_sum = 0, weight_sum = 0;
      for (const int pixel : PixelsOf(image, {run.row, first, last})) {
        const int weight = (pixel - kDark) * 255 / (255 - kDark);
        column_sum += weight * length++;
        weight_sum += weight;
      }
      const std::uint64_t x = first - window.left, y = run.row - window.top;
      AppendBigEndian(payload, x << 54 | y << 45 | length << 35 | column_sum << 15 | weight_sum, 8);
    }
  }
  return payload;
}

// ---- Objects and precision runs ----

// Sums over half pixels, as the camera's own blob detection makes them, and no links between them.
Bytes SummedObjects(std::span<const Sighting> sightings) {
  constexpr long kLightest = 16;     // whole sums of less would be too coarse for a centroid
  constexpr long kHeaviest = 13000;  // the sum of x still has 24 bits
  Bytes payload;
  Append16(payload, static_cast<std::uint16_t>(sightings.size()));
  Append16(payload, 0);
  for (const Sighting& sighting : sightings) {
    const long weight = std::clamp(std::lround(2 * sighting.area), kLightest, kHeaviest);
    const long x = std::lround(2 * sighting.centre.x * weight);
    const long y = std::lround(sighting.centre.y * weight);
    AppendEach(payload, {x >> 8, x >> 16, y >> 16, x, y, y >> 8, weight, weight >> 8});
  }
  return payload;
}

Bytes PrecisionRuns(const SpotImage& image, const UsbFormat& format, bool wide_positions) {
  Bytes payload{format.threshold, 0, 0, 0};
  for (const PixelRun& run : image.Runs(1)) {
    const int x = run.first - format.window.left, y = run.row - format.window.top;
    if (wide_positions) {
      AppendEach(payload, {x, x >> 8, y, y >> 8});
    } else {
      AppendEach(payload, {x, y, x >> 8 | MovedBit(y, 8, 2)});
    }
    AppendAll(payload, PixelsOf(image, run));
    payload.push_back(0);
  }
  return payload;
}

// ---- Pictures ----

// Every so many pixels of the window, from its upper left one on.
void AppendPixels(Bytes& bytes, const SpotImage& image, const ImageWindow& window, int column_step,
                  int row_step) {
  for (int row = window.top; row <= window.bottom; row += row_step) {
    const ByteView pixels = PixelsOf(image, {row, window.left, window.right});
    if (column_step == 1) {
      AppendAll(bytes, pixels);
      continue;
    }
    for (std::size_t i = 0; i < pixels.size(); i += column_step) bytes.push_back(pixels[i]);
  }
}

Bytes DecimatedPicture(const SpotImage& image, const ImageWindow& window, int decimation) {
  const int step = decimation == 2 || decimation == 4 ? decimation : 1;
  const auto down = [step](int value) { return value / step * step; };
  const ImageWindow cells{down(window.left), down(window.top), down(window.right + 1) - 1,
                          down(window.bottom + 1) - 1};
  Bytes picture;
  AppendPixels(picture, image, cells, step, step);
  return picture;
}

// ---- Frames ----

// A zero word ends the frame, which may take several transfers.
std::vector<Bytes> TrackerTransfers(Bytes words) {
  constexpr std::size_t kBlockSize = 64, kWordBytesInBlock = 60, kTransferSize = 4 * kBlockSize;
  constexpr int kFrameDataFlag = 0x10;
  words.resize(words.size() + 4);
  std::vector<Bytes> transfers;
  for (std::size_t at = 0; at < words.size(); at += kWordBytesInBlock) {
    if (transfers.empty() || transfers.back().size() == kTransferSize) transfers.emplace_back();
    Bytes& transfer = transfers.back();
    const std::size_t end = transfer.size() + kBlockSize;
    const std::size_t size = std::min(kWordBytesInBlock, words.size() - at);
    AppendEach(transfer, {static_cast<long>(2 + size), kFrameDataFlag});
    AppendAll(transfer, ByteView(words).subspan(at, size));
    transfer.resize(end);
  }
  return transfers;
}

Bytes GoshawkPacket(std::uint32_t counter, const Bytes& segments) {
  constexpr int kFooterCheck = 0x0F;
  Bytes packet;
  AppendEach(packet, {0, 0, counter ^ kHeaderCheck, counter});
  AppendAll(packet, segments);
  AppendEach(packet, {0, 0, counter ^ kFooterCheck, counter, 0, 0, 0, 0});
  return packet;
}

Bytes NodwisePacket(UsbVideo video, std::uint32_t counter, const Bytes& payload) {
  Bytes packet;
  AppendEach(packet, {counter, 0, static_cast<long>(video)});
  AppendHeaderCheck(packet);
  AppendAll(packet, payload);
  AppendBigEndian(packet, payload.size(), 4);
  return packet;
}

}  // namespace

UsbVideo UsbEncoder::VideoFor(int wanted) const {
  using enum UsbVideo;
  const auto among = [wanted](std::initializer_list<UsbVideo> formats) {
    for (const UsbVideo format : formats) {
      if (static_cast<int>(format) == wanted) return format;
    }
    return kSegments;
  };
  switch (model_.family) {
    case UsbFamily::kNodwise:
      return among({kInterleaved, kPrecision, kBitPacked});
    case UsbFamily::kKestrel:
      return among({kGreyscale, kObjects, kPrecision});
    case UsbFamily::kKestrelR2:
    case UsbFamily::kBar:
      return among({kGreyscale, kObjects, kPrecision, kMjpeg});
    case UsbFamily::kOsprey:
      return among({kGreyscale, kObjects, kInterleaved, kPrecision, kOspreyMjpeg});
    default:
      return kSegments;
  }
}

std::vector<Bytes> UsbEncoder::Encode(const UsbFormat& format, std::uint32_t counter,
                                      std::span<const Sighting> sightings) {
  const UsbVideo video = VideoFor(format.video);
  if (video == UsbVideo::kObjects) {
    const bool osprey = model_.family == UsbFamily::kOsprey;
    return {KestrelPacket(video, format, counter,
                          osprey ? EncodeObjects(sightings) : SummedObjects(sightings))};
  }

  using enum UsbVideo;
  const bool picture =
      video == kGreyscale || video == kInterleaved || video == kMjpeg || video == kOspreyMjpeg;
  const double light = picture ? light_ : 0;
  if (!image_ || image_->light() != light) image_.emplace(model_.width, model_.height, light);
  image_->Clear();
  for (const Sighting& sighting : sightings) image_->Draw(sighting);
  switch (model_.family) {
    case UsbFamily::kWholePixelTracker:
      return TrackerTransfers(TrackerSegments(*image_, 12, 42, 1));
    case UsbFamily::kHalfPixelTracker:
      return TrackerTransfers(TrackerSegments(*image_, 11, 74, 2));
    case UsbFamily::kGoshawk:
      return {GoshawkPacket(counter, HalfPixelSegments(*image_, 0))};
    case UsbFamily::kNodwise:
      return {NodwisePacket(video, counter, NodwisePayload(video, format))};
    default:
      return {KestrelPacket(video, format, counter, KestrelPayload(video, format))};
  }
}

Bytes UsbEncoder::KestrelPayload(UsbVideo video, const UsbFormat& format) {
  const bool osprey = model_.family == UsbFamily::kOsprey;
  ImageWindow window = format.window;
  Bytes payload;
  switch (video) {
    case UsbVideo::kGreyscale:
      return DecimatedPicture(*image_, window, format.greyscale_decimation);
    case UsbVideo::kPrecision:
      return PrecisionRuns(*image_, format, osprey);
    case UsbVideo::kInterleaved: {
      constexpr int kPhases = 8;
      const int phase = interleaved_packets_++ % kPhases;
      AppendEach(payload, {phase, 0, 0, 0});
      window.top += phase;
      AppendPixels(payload, *image_, window, 1, kPhases);
      return payload;
    }
    case UsbVideo::kMjpeg:  // always the whole image
      return EncodeMjpegScan(image_->pixels(), model_.width, model_.height,
                             QuantisationFor(format.mjpeg_quality));
    case UsbVideo::kOspreyMjpeg:
      AppendPixels(payload, *image_, window, 1, 1);
      return EncodeMjpegScan(payload, window.width(), window.height(),
                             QuantisationFor(format.mjpeg_quality));
    default:
      // The halves of column 0 have the numbers 1 and 2.
      return osprey ? WindowSegments(*image_, window) : HalfPixelSegments(*image_, 1.5);
  }
}

Bytes UsbEncoder::NodwisePayload(UsbVideo video, const UsbFormat& format) {
  switch (video) {
    case UsbVideo::kPrecision:
      return PrecisionRuns(*image_, format, false);
    case UsbVideo::kBitPacked:
      return BitPackedSegments(*image_, format.window);
    case UsbVideo::kInterleaved: {
      constexpr int kRowPhases = 3, kColumnPhases = 64;
      const int phase = interleaved_packets_++ % (kRowPhases * kColumnPhases);
      const ImageWindow rest{phase % kColumnPhases, phase / kColumnPhases, model_.width - 1,
                             model_.height - 1};
      Bytes payload;
      AppendEach(payload, {rest.top << 6 | rest.left});
      AppendPixels(payload, *image_, rest, kColumnPhases, kRowPhases);
      return payload;
    }
    default:
      return TrackerSegments(*image_, 0, 0, 2);
  }
}

Bytes UsbEncoder::KestrelPacket(UsbVideo video, const UsbFormat& format, std::uint32_t counter,
                                const Bytes& payload) const {
  int type = static_cast<int>(video);
  if (video == UsbVideo::kMjpeg) type |= format.mjpeg_quality << 7;
  if (video == UsbVideo::kOspreyMjpeg) type |= format.mjpeg_quality << 6;
  Bytes packet;
  packet.reserve(payload.size() + 12);
  AppendEach(packet, {number_, type, 0, 0});
  AppendBigEndian(packet, counter, 3);
  AppendHeaderCheck(packet);
  AppendAll(packet, payload);
  AppendBigEndian(packet, packet.size(), 4);
  return packet;
}

// Only revision 21 has all four tables; the others have the two finer ones.
int UsbEncoder::QuantisationFor(int quality) const {
  if (model_.revision == 21) return quality;
  return 2 + (model_.family == UsbFamily::kOsprey ? quality / 2 : quality);
}

}  // namespace simulated_cameras
