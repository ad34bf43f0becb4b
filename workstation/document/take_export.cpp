/*
 * Exports 3D takes, models and grayscale takes, one file per item. The Propose functions fill in
 * options and paths; the Export functions hand a callback to ExportEach, which runs it for one
 * index after another and reports at the end. For 3D takes and models the callback leads to
 * WriteExportFile, which selects the take, lets WriteExport choose the writer and commits the file
 * only when nothing was thrown. An ArchiveDataError ends one item and becomes part of the final
 * message, while ExportStopped ends the whole loop.
 */
#include "workstation/document/take_export.h"

#include <algorithm>
#include <filesystem>
#include <optional>

#include "workstation/base/hundredths.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/fbx/fbx_writer.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/recording_of_take.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"

namespace {

constexpr char kNothingToExport[] = "Data needs to be trajectorized before it can be exported.";

DataKind ExportFormatOf(DataKind kind) { return IsFbx(kind) ? DataKind::kFbx : kind; }

std::string WithExportExtension(const std::string& path, DataKind kind) {
  const std::string_view extension = DataFileExtension(ExportFormatOf(kind));
  return path.ends_with(extension) ? path : path + std::string(extension);
}

// The take whose frames go into the file; below 0 for none and for all.
int FindExportedTake(const ExportOptions& options) {
  if (!IsFbx(options.type)) return options.take;
  // An FBX without tracks needs no take, so -1 keeps the callers from selecting one.
  return options.fbx.tracks ? options.fbx.take : -1;
}

void WriteC3dExport(CArchive& archive, const ExportOptions& options, ExportReport& report) {
  C3dOptions c3d = options.c3d;
  // Works on a copy, so the caller's options stay as given. With scale_percent 50, a scale of 2
  // becomes 1.
  c3d.scale *= static_cast<float>(options.scale_percent) / 100;
  const TrackerPause pause;  // The export may solve frames of its own choice.
  if (!CurrentDocument().Get3DTakes()->ExportC3D(archive, c3d, options.span, report)) {
    throw ArchiveDataError(kNothingToExport);
  }
}

void WriteBvhExport(CArchive& archive, const ExportOptions& options, const ExportReport& report) {
  BvhOptions bvh = options.bvh;
  bvh.scale *= static_cast<float>(options.scale_percent) / 100;
  CurrentDocument().GetSkeletons()->WriteBvh(archive, bvh, options.span, report);
}

void WriteFbxExport(CArchive& archive, const ExportOptions& options, ExportReport& report) {
  WriteFbxFile(CurrentDocument(), archive, options.fbx, options.span, report);
  // The archive's size is the test for success: throwing at zero bytes keeps WriteExportFile from
  // committing an empty file.
  if (archive.Size() > 0) return;
  throw ArchiveDataError(
      "There is nothing to export as FBX: no labelled trajectory, body or face is selected.");
}

// What the user should know about a file that was written; nothing when there is none, and the user
// was told why.
using WrittenExport = std::optional<std::string>;

WrittenExport WriteExportFile(const ExportOptions& options, const std::string& path,
                              const ExportProgress& progress) {
  SafeFile file(path);  // first, so that a wrong folder changes nothing
  CArchive archive(file);
  const int take = FindExportedTake(options);
  // WriteExport selects the take again, but a failure there throws ExportStopped and ends the
  // loop. Failing here returns no value, so ExportEach goes on with the next item.
  if (take >= 0 && !CurrentDocument().Get3DTakes()->SelectWholeTake(take)) return {};  // was told
  ExportReport report{progress};
  WriteExport(archive, options, report);
  file.Commit();
  return report.remark;
}

// Has the items from the first up to the end written, each into its file. What is wrong with single
// ones is told in one message, so that a long export doesn't wait for anybody.
void ExportEach(
    DataKind kind, int first, int end, const std::string& first_path, const ExportWatcher& watcher,
    const std::function<WrittenExport(int, const std::string&, const ExportProgress&)>& write) {
  // Made absolute because a bare file name has no parent path, and ProposeExportPath takes an
  // empty folder to mean the folder of the item's own file. This way the later files land beside
  // the first.
  const std::string folder = std::filesystem::absolute(first_path).parent_path();
  std::string faults;
  std::string remark;  // one is enough: the others would say the same
  std::vector<std::string> written;
  for (int index = first; index < end; ++index) {
    const std::string path = index == first ? WithExportExtension(first_path, kind)
                                            : ProposeExportPath(kind, index, folder);
    try {
      const WrittenExport said = write(index, path, [&](double share) {
        // The watcher gets a position counted from 1: with first 2 and end 5, index 3 is reported
        // as 2 of 3. When it returns false, the exception passes through the writer, so the file
        // isn't finished. Without a watcher nothing is reported or stopped here.
        if (watcher && !watcher(path, index - first + 1, end - first, share)) throw ExportStopped();
      });
      // No value means the user already knows of the failure, so the item counts neither as
      // written nor as a fault. An empty string is a value: written, with nothing to remark.
      if (!said) continue;
      if (remark.empty()) remark = *said;
      written.push_back(std::filesystem::path(path).filename());
    } catch (const ExportStopped&) {
      // Leaves the loop but not the function, so earlier faults and finished files are still
      // reported.
      break;
    } catch (const ArchiveDataError& error) {
      if (!faults.empty()) faults += "\n";
      if (end - first > 1) faults += std::filesystem::path(path).filename().string() + ": ";
      faults += error.what();
    }
  }
  if (!faults.empty() && !remark.empty()) faults += "\n";
  faults += remark;
  if (!faults.empty()) GetHost().ShowMessage(faults);
  if (!written.empty()) {
    GetHost().TellDone("Exported " + (written.size() == 1 ? written.front()
                                                          : Format("%zu files", written.size())));
  }
}

}  // namespace

TakeExtent GetTakeExtent(int take_3d) {
  const C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr || takes->GetTakeFrameRate(take_3d) < 1) return {};
  const int rate = takes->GetTakeFrameRate(take_3d);
  const int count = takes->GetTakeFrameCount(take_3d);
  TakeExtent extent{rate, count, 0, count};
  // Without a marked range the extent is the whole take, from 0 to count. Marks are kept in
  // hundredths, so they are converted to frames with the take's own rate, which is at least 1
  // here.
  if (int start = 0, end = 0; takes->GetTakeRange(take_3d, start, end)) {
    // A mark at the take's end stays there, whichever way it was rounded.
    if (end < FramesToHundredths(count, rate)) extent.end_frame = HundredthsToFrames(end, rate);
    // Limited to end_frame, so the span can become empty but its start can't lie behind its end.
    extent.first_frame = std::min(HundredthsToFrames(start, rate), extent.end_frame);
  }
  return extent;
}

// While 3D data is active or no 2D take is current, this is simply the current 3D take. Otherwise
// a take that IsMadeFrom accepts is preferred: the current one first, then the one with the
// highest index. Without a match the current index is returned, which may be negative.
int FindPlayedTrajectories() {
  const int current = DocGet3DCurrentTakeIndex();
  if (DocIs3DDataActive() || DocGet2DCurrentTakeIndex() < 0) return current;
  if (current >= 0 && IsMadeFrom(current, -1)) return current;
  for (int take = DocGet3DTakeCount(true) - 1; take >= 0; --take) {
    if (IsMadeFrom(take, -1)) return take;
  }
  return current;
}

ExportOptions ProposeTakeExport(DataKind kind, int take) {
  const int first = std::max(take, 0);
  const TakeExtent extent = GetTakeExtent(first);
  const auto models = DocHoldSkeletons();
  // The first enabled model that isn't a face template becomes the BVH skeleton, by its position
  // in the list. If there is none, the default index stays.
  const auto body = std::ranges::find_if(
      models, [](const auto& model) { return model->IsEnabled() && !model->IsFaceTemplate(); });
  // A negative take asks for all takes, and the values then come from take 0. With more than one
  // take fixed_frame_range is set, and Export3DTakes replaces this span with the one of the take
  // being written.
  ExportOptions options{
      .type = kind,
      .take = first,
      .span = {extent.first_frame, extent.end_frame, extent.frame_rate},
      .fixed_frame_range = take < 0 && DocGet3DTakeCount(true) > 1,
  };
  if (body != models.end()) options.bvh.skeleton = static_cast<int>(body - models.begin());
  options.fbx.take = first;
  return options;
}

ExportOptions ProposeSkeletonExport(int skeleton) {
  // With tracks off, an FBX export selects no take and leaves the playback alone, so
  // ExportDrops3DTake returns false for it.
  return {
      .type = DataKind::kSkeletonFbx,
      .fbx = {
          .skeleton = skeleton, .tracks = false, .marker_curves = false, .skeleton_nulls = false}};
}

std::string ProposeExportPath(DataKind kind, int index, const std::string& folder) {
  index = std::max(index, 0);
  auto [path, title] =
      kind == DataKind::kSkeletonFbx
          ? std::pair(DocGetSkeletonFilePath(index), DocGetSkeletonTitle(index))
      : kind == DataKind::kSceneVideo
          ? std::pair(DocGetGrayscaleTakeFilePath(index), DocGetGrayscaleTakeTitle(index))
          : std::pair(DocGet3DTakeFilePath(index), DocGet3DTakeTitle(index));
  // The name comes from the item's own file, else from its title, else it is "untitled".
  if (path.empty()) path = title.empty() ? "untitled" : FileNameFromTitle(title);
  const std::filesystem::path own = TakeFilePath(path);
  return MakeUniqueFileName(folder.empty() ? own.parent_path().string() : folder, own.filename(),
                            ExportFormatOf(kind));
}

// Tells beforehand whether the export will make another 3D take current. With take 1 current out
// of three, exporting take 1 gives false and take 2 gives true. An export of all takes gives true
// as soon as there is more than one.
bool ExportDrops3DTake(int take, const ExportOptions& options) {
  if (IsFbx(options.type) && !options.fbx.tracks) return false;
  const int exported = options.fixed_frame_range ? -1
                       : IsFbx(options.type)     ? options.fbx.take
                                                 : take;
  return exported < 0 ? DocGet3DTakeCount(true) > 1 : exported != DocGet3DCurrentTakeIndex();
}

void WriteExport(CArchive& archive, const ExportOptions& options, ExportReport& report) {
  const WaitCursor wait;
  const int take = FindExportedTake(options);
  if (!IsFbx(options.type) || options.fbx.tracks) {
    DocPlay(PlayedData::k3D);
    if (take >= DocGet3DTakeCount(true)) throw ArchiveDataError(kNothingToExport);
    if (take >= 0 && !CurrentDocument().Get3DTakes()->SelectWholeTake(take)) throw ExportStopped();
  }
  switch (options.type) {
    case DataKind::kC3d:
      return WriteC3dExport(archive, options, report);
    case DataKind::kBvh:
      return WriteBvhExport(archive, options, report);
    case DataKind::kFbx:
    case DataKind::kSkeletonFbx:
      return WriteFbxExport(archive, options, report);
    default:
      throw ArchiveDataError("Temporarily Disabled");
  }
}

void Export3DTakes(int take, const ExportOptions& options, const std::string& path,
                   const ExportWatcher& watcher) {
  // What was proposed for the first take says nothing about the others.
  const bool has_own_rate = options.span.frame_rate == GetTakeExtent(std::max(take, 0)).frame_rate;
  const auto write = [&](int index, const std::string& file, const ExportProgress& progress) {
    ExportOptions own = options;
    own.take = index;
    if (options.fixed_frame_range) {
      const TakeExtent extent = GetTakeExtent(index);
      // A rate equal to that of the first take counts as unchanged, and the others then keep their
      // own. If the first take has 120 and 60 was chosen, a take with 100 is written with 60 as
      // well; if 120 was left, it gets 100.
      own.span = {extent.first_frame, extent.end_frame,
                  has_own_rate ? extent.frame_rate : options.span.frame_rate};
      // FindExportedTake reads this index for FBX, so it has to move along with the loop. Without
      // the flag the caller's choice stays.
      own.fbx.take = index;
    }
    return WriteExportFile(own, file, progress);
  };
  // Held over the whole loop, so that its end follows the last file. Inside a caller's command it
  // is nested, and its end does nothing.
  const TakeCommand command;
  // Take 2 gives the range 2 to 3, and -1 gives 0 to the number of takes.
  ExportEach(options.type, std::max(take, 0), take < 0 ? DocGet3DTakeCount(true) : take + 1, path,
             watcher, write);
}

void ExportModels(const ExportOptions& options, const std::string& path,
                  const ExportWatcher& watcher) {
  // Index 0 makes the loop run once, with the given path. It also ends up in options.take, which
  // an FBX export doesn't use to find its take.
  Export3DTakes(0, options, path, watcher);
}

void ExportGrayscaleTakes(int take, const std::string& path, const ExportWatcher& watcher) {
  const auto write = [](int index, const std::string& file,
                        const ExportProgress& progress) -> WrittenExport {
    CGrayscaleStreamManager& takes = *CurrentDocument().GetGrayscaleTakes();
    // Of a file that can't be read the user is told there; the images in front of the damage are
    // loaded all the same.
    const bool is_loaded = takes.LoadTake(index) || takes.GetCurrentTake() == index;
    // A take without a file goes on even when loading failed; ExportTakeAvi then decides whether
    // there are images.
    if (!is_loaded && !DocGetGrayscaleTakeFilePath(index).empty()) return {};
    const AviResult result = takes.ExportTakeAvi(index, file, progress);
    if (result == AviResult::kBadArgument) {
      throw ArchiveDataError("\"" + DocGetGrayscaleTakeTitle(index) +
                             "\" has no images to export.");
    }
    // Other failures end the whole loop, while a take without images merely adds its line to the
    // message.
    if (result != AviResult::kOk) throw ExportStopped();
    return "";
  };
  ExportEach(DataKind::kSceneVideo, std::max(take, 0),
             take < 0 ? DocGetGrayscaleTakeCount() : take + 1, path, watcher, write);
}
