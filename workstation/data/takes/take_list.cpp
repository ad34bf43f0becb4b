/*
 * Keeps a partly loaded take from being stored over its own damaged file.
 */
#include "workstation/data/takes/take_list.h"

#include "workstation/base/archive.h"
#include "workstation/data/takes/take_file_name.h"

void TakeEntry::CheckTarget(const std::string& file) const {
  const std::string own_file = TakeFilePath(path);
  // A file that is gone never matches, so its name can be used again.
  if (state != TakeState::kDamaged || !IsSameFile(own_file, file)) return;
  throw ArchiveDataError("\"" + own_file +
                         "\" is damaged, and only a part of the take could be loaded. Save it "
                         "under another name.");
}
