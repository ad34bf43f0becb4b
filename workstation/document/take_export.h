#pragma once

#include <functional>
#include <string>

#include "workstation/base/export_report.h"
#include "workstation/document/export_options.h"

// Exports of the current document: what is proposed to the user, and how their choices become
// files. An index of a take that is below 0 means all takes. For the user interface's thread.
//
//   ExportOptions options = ProposeTakeExport(DataKind::kC3d, take);
//   std::string path = ProposeExportPath(DataKind::kC3d, take);
//   ...  // the user changes them
//   Export3DTakes(take, options, path);

// --- Proposals: none of them loads a take ---

struct TakeExtent {
  int frame_rate = 100;
  int frame_count = 0;
  // Its marked range, else all; the end is the first frame that is left out.
  int first_frame = 0;
  int end_frame = 0;
};
TakeExtent GetTakeExtent(int take_3d);

inline bool IsFbx(DataKind kind) {
  return kind == DataKind::kFbx || kind == DataKind::kSkeletonFbx;
}

// The 3D take that is meant by whoever names none: the one that is played. While a recording is,
// that is the one that was made from it, the current one if there are several, else the latest. For
// a recording without any it is the current one; -1 when there is none either.
int FindPlayedTrajectories();

ExportOptions ProposeTakeExport(DataKind kind, int take);
ExportOptions ProposeSkeletonExport(int skeleton);

// A path that no file has: after the item's own file, else after its title, and beside that file
// unless a folder is given. The item is a model for kSkeletonFbx, a greyscale take for kSceneVideo,
// and else a 3D take.
std::string ProposeExportPath(DataKind kind, int index, const std::string& folder = {});

// Whether the export pushes the current 3D take out of the memory, and its unsaved edits with it.
bool ExportDrops3DTake(int take, const ExportOptions& options);

// --- Writing ---

// Writes the content of one file. The take that was exported last stays current. Throws an
// ArchiveError when it can't be done, also when there is nothing to write.
void WriteExport(CArchive& archive, const ExportOptions& options, ExportReport& report);

// These write files. The first one gets the path, with the format's extension where that is
// missing; the others get free names beside it. A take that can't be exported is told to the user
// and leaves no file. A file that can't be written throws an ArchiveFileError, which ends the
// export; an older one stays.

// Is told, often, which file of how many is being written, and how much of it is done, from 0 to 1.
// False cancels that file and those after it.
using ExportWatcher =
    std::function<bool(const std::string& path, int number, int count, double share)>;

// The take that was exported last stays current, and the 3D data is the active one.
void Export3DTakes(int take, const ExportOptions& options, const std::string& path,
                   const ExportWatcher& watcher = {});
// The models that the options select, with takes only where they ask for some.
void ExportModels(const ExportOptions& options, const std::string& path,
                  const ExportWatcher& watcher = {});
void ExportGrayscaleTakes(int take, const std::string& path, const ExportWatcher& watcher = {});
