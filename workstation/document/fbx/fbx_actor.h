#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"

class CSkeleton2;
class FbxText;

inline constexpr int kActorJointCount = 21;
// Centimetres from each joint's parent; the first one's from the origin.
using ActorOffsets = std::array<CVector3, kActorJointCount>;

// The first joint's for a number that no joint has.
CVector3 GetActorJointPosition(const ActorOffsets& offsets, int joint);

// A body as animation programs drive it by markers: a figure of 21 joints that is stretched to the
// skeleton's proportions, and a marker set that says which markers each joint wears.
class FbxActor {
 public:
  // Only the bodies of the templates, with or without toes.
  static bool Suits(const CSkeleton2& skeleton);
  // What a marker of the skeleton is called, and whether the file has it.
  struct Marker {
    std::string name;
    bool is_in_file = false;
  };
  // Leaves the skeleton in its reference pose. The file's actors are counted from 0; the markers
  // are in the skeleton's order.
  FbxActor(CSkeleton2& skeleton, int ordinal, std::vector<Marker> markers,
           bool ankle_marker_on_foot);

  const std::string& GetName() const { return name_; }
  const std::string& GetMarkerSetName() const { return marker_set_name_; }

  // Both without the lines that open and close the object.
  void WriteMarkerSet(FbxText& text) const;
  void WriteConstraint(FbxText& text, bool active) const;
  void WriteSlotConnections(FbxText& text) const;

 private:
  struct Slot {
    Marker marker;
    CVector3 offset;  // centimetres, in the file's world
  };
  using Slots = std::array<std::optional<Slot>, 5>;
  struct NodeScale {
    float x = 1;
    float y = 1;
  };

  void FillSlots(const CSkeleton2& skeleton, int joint, bool ankle_marker_on_foot);
  void FitJoint(const CSkeleton2& skeleton, int joint);

  std::string name_;
  std::string marker_set_name_;
  std::vector<Marker> markers_;
  std::array<Slots, kActorJointCount> slots_;
  ActorOffsets offsets_;  // as fitted
  std::array<NodeScale, kActorJointCount> scales_;
};
