/*
 * Judges a blob in stages: it passes at once in the lowest mode, otherwise its area must lie
 * within both limits, and then either its roundness or its aspect decides.
 */
#include "camera-library/core/client-modules/object_filter.h"

#include <algorithm>

#include "camera-library/core/frames/object.h"

namespace Vistrel {

bool cModuleObjectFilter::TestObject(cObject* object) const {
  if (settings_.mode <= cModuleObjectFilterSettings::kPassAll) return true;
  const float area = object->Area();
  if (!(area >= settings_.minimumArea && area <= settings_.maximumArea)) return false;
  if (settings_.mode >= cModuleObjectFilterSettings::kAreaAndRoundness) {
    // The negation lets a roundness that is NaN pass.
    return !(object->Roundness() < settings_.minimumRoundness);
  }
  const auto width = static_cast<float>(object->Width());
  const auto height = static_cast<float>(object->Height());
  // Passing here also keeps two zero sides from being divided below.
  if (object->Segments() == nullptr || width == 0 || height == 0) return true;
  return std::min(width, height) / std::max(width, height) >= settings_.minimumAspect;
}

}  // namespace Vistrel
