/*
 * Writes a take as a C3D file. ExportC3D first gathers the labels, then the samples, rate and
 * timecode for the header, and then writes one row of points for each sample. Labels and points
 * are matched by position alone: labeled tracks first, then the unlabeled ones if asked for. Each
 * row comes from one frame of the take or is blended from two. When positions are expressed in the
 * frame of a model, the document's models are solved frame by frame along the way and put back at
 * the end.
 */
#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "workstation/base/export_report.h"
#include "workstation/base/text.h"
#include "workstation/data/scene/model.h"
#include "workstation/data/trajectories/c3d_options.h"
#include "workstation/data/trajectories/c3d_writer.h"
#include "workstation/data/trajectories/export_names.h"
#include "workstation/data/trajectories/take_samples.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"

namespace {

constexpr size_t kLongestLabel = 255;  // the format gives its length one byte

// The frame of reference of the take's first model, when positions are to be expressed in it.
class ModelFrame {
 public:
  ModelFrame(const C3DTrackStreamArray& tracks, const C3dOptions& options) {
    const C3DTrackStream* first = tracks.GetTrackStream(0);
    // Each early return leaves solver_ null, which FromWorldAt takes as "stay in the world" and
    // the destructor as "nothing to put back".
    if (!options.in_model_frame || !first) return;
    CModel* const model = tracks.FindModelOf(*first);
    if (!model || !model->IsEnabled() || !model->GetRecordingOptions().root_frame) return;
    model_ = model;
    solver_ = DocGetModelSolver();
  }
  // The models go back to where the playback is.
  ~ModelFrame() {
    if (solver_) solver_->SolveSkeletonsAtFrame(-1, CModelSolver::kFromTrajectories);
  }
  // A copy would put the models back to the playback position when it ends, in the middle of the
  // export.
  ModelFrame(const ModelFrame&) = delete;
  ModelFrame& operator=(const ModelFrame&) = delete;

  // The identity when positions stay in the world. Empty where too few of the root's markers were
  // seen to tell where it was; a single such frame is bridged.
  std::optional<CMatrix4> FromWorldAt(int frame) const {
    if (!solver_) return CMatrix4{};
    if (!SolveAt(frame)) {
      // Frame 0 has no frame before it, and -1 would mean the playback position to the solver. If
      // 12 fails but 11 and 13 do not, 12 is bridged. If 12 and 13 both fail, both are empty.
      if (frame == 0 || !SolveAt(frame - 1) || !SolveAt(frame + 1)) return {};
      // The matrix is read from the model, which the look at the neighbours has left at frame + 1.
      // It has to go back to this frame first.
      SolveAt(frame);
    }
    return model_->GetRootMatrix().Inverse();
  }

 private:
  // Whether its markers show the root there.
  bool SolveAt(int frame) const {
    solver_->SolveSkeletonsAtFrame(frame, CModelSolver::kFromTrajectories);
    return model_->GetRootBone()->GetSolvedCount() > 0;
  }

  CModel* model_ = nullptr;
  CModelSolver* solver_ = nullptr;
};

// Quarter turns only swap and negate coordinates, so they add no rounding. At 90 degrees (1, 0, 0)
// becomes (0, 0, 1). Any other angle leaves the point as it is.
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

C3DPoint MakePoint(const CVector3& position, const CMatrix4& from_world,
                   const C3dOptions& options) {
  constexpr float kMillimetres = 1000;
  const CVector3 place = TransformPoint(position, from_world) * (options.scale * kMillimetres);
  const CVector3 turned = TurnAboutVertical(place, options.rotation);
  // The vertical goes from second to third place, after the turn, which still expects it second.
  // At scale 1 and 90 degrees, (1, 2, 3) in the world becomes (-3000, 1000, 2000). The residual of
  // 0 marks the point as present, as PointBetween tells a gap by a negative one.
  return {turned.x, turned.z, turned.y, 0};
}

// A single missing frame is bridged. What is missing longer stays a gap, in which nobody may take
// anything for measured.
std::optional<CVector3> FindLabeledPosition(const C3DTrackStream& track, int frame) {
  if (const C3DTrack* const sample = track.GetTrack(frame)) return sample->position;
  const C3DTrack* const before = track.GetTrack(frame - 1);
  const C3DTrack* const after = track.GetTrack(frame + 1);
  if (before == nullptr || after == nullptr) return {};
  const CVector3 middle = Lerp(before->position, after->position, 0.5F);
  const C3DTrack* const earlier = track.GetTrack(frame - 2);
  const C3DTrack* const later = track.GetTrack(frame + 2);
  // This is the cubic through the four neighbours at its middle. For positions 4, 1, 1, 4 on a
  // parabola, the middle is 1 and the outer mean 4, so the result is 1 + (1 - 4) / 3 = 0, the true
  // vertex.
  if (earlier == nullptr || later == nullptr) return middle;
  // The curve through all four goes on as the marker did.
  return middle + (middle - Lerp(earlier->position, later->position, 0.5F)) / 3;
}

// A marker between two frames, if it is in both.
C3DPoint PointBetween(const C3DPoint& before, const C3DPoint& after, float fraction) {
  if (before.residual < 0 || after.residual < 0) return {};
  return {std::lerp(before.x, after.x, fraction), std::lerp(before.y, after.y, fraction),
          std::lerp(before.z, after.z, fraction), 0};
}

// All labels share one length. A longest label of 8 characters gives 9 + 5 = 14, labels of up to 4
// give 10, and from 249 on the limit of 255 holds. The lengths must be read before the labels are
// moved away.
void SetLabels(C3DFileHeader& header, std::vector<std::string> labels) {
  constexpr size_t kShortest = 5;
  constexpr size_t kBlanks = 5;  // behind the longest label, at least
  size_t length = kShortest;
  for (const std::string& label : labels) length = std::max(length, label.size() + 1);
  header.label_length = static_cast<int>(std::min(length + kBlanks, kLongestLabel));
  header.labels = std::move(labels);
}

}  // namespace

bool C3DTrackStreamArray::ExportC3D(CArchive& archive, const C3dOptions& options,
                                    const TakeSpan& span, ExportReport& report) const {
  ExportNames models;
  ExportNames names(kLongestLabel);
  std::vector<std::string> labels;
  // The order here must be that of Current().tracks, which find_points walks through, or markers
  // get each other's names.
  for (auto& name : NameTrajectories(*this, &Utf8ToWindows1252, models, names)) {
    labels.push_back(std::move(name.full));
  }
  const int unlabeled_count = options.unlabeled_tracks ? GetUnlabeledCount() : 0;
  for (int i = 0; i < unlabeled_count; ++i) {
    labels.push_back(names.Add(Utf8ToWindows1252(GetUnlabeledTrack(i)->GetMarkerName())));
  }
  // Comes before the writer is made, so nothing is written to the archive for a take without
  // tracks to export.
  if (labels.empty()) return false;

  const TakeSamples samples(*this, span);
  C3DFileHeader header;
  SetLabels(header, std::move(labels));
  header.frame_count = samples.GetCount();
  header.frame_rate = samples.GetRate();
  const Vistrel::sTimeCode timecode = GetFrameTimecode(samples.GetAt(0).before);
  if (timecode.valid) header.timecode = timecode;

  C3DWriter writer(archive, header);
  // Lives until the return, so the models are put back only after the last frame was solved.
  const ModelFrame model_frame(*this, options);
  const auto find_points = [&](int frame) {
    const std::optional<CMatrix4> from_world = model_frame.FromWorldAt(frame);
    // Without the model's frame no position can be expressed, so every marker gets a gap. The row
    // keeps its full width to stay in step with the labels.
    if (!from_world) return std::vector<C3DPoint>(header.labels.size());
    std::vector<C3DPoint> points;
    points.reserve(header.labels.size());
    for (const auto& track : Current().tracks) {
      const auto position = FindLabeledPosition(*track, frame);
      points.push_back(position ? MakePoint(*position, *from_world, options) : C3DPoint{});
    }
    for (int k = 0; k < unlabeled_count; ++k) {
      // Unlabeled tracks are not bridged: a missing sample is a gap at once.
      const C3DTrack* const sample = GetUnlabeledTrack(k)->GetTrack(frame);
      points.push_back(sample ? MakePoint(sample->position, *from_world, options) : C3DPoint{});
    }
    return points;
  };
  for (int i = 0; i < samples.GetCount(); ++i) {
    const auto [before, after, fraction] = samples.GetAt(i);
    std::vector<C3DPoint> points = find_points(before);
    // A sample that falls on a frame needs no second look. Otherwise both rows are already in file
    // coordinates, each by the model's pose at its own frame, and are blended in place: x from 100
    // to 200 at a fraction of 0.25 gives 125.
    if (after != before) {
      std::ranges::transform(points, find_points(after), points.begin(),
                             [&](const C3DPoint& from, const C3DPoint& to) {
                               return PointBetween(from, to, fraction);
                             });
    }
    writer.WriteFrame(points);
    report.progress((i + 1.0) / samples.GetCount());
  }
  writer.Finish();
  // There is room for one remark, and that on the model names goes first.
  report.remark = models.GetRemark().empty() ? names.GetRemark() : models.GetRemark();
  return true;
}
