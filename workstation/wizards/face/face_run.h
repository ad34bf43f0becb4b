#pragma once

#include <memory>

#include "workstation/tracking/model/skeleton.h"

// What the pages of the facial capture wizard know of each other.

struct FacePage {
  enum Id : int {
    kWelcome = 355,
    kDataSource = 359,
    kTemplateType = 390,
    kPlace23Markers = 403,
    kPlace33Markers = 404,
    kPlace37Markers = 402,
    kCapture = 357,
    kCreate = 356,
    kLabels = 378,
    kFreedom = 389,
    kOrigin = 358,
    kPolygon = 360,
    kReview = 361,
    kSave = 362,
  };
};

// What they share during a run.
struct FaceRun {
  FaceKind kind = FaceKind::k37Markers;  // as the template type page was last left
};
using SharedFaceRun = std::shared_ptr<FaceRun>;
