#pragma once

#include "workstation/calibration-modules/wand-engine/camera_hierarchy.h"
#include "workstation/calibration-modules/wand-engine/wand_random.h"

// Which of the many samples the solver works with. The first two replace the former selection,
// restart the random numbers, and keep at most the newest max_selected groups.

// For the first poses: about ten groups for each link, in which only its two cameras count.
void SelectPairSamples(const WandCameras& cameras, const WandHierarchy& hierarchy, int max_selected,
                       WandRandom& random);

// How many frame groups a quality level asks for.
int WandSampleBudget(int level, int camera_count);

// At least so many groups from all over the wanding, with enough of them for every camera. False,
// with what there is selected, when a camera has hardly any samples or there are too few in all.
bool SelectSamples(const WandCameras& cameras, int budget, int max_selected, WandRandom& random);

// Adds groups from all over the wanding until every camera has found the wand in so many of those
// selected, as far as it has and max_selected allows.
void EnrichSelection(const WandCameras& cameras, int views, int max_selected);

// In place of the former selection some of the newest groups, in which every camera has found the
// wand so often, if it has.
void SelectNewest(const WandCameras& cameras, int views, int max_selected);
