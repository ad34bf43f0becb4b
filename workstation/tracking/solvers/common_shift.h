#pragma once

#include <span>

#include "workstation/tracking/solvers/marker_cloud.h"

// Metres that somebody may get on in so many seconds whose speed nobody knows yet.
float GetFarthestRun(double seconds);

// By how much points that go on together must be moved so that most of them lie on measurements, at
// most by the reach. Zero when that explains too few of them. Limbs may have ways of their own.
CVector3 FindCommonShift(std::span<const CVector3> points, const MarkerCloud& cloud, float reach);
