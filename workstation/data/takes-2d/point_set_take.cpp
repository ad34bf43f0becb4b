/*
 * Turns .pt2 takes into C2DTakeBody and back, and fills takes from recordings that aren't saved
 * yet. The header has to be read first: the body readers start where it ends and go by the version
 * and match_frame_ids kept in the archive. Files below kFirstByFrame are merged camera by camera
 * into frames, where damage throws; later ones are read frame by frame and keep what came before
 * the damage. The readers that only count, measure or skip frames share the same table and block
 * helpers, so a change in the stored form reaches them too.
 */
#include "workstation/data/takes-2d/point_set_take.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "workstation/base/log.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/record_search.h"
#include "workstation/data/takes-2d/frame_id_search.h"

namespace {

// From this version on a file holds one frame after the other, before it one camera after the
// other.
constexpr int kFirstByFrame = 4;

using Frames = std::vector<std::shared_ptr<C2DPointSetArray>>;

size_t ReadCameraCount(CArchive& archive) {
  const size_t count = archive.ReadCount(sizeof(C2DCamera));
  // A camera's position in the table becomes its slot in each frame, so a count above kMaxSlots
  // could not be held by any frame.
  if (count > C2DPointSetArray::kMaxSlots) {
    throw ArchiveDataError("\"" + archive.GetFilePath() +
                           "\" is damaged: it has more cameras than there can be.");
  }
  return count;
}

// Files without camera numbers get the position plus one, so their second camera becomes number 2.
// The reads have to stay in the order of the file.
C2DCamera ReadCamera(CArchive& archive, bool with_number, size_t position) {
  C2DCamera camera;
  camera.serial = archive.Read<uint32_t>();
  camera.number = with_number ? archive.Read<uint32_t>() : static_cast<uint32_t>(position + 1);
  camera.width = archive.Read<int32_t>();
  camera.height = archive.Read<int32_t>();
  return camera;
}

std::vector<C2DCamera> ReadCameraTable(CArchive& archive) {
  std::vector<C2DCamera> cameras(ReadCameraCount(archive));
  for (size_t i = 0; i < cameras.size(); ++i) cameras[i] = ReadCamera(archive, true, i);
  return cameras;
}

// Writes the fields one by one, in the order and widths in which ReadCamera takes them back, with
// the number included.
void WriteCameraTable(CArchive& archive, const std::vector<C2DCamera>& cameras) {
  archive.WriteCount(cameras.size());
  for (const C2DCamera& camera : cameras) {
    archive.Write<uint32_t>(camera.serial);
    archive.Write<uint32_t>(camera.number);
    archive.Write<int32_t>(camera.width);
    archive.Write<int32_t>(camera.height);
  }
}

// Takes were saved with a rate of 0, by which no frame could be found.
int ReadFrameRate(CArchive& archive) {
  const auto rate = archive.Read<int32_t>();
  // Negative rates get the default of 100 too, so callers may multiply by the result without a
  // check of their own.
  return rate >= 1 ? rate : C2DTakeBody().frame_rate;
}

// What stands in front of the frames of a take stored frame by frame.
struct FrameTable {
  size_t frame_count = 0;
  // Empty before version 6; the time of the last frame has to stand in then.
  std::optional<float> duration;
  std::vector<C2DCamera> cameras;
  int frame_rate = C2DTakeBody().frame_rate;
};

FrameTable ReadFrameTable(CMoCapArchive& archive) {
  FrameTable table;
  // Not checked closely: a file that was cut off announces more frames than it has, but those that
  // it has can still be played.
  table.frame_count = archive.ReadCount(1);
  // The duration stands in front of the camera table and the rate behind it. A wrong version limit
  // here would shift every read that follows.
  if (archive.version >= 6) table.duration = archive.Read<float>();
  table.cameras = ReadCameraTable(archive);
  if (archive.version >= 7) table.frame_rate = ReadFrameRate(archive);
  return table;
}

float LastTime(const Frames& frames) { return frames.empty() ? 0 : frames.back()->GetTimeStamp(); }

// Ends at the first frame that is damaged.
Frames ReadFrames(CArchive& archive, int version, size_t count) {
  Frames frames;
  // The announced count alone doesn't decide how much memory is reserved: with a million announced
  // and bytes left for 50 frames of the least size, there is room made for 50.
  frames.reserve(std::min(count, archive.BytesLeft() / C2DPointSetArray::LeastSize(version)));
  try {
    while (frames.size() < count) {
      auto frame = std::make_shared<C2DPointSetArray>();
      frame->Load(archive, version);
      // Added only once Load has got through, so a frame that throws halfway never becomes part of
      // the take.
      frames.push_back(std::move(frame));
    }
  } catch (const ArchiveError& error) {
    LogWarning("%zu of %zu frames could be read: %s", frames.size(), count, error.what());
  }
  return frames;
}

C2DTakeBody ReadByFrame(CMoCapArchive& archive) {
  FrameTable table = ReadFrameTable(archive);
  C2DTakeBody take;
  take.cameras = std::move(table.cameras);
  take.frame_rate = table.frame_rate;
  take.frames = ReadFrames(archive, archive.version, table.frame_count);
  // Damage among the frames shows only as this shortfall: 12 announced and 9 read make 3 lost
  // frames and an incomplete take.
  take.lost_frames = static_cast<int>(table.frame_count - take.frames.size());
  take.complete = take.lost_frames == 0;
  // The stored duration is that of the whole take. When frames are lost, the last one that was
  // read sets the length, or 0 if there is none.
  take.duration = take.complete && table.duration ? *table.duration : LastTime(take.frames);
  return take;
}

// A camera of a take stored camera by camera, and how many frames follow it.
struct CameraBlock {
  C2DCamera camera;
  size_t frame_count = 0;
};

constexpr size_t kLeastCameraFrameSize = 12;  // bytes: time, frame ID, point count

// Leaves the archive at the camera's first frame, so the caller has to read frame_count frames
// before it asks for the next block.
CameraBlock ReadCameraBlock(CMoCapArchive& archive, size_t position) {
  const C2DCamera camera = ReadCamera(archive, archive.version >= 3, position);
  return {camera, archive.ReadCount(kLeastCameraFrameSize)};
}

std::unique_ptr<CS2DPointSet> ReadCameraFrame(CMoCapArchive& archive) {
  // These files hold a point only up to its area, and those bytes go straight into the struct.
  // Moving or adding a field in front of area would break the reading of old takes.
  constexpr size_t kPointSize = offsetof(s2DPoint, area);
  auto set = std::make_unique<CS2DPointSet>();
  set->time_stamp = archive.Read<float>();
  set->frame_id = archive.Read<int32_t>();
  set->points.resize(archive.ReadCount(kPointSize));
  for (s2DPoint& point : set->points) archive.ReadBytes(&point, kPointSize);
  return set;
}

// The frame that this camera frame belongs to: the one of its frame ID, or the one at its position.
// A new one, with a slot for each camera, when there is none yet.
C2DPointSetArray& FindOrAddFrame(Frames& frames, const CS2DPointSet& set, size_t position,
                                 bool by_frame_id, size_t camera_count) {
  const float time = set.time_stamp;
  const int near = by_frame_id ? FindRecordByTime(frames, time) : -1;
  if (by_frame_id) {
    // Searched around the time because frame IDs come round again: the same ID may belong to a
    // much later frame. The tolerance of 0 accepts no neighbouring ID.
    const int found = FindFrameByFrameId(frames, near, -1, set.frame_id, 0);
    if (found >= 0) return *frames[found];
  } else if (position < frames.size()) {
    return *frames[position];
  }
  auto frame = std::make_shared<C2DPointSetArray>(static_cast<int>(camera_count));
  frame->SetTimeStamp(time);
  auto place = frames.end();
  // Keeps the frames in order of time. With the near frame at 0.02, a new one at 0.03 goes behind
  // it and one at 0.01 in front of it. Without a near frame the new one goes to the end.
  if (near >= 0) place = frames.begin() + near + (frames[near]->GetTimeStamp() <= time ? 1 : 0);
  // Refers to the frame itself, which the shared pointer owns, not to the place in the vector, so
  // later insertions don't move it.
  return **frames.insert(place, std::move(frame));
}

C2DTakeBody ReadByCamera(CMoCapArchive& archive) {
  // Nothing is caught on the way, so an ArchiveError discards this partly filled take, and
  // `complete` stays true in one that is returned.
  C2DTakeBody take;
  const size_t camera_count = ReadCameraCount(archive);
  for (size_t camera = 0; camera < camera_count; ++camera) {
    const CameraBlock block = ReadCameraBlock(archive, camera);
    take.cameras.push_back(block.camera);
    // The first camera has no frames to be matched with; it lays them down for the others.
    const bool by_frame_id = archive.match_frame_ids && camera > 0;
    for (size_t i = 0; i < block.frame_count; ++i) {
      auto set = ReadCameraFrame(archive);
      // For camera 0 the position is one past the end, so each of its frames adds a new one. Other
      // cameras go by their own index: if camera 0 has 12 frames and camera 1 has 10, the last two
      // keep an empty slot 1.
      const size_t position = camera == 0 ? take.frames.size() : i;
      C2DPointSetArray& frame =
          FindOrAddFrame(take.frames, *set, position, by_frame_id, camera_count);
      frame.SetAt(static_cast<int>(camera), std::move(set));
    }
  }
  take.duration = LastTime(take.frames);
  return take;
}

// The time of the last frame in the file.
float ReadLastTime(CArchive& archive, int version, size_t frame_count) {
  C2DPointSetArray frame;
  // Loads into the same object again and again, so no frames pile up in memory. It also leaves the
  // archive behind the last frame, which Read2DTakeWithoutFrames needs.
  for (size_t i = 0; i < frame_count; ++i) frame.Load(archive, version);
  return frame.GetTimeStamp();
}

float ReadLastTimeByCamera(CMoCapArchive& archive) {
  float time = 0;
  const size_t camera_count = ReadCameraCount(archive);
  for (size_t camera = 0; camera < camera_count; ++camera) {
    const size_t frame_count = ReadCameraBlock(archive, camera).frame_count;
    // Frames differ in length with their number of points, so each one has to be read to find
    // where the next begins.
    for (size_t i = 0; i < frame_count; ++i) time = ReadCameraFrame(archive)->time_stamp;
  }
  return time;
}

std::shared_ptr<C2DPointSetArray> ReadRecordedFrame(CRecordingFile::Bytes record) {
  CArchive archive(record);
  auto frame = std::make_shared<C2DPointSetArray>();
  // A record is read as the current version, the same one under which Store copies a recording
  // into a take's file.
  frame->Load(archive, C2DTakeHeader::kVersion);
  return frame;
}

}  // namespace

int C2DTakeBody::GetFrameCount() const {
  return recording != nullptr ? recording->GetRecordCount() : static_cast<int>(frames.size());
}

// Writes the order that ReadFrameTable expects from version 7 on, whatever version the header has,
// so it belongs behind a header of the current version.
void C2DTakeBody::Store(CArchive& archive) const {
  archive.WriteCount(GetFrameCount());
  archive.Write<float>(duration);
  WriteCameraTable(archive, cameras);
  archive.Write<int32_t>(frame_rate);
  if (recording != nullptr) {
    recording->CopyTo(archive);
  } else {
    for (const auto& frame : frames) frame->Store(archive, start_time);
  }
}

void C2DRecordedTake::StoreHead(CArchive& archive) const {
  WriteCameraTable(archive, cameras);
  archive.Write<int32_t>(frame_rate);
  archive.Write<int32_t>(setup.sync_flag);
  // No length is written, so the block has to stay last: Of takes all that is left of the head for
  // it.
  archive.WriteBytes(setup.camera_block.data(), setup.camera_block.size());
}

// Reads the fields in the order in which StoreHead writes them; the duration isn't among them and
// comes from the last record.
C2DRecordedTake C2DRecordedTake::Of(std::shared_ptr<CRecordingFile> recording) {
  C2DRecordedTake take;
  CArchive head(recording->GetHead(), recording->GetPath());
  take.cameras = ReadCameraTable(head);
  take.frame_rate = ReadFrameRate(head);
  take.setup.sync_flag = head.Read<int32_t>();
  take.setup.camera_block.resize(head.BytesLeft());
  head.ReadBytes(take.setup.camera_block.data(), take.setup.camera_block.size());
  take.duration = Read2DRecordingDuration(*recording);
  // Moved only now, because the head and the duration are read from it above.
  take.recording = std::move(recording);
  return take;
}

void C2DRecordedTake::StoreFile(CMoCapArchive& archive, const std::string& title,
                                const std::string& notes) const {
  // The version is left at its default, the current one, which is the form that Store writes.
  Write2DTakeHeader(archive, {.title = title, .notes = notes, .sync_flag = setup.sync_flag});
  Store(archive);
  archive.WriteBytes(setup.camera_block.data(), setup.camera_block.size());
}

C2DTakeBody Load2DRecording(const C2DTakeBody& recorded) {
  C2DTakeBody take = recorded;
  // Dropped from the copy because GetFrameCount and Store prefer a recording to `frames`.
  take.recording = nullptr;
  take.start_time = 0;
  try {
    recorded.recording->ForEachRecord(
        [&](CRecordingFile::Bytes record) { take.frames.push_back(ReadRecordedFrame(record)); });
  } catch (const ArchiveError& error) {
    LogWarning("%s", error.what());
    take.complete = false;
    // `recorded` still has its recording, so its count is that of the records: 500 of them with
    // 480 read make 20 lost.
    take.lost_frames = recorded.GetFrameCount() - static_cast<int>(take.frames.size());
  }
  return take;
}

float Read2DRecordingDuration(const CRecordingFile& recording) {
  return ReadRecordedFrame(recording.ReadLastRecord())->GetTimeStamp();
}

C2DTakeHeader Read2DTakeHeader(CMoCapArchive& archive) {
  C2DTakeHeader header;
  header.version = archive.ReadHeader(C2DTakeHeader::kVersion);
  if (header.version >= 1) {
    header.title = archive.ReadString();
    header.notes = archive.ReadString();
  }
  header.sync_flag = header.version >= 2 ? archive.Read<int32_t>() : 0;
  // Only a flag of 1 makes ReadByCamera match by frame ID. Versions below 2 have no flag, count as
  // 0 and are matched by position.
  if (header.version < kFirstByFrame) archive.match_frame_ids = header.sync_flag == 1;
  return header;
}

// Has the same version limits as Read2DTakeHeader; the two must change together.
void Write2DTakeHeader(CMoCapArchive& archive, const C2DTakeHeader& header) {
  archive.WriteHeader(header.version);
  if (header.version >= 1) {
    archive.WriteString(header.title);
    archive.WriteString(header.notes);
  }
  if (header.version >= 2) archive.Write<int32_t>(header.sync_flag);
}

C2DTakeBody Read2DTakeBody(CMoCapArchive& archive) {
  return archive.version >= kFirstByFrame ? ReadByFrame(archive) : ReadByCamera(archive);
}

C2DRecordedTake Read2DTake(CMoCapArchive& archive, const C2DTakeHeader& header) {
  C2DRecordedTake take{Read2DTakeBody(archive), {header.sync_flag, {}}};
  // After a damaged frame the archive stands somewhere inside the frames, so what is left isn't
  // the camera block.
  if (!take.complete) return take;
  take.setup.camera_block.resize(archive.BytesLeft());
  archive.ReadBytes(take.setup.camera_block.data(), take.setup.camera_block.size());
  return take;
}

C2DRecordedTake Read2DTakeWithoutFrames(CMoCapArchive& archive, const C2DTakeHeader& header) {
  if (header.version < kFirstByFrame) {
    throw ArchiveDataError("\"" + archive.GetFilePath() + "\" has its frames camera by camera.");
  }
  FrameTable table = ReadFrameTable(archive);
  C2DRecordedTake take;
  take.cameras = std::move(table.cameras);
  take.frame_rate = table.frame_rate;
  // Needed even when the table has a duration: reading past the frames is what brings the archive
  // to the camera block.
  const float last_time = ReadLastTime(archive, header.version, table.frame_count);
  take.duration = table.duration.value_or(last_time);
  take.setup = {header.sync_flag, std::vector<uint8_t>(archive.BytesLeft())};
  archive.ReadBytes(take.setup.camera_block.data(), take.setup.camera_block.size());
  return take;
}

int Read2DTakeFrameCount(CMoCapArchive& archive) {
  if (archive.version >= kFirstByFrame) {
    return static_cast<int>(ReadFrameTable(archive).frame_count);
  }
  // Old files have a count for each camera and none for the take, so the first camera's is given.
  if (ReadCameraCount(archive) == 0) return 0;
  return static_cast<int>(ReadCameraBlock(archive, 0).frame_count);
}

int Read2DTakeLength(CMoCapArchive& archive) {
  if (archive.version < kFirstByFrame) {
    // Files this old hold no rate, so the default of 100 applies: a last time of 5.5 s makes 550
    // frames.
    return FramesInTime(ReadLastTimeByCamera(archive), C2DTakeBody().frame_rate);
  }
  const FrameTable table = ReadFrameTable(archive);
  const float duration =
      table.duration ? *table.duration : ReadLastTime(archive, archive.version, table.frame_count);
  return FramesInTime(duration, table.frame_rate);
}

int FramesInTime(float seconds, int frame_rate) {
  const float frames = seconds * static_cast<float>(frame_rate);
  // Put as a negation so that NaN, which compares false with everything, gives 0 as well.
  if (!(frames > 0)) return 0;
  constexpr int kMost = std::numeric_limits<int>::max();
  // As a float the largest int rounds up to 2^31, so whatever is below it fits, and the rest is
  // capped instead of overflowing in the cast.
  return frames < static_cast<float>(kMost) ? static_cast<int>(frames) : kMost;
}
