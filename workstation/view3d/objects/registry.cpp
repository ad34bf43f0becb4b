#include "workstation/view3d/objects/registry.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <vector>

#include "workstation/base/text.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/views/view.h"

namespace {

using ObjectTable = std::map<RenderType, std::unique_ptr<CRenderObject>>;
using ObjectList = std::vector<CRenderObject*>;

struct Registry {
  ObjectTable shared;
  std::array<ObjectTable, kSceneWindowCount> own;
  std::vector<std::unique_ptr<CRenderObject>> skeletons;
  std::array<ObjectList, kSceneWindowCount> draw_lists;
  ObjectList active;
  SceneWindows pane_windows{};
};
Registry registry;

bool IsWindowIndex(int window) { return window >= 0 && window < kSceneWindowCount; }

// Those that an index stands for.
std::vector<int> WindowsOf(int window) {
  if (window < 0) return {0, 1, 2, 3};
  return IsWindowIndex(window) ? std::vector{window} : std::vector<int>{};
}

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

void Register(const ObjectKind& kind) {
  for (int window = 0; window < kSceneWindowCount; ++window) {
    std::unique_ptr<CRenderObject> object = kind.make();
    if (!object->Create()) return;
    const bool shared = object->IsShared();
    const RenderType type = object->GetType();
    // The frustums are shared, and show the first window's custom views.
    if (!shared || type == RenderType::kFrustums) {
      object->SetOwningWindow(registry.pane_windows[window]);
    }
    (shared ? registry.shared : registry.own[window])[type] = std::move(object);
    if (kind.shown_at_first) ShowRenderObjectType(type, true, shared ? kAllWindows : window);
    if (shared) return;
  }
}

// The background comes first and the video right behind it.
ObjectList::iterator PlaceFor(ObjectList& list, RenderType type) {
  if (type == RenderType::kBackground) return list.begin();
  if (type != RenderType::kVideo) return list.end();
  const auto background = std::ranges::find(list, RenderType::kBackground, &CRenderObject::GetType);
  return background == list.end() ? list.begin() : background + 1;
}

// These are translucent or stand in front of the scene.
bool IsDrawnInSecondPass(RenderType type) {
  using enum RenderType;
  return type == kRays || type == kAxis || type == kSelector || type == kMover ||
         type == kRotator || type == kScaler || type == kCaptureVolume;
}

// A view that shows a camera's picture has no floor and no axes.
bool SuitsView(RenderType type, const C3DView& view) {
  if (view.ShowsVideo()) return type != RenderType::kFloor && type != RenderType::kAxis;
  return type != RenderType::kVideo;
}

}  // namespace

void CreateRenderObjects(bool create, const SceneWindows& pane_windows) {
  registry = {};
  SceneDirty = true;
  if (!create) return;
  registry.pane_windows = pane_windows;
  for (const ObjectKind& kind : GetObjectKinds()) Register(kind);
}

void SetRenderObjectWindows(const SceneWindows& windows) {
  for (int i = 0; i < kSceneWindowCount; ++i) {
    for (const auto& [type, object] : registry.own[i]) {
      object->SetOwningWindow(windows[i] != nullptr ? windows[i] : registry.pane_windows[i]);
    }
  }
}

bool UpdateRenderObjects() {
  return std::ranges::all_of(registry.active, [](CRenderObject* object) {
    const SceneWindow* const owner = object->GetOwningWindow();
    return (owner != nullptr && !owner->IsDrawable()) || object->Update();
  });
}

void DrawRenderObjects(int window, gfx::Canvas& canvas, const C3DView& view) {
  if (!IsWindowIndex(window)) return;
  const ObjectList& list = registry.draw_lists[window];
  const auto use_space = [&](bool overlay) {
    canvas.SetCamera(overlay ? view.GetOverlayView() : view.GetViewMatrix(),
                     overlay ? view.GetOverlayProjection() : view.GetProjection());
  };
  for (const bool second_pass : {false, true}) {
    for (CRenderObject* const object : list) {
      const RenderType type = object->GetType();
      if (IsDrawnInSecondPass(type) != second_pass || !SuitsView(type, view)) continue;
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
    const ObjectList& list = registry.draw_lists[window];
    const auto found = std::ranges::find(list, type, &CRenderObject::GetType);
    return found == list.end() ? nullptr : *found;
  }
  if (CRenderObject* const shared = FindOfType(registry.shared, type)) return shared;
  return IsWindowIndex(window) ? FindOfType(registry.own[window], type) : nullptr;
}

int GetActiveRenderObjectCount() { return static_cast<int>(registry.active.size()); }

CRenderObject* GetActiveRenderObject(int index) { return ItemAt(registry.active, index); }

void RebuildActiveRenderObjects() {
  registry.active.clear();
  for (const ObjectList& list : registry.draw_lists) {
    for (CRenderObject* const object : list) {
      if (!Lists(registry.active, object)) registry.active.push_back(object);
    }
  }
  SceneDirty = true;  // an object that nobody drew has missed its updates
}

int GetDrawListCount(int window) {
  return IsWindowIndex(window) ? static_cast<int>(registry.draw_lists[window].size()) : 0;
}

CRenderObject* GetDrawListItem(int window, int index) {
  return IsWindowIndex(window) ? ItemAt(registry.draw_lists[window], index) : nullptr;
}

bool IsRenderObjectTypeInWindow(int window, RenderType type) {
  return std::ranges::any_of(WindowsOf(window),
                             [type](int i) { return GetRenderObject(type, true, i) != nullptr; });
}

bool IsRenderObjectInWindow(int window, const CRenderObject* object) {
  return std::ranges::any_of(WindowsOf(window),
                             [object](int i) { return Lists(registry.draw_lists[i], object); });
}

void ShowRenderObjectType(RenderType type, bool show, int window, const SceneWindow* owner) {
  if (type == RenderType::kSkeleton) {
    for (const auto& object : registry.skeletons) {
      ShowSkeletonRenderObject(object.get(), show, window);
    }
    return;
  }
  for (const int i : WindowsOf(window)) {
    ObjectList& list = registry.draw_lists[i];
    CRenderObject* const object = GetRenderObject(type, false, i);
    if (!show) {
      std::erase(list, object);
    } else if (object != nullptr && !Lists(list, object)) {
      if (owner != nullptr && !object->IsShared()) object->SetOwningWindow(owner);
      list.insert(PlaceFor(list, type), object);
    }
  }
  RebuildActiveRenderObjects();
}

int GetSkeletonRenderObjectCount() { return static_cast<int>(registry.skeletons.size()); }

CRenderObject* GetSkeletonRenderObject(int index) { return ItemAt(registry.skeletons, index); }

CRenderObject* FindSkeletonRenderObject(std::string_view name) {
  for (const auto& object : registry.skeletons) {
    if (CaselessStringEqual(object->AddTreeItems(kAllWindows).name, name)) return object.get();
  }
  return nullptr;
}

int AddSkeletonRenderObject(std::unique_ptr<CRenderObject> object, bool show_everywhere) {
  registry.skeletons.push_back(std::move(object));
  ShowSkeletonRenderObject(registry.skeletons.back().get(), show_everywhere);
  return GetSkeletonRenderObjectCount() - 1;
}

void RemoveSkeletonRenderObject(const CRenderObject* object) {
  const auto found =
      std::ranges::find(registry.skeletons, object, &std::unique_ptr<CRenderObject>::get);
  if (found == registry.skeletons.end()) return;
  ShowSkeletonRenderObject(found->get(), false);
  registry.skeletons.erase(found);
}

void ShowSkeletonRenderObject(CRenderObject* object, bool show, int window) {
  if (std::ranges::count(registry.skeletons, object, &std::unique_ptr<CRenderObject>::get) == 0) {
    return;
  }
  for (const int i : WindowsOf(window)) {
    ObjectList& list = registry.draw_lists[i];
    if (!show) std::erase(list, object);
    if (show && !Lists(list, object)) list.push_back(object);
  }
  RebuildActiveRenderObjects();
}
