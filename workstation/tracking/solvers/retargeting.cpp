#include "workstation/tracking/solvers/retargeting.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "workstation/tracking/model/record_fields.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

struct RepeatedMotion {
  std::shared_ptr<CSkeleton2> target;
  int32_t bone_id = 0;  // the target's
  // Of the source:
  SegmentCode code = SegmentCode::kNone;
  CQuaternion turn;  // in the world, since the reference pose
  CVector3 position;
  float standing_height = 0;
};

struct Leader {
  std::vector<RepeatedMotion> motions;
  float legs = 0;    // their length
  float ground = 0;  // the height of what he stands on
};

CQuaternion GetReferenceWorldRotation(const CBone2& bone) {
  return QuaternionFromMatrix(bone.GetReferenceMatrix());
}

// How much higher his lowest joint is than when he stands on the floor. It needn't be of a foot:
// who lies down may stretch his legs up.
float GetGround(const CSkeleton2& leader) {
  float lowest = std::numeric_limits<float>::max();
  float lowest_standing = lowest;
  for (const auto& bone : leader.GetBones()) {
    lowest = std::min(lowest, bone->GetWorldPosition().y);
    lowest_standing = std::min(lowest_standing, leader.GetStandingHeight(*bone));
  }
  return lowest - lowest_standing;
}

// Legs of another length carry him as much higher above the ground, and, unless he was brought to
// the leader's size, as much farther in a room of his own size. Who hangs on another part of the
// body, as on a hand, goes where that is.
CVector3 PlaceOfRoot(const CSkeleton2& target, const CBone2& root, const RepeatedMotion& motion,
                     const Leader& leader) {
  const float legs = target.GetLegLength();
  if (legs <= 0 || leader.legs <= 0) return motion.position;
  const float ratio = legs / leader.legs;
  const float spread = target.IsRetargetScaled() ? 1 : ratio;
  CVector3 place = motion.position * spread;
  if (root.code == motion.code) {
    const float rise = motion.position.y - leader.ground - motion.standing_height;
    place.y = leader.ground * spread + target.GetStandingHeight(root) + rise * ratio;
  }
  return place;
}

void RepeatMotions(CSkeleton2& target, const Leader& leader) {
  std::lock_guard guard(target.GetLock());
  if (!target.IsEnabled()) return;

  StoredPose drag;  // of the root that the bone at hand hangs on
  for (const auto& bone : target.GetBones()) {
    if (bone->IsRoot()) drag = bone->drag;
    const auto motion = std::ranges::find_if(leader.motions, [&](const RepeatedMotion& candidate) {
      return candidate.target.get() == &target && candidate.bone_id == bone->GetId();
    });
    if (motion != leader.motions.end()) {
      CQuaternion rotation = QuaternionProduct(
          QuaternionProduct(GetReferenceWorldRotation(*bone), motion->turn), drag.rotation);
      if (bone->IsRoot()) {
        bone->pose.SetPosition(PlaceOfRoot(target, *bone, *motion, leader) + drag.offset);
      } else {
        rotation = QuaternionProduct(rotation, bone->GetParent()->GetWorldRotation().Conjugate());
      }
      bone->pose.SetRotation(rotation);
    }
    bone->UpdateTransform(false);
  }
  target.Refresh();
  target.BumpReaders();
}

// By which older programs compared people: the spine and the distances between the hips, the knees
// and the ankles. 0 for other models.
float GetSizeInOlderProgram(const CSkeleton2& model) {
  using enum SegmentCode;
  std::lock_guard guard(model.GetLock());
  float size = 0;
  for (const SegmentCode code : {kAbdomen, kChest, kNeck}) {
    const CBone2* const bone = model.GetBones().FindByCode(code);
    if (bone == nullptr) return 0;
    size += bone->reference.offset.Length();
  }
  for (const SegmentCode code : {kLeftThigh, kLeftShin, kLeftFoot}) {
    const CBone2* const left = model.GetBones().FindByCode(code);
    const CBone2* const right = model.GetBones().FindByCode(MirroredSegment(code));
    if (left == nullptr || right == nullptr) return 0;
    size += Distance(left->GetReferenceMatrix().GetTranslation(),
                     right->GetReferenceMatrix().GetTranslation());
  }
  return size;
}

// Older programs let people of another build float or sink. Who was lifted or pulled down since, to
// the floor or onto a stage, stays there; the others stand on the floor now.
float LiftSinceOlderProgram(const CBone2& source, const CBone2& target, float lift,
                            bool is_scaled) {
  constexpr float kLeast = 0.001F;  // metres, which may come from moving him about the floor
  const CSkeleton2& leader = *source.GetOwner();
  const CSkeleton2& repeater = *target.GetOwner();
  const float leaders_size = GetSizeInOlderProgram(leader);
  const float size = GetSizeInOlderProgram(repeater);
  if (source.code != target.code || leaders_size <= 0 || size <= 0) return lift;
  if (std::abs(lift) < kLeast) return 0;
  return lift + leader.GetStandingHeight(source) * (is_scaled ? 1 : size / leaders_size) -
         repeater.GetStandingHeight(target);
}

}  // namespace

void RetargetFrom(CSkeleton2& source) {
  Leader leader;
  {
    std::lock_guard guard(source.GetLock());
    for (const auto& bone : source.GetBones()) {
      for (const BoneLink& link : bone->GetAttachedBones()) {
        const CQuaternion turn = QuaternionProduct(GetReferenceWorldRotation(*bone).Conjugate(),
                                                   bone->GetWorldRotation());
        leader.motions.push_back({link.skeleton.lock(), link.bone_id, bone->code, turn,
                                  bone->GetWorldPosition(), source.GetStandingHeight(*bone)});
      }
    }
    if (leader.motions.empty()) return;
    leader.legs = source.GetLegLength();
    leader.ground = GetGround(source);
  }

  std::vector<const CSkeleton2*> done;
  for (const RepeatedMotion& motion : leader.motions) {
    if (motion.target == nullptr || std::ranges::count(done, motion.target.get()) > 0) continue;
    RepeatMotions(*motion.target, leader);
    done.push_back(motion.target.get());
  }
}

void RetargetAll(std::span<const std::shared_ptr<CSkeleton2>> models) {
  for (const auto& model : models) {
    if (model->IsEnabled()) RetargetFrom(*model);
  }
}

void RetargetingOfProject::Link::Transfer(CArchive& archive) {
  RecordFields fields(archive);
  for (EndOfLink* end : {&source, &target}) fields(end->model, end->model_id, end->bone_id);
  fields(flags, drag.offset, drag.rotation);
}

// Other projects may have given a model's file another id, which so only tells namesakes apart.
CSkeleton2* RetargetingOfProject::Find(Models models, const EndOfLink& end) {
  CSkeleton2* found = nullptr;
  for (const auto& model : models) {
    if (model->GetName() != end.model) continue;
    if (found == nullptr || model->GetId() == end.model_id) found = model.get();
  }
  return found;
}

void RetargetingOfProject::Resume(Models models) {
  const size_t linked = std::erase_if(waiting_, [&](const Link& link) {
    const CSkeleton2* const leader = Find(models, link.source);
    const CSkeleton2* const repeater = Find(models, link.target);
    if (leader == nullptr || repeater == nullptr) return false;
    CBone2* const source = leader->GetBones().FindById(link.source.bone_id);
    CBone2* const target = repeater->GetBones().FindById(link.target.bone_id);
    if (source == nullptr || target == nullptr || target->IsAttached()) return true;
    source->AttachBone(*target);
    const bool is_scaled = (link.flags & kIsScaled) != 0;
    StoredPose drag = link.drag;
    if ((link.flags & kStandsOnSoles) == 0) {
      drag.offset.y = LiftSinceOlderProgram(*source, *target, drag.offset.y, is_scaled);
    }
    const auto guard = target->LockOwner();
    target->drag = drag;
    target->GetOwner()->SetRetargetScaled(is_scaled);
    return true;
  });
  // The next frame may be long in coming.
  if (linked > 0) RetargetAll(models);
}

void RetargetingOfProject::Serialize(CArchive& archive, Models models) {
  if (archive.IsLoading()) {
    waiting_.clear();
    for (size_t left = archive.ReadCount(1); left > 0; --left) {
      waiting_.emplace_back().Transfer(archive);
    }
    return Resume(models);
  }
  std::vector<Link> links;
  for (const auto& model : models) {
    for (const auto& bone : model->GetBones()) {
      for (const BoneLink& link : bone->GetAttachedBones()) {
        const auto other = link.skeleton.lock();
        const CBone2* const target = other ? other->GetBones().FindById(link.bone_id) : nullptr;
        if (target == nullptr) continue;
        links.push_back({{model->GetName(), model->GetId(), bone->GetId()},
                         {other->GetName(), other->GetId(), link.bone_id},
                         kStandsOnSoles | (other->IsRetargetScaled() ? kIsScaled : 0),
                         target->drag});
      }
    }
  }
  // Behind those that the user may have made in their place.
  links.insert(links.end(), waiting_.begin(), waiting_.end());
  archive.WriteCount(links.size());
  for (Link& link : links) link.Transfer(archive);
}
