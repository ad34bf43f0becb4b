#include <algorithm>
#include <cstdint>
#include <limits>
#include <optional>
#include <stdexcept>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/text.h"
#include "workstation/data/scene/model.h"
#include "workstation/data/trajectories/c3d_writer.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"

namespace {

constexpr int kHundredths = 100;  // in a second

struct Range {
  int start = 0;  // hundredths of a second
  int end = 0;    // hundredths of a second

  bool operator==(const Range&) const = default;
};

// What the archive asks for, else what is marked on the take; nothing for the whole take.
std::optional<Range> GetRange(const C3DTrackStreamArray& tracks, const CMoCapArchive& archive) {
  Range marks;
  const bool has_marks = tracks.GetTakeRange(-1, marks.start, marks.end);
  const Range asked{archive.export_first_frame, archive.export_end_frame};
  if (archive.export_ignores_marks) return asked == Range{} ? std::nullopt : std::optional(asked);
  if (asked.start <= 0 && asked.end <= 0) return has_marks ? std::optional(marks) : std::nullopt;
  // Without marks, the end that is asked for is the number of frames.
  if (!has_marks && asked == Range{0, tracks.GetTakeFrameCount(-1)}) return {};
  return asked;
}

// Which frames of the take the file gets, one after another.
class ExportedFrames {
 public:
  ExportedFrames(const C3DTrackStreamArray& tracks, const CMoCapArchive& archive)
      : tracks_(tracks), rate_(archive.export_frame_rate) {
    if (rate_ <= 0) throw ArchiveDataError("The take can't be exported: its frame rate is 0.");
    const std::optional<Range> range = GetRange(tracks, archive);
    if (range && range->end < range->start) {
      throw ArchiveDataError("The take can't be exported: the range ends before it starts.");
    }
    int64_t count = 0;
    if (range) {
      start_ = std::max(range->start, 0) / double{kHundredths};
      count = (int64_t{range->end} - std::max(range->start, 0)) * rate_ / kHundredths;
    } else {
      one_to_one_ = rate_ == tracks.GetFrameRate();
      count = int64_t{tracks.GetTakeFrameCount(-1)} * rate_ / tracks.GetFrameRate();
    }
    if (count == 0) throw ArchiveDataError("The take can't be exported: there are no frames.");
    count_ = static_cast<int>(std::min<int64_t>(count, std::numeric_limits<int>::max()));
  }

  int GetRate() const { return rate_; }
  int GetCount() const { return count_; }
  int GetAt(int index) const {
    if (one_to_one_) return index;
    return tracks_.FindNearestFrame(static_cast<float>(start_ + double(index) / rate_));
  }

 private:
  const C3DTrackStreamArray& tracks_;
  int rate_;          // frames per second
  double start_ = 0;  // seconds
  int count_ = 0;
  bool one_to_one_ = false;  // every frame of the take, whatever its time
};

// Models get their ids as they are opened, so the one in a take's file may be another's by now.
CModel* FindModelOf(const C3DTrackStream& first_track, const C3DTrackStreamArray& tracks) {
  for (const auto& model : DocHoldModels()) {
    if (tracks.FindTrackStream(model->GetId(), 0) == &first_track) return model.get();
  }
  const int32_t id = first_track.GetModelId();
  return tracks.FindTrackStream(id, 0) == nullptr ? DocFindSkeletonById(id) : nullptr;
}

// The frame of reference of the take's first model, when positions are to be expressed in it.
class ModelFrame {
 public:
  ModelFrame(const C3DTrackStreamArray& tracks, const CMoCapArchive& archive) {
    const C3DTrackStream* first = tracks.GetTrackStream(0);
    if (!archive.export_in_model_frame || !first) return;
    CModel* const model = FindModelOf(*first, tracks);
    if (!model || !model->GetRecordingOptions().root_frame) return;
    model_ = model;
    solver_ = DocGetModelSolver();
  }
  // The models go back to where the playback is.
  ~ModelFrame() {
    if (solver_) solver_->SolveSkeletonsAtFrame(-1, CModelSolver::kFromTrajectories);
  }
  ModelFrame(const ModelFrame&) = delete;
  ModelFrame& operator=(const ModelFrame&) = delete;

  // The identity when positions stay in the world.
  CMatrix4 FromWorldAt(int frame) const {
    if (solver_) solver_->SolveSkeletonsAtFrame(frame, CModelSolver::kFromTrajectories);
    return model_ ? model_->GetRootMatrix().Inverse() : CMatrix4{};
  }

 private:
  CModel* model_ = nullptr;
  CModelSolver* solver_ = nullptr;
};

CVector3 TurnAboutVertical(const CVector3& point, int degrees) {
  switch (degrees) {
    case 90:
      return {-point.z, point.y, point.x};
    case 180:
      return {-point.x, point.y, -point.z};
    case 270:
      return {point.z, point.y, -point.x};
    default:
      return point;
  }
}

C3DPoint MakePoint(const C3DTrack* sample, const CMatrix4& from_world,
                   const CMoCapArchive& archive) {
  constexpr float kMillimetres = 1000;
  if (!sample) return {};
  const CVector3 place =
      TransformPoint(sample->position, from_world) * (archive.export_scale * kMillimetres);
  const CVector3 turned = TurnAboutVertical(place, archive.export_rotation);
  return {turned.x, turned.z, turned.y, 0};
}

// A single missing frame is bridged by the one before it.
const C3DTrack* GetLabeledSample(const C3DTrackStream& track, int frame) {
  const C3DTrack* sample = track.GetTrack(frame);
  return sample || frame >= track.GetCount() ? sample : track.GetTrack(frame - 1);
}

void SetLabels(C3DFileHeader& header, std::vector<std::string> labels) {
  constexpr size_t kShortest = 5;
  constexpr size_t kBlanks = 5;     // behind the longest label, at least
  constexpr size_t kLongest = 255;  // the format gives it one byte
  size_t length = kShortest;
  for (const std::string& label : labels) {
    length = std::max(length, Utf8ToWindows1252(label).size() + 1);
  }
  header.label_length = static_cast<int>(std::min(length + kBlanks, kLongest));
  header.labels = std::move(labels);
}

}  // namespace

bool C3DTrackStreamArray::ExportC3D(CMoCapArchive& archive) {
  if (archive.take_index >= 0) {
    if (!FindTake(archive.take_index)) throw std::out_of_range("no such 3D take");
    if (!SelectTake(archive.take_index)) return false;
  }
  const auto& tracks = Current().tracks;
  const int unlabeled_count = archive.export_unlabeled_tracks ? GetUnlabeledCount() : 0;
  std::vector<std::string> labels;
  for (const auto& track : tracks) {
    labels.push_back(track->GetModelName() + "_" + track->GetMarkerName());
  }
  for (int i = 0; i < unlabeled_count; ++i) {
    labels.push_back(GetUnlabeledTrack(i)->GetMarkerName());
  }
  if (labels.empty()) return false;

  const ExportedFrames frames(*this, archive);
  C3DFileHeader header;
  SetLabels(header, std::move(labels));
  header.frame_count = frames.GetCount();
  header.frame_rate = frames.GetRate();
  const Vistrel::sTimeCode timecode = GetFrameTimecode(frames.GetAt(0));
  if (timecode.valid) header.timecode = timecode;

  C3DWriter writer(archive, header);
  const ModelFrame model_frame(*this, archive);
  std::vector<C3DPoint> points;
  for (int i = 0; i < frames.GetCount(); ++i) {
    const int frame = frames.GetAt(i);
    const CMatrix4 from_world = model_frame.FromWorldAt(frame);
    points.clear();
    for (const auto& track : tracks) {
      points.push_back(MakePoint(GetLabeledSample(*track, frame), from_world, archive));
    }
    for (int k = 0; k < unlabeled_count; ++k) {
      points.push_back(MakePoint(GetUnlabeledTrack(k)->GetTrack(frame), from_world, archive));
    }
    writer.WriteFrame(points);
    archive.export_progress((i + 1.0) / frames.GetCount());
  }
  writer.Finish();
  return true;
}
