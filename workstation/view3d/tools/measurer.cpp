/*
 * Selects like the ordinary selector, then measures whatever is selected afterwards. Markers are
 * taken in the order the select list gives them, and the first is the corner that both vectors
 * start from.
 */
#include "workstation/view3d/tools/measurer.h"

#include <QString>
#include <algorithm>
#include <cmath>

#include "workstation/tracking/model/geometry.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/selection/surroundings.h"

namespace {

QString MeasureSelectedMarkers() {
  std::vector<CSelectList::Entry> markers = GetSelectList().GetAll();
  // The vector is a local copy, so dropping entries without a marker position leaves the selection
  // itself alone.
  std::erase_if(markers, [](const auto& entry) { return !entry->GetMarkerPosition(); });
  if (markers.size() < 2) return {};
  const CSelectObject& a = *markers[0];
  const CSelectObject& b = *markers[1];
  const CVector3 to_b = b.GetItemPosition() - a.GetItemPosition();
  // Positions are in metres: a length of 0.25 reads 250.00 mm.
  const QString distance = QString::asprintf("Distance between %d and %d = %.2f mm", a.GetId(),
                                             b.GetId(), to_b.Length() * 1000);
  if (markers.size() < 3) return distance;
  const CSelectObject& c = *markers[2];
  const float cosine = Dot(Normalized(to_b), Normalized(c.GetItemPosition() - a.GetItemPosition()));
  // Rounding can put the cosine of parallel vectors just above 1, where acos gives NaN.
  return distance +
         QString::asprintf("  Angle between vector (%d - %d) and vector (%d - %d) = %0.2f deg",
                           b.GetId(), a.GetId(), c.GetId(), a.GetId(),
                           std::acos(std::clamp(cosine, -1.0f, 1.0f)) * kDegreesInRadian);
}

}  // namespace

int CDistMeasurer::Select(const SceneWindow& window, MouseFlags flags, QPoint point) {
  const int count = C3DSelector::Select(window, flags, point);
  GetToolPane().ShowToolMessage(MeasureSelectedMarkers());
  return count;
}
