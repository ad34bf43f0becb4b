/*
 * Tells how far somebody may have run in a given time, and finds the one shift that brings many
 * points onto measurements by letting the near pairs of both vote.
 */
#include "workstation/tracking/solvers/common_shift.h"

#include <algorithm>
#include <vector>

// 0.02 seconds give 0.16 metres; from 0.05 seconds on it stays at 0.4.
float GetFarthestRun(double seconds) {
  constexpr double kFastestRun = 8;     // metres per second
  constexpr double kFarthestRun = 0.4;  // beyond it, others stand
  return static_cast<float>(std::min(kFastestRun * seconds, kFarthestRun));
}

CVector3 FindCommonShift(std::span<const CVector3> points, const MarkerCloud& cloud, float reach) {
  constexpr float kSameShift = 0.03F;  // metres
  std::vector<CVector3> shifts;
  for (const CVector3& point : points) {
    cloud.ForEachNear(point, reach, [&](int measurement, float) {
      shifts.push_back(cloud.GetPosition(measurement) - point);
    });
  }
  constexpr size_t kAccident = 6;  // so many agree anywhere in a crowd
  // More than this must agree: at least 11 for 30 points, at least 7 for 12.
  size_t most = std::max(points.size() / 3, kAccident);
  CVector3 best;
  for (const CVector3& shift : shifts) {
    size_t count = 0;
    CVector3 sum;
    for (const CVector3& other : shifts) {
      if ((other - shift).SquaredLength() > kSameShift * kSameShift) continue;
      ++count;
      sum += other;
    }
    // On a tie the earlier group stays.
    if (count <= most) continue;
    most = count;
    best = sum / static_cast<float>(count);
  }
  return best;
}
