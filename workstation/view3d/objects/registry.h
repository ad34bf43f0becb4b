#pragma once

#include <array>
#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "workstation/view3d/objects/render_object.h"

// Owns every render object, and knows which window draws which. There is one set for the program,
// on the user interface's thread. What isn't there, or lies outside a list, is null; kAllWindows
// means every window where something is changed, and any window where something is asked.

using SceneWindows = std::array<const SceneWindow*, kSceneWindowCount>;

struct ObjectKind {
  std::unique_ptr<CRenderObject> (*make)();
  bool shown_at_first;
};
// What a set is made of, in the order of drawing. The pane says so, in pane/object_kinds.cpp.
std::span<const ObjectKind> GetObjectKinds();

// Destroys all objects; with `create` a new set follows, whose objects for single windows belong to
// these. The pane calls it with false before its windows end.
void CreateRenderObjects(bool create, const SceneWindows& pane_windows = {});
// A guest, as a wizard has one, is drawn in place of the main pane until it ends. It begins with
// what that shows; from then on each has draw lists and objects for single windows of its own. The
// functions below are about the pane that is drawn.
void BeginGuestPane(const SceneWindows& windows);
void EndGuestPane();
// For what the user wants to see or not to see anywhere.
void ForEveryPane(const std::function<void()>& change);
// For what the project keeps.
void ForMainPane(const std::function<void()>& look);

// Updates each object that some window draws, once, unless its owning window isn't drawable. Stops
// at the first that fails.
bool UpdateRenderObjects();
// The window's objects in their layers, between the canvas's Begin and End.
void DrawRenderObjects(int window, gfx::Canvas& canvas, const C3DView& view);

// With `from_draw_list` only what the window draws.
CRenderObject* GetRenderObject(RenderType type, bool from_draw_list = false, int window = 0);
// A shared object as its own class.
template <typename Object>
Object* GetRenderObject() {
  return dynamic_cast<Object*>(GetRenderObject(Object::kType));
}

// All that some window draws, each once.
int GetActiveRenderObjectCount();
CRenderObject* GetActiveRenderObject(int index);
void RebuildActiveRenderObjects();

int GetDrawListCount(int window);
CRenderObject* GetDrawListItem(int window, int index);
bool IsRenderObjectTypeInWindow(int window, RenderType type);
bool IsRenderObjectInWindow(int window, const CRenderObject* object);
// An object for a single window that is shown in `owner` comes to belong to it.
void ShowRenderObjectType(RenderType type, bool show, int window = kAllWindows,
                          const SceneWindow* owner = nullptr);

// There is one object for each skeleton.
int GetSkeletonRenderObjectCount();
CRenderObject* GetSkeletonRenderObject(int index);
// By its model's name, whatever the letters' case.
CRenderObject* FindSkeletonRenderObject(std::string_view name);
// Returns its index.
int AddSkeletonRenderObject(std::unique_ptr<CRenderObject> object, bool show_everywhere);
// Destroys it.
void RemoveSkeletonRenderObject(const CRenderObject* object);
void ShowSkeletonRenderObject(CRenderObject* object, bool show, int window = kAllWindows);
