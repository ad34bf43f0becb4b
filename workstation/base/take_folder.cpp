/*
 * Takes an absolute path from the settings, stripped of trailing slashes except for a lone "/",
 * and otherwise falls back to the documents folder; a relative path is also logged.
 */
#include "workstation/base/take_folder.h"

#include "workstation/base/folders.h"
#include "workstation/base/log.h"
#include "workstation/base/settings.h"

std::string TakeFolder() {
  std::string chosen = GetSettings().GetString("TakeFolder", "");
  while (chosen.size() > 1 && chosen.ends_with('/')) chosen.pop_back();
  if (chosen.starts_with('/')) return MakeSharedFolder(chosen);
  if (!chosen.empty()) {
    LogWarning("The setting TakeFolder isn't an absolute path and doesn't count.");
  }
  return MakeSharedFolder(DocumentsFolder() + "/Kinetra");
}
