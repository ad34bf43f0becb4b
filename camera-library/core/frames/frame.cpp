/*
 * Manages what a Frame holds: fixed arrays of blobs and runs that point at one another, an image,
 * a packet copy and timing data. Clear readies a frame, HouseKeeping tidies it after decoding, and
 * the last Release hands it back to the camera. Because of the inner pointers, copying a frame
 * means relocating them into the new arrays. Readers of the image pass through DecodeLate, which
 * decodes a postponed MJPEG packet once under late_decode_mutex_; copying takes the source's lock
 * too.
 */
#include "camera-library/core/frames/frame.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>

#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/frames/pixel.h"
#include "camera-library/core/toolkit/library_clock.h"

namespace Vistrel {
namespace {

// The element of `to` that corresponds to `element` of `from`; null for an element of neither.
template <typename T, std::size_t N>
T* Relocate(const T* element, const std::array<T, N>& from, std::array<T, N>& to) {
  // std::less orders unrelated pointers too, where the result of a plain < would be unspecified.
  constexpr std::less<const T*> before;
  if (before(element, from.data()) || !before(element, from.data() + N)) return nullptr;
  return to.data() + (element - from.data());
}

// Sum of the brightness steps between neighbouring pixels in a row or a column.
int SumOfSteps(const std::uint8_t* first, std::ptrdiff_t stride, int pixel_count) {
  int sum = 0;
  for (int i = 1; i < pixel_count; ++i) {
    sum += std::abs(first[i * stride] - first[(i - 1) * stride]);
  }
  return sum;
}

}  // namespace

Frame::Frame() {
  for (cObject& object : objects_) object.SetFrameRef(this);
}

Frame::~Frame() = default;

void Frame::Clear() {
  invalid_ = false;
  object_count_ = segment_count_ = link_count_ = draw_segment_count_ = 0;
  // Holders aren't waited for, so a frame that somebody still holds must not be cleared. Camera,
  // focus value and lock data stay as they were.
  ref_count_ = 0;
  frame_id_ = 0;
  frame_type_ = eVideoMode::kSegment;
  sync_info_ = 0;
  time_code_word_ = sub_frame_ = 0;
  mjpeg_quality_ = 0;
  late_decode_done_ = false;
  packet_.clear();
  time_stamp_ = LibraryTime();
}

void Frame::CopyContentsFrom(const Frame& other) {
  // FillPacketData empties packet_ before it reads its argument, so a frame can't be copied onto
  // itself.
  if (this == &other) return;
  CopyBlobsFrom(other);

  frame_id_ = other.frame_id_;
  invalid_ = other.invalid_;
  frame_type_ = other.frame_type_;
  time_stamp_ = other.time_stamp_;
  focus_value_ = other.focus_value_;
  mjpeg_quality_ = other.mjpeg_quality_;
  sync_info_ = other.sync_info_;
  time_code_word_ = other.time_code_word_;
  sub_frame_ = other.sub_frame_;
  time_code_flag_ = other.time_code_flag_;
  sync_input_periods_ = other.sync_input_periods_;
  lock_source_ = other.lock_source_;
  lock_period_ = other.lock_period_;
  sync_rates_updated_ = other.sync_rates_updated_;

  FillPacketData(other.packet_);
  // Waits for a decode in progress, so that the image and late_decode_done_ fit together. An image
  // not decoded yet stays so in the copy, which then depends on its own camera for it.
  std::lock_guard guard(other.late_decode_mutex_);
  grayscale_ = other.grayscale_;
  grayscale_clear_ = other.grayscale_clear_;
  late_decode_done_ = other.late_decode_done_;
}

void Frame::CopyBlobsFrom(const Frame& other) {
  object_count_ = other.object_count_;
  segment_count_ = other.segment_count_;
  link_count_ = other.link_count_;
  draw_segment_count_ = other.draw_segment_count_;

  // All objects and links, because partial ones behind the count are still referred to.
  objects_ = other.objects_;
  // The assignment above copied pointers into the other frame. One that isn't found in the array
  // searched becomes null rather than keep pointing there.
  for (cObject& object : objects_) {
    object.frame = this;
    object.segmentHead = Relocate(object.segmentHead, other.segments_, segments_);
    object.segmentTail = Relocate(object.segmentTail, other.segments_, segments_);
    object.aggregationObject = Relocate(object.aggregationObject, other.objects_, objects_);
  }
  for (int i = 0; i < kMaxLinks; ++i) {
    links_[i].SetLink(Relocate(other.links_[i].GetMaster(), other.objects_, objects_),
                      Relocate(other.links_[i].GetSlave(), other.objects_, objects_));
  }

  const auto copy_segment = [&](const Segment& from, Segment& to) {
    to = from;
    to.next = Relocate(from.next, other.segments_, segments_);
    to.object = Relocate(from.object, other.objects_, objects_);
  };
  for (int i = 0; i < segment_count_; ++i) copy_segment(other.segments_[i], segments_[i]);
  for (int i = 0; i < draw_segment_count_; ++i) {
    copy_segment(other.draw_segments_[i], draw_segments_[i]);
  }
}

void Frame::Release() {
  // Decrement and test are one atomic step, so of two holders releasing at once just one sees 0.
  if (--ref_count_ == 0 && camera_ != nullptr) camera_->ReleaseFrame(this);
}

void Frame::RemoveObject(int index) {
  if (index < 0 || index >= object_count_) return;
  --object_count_;
  if (index != object_count_) objects_[index] = objects_[object_count_];
}

void Frame::HouseKeeping() {
  // Assigning an empty vector gives the memory back, which clear() wouldn't.
  if (!KeepsImage()) grayscale_ = std::vector<std::uint8_t>();
  for (int i = 0; i < object_count_;) {
    if (IsUsable(objects_[i])) {
      ++i;
    } else {
      // i stays, because the last blob may now sit at this index and hasn't been tested.
      RemoveObject(i);
    }
  }
}

bool Frame::IsUsable(const cObject& object) const {
  const float x = object.X(), y = object.Y();
  // Comes before the truncation, as a NaN or an infinity has no pixel.
  if (!std::isfinite(x) || !std::isfinite(y)) return false;
  return camera_ == nullptr || !camera_->IsBlocked(TruncateToPixel(x), TruncateToPixel(y));
}

bool Frame::IsGrayscale() const {
  return frame_type_ == eVideoMode::kGrayscale ||
         frame_type_ == eVideoMode::kInterleavedGrayscale || frame_type_ == eVideoMode::kMJPEG;
}

bool Frame::KeepsImage() const { return IsGrayscale() || frame_type_ == eVideoMode::kPrecision; }

void Frame::PrepareFrameBuffer(std::size_t size, bool clear) {
  // At an unchanged size the old pixels and the flag stay, even with clear set.
  if (size == grayscale_.size()) return;
  grayscale_.assign(size, 0);
  grayscale_clear_ = clear && size != 0;
}

void Frame::FillFrameBuffer(Bytes data) {
  const std::size_t count = std::min(data.size(), grayscale_.size());
  const auto rest = std::copy_n(data.begin(), count, grayscale_.begin());
  std::fill(rest, grayscale_.end(), 0);
  grayscale_clear_ = false;
}

void Frame::ClearGrayscale() {
  // Writing through GetLateDecodeBuffer doesn't reset the flag. Whoever does so has to call
  // SetGrayscaleClear(false), or the pixels survive here.
  if (grayscale_clear_ || grayscale_.empty()) return;
  std::fill(grayscale_.begin(), grayscale_.end(), 0);
  grayscale_clear_ = true;
}

std::uint8_t* Frame::GetGrayscaleData() {
  DecodeLate();
  return GetLateDecodeBuffer();
}

void Frame::DecodeLate() {
  if (frame_type_ != eVideoMode::kMJPEG) return;
  if (camera_ == nullptr || !camera_->LateMJPEGDecompression()) return;
  std::lock_guard guard(late_decode_mutex_);
  if (late_decode_done_) return;
  // Set before the decoding: a decoder that asks for the image comes back on the same thread,
  // passes the recursive lock and has to stop at the test above. A failed decode isn't repeated
  // until Clear.
  late_decode_done_ = true;
  camera_->LateProcessMJPEGPacket(this);
}

void Frame::FillPacketData(Bytes data) {
  if (data.empty()) {
    packet_ = std::vector<std::uint8_t>();
    return;
  }
  packet_.clear();
  if (data.size() > kMaxPacketBytes) return;
  packet_.reserve(kMaxPacketBytes);  // once, so that a longer packet doesn't allocate later
  packet_.assign(data.begin(), data.end());
}

void Frame::SetTimeCode(std::uint32_t word, std::uint32_t second) {
  time_code_word_ = word;
  // Bits 8 to 30 are dropped: 0x80000005 gives sub-frame 5 and flag 1.
  sub_frame_ = second & 255;
  time_code_flag_ = static_cast<std::uint8_t>(second >> 31);
}

sTimeCode Frame::TimeCode() const {
  if (!IsTimeCodeValid()) return {};
  return {time_code_word_, static_cast<int>(sub_frame_), time_code_flag_, true};
}

void Frame::SetSyncInputRates(std::span<const std::uint32_t> periods) {
  std::copy_n(periods.begin(), std::min(periods.size(), sync_input_periods_.size()),
              sync_input_periods_.begin());
}

void Frame::SetSyncLockInfo(int source, std::uint32_t period, bool rates_updated) {
  lock_source_ = source;
  lock_period_ = period;
  sync_rates_updated_ = rates_updated;
}

float Frame::LockFrequency() const {
  constexpr double kTicksPerSecond = 1e8;
  // A period of 1000000 ticks gives 100 Hz.
  return lock_period_ == 0 ? 0 : static_cast<float>(kTicksPerSecond / lock_period_);
}

double Frame::CalculateFocusValue() {
  if (!IsGrayscale()) return focus_value_ = 0;
  const Window window = camera_ != nullptr ? camera_->ImageWindow() : Window();
  const int width = window.Width(), height = window.Height();
  const std::uint8_t* image = GetGrayscaleData();
  // The smoothed value survives this return, whereas a frame that isn't greyscale resets it to 0.
  if (image == nullptr || grayscale_.size() != std::size_t(width) * height) return 0;

  constexpr int kBorder = 10;  // pixels on each side that don't count
  const int inner_width = width - 2 * kBorder, inner_height = height - 2 * kBorder;
  double steps = 0;
  // An image of 20 pixels or less in either direction has no inner part and enters the smoothing
  // as 0.
  if (inner_width > 0 && inner_height > 0) {
    const std::uint8_t* corner = image + std::ptrdiff_t{kBorder} * width + kBorder;
    for (int y = 0; y < inner_height; ++y) {
      steps += SumOfSteps(corner + std::ptrdiff_t{y} * width, 1, inner_width);
    }
    for (int x = 0; x < inner_width; ++x) steps += SumOfSteps(corner + x, width, inner_height);
  }
  // The plain value is stored, its cube returned. With 100000 steps after a 0 it becomes 0.6 and
  // the result 0.216; the same image again gives 0.6 + 0.24 = 0.84 and about 0.593.
  focus_value_ = steps / 100000 * 0.6 + focus_value_ * 0.4;
  return focus_value_ * focus_value_ * focus_value_;
}

void Frame::PopulateFrom(const CompressedFrame& /*compressed*/) { Clear(); }

// The reference count isn't looked at, so no holder may be left.
void DeleteFrame(Frame* frame) { delete frame; }

}  // namespace Vistrel
