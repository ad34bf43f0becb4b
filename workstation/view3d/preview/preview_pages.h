#pragma once

#include <vector>

#include "workstation/base/math3d.h"

// What the preview shows beside one page of a wizard. Bones are places in the template's list.
struct PreviewPage {
  enum class Pose { kAsItIs, kStored, kArmsForward };
  enum class Subject { kBones, kWholeBody, kFace };

  CVector3 target;
  CVector3 eye = {0.5f, 0.5f, 1};
  std::vector<CVector3> eye_path{};  // closed; empty when the eye rests
  Pose pose = Pose::kAsItIs;
  Subject subject = Subject::kBones;
  std::vector<int> bones = {0};  // whose markers the page talks about
};

// By the page's number. Toes are bones of their own, and move the right leg back in the list.
PreviewPage DescribePreviewPage(int page, bool has_toes);
