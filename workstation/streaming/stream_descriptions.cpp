#include "workstation/streaming/stream_descriptions.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>

#include "workstation/base/log.h"
#include "workstation/base/text.h"
#include "workstation/data/trajectories/export_names.h"
#include "workstation/doors/doc.h"
#include "workstation/streaming/streamed_models.h"

namespace {

// Characters; clients have buffers of these sizes.
constexpr size_t kLongestStreamedName = 99;
constexpr size_t kLongestStreamedMarkerName = 127;

// All names are Windows-1252.
std::string StreamedName(const std::string& name) { return name.substr(0, kLongestStreamedName); }

// Into a field that is still all zeros.
void FillNameField(char (&field)[kStreamNameSize], std::string_view name) {
  name.copy(field, kStreamNameSize - 1);
}

RigidBodyDescription DescribeBone(const CSkeleton2& model, const std::string& name,
                                  const CBone2& bone) {
  RigidBodyDescription description;
  FillNameField(description.name,
                StreamedName(name) + '_' + StreamedName(Utf8ToWindows1252(bone.GetName())));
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
  ExportNames names;  // Clients that go by them find everybody, also those who are called alike.
  std::vector<std::pair<std::shared_ptr<CSkeleton2>, std::string>> models;
  for (const auto& model : DocHoldSkeletons()) {
    std::lock_guard guard(model->GetLock());
    models.emplace_back(model, names.Add(Utf8ToWindows1252(model->GetName())));
  }
  if (options.marker_positions) {
    for (const auto& [model, name] : models) {
      std::lock_guard guard(model->GetLock());
      AddMarkerNames(*model, name);
    }
    AddMarkerSet();
  }
  if (options.rigid_body_data) {
    for (const auto& [model, name] : models) {
      std::lock_guard guard(model->GetLock());
      if (IsStreamedAsSkeleton(*model, options)) {
        AddSkeleton(*model, name);
      } else {
        AddRigidBodies(*model, name);
      }
    }
  }
}

void StreamDescriptions::AddMarkerNames(const CSkeleton2& model, const std::string& name) {
  for (const auto& marker : model.GetMarkers()) {
    std::string full_name = name + ':' + Utf8ToWindows1252(marker->GetName());
    std::ranges::replace(full_name, ' ', '_');
    marker_names_.push_back(full_name.substr(0, kLongestStreamedMarkerName));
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

void StreamDescriptions::AddSkeleton(const CSkeleton2& model, const std::string& name) {
  DataDescription* const description = AddDescription(DescriptionType::kSkeleton);
  if (description == nullptr) return;
  SkeletonDescription& skeleton = skeletons_.emplace_back();
  description->skeleton = &skeleton;
  FillNameField(skeleton.name, StreamedName(name));
  skeleton.id = model.GetId();
  skeleton.rigid_body_count = std::min(model.GetBoneCount(), SkeletonDescription::kMaxRigidBodies);
  if (skeleton.rigid_body_count < model.GetBoneCount()) LogOnceThatDescriptionsAreLeftOut();
  for (int i = 0; i < skeleton.rigid_body_count; ++i) {
    skeleton.rigid_bodies[i] = DescribeBone(model, name, *model.GetBone(i));
  }
}

void StreamDescriptions::AddRigidBodies(const CSkeleton2& model, const std::string& name) {
  for (const auto& bone : model.GetBones()) {
    DataDescription* const description = AddDescription(DescriptionType::kRigidBody);
    if (description == nullptr) return;
    description->rigid_body = &rigid_bodies_.emplace_back(DescribeBone(model, name, *bone));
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
