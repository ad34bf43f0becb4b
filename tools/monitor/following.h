#pragma once

#include <memory>
#include <vector>

#include "workstation/tracking/model_tracker.h"

class CMoCapDoc;
struct Options;

// Gives the document the models that the options name or their scene comes with. Throws an
// ArchiveError when a file can't be used.
void UseModels(CMoCapDoc& document, const Options& options);

// Starts the tracker and the stream as far as they are wanted. False, with a message, when that
// can't be done. The cameras have their calibration by now, if there is one.
bool StartFollowing(const Options& options);

// The bones as the document's tracker has solved them for the live frame of this time, which the
// reconstruction has been given. None when the tracker left it out.
std::vector<TrackedBone> WaitForBones(double time);

// For whoever wants the bones of every frame: copies of the document's models, which its tracker
// doesn't touch.
std::vector<std::shared_ptr<CSkeleton2>> CopyModels();
