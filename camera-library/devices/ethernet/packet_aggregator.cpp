/*
 * Joins fragments in one buffer by accepting only next_index_; the first mismatch fails the
 * message until fragment 0 or Reset begins another.
 */
#include "camera-library/devices/ethernet/packet_aggregator.h"

void cPacketAggregator::AddFragment(int index, Bytes bytes) {
  if (index == 0 && (next_index_ > 0 || failed_)) {
    if (!failed_) ++failures_;  // The end of the message before was lost.
    Reset();
  }
  if (index > 0 && index < next_index_) return;  // It was delivered twice.
  const bool fits = buffer_.capacity() - buffer_.size() >= bytes.size();
  if (failed_ || index != next_index_ || !fits) {
    Reject(bytes.size());
    return;
  }
  ++accepted_;
  good_rate_.Push(static_cast<int>(bytes.size()));
  buffer_.insert(buffer_.end(), bytes.begin(), bytes.end());
  ++next_index_;
}

void cPacketAggregator::Reject(std::size_t size) {
  // Later fragments of a failed message count as rejected, but the message fails once.
  if (!failed_) ++failures_;
  failed_ = true;
  ++rejected_;
  bad_rate_.Push(static_cast<int>(size));
}

std::optional<Bytes> cPacketAggregator::Finish() {
  // The number of fragments isn't known here, so the caller must ask only after the last one.
  if (failed_) return std::nullopt;
  if (!success_counted_) ++successes_;
  success_counted_ = true;
  return Bytes(buffer_);
}

void cPacketAggregator::Reset() {
  buffer_.clear();
  next_index_ = 0;
  failed_ = success_counted_ = false;
}
