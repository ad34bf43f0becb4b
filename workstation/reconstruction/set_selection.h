#pragma once

#include <vector>

#include "workstation/reconstruction/point_cloud_settings.h"

class CS2DPointSet;

// Leaves out, that is, makes null, the sets that belong to another instant than most of them.
void KeepSynchronousSets(std::vector<const CS2DPointSet*>& sets,
                         const PointCloudSettings& settings);
