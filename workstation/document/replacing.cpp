#include "workstation/document/replacing.h"

#include "workstation/base/file_version.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/doors/host.h"

std::optional<std::string> AskBeforeReplacing(const std::string& own_file) {
  if (!IsFileChangedByOthers(own_file)) return own_file;
  const std::string new_file = MakeUniqueFileName("", own_file);
  switch (GetHost().AskYesNoCancel(
      Format("Another program has changed \"%s\" since it was opened here.\n\nKeep that and save "
             "yours as \"%s\"? With \"No\" yours replaces it.",
             own_file.c_str(), new_file.substr(new_file.rfind('/') + 1).c_str()))) {
    case Answer::kYes:
      return new_file;
    case Answer::kNo:
      return own_file;
    case Answer::kCancel:
      break;
  }
  return {};
}
