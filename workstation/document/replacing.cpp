/*
 * Settles where unsaved data goes when another program may have written its file in the meantime.
 * OfferToSaveIn asks first whether to save at all, lets AskBeforeReplacing choose the path, and
 * calls the caller's save only with a path chosen in this way.
 */
#include "workstation/document/replacing.h"

#include <filesystem>

#include "workstation/base/archive.h"
#include "workstation/base/file_version.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"

std::optional<std::string> AskBeforeReplacing(const std::string& own_file) {
  // The new name is made before the check, so also when own_file turns out unchanged and is
  // returned itself.
  return AskBeforeReplacing(own_file, MakeUniqueFileName("", own_file));
}

std::optional<std::string> AskBeforeReplacing(const std::string& own_file,
                                              const std::string& new_file) {
  if (!IsFileChangedByOthers(own_file)) return own_file;
  switch (GetHost().AskYesNoCancel(
      Format("Another program has changed \"%s\" since it was opened here.\n\n"
             "Yes: keep both, yours as \"%s\".\n"
             "No: keep only yours.\n"
             "Cancel: don't save now. The file keeps theirs, yours stays open.",
             own_file.c_str(), std::filesystem::path(new_file).filename().c_str()))) {
    case Answer::kYes:
      return new_file;
    case Answer::kNo:
      return own_file;
    case Answer::kCancel:
      break;
  }
  return {};
}

std::string SaveQuestion(const std::string& file, bool is_file_lost) {
  if (!is_file_lost) return "Save changes to " + file + "?";
  return "\"" + file + "\" has gone, or holds something else now. Save what is open here?";
}

Answer OfferToSaveIn(const std::string& file, const std::string& question,
                     const std::function<void(const std::string&)>& save) {
  const Answer answer = GetHost().AskYesNoCancel(question);
  if (answer != Answer::kYes) return answer;
  try {
    const std::optional<std::string> path = AskBeforeReplacing(file);
    // Cancelling the second question cancels the whole, so that the caller doesn't take the data
    // for saved.
    if (!path) return Answer::kCancel;
    save(*path);
    return Answer::kYes;
  } catch (const ArchiveError& error) {
    // Only an ArchiveError becomes a message and kCancel; other exceptions pass on to the caller.
    GetHost().ShowMessage(error.what());
    return Answer::kCancel;
  }
}
