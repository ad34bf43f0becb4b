/*
 * Turns recorded marker frames into input for the reconstruction, and into an archive's bytes and
 * back. A forward seek takes the current frame, or an empty one in its place, through
 * FeedReconstruction and then signals the event. Storing and loading share one layout per frame.
 * Loading collects all frames before it hands them to the stream, so an exception on the way
 * leaves the old ones in place.
 */
#include "workstation/data/scene/marker_2d.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "workstation/base/mocap_archive.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/reconstruction_input.h"
#include "workstation/doors/doc.h"

namespace {

// In the file: the time stamp, the camera index and the number of markers, then for each marker its
// id and its place.
constexpr size_t kFrameHeaderSize = 12;
// Must match what StoreFrame writes for a marker: 4 + 4 + 4 bytes.
constexpr size_t kMarkerSize = 12;

// The camera index of a frame that only says that the camera saw nothing.
constexpr int32_t kNoCamera = 255;

void StoreFrame(const C2DMarkerSet& frame, CArchive& archive) {
  archive.Write<float>(frame.GetTimeStamp());
  archive.Write<int32_t>(frame.camera_index);
  archive.WriteCount(frame.GetMarkers().size());
  for (const C2DMarker& marker : frame.GetMarkers()) {
    archive.Write<int32_t>(marker.GetId());
    archive.Write<float>(marker.x);
    archive.Write<float>(marker.y);
  }
}

std::shared_ptr<C2DMarkerSet> LoadFrame(CArchive& archive) {
  auto frame = std::make_shared<C2DMarkerSet>();
  frame->SetTimeStamp(archive.Read<float>());
  frame->camera_index = archive.Read<int32_t>();
  const size_t count = archive.ReadCount(kMarkerSize);
  // A fresh set has room for nothing, so without this AddMarker would refuse every marker.
  frame->Reserve(static_cast<int>(count));
  for (size_t i = 0; i < count; ++i) {
    const auto id = archive.Read<int32_t>();
    const auto x = archive.Read<float>();
    const auto y = archive.Read<float>();
    frame->AddMarker(id, x, y);
  }
  return frame;
}

void SkipFrame(CArchive& archive) {
  // Passes over the time stamp and the camera index, 12 - 4 = 8 bytes, which leaves the count to
  // be read next. A count of 2 then skips 24 bytes more.
  archive.Skip(kFrameHeaderSize - sizeof(int32_t));
  archive.Skip(archive.ReadCount(kMarkerSize) * kMarkerSize);
}

}  // namespace

void C2DMarkerSet::Reserve(int n) {
  // Kept apart from the vector's capacity, which may be larger than what was asked for.
  room_ = std::max(n, 0);
  markers_.clear();
  markers_.reserve(room_);
}

bool C2DMarkerSet::AddMarker(int32_t id, float x, float y) {
  if (markers_.size() >= room_) return false;
  markers_.emplace_back(id, x, y);
  return true;
}

std::shared_ptr<C2DMarkerSet> C2DMarkerSet::CloneRange(int first, int last) const {
  // The end is settled first so that the start can be clamped to it. Of 3 markers, (1, -1) gives
  // the last two, and (5, 2) becomes (2, 2), an empty set.
  last = last < 0 ? GetCount() : std::min(last, GetCount());
  first = std::clamp(first, 0, last);
  auto clone = std::make_shared<C2DMarkerSet>();
  clone->markers_.assign(markers_.begin() + first, markers_.begin() + last);
  // The clone is full: AddMarker refuses until Reserve is called, and that drops the markers.
  clone->room_ = clone->markers_.size();
  clone->time_stamp_ = time_stamp_;
  clone->camera_index = camera_index;
  return clone;
}

bool C2DMarkerSetStream::SeekTime(float time) {
  if (GetMode() != StreamMode::kPlayback) return false;
  CDataSetStream::SeekTime(time);
  // The same time again counts as forward and feeds the frame once more. Backward seeks are
  // remembered too, so the next one is compared with where playback really is.
  const bool is_forward = time >= last_seek_time_;
  last_seek_time_ = time;
  if (!is_forward) return true;

  const float tolerance = static_cast<float>(SynchronisationWindow) * 0.002F;  // seconds
  const Frame frame = GetFrame();
  if (frame != nullptr && std::abs(frame->GetTimeStamp() - time) < tolerance) {
    FeedReconstruction(*frame);
  } else {
    C2DMarkerSet nothing_seen;
    nothing_seen.SetTimeStamp(time);
    nothing_seen.camera_index = kNoCamera;
    FeedReconstruction(nothing_seen);
  }
  SignalNewFrame();
  return true;
}

int C2DMarkerSetStream::FeedReconstruction(const C2DMarkerSet& set) {
  const auto reconstruction = GetReconstructionInput();
  if (!IsEnabled() || !ReconstructionCalibrated || reconstruction == nullptr) return 0;
  // After a refusal here nothing was begun, so EndCameraInput must not follow.
  if (!reconstruction->BeginCameraInput(camera_id, set.GetCount(), set.GetTimeStamp(),
                                        set.camera_index)) {
    return 0;
  }
  for (const C2DMarker& marker : set.GetMarkers()) {
    // Widened before the sign is dropped, because the lowest 32-bit id has no positive counterpart
    // in 32 bits. An id of -2 is fed as 2.
    const auto id = static_cast<uint32_t>(std::abs(int64_t{marker.GetId()}));
    // A refused point ends the points but not the frame, which is still closed with those taken so
    // far.
    if (!reconstruction->AddPoint(id, marker.x, marker.y)) break;
  }
  return reconstruction->EndCameraInput(camera_id);
}

void C2DMarkerSetStream::SignalNewFrame() {
  if (IsEnabled()) new_frame_event_.Set();
}

void C2DMarkerSetStream::Serialize(CMoCapArchive& archive) {
  if (archive.IsStoring()) {
    Store(archive);
  } else {
    Load(archive);
  }
}

void C2DMarkerSetStream::Store(CMoCapArchive& archive) {
  const std::vector<Frame> frames = GetRecordedFrames();
  archive.Write<int32_t>(camera_id);
  archive.Write<int32_t>(camera_number);
  archive.Write<int32_t>(image_width);
  archive.Write<int32_t>(image_height);
  archive.WriteCount(frames.size());
  for (const Frame& frame : frames) StoreFrame(*frame, archive);
  stored_frames = static_cast<int32_t>(frames.size());
}

void C2DMarkerSetStream::Load(CMoCapArchive& archive) {
  camera_id = archive.Read<int32_t>();
  // Archives up to version 2 hold no camera number; reading one would shift all that follows by
  // four bytes.
  camera_number = archive.version > 2 ? archive.Read<int32_t>() : 0;
  image_width = archive.Read<int32_t>();
  image_height = archive.Read<int32_t>();
  MakeCameraKnown();

  stored_frames = archive.Read<int32_t>();
  // Even a frame without markers takes a header, so a count that the archive can't hold is refused
  // before the loop starts.
  if (stored_frames > 0) archive.CheckCount(stored_frames, kFrameHeaderSize);
  std::vector<Frame> frames;
  for (int32_t i = 0; i < stored_frames; ++i) {
    if (archive.make_current) {
      frames.push_back(LoadFrame(archive));
    } else {
      SkipFrame(archive);
    }
  }
  // Reached only when every frame was read. If they were passed over, the list is empty and
  // replaces what the stream had.
  SetLoadedFrames(std::move(frames));
}

void C2DMarkerSetStream::MakeCameraKnown() const {
  // A known camera keeps its own number and image size, even where the archive differs.
  if (DocFindCamera(camera_id, false) != nullptr) return;
  auto camera = std::make_shared<CCameraBase>(camera_id);
  camera->Reset();
  camera->number = camera_number;
  camera->image_width = image_width;
  camera->image_height = image_height;
  DocAddCamera(std::move(camera));
}
