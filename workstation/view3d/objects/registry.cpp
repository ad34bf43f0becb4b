/*
 * Keeps the scene's objects in owning tables, and lists of plain pointers that say what each
 * window draws. Changes go to the lists of the pane that `registry.drawn` selects, after which the
 * active list is rebuilt as their union without repeats. Updating walks the active list, while
 * drawing walks one window's list. An object must therefore leave the lists before its owner
 * destroys it.
 */
#include "workstation/view3d/objects/registry.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <utility>
#include <vector>

#include "workstation/base/text.h"
#include "workstation/ui/main_window.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/views/view.h"

namespace {

using ObjectTable = std::map<RenderType, std::unique_ptr<CRenderObject>>;
using ObjectList = std::vector<CRenderObject*>;

// What the windows of one pane draw.
struct PaneObjects {
  std::array<ObjectTable, kSceneWindowCount> own;
  // These own nothing: they point into this pane's tables, the shared table or the skeletons, and
  // a guest's may also point to an object of the main pane.
  std::array<ObjectList, kSceneWindowCount> draw_lists;
};

struct Registry {
  ObjectTable shared;
  std::vector<std::unique_ptr<CRenderObject>> skeletons;
  std::array<PaneObjects, 2> panes;  // the main one and its guest
  int drawn = 0;                     // which of them
  // What the drawn pane's lists hold, so it has to be rebuilt whenever they or `drawn` change.
  ObjectList active;
};
Registry registry;

PaneObjects& DrawnPane() { return registry.panes[registry.drawn]; }

bool IsWindowIndex(int window) { return window >= 0 && window < kSceneWindowCount; }

// Those that an index stands for.
std::vector<int> WindowsOf(int window) {
  // Any negative index means all four windows. One that is too high, such as 7, gives an empty
  // list, so that changes do nothing and questions are answered with false.
  if (window < 0) return {0, 1, 2, 3};
  return IsWindowIndex(window) ? std::vector{window} : std::vector<int>{};
}

// Serves lists of plain and of owning pointers alike, since std::to_address unwraps both.
CRenderObject* ItemAt(const auto& list, int index) {
  return index >= 0 && index < std::ssize(list) ? std::to_address(list[index]) : nullptr;
}

CRenderObject* FindOfType(const ObjectTable& table, RenderType type) {
  const auto found = table.find(type);
  return found == table.end() ? nullptr : found->second.get();
}

bool Lists(const ObjectList& list, const CRenderObject* object) {
  return std::ranges::find(list, object) != list.end();
}

// Whether a kind is shared is known only from an object of it. So one is made for the first
// window, and the loop ends there if it is shared; otherwise each window gets its own. If Create
// fails, the kind is given up for the windows that remain.
void Register(const ObjectKind& kind, const SceneWindows& windows) {
  for (int window = 0; window < kSceneWindowCount; ++window) {
    std::unique_ptr<CRenderObject> object = kind.make();
    if (!object->Create()) return;
    // This and the type are read now, because the object is moved away before they are last used.
    const bool shared = object->IsShared();
    const RenderType type = object->GetType();
    // The frustums are shared, and show the first window's custom views.
    if (!shared || type == RenderType::kFrustums) object->SetOwningWindow(windows[window]);
    (shared ? registry.shared : DrawnPane().own[window])[type] = std::move(object);
    // The table must hold the object by now, since ShowRenderObjectType looks it up there by its
    // type.
    if (kind.shown_at_first) ShowRenderObjectType(type, true, shared ? kAllWindows : window);
    if (shared) return;
  }
}

// In the order of the layers, but that what is in front of the scene is listed among it.
ObjectList::iterator PlaceFor(ObjectList& list, const CRenderObject& object) {
  // The front layer counts as the scene here; DrawRenderObjects separates the two again with its
  // second pass.
  const auto place_of = [](const CRenderObject& each) {
    return std::min(each.GetLayer(), CRenderObject::Layer::kScene);
  };
  // Finds the first object of a strictly higher layer, so a newcomer goes behind its equals, or to
  // the end if there is no higher one.
  return std::ranges::find_if(
      list, [&](const CRenderObject* other) { return place_of(*other) > place_of(object); });
}

}  // namespace

void CreateRenderObjects(bool create, const SceneWindows& pane_windows) {
  // This also drops the skeletons and a guest, and makes the main pane the drawn one, which
  // Register fills.
  registry = {};
  SceneDirty = true;
  if (!create) return;
  for (const ObjectKind& kind : GetObjectKinds()) Register(kind, pane_windows);
}

void BeginGuestPane(const SceneWindows& windows) {
  // Removes an earlier guest, so that the new one starts with empty tables and lists.
  EndGuestPane();
  const PaneObjects& main = registry.panes[0];
  PaneObjects& guest = registry.panes[1];
  for (const ObjectKind& kind : GetObjectKinds()) {
    for (int i = 0; i < kSceneWindowCount; ++i) {
      std::unique_ptr<CRenderObject> object = kind.make();
      // A shared object already exists in the shared table, so this one is discarded before it is
      // created.
      if (object->IsShared()) break;
      if (!object->Create()) continue;
      object->SetOwningWindow(windows[i]);
      object->OnBackgroundColour(PackColour(GetBackgroundColour()));
      guest.own[i][object->GetType()] = std::move(object);
    }
  }
  for (int i = 0; i < kSceneWindowCount; ++i) {
    for (CRenderObject* const shown : main.draw_lists[i]) {
      // Shared objects and skeletons have no counterpart in the guest's tables, so the pointer
      // itself is taken over. The order of the list is kept.
      CRenderObject* const own = FindOfType(guest.own[i], shown->GetType());
      guest.draw_lists[i].push_back(own != nullptr ? own : shown);
    }
  }
  // The rebuild reads the drawn pane, so the switch must come before it.
  registry.drawn = 1;
  RebuildActiveRenderObjects();
}

void EndGuestPane() {
  registry.drawn = 0;
  // The active list still points to the guest's objects after this, and must be rebuilt before
  // anyone uses it.
  registry.panes[1] = {};
  RebuildActiveRenderObjects();
}

void ForEveryPane(const std::function<void()>& change) {
  const int drawn = registry.drawn;
  // With a guest drawn, the change runs for pane 0, the loop ends with `drawn` at 1, and the call
  // after it serves the guest. Without one the loop doesn't run. Ending on the drawn pane leaves
  // the active list matching it.
  for (registry.drawn = 0; registry.drawn < drawn; ++registry.drawn) change();
  change();
}

// The active list stays that of the drawn pane, so `look` should only read: a change to the lists
// would rebuild it from the main pane.
void ForMainPane(const std::function<void()>& look) {
  const int drawn = std::exchange(registry.drawn, 0);
  look();
  registry.drawn = drawn;
}

bool UpdateRenderObjects() {
  return std::ranges::all_of(registry.active, [](CRenderObject* object) {
    const SceneWindow* const owner = object->GetOwningWindow();
    // An object whose window isn't drawable counts as a success, so that it doesn't keep the ones
    // after it from their updates.
    return (owner != nullptr && !owner->IsDrawable()) || object->Update();
  });
}

void DrawRenderObjects(int window, gfx::Canvas& canvas, const C3DView& view) {
  if (!IsWindowIndex(window)) return;
  const ObjectList& list = DrawnPane().draw_lists[window];
  const auto use_space = [&](bool overlay) {
    canvas.SetCamera(overlay ? view.GetOverlayView() : view.GetViewMatrix(),
                     overlay ? view.GetOverlayProjection() : view.GetProjection());
  };
  for (const bool in_front : {false, true}) {
    for (CRenderObject* const object : list) {
      const bool is_front = object->GetLayer() == CRenderObject::Layer::kFront;
      if (is_front != in_front || !object->SuitsView(view)) continue;
      // The camera is set for each object, as its neighbour in the list may use the other space.
      use_space(object->UsesOverlaySpace(view));
      object->Draw(canvas, view);
    }
  }
  use_space(true);
  // The models come behind the markers in the list, and their boxes must not cover a marker's name.
  for (CRenderObject* const object : list | std::views::reverse) {
    if (object->HasOverlayLabels()) object->DrawLabels(canvas, view);
  }
}

CRenderObject* GetRenderObject(RenderType type, bool from_draw_list, int window) {
  if (from_draw_list) {
    if (!IsWindowIndex(window)) return nullptr;
    const ObjectList& list = DrawnPane().draw_lists[window];
    const auto found = std::ranges::find(list, type, &CRenderObject::GetType);
    return found == list.end() ? nullptr : *found;
  }
  // A shared object is found whatever the window, even for an index outside the range.
  if (CRenderObject* const shared = FindOfType(registry.shared, type)) return shared;
  return IsWindowIndex(window) ? FindOfType(DrawnPane().own[window], type) : nullptr;
}

int GetActiveRenderObjectCount() { return static_cast<int>(registry.active.size()); }

CRenderObject* GetActiveRenderObject(int index) { return ItemAt(registry.active, index); }

void RebuildActiveRenderObjects() {
  registry.active.clear();
  for (const ObjectList& list : DrawnPane().draw_lists) {
    for (CRenderObject* const object : list) {
      // A floor shown in four windows enters once, and so is updated once per pass.
      if (!Lists(registry.active, object)) registry.active.push_back(object);
    }
  }
  SceneDirty = true;  // an object that nobody drew has missed its updates
}

int GetDrawListCount(int window) {
  return IsWindowIndex(window) ? static_cast<int>(DrawnPane().draw_lists[window].size()) : 0;
}

CRenderObject* GetDrawListItem(int window, int index) {
  return IsWindowIndex(window) ? ItemAt(DrawnPane().draw_lists[window], index) : nullptr;
}

bool IsRenderObjectTypeInWindow(int window, RenderType type) {
  return std::ranges::any_of(WindowsOf(window),
                             [type](int i) { return GetRenderObject(type, true, i) != nullptr; });
}

bool IsRenderObjectInWindow(int window, const CRenderObject* object) {
  return std::ranges::any_of(WindowsOf(window),
                             [object](int i) { return Lists(DrawnPane().draw_lists[i], object); });
}

void ShowRenderObjectType(RenderType type, bool show, int window, const SceneWindow* owner) {
  // Skeletons are in no table, and many can have this one type, so each is shown or hidden by its
  // pointer.
  if (type == RenderType::kSkeleton) {
    for (const auto& object : registry.skeletons) {
      ShowSkeletonRenderObject(object.get(), show, window);
    }
    return;
  }
  for (const int i : WindowsOf(window)) {
    ObjectList& list = DrawnPane().draw_lists[i];
    CRenderObject* const object = GetRenderObject(type, false, i);
    if (!show) {
      std::erase(list, object);
    } else if (object != nullptr && !Lists(list, object)) {
      // Only an object for a single window changes hands; a shared one keeps the owner it has.
      if (owner != nullptr && !object->IsShared()) object->SetOwningWindow(owner);
      list.insert(PlaceFor(list, *object), object);
    }
  }
  RebuildActiveRenderObjects();
}

int GetSkeletonRenderObjectCount() { return static_cast<int>(registry.skeletons.size()); }

CRenderObject* GetSkeletonRenderObject(int index) { return ItemAt(registry.skeletons, index); }

CRenderObject* FindSkeletonRenderObject(std::string_view name) {
  for (const auto& object : registry.skeletons) {
    // Compares the name of the tree item, which an object may form differently from GetName. The
    // first match wins.
    if (CaselessStringEqual(object->AddTreeItems(kAllWindows).name, name)) return object.get();
  }
  return nullptr;
}

int AddSkeletonRenderObject(std::unique_ptr<CRenderObject> object, bool show_everywhere) {
  registry.skeletons.push_back(std::move(object));
  // It must be among the skeletons first, since ShowSkeletonRenderObject ignores any other object.
  CRenderObject* const added = registry.skeletons.back().get();
  ForEveryPane([&] { ShowSkeletonRenderObject(added, show_everywhere); });
  return GetSkeletonRenderObjectCount() - 1;
}

void RemoveSkeletonRenderObject(const CRenderObject* object) {
  const auto found =
      std::ranges::find(registry.skeletons, object, &std::unique_ptr<CRenderObject>::get);
  if (found == registry.skeletons.end()) return;
  // Both panes have to let go of it while it still exists; erasing it first would leave their
  // lists with dangling pointers. Skeletons after it move down one index.
  ForEveryPane([&] { ShowSkeletonRenderObject(found->get(), false); });
  registry.skeletons.erase(found);
}

void ShowSkeletonRenderObject(CRenderObject* object, bool show, int window) {
  if (std::ranges::count(registry.skeletons, object, &std::unique_ptr<CRenderObject>::get) == 0) {
    return;
  }
  for (const int i : WindowsOf(window)) {
    ObjectList& list = DrawnPane().draw_lists[i];
    if (!show) std::erase(list, object);
    // Skeletons go to the end whatever their layer, behind what is listed so far.
    if (show && !Lists(list, object)) list.push_back(object);
  }
  RebuildActiveRenderObjects();
}
