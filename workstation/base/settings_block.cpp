/*
 * Stores the fields of a settings page behind their version and length, or loads them from such a
 * block.
 */
#include "workstation/base/settings_block.h"

#include <vector>

void SerializeSettingsBlock(CArchive& archive, int32_t version,
                            const std::function<void(StoredSettings&)>& content) {
  std::vector<uint8_t> bytes;
  if (archive.IsStoring()) {
    // The fields go into memory first because their length has to stand in front of them.
    CArchive block(&bytes);
    StoredSettings fields(block);
    content(fields);
    block.Close();
    archive.Write<int32_t>(version);
    archive.WriteCount(bytes.size());
    archive.WriteBytes(bytes.data(), bytes.size());
    return;
  }
  if (archive.Read<int32_t>() < 1) throw ArchiveDataError("A page's settings are damaged.");
  bytes.resize(archive.ReadCount(1));
  // Takes the whole block out of the archive before any field is read, so the archive already
  // stands behind it when a field fails.
  archive.ReadBytes(bytes.data(), bytes.size());
  CArchive block(bytes, archive.GetFilePath());
  StoredSettings fields(block);
  try {
    content(fields);
  } catch (const ArchiveError& error) {
    throw SettingsBlockError(error.what());
  }
}
