#pragma once

#include "workstation/ui/commands.h"
#include "workstation/view3d/tools/assigner.h"
#include "workstation/view3d/tools/manipulators.h"
#include "workstation/view3d/tools/measurer.h"
#include "workstation/view3d/tools/ray_selector.h"
#include "workstation/view3d/tools/target_tool.h"

// The program's tools besides NavigationTool. They last as long as it runs.
struct MouseTools {
  C3DSelector selection;
  C3DMoveModifier move;
  C3DRotateModifier rotate;
  C3DScaleModifier scale;
  CMarkerAssigner assignment;
  CDistMeasurer measuring;
  CTargetModifier target;
  CRaySelector ray_placement;
};
MouseTools& GetMouseTools();

// It becomes ActiveMouseTool.
void ActivateMouseTool(CMouseHandler& tool);

// A tool's button was checked or unchecked; without a checked one the left button does nothing.
// Other commands change nothing.
void ChooseMouseTool(Command button, bool checked = true);
bool IsMouseToolChosen(Command button);

// Of the three manipulators.
void ApplyCoordinateSpace(GizmoSpace space);
