#include "workstation/base/settings_block.h"

#include <vector>

void SerializeSettingsBlock(CArchive& archive, int32_t version,
                            const std::function<void(CArchive&, int32_t)>& content) {
  std::vector<uint8_t> bytes;
  if (archive.IsStoring()) {
    CArchive block(&bytes);
    content(block, version);
    block.Close();
    archive.Write<int32_t>(version);
    archive.WriteCount(bytes.size());
    archive.WriteBytes(bytes.data(), bytes.size());
    return;
  }
  const auto stored_version = archive.Read<int32_t>();
  if (stored_version < 1) throw ArchiveDataError("A page's settings are damaged.");
  bytes.resize(archive.ReadCount(1));
  archive.ReadBytes(bytes.data(), bytes.size());
  CArchive block(bytes, archive.GetFilePath());
  content(block, stored_version);
}
