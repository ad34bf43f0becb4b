/*
 * Takes a project through new, open and save without losing changes unasked, and keeps the list of
 * recent files in the settings. New and Open first pass SaveModified, which may lead on to Save,
 * SaveAs and SaveTo, where the writing is done. A false from any of these ends the operation that
 * called it.
 */
#include "workstation/ui/document_session.h"

#include <algorithm>
#include <filesystem>

#include "workstation/base/archive.h"
#include "workstation/base/settings.h"
#include "workstation/base/text.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/recording.h"
#include "workstation/document/items/unsaved_changes.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/replacing.h"
#include "workstation/ui/prompt.h"

namespace {

constexpr std::string_view kRecentFilesSection = "Recent File List";

// Places count from 0, keys from 1: "File1" to "File4".
std::string RecentFileKey(int place) { return Format("File%d", place + 1); }

void StoreRecentFiles(std::vector<std::string> files) {
  // Cuts off what is beyond the last place, and fills up a shorter list with empty names, which
  // overwrite entries that would otherwise stay in the settings.
  files.resize(DocumentSession::kRecentFileCount);
  for (int place = 0; const std::string& file : files) {
    GetSettings().SetString(RecentFileKey(place++), file, kRecentFilesSection);
  }
}

std::vector<std::string> RecentFilesWithout(const std::string& path) {
  std::vector<std::string> files = DocumentSession::GetRecentFiles();
  std::erase(files, path);
  return files;
}

// Renamed or deleted while the project was open.
bool HasLostFolder(CMoCapDoc& project) {
  // With an error code the check doesn't throw. A project without a folder hasn't lost one.
  std::error_code error;
  const std::string folder = project.GetProjectFolder();
  return !folder.empty() && !std::filesystem::exists(folder, error);
}

}  // namespace

bool DocumentSession::New() {
  if (!SaveModified()) return false;
  document_.OnNewDocument();
  return true;
}

bool DocumentSession::Open(std::string path) {
  if (path.empty() && !DoPromptFileName(path, true)) return false;
  // Comes after the choice of a file, so that cancelling the file dialog neither ends a take nor
  // asks about changes.
  if (!SaveModified()) return false;

  if (on_opening) on_opening(path);
  if (document_.OnOpenDocument(path)) {
    document_.SetPathName(path);
    const std::string returned = ReturnToProject(document_, told_files);
    if (!returned.empty()) GetPrompt().Tell(returned);
    return true;
  }
  std::error_code error;
  // Only a path that isn't found leaves the list; a file that is there but couldn't be read stays.
  if (!std::filesystem::exists(path, error)) StoreRecentFiles(RecentFilesWithout(path));
  return false;
}

bool DocumentSession::Save() {
  if (document_.GetPathName().empty() || HasLostFolder(document_)) return SaveAs();
  // The answer may be a different path, which SaveTo then makes the project's own. No path ends
  // the save.
  const std::optional<std::string> path = AskBeforeReplacing(document_.GetPathName());
  return path && SaveTo(*path);
}

bool DocumentSession::SaveAs() {
  std::string path = document_.GetPathName();
  if (path.empty()) path = document_.GetTitle() + ".mcp";
  // The file dialog writes title and comments into the document before anything is saved. These
  // copies undo that when the user cancels or the save fails.
  const std::string title = document_.project_title, comments = document_.project_comments;
  if (DoPromptFileName(path, false) && SaveTo(path)) return true;
  document_.project_title = title;
  document_.project_comments = comments;
  return false;
}

bool DocumentSession::SaveTo(std::string path) {
  GetHost().StopPlayback();
  Recording::Get().Settle();  // so that the project knows the take that is just being saved
  return RunGuarded([&] {
    // The exception skips the lines below, so after a failed save the project keeps its former
    // path and its notes.
    if (!document_.SaveFile(path)) throw ArchiveError("Nothing was saved in " + path + ".");
    document_.SetPathName(path);
    GetHost().TellDone("Saved " + std::filesystem::path(path).filename().string());
    if (document_.project_notes) document_.project_notes->Discard();
  });
}

bool DocumentSession::SaveModified() {
  // The take must end before the checks below, since they judge what the document holds then.
  if (!MayInterruptTake()) return false;
  SetRecordingState(false);
  TakeCommand command;  // while it lasts, edits that were declined aren't saved with the project
  // Trajectories whose folder has gone are saved with the project, in its new one.
  if (!HasLostFolder(document_) && !command.MayDrop3DTake()) return false;
  // Lost files raise the question even when the project itself is unchanged, because memory may
  // hold the last copy of their data.
  const std::string lost_files = NameLostFiles(document_);
  if (lost_files.empty() && !document_.IsModified()) return true;
  std::string question = "Save changes to " + document_.GetTitle() + "?";
  if (!lost_files.empty()) {
    question += "\n\nThese files have gone, or hold something else now: " + lost_files +
                ". Without saving, what is open here is lost.";
  }
  // No gives the changes up, and Cancel ends the operation. After Yes, a save that returned true
  // isn't enough: the document must also count as unmodified.
  const Answer answer = GetPrompt().Ask(question, Prompt::Choices::kYesNoCancel, Answer::kYes);
  // What couldn't be written would be lost with the document.
  return answer == Answer::kNo || (answer == Answer::kYes && Save() && !document_.IsModified());
}

bool DocumentSession::DoPromptFileName(std::string& path, bool open) {
  // The path goes in as the proposal and is replaced only after OK.
  FileRequest request{
      .purpose = open ? FileRequest::Purpose::kOpen : FileRequest::Purpose::kSave,
      .title = open ? "Open Project" : "Save Project As",
      .path = path,
      .filters = {*DataFileFilter(DataKind::kProject), AllFilesFilter()},
      .panel = FilePanel::kTitleAndComments,
  };
  if (!open) {
    request.options.title = document_.project_title;
    request.options.comments = document_.project_comments;
    request.options.title_follows_name = true;
  }
  if (!GetPrompt().ChooseFile(request)) return false;
  path = request.path;
  if (!open) {
    document_.project_title = request.options.title;
    document_.project_comments = request.options.comments;
  }
  return true;
}

std::string DocumentSession::GetTitle() const {
  return document_.GetTitle() + (document_.IsModified() ? "*" : "");
}

std::vector<std::string> DocumentSession::GetRecentFiles() {
  std::vector<std::string> files;
  for (int place = 0; place < kRecentFileCount; ++place) {
    std::string file = GetSettings().GetString(RecentFileKey(place), "", kRecentFilesSection);
    if (!file.empty()) files.push_back(std::move(file));
  }
  return files;
}

void DocumentSession::AddRecentFile(const std::string& path) {
  // Taking the path out first makes a known file move to the front instead of appearing twice. A
  // fifth entry is cut off when the list is stored.
  std::vector<std::string> files = RecentFilesWithout(path);
  files.insert(files.begin(), path);
  StoreRecentFiles(std::move(files));
}
