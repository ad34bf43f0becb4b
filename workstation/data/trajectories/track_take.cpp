/*
 * Writes a 3D take to an archive in the present layout and reads it back from that layout and the
 * older ones. Loading starts from an empty take and fills it in file order, so what was read
 * before an error stays. The last trajectories are then made usable, the length is worked out anew
 * and the error goes on to the caller. The writes in Store and the reads in LoadFields have to
 * keep the same order.
 */
#include "workstation/data/trajectories/track_take.h"

#include <algorithm>
#include <exception>

#include "workstation/base/mocap_archive.h"
#include "workstation/data/takes/timecode_record.h"

namespace {

void StoreTracks(const C3DTakeContent::Tracks& tracks, CMoCapArchive& archive) {
  for (const auto& track : tracks) track->Serialize(archive);
}

void LoadTracks(C3DTakeContent::Tracks& tracks, size_t count, CMoCapArchive& archive) {
  for (size_t i = 0; i < count; ++i) {
    // In its place before it is read, so that a damaged file leaves what it has of it.
    tracks.push_back(std::make_unique<C3DTrackStream>());
    tracks.back()->Serialize(archive);
  }
}

size_t ReadTrackCount(CMoCapArchive& archive) {
  constexpr size_t kShortestTrack = 13;  // without names and samples
  return archive.ReadCount(kShortestTrack);
}

// Versions 3 and 4 kept unlabelled markers in a form that nothing reads any more.
void SkipOldUnlabeledRecords(CMoCapArchive& archive) {
  constexpr size_t kBytesPerMarker = 20;
  for (size_t count = archive.ReadCount(sizeof(int32_t)); count > 0; --count) {
    const auto markers = archive.Read<int32_t>();
    // A record without markers ends right after its count; the further number and the markers
    // follow only when the count isn't 0.
    if (markers == 0) continue;
    archive.Skip(sizeof(int32_t));
    archive.Skip(archive.CheckCount(markers, kBytesPerMarker) * kBytesPerMarker);
  }
}

// Makes a trajectory that the file broke off in usable.
void CompleteLastTrack(C3DTakeContent::Tracks& tracks) {
  if (tracks.empty()) return;
  // LoadTracks stops at the first error, so only the last trajectory can be cut short. Without
  // samples it is dropped, otherwise its segments are worked out from the samples it has.
  if (tracks.back()->GetCount() == 0) {
    tracks.pop_back();
  } else {
    tracks.back()->RebuildSegments();
    tracks.back()->SetModified(false);
  }
}

}  // namespace

int GetLongestTrack(const C3DTakeContent::Tracks& tracks) {
  int longest = 0;
  for (const auto& track : tracks) longest = std::max(longest, track->GetCount());
  return longest;
}

void C3DTakeContent::DropFrames() {
  for (const auto& track : tracks) {
    track->ClearSamples();
    track->SetModified(false);
  }
  start_time = 0;
  length = 0;
  camera_positions.clear();
  unlabeled_tracks.clear();
  timecodes.clear();
}

void C3DTakeContent::Store(CMoCapArchive& archive) const {
  archive.WriteHeader(kVersion);
  archive.WriteString(title);
  archive.WriteString(notes);
  archive.Write<float>(start_time);
  archive.Write<int32_t>(frame_rate);
  archive.WriteCount(tracks.size());
  archive.Write<int32_t>(length);
  StoreTracks(tracks, archive);

  archive.WriteCount(camera_positions.size());
  for (const CVector3& position : camera_positions) {
    archive.Write<float>(position.x);
    archive.Write<float>(position.y);
    archive.Write<float>(position.z);
  }
  archive.WriteCount(unlabeled_tracks.size());
  StoreTracks(unlabeled_tracks, archive);
  archive.WriteCount(timecodes.size());
  for (const Vistrel::sTimeCode& timecode : timecodes) StoreTimecode(timecode, archive);
}

void C3DTakeContent::Load(CMoCapArchive& archive) {
  *this = C3DTakeContent();
  std::exception_ptr damage;
  try {
    LoadFields(archive);
  } catch (const ArchiveError&) {
    // Held back until the repairs and the length are done, so that the caller gets usable content
    // as well as the error.
    damage = std::current_exception();
    CompleteLastTrack(tracks);
    CompleteLastTrack(unlabeled_tracks);
  }
  // Not as stored, because a take whose length is wrong couldn't be played to its end.
  length = std::max(GetLongestTrack(tracks), GetLongestTrack(unlabeled_tracks));
  if (damage) std::rethrow_exception(damage);
}

void C3DTakeContent::LoadFields(CMoCapArchive& archive) {
  const int version = archive.ReadHeader(kVersion);
  if (version >= 1) {
    title = archive.ReadString();
    notes = archive.ReadString();
  }
  // A field that an older file lacks keeps its default: a version 5 file starts at 0 and runs at
  // 100 frames per second. A stored rate below 1 becomes 100 too.
  if (version >= 6) start_time = archive.Read<float>();
  if (version >= 7) frame_rate = archive.Read<int32_t>();
  if (frame_rate < 1) frame_rate = kDefaultFrameRate;

  const size_t track_count = ReadTrackCount(archive);
  archive.Skip(sizeof(int32_t));  // the length
  LoadTracks(tracks, track_count, archive);

  if (version >= 2) {
    for (size_t left = archive.ReadCount(3 * sizeof(float)); left > 0; --left) {
      // Braces evaluate their elements from left to right, so the three numbers are read in file
      // order. Function arguments wouldn't promise that.
      camera_positions.push_back(
          {archive.Read<float>(), archive.Read<float>(), archive.Read<float>()});
    }
  }
  if (version == 3 || version == 4) SkipOldUnlabeledRecords(archive);
  if (version >= 5) LoadTracks(unlabeled_tracks, ReadTrackCount(archive), archive);
  if (version >= 8) {
    // Resized before reading, so a file that breaks off here leaves default timecodes at the end.
    timecodes.resize(archive.ReadCount(1));
    for (Vistrel::sTimeCode& timecode : timecodes) timecode = LoadTimecode(archive);
  }
}
