#pragma once

#include <deque>
#include <string>
#include <vector>

#include "workstation/streaming/server/records.h"
#include "workstation/streaming/streaming_settings.h"

class CSkeleton2;

// The descriptions of all of the document's models, whether they are in a streaming list or not, as
// they are when this is made. Any thread that holds no model's lock may make one. What the record
// has no room for is left out, which is logged once.
class StreamDescriptions {
 public:
  explicit StreamDescriptions(const StreamingOptions& options);
  StreamDescriptions(const StreamDescriptions&) = delete;
  StreamDescriptions& operator=(const StreamDescriptions&) = delete;

  const sDataDescriptions& GetRecord() const { return record_; }

 private:
  void AddMarkerNames(const CSkeleton2& model, const std::string& name);
  void AddMarkerSet();
  void AddSkeleton(const CSkeleton2& model, const std::string& name);
  void AddRigidBodies(const CSkeleton2& model, const std::string& name);
  // Null when the record is full.
  DataDescription* AddDescription(DescriptionType type);

  sDataDescriptions record_;

  // What the record points to.
  MarkerSetDescription marker_set_;
  std::vector<std::string> marker_names_;
  std::vector<const char*> marker_name_pointers_;
  std::deque<RigidBodyDescription> rigid_bodies_;
  std::deque<SkeletonDescription> skeletons_;
};
