#pragma once

#include <memory>

// What the pages of the skeleton wizard share during a run.
struct SkeletonRun {
  static constexpr int kCustomSkeleton = 0;
  static constexpr int kExistingSkeleton = -1;  // from a file, to be edited

  // One of these two, or the layout's number of markers: 28, 34, 36, 38, 40 or 45.
  int layout = 36;
};
using SharedSkeletonRun = std::shared_ptr<SkeletonRun>;

namespace SkeletonPage {
enum Id : int {
  kWelcome = 186,
  kLayout = 187,
  // Where the markers go; the number is how many the part, or each side of it, carries.
  kHead3 = 189,
  kHead4 = 340,
  kBack3 = 190,
  kChest3 = 341,
  kHip4 = 191,
  kHip5 = 342,
  kShoulders2 = 214,
  kArms3 = 192,
  kArms2 = 433,
  kHands3 = 193,
  kThighs2 = 194,
  kThighs3 = 343,
  kShins2 = 216,
  kShins3 = 344,
  kFeet2 = 195,
  kFeet3 = 345,
  kFeet4 = 387,

  kTPoseSource = 212,
  kTPoseCapture = 204,
  kHeight = 278,
  kFit = 205,
  kAssign = 207,
  kBoneEdit = 351,
  kMarkerEdit = 352,
  kReview = 209,
  kSave = 208,
  // Nothing leads to these.
  kJointCentreSource = 213,
  kJointCentreRecord = 220,
  kJointCentre = 206,
};
}  // namespace SkeletonPage
