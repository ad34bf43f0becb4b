/*
 * Gathers the listed models' markers and bones into one frame, then has the server pack and post
 * it. BuildFrame goes through the models under their own locks and appends to vectors that keep
 * their memory from one frame to the next; FinishFrame sets the pointers into them at the very
 * end, because a vector that grows moves its contents. The counters and buffers belong to the
 * builder, so its calls must not overlap.
 */
#include "workstation/streaming/frame_builder.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <mutex>
#include <span>
#include <utility>

#include "camera-library/core/frames/time_code.h"
#include "workstation/base/app_mode.h"
#include "workstation/base/log.h"
#include "workstation/base/timeline_values.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"
#include "workstation/streaming/server_slot.h"
#include "workstation/streaming/streamed_models.h"
#include "workstation/tracking/files/skeleton_array.h"

namespace {

// The reference leads into the model's marker or the measured one, so callers keep the model
// locked while they use it.
const CVector3& MeasuredOrOwnPosition(const CBoneMarker& marker) {
  const C3DMarker* const measured = marker.GetAssignedMarker();
  return measured != nullptr ? measured->position : marker.position;
}

bool AreAllMarkersAssigned(const CSkeleton2& model) {
  return std::ranges::all_of(model.GetMarkers(), &CBoneMarker::GetAssignedMarker);
}

bool AreAllBonesTracked(const CSkeleton2& model) {
  return std::ranges::all_of(model.GetBones(), &CBone2::IsTracked);
}

struct PlayedFrame {
  int number = 0;  // in the take
  Vistrel::sTimeCode timecode;
};

// What the models stand on. By now the timeline may be elsewhere.
PlayedFrame FindPlayedFrame(const C3DMarkerSet* markers, int trajectory_frame) {
  if (markers != nullptr) {
    // 0.25 seconds at 120 frames a second is frame 30. Rounding keeps a product that falls just
    // short of a whole number from giving the frame before.
    const float frame = markers->GetTimeStamp() * static_cast<float>(TimelineFrameRate);
    return {static_cast<int>(std::lround(frame)), markers->timecode};
  }
  const C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  // Without takes the number is 0 and the timecode is a default one.
  if (takes == nullptr) return {};
  std::lock_guard guard(takes->GetLock());
  return {trajectory_frame, takes->GetFrameTimecode(trajectory_frame)};
}

}  // namespace

void FrameBuilder::SendStreamingFrame(float latency, const C3DMarkerSet* markers,
                                      int trajectory_frame) {
  const sFrameOfMocapData* const frame = BuildFrame(latency, markers, trajectory_frame);
  if (frame == nullptr) return;
  // Taken only once the frame is built, when no model is locked any more, and kept until the
  // packet is posted.
  const ServerSlot slot;
  if (slot.server == nullptr) return;
  slot.server->PacketizeFrameOfMocapData(frame, &packet_);
  slot.server->PostPacket(&packet_);
}

const sFrameOfMocapData* FrameBuilder::BuildFrame(float latency, const C3DMarkerSet* markers,
                                                  int trajectory_frame) {
  options_ = GetStreamingOptions();
  // Asked once per call, since asking counts. A frame that is due but turns out empty has used up
  // its turn.
  if (!IsFrameDue()) return nullptr;
  // The shared pointers keep the models alive while the frame is built, even if the document drops
  // them meanwhile.
  HoldListedModels();
  if (marker_models_.empty() && body_models_.empty() && !options_.unlabeled_markers) return nullptr;

  BeginFrame(latency, markers, trajectory_frame);
  if (options_.marker_positions) {
    for (const auto& model : marker_models_) AddModelMarkers(*model);
    // Other markers go out only along with marker positions; their own option alone does nothing.
    if (options_.unlabeled_markers) AddOtherMarkers(markers, trajectory_frame);
  }
  if (options_.rigid_body_data) {
    for (const auto& model : body_models_) AddModelBodies(*model);
  }
  FinishFrame();
  // Lets go of the models, so that one deleted from the document doesn't live on until the next
  // frame.
  marker_models_.clear();
  body_models_.clear();

  // Unlabelled markers alone make no frame.
  const int entries = frame_.marker_set_count + frame_.rigid_body_count + frame_.skeleton_count;
  return entries > 0 ? &frame_ : nullptr;
}

bool FrameBuilder::IsFrameDue() {
  if (!StreamingStarted || !(options_.marker_positions || options_.rigid_body_data)) return false;
  // With a reduction of 6 the count climbs from 0 to 6 over six calls that are left out; the
  // seventh is due and sets it back. With 0 each call is due.
  const bool is_due = frames_left_out_ >= options_.frame_rate_reduction;
  frames_left_out_ = is_due ? 0 : frames_left_out_ + 1;
  return is_due;
}

void FrameBuilder::HoldListedModels() {
  if (const CSkeletonArray* const models = CurrentDocument().GetSkeletons()) {
    models->GetListed(marker_models_, body_models_);
  }
}

void FrameBuilder::BeginFrame(float latency, const C3DMarkerSet* markers, int trajectory_frame) {
  const auto [played_number, timecode] = FindPlayedFrame(markers, trajectory_frame);
  // Outside edit mode the number comes from a running count that this call moves on, so it is made
  // once, and only for a frame that is due.
  frame_.frame_number =
      CurrentAppMode == AppMode::kEdit ? played_number : GetStreamFrameNumber(true);
  frame_.latency = latency;
  frame_.timecode = timecode.timeCodeWord;
  frame_.timecode_sub_frame = timecode.subFrame;

  // Counted up while models are added, so it has to start at 0 here; FinishFrame takes the other
  // counts from the vectors.
  frame_.skeleton_count = 0;
  model_markers_.clear();
  other_markers_.clear();
  rigid_bodies_.Clear();
  bones_.Clear();
}

void FrameBuilder::AddModelMarkers(const CSkeleton2& model) {
  std::lock_guard guard(model.GetLock());
  if (!model.IsEnabled()) return;
  // One missing marker keeps back all markers of the model, but not its bodies, which have an
  // option of their own.
  if (options_.pause_when_markers_missing && !AreAllMarkersAssigned(model)) return;
  const bool is_local = options_.local_marker_positions;
  // Inverted once per model. Local positions are seen from the root, so they change neither when
  // the model moves nor when it turns as a whole.
  const CMatrix4 root_from_world = is_local ? model.GetRootMatrix().Inverse() : CMatrix4{};
  // In the order in which the descriptions name them, whichever their bones keep them in.
  for (const auto& marker : model.GetMarkers()) {
    const CVector3& position = MeasuredOrOwnPosition(*marker);
    model_markers_.push_back(
        ToStream(is_local ? TransformPoint(position, root_from_world) : position));
  }
}

void FrameBuilder::AddOtherMarkers(const C3DMarkerSet* markers, int trajectory_frame) {
  if (markers != nullptr) {
    for (int i = 0; const auto marker = markers->GetAt(i); ++i) {
      other_markers_.push_back(ToStream(marker->position));
    }
    return;
  }
  const C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr) return;
  // Held through both loops below, as the samples are read in place.
  std::lock_guard guard(takes->GetLock());
  const auto add_sample = [&](const C3DTrackStream& trajectory) {
    // A trajectory with a gap at this frame has no sample and adds nothing.
    if (const C3DTrack* const sample = trajectory.GetTrack(trajectory_frame)) {
      other_markers_.push_back(ToStream(sample->position));
    }
  };
  // Labelled trajectories count as other markers too and come before the unlabelled ones.
  for (int i = 0; const auto* const labelled = takes->GetTrackStream(i); ++i) add_sample(*labelled);
  for (int i = 0; i < takes->GetUnlabeledCount(); ++i) add_sample(*takes->GetUnlabeledTrack(i));
}

void FrameBuilder::AddModelBodies(const CSkeleton2& model) {
  std::lock_guard guard(model.GetLock());
  if (!model.IsEnabled()) return;
  if (options_.pause_when_rigid_body_fails && !AreAllBonesTracked(model)) return;
  // Of a face, only the head.
  const int bones =
      model.IsFaceTemplate() ? std::min(model.GetBoneCount(), 1) : model.GetBoneCount();

  if (!IsStreamedAsSkeleton(model, options_)) {
    // All models share this room: with 998 of 1000 places taken, a model of three bones gets two
    // in.
    const int taken = static_cast<int>(rigid_bodies_.records.size());
    const int count = Fit(bones, sFrameOfMocapData::kMaxRigidBodies - taken);
    for (int i = 0; i < count; ++i) AddBone(model, *model.GetBone(i), rigid_bodies_);
  } else if (Fit(1, sFrameOfMocapData::kMaxSkeletons - frame_.skeleton_count) == 1) {
    const int count = Fit(bones, SkeletonDescription::kMaxRigidBodies);
    for (int i = 0; i < count; ++i) AddBone(model, *model.GetBone(i), bones_);
    // The pointer to its bones waits for FinishFrame, as bones_ may still grow and move.
    frame_.skeletons[frame_.skeleton_count++] = {model.GetId(), count};
  }
}

void FrameBuilder::AddBone(const CSkeleton2& model, const CBone2& bone, Bodies& bodies) const {
  // Local data is the bone's pose relative to its parent; the markers below stay in world
  // coordinates either way.
  const bool is_local = options_.local_child_data;
  const CQuaternion rotation = is_local ? bone.pose.GetRotation() : bone.GetWorldRotation();
  RigidBodyRecord& body = bodies.records.emplace_back();
  body.id = StreamedBoneId(model, bone);
  body.position = ToStream(is_local ? bone.pose.GetPosition() : bone.GetWorldPosition());
  // A true mirror image would negate qy and qz instead; clients rely on this, its conjugate.
  body.qx = options_.right_handed ? -rotation.x : rotation.x;
  body.qy = rotation.y;
  body.qz = rotation.z;
  body.qw = rotation.w;
  if (!options_.rigid_body_marker_positions) return;
  // Has to equal the number of markers pushed below, because Link walks through them by this
  // count.
  body.marker_count = bone.GetMarkerCount();
  for (const auto& marker : bone.GetMarkers()) {
    bodies.markers.push_back(ToStream(MeasuredOrOwnPosition(*marker)));
  }
}

void FrameBuilder::FinishFrame() {
  MarkerSetRecord& marker_set = frame_.marker_sets[0];
  std::strcpy(marker_set.name, kStreamedMarkerSetName);
  marker_set.marker_count = static_cast<int32_t>(model_markers_.size());
  marker_set.markers = model_markers_.data();
  // The set is filled in even when it has no markers, but then the count hides it.
  frame_.marker_set_count = model_markers_.empty() ? 0 : 1;

  frame_.other_marker_count = static_cast<int32_t>(other_markers_.size());
  frame_.OtherMarkers = other_markers_.data();

  rigid_bodies_.Link();
  frame_.rigid_body_count = static_cast<int32_t>(rigid_bodies_.records.size());
  // Copied after Link, so that the copies carry their marker pointers too. Fit has kept the number
  // within the frame's fixed array.
  std::ranges::copy(rigid_bodies_.records, frame_.rigid_bodies);

  bones_.Link();
  // The bones lie in the order of the skeletons: if the first has three and the second one, they
  // start at records 0 and 3.
  const RigidBodyRecord* next_bone = bones_.records.data();
  for (SkeletonRecord& skeleton : std::span(frame_.skeletons, frame_.skeleton_count)) {
    skeleton.rigid_bodies = next_bone;
    next_bone += skeleton.rigid_body_count;
  }
}

int FrameBuilder::Fit(int wanted, int room) {
  // The exchange runs only when something is cut, so the warning comes at the first cut and never
  // again from this builder.
  if (wanted > room && !std::exchange(cut_logged_, true)) {
    LogWarning("There are too many bodies or bones for a frame: clients don't get all of them.");
  }
  return std::min(wanted, room);
}

StreamPosition FrameBuilder::ToStream(const CVector3& position) const {
  // At 100 percent a position of 1 becomes 1000, at 20 percent 200. Negating x alone then turns
  // the result into right-handed coordinates.
  const CVector3 scaled = position * (static_cast<float>(options_.scale_percent) * 10);
  return {options_.right_handed ? -scaled.x : scaled.x, scaled.y, scaled.z};
}

void FrameBuilder::Bodies::Clear() {
  records.clear();
  markers.clear();
}

void FrameBuilder::Bodies::Link() {
  // Relies on markers having been added record by record: counts of 3, 0 and 2 give starts at 0, 3
  // and 3.
  const StreamPosition* next_marker = markers.data();
  for (RigidBodyRecord& record : records) {
    record.markers = next_marker;
    next_marker += record.marker_count;
  }
}
