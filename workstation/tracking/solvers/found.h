#pragma once

#include <algorithm>
#include <limits>

// What "found" means: how much of a lost model must be seen, how well it must fit and for how long,
// before it counts as there. Bodies hide markers, so whoever asks for too many finds nobody; and in
// a room full of markers, whoever asks for too few finds what isn't there.

// How long something must be there before it is believed.
struct Proof {
  int searches = 1;   // in a row
  float seconds = 0;  // from the first of them to the last

  bool IsImmediate() const { return searches <= 1; }
};

// --- Skeletons ---

// The presence of a performer: the share of the markers that were found, less one for every free
// measurement around them that the skeleton doesn't explain. Hidden markers leave nothing behind;
// somebody else's are all there, only elsewhere.
//
// A performer covers about a tenth of the markers most of the time, and some fall off.
inline constexpr float kPresenceOfFoundSkeleton = 0.75F;
// One who comes in or lies on the floor shows fewer, and is believed after so many searches in a
// row.
inline constexpr float kPresenceOfDoubtfulSkeleton = 0.5F;
inline constexpr Proof kProofOfDoubtfulSkeleton{3};
// With so many markers, it doesn't matter who else stands there.
inline constexpr float kShareOfWholeSkeleton = 0.9F;
// Metres rms. A skeleton that was fitted to a person who isn't built like its template leaves 4 to
// 6 mm, and the fewer markers there are, the better they must fit.
inline float GetLargestSkeletonError(float presence) {
  return 0.010F - 0.014F * std::max(kShareOfWholeSkeleton - presence, 0.0F);
}
// By how much two markers of a bone may differ from their distance, since skin moves.
inline constexpr float kBonePairTolerance = 0.006F;
// The same on an upper arm and its like (see Rig::HasSoftSkin): hanging, it carries its markers a
// centimetre or more away from where the T-pose had them.
inline constexpr float kSoftPairTolerance = 0.030F;
// The same on other bones whose markers were put on anew since the model was made.
inline constexpr float kWornPairTolerance = 0.015F;
// Metres rms that a skeleton may leave when such a bone was found only by that. Most others who are
// about as tall as the performer leave more.
inline constexpr float kLargestErrorOfSoftSkeleton = 0.007F;
// Radians from the reference rotation. Knees bend by 150 degrees; few joints go beyond 126, and
// swapped labels do.
inline constexpr float kLargestJointTurn = 2.75F;
inline constexpr float kUsualJointTurn = 2.2F;

// --- Rigid bodies ---

// How a body is seen in one frame.
struct BodySighting {
  int count = 0;                  // of its markers, with what else supports it
  int size = 0;                   // the markers that it has
  float error = 0;                // rms, metres
  int strangers = 0;              // free measurements around it that it doesn't explain
  bool is_at_last_place = false;  // where it was found before
};

// A body that isn't there is soon seen in the markers of somebody who has no model: some of them
// keep their distances for as long as that person stands still, and those of a head for ever.
inline Proof GetProofOfBody(const BodySighting& body) {
  constexpr Proof kNever{std::numeric_limits<int>::max()};
  const bool is_whole = body.count >= body.size;
  const bool is_alone = body.strangers < 2;
  if (body.error > 0.001F) {  // the noise of good cameras
    if (body.count < 4 && !is_whole) return kNever;
    return is_alone || body.count > 7 ? Proof{} : Proof{5, 1};
  }
  const bool is_in_crowd = body.strangers > 8;
  if (body.count > 3 || body.is_at_last_place || (is_whole && !is_in_crowd)) return {};
  if (is_alone) return {5};
  // Three of many are found on any head.
  return body.size > 4 ? kNever : Proof{5, 3};
}
