#pragma once

#include <cstddef>
#include <cstdint>

// What callers hand to the streaming server. The server only reads the records; whatever they point
// to stays the caller's. Texts are 8-bit and end with a zero.

// --- Packets ---

enum StreamMessage : uint16_t {
  kMessageConnect = 0,
  kMessageServerInformation = 1,
  kMessageNamedRequest = 2,
  kMessageNamedResponse = 3,
  kMessageDescriptionsRequest = 4,
  kMessageDescriptions = 5,
  kMessageFrameRequest = 6,
  kMessageFrame = 7,
  kMessageUnrecognised = 100,
};

// One datagram: the header and nDataBytes of the payload, little-endian.
struct sPacket {
  static constexpr size_t kHeaderSize = 4;
  static constexpr size_t kCapacity = 20000;  // of the payload

  uint16_t message_id = 0;
  uint16_t nDataBytes = 0;
  char payload[kCapacity] = {};
};
static_assert(sizeof(sPacket) == sPacket::kHeaderSize + sPacket::kCapacity);

inline constexpr size_t kStreamNameSize = 256;  // bytes, with the zero

// --- Frames ---

struct StreamPosition {
  float x = 0;
  float y = 0;
  float z = 0;
};

struct MarkerSetRecord {
  char name[kStreamNameSize] = {};
  int32_t marker_count = 0;
  const StreamPosition* markers = nullptr;
};

struct RigidBodyRecord {
  int32_t id = 0;
  StreamPosition position;
  float qx = 0;
  float qy = 0;
  float qz = 0;
  float qw = 1;
  int32_t marker_count = 0;
  const StreamPosition* markers = nullptr;
  const int32_t* marker_ids = nullptr;  // null sends zeros
  const float* marker_sizes = nullptr;  // null sends zeros
  float mean_error = 0;
};

struct SkeletonRecord {
  int32_t id = 0;
  int32_t rigid_body_count = 0;
  const RigidBodyRecord* rigid_bodies = nullptr;  // its bones
};

struct LabelledMarkerRecord {
  int32_t id = 0;
  StreamPosition position;
  float size = 0;
};

struct sFrameOfMocapData {
  static constexpr int kMaxMarkerSets = 200;
  static constexpr int kMaxRigidBodies = 1000;
  static constexpr int kMaxSkeletons = 100;
  static constexpr int kMaxLabelledMarkers = 1000;

  int32_t frame_number = 0;
  int32_t marker_set_count = 0;
  MarkerSetRecord marker_sets[kMaxMarkerSets];
  int32_t other_marker_count = 0;
  const StreamPosition* OtherMarkers = nullptr;  // the unlabelled ones
  int32_t rigid_body_count = 0;
  RigidBodyRecord rigid_bodies[kMaxRigidBodies];
  int32_t skeleton_count = 0;
  SkeletonRecord skeletons[kMaxSkeletons];
  int32_t labelled_marker_count = 0;
  LabelledMarkerRecord labelled_markers[kMaxLabelledMarkers];
  float latency = 0;      // seconds
  uint32_t timecode = 0;  // hours, minutes, seconds, frame from the high byte down
  uint32_t timecode_sub_frame = 0;
};

// --- Descriptions of what frames will contain ---

struct MarkerSetDescription {
  char name[kStreamNameSize] = {};
  int32_t marker_count = 0;
  const char* const* marker_names = nullptr;
};

struct RigidBodyDescription {
  char name[kStreamNameSize] = {};
  int32_t id = 0;
  int32_t parent_id = 0;
  StreamPosition offset;  // from the parent
};

struct SkeletonDescription {
  static constexpr int kMaxRigidBodies = 200;

  char name[kStreamNameSize] = {};
  int32_t id = 0;
  int32_t rigid_body_count = 0;
  RigidBodyDescription rigid_bodies[kMaxRigidBodies];
};

enum class DescriptionType : int32_t { kMarkerSet = 0, kRigidBody = 1, kSkeleton = 2 };

struct DataDescription {
  DescriptionType type = DescriptionType::kMarkerSet;
  union {  // the one that the type names
    const MarkerSetDescription* marker_set = nullptr;
    const RigidBodyDescription* rigid_body;
    const SkeletonDescription* skeleton;
  };
};

struct sDataDescriptions {
  static constexpr int kMaxDescriptions = 200;

  int32_t count = 0;
  DataDescription descriptions[kMaxDescriptions];
};
