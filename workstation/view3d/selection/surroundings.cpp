/*
 * Holds the current tool pane and marker list as pointers it doesn't own; null switches back to a
 * static stand-by object, so the getters have something to refer to.
 */
#include "workstation/view3d/selection/surroundings.h"

namespace {

ToolPane no_tool_pane;
ToolPane* present_tool_pane = &no_tool_pane;

MarkerList no_marker_list;
MarkerList* present_marker_list = &no_marker_list;

}  // namespace

ToolPane& GetToolPane() { return *present_tool_pane; }

void SetToolPane(ToolPane* pane) { present_tool_pane = pane != nullptr ? pane : &no_tool_pane; }

MarkerList& GetMarkerList() { return *present_marker_list; }

void SetMarkerList(MarkerList* list) {
  present_marker_list = list != nullptr ? list : &no_marker_list;
}
