/*
 * Builds artificial actors and the noisy 3D frames a tracker would get of them, so that tests can
 * compare its result with a known truth. An actor holds two copies of one model: poses go onto the
 * truth, a frame is sampled from the truth's markers, the test has the other copy tracked on it,
 * and the counts and errors then compare the two. Random values come from one seeded generator
 * that the stage owns, so adding or reordering calls changes those that follow.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <deque>
#include <memory>
#include <numbers>
#include <random>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/solvers/rigid_fit.h"
#include "workstation/tracking/solvers/tracking_settings.h"

inline constexpr float kStageDegree = std::numbers::pi_v<float> / 180;

inline float DegreesBetween(const CQuaternion& a, const CQuaternion& b) {
  return TurnBetween(a, b).Length() / kStageDegree;
}

inline std::shared_ptr<CSkeleton2> MakeStageBody(const std::vector<CVector3>& offsets) {
  auto body = LoadSkeletonTemplate(SkeletonTemplate::kRigidBody);
  CBone2* const bone = body->GetRootBone();
  for (const CVector3& offset : offsets) {
    const std::string name = "root" + std::to_string(body->GetMarkerCount() + 1);
    body->AddMarker(std::make_shared<CBoneMarker>(name, bone, offset), bone);
  }
  return body;
}

// No two of its distances are alike.
inline std::shared_ptr<CSkeleton2> MakeStageProp(float scale = 1, size_t marker_count = 4) {
  std::vector<CVector3> offsets = {
      {0.07f, 0, -0.02f}, {-0.06f, 0.01f, -0.07f}, {-0.02f, -0.04f, 0.05f}, {0.01f, 0.05f, 0.03f}};
  // Only four offsets are defined here. A larger count would fill the list up with default ones,
  // which are all alike.
  offsets.resize(marker_count);
  for (CVector3& offset : offsets) offset *= scale;
  return MakeStageBody(offsets);
}

inline std::shared_ptr<CSkeleton2> MakeStagePerson(
    float scale = 1, SkeletonTemplate id = SkeletonTemplate::kBody36Markers) {
  auto person = LoadSkeletonTemplate(id);
  person->SetScale(scale);
  return person;
}

// A model that is to be tracked, and its double that does the true motion.
struct StageActor {
  // Markers whose names begin like this.
  void Hide(std::string_view name, bool hide = true) {
    // Matching by prefix hides whole groups: on a body with ten markers, "root1" takes root10 as
    // well, and an empty name takes every marker. It shows from the next MakeFrame on.
    for (int i = 0; i < truth->GetMarkerCount(); ++i) {
      if (truth->GetMarker(i)->GetName().starts_with(name)) hidden[i] = hide;
    }
  }
  void Place(const CVector3& position, const CQuaternion& rotation) {
    truth->GetRootBone()->pose.SetPosition(position);
    truth->GetRootBone()->pose.SetRotation(rotation);
    truth->Refresh();
  }
  // Every joint swings about all axes at its own pace, the hands at some metres a second.
  void Dance(float time, const CVector3& place) {
    float phase = static_cast<float>(first_id);
    const auto swing = [&](float degrees) {
      phase += 2.4f;
      // The pace lies between 2 and 6 radians a second, depending on the phase, and the angle
      // stays within the given degrees to either side. Every call moves the phase on, so adding or
      // dropping one changes the joints after it.
      return degrees * kStageDegree * std::sin(time * (4 + 2 * std::sin(phase * 3)) + phase);
    };
    for (const auto& bone : truth->GetBones()) {
      if (bone->IsEndSite()) continue;
      const std::string name = bone->GetName();
      const bool is_limb = name.ends_with("Arm") || name.ends_with("Shin");
      const float degrees = is_limb ? 35 : 12;
      const CVector3 turn{swing(degrees), swing(degrees), swing(degrees)};
      bone->pose.SetRotation(QuaternionFromAxis(turn, turn.Length()));
    }
    // Place comes last because it refreshes the truth, which the loop above doesn't do.
    Place(place + CVector3{0.2f * std::sin(time * 2), 1, 0},
          QuaternionFromYawPitchRoll(time + phase, swing(10), swing(10)));
  }

  bool IsTracked() const { return model->GetRootBone()->IsTracked(); }
  int CountLabels(bool right) const {
    int count = 0;
    for (int i = 0; i < model->GetMarkerCount(); ++i) {
      const C3DMarker* const assigned = model->GetMarker(i)->GetAssignedMarker();
      // A marker without a measurement counts neither as right nor as wrong, so the two counts
      // needn't add up to the marker count. For marker 3 of an actor whose first id is 1000, only
      // id 1003 is right; 2003 or a stray's -1 is wrong.
      count += assigned != nullptr && (assigned->GetId() == first_id + i) == right;
    }
    return count;
  }
  int CountRightLabels() const { return CountLabels(true); }
  int CountWrongLabels() const { return CountLabels(false); }
  // Metres.
  float GetJointError(int bone) const {
    return Distance(model->GetBone(bone)->GetWorldPosition(),
                    truth->GetBone(bone)->GetWorldPosition());
  }
  float GetLargestJointError() const {
    float largest = 0;
    for (int i = 0; i < model->GetBoneCount(); ++i) largest = std::max(largest, GetJointError(i));
    return largest;
  }
  float GetRootDegreesOff() const {
    return DegreesBetween(model->GetRootBone()->GetWorldRotation(),
                          truth->GetRootBone()->GetWorldRotation());
  }

  std::shared_ptr<CSkeleton2> model;
  std::shared_ptr<CSkeleton2> truth;
  int32_t first_id = 0;  // of its markers in the frames
  // By marker index. It is sized once, when the actor is added, so the truth mustn't gain markers
  // later.
  std::vector<bool> hidden;
  int shown_count = 0;  // in the last frame
};

// Makes the 3D frames that cameras would give of its actors. A marker's id tells what it truly is;
// strays have ids below 0. The tracking settings are the defaults again when it goes.
class Stage {
 public:
  ~Stage() { SetTrackingSettings({}); }

  StageActor& Add(std::shared_ptr<CSkeleton2> model) {
    // The first actor gets 1000, the second 2000, so ids stay apart as long as no model has more
    // than 1000 markers.
    const int32_t first_id = 1000 * (static_cast<int32_t>(actors.size()) + 1);
    return actors.emplace_back(model, model->Clone(), first_id,
                               std::vector<bool>(model->GetMarkerCount()));
  }
  std::vector<std::shared_ptr<CSkeleton2>> GetModels() const {
    std::vector<std::shared_ptr<CSkeleton2>> models;
    for (const StageActor& actor : actors) models.push_back(actor.model);
    return models;
  }

  float Uniform(float least, float most) {
    return std::uniform_real_distribution(least, most)(random);
  }
  CVector3 Scatter(float deviation) {
    return CVector3{normal_(random), normal_(random), normal_(random)} * deviation;
  }
  CQuaternion AnyRotation() { return QuaternionFromAxis(Scatter(1), Uniform(0, 6.28f)); }
  // In a room of 4 by 4 metres.
  CVector3 AnyPlace() { return {Uniform(-2, 2), Uniform(0, 2), Uniform(-2, 2)}; }
  void ScatterStrays(size_t count) {
    // Replaces the strays of an earlier call. They keep their places from frame to frame, apart
    // from the noise.
    strays.resize(count);
    for (CVector3& stray : strays) stray = AnyPlace();
  }
  // Joints turn by a deviation of 7 to 20 degrees about each axis.
  void StrikeAnyPose(StageActor& actor, const CVector3& place) {
    const float deviation = Uniform(7, 20) * kStageDegree;
    for (const auto& bone : actor.truth->GetBones()) {
      // Drawn for end sites too, though they don't use it. Skipping the draw would shift the
      // random values of everything that comes after.
      const CVector3 turn = Scatter(deviation);
      if (!bone->IsEndSite()) bone->pose.SetRotation(QuaternionFromAxis(turn, turn.Length()));
    }
    actor.Place(place, AnyRotation());
  }

  // In no order that could help.
  std::shared_ptr<C3DMarkerSet> MakeFrame(float time) {
    std::vector<C3DMarkerSet::Marker> markers;
    for (StageActor& actor : actors) {
      actor.shown_count = 0;
      for (int i = 0; i < actor.truth->GetMarkerCount(); ++i) {
        // A hidden marker draws no random number, so hiding one also changes the noise of those
        // after it. With a missing share of 0 the comparison never holds, and whatever isn't
        // hidden is shown.
        if (actor.hidden[i] || Uniform(0, 1) < missing) continue;
        const CVector3 seen = actor.truth->GetMarker(i)->position + Scatter(noise);
        markers.push_back(std::make_shared<C3DMarker>(actor.first_id + i, seen));
        ++actor.shown_count;
      }
    }
    for (const CVector3& stray : strays) {
      markers.push_back(std::make_shared<C3DMarker>(-1, stray + Scatter(noise)));
    }
    std::ranges::shuffle(markers, random);
    auto frame = std::make_shared<C3DMarkerSet>();
    frame->SetAll(std::move(markers));
    frame->SetTimeStamp(time);
    return frame;
  }

  // A deque, because Add hands out references: growing at the end leaves those to earlier actors
  // valid, which a vector wouldn't.
  std::deque<StageActor> actors;
  std::vector<CVector3> strays;
  float noise = 0.0003f;  // metres, along each axis
  float missing = 0;      // the share of the actors' markers, anew in every frame
  std::mt19937 random{11};

 private:
  std::normal_distribution<float> normal_;
};
