#include "workstation/document/fbx/fbx_nulls.h"

#include <mutex>

#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/fbx/fbx_take.h"
#include "workstation/document/fbx/fbx_text.h"
#include "workstation/tracking/files/bvh_writer.h"
#include "workstation/tracking/model/geometry.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"

namespace {

std::string FbxNullName(const CSkeleton2& model, const CBone2& bone) {
  constexpr size_t kLongest = 49;
  return "Model::" + FbxName(model.GetName(), kLongest) + ":" + FbxName(bone.GetName(), kLongest) +
         "Null";
}

void WriteFbxNullKeys(FbxText& text, const std::vector<CVector3>& values, Axis axis,
                      int64_t start) {
  const auto count = static_cast<int>(values.size());
  text.BeginKeys(count);
  for (int sample = 0; sample < count; ++sample) {
    if (sample > 0) text.Put(",");
    text.PutKey(start + sample * kFbxTick, Coordinate(values[sample], axis));
    text.WrapKeysBehind(sample);
  }
  text.EndLine();
}

}  // namespace

void FbxNulls::Add(const std::shared_ptr<CSkeleton2>& model) {
  std::lock_guard guard(model->GetLock());
  for (int i = 0; const CBone2* const bone = model->GetBone(i); ++i) {
    nulls_.push_back({model, bone, bone->IsRoot(), FbxNullName(*model, *bone),
                      bone->IsRoot() ? "Model::Scene" : FbxNullName(*model, *bone->GetParent()),
                      FbxPlace(bone->rest.offset)});
    if (model->IsFaceTemplate()) break;
  }
}

void FbxNulls::WriteObjects(FbxText& text) const {
  for (const Null& null : nulls_) {
    text.Line(4, R"(Model: "%s", "Null" {)", null.name.c_str());
    text.Line(8, "Properties60:  {");
    text.Properties({{"MultiTake", "int", "1"}});
    text.ModelProperties(null.offset, true);
    text.Properties({{"Size", "double", "100"}, {"Look", "enum", "1"}});
    text.ModelSettings(true, "Null", 'T');
    text.Line(4, "}");
  }
}

void FbxNulls::WriteRelations(FbxText& text) const {
  for (const Null& null : nulls_) {
    text.Line(4, R"(Model: "%s", "Null" {)", null.name.c_str());
    text.Line(4, "}");
  }
}

void FbxNulls::WriteConnections(FbxText& text) const {
  for (const Null& null : nulls_) {
    text.Line(4, R"(Connect: "OO", "%s", "%s")", null.name.c_str(), null.parent_name.c_str());
  }
}

std::vector<FbxNulls::Motion> FbxNulls::Sample(const FbxTake& take, C3DTrackStreamArray& takes,
                                               const std::function<void()>& sample_done) const {
  const int count = take.GetSampleCount();
  std::vector<Motion> motions(nulls_.size());
  for (Motion& motion : motions) motion.degrees.reserve(count);

  const TrackerPause pause;
  takes.BindTakeModels();
  for (int sample = 0; sample < count; ++sample) {
    // By the frame's number, because the takes seek only while they drive the playback.
    const int frame = takes.FindNearestFrame(take.GetTime(sample));
    GetTracker().SolveSkeletonsAtFrame(frame, CModelSolver::kFromTrajectories);
    for (size_t i = 0; i < nulls_.size(); ++i) {
      const CBone2& bone = *nulls_[i].bone;
      if (nulls_[i].is_root) motions[i].places.push_back(FbxPlace(bone.GetPosition()));
      motions[i].degrees.push_back(MirroredEulerAngles(bone.GetRotation()) * kDegreesInRadian);
    }
    sample_done();
  }
  takes.SeekTime(take.GetTime(count - 1));
  return motions;
}

void FbxNulls::WriteCurves(FbxText& text, const FbxTake& take, C3DTrackStreamArray& takes,
                           const std::function<void()>& sample_done) const {
  if (IsEmpty() || take.GetSampleCount() == 0) return;
  const std::vector<Motion> motions = Sample(take, takes, sample_done);
  for (size_t i = 0; i < nulls_.size(); ++i) {
    text.Line(8, R"(Model: "%s"{)", nulls_[i].name.c_str());
    text.Transform([&](FbxChannel channel, Axis axis) {
      if (channel == FbxChannel::kScaling) {
        text.Line(24, "Default: 1");
      } else if (channel == FbxChannel::kRotation) {
        WriteFbxNullKeys(text, motions[i].degrees, axis, take.GetStart());
      } else if (nulls_[i].is_root) {
        WriteFbxNullKeys(text, motions[i].places, axis, take.GetStart());
      } else {
        text.Line(24, "Default: %0.3f", Coordinate(nulls_[i].offset, axis));
      }
    });
  }
}
