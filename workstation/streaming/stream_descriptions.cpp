#include "workstation/streaming/stream_descriptions.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "workstation/base/log.h"
#include "workstation/base/text.h"
#include "workstation/doors/doc.h"
#include "workstation/streaming/streamed_models.h"

namespace {

// Characters; clients have buffers of these sizes.
constexpr size_t kLongestStreamedName = 99;
constexpr size_t kLongestStreamedMarkerName = 127;

std::string StreamedName(const std::string& name, size_t longest = kLongestStreamedName) {
  return Utf8ToWindows1252(name).substr(0, longest);
}

// Into a field that is still all zeros.
void FillNameField(char (&field)[kStreamNameSize], std::string_view name) {
  name.copy(field, kStreamNameSize - 1);
}

RigidBodyDescription DescribeBone(const CSkeleton2& model, const CBone2& bone) {
  RigidBodyDescription description;
  FillNameField(description.name,
                StreamedName(model.GetName()) + '_' + StreamedName(bone.GetName()));
  description.id = StreamedBoneId(model, bone);
  if (!bone.IsRoot()) {
    const CVector3& offset = bone.GetOffset();
    description.parent_id = bone.GetParent()->GetId();
    description.offset = {offset.x, offset.y, offset.z};
  }
  return description;
}

void LogOnceThatDescriptionsAreLeftOut() {
  static std::atomic<bool> logged{false};
  if (!logged.exchange(true)) {
    LogWarning("There are too many bodies or bones to describe: clients don't learn of all.");
  }
}

}  // namespace

StreamDescriptions::StreamDescriptions(const StreamingOptions& options) {
  const std::vector<std::shared_ptr<CSkeleton2>> models = DocHoldSkeletons();
  if (options.marker_positions) {
    for (const auto& model : models) {
      std::lock_guard guard(model->GetLock());
      AddMarkerNames(*model);
    }
    AddMarkerSet();
  }
  if (options.rigid_body_data) {
    for (const auto& model : models) {
      std::lock_guard guard(model->GetLock());
      if (IsStreamedAsSkeleton(*model, options)) {
        AddSkeleton(*model);
      } else {
        AddRigidBodies(*model);
      }
    }
  }
}

void StreamDescriptions::AddMarkerNames(const CSkeleton2& model) {
  for (const auto& marker : model.GetMarkers()) {
    std::string name = model.GetName() + ':' + marker->GetName();
    std::ranges::replace(name, ' ', '_');
    marker_names_.push_back(StreamedName(name, kLongestStreamedMarkerName));
  }
}

void StreamDescriptions::AddMarkerSet() {
  if (marker_names_.empty()) return;
  for (const std::string& name : marker_names_) marker_name_pointers_.push_back(name.c_str());
  FillNameField(marker_set_.name, kStreamedMarkerSetName);
  marker_set_.marker_count = static_cast<int32_t>(marker_names_.size());
  marker_set_.marker_names = marker_name_pointers_.data();
  if (DataDescription* const description = AddDescription(DescriptionType::kMarkerSet)) {
    description->marker_set = &marker_set_;
  }
}

void StreamDescriptions::AddSkeleton(const CSkeleton2& model) {
  DataDescription* const description = AddDescription(DescriptionType::kSkeleton);
  if (description == nullptr) return;
  SkeletonDescription& skeleton = skeletons_.emplace_back();
  description->skeleton = &skeleton;
  FillNameField(skeleton.name, StreamedName(model.GetName()));
  skeleton.id = model.GetId();
  skeleton.rigid_body_count = std::min(model.GetBoneCount(), SkeletonDescription::kMaxRigidBodies);
  if (skeleton.rigid_body_count < model.GetBoneCount()) LogOnceThatDescriptionsAreLeftOut();
  for (int i = 0; i < skeleton.rigid_body_count; ++i) {
    skeleton.rigid_bodies[i] = DescribeBone(model, *model.GetBone(i));
  }
}

void StreamDescriptions::AddRigidBodies(const CSkeleton2& model) {
  for (const auto& bone : model.GetBones()) {
    DataDescription* const description = AddDescription(DescriptionType::kRigidBody);
    if (description == nullptr) return;
    description->rigid_body = &rigid_bodies_.emplace_back(DescribeBone(model, *bone));
  }
}

DataDescription* StreamDescriptions::AddDescription(DescriptionType type) {
  if (record_.count == sDataDescriptions::kMaxDescriptions) {
    LogOnceThatDescriptionsAreLeftOut();
    return nullptr;
  }
  DataDescription& description = record_.descriptions[record_.count++];
  description.type = type;
  return &description;
}
