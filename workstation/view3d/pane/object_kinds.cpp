/*
 * Pairs a factory for each kind of render object with a flag, in one constant table that is handed
 * out as a span. A caller makes an object by calling the entry's factory and then owns it.
 */
#include "workstation/view3d/objects/axis.h"
#include "workstation/view3d/objects/floor.h"
#include "workstation/view3d/objects/gizmos.h"
#include "workstation/view3d/objects/markers.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/objects/rubber_band.h"
#include "workstation/view3d/stage/background.h"
#include "workstation/view3d/stage/calibration_lines.h"
#include "workstation/view3d/stage/capture_volume.h"
#include "workstation/view3d/stage/frustums.h"
#include "workstation/view3d/stage/logo.h"
#include "workstation/view3d/stage/rays.h"
#include "workstation/view3d/stage/video.h"

namespace {

// Returns the base class, so that the instances for all classes have the same signature and fit
// into one table. The class needs a default constructor.
template <typename Object>
std::unique_ptr<CRenderObject> MakeObject() {
  return std::make_unique<Object>();
}

constexpr ObjectKind kObjectKinds[] = {
    {MakeObject<CROBackGround>, true},
    {MakeObject<CROFloor>, true},
    {MakeObject<CRO3DMarkers>, true},
    {MakeObject<CRORays>, false},
    {MakeObject<CRO3DMover>, false},
    {MakeObject<CRO3DRotateModifier>, false},
    {MakeObject<CRO3DScaleModifier>, false},
    {MakeObject<CROView>, true},
    {MakeObject<CROCalibLines>, false},
    {MakeObject<CROCaptureVolume>, false},
    {MakeObject<CROLogo>, false},
    {MakeObject<CROVideo>, false},
    {MakeObject<CROAxis>, true},
    {MakeObject<CROSelector>, false},
};

}  // namespace

// The table has static storage, so the span stays valid while the program runs.
std::span<const ObjectKind> GetObjectKinds() { return kObjectKinds; }
