#pragma once

#include <cstdint>
#include <functional>

#include "workstation/base/archive.h"

// A settings page's block in a project file that begins with its version and its length in bytes,
// both int32. Later versions only append, so that every reader takes what it knows and passes over
// the rest.
//
// `content` stores or loads the fields through the archive that it is given; it is told the block's
// version, and can't read beyond the block: a field that came later is loaded only if the version
// has it, so that older files still open. Throws an ArchiveError when it can't be done.
void SerializeSettingsBlock(CArchive& archive, int32_t version,
                            const std::function<void(CArchive& block, int32_t version)>& content);

// Stores or loads fields in this order, as the archive goes: numbers, switches and enumerations,
// each as an int32.
template <typename... Fields>
void SerializeInt32(CArchive& block, Fields&... fields) {
  if (block.IsStoring()) {
    (block.Write<int32_t>(static_cast<int32_t>(fields)), ...);
  } else {
    ((fields = static_cast<Fields>(block.Read<int32_t>())), ...);
  }
}
