/*
 * Shows the move, rotate and scale gizmos on a person's right upper arm, then the target tool's
 * form, by choosing each tool in turn and saving what appears.
 */
#include "tools/scene-pictures/sitting.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/tools/mouse_tools.h"

void PictureGizmos(Sitting& sitting) {
  // Held to the end, because arm points into this skeleton.
  const std::shared_ptr<CSkeleton2> person = DocHoldSkeleton(0);
  CBone2* const arm = person ? person->GetBones().FindByCode(SegmentCode::kRightUpperArm) : nullptr;
  if (arm == nullptr) return;
  // The tracker rests for as long as this object lives. It has to stop before the reset, or the
  // next frame could pose the person anew.
  const TrackerPause standing_still;
  person->ResetToReference();
  person->BumpReaders();
  ShowRenderObjectType(RenderType::kMarkers, false);  // they walk on
  const CVector3 shoulder = arm->GetWorldPosition();
  sitting.LookFrom(shoulder + CVector3{1.1f, 0.7f, 1.8f}, shoulder + CVector3{-0.1f, 0.3f, 0});
  GetSelectList().AddNew(*arm);
  for (const auto& [tool, name] : {std::pair(Command::kMoveTool, "gizmo-move"),
                                   std::pair(Command::kRotateTool, "gizmo-rotate"),
                                   std::pair(Command::kScaleTool, "gizmo-scale")}) {
    ChooseMouseTool(tool);
    sitting.Save(name);
  }
  ChooseMouseTool(Command::kTargetTool);
  sitting.Save("target-form", GetMouseTools().target.GetForm().GetWindow());
  // Later topics find the select tool and the markers again. The early return above comes before
  // either is changed.
  ChooseMouseTool(Command::kSelectTool);
  ShowRenderObjectType(RenderType::kMarkers, true);
}
