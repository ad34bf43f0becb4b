/*
 * Loads, records and saves the 2D takes of a wizard through the document's own functions. A file
 * is read in full before anything in the document changes, and errors on the way are thrown up to
 * RunGuarded, which turns them into a failed result. At most one scratch take is dealt with at a
 * time, and its recording is ended before it is removed.
 */
#include "workstation/wizards/frame/take_files.h"

#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/ui/prompt.h"

namespace {

C2DTakeBody ReadWholeTake(const std::string& path) {
  if (path.empty()) throw ArchiveError("Please choose the file with the recorded data.");
  if (!path.ends_with(".pt2")) {
    throw ArchiveError("\"" + path + "\" isn't 2D point data: its name must end in \".pt2\".");
  }
  CMoCapArchive archive(path, CArchive::load);
  Read2DTakeHeader(archive);
  C2DTakeBody take = Read2DTakeBody(archive);
  if (!take.complete) throw ArchiveDataError("\"" + path + "\" is damaged.");
  return take;
}

void MakeTakeCurrent(const std::string& path) {
  for (int take = DocGet2DTakeCount() - 1; take >= 0; --take) {
    // Paths are compared as files, since one file can be written in several ways.
    if (!IsSameFile(TakeFilePath(DocGet2DTakeFilePath(take)), path)) continue;
    DocSelect2DTake(take, false);
    return DocPlayInEditMode(PlayedData::k2D);
  }
  GetDocument()->LoadFile(path);
}

}  // namespace

std::optional<C2DTakeBody> LoadWizardTake(const std::string& path) {
  std::optional<C2DTakeBody> loaded;
  RunGuarded([&] {
    const WaitCursor wait;
    C2DTakeBody take = ReadWholeTake(path);  // before the document is touched
    // Removed before the search for the file, so that the take numbers found there still hold when
    // they are used.
    RemoveScratchTakes();
    MakeTakeCurrent(path);
    // Set last, so a failure in any step above leaves the result empty.
    loaded = std::move(take);
  });
  return loaded;
}

bool HasScratchTake() { return CurrentDocument().Get2DTakes()->HasScratchTake(); }

void EndScratchTake() {
  if (Recording::Get().IsScratch()) SetRecordingState(false);
}

void RemoveScratchTakes() {
  // The recording must stop before the take that it fills is removed.
  EndScratchTake();
  DocRemoveScratch2DTake();
  DocRemoveScratchGrayscaleTake();
  DocFollowPlayedTake();
}

bool SaveScratchTake(const std::string& dialog_title, const std::string& proposed_name) {
  C2DStreamManager& takes = *CurrentDocument().Get2DTakes();
  if (!takes.HasScratchTake()) {
    GetPrompt().Tell("The wizard's recording is gone, because another take was recorded since.");
    return true;
  }
  FileRequest request{.purpose = FileRequest::Purpose::kSave,
                      .title = dialog_title,
                      .path = proposed_name,
                      .filters = {*DataFileFilter(DataKind::k2DTake)},
                      .panel = FilePanel::kTitleAndComments};
  if (!GetPrompt().ChooseFile(request)) return true;
  // An exception makes this false and keeps the page. An empty take is only reported, and the
  // wizard may go on.
  return RunGuarded([&] {
    // The user may have looked at another take since, which is the current one now.
    int take = 0;
    while (!takes.IsScratchTake(take)) ++take;
    // The loop above has no end of its own. It relies on the earlier check that there is a scratch
    // take.
    takes.SetTakeName(take, request.options.title, false);
    takes.SetTakeNotes(take, request.options.comments, false);
    if (!takes.SaveTake(take, request.path, true)) {
      GetPrompt().Tell("The cameras saw nothing, so \"" + request.path + "\" wasn't written.");
    }
  });
}

void BrowseForTake(std::string& path, const std::string& proposed_name) {
  FileRequest request{.path = path.empty() ? proposed_name : path,
                      .filters = {*DataFileFilter(DataKind::k2DTake)}};
  if (GetPrompt().ChooseFile(request)) path = request.path;
}
