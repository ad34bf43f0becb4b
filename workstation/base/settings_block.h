#pragma once

#include <cstdint>
#include <functional>

class CArchive;

// A settings page's block in a project file that begins with its version and its length in bytes,
// both int32. Later versions only append, so that every reader takes what it knows and passes over
// the rest.
//
// `content` stores or loads the fields through the archive that it is given; it is told the block's
// version, and can't read beyond the block. Throws an ArchiveError when it can't be done.
void SerializeSettingsBlock(CArchive& archive, int32_t version,
                            const std::function<void(CArchive& block, int32_t version)>& content);

// Stores or loads one field, as the archive goes.
void SerializeInt32(CArchive& block, int32_t& value);
