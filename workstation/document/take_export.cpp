#include "workstation/document/take_export.h"

#include <algorithm>
#include <filesystem>

#include "workstation/base/hundredths.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/fbx/fbx_writer.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/project_file.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

DataKind ExportFormatOf(DataKind kind) { return IsFbx(kind) ? DataKind::kFbx : kind; }

std::string WithExportExtension(const std::string& path, DataKind kind) {
  const std::string_view extension = DataFileExtension(ExportFormatOf(kind));
  return path.ends_with(extension) ? path : path + std::string(extension);
}

// The take whose frames go into the file; below 0 for none and for all.
int FindExportedTake(int take, const ExportOptions& options) {
  if (!IsFbx(options.type)) return take;
  return options.export_tracks ? options.fbx_take : -1;
}

void SetExportRange(CMoCapArchive& archive, const ExportOptions& options, const TakeExtent& take) {
  const int first = options.first_frame;
  const int end = std::min(options.last_frame, take.frame_count);
  if (end <= first) throw ArchiveDataError("The take can't be exported: there are no frames.");
  if (options.type != DataKind::kC3d) {
    archive.export_first_frame = first;
    archive.export_end_frame = end;
    return;
  }
  archive.export_ignores_marks = true;  // They have had their say in the proposal.
  if (first == 0 && end == take.frame_count) return;
  archive.export_first_frame = FramesToHundredths(first, take.frame_rate);
  archive.export_end_frame =
      std::max(FramesToHundredths(end, take.frame_rate), archive.export_first_frame + 1);
}

void SetExportOptions(CMoCapArchive& archive, const ExportOptions& options) {
  archive.export_frame_rate = options.frames_per_second;
  archive.export_scale = static_cast<float>(options.scale_percent) / 100;
  archive.export_unlabeled_tracks = options.export_unlabeled_tracks;
  archive.export_in_model_frame = options.no_head_movement;
  archive.bvh_skeleton = options.bvh_skeleton;
  archive.bvh_single_joint_torso = options.single_joint_torso;
  archive.bvh_hands_downward = options.hands_downward;
  archive.bvh_arms_downward = options.arms_downward;
  archive.bvh_toes = options.toes;
  archive.fbx_export_skeletons = options.export_skeleton;
  archive.fbx_skeleton = options.fbx_skeleton;
  archive.fbx_export_tracks = options.export_tracks;
  archive.fbx_take = options.fbx_take;
  archive.fbx_marker_curves = options.include_marker_nulls;
  archive.fbx_skeleton_nulls = options.include_skeleton_nulls;
  archive.fbx_ankle_marker_on_foot = options.ankle_marker_on_foot;
}

void WriteExportFile(int take, const ExportOptions& options, const std::string& path,
                     const ExportProgress& progress) {
  CMoCapDoc& document = *GetDocument();
  SafeFile file(path);  // first, so that a wrong folder changes nothing
  CMoCapArchive archive(file);
  SetExportOptions(archive, options);
  archive.export_progress = progress;
  archive.take_index = FindExportedTake(take, options);
  if (!IsFbx(options.type) || options.export_tracks) {
    DocSet2DDataActive(false);
    DocSet3DDataActive(true);
  }
  if (archive.take_index >= 0) {
    C3DTrackStreamArray& takes = *document.Get3DTakes();
    if (!takes.SelectWholeTake(archive.take_index)) return;  // and the user knows
    archive.take_first_track = takes.GetTakeFirstTrack(-1);
    archive.take_track_count = takes.GetTakeTrackCount(-1);
    SetExportRange(archive, options, GetTakeExtent(archive.take_index));
  }
  document.Serialize(archive);
  file.Commit();
}

// Has the items from the first up to the end written, each into its file. What is wrong with single
// ones is told in one message, so that a long export doesn't wait for anybody.
void ExportEach(DataKind kind, int first, int end, const std::string& first_path,
                const ExportWatcher& watcher,
                const std::function<void(int, const std::string&, const ExportProgress&)>& write) {
  const std::string folder = std::filesystem::absolute(first_path).parent_path();
  std::string faults;
  for (int index = first; index < end; ++index) {
    const std::string path = index == first ? WithExportExtension(first_path, kind)
                                            : ProposeExportPath(kind, index, folder);
    try {
      write(index, path, [&](double share) {
        if (watcher && !watcher(path, index - first + 1, end - first, share)) throw ExportStopped();
      });
    } catch (const ExportStopped&) {
      break;
    } catch (const ArchiveDataError& error) {
      if (!faults.empty()) faults += "\n";
      if (end - first > 1) faults += std::filesystem::path(path).filename().string() + ": ";
      faults += error.what();
    }
  }
  if (!faults.empty()) GetHost().ShowMessage(faults);
}

}  // namespace

TakeExtent GetTakeExtent(int take_3d) {
  const C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr || takes->GetTakeFrameRate(take_3d) < 1) return {};
  const int rate = takes->GetTakeFrameRate(take_3d);
  const int count = takes->GetTakeFrameCount(take_3d);
  TakeExtent extent{rate, count, 0, count};
  if (int start = 0, end = 0; takes->GetTakeRange(take_3d, start, end)) {
    // A mark at the take's end stays there, whichever way it was rounded.
    if (end < FramesToHundredths(count, rate)) extent.end_frame = HundredthsToFrames(end, rate);
    extent.first_frame = std::min(HundredthsToFrames(start, rate), extent.end_frame);
  }
  return extent;
}

int ProposeExportRate(DataKind kind, const TakeExtent& take) {
  return IsFbx(kind) ? kFbxFrameRate : take.frame_rate;
}

ExportOptions ProposeTakeExport(DataKind kind, int take) {
  const int first = std::max(take, 0);
  const TakeExtent extent = GetTakeExtent(first);
  const auto models = DocHoldSkeletons();
  const auto body = std::ranges::find_if(
      models, [](const auto& model) { return model->IsEnabled() && !model->IsFaceTemplate(); });
  return {.type = kind,
          .take = first,
          .frames_per_second = ProposeExportRate(kind, extent),
          .first_frame = extent.first_frame,
          .last_frame = extent.end_frame,
          .fixed_frame_range = take < 0 && DocGet3DTakeCount(true) > 1,
          .bvh_skeleton = body != models.end() ? static_cast<int>(body - models.begin()) : 0,
          .fbx_take = first};
}

ExportOptions ProposeSkeletonExport(int skeleton) {
  return {.type = DataKind::kSkeletonFbx,
          .fbx_skeleton = skeleton,
          .export_tracks = false,
          .include_marker_nulls = false,
          .include_skeleton_nulls = false};
}

std::string ProposeExportPath(DataKind kind, int index, const std::string& folder) {
  index = std::max(index, 0);
  auto [path, title] =
      kind == DataKind::kSkeletonFbx
          ? std::pair(DocGetSkeletonFilePath(index), DocGetSkeletonTitle(index))
      : kind == DataKind::kSceneVideo
          ? std::pair(DocGetGrayscaleTakeFilePath(index), DocGetGrayscaleTakeTitle(index))
          : std::pair(DocGet3DTakeFilePath(index), DocGet3DTakeTitle(index));
  if (path.empty()) path = title.empty() ? "untitled" : FileNameFromTitle(title);
  const std::filesystem::path own = TakeFilePath(path);
  return MakeUniqueFileName(folder.empty() ? own.parent_path().string() : folder, own.filename(),
                            ExportFormatOf(kind));
}

bool ExportDrops3DTake(int take, const ExportOptions& options) {
  if (IsFbx(options.type) && !options.export_tracks) return false;
  const int exported = options.fixed_frame_range ? -1 : FindExportedTake(take, options);
  return exported < 0 ? DocGet3DTakeCount(true) > 1 : exported != DocGet3DCurrentTakeIndex();
}

void Export3DTakes(int take, const ExportOptions& options, const std::string& path,
                   const ExportWatcher& watcher) {
  const auto write = [&](int index, const std::string& file, const ExportProgress& progress) {
    if (options.type == DataKind::kTrc) return GetHost().ShowMessage("Temporarily Disabled");
    ExportOptions own = options;
    if (options.fixed_frame_range) {
      const TakeExtent extent = GetTakeExtent(index);
      own.first_frame = extent.first_frame;
      own.last_frame = extent.end_frame;
      own.fbx_take = index;
    }
    WriteExportFile(index, own, file, progress);
  };
  ExportEach(options.type, std::max(take, 0), take < 0 ? DocGet3DTakeCount(true) : take + 1, path,
             watcher, write);
}

void ExportModels(const ExportOptions& options, const std::string& path,
                  const ExportWatcher& watcher) {
  Export3DTakes(0, options, path, watcher);
}

void ExportGrayscaleTakes(int take, const std::string& path, const ExportWatcher& watcher) {
  const auto write = [](int index, const std::string& file, const ExportProgress& progress) {
    CGrayscaleStreamManager& takes = *CurrentDocument().GetGrayscaleTakes();
    // Of a file that can't be read the user is told there.
    if (!takes.LoadTake(index) && !DocGetGrayscaleTakeFilePath(index).empty()) return;
    const AviResult result = takes.ExportTakeAvi(index, file, progress);
    if (result == AviResult::kBadArgument) {
      throw ArchiveDataError("\"" + DocGetGrayscaleTakeTitle(index) +
                             "\" has no images to export.");
    }
    if (result != AviResult::kOk) throw ExportStopped();
  };
  ExportEach(DataKind::kSceneVideo, std::max(take, 0),
             take < 0 ? DocGetGrayscaleTakeCount() : take + 1, path, watcher, write);
}
