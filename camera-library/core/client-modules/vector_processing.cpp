/*
 * Builds a coordinate frame from a clip's three markers, compares it with the stored neutral
 * orientation and derives the head point from the difference. PushData finds the frame, and
 * ScalePose then lets Smooth filter the pose, applies the gains and stores the angles and position
 * that the getters return. The last clip's orientation and pivot are kept as well, so that
 * Recenter can make them the neutral pose for the data that follows.
 */
#include "camera-library/core/client-modules/vector_processing.h"

#include <optional>

#include "camera-library/core/client-modules/vector_module.h"
#include "camera-library/core/trackers/vector_selector.h"

namespace Vistrel {
namespace {

using Core::Vector3;

struct ClipFrame {
  Vector3 origin;
  Core::Matrix orientation;
};

Core::Vector OlderVector(const Vector3& v) { return {v.x, v.y, v.z}; }

Vector3 Turned(const Core::Matrix& rotation, const Vector3& v) {
  Core::Vector turned = OlderVector(v);
  turned *= rotation;
  return {turned.X(), turned.Y(), turned.Z()};
}

// A negative length turns the vector round. A zero vector has no direction and gives values that
// are not finite.
Vector3 WithLength(const Vector3& v, double length) { return v * (length / v.length()); }

// Its x axis goes along `across`, and `beside` lies in the plane of x and y.
ClipFrame FrameAlong(const Vector3& origin, const Vector3& across, const Vector3& beside) {
  ClipFrame frame{origin, {}};
  frame.orientation.CalculateOrthogonalMatrix(OlderVector(origin), OlderVector(origin + across),
                                              OlderVector(origin + beside));
  return frame;
}

// The clip for a cap: one marker on top, two side by side below it. The lengths are its shape's.
ClipFrame FrameOfCapClip(const Vector3& top, const Vector3& left, const Vector3& right) {
  const Vector3 middle = left.midPoint(right);
  const Vector3 rise = top - middle, across = left - middle;
  // Tips the rise out of the markers' plane by a fixed 50, so the angle depends on how long the
  // rise is.
  const Vector3 backward = rise - WithLength(rise.crossProduct(across), 50);
  return FrameAlong(middle, across, WithLength(backward.crossProduct(across), 200));
}

// The clip for a headset: three markers above each other, the middle one standing out.
ClipFrame FrameOfHeadsetClip(const Vector3& top, const Vector3& middle, const Vector3& bottom) {
  // The foot is 63% of the way from the bottom marker to the top one. The negative length below
  // makes outward point from it to the middle marker.
  const Vector3 foot = bottom + (top - bottom) * 0.63;
  const Vector3 outward = WithLength(foot - middle, -100);
  const Vector3 normal = outward.crossProduct(bottom - middle);
  // The two are perpendicular, so 30 against 100 turns forward by about 17 degrees. In the same
  // way 10 against 100 tilts sideways by about 6.
  const Vector3 forward = outward + WithLength(normal, 30);
  const Vector3 sideways = WithLength(normal, 100);
  const Vector3 tilted = sideways + WithLength(forward.crossProduct(sideways), 10);
  const Vector3 upright = WithLength(forward.crossProduct(tilted), 200);
  return FrameAlong(middle, WithLength(upright.crossProduct(forward), 200), upright);
}

std::optional<ClipFrame> FrameOfClip(int arrangement, const std::array<Vector3, 3>& markers) {
  switch (arrangement) {
    case Core::cVectorSelector::kTopThenLeftToRight:
      return FrameOfCapClip(markers[0], markers[1], markers[2]);
    case Core::cVectorSelector::kTopToBottom:
      return FrameOfHeadsetClip(markers[0], markers[1], markers[2]);
    default:
      return std::nullopt;
  }
}

}  // namespace

// The transpose of a rotation is its inverse, so the same orientation pushed again gives no turn,
// and its head point falls on the centre.
void cModuleVectorProcessing::Recenter() {
  settings_.centre = pivot_;
  settings_.recentreMatrix = clip_orientation_;
  settings_.recentreMatrix.Transpose();
}

void cModuleVectorProcessing::PushData(cModuleVector* vector) {
  if (vector->MarkerCount() != 3) {
    ClearResults();
    return;
  }
  float x[3], y[3], z[3];
  for (int i = 0; i < 3; ++i) vector->GetResult(i, x[i], y[i], z[i]);
  PushData(vector->Settings()->arrangement, x[0], y[0], z[0], x[1], y[1], z[1], x[2], y[2], z[2]);
}

void cModuleVectorProcessing::PushData(int arrangement, float x0, float y0, float z0, float x1,
                                       float y1, float z1, float x2, float y2, float z2) {
  ClearResults();
  Markers markers{{{x0, y0, z0}, {x1, y1, z1}, {x2, y2, z2}}};
  Vector3 head;
  Core::Matrix turn;  // from the neutral pose
  if (const std::optional<ClipFrame> clip = FrameOfClip(arrangement, markers)) {
    turn.Multiply(clip->orientation, settings_.recentreMatrix);
    head = Turned(turn, settings_.headOffset) + clip->origin;
    // Leaves before any pose is stored, so a frame without a solution keeps the last one.
    if (!FitsResult(head)) return;
    clip_orientation_ = clip->orientation;
    // Without a turn the head offset is simply added, and Recenter needs the head point in that
    // form.
    pivot_ = settings_.headOffset + clip->origin;
  }
  AddPoints(markers, head);
  const Core::Matrix scaled_turn = ScalePose(head, turn);

  if (!settings_.displayPoints) return;
  if (settings_.clearBeforeDisplay) ClearResults();
  // Undoes the real turn, enlarges the clip about the head and then applies the scaled turn, so
  // the displayed clip turns as far as the gains say.
  Core::Matrix turn_back = turn;
  turn_back.Transpose();
  for (Vector3& marker : markers) {
    const Vector3 neutral = Turned(turn_back, (marker - head) * settings_.displayScale);
    marker = head + Turned(scaled_turn, neutral) + position_;
  }
  AddPoints(markers, head + position_);
}

// The head is a copy: Smooth changes the position derived from it, but not the head point in the
// results.
Core::Matrix cModuleVectorProcessing::ScalePose(Vector3 head, const Core::Matrix& turn) {
  Vector3 angles;
  turn.get_YRP(angles.x, angles.y, angles.z);
  angles *= Core::kDegreesPerRadian;
  const auto smoothing = [this](int i) { return static_cast<float>(settings_.smoothing[i]); };
  Smooth(smoothing(0), smoothing(1), smoothing(2), smoothing(3), head.x, head.y, head.z, angles.x,
         angles.y, angles.z);

  for (int i = 0; i < 3; ++i) {
    // With a gain of 4, 10 degrees come out as 40, and 50 as -160, since the range of
    // GetOrientation ends at 180.
    angles_[i] = angles[i];
    angles_[i] *= settings_.angleGain[i];
  }
  Core::Matrix scaled_turn;
  scaled_turn.CreateFromYRP(angles_[0], angles_[1], angles_[2]);
  const Vector3 moved = head - settings_.centre;
  position_ =
      (settings_.rotatePosition ? Turned(scaled_turn, moved) : moved) * settings_.positionGain;
  return scaled_turn;
}

void cModuleVectorProcessing::AddPoints(const Markers& markers, const Vector3& head) {
  for (const Vector3& marker : markers) AddResult(marker);
  if (settings_.headPoint) AddResult(head);
}

void cModuleVectorProcessing::GetPosition(double& x, double& y, double& z) const {
  x = position_.x, y = position_.y, z = position_.z;
}

void cModuleVectorProcessing::GetOrientation(double& angle1, double& angle2, double& angle3) const {
  angle1 = angles_[0], angle2 = angles_[1], angle3 = angles_[2];
}

}  // namespace Vistrel
