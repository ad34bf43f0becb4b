/*
 * Turns the server's records into the payload of one packet, and reads a client's version out of a
 * request. Each Write function wraps the caller's packet in a PayloadWriter, puts the fields in
 * the order of the wire and ends with Finish, which fills in the header. The client's version
 * decides which lists a frame has and how much is told of each body. Nothing is kept from one call
 * to the next.
 */
#include "workstation/streaming/server/packets.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

namespace {

static_assert(std::endian::native == std::endian::little, "values are copied as they are");
// PutPositions copies whole arrays at once, so padding would end up on the wire.
static_assert(sizeof(StreamPosition) == 3 * sizeof(float));

constexpr size_t kListCountSize = sizeof(int32_t);
// Latency, timecode, sub-frame and the closing zero, four bytes each. WriteFrame keeps this much
// free while it writes its lists, so a new field behind them must be added here too.
constexpr size_t kFrameTrailerSize = 16;

bool WantsShortBodies(StreamVersion client) { return client[0] == 1; }

bool KnowsVersion2(StreamVersion client, uint8_t minor) {
  return client[0] == 0 || client >= StreamVersion{2, minor, 0, 0};
}

// A null pointer or a negative count gives no entries, and a count above the capacity is cut to
// it. Without a capacity, the count must match the caller's array.
template <typename Entry>
std::span<const Entry> RecordEntries(const Entry* entries, int32_t count,
                                     int32_t capacity = INT32_MAX) {
  return {entries, entries != nullptr ? static_cast<size_t>(std::clamp(count, 0, capacity)) : 0};
}

// Fills a payload from front to back and never beyond its end.
class PayloadWriter {
 public:
  explicit PayloadWriter(sPacket& packet) : packet_(packet) {}

  // After the first put that doesn't fit, later ones write nothing either, however small, so an
  // entry never goes on behind a gap. PutList clears the mark.
  void PutBytes(const void* bytes, size_t length) {
    if (overflow_ || length > limit_ - size_) {
      overflow_ = true;
    } else if (length > 0) {
      // Reached only with bytes to copy, since an empty span may hand over a null pointer, which
      // memcpy doesn't allow.
      std::memcpy(packet_.payload + size_, bytes, length);
      size_ += length;
    }
  }
  template <typename Value>
  void Put(const Value& value) {
    PutBytes(&value, sizeof(value));
  }
  void PutText(std::string_view text) {
    PutBytes(text.data(), text.size());
    Put('\0');
  }
  void PutName(const char (&name)[kStreamNameSize]) {
    PutText({name, strnlen(name, kStreamNameSize - 1)});
  }
  void PutCount(size_t count) { Put(static_cast<int32_t>(count)); }
  void PutPositions(std::span<const StreamPosition> positions) {
    PutCount(positions.size());
    PutBytes(positions.data(), positions.size_bytes());
  }

  // One of the packet's own lists: the count, and those entries that fit whole while `bytes_behind`
  // stay free for what must follow.
  template <typename Entry, typename PutEntry>
  void PutList(std::span<const Entry> entries, size_t bytes_behind, PutEntry put_entry) {
    const size_t count_at = size_;
    int32_t count = 0;
    // A placeholder, as the number of entries that fit is known only after the loop. It is put
    // before the limit is lowered, in the room that the list before has kept for it.
    Put(count);
    limit_ = sPacket::kCapacity - bytes_behind;
    for (const Entry& entry : entries) {
      const size_t entry_at = size_;
      put_entry(entry);
      // Goes back to where the entry began and then on to the next one, which may be smaller and
      // still fit.
      if (overflow_) {
        size_ = entry_at;
        overflow_ = false;
        complete_ = false;
      } else {
        ++count;
      }
    }
    limit_ = sPacket::kCapacity;
    std::memcpy(packet_.payload + count_at, &count, sizeof(count));
  }

  // Writes the header. False when something was left out.
  bool Finish(StreamMessage message) {
    packet_.message_id = message;
    packet_.nDataBytes = static_cast<uint16_t>(size_);
    return complete_;
  }

 private:
  sPacket& packet_;
  size_t size_ = 0;
  size_t limit_ = sPacket::kCapacity;
  bool overflow_ = false;  // within the present entry
  bool complete_ = true;
};

template <typename Value>
void PutValuesOrZeros(PayloadWriter& writer, const Value* values, size_t count) {
  for (size_t i = 0; i < count; ++i) writer.Put(values != nullptr ? values[i] : Value{});
}

// Without markers a body takes 4 + 12 + 16 + 4 + 4 = 40 bytes, or 36 for major version 1, which
// gets no mean error. Each marker adds 20, or 12 without its id and size.
void PutRigidBody(PayloadWriter& writer, const RigidBodyRecord& body, StreamVersion client) {
  writer.Put(body.id);
  writer.Put(body.position);
  writer.Put(std::array{body.qx, body.qy, body.qz, body.qw});
  const auto markers = RecordEntries(body.markers, body.marker_count);
  writer.PutPositions(markers);
  if (WantsShortBodies(client)) return;
  PutValuesOrZeros(writer, body.marker_ids, markers.size());
  PutValuesOrZeros(writer, body.marker_sizes, markers.size());
  writer.Put(body.mean_error);
}

void PutSkeleton(PayloadWriter& writer, const SkeletonRecord& skeleton, StreamVersion client) {
  const auto bones = RecordEntries(skeleton.rigid_bodies, skeleton.rigid_body_count);
  writer.Put(skeleton.id);
  writer.PutCount(bones.size());
  // A bone that doesn't fit takes the whole skeleton with it, so the count put before the bones
  // holds.
  for (const RigidBodyRecord& bone : bones) PutRigidBody(writer, bone, client);
}

void PutDescribed(PayloadWriter& writer, const MarkerSetDescription& set) {
  const auto names = RecordEntries(set.marker_names, set.marker_count);
  writer.PutName(set.name);
  writer.PutCount(names.size());
  for (const char* name : names) writer.PutText(name != nullptr ? name : "");
}

void PutDescribed(PayloadWriter& writer, const RigidBodyDescription& body, StreamVersion client) {
  if (!WantsShortBodies(client)) writer.PutName(body.name);
  writer.Put(body.id);
  writer.Put(body.parent_id);
  writer.Put(body.offset);
}

void PutDescribed(PayloadWriter& writer, const SkeletonDescription& skeleton,
                  StreamVersion client) {
  const auto bones = RecordEntries(skeleton.rigid_bodies, skeleton.rigid_body_count,
                                   SkeletonDescription::kMaxRigidBodies);
  writer.PutName(skeleton.name);
  writer.Put(skeleton.id);
  writer.PutCount(bones.size());
  for (const RigidBodyDescription& bone : bones) PutDescribed(writer, bone, client);
}

}  // namespace

std::optional<StreamVersion> ReadClientVersion(const sPacket& request) {
  if (std::string_view(request.payload, strnlen(request.payload, kStreamNameSize)) !=
      kProtocolName) {
    return {};
  }
  StreamVersion version;
  std::memcpy(version.data(), request.payload + kStreamNameSize, version.size());
  return version;
}

void WriteServerInformation(std::string_view name, StreamVersion application, sPacket& packet) {
  // The whole field is sent, unlike in PutName, so the two versions stand at 256 and 260 however
  // long the name is.
  std::array<char, kStreamNameSize> name_field{};
  name.copy(name_field.data(), name_field.size() - 1);
  PayloadWriter writer(packet);
  writer.Put(name_field);
  writer.Put(application);
  writer.Put(kProtocolVersion);
  writer.Finish(kMessageServerInformation);
}

void WriteUnrecognised(sPacket& packet) { PayloadWriter(packet).Finish(kMessageUnrecognised); }

bool WriteFrame(const sFrameOfMocapData& frame, StreamVersion client, sPacket& packet) {
  using Frame = sFrameOfMocapData;
  const bool with_skeletons = KnowsVersion2(client, 1);
  const bool with_labelled_markers = KnowsVersion2(client, 3);

  PayloadWriter writer(packet);
  // Must match the calls of put_list below: with one too few, this would run below zero. Each call
  // first takes off its own list, so the first of five keeps 4 * 4 + 16 = 32 bytes free for the
  // counts and the trailer behind it.
  size_t lists_left = 3 + with_skeletons + with_labelled_markers;
  const auto put_list = [&](auto entries, auto put_entry) {
    writer.PutList(entries, --lists_left * kListCountSize + kFrameTrailerSize, put_entry);
  };

  writer.Put(frame.frame_number);
  put_list(RecordEntries(frame.marker_sets, frame.marker_set_count, Frame::kMaxMarkerSets),
           [&](const MarkerSetRecord& set) {
             writer.PutName(set.name);
             writer.PutPositions(RecordEntries(set.markers, set.marker_count));
           });
  put_list(RecordEntries(frame.OtherMarkers, frame.other_marker_count),
           [&](const StreamPosition& position) { writer.Put(position); });
  put_list(RecordEntries(frame.rigid_bodies, frame.rigid_body_count, Frame::kMaxRigidBodies),
           [&](const RigidBodyRecord& body) { PutRigidBody(writer, body, client); });
  // An older client doesn't get an empty list either: it would take the count for the start of the
  // trailer.
  if (with_skeletons) {
    put_list(RecordEntries(frame.skeletons, frame.skeleton_count, Frame::kMaxSkeletons),
             [&](const SkeletonRecord& skeleton) { PutSkeleton(writer, skeleton, client); });
  }
  if (with_labelled_markers) {
    put_list(RecordEntries(frame.labelled_markers, frame.labelled_marker_count,
                           Frame::kMaxLabelledMarkers),
             [&](const LabelledMarkerRecord& marker) {
               writer.Put(marker.id);
               writer.Put(marker.position);
               writer.Put(marker.size);
             });
  }
  writer.Put(frame.latency);
  writer.Put(frame.timecode);
  writer.Put(frame.timecode_sub_frame);
  writer.Put(int32_t{0});  // the end of the frame
  return writer.Finish(kMessageFrame);
}

bool WriteDescriptions(const sDataDescriptions& descriptions, StreamVersion client,
                       sPacket& packet) {
  PayloadWriter writer(packet);
  const auto put_description = [&](const DataDescription& description) {
    // The pointer that belongs to the type must be set. A type outside the enum puts its number
    // alone and still counts as an entry.
    writer.Put(description.type);
    switch (description.type) {
      case DescriptionType::kMarkerSet:
        return PutDescribed(writer, *description.marker_set);
      case DescriptionType::kRigidBody:
        return PutDescribed(writer, *description.rigid_body, client);
      case DescriptionType::kSkeleton:
        return PutDescribed(writer, *description.skeleton, client);
    }
  };
  writer.PutList(RecordEntries(descriptions.descriptions, descriptions.count,
                               sDataDescriptions::kMaxDescriptions),
                 0, put_description);
  return writer.Finish(kMessageDescriptions);
}
