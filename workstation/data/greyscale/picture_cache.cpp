/*
 * Gives callers the newest decoded picture of a camera slot without making them wait for a
 * compressed image. A call notes the image it wants in the slot's entry and returns the picture
 * already there; one background thread decodes what is noted and stores it for later calls. The
 * lock is open during that decoding, so the entry's era tells whether the result still belongs
 * there.
 */
#include "workstation/data/greyscale/picture_cache.h"

#include <algorithm>
#include <utility>

GrayscalePicture PictureCache::GetPicture(CGrayscaleFrameStream& stream, int slot) {
  ImageToShow current = stream.TryGetImageToShow(slot);
  const std::lock_guard guard(lock_);
  Entry& entry = entries_[slot];
  // In another take the slot may be another camera's.
  if (current.camera_id != 0 && current.camera_id != entry.wanted.camera_id) {
    entry = {{.camera_id = current.camera_id}, false, entry.era + 1, {}};
  }
  if (current.image == nullptr || current.image == entry.wanted.image) return entry.picture;

  entry.wanted = std::move(current);
  entry.is_due = entry.wanted.image->GetFrameType() == eVideoMode::kMJPEG;
  if (entry.is_due) {
    if (!decoder_.joinable()) {
      decoder_ = std::jthread([this](std::stop_token stop) { DecodeWhatIsDue(stop); });
    }
    work_came_.notify_one();
  } else if (GrayscalePicture raw = entry.wanted.image->Decode(nullptr); raw.pixels != nullptr) {
    entry.picture = std::move(raw);
    // A compressed image still being decoded is older than this one; the new era keeps it from
    // taking its place.
    ++entry.era;
  }
  return entry.picture;
}

void PictureCache::Forget(int slot) {
  const std::lock_guard guard(lock_);
  Entry& entry = entries_[slot];
  entry = {{}, false, entry.era + 1, {}};
}

void PictureCache::ForgetAll() {
  const std::lock_guard guard(lock_);
  for (auto& [slot, entry] : entries_) entry = {{}, false, entry.era + 1, {}};
}

// The cameras take turns, so that none starves when there is too much to do.
void PictureCache::DecodeWhatIsDue(std::stop_token stop) {
  const auto has_work = [this] {
    return std::ranges::any_of(entries_, [](const auto& each) { return each.second.is_due; });
  };
  std::unique_lock guard(lock_);
  // The wait also returns true when a stop comes while work is due, hence the second test.
  while (work_came_.wait(guard, stop, has_work) && !stop.stop_requested()) {
    for (auto& [slot, entry] : entries_) {
      if (!std::exchange(entry.is_due, false)) continue;
      // A copy, since callers may change the entry while the lock is open. The loop's place in the
      // map stays valid, because entries are added but not erased.
      const ImageToShow job = entry.wanted;
      const uint64_t era = entry.era;
      guard.unlock();
      GrayscalePicture picture = job.image->Decode(job.decoder.get());
      guard.lock();
      if (picture.pixels != nullptr && entry.era == era) entry.picture = std::move(picture);
    }
  }
}
