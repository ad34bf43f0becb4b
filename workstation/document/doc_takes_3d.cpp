/*
 * Gives access to the 3D data of the current document, which is kept in two places: loose marker
 * frames in a C3DMarkerSetStream, and takes with their tracks in a C3DTrackStreamArray. Most
 * functions pass a request on to one of them, and either may be null. Removing frames also wakes
 * the readers and the views. Saving a take does more: it settles the file name, takes over the
 * title of a listed take with the same file, writes the current take and then drops the entries it
 * replaces.
 */
#include <filesystem>

#include "workstation/base/app_mode.h"
#include "workstation/base/archive.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/delegate.h"
#include "workstation/document/file_kinds.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

using Tracks = C3DTrackStreamArray;

Tracks* Takes3D() { return CurrentDocument().Get3DTakes(); }
C3DMarkerSetStream* Frames() { return CurrentDocument().Get3DFrames(); }

// Another than the current one, -1 for none. The file needn't be there.
int FindOtherTakeIn(const Tracks& takes, const std::filesystem::path& file) {
  // The file names are compared first, which needs no access to the disk. The full paths are then
  // made canonical, so that two spellings of one path match; with an error code the calls don't
  // throw for a file system error.
  const auto is_it = [&](int take) {
    const std::filesystem::path path = TakeFilePath(takes.GetTakeFilePath(take));
    std::error_code error;
    return take != takes.GetCurrentTake() && path.filename() == file.filename() &&
           weakly_canonical(path, error) == weakly_canonical(file, error);
  };
  // The search runs from the last take down, so that -1 is left over when none matches.
  int take = takes.GetTakeCount() - 1;
  while (take >= 0 && !is_it(take)) --take;
  return take;
}

}  // namespace

// Frames.

void DocAdd3DFrame(std::shared_ptr<C3DMarkerSet> frame) {
  Delegate(Frames(), &C3DMarkerSetStream::AddFrameAndSignal, std::move(frame));
}

std::shared_ptr<C3DMarkerSet> DocGet3DMarkerSet(int frame) {
  return Delegate(Frames(), &C3DMarkerSetStream::GetFrame, frame, nullptr);
}

bool DocHas3DMarkerStreamChanged(const void* reader, int minimum, bool reset) {
  return Delegate(Frames(), &C3DMarkerSetStream::HasNewFrames, reader, minimum, reset);
}

// A negative number removes all frames. In both cases the readers are bumped after the removal and
// before the views are refreshed, so that the views are drawn from what is left.
void DocRemove3DMarkerFrame(int frame) {
  if (frame < 0) {
    Delegate(Frames(), &C3DMarkerSetStream::RemoveAllFrames);
  } else {
    Delegate(Frames(), &C3DMarkerSetStream::RemoveFrameAt, frame);
  }
  Delegate(Frames(), &C3DMarkerSetStream::BumpReaders);
  GetHost().RefreshViews(CurrentAppMode);
}

C3DMarkerSet* DocGetPathMarkerSet() { return CurrentDocument().GetPathMarkerSet(); }

// Takes.

int DocGet3DTakeCount(bool takes_only) {
  // Unlabeled tracks count as further entries unless the caller wants takes only: 3 takes and 2
  // unlabeled tracks give 5, or 3 with takes_only.
  const int unlabeled = takes_only ? 0 : Delegate(Takes3D(), &Tracks::GetUnlabeledCount);
  return Delegate(Takes3D(), &Tracks::GetTakeCount) + unlabeled;
}
int DocGet3DCurrentTakeIndex() { return Takes3D() != nullptr ? Takes3D()->GetCurrentTake() : -1; }

// The fallback is for a negative index only. If the current take has length 0 and the longest
// unlabeled track has 120 frames, the result is 120, while a listed take of length 0 stays at 0.
int DocGet3DFrameCount(int take) {
  const int length = Delegate(Takes3D(), &Tracks::GetTakeLength, take);
  if (take >= 0 || length > 0) return length;
  return Delegate(Takes3D(), &Tracks::GetMaxUnlabeledLength);
}

// The pair is a start and an end, whereas the 2D function has a first frame and a count.
bool DocGet3DTakeRange(int take, int* start, int* end) {
  *start = *end = 0;
  return Delegate(Takes3D(), &Tracks::GetTakeRange, take, *start, *end);
}
void DocSet3DTakeRange(int take, int start, int end) {
  Delegate(Takes3D(), &Tracks::SetTakeRange, take, start, end);
}

std::string DocGet3DTakeFilePath(int take) {
  return Delegate(Takes3D(), &Tracks::GetTakeFilePath, take);
}
std::string DocGet3DTakeTitle(int take) { return Delegate(Takes3D(), &Tracks::GetTakeName, take); }
std::string DocGet3DTakeComments(int take) {
  return Delegate(Takes3D(), &Tracks::GetTakeNotes, take);
}
void DocSet3DTakeTitle(int take, const std::string& title) {
  Delegate(Takes3D(), &Tracks::SetTakeName, take, title);
}
void DocSet3DTakeComments(int take, const std::string& comments) {
  Delegate(Takes3D(), &Tracks::SetTakeNotes, take, comments);
}

bool DocSave3DTake(int take, const std::string& path) {
  if (take < 0 || path.empty() || Takes3D() == nullptr) return false;
  Tracks& takes = *Takes3D();
  const auto retitle = [&](const std::string& title, const std::string& notes) {
    takes.SetTakeName(-1, title);
    takes.SetTakeNotes(-1, notes);
  };
  // Kept for the case of failure, as the title and notes of the current take may be replaced
  // before it is known whether saving works.
  const std::string title = takes.GetTakeName(-1), notes = takes.GetTakeNotes(-1);
  bool is_saved = false;
  try {
    const std::string free_path = MakeUniqueFileName("", TakeFilePath(path), DataKind::k3DTake);
    int former = FindOtherTakeIn(takes, free_path);  // whose frames were deleted with the file
    // This precedes SaveTake so that the take already has the former title and notes when it is
    // written.
    if (former >= 0) retitle(takes.GetTakeName(former), takes.GetTakeNotes(former));
    is_saved = takes.SaveTake(-1, free_path);
    // Entries go only after a successful save. The search is repeated after each removal, because
    // that may shift the indices and several entries may name the same file: with takes 1 and 4 on
    // it, 4 goes first, then 1, and -1 ends the loop.
    for (; is_saved && former >= 0; former = FindOtherTakeIn(takes, free_path)) {
      takes.RemoveTake(former, false);
    }
  } catch (const ArchiveError& error) {
    // An archive error leaves is_saved false, so it takes the same way back as a save that
    // returned false.
    GetHost().ShowMessage(error.what());
  }
  if (!is_saved) {
    retitle(title, notes);
    return false;
  }
  // The path is read back from the take, since the one asked for may have been altered on the way.
  CurrentDocument().NoteNewFile(takes.GetTakeFilePath(-1));
  NoteChange(Change::kTakes);
  return true;
}

int DocGet3DFrameRate() { return Delegate(Takes3D(), &Tracks::GetFrameRate); }
bool DocHas3DTracksChanged(const void* reader, int minimum, bool reset) {
  return Delegate(Takes3D(), &Tracks::HasNewFrames, reader, minimum, reset);
}
