#pragma once

#include <memory>

class CSkeleton2;

// The models that are built into the program, as files in resources/skeletons.
enum class SkeletonTemplate : int {
  // Bones without markers, for the wizards to begin with.
  kSkeleton = 211,
  kSkeletonWithToes = 383,
  kSkeletonWithBreasts = 417,
  kRigidBody = 297,
  kFace = 364,
  // With markers where they are to be worn.
  kBody34Markers = 276,
  kBody36Markers = 432,
  kBody38Markers = 388,
  kBody45Markers = 339,
  kFace23Markers = 407,
  kFace37Markers = 406,
  kFace33Markers = 408,
};

// A new model in its reference pose and without an id; null when there is no such template. Its
// bones have their segment codes, mesh subsets and mirror bones. Any thread may call it.
std::shared_ptr<CSkeleton2> LoadSkeletonTemplate(SkeletonTemplate id);
