/*
 * Moves the settings of the "Display" page between memory and the project file. The same Serialize
 * functions load and store, handing their fields to StoredSettings one after the other, so the
 * order of these calls is the file format. A field can't be moved, inserted or dropped without
 * making existing files unreadable.
 */
#include "workstation/view3d/display_block.h"

#include "workstation/base/mocap_archive.h"
#include "workstation/base/settings_block.h"

namespace {

// An empty text is stored as a blank.
void SerializeText(StoredSettings& fields, std::string& text) {
  std::string stored = text.empty() ? " " : text;
  fields(stored);
  // A text of one blank therefore comes back empty.
  text = stored == " " ? "" : stored;
}

}  // namespace

void DisplayBlock::Serialize(CMoCapArchive& archive) {
  constexpr int kFirstVersionWithLogo = 7;
  // The least that a record takes: its version, six colours and five masks are 12 numbers, and the
  // name has at least one byte, which makes 49.
  constexpr size_t kLeastSkeletonBytes = 12 * sizeof(int32_t) + 1;
  StoredSettings fields(archive, false);
  fields(levels.key, levels.head, levels.ambient, light_direction);
  fields(flags.view_name, flags.information, flags.calibration_information, residual,
         flags.tracked_frames, flags.rigid_body_error, flags.marker_offset, flags.tracking_fps,
         flags.skeletons, flags.other_objects);
  fields(background.colour, background.gradient, background.image);
  SerializeText(fields, background.image_path);
  fields(background.image_mode);
  if (archive.IsStoring() || archive.version >= kFirstVersionWithLogo) {
    // When an older file is loaded, the logo keeps the values that the block had before.
    fields(logo.shown, logo.first, logo.second);
  }
  fields(floor.shown, floor.grid_colour, floor.tiles_colour, floor.masks.grid, floor.masks.tiles,
         floor.masks.image, floor.image.mode, floor.image.tiles_across, floor.image.tiles_down);
  SerializeText(fields, floor.image.path);
  fields(markers.shown, markers.colour);
  fields(rays.shown, rays.selected_colour, rays.untracked_colour, rays.selected, rays.untracked);
  fields(frustums_shown, capture_volume.shown, capture_volume.masks, capture_volume.colours);

  // Gives the present count when storing and takes the file's when loading, so the loop below
  // suits both.
  skeletons.resize(fields.Count(skeletons.size(), kLeastSkeletonBytes));
  for (Skeleton& skeleton : skeletons) {
    int record_version = 1;
    fields(record_version);
    SerializeText(fields, skeleton.name);
    fields(skeleton.colours, skeleton.masks);
  }
}

void DisplayAdditions::Serialize(StoredSettings& fields) {
  // Two masks and at least one byte of name, 9 bytes.
  constexpr size_t kLeastModelBytes = 2 * sizeof(int32_t) + 1;
  fields(time_code, marker_labels, background_shown);
  models.resize(fields.Count(models.size(), kLeastModelBytes));
  for (Model& model : models) {
    SerializeText(fields, model.name);
    fields(model.shown, model.label);
  }
  // Older files don't tell it.
  if (fields.Count(models.size(), sizeof(int32_t)) == models.size()) {
    // Stored as a list behind all records, so the records keep their layout. Where the count
    // doesn't match, models keep the value they had, which is 1 for those that the resize has
    // added.
    for (Model& model : models) fields(model.tracked);
  }
}
