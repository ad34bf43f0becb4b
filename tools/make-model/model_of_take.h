#pragma once

#include <string>

#include "workstation/tracking/setup/model_setup.h"

// Both look through the document's current 2D take, with its active cameras. The take shows nothing
// but the model's markers.

// From the first T-pose of 36 markers.
MadeModel MakeSkeletonOfTake(const std::string& name);
// From the first frame that shows all markers.
MadeModel MakeRigidBodyOfTake(const std::string& name);
