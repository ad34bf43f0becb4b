/*
 * Turns skeletons into trees of FBX nulls and writes their motion through a take. Add collects the
 * bones of the models in one flat list with their final names, parents and rest offsets, and the
 * writers go through that list, so the names agree between the sections. The models therefore have
 * to be added before anything is written. For the curves, Sample first solves the whole take and
 * stores the values by null, and the text is made from these.
 */
#include "workstation/document/fbx/fbx_nulls.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/fbx/fbx_take.h"
#include "workstation/document/fbx/fbx_text.h"
#include "workstation/tracking/files/bvh_writer.h"
#include "workstation/tracking/model/geometry.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/take_poses.h"

namespace {

// Takes one value for each sample, starting at the first, since the position in the list gives the
// key its time.
void WriteFbxNullKeys(FbxText& text, const std::vector<CVector3>& values, Axis axis,
                      const FbxTake& take) {
  text.BeginKeys(static_cast<int>(values.size()));
  for (int sample = 0; const CVector3& value : values) {
    text.PutKey(take.GetTime(sample++), Coordinate(value, axis));
  }
  text.EndKeys();
}

}  // namespace

void FbxNulls::Add(const std::shared_ptr<CSkeleton2>& model, const std::string& name) {
  std::lock_guard guard(model->GetLock());
  // Parents are looked for from here on, among the nulls of this model.
  const size_t first = nulls_.size();
  for (int i = 0; const CBone2* const bone = model->GetBone(i); ++i) {
    Null null{model,
              bone,
              bone->IsRoot(),
              names_.Add("Model::" + name + ":" + FbxName(bone->GetName(), kLongestFbxModelName) +
                         "Null"),
              "Model::Scene",
              FbxPlace(bone->rest.offset)};
    // A null stays under the scene unless its parent is already in the list, so a parent has to
    // come before its children.
    for (size_t other = first; other < nulls_.size(); ++other) {
      if (nulls_[other].bone == bone->GetParent()) null.parent_name = nulls_[other].name;
    }
    nulls_.push_back(std::move(null));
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
                                               const std::function<void()>& sample_done) {
  std::vector<Motion> motions(nulls_.size());
  for (Motion& motion : motions) motion.degrees.reserve(take.GetSampleCount());

  const TakePoses poses(takes, take.GetSamples());
  std::vector<int> first_sightings;
  // A bone that isn't a root takes over the sighting of the null before it, so each model has to
  // begin with its root.
  for (const Null& null : nulls_) {
    first_sightings.push_back(null.is_root ? poses.FindFirstSighting(*null.model)
                                           : first_sightings.back());
    // A first sighting equal to the sample count means that there was none. The name is set once
    // and then kept, also when later takes are sampled.
    if (unseen_model_.empty() && first_sightings.back() == take.GetSampleCount()) {
      unseen_model_ = null.model->GetName();
    }
  }
  std::vector<CVector3> angles(nulls_.size());  // radians, in the last sample
  for (int sample = 0; sample < take.GetSampleCount(); ++sample) {
    poses.Solve(sample);
    for (size_t i = 0; i < nulls_.size(); ++i) {
      const CBone2& bone = *nulls_[i].bone;
      // The bones hold the pose of the sample just solved, so they are read before the next one
      // is.
      if (nulls_[i].is_root) motions[i].places.push_back(FbxPlace(bone.GetPosition()));
      const CVector3 turn = MirroredEulerAngles(bone.GetRotation());
      // The angles of the sample before go in as the reference for the new ones; the first sample
      // has none and keeps its own. They stay in radians here, and only the stored copy becomes
      // degrees.
      angles[i] = sample > 0 ? NearestEulerAngles(turn, angles[i]) : turn;
      motions[i].degrees.push_back(angles[i] * kDegreesInRadian);
    }
    sample_done();
  }
  // Who comes in late waits at the first sighting.
  for (size_t i = 0; i < nulls_.size(); ++i) {
    // With a first sighting at sample 3, samples 0 to 2 get the value of sample 3. The test skips
    // the empty places of bones that aren't roots, and models that were never seen.
    for (auto* const values : {&motions[i].places, &motions[i].degrees}) {
      const int first = first_sightings[i];
      if (first < std::ssize(*values)) std::fill_n(values->begin(), first, (*values)[first]);
    }
  }
  return motions;
}

void FbxNulls::WriteCurves(FbxText& text, const FbxTake& take, C3DTrackStreamArray& takes,
                           const std::function<void()>& sample_done) {
  if (IsEmpty()) return;
  // Solving gives all bones for one sample, but the text wants all samples of one axis, so
  // everything is sampled before the first curve.
  const std::vector<Motion> motions = Sample(take, takes, sample_done);
  for (size_t i = 0; i < nulls_.size(); ++i) {
    text.Line(8, R"(Model: "%s"{)", nulls_[i].name.c_str());
    text.Transform([&](FbxChannel channel, Axis axis) {
      if (channel == FbxChannel::kScaling) {
        text.Line(24, "Default: 1");
      } else if (channel == FbxChannel::kRotation) {
        WriteFbxNullKeys(text, motions[i].degrees, axis, take);
      } else if (nulls_[i].is_root) {
        WriteFbxNullKeys(text, motions[i].places, axis, take);
      } else {
        // The bone keeps its rest offset from its parent, and its motion is in the rotation alone.
        text.Line(24, "Default: %0.3f", Coordinate(nulls_[i].offset, axis));
      }
    });
  }
}
