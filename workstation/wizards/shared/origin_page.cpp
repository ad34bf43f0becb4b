/*
 * Puts the model into origin editing for as long as the page is open. OnEnterPage and OnLeavePage
 * mirror each other, and both use the model without a check, so the slot must be filled before the
 * page is entered.
 */
#include "workstation/wizards/shared/origin_page.h"

#include <utility>

#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/form_rows.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/axis.h"

OriginPage::OriginPage(int id, CWizardMainDlg& frame, Slot slot, int next_id, QString title,
                       QString subtitle)
    : ModelPage(id, frame, slot,
                {.next_id = next_id,
                 .step = "Origin",
                 .title = std::move(title),
                 .subtitle = std::move(subtitle)}) {}

void OriginPage::BuildPage(FormRows& rows) {
  AddHost(kViewHost);
  SetControlsWidth(224);
  rows.Heading("Origin", 1473);
  rows.Note(1474,
            "Select the axes, then shift or turn them with the move or the rotate tool above the "
            "view. The markers stay where they are.");
}

void OriginPage::OnEnterPage(bool) {
  ShowTake();
  GetModel()->SetOriginEditMode(true);
  GetModelObject()->masks.origin_axes = -1;
  // The arrows' length is passed on so that axes standing at an outer marker still fit into the
  // view.
  FrameMarkers(kAxisArrowLength);
}

void OriginPage::OnLeavePage(bool) {
  GetModel()->SetOriginEditMode(false);
  GetModelObject()->masks.origin_axes = 0;
}
