/*
 * Connects the "Display" page with the 3D scene and the project file. The live values are in the
 * scene's objects and a few globals: Collect and CollectAdditions read them into blocks, Apply and
 * ApplyAdditions write them back, and storing, loading and resetting are made of these. The tree
 * only mirrors the scene and is rebuilt after a load or reset. Its lines call ToggleItem and
 * ChooseColour within RunEdit, which compares the stored form before and after and so notices a
 * change.
 */
#include "workstation/view3d/display_page.h"

#include <QSpinBox>
#include <algorithm>
#include <filesystem>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/settings_block.h"
#include "workstation/document/items/model_commands.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/stored_files.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/solvers/tracking_settings.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/main_window.h"
#include "workstation/ui/prompt.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/markers.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/stage/background.h"
#include "workstation/view3d/stage/capture_volume.h"
#include "workstation/view3d/stage/logo.h"
#include "workstation/view3d/stage/rays.h"

namespace {

constexpr char kInformationItem[] = "Information";
constexpr char kTrackingRateItem[] = "Tracking FPS";
constexpr char kResidualItem[] = "Residual";
constexpr char kTimeCodeItem[] = "Time Code";

// The place in this list is the number of the type's group in the tree.
constexpr RenderType kListedTypes[] = {
    RenderType::kBackground, RenderType::kLogo, RenderType::kFloor,        RenderType::kMarkers,
    RenderType::kFrustums,   RenderType::kRays, RenderType::kCaptureVolume};
constexpr int kListedTypeCount = std::size(kListedTypes);

// The tree's groups are the listed types, then the skeletons. It holds no object itself, because
// those end with the document.
constexpr int kInformationGroup = -1;
// With seven listed types, group 7 is the first skeleton and group 9 the third. The numbers of
// skeletons hold only as long as none is added or removed, so the object is looked up anew for
// each use.
int GetGroupCount() { return kListedTypeCount + GetSkeletonRenderObjectCount(); }
// Null for the information group and also for an object that doesn't exist at present, so callers
// have to check.
CRenderObject* ObjectOfGroup(int group) {
  if (group == kInformationGroup) return nullptr;
  return group < kListedTypeCount ? GetRenderObject(kListedTypes[group])
                                  : GetSkeletonRenderObject(group - kListedTypeCount);
}

// Lines are told apart by their text, which is why the tree is built from the same constants. A
// text that isn't among them changes nothing.
void SetInformationItem(std::string_view item, bool on) {
  DisplayFlags& flags = SceneDisplay;
  if (item == kInformationItem) {
    // One line of the tree stands for three flags, which are stored separately.
    flags.view_name = flags.information = flags.calibration_information = on;
  } else if (item == kTrackingRateItem) {
    flags.tracking_fps = on;
    // Showing the rates isn't enough: both counters have to run as well.
    ReconstructionRateCounting = on;
    TrackingRateCounting = on;
  } else if (item == kResidualItem) {
    ResidualOption = on;
  } else if (item == kTimeCodeItem) {
    flags.time_code = on;
    // The document has to follow the flag. Setting the flag alone would leave the two at odds, so
    // ApplyAdditions comes through here too.
    DocSetTimecodeTracking(on);
  }
}

Binding<int> LightLevel(int SceneLights::Levels::*which) {
  return {[which] { return GetSceneLights().GetLevels().*which; },
          [which](int percent) {
            // The levels can only be set together, so the other two are read first and handed back
            // unchanged.
            SceneLights::Levels levels = GetSceneLights().GetLevels();
            levels.*which = percent;
            GetSceneLights().SetLightLevels(levels);
          }};
}

// Also in the main window while a wizard is open.
void ShowEverywhere(RenderType type, bool shown, int window = kAllWindows) {
  ForEveryPane([=] { ShowRenderObjectType(type, shown, window); });
}

// Background, logo, rays, frustums and capture volume.
void CollectStage(DisplayBlock& block) {
  // An object that doesn't exist leaves its part of the block as the caller filled it. The same
  // holds for the other parts here.
  if (const auto* background = GetRenderObject<CROBackGround>()) {
    // The whole struct is replaced, so the colour is passed through from the block. Collect has to
    // set it before it calls this.
    block.background = {block.background.colour, background->gradient_mask, background->image_mask,
                        background->GetImagePath(), background->GetImageMode()};
  }
  if (const auto* logo = GetRenderObject<CROLogo>()) {
    block.logo = {IsRenderObjectInWindow(0, logo), logo->family_mask, logo->program_mask};
  }
  if (const auto* rays = GetRenderObject<CRORays>()) {
    block.rays = {IsRenderObjectInWindow(0, rays), rays->GetItemColour(CRORays::kSelectedItem),
                  rays->GetItemColour(CRORays::kUntrackedItem),
                  static_cast<WindowMask>(SelectedRaysMask.load()), UntrackedRaysMask};
  }
  if (const CRenderObject* frustums = GetRenderObject(RenderType::kFrustums)) {
    block.frustums_shown = IsRenderObjectInWindow(0, frustums);
  }
  if (const auto* volume = GetRenderObject<CROCaptureVolume>()) {
    block.capture_volume.shown = IsRenderObjectInWindow(0, volume);
    // Items, masks and the arrays of the block share one order; a change to one needs the same
    // change to the others.
    for (size_t i = 0; i < CROCaptureVolume::kItems.size(); ++i) {
      block.capture_volume.masks[i] = *CROCaptureVolume::GetMasks()[i];
      block.capture_volume.colours[i] = volume->GetItemColour(CROCaptureVolume::kItems[i]);
    }
  }
}

// The counterpart of CollectStage. Each "shown" was read from the upper left window alone and is
// now applied to all of them.
void ApplyStage(const DisplayBlock& block) {
  if (auto* background = GetRenderObject<CROBackGround>()) {
    const DisplayBlock::Background& stored = block.background;
    background->SetGradientColour(stored.colour);
    background->gradient_mask = stored.gradient;
    background->image_mask = stored.image;
    // One that isn't there now stays with the project.
    if (stored.image == 0 || stored.image_path.empty() ||
        !background->LoadImage(stored.image_path, stored.image_mode)) {
      // Also the way for an image that no window shows: it isn't loaded, only its path and mode
      // are handed over.
      background->NoteImage(stored.image_path, stored.image_mode);
    }
  }
  if (auto* logo = GetRenderObject<CROLogo>()) {
    ShowEverywhere(RenderType::kLogo, block.logo.shown != 0);
    logo->family_mask = block.logo.first;
    logo->program_mask = block.logo.second;
  }
  if (auto* rays = GetRenderObject<CRORays>()) {
    ShowEverywhere(RenderType::kRays, block.rays.shown != 0);
    rays->SetItemColour(CRORays::kSelectedItem, block.rays.selected_colour);
    rays->SetItemColour(CRORays::kUntrackedItem, block.rays.untracked_colour);
    SelectedRaysMask = block.rays.selected;
    UntrackedRaysMask = block.rays.untracked;
  }
  ShowEverywhere(RenderType::kFrustums, block.frustums_shown != 0);
  if (auto* volume = GetRenderObject<CROCaptureVolume>()) {
    ShowEverywhere(RenderType::kCaptureVolume, block.capture_volume.shown != 0);
    for (size_t i = 0; i < CROCaptureVolume::kItems.size(); ++i) {
      *CROCaptureVolume::GetMasks()[i] = block.capture_volume.masks[i];
      volume->SetItemColour(CROCaptureVolume::kItems[i], block.capture_volume.colours[i]);
    }
  }
}

// Finds the models for records in the order in which these were stored, so that several models of
// one name each get their own.
class ModelsOfRecords {
 public:
  // Null when there is none.
  CROSkeleton* Next(const std::string& name) {
    const auto found = std::ranges::find_if(objects_, [&name](const CROSkeleton* object) {
      return object->GetModel()->GetName() == name;
    });
    if (found == objects_.end()) return nullptr;
    CROSkeleton* const object = *found;
    // Taken out, so that the next record of this name finds the next model. With two models "A",
    // the first two records "A" get one each and a third gets null.
    objects_.erase(found);
    return object;
  }

 private:
  // Listed once, when the search begins. The pointers aren't owned, so this is for use within one
  // function and not for keeping.
  std::vector<CROSkeleton*> objects_ = GetModelObjects();
};

// Unlike the other objects, which store only the upper left window, a model stores each window by
// itself. ApplyAdditions takes the mask apart again.
WindowMask WindowsThatShow(const CRenderObject& object) {
  WindowMask mask = 0;
  for (int window = 0; window < kSceneWindowCount; ++window) {
    mask = WithWindow(mask, window, IsRenderObjectInWindow(window, &object));
  }
  return mask;
}

DisplayAdditions CollectAdditions() {
  // What isn't filled in below, because its object doesn't exist, keeps the value of a reset.
  DisplayAdditions additions{.time_code = SceneDisplay.time_code};
  if (const auto* markers = GetRenderObject<CRO3DMarkers>()) {
    additions.marker_labels = markers->AreLabelsShown();
  }
  if (const CRenderObject* background = GetRenderObject(RenderType::kBackground)) {
    additions.background_shown = IsRenderObjectInWindow(0, background);
  }
  for (const CROSkeleton* const object : GetModelObjects()) {
    const CSkeleton2& model = *object->GetModel();
    // In the order of the record's fields: name, shown, label, tracked.
    additions.models.push_back(
        {model.GetName(), WindowsThatShow(*object), object->masks.label, model.IsEnabled()});
  }
  return additions;
}

void ApplyAdditions(const DisplayAdditions& additions) {
  SetInformationItem(kTimeCodeItem, additions.time_code != 0);
  if (auto* markers = GetRenderObject<CRO3DMarkers>()) {
    markers->ShowLabels(additions.marker_labels != 0);
  }
  ShowEverywhere(RenderType::kBackground, additions.background_shown != 0);
  ModelsOfRecords models;
  for (const DisplayAdditions::Model& record : additions.models) {
    CROSkeleton* const object = models.Next(record.name);
    // The model of this record is gone or renamed. The other records still find theirs, because
    // the search goes by name and not by place.
    if (object == nullptr) continue;
    object->masks.label = record.label;
    const bool tracked = record.tracked != 0;
    // Only on a difference, so that a load which changes nothing here gives the model no command.
    if (tracked != object->GetModel()->IsEnabled()) SetModelTracked(*object->GetModel(), tracked);
    for (int window = 0; window < kSceneWindowCount; ++window) {
      const bool shown = HasWindow(record.shown, window);
      ForEveryPane([=] { ShowSkeletonRenderObject(object, shown, window); });
    }
  }
}

// In the order of a skeleton's record.
constexpr const char* kSkeletonColours[] = {CROSkeleton::kBonesItem,   CROSkeleton::kOriginItem,
                                            CROSkeleton::kMarkersItem, CROSkeleton::kMeshItem,
                                            CROSkeleton::kLinesItem,   CROSkeleton::kLabelItem};
// Not parallel to the colours above: the origin has a colour but no mask in the record, so place 1
// is the origin there and the markers here. The label's mask is missing because it is stored with
// the additions.
constexpr WindowMask CROSkeleton::Masks::*kSkeletonMasks[] = {
    &CROSkeleton::Masks::bones, &CROSkeleton::Masks::markers, &CROSkeleton::Masks::mesh,
    &CROSkeleton::Masks::lines, &CROSkeleton::Masks::shadow};

// Records follow the order of GetModelObjects. ModelsOfRecords goes through the same order when
// loading, which is what keeps models of one name apart.
std::vector<DisplayBlock::Skeleton> CollectSkeletons() {
  std::vector<DisplayBlock::Skeleton> records;
  for (const CROSkeleton* const object : GetModelObjects()) {
    DisplayBlock::Skeleton& record = records.emplace_back();
    record.name = object->GetModel()->GetName();
    for (size_t i = 0; i < record.colours.size(); ++i) {
      record.colours[i] = object->GetItemColour(kSkeletonColours[i]);
    }
    for (size_t i = 0; i < record.masks.size(); ++i) {
      record.masks[i] = object->masks.*kSkeletonMasks[i];
    }
  }
  return records;
}

// With no records, as at a reset, the skeletons keep their colours and masks.
void ApplySkeletons(const std::vector<DisplayBlock::Skeleton>& records) {
  ModelsOfRecords models;
  for (const DisplayBlock::Skeleton& record : records) {
    CROSkeleton* const object = models.Next(record.name);
    if (object == nullptr) continue;
    for (size_t i = 0; i < record.colours.size(); ++i) {
      object->SetItemColour(kSkeletonColours[i], record.colours[i]);
    }
    for (size_t i = 0; i < record.masks.size(); ++i) {
      object->masks.*kSkeletonMasks[i] = record.masks[i];
    }
  }
}

}  // namespace

void CROParamPageDlg::Build(FormRows& rows) {
  // Another choice changes nothing in the scene. The tree is rebuilt because its checks are those
  // of the chosen window.
  rows.Choice(kWindowChoice, {},
              {"All Windows", "Upper Left Window", "Upper Right Window", "Lower Left Window",
               "Lower Right Window"},
              &window_choice_, [this] { RebuildTree(false); });

  rows.Heading("Lights");
  const auto add_light = [&rows](int id, const char* label, int SceneLights::Levels::*which) {
    rows.Number(id, label, {0, 200, "%"}, LightLevel(which))
        ->setToolTip("Controls light in the 3D view");
  };
  add_light(kTopLight, "Top Light", &SceneLights::Levels::key);
  add_light(kViewLight, "View Light", &SceneLights::Levels::head);
  add_light(kAmbientLight, "Ambient Light", &SceneLights::Levels::ambient);
  QStringList directions = {"Downward"};
  // "Downward" is direction 0 and the others follow from 1, so that the place in the list is the
  // light's direction itself.
  for (int i = 1; i < SceneLights::kDirectionCount; ++i) {
    directions << QString("Directional %1").arg(i);
  }
  rows.Choice(kDirectionChoice, "Direction", directions,
              {[] { return GetSceneLights().GetLightDirection(); },
               [](int direction) { GetSceneLights().SetLightDirection(direction); }});

  DisplayTree* const tree = rows.Add(kTree, {}, new DisplayTree, true);
  tree->setToolTip("Show/Hide objects in the 3D view");
  tree->setAccessibleName(tree->toolTip());
  tree->on_checked = [this](const Line& line, bool checked) {
    // Goes through RunEdit, as do the two handlers below, so that the project counts as modified
    // if its stored form changes.
    RunEdit([&] { ToggleItem(line, checked); });
  };
  tree->on_swatch_clicked = [this](const Line& line) { RunEdit([&] { ChooseColour(line); }); };
  tree->on_text_clicked = [this](const Line& line) {
    RunEdit([&] {
      // Lines of the information group have no object and thus no properties to open.
      if (auto* object = ObjectOfGroup(line.group)) object->OpenProperties(line.text, GetWindow());
    });
  };
}

void CROParamPageDlg::OnInitDialog() {
  RebuildTree(false);
  // The objects and the swatches learn the present colour once at the start; later they hear of it
  // only when it changes.
  NotifyBackgroundColour(PackColour(GetBackgroundColour()));
}

// Brings the page in line with the scene. With `reset`, the scene gets its defaults first, and the
// page then shows those.
void CROParamPageDlg::RebuildTree(bool reset) {
  if (reset) {
    // A block made without values holds the defaults. The additions have to follow it, because
    // Apply replaces all display flags, the time code's among them, without telling the document;
    // ApplyAdditions does tell it.
    Apply({});
    ApplyAdditions({});
    window_choice_ = 0;
  }
  auto* const tree = Item<DisplayTree>(kTree);
  // The page may have no tree yet. A reset has reached the scene by then, and only the display is
  // left out.
  if (tree == nullptr) return;
  Load();
  tree->Rebuild([&] {
    tree->AddGroup(kInformationGroup,
                   {kInformationItem,
                    {{kTrackingRateItem, SceneDisplay.tracking_fps != 0},
                     {kResidualItem, ResidualOption != 0},
                     {kTimeCodeItem, SceneDisplay.time_code != 0}}},
                   SceneDisplay.information != 0);
    const int window = GetWindowIndex();
    for (int group = 0; group < GetGroupCount(); ++group) {
      if (const CRenderObject* object = ObjectOfGroup(group)) {
        // An object that doesn't exist gets no group, but the others keep their numbers, so
        // ObjectOfGroup still finds the right one for a clicked line.
        tree->AddGroup(group, object->AddTreeItems(window), IsRenderObjectInWindow(window, object));
      }
    }
  });
  PaintSwatches();
}

// Tells whatever may have to stand out against the background. The selectors aren't in the tree,
// and each window of each pane has its own, so they are reached separately.
void CROParamPageDlg::NotifyBackgroundColour(gfx::PackedColour colour) {
  for (int group = 0; group < GetGroupCount(); ++group) {
    if (CRenderObject* object = ObjectOfGroup(group)) object->OnBackgroundColour(colour);
  }
  ForEveryPane([colour] {
    for (int window = 0; window < kSceneWindowCount; ++window) {
      CRenderObject* const selector = GetRenderObject(RenderType::kSelector, false, window);
      if (selector != nullptr) selector->OnBackgroundColour(colour);
    }
  });
  PaintSwatches();
}

void CROParamPageDlg::ToggleItem(const Line& line, bool checked) {
  // These lines belong to no object and apply to all windows, whatever the choice above the tree.
  if (line.group == kInformationGroup) return SetInformationItem(line.text, checked);
  CRenderObject* const object = ObjectOfGroup(line.group);
  if (object == nullptr) return;
  const int window = GetWindowIndex();
  if (line.is_root && object->GetType() == RenderType::kSkeleton) {
    // Shown by object, because ShowEverywhere goes by type and couldn't tell one skeleton from
    // another.
    ForEveryPane([=] { ShowSkeletonRenderObject(object, checked, window); });
  } else {
    // The root line shows or hides the whole object. The object hears of the check in either case,
    // since the root may also be an item of its own.
    if (line.is_root) ShowEverywhere(object->GetType(), checked, window);
    object->SetItemChecked(window, line.text, checked);
    // One line may have changed another, or has asked for a file in vain.
    Item<DisplayTree>(kTree)->ShowChecks(line.group, object->AddTreeItems(window));
  }
  // Last, when the scene already has the new state, and only for switching on.
  if (checked) object->OpenProperties(line.text, GetWindow());
}

void CROParamPageDlg::ChooseColour(const Line& line) {
  CRenderObject* const object = ObjectOfGroup(line.group);
  // Lines whose colour isn't the object's own are ignored, so no dialog opens for them.
  if (object == nullptr || !object->OwnsItem(line.text)) return;
  const QColor before = UnpackColour(object->GetItemColour(line.text));
  object->SetItemColour(line.text, PackColour(CChooseColorDlg::Choose(GetWindow(), before)));
  // Other objects may depend on the background's colour, so they are told. Any other colour
  // concerns its own object alone.
  if (object->GetType() == RenderType::kBackground) {
    NotifyBackgroundColour(PackColour(GetBackgroundColour()));
  }
  PaintSwatches();
}

void CROParamPageDlg::PaintSwatches() {
  auto* const tree = Item<DisplayTree>(kTree);
  if (tree == nullptr) return;
  tree->PaintSwatches([](const Line& line) {
    const CRenderObject* const object = ObjectOfGroup(line.group);
    // Lines without an object, such as those of the information group, give white.
    return object != nullptr ? UnpackColour(object->GetItemColour(line.text)) : QColor(Qt::white);
  });
}

void CROParamPageDlg::SerializePage(CMoCapArchive& archive) {
  DisplayBlock block;
  // Loading starts from the present state as well, so that what the file doesn't tell, such as the
  // logo before version 7, stays as it is. While a wizard is open, the values are still those of
  // the main pane.
  ForMainPane([&] { block = Collect(); });
  // A damaged file throws here, before anything has been applied, so the scene keeps its state.
  block.Serialize(archive);
  if (archive.IsStoring()) return;
  const std::string folder = std::filesystem::path(archive.GetFilePath()).parent_path();
  for (std::string* const image : {&block.background.image_path, &block.floor.image.path}) {
    // The path was stored on whatever computer saved the project, so the file is looked for with
    // the help of the project's folder. If that fails, the stored path stays and isn't lost at the
    // next save.
    if (!image->empty()) *image = FindStoredFile(*image, folder).value_or(*image);
  }
  Apply(block);
  // Without a reset, which would overwrite what has just been loaded.
  RebuildTree(false);
}

void CROParamPageDlg::SerializeAdditions(StoredSettings& fields) {
  DisplayAdditions additions;
  ForMainPane([&] { additions = CollectAdditions(); });
  additions.Serialize(fields);
  if (fields.archive.IsStoring()) return;
  // Models are matched by name, so they have to exist in the scene by now.
  ApplyAdditions(additions);
  RebuildTree(false);
}

DisplayBlock CROParamPageDlg::Collect() const {
  // Begins with the block applied last. If the floor doesn't exist now, for example, its loaded
  // settings are stored again instead of defaults.
  DisplayBlock block = kept_;
  block.levels = GetSceneLights().GetLevels();
  block.light_direction = GetSceneLights().GetLightDirection();
  block.flags = SceneDisplay;
  block.residual = ResidualOption;
  // Has to precede CollectStage, which copies this colour when it fills in the background.
  block.background.colour = PackColour(GetBackgroundColour());
  CollectStage(block);
  block.skeletons = CollectSkeletons();
  if (const auto* floor = GetRenderObject<CROFloor>()) {
    block.floor = {IsRenderObjectInWindow(0, floor), floor->GetItemColour(CROFloor::kGridItem),
                   floor->GetItemColour(CROFloor::kTilesItem), floor->masks, floor->GetImage()};
  }
  if (const auto* markers = GetRenderObject<CRO3DMarkers>()) {
    block.markers = {IsRenderObjectInWindow(0, markers),
                     markers->GetItemColour(markers->GetName())};
  }
  return block;
}

void CROParamPageDlg::Apply(const DisplayBlock& block) {
  // Kept whole, also for objects that don't exist now, so that Collect can fall back on it.
  kept_ = block;
  GetSceneLights().SetLightLevels(block.levels);
  GetSceneLights().SetLightDirection(block.light_direction);
  SceneDisplay = block.flags;
  ResidualOption = block.residual;
  if (block.flags.tracking_fps != 0) {  // or the rates that are shown would stand still
    ReconstructionRateCounting = 1;
    TrackingRateCounting = 1;
  }
  // The scene has to have the colour before the objects are told of it, since the swatches are
  // repainted on that occasion.
  SetBackgroundColour(UnpackColour(block.background.colour));
  NotifyBackgroundColour(block.background.colour);
  ApplyStage(block);
  ApplySkeletons(block.skeletons);
  if (auto* markers = GetRenderObject<CRO3DMarkers>()) {
    ShowEverywhere(RenderType::kMarkers, block.markers.shown != 0);
    markers->SetItemColour(markers->GetName(), block.markers.colour);
  }
  if (auto* floor = GetRenderObject<CROFloor>()) {
    ShowEverywhere(RenderType::kFloor, block.floor.shown != 0);
    floor->SetItemColour(CROFloor::kGridItem, block.floor.grid_colour);
    floor->SetItemColour(CROFloor::kTilesItem, block.floor.tiles_colour);
    // Set before the image, because the condition below asks these masks whether any window shows
    // it.
    floor->masks = block.floor.masks;
    if (floor->masks.image == 0 || block.floor.image.path.empty() ||
        !floor->LoadImage(block.floor.image)) {
      // As with the background, an image that isn't shown or can't be loaded is only noted.
      floor->NoteImage(block.floor.image);
    }
  }
}
