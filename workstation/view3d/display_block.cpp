#include "workstation/view3d/display_block.h"

#include "workstation/base/mocap_archive.h"

namespace {

// Stores or loads fields in the order given: each number as 32 bits, an empty text as one space.
class DisplayFields {
 public:
  explicit DisplayFields(CArchive& archive) : archive_(archive) {}

  void operator()(auto&... fields) { (Exchange(fields), ...); }

 private:
  template <typename Number>
  void Exchange(Number& number) {
    if (archive_.IsStoring()) return archive_.Write<int32_t>(static_cast<int32_t>(number));
    number = static_cast<Number>(archive_.Read<int32_t>());
  }
  template <typename Number, size_t kCount>
  void Exchange(std::array<Number, kCount>& numbers) {
    for (Number& number : numbers) Exchange(number);
  }
  void Exchange(std::string& text) {
    if (archive_.IsStoring()) return archive_.WriteString(text.empty() ? " " : text);
    text = archive_.ReadString();
    if (text == " ") text.clear();
  }

  CArchive& archive_;
};

}  // namespace

void DisplayBlock::Serialize(CMoCapArchive& archive) {
  constexpr int kFirstVersionWithLogo = 7;
  constexpr size_t kLeastSkeletonBytes = 12 * sizeof(int32_t) + 1;
  DisplayFields fields(archive);
  fields(levels.key, levels.head, levels.ambient, light_direction);
  fields(flags.view_name, flags.information, flags.calibration_information, residual,
         flags.tracked_frames, flags.rigid_body_error, flags.marker_offset, flags.tracking_fps,
         flags.skeletons, flags.other_objects);
  fields(background.colour, background.gradient, background.image, background.image_path,
         background.image_mode);
  if (archive.IsStoring() || archive.version >= kFirstVersionWithLogo) {
    fields(logo.shown, logo.first, logo.second);
  }
  fields(floor.shown, floor.grid_colour, floor.tiles_colour, floor.masks.grid, floor.masks.tiles,
         floor.masks.image, floor.image.mode, floor.image.tiles_across, floor.image.tiles_down,
         floor.image.path);
  fields(markers.shown, markers.colour);
  fields(rays.shown, rays.selected_colour, rays.untracked_colour, rays.selected, rays.untracked);
  fields(frustums_shown, capture_volume.shown, capture_volume.masks, capture_volume.colours);

  if (archive.IsStoring()) {
    archive.WriteCount(skeletons.size());
  } else {
    skeletons.resize(archive.ReadCount(kLeastSkeletonBytes));
  }
  for (Skeleton& skeleton : skeletons) {
    int record_version = 1;
    fields(record_version, skeleton.name, skeleton.colours, skeleton.masks);
  }
}

void DisplayAdditions::Serialize(CArchive& block) {
  constexpr size_t kLeastModelBytes = 2 * sizeof(int32_t) + 1;
  DisplayFields fields{block};
  fields(time_code, marker_labels, background_shown);
  if (block.IsStoring()) {
    block.WriteCount(models.size());
  } else {
    models.resize(block.BytesLeft() > 0 ? block.ReadCount(kLeastModelBytes) : 0);
  }
  for (Model& model : models) fields(model.name, model.shown, model.label);
  if (block.IsStoring()) {
    block.WriteCount(models.size());
  } else if (block.BytesLeft() == 0 || block.ReadCount(sizeof(int32_t)) != models.size()) {
    return;  // from before this was kept
  }
  for (Model& model : models) fields(model.tracked);
}
