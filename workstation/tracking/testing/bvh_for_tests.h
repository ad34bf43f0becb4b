/*
 * Parses a BVH text into a flat list of joints and one of channel values, from which GetPlaces
 * computes where each joint stands. Joints are kept in reading order, so a parent comes before its
 * children and the values of a frame can be taken one after another.
 */
#pragma once

#include <cmath>
#include <map>
#include <numbers>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "workstation/base/math3d.h"

// A BVH text as its published description has it, in the file's own units and axes. An end site is
// named after its joint, with "End".
class BvhText {
 public:
  explicit BvhText(const std::string& text) {
    std::istringstream in(text);
    int open = -1;
    std::string word;
    while (in >> word && word != "MOTION") {
      if (word == "ROOT" || word == "JOINT" || word == "End") {
        Joint joint;
        in >> joint.name;
        if (word == "End") joint.name = joints_[open].name + "End";
        // The index is the list's size before the joint is added. It becomes the open joint, and
        // the one open until now its parent, which is -1 for the root.
        joint.parent = std::exchange(open, static_cast<int>(joints_.size()));
        joints_.push_back(joint);
      } else if (word == "OFFSET") {
        in >> joints_[open].offset.x >> joints_[open].offset.y >> joints_[open].offset.z;
      } else if (size_t count = 0; word == "CHANNELS" && in >> count) {
        joints_[open].channels.resize(count);
        for (std::string& channel : joints_[open].channels) in >> channel;
        channel_count_ += count;
      } else if (word == "}") {
        open = joints_[open].parent;
      }
    }
    in >> word >> frame_count >> word >> word >> frame_time;
    for (float value = 0; in >> value;) values_.push_back(value);
  }

  // Two frames of six channels need 12 values. Reading stops at the first word that isn't a
  // number, so motion data that is cut short shows here.
  bool HasAllValues() const { return values_.size() == channel_count_ * frame_count; }

  // Where the joints are in a frame; for -1 with all channels at 0.
  std::map<std::string, CVector3> GetPlaces(int frame) const {
    std::map<std::string, CVector3> places;
    std::vector<CMatrix4> world;
    size_t next = frame * channel_count_;
    for (const Joint& joint : joints_) {
      CMatrix4 matrix = CMatrix4::Translation(joint.offset);
      if (joint.parent >= 0) matrix = matrix * world[joint.parent];
      for (const std::string& channel : joint.channels) {
        // For frame -1 the list isn't read, so the start index doesn't matter; a frame past the
        // end throws.
        const float value = frame < 0 ? 0 : values_.at(next++);
        CVector3 axis;
        (channel[0] == 'X' ? axis.x : channel[0] == 'Y' ? axis.y : axis.z) = 1;
        const float radians = value * std::numbers::pi_v<float> / 180;
        // Each channel goes in front of the matrix, so the one listed last acts on a point first.
        matrix = (channel.ends_with("position") ? CMatrix4::Translation(axis * value)
                                                : CMatrix4::RotationAxis(axis, radians)) *
                 matrix;
      }
      world.push_back(matrix);
      places[joint.name] = matrix.GetTranslation();
    }
    return places;
  }

  int frame_count = 0;
  double frame_time = 0;  // seconds

 private:
  struct Joint {
    std::string name;
    int parent = -1;
    CVector3 offset;
    std::vector<std::string> channels;
  };

  std::vector<Joint> joints_;
  size_t channel_count_ = 0;
  std::vector<float> values_;
};

// Where a point of the workstation's world lies in such a file.
inline CVector3 PlaceInBvh(const CVector3& point, float scale = 1) {
  // Mirrors x and scales by 100: (0.5, 1.48, 0) becomes (-50, 148, 0) at scale 1.
  return CVector3{-point.x, point.y, point.z} * (100 * scale);
}
