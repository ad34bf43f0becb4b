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
  AssetKind group, item;
  int open, save, save_as, save_all, close, close_all, close_selected, properties;
  struct {
    int set_current, expand_all, collapse_all, expand_selected, collapse_selected;
  } take = {};
  struct {
    Command wizard;
    int create, track, visible, track_and_visible, rename_markers, reset_position;
  } model = {};
};

// clang-format off
constexpr ItemCommandIds kItemCommandIds[] = {
    {DataKind::k2DTake, AssetKind::k2DTakes, AssetKind::k2DTake,
     33035, 33034, 33070, 33036, 33032, 33037, 33228, 33068,
     {33031, 33076, 33078, 33229, 33230}},
    {DataKind::k3DTake, AssetKind::k3DTakes, AssetKind::k3DTake,
     33053, 33058, 33071, 33054, 33059, 33055, 33233, 33069,
     {33062, 33077, 33079, 33234, 33235}},
    {DataKind::kSkeleton, AssetKind::kSkeletons, AssetKind::kSkeleton,
     33038, 33041, 33072, 33039, 33042, 33040, 33240, 33074,
     {}, {Command::kSkeletonWizard, 33048, 33063, 33064, 33192, 33202, 33098}},
    {DataKind::kRigidBody, AssetKind::kRigidBodies, AssetKind::kRigidBody,
     33043, 33046, 33073, 33044, 33047, 33045, 33242, 33075,
     {}, {Command::kRigidBodyWizard, 33049, 33065, 33066, 33194, 33206, 33099}},
    {DataKind::kFaceTemplate, AssetKind::kFaceTemplates, AssetKind::kFaceTemplate,
     33107, 33110, 33111, 33108, 33113, 33109, 33244, 33118,
     {}, {Command::kFaceWizard, 33106, 33114, 33115, 33196, 33205, 33116}},
};
// clang-format on

// --- What takes more than one call ---

bool IsModelVisible(const CSkeleton2& model) {
  const CROSkeleton* const figure = FindModelObject(model);
  return figure != nullptr && IsRenderObjectInWindow(0, figure);
}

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

  AssetMenu Build(const std::vector<AssetItemData>& selection) {
    const AssetItemData first = selection.front();
    if (first.kind == AssetKind::kProject) AddProperties(33087, {DataKind::kProject});
    if (first.kind == AssetKind::kCameras) AddCameraGroup();
    for (const ItemCommandIds& ids : kItemCommandIds) {
      const bool is_take = IsTakeKind(ids.kind);
      if (first.kind == ids.group) {
        is_take ? AddTakeGroup(ids) : AddModelGroup(ids);
      } else if (first.kind == ids.item && selection.size() > 1) {
        AddSeveral(ids, selection);
      } else if (first.kind == ids.item) {
        is_take ? AddTake(ids, first.index) : AddModel(ids, first.index);
      }
    }
    return menu_.empty() ? MakeSceneMenu(*pane_, first) : std::move(menu_);
  }

 private:
  void Add(int id, const char* text, std::function<void()> run, bool enabled = true) {
    menu_.push_back({id, text, std::move(run), enabled});
  }
  void AddCheck(int id, const char* text, bool checked, std::function<void(bool)> set) {
    menu_.push_back({id, text, [=] { set(!checked); }, true, checked});
  }
  void AddSeparator() { menu_.emplace_back(); }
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
  DataCommands* const data = data_;
  const DataKind kind = ids.kind;
  const bool any = !ListDataItems(kind).empty();
  AddOpen(ids.open, kind);
  Add(
      ids.save_all, "&Save All", [=] { data->SaveAllData(kind); }, any);
  Add(
      ids.close_all, "&Close All", [=] { data->CloseAllData(kind); }, any);
}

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
    if (item.kind == ids.item) indexes.push_back(item.index);
  }
  Add(ids.close_selected, "&Close Selected",
      [data = data_, kind = ids.kind, indexes] { data->CloseSelectedData(kind, indexes); });
  if (!IsTakeKind(ids.kind)) return;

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
  ids.kind == DataKind::k2DTake ? AddTrajectorize(-1) : AddExports(-1);
  AddSeparator();
  AssetTree* const tree = &pane_->GetTree();
  const AssetItemData group{ids.group};
  Add(ids.take.expand_all, "&Expand All", [=] { tree->ExpandChildren(group, true); });
  Add(ids.take.collapse_all, "Coll&apse All", [=] { tree->ExpandChildren(group, false); });
}

void AssetMenuBuilder::AddTake(const ItemCommandIds& ids, int take) {
  const DataKind kind = ids.kind;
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
  static constexpr struct {
    DataKind format;
    int id, all_id;
    const char *text, *all_text;
  } kExports[] = {
      {DataKind::kBvh, 33060, 33056, "Export &BVH...", "Export &BVH All"},
      {DataKind::kC3d, 33061, 33057, "Export C3&D...", "Export C3&D All"},
      {DataKind::kFbx, 33168, 33169, "Export &FBX...", "Export &FBX All"},
  };
  const bool has_bodies = !std::ranges::all_of(DocHoldSkeletons(), &CSkeleton2::IsFaceTemplate);
  for (const auto& each : kExports) {
    Add(
        take < 0 ? each.all_id : each.id, take < 0 ? each.all_text : each.text,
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
  const std::shared_ptr<CSkeleton2> model = DocHoldSkeleton(index);
  if (model == nullptr) return;
  CMainFrame* const frame = frame_;
  const bool is_mesh = model->GetTypeCode() == SceneItemType::kSkinnedMesh;
  const auto track = [model](bool on) { SetModelTracked(*model, on); };
  const auto show = [model](bool on) { SetModelVisible(*model, on); };

  AddItemFileCommands(ids, index);
  if (!is_mesh) AddCheck(ids.model.track, "&Track", model->IsEnabled(), track);
  AddCheck(ids.model.visible, "&Visible", IsModelVisible(*model), show);
  if (!is_mesh) {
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
  if (!is_mesh && ids.kind == DataKind::kSkeleton) {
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

void PlayTakeInScene(DataKind kind, int take) {
  if (SetCurrentTake(kind, take)) ShowRenderObjectType(RenderType::kVideo, true);
}

void EditItemProperties(QWidget* parent, DataItem item) {
  CFilePropDlg dialog;
  const ItemTexts texts = GetItemTexts(item);
  dialog.file = texts.path;
  dialog.title = texts.title;
  dialog.comments = texts.comments;
  if (dialog.DoModal(parent)) RetitleItem(item, dialog.title, dialog.comments);
}
