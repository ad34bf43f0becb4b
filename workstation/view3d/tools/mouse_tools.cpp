/*
 * Maps toolbar commands to one shared set of mouse tools and switches between them. Exactly one
 * tool is current, held in ActiveMouseTool, and unchecking a button falls back to navigation. Two
 * buttons share the selection tool and differ only in its type filter, which therefore serves as
 * the record of which one is chosen.
 */
#include "workstation/view3d/tools/mouse_tools.h"

#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/scene_state.h"

namespace {

CMouseHandler* ToolOfButton(Command button) {
  MouseTools& tools = GetMouseTools();
  switch (button) {
    case Command::kSelectTool:
    case Command::kSelectMarkersTool:
      return &tools.selection;
    case Command::kMoveTool:
      return &tools.move;
    case Command::kRotateTool:
      return &tools.rotate;
    case Command::kScaleTool:
      return &tools.scale;
    case Command::kAssignTool:
      return &tools.assignment;
    case Command::kMeasureTool:
      return &tools.measuring;
    case Command::kTargetTool:
      return &tools.target;
    default:
      return nullptr;
  }
}

int TypeFilterOfButton(Command button) {
  return button == Command::kSelectMarkersTool ? C3DSelector::Only(SceneItemType::k3DMarker) : 0;
}

}  // namespace

MouseTools& GetMouseTools() {
  static MouseTools tools;
  return tools;
}

void ActivateMouseTool(CMouseHandler& tool) {
  // The old tool is switched off while it is still current, and gizmos are hidden before the new
  // tool is switched on, since that may show its own.
  ActiveMouseTool->SetActive(false);
  HideGizmoObjects();
  ActiveMouseTool = &tool;
  tool.SetActive(true);
  SceneDirty = true;
}

void ChooseMouseTool(Command button, bool checked) {
  CMouseHandler* const tool = ToolOfButton(button);
  if (tool == nullptr) return;
  C3DSelector& selection = GetMouseTools().selection;
  // The filter is set before activation. Unchecking skips this block, so the filter and the
  // display mode stay as they were.
  if (checked && tool == &selection) {
    selection.SetTypeFilter(TypeFilterOfButton(button));
    // Markers are to be seen through the bodies that wear them.
    const SkeletonDisplayMode mode = button == Command::kSelectMarkersTool
                                         ? SkeletonDisplayMode::kTranslucent
                                         : SkeletonDisplayMode::kNormal;
    for (CROSkeleton* const object : GetModelObjects()) object->SetDisplayMode(mode);
  }
  ActivateMouseTool(checked ? *tool : NavigationTool);
}

bool IsMouseToolChosen(Command button) {
  const C3DSelector& selection = GetMouseTools().selection;
  // The tool alone can't tell the two selection buttons apart, so the filter decides between them.
  // For other tools it is ignored.
  return ActiveMouseTool == ToolOfButton(button) &&
         (ActiveMouseTool != &selection || selection.GetTypeFilter() == TypeFilterOfButton(button));
}

void ApplyCoordinateSpace(GizmoSpace space) {
  MouseTools& tools = GetMouseTools();
  // The space itself is shared, but each call also re-places that tool's own gizmo, which only has
  // an effect on an active one.
  tools.move.SetCoordinateSpace(space);
  tools.rotate.SetCoordinateSpace(space);
  tools.scale.SetCoordinateSpace(space);
}
