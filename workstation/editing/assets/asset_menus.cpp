/*
 * Builds the popup for the selected nodes of the asset tree and holds the actions behind its
 * entries. MakeAssetMenu hands the selection to a short-lived AssetMenuBuilder, which goes by the
 * first node, finds the row of kItemCommandIds for that node's kind and appends entries to menu_
 * before moving it out. The entries run later, so they carry copies of the pointers to frame, data
 * commands and tree, or a share of the model; pane and frame must outlive the menu. What is
 * enabled or checked is settled while the menu is built, so a menu must be made afresh each time
 * it is shown.
 */
#include "workstation/editing/assets/asset_menus.h"

#include <algorithm>

#include "workstation/document/items/current_take.h"
#include "workstation/document/items/model_commands.h"
#include "workstation/doors/doc.h"
#include "workstation/editing/assets/asset_tree.h"
#include "workstation/editing/assets/file_manager.h"
#include "workstation/editing/assets/file_properties_dialog.h"
#include "workstation/editing/assets/scene_menus.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/tools/edit_commands.h"

namespace {

// The five groups of takes and models share their commands, each under numbers of its own.
struct ItemCommandIds {
  DataKind kind;
  // Build compares the first selected node with both: the group's node gets the commands for all
  // items, an item's node those for one or several.
  AssetKind group, item;
  int open, save, save_as, save_all, close, close_all, close_selected, properties;
  struct {
    // Filled in for the two kinds of takes only. For models these stay 0, the id of a separator,
    // so they must not reach Add there.
    int set_current, expand_all, collapse_all, expand_selected, collapse_selected;
  } take = {};
  // The counterpart for models, which stays zero in the rows of takes.
  struct {
    Command wizard;
    int create, track, visible, track_and_visible, rename_markers, reset_position;
  } model = {};
};

// clang-format off
constexpr ItemCommandIds kItemCommandIds[] = {
    {.kind = DataKind::k2DTake, .group = AssetKind::k2DTakes,
     .item = AssetKind::k2DTake,
     .open = 33035, .save = 33034, .save_as = 33070, .save_all = 33036,
     .close = 33032, .close_all = 33037, .close_selected = 33228, .properties = 33068,
     .take = {.set_current = 33031, .expand_all = 33076, .collapse_all = 33078,
              .expand_selected = 33229, .collapse_selected = 33230}},
    {.kind = DataKind::k3DTake, .group = AssetKind::k3DTakes,
     .item = AssetKind::k3DTake,
     .open = 33053, .save = 33058, .save_as = 33071, .save_all = 33054,
     .close = 33059, .close_all = 33055, .close_selected = 33233, .properties = 33069,
     .take = {.set_current = 33062, .expand_all = 33077, .collapse_all = 33079,
              .expand_selected = 33234, .collapse_selected = 33235}},
    {.kind = DataKind::kSkeleton, .group = AssetKind::kSkeletons,
     .item = AssetKind::kSkeleton,
     .open = 33038, .save = 33041, .save_as = 33072, .save_all = 33039,
     .close = 33042, .close_all = 33040, .close_selected = 33240, .properties = 33074,
     .model = {.wizard = Command::kSkeletonWizard, .create = 33048, .track = 33063,
               .visible = 33064, .track_and_visible = 33192, .rename_markers = 33202,
               .reset_position = 33098}},
    {.kind = DataKind::kRigidBody, .group = AssetKind::kRigidBodies,
     .item = AssetKind::kRigidBody,
     .open = 33043, .save = 33046, .save_as = 33073, .save_all = 33044,
     .close = 33047, .close_all = 33045, .close_selected = 33242, .properties = 33075,
     .model = {.wizard = Command::kRigidBodyWizard, .create = 33049, .track = 33065,
               .visible = 33066, .track_and_visible = 33194, .rename_markers = 33206,
               .reset_position = 33099}},
    {.kind = DataKind::kFaceTemplate, .group = AssetKind::kFaceTemplates,
     .item = AssetKind::kFaceTemplate,
     .open = 33107, .save = 33110, .save_as = 33111, .save_all = 33108,
     .close = 33113, .close_all = 33109, .close_selected = 33244, .properties = 33118,
     .model = {.wizard = Command::kFaceWizard, .create = 33106, .track = 33114,
               .visible = 33115, .track_and_visible = 33196, .rename_markers = 33205,
               .reset_position = 33116}},
};
// clang-format on

// --- What takes more than one call ---

bool IsModelVisible(const CSkeleton2& model) {
  // Window 0 answers for all of them, since SetModelVisible changes every pane alike. A model
  // without a figure counts as hidden.
  const CROSkeleton* const figure = FindModelObject(model);
  return figure != nullptr && IsRenderObjectInWindow(0, figure);
}

// The figure is looked up inside the callback, so each pane's turn does its own search. Marking
// the document and noting the change come after the panes have been updated.
void SetModelVisible(const CSkeleton2& model, bool visible) {
  ForEveryPane([&] { ShowSkeletonRenderObject(FindModelObject(model), visible); });
  CurrentDocument().SetModifiedFlag(true);  // the project keeps it
  NoteChange(Change::kModels);
}

// Puts one popup together. Its entries outlive it, so they capture no `this`.
class AssetMenuBuilder {
 public:
  explicit AssetMenuBuilder(CFileManagerDlg& pane)
      : pane_(&pane), frame_(&pane.GetFrame()), data_(&frame_->GetDataCommands()) {}

  // Needs at least one node, as it reads the first without a check; MakeAssetMenu sees to that. No
  // two rows share a group or an item kind, so at most one row adds its entries.
  AssetMenu Build(const std::vector<AssetItemData>& selection) {
    const AssetItemData first = selection.front();
    if (first.kind == AssetKind::kProject) AddProperties(33087, {DataKind::kProject});
    if (first.kind == AssetKind::kCameras) AddCameraGroup();
    for (const ItemCommandIds& ids : kItemCommandIds) {
      const bool is_take = IsTakeKind(ids.kind);
      if (first.kind == ids.group) {
        is_take ? AddTakeGroup(ids) : AddModelGroup(ids);
      } else if (first.kind == ids.item && selection.size() > 1) {
        // Must be tested before the branch for a single item, which would otherwise take the first
        // of several nodes and leave out the rest.
        AddSeveral(ids, selection);
      } else if (first.kind == ids.item) {
        is_take ? AddTake(ids, first.index) : AddModel(ids, first.index);
      }
    }
    // Still empty when the first node is of a kind that isn't handled above, or when AddModel
    // found no model under the index. The scene's menus then get their turn.
    return menu_.empty() ? MakeSceneMenu(*pane_, first) : std::move(menu_);
  }

 private:
  void Add(int id, const char* text, std::function<void()> run, bool enabled = true) {
    menu_.push_back({id, text, std::move(run), enabled});
  }
  // The entry keeps the state that it was built with, and running it sets the opposite: one that
  // was shown checked calls set(false), even if the state has changed in the meantime.
  void AddCheck(int id, const char* text, bool checked, std::function<void(bool)> set) {
    menu_.push_back({id, text, [=] { set(!checked); }, true, checked});
  }
  void AddSeparator() { menu_.emplace_back(); }
  // A wizard that is not visible gets no entry at all, while one that is merely disabled gets a
  // grey one.
  void AddWizard(int id, const char* text, Command wizard) {
    CommandHub* const commands = &frame_->GetCommands();
    const CommandState state = commands->GetState(wizard);
    if (state.visible)
      Add(
          id, text, [=] { commands->Run(wizard); }, state.enabled);
  }
  void AddOpen(int id, DataKind kind) {
    Add(id, "&Open...", [data = data_, kind] { data->OpenData(kind); });
  }
  void AddProperties(int id, DataItem item) {
    Add(id, "&Properties...", [frame = frame_, item] { EditItemProperties(frame, item); });
  }

  void AddCameraGroup();
  void AddGroupFileCommands(const ItemCommandIds& ids);
  void AddItemFileCommands(const ItemCommandIds& ids, int index);
  void AddTakeGroup(const ItemCommandIds& ids);
  void AddTake(const ItemCommandIds& ids, int take);
  // Of all takes for -1.
  void AddTrajectorize(int take);
  void AddExports(int take);
  void AddModelGroup(const ItemCommandIds& ids);
  void AddModel(const ItemCommandIds& ids, int index);
  void AddSeveral(const ItemCommandIds& ids, const std::vector<AssetItemData>& selection);

  // The order of these three matters: members are initialized as they are declared, and data_ is
  // fetched through frame_.
  CFileManagerDlg* const pane_;
  CMainFrame* const frame_;
  DataCommands* const data_;
  AssetMenu menu_;
};

void AssetMenuBuilder::AddCameraGroup() {
  AddWizard(32780, "&Calibrate...", Command::kCalibrationWizard);
  AddOpen(33050, DataKind::kCalibration);
  AddSeparator();
  AddCheck(33184, "Show Full &Name", pane_->ShowsFullNames(),
           [pane = pane_](bool on) { pane->ShowFullNames(on); });
}

// --- Takes and models alike ---

void AssetMenuBuilder::AddGroupFileCommands(const ItemCommandIds& ids) {
  // A local copy, because naming data_ inside a lambda with [=] would capture the builder itself,
  // which is gone when the entry runs. The other methods copy their members for the same reason.
  DataCommands* const data = data_;
  const DataKind kind = ids.kind;
  // Without items there is nothing to save or close, but Open stays enabled, since it is the way
  // to get the first one.
  const bool any = !ListDataItems(kind).empty();
  AddOpen(ids.open, kind);
  Add(
      ids.save_all, "&Save All", [=] { data->SaveAllData(kind); }, any);
  Add(
      ids.close_all, "&Close All", [=] { data->CloseAllData(kind); }, any);
}

// The index is copied into the entries, so they mean whatever item has that index when they run.
// The last argument of SaveData is what tells Save As from Save.
void AssetMenuBuilder::AddItemFileCommands(const ItemCommandIds& ids, int index) {
  DataCommands* const data = data_;
  const DataKind kind = ids.kind;
  AddOpen(ids.open, kind);
  Add(ids.save, "&Save", [=] { data->SaveData(kind, index, false); });
  Add(ids.save_as, "Save &As...", [=] { data->SaveData(kind, index, true); });
  Add(ids.close, "&Close", [=] { data->CloseData(kind, index); });
  AddSeparator();
}

void AssetMenuBuilder::AddSeveral(const ItemCommandIds& ids,
                                  const std::vector<AssetItemData>& selection) {
  std::vector<int> indexes;
  for (const AssetItemData item : selection) {
    // The selection may mix kinds, and only nodes of the first one's kind count. With takes 2 and
    // 5 and a skeleton between them, the indexes are 2 and 5. The first node itself has matched,
    // so there is at least one.
    if (item.kind == ids.item) indexes.push_back(item.index);
  }
  Add(ids.close_selected, "&Close Selected",
      [data = data_, kind = ids.kind, indexes] { data->CloseSelectedData(kind, indexes); });
  // Models stop here, as their rows have no ids for expanding and collapsing.
  if (!IsTakeKind(ids.kind)) return;

  // Both entries below get a copy of this lambda with its own list of indexes. Nodes are addressed
  // by kind and index instead of by pointer, so the tree may be rebuilt before an entry runs.
  const auto expand = [tree = &pane_->GetTree(), kind = ids.item, indexes](bool expanded) {
    for (const int index : indexes) tree->Expand({kind, index}, expanded);
  };
  AddSeparator();
  Add(ids.take.expand_selected, "&Expand Selected", [=] { expand(true); });
  Add(ids.take.collapse_selected,
      ids.kind == DataKind::k2DTake ? "Coll&apse Selected" : "&Collapse Selected",
      [=] { expand(false); });
}

// --- Takes ---

void AssetMenuBuilder::AddTakeGroup(const ItemCommandIds& ids) {
  AddGroupFileCommands(ids);
  AddSeparator();
  // 2D takes are turned into trajectories, 3D takes are exported. -1 makes either method add its
  // entry for all takes.
  ids.kind == DataKind::k2DTake ? AddTrajectorize(-1) : AddExports(-1);
  AddSeparator();
  AssetTree* const tree = &pane_->GetTree();
  const AssetItemData group{ids.group};
  Add(ids.take.expand_all, "&Expand All", [=] { tree->ExpandChildren(group, true); });
  Add(ids.take.collapse_all, "Coll&apse All", [=] { tree->ExpandChildren(group, false); });
}

void AssetMenuBuilder::AddTake(const ItemCommandIds& ids, int take) {
  const DataKind kind = ids.kind;
  // Grey for the take that is played already. PlayTakeInScene also turns on the video objects,
  // which SetCurrentTake alone is not relied on to do.
  Add(
      ids.take.set_current, "Set C&urrent", [=] { PlayTakeInScene(kind, take); },
      !IsPlayedTake(kind, take));
  AddSeparator();
  AddItemFileCommands(ids, take);
  kind == DataKind::k2DTake ? AddTrajectorize(take) : AddExports(take);
  AddSeparator();
  AddProperties(ids.properties, {kind, take});
}

void AssetMenuBuilder::AddTrajectorize(int take) {
  CMainFrame* const frame = frame_;
  // Trajectories need 2D data and a model to fit to it, so one of each must be loaded. The same
  // condition holds for a single take and for all.
  const bool possible = DocGet2DTakeCount() > 0 && DocGetSkeletonCount() > 0;
  if (take < 0) {
    Add(
        33052, "&Trajectorize All", [=] { frame->TrajectorizeAll(); }, possible);
  } else {
    Add(
        33051, "&Trajectorize", [=] { frame->Trajectorize(take); }, possible);
  }
}

void AssetMenuBuilder::AddExports(int take) {
  struct Entry {
    int id;
    const char* text;
  };
  // Each format has an entry for one take and another for all, under different ids. A new format
  // needs only a row here, unless it has conditions of its own.
  static constexpr struct {
    DataKind format;
    Entry one;
    Entry all;
  } kExports[] = {
      {DataKind::kBvh, {33060, "Export &BVH..."}, {33056, "Export &BVH All"}},
      {DataKind::kC3d, {33061, "Export C3&D..."}, {33057, "Export C3&D All"}},
      {DataKind::kFbx, {33168, "Export &FBX..."}, {33169, "Export &FBX All"}},
  };
  // False when there are only face templates, and also when there are no models, since all_of is
  // true for an empty list. One skeleton beside two face templates makes it true.
  const bool has_bodies = !std::ranges::all_of(DocHoldSkeletons(), &CSkeleton2::IsFaceTemplate);
  for (const auto& each : kExports) {
    const Entry& entry = take < 0 ? each.all : each.one;
    // All formats need a 3D take; BVH also needs a model that isn't a face template.
    Add(
        entry.id, entry.text,
        [frame = frame_, format = each.format, take] { frame->ExportData(format, take); },
        DocGet3DTakeCount(true) > 0 && (each.format != DataKind::kBvh || has_bodies));
  }
}

// --- Models ---

void AssetMenuBuilder::AddModelGroup(const ItemCommandIds& ids) {
  AddWizard(ids.model.create, "&New...", ids.model.wizard);
  AddGroupFileCommands(ids);
}

void AssetMenuBuilder::AddModel(const ItemCommandIds& ids, int index) {
  // The entries that capture this pointer share the model, so it stays alive until the menu is
  // dropped, even if it is closed first. Those that capture the index look it up anew.
  const std::shared_ptr<CSkeleton2> model = DocHoldSkeleton(index);
  if (model == nullptr) return;
  CMainFrame* const frame = frame_;
  // A skinned mesh gets no entries for tracking; T-pose and shape take the place of renaming the
  // markerset.
  const bool is_mesh = model->GetTypeCode() == SceneItemType::kSkinnedMesh;
  const auto track = [model](bool on) { SetModelTracked(*model, on); };
  const auto show = [model](bool on) { SetModelVisible(*model, on); };

  AddItemFileCommands(ids, index);
  if (!is_mesh) AddCheck(ids.model.track, "&Track", model->IsEnabled(), track);
  AddCheck(ids.model.visible, "&Visible", IsModelVisible(*model), show);
  if (!is_mesh) {
    // track and show are copied into this lambda, and with them two more shares of the model.
    AddCheck(ids.model.track_and_visible, "Trac&k && Visible", model->IsEnabled(), [=](bool on) {
      track(on);
      show(on);
    });
  }
  AddSeparator();
  if (is_mesh) {
    Add(33094, "Set &T-Pose\tCtrl+T", [model] { AskAndSetTPose(*model); });
    Add(33198, "Set S&hape", [=] { frame->OpenSkeletonShape(index); });
  } else {
    Add(ids.model.rename_markers, "Rename &Markerset...",
        [=] { frame->SendMessage(HostMessage::kResetCameraWindow, 0, index); });
  }
  Add(ids.model.reset_position, "&Reset Position", [model] { ResetModelPosition(*model); });
  // Rigid bodies and face templates pass through here too, but editing and the export as FBX are
  // for skeletons that aren't meshes.
  if (!is_mesh && ids.kind == DataKind::kSkeleton) {
    // Enabled along with the skeleton wizard. Unlike the entry of AddWizard, it stays in the menu
    // when the wizard is hidden.
    Add(
        33086, "&Edit...", [=] { frame->EditSkeleton(index); },
        frame->GetCommands().GetState(ids.model.wizard).enabled);
    Add(33167, "Export &FBX...", [=] { frame->ExportSkeletonFbx(DataKind::kSkeletonFbx, index); });
  }
  AddSeparator();
  AddProperties(ids.properties, {ids.kind, index});
}

}  // namespace

AssetMenu MakeAssetMenu(CFileManagerDlg& pane, const std::vector<AssetItemData>& selection) {
  return selection.empty() ? AssetMenu() : AssetMenuBuilder(pane).Build(selection);
}

// If the take can't be made current, the video objects are left as they are.
void PlayTakeInScene(DataKind kind, int take) {
  if (SetCurrentTake(kind, take)) ShowRenderObjectType(RenderType::kVideo, true);
}

// The path is only put into the dialog; title and comments are all that is written back, and both
// are passed on even if just one was changed. Cancel leaves the item untouched.
void EditItemProperties(QWidget* parent, DataItem item) {
  CFilePropDlg dialog;
  const ItemTexts texts = GetItemTexts(item);
  dialog.file = texts.path;
  dialog.title = texts.title;
  dialog.comments = texts.comments;
  if (dialog.DoModal(parent)) RetitleItem(item, dialog.title, dialog.comments);
}
