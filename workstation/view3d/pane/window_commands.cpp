/*
 * Registers the commands of a window's view menu, carries them out and builds the two popup menus.
 * HandleCommands runs once, from the constructor, and gives each command an action and a state
 * update; both look up the views when they are called, so views can come and go without a new
 * registration. The menus are then filled from the same commands each time they open. Choosing a
 * view leads through ChooseView, while turning and perspective may first hand over to the User
 * view.
 */
#include <QMenu>

#include "workstation/tracking/model/bone.h"
#include "workstation/ui/qt_text.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/pane/window.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/selection/surroundings.h"
#include "workstation/view3d/tools/edit_commands.h"
#include "workstation/view3d/views/camera_view.h"
#include "workstation/view3d/views/custom_view.h"

namespace {

// A view's command is its kind's first one plus its place among the views of that kind.
struct ListedViews {
  const char* title;
  SceneItemType kind;
  // The numbers lie at least 100 apart, as many as kMostListedViews. The third custom view is
  // 50702, and the last camera view, 50699, ends just before the first custom one. A higher limit
  // would make the kinds overlap.
  int first_command;
};
// Neighbours with one title share their menu.
constexpr ListedViews kListedViews[] = {{"Camera Views", SceneItemType::kCameraView, 50600},
                                        {"Scene AV Views", SceneItemType::kGrayscaleView, 50900},
                                        {"Scene AV Views", SceneItemType::kSceneCameraView, 50800},
                                        {"Custom Views", SceneItemType::kCustomView, 50700}};
constexpr int kMostListedViews = 100;

// In the order of their ids.
constexpr Command kPresetCommands[] = {
    Command::kViewFront, Command::kViewLeft,   Command::kViewRight, Command::kViewTop,
    Command::kViewBack,  Command::kViewBottom, Command::kViewUser};

// It stands where its camera does, whatever the user wants.
bool IsBoundToCamera(const C3DView& view) {
  return dynamic_cast<const CCameraView*>(&view) != nullptr;
}

}  // namespace

void C3DWnd::HandleCommands() {
  const auto handle = [this](Command command, std::function<void()> run,
                             CommandHub::Update update = {}) {
    const auto stop_and_run = [this, run] {
      // Any command handled here ends the turning first. StartRotating starts the timer again
      // afterwards.
      rotation_timer_.stop();
      run();
    };
    commands_.Handle(command, stop_and_run, std::move(update));
  };
  for (int id = 0; id < C3DView::kPresetCount; ++id) {
    handle(
        kPresetCommands[id], [this, id] { ChooseView(*views_[id]); },
        [this, id](CommandState& state) { state.checked = current_->GetId() == id; });
  }
  for (const ListedViews& listed : kListedViews) {
    for (int place = 0; place < kMostListedViews; ++place) {
      // Registered for 100 places in advance, however many views there are now.
      handle(
          Command{listed.first_command + place},
          [this, listed, place] { ChooseView(*GetViewsOf(listed.kind).at(place)); },
          [this, listed, place](CommandState& state) {
            const std::vector<C3DView*> views = GetViewsOf(listed.kind);
            // With three views of the kind, places 0 to 2 appear and the rest stay hidden. The
            // return below keeps views[place] within its bounds.
            state.enabled = state.visible = place < std::ssize(views);
            if (!state.visible) return;
            // Qt takes a single & in a menu's text as the mark of a shortcut key, so it is doubled
            // to show as itself.
            state.text = ToQt(views[place]->GetName()).replace("&", "&&");
            state.checked = views[place] == current_;
          });
    }
  }
  handle(
      Command::kPerspective, [this] { TogglePerspective(); },
      [this](CommandState& state) { state.checked = current_->IsPerspective(); });
  handle(Command::kRotateClockwise, [this] { StartRotating(true); });
  handle(Command::kRotateCounterClockwise, [this] { StartRotating(false); });
  handle(
      Command::kResetView,
      [this] {
        current_->ResetEye();
        ReportMove();
      },
      [this](CommandState& state) { state.enabled = !IsBoundToCamera(*current_); });
  handle(
      Command::kFollow, [this] { ToggleFollowing(); },
      [this](CommandState& state) {
        state.checked = current_->IsFollowing();
        // Following can be ended at any time, but begun only with a bone selected and in a view
        // that no camera holds in place.
        state.enabled = *state.checked || (!IsBoundToCamera(*current_) &&
                                           GetSelectList().FindType(SceneItemType::kBone) >= 0);
      });
  // These bypass the wrapper above, so they don't stop the turning.
  HandleHideCommands(commands_);
  handle(
      Command::kDetachView, [this] { toggle_detached(); },
      [this](CommandState& state) {
        // The action calls toggle_detached without a check, so the command is disabled and hidden
        // while none is set.
        state.enabled = state.visible = toggle_detached != nullptr;
        state.checked = isWindow();
      });
}

void C3DWnd::ChooseView(C3DView& view) {
  MakeCurrent(view);
  // SelectView doesn't do this: it changes the view and leaves the video objects as they were.
  ShowRenderObjectType(RenderType::kVideo, view.ShowsVideo(), index_, this);
}

void C3DWnd::TogglePerspective() {
  // Noted before ContinueInUserView, after which current_ is the User view.
  const int32_t id = current_->GetId();
  // Only the User view is switched back and forth. From any other one the command leads to the
  // User view with perspective on.
  if (id == C3DView::kUser) return current_->SetPerspective(!current_->IsPerspective());
  ContinueInUserView(true);
  // It couldn't be turned about the vertical from there.
  if (id == C3DView::kTop || id == C3DView::kBottom) current_->ResetEye();
}

void C3DWnd::StartRotating(bool clockwise) {
  const int32_t id = current_->GetId();
  // The presets before User hand over their direction. From a view with a higher id nothing is
  // taken over, and SelectView below brings up the User view as it was last.
  if (id < C3DView::kUser) ContinueInUserView(false);
  // Here current_ is already the User view, which has just taken over the look from above or below
  // and can't be turned about the vertical from there.
  if (id == C3DView::kTop || id == C3DView::kBottom) current_->ResetEye();
  SelectView(C3DView::kUser);
  rotates_clockwise_ = clockwise;
  // Each tick turns current_, so the User view has to be current by now.
  rotation_timer_.start();
}

void C3DWnd::ToggleFollowing() {
  std::vector<C3DView*> views = {current_};
  for (CCustomView* const copy : GetToolPane().GetCopiesOfCustomView(current_->GetId())) {
    // The copies may include the current view, which is in the list already; it mustn't be handled
    // twice.
    if (copy != current_) views.push_back(copy);
  }
  const std::vector<std::shared_ptr<CBone2>> bones = GetSelectList().GetBones();
  // Decided once, by the current view, so that the copies end up in the same state even if they
  // differed. With no bone selected it also means stopping, which keeps front() off an empty list.
  const bool stops = current_->IsFollowing() || bones.empty();
  for (C3DView* const view : views) {
    if (stops) {
      view->StopFollowing();
    } else {
      view->Follow(*bones.front());
    }
  }
}

void C3DWnd::ShowHideMenu(QPoint global_point) {
  using enum Command;
  auto* const menu = new QMenu(this);
  // popup() returns at once, so the menu has to outlive this function and deletes itself when it
  // closes.
  menu->setAttribute(Qt::WA_DeleteOnClose);
  constexpr Command kCommands[] = {kHideSelected, kHideUnselected, kHideAll, kUnhideAll};
  commands_.FillMenu(menu, kCommands);
  menu->popup(global_point);
}

void C3DWnd::ShowViewMenu(QPoint global_point) {
  using enum Command;
  auto* const menu = new QMenu(this);
  menu->setAttribute(Qt::WA_DeleteOnClose);
  QMenu* const views = menu->addMenu("&Views");
  commands_.FillMenu(views, kPresetCommands);
  QMenu* list = nullptr;
  for (const ListedViews& listed : kListedViews) {
    // Places from 100 on have no command, so further views aren't listed.
    const int count = std::min<int>(std::ssize(GetViewsOf(listed.kind)), kMostListedViews);
    std::vector<Command> commands;
    for (int place = 0; place < count; ++place) {
      commands.push_back(Command{listed.first_command + place});
    }
    if (count == 0) continue;
    // A kind without views is skipped above and leaves no empty menu. The greyscale and the video
    // views stand next to each other under one title, so the second finds the first's menu and
    // adds to it.
    if (list == nullptr || list->title() != listed.title) list = views->addMenu(listed.title);
    commands_.FillMenu(list, commands);
  }
  constexpr Command kOthers[] = {kPerspective, kFollow,          kResetView,
                                 kSeparator,   kRotateClockwise, kRotateCounterClockwise,
                                 kSeparator,   kDetachView};
  commands_.FillMenu(menu, kOthers);
  menu->popup(global_point);
}
