/*
 * Tags files with their kind and version, checks the tag on loading, and lets the camera library's
 * objects store themselves in the same archive. Writer and reader derive the signature from the
 * path alone, so both must see the same extension. The version stays in the archive for the code
 * that handles what follows. The serializer keeps no position of its own: its calls move the
 * archive on, so values must be read in the order and widths they were written.
 */
#include "workstation/base/mocap_archive.h"

#include <array>
#include <filesystem>
#include <optional>

namespace {

using Signature = std::array<char, 4>;

// What a file of this name starts with; nothing for extensions that aren't three letters long.
std::optional<Signature> SignatureOf(const std::string& file_path) {
  const std::string extension = std::filesystem::path(file_path).extension().string();
  Signature signature;
  // The extension includes its dot, so ".pt2" has four characters and the 'K' takes the dot's
  // place: "KPT2".
  if (extension.size() != signature.size()) return {};
  signature[0] = 'K';
  for (size_t i = 1; i < signature.size(); ++i) {
    const char letter = extension[i];
    signature[i] = letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 'a' + 'A') : letter;
  }
  return signature;
}

}  // namespace

void CMoCapArchive::WriteHeader(int32_t new_version) {
  version = new_version;
  if (const auto signature = SignatureOf(GetFilePath())) {
    WriteBytes(signature->data(), signature->size());
    Write<int32_t>(version);
  }
}

int32_t CMoCapArchive::ReadHeader(int32_t latest_version) {
  if (Size() == 0) throw ArchiveDataError("\"" + GetFilePath() + "\" is empty.");
  version = -1;
  const auto expected = SignatureOf(GetFilePath());
  Signature found;
  // With fewer than eight bytes left, reading a header would run into the end of the file instead
  // of answering -1.
  if (expected && BytesLeft() >= sizeof(found) + sizeof(version)) {
    ReadBytes(found.data(), found.size());
    if (found == *expected) version = Read<int32_t>();
  }
  if (version > latest_version) {
    throw ArchiveDataError("\"" + GetFilePath() +
                           "\" can't be opened: it comes from a newer version of this program.");
  }
  // Also catches a negative number behind a matching signature: -2 becomes -1, and those eight
  // bytes are read again as content.
  if (version < 0) {
    version = -1;
    Rewind();
  }
  return version;
}

void CArchiveSerializer::WriteData(const void* bytes, size_t length) {
  archive_.WriteBytes(bytes, length);
}
size_t CArchiveSerializer::ReadData(void* buffer, size_t length) {
  // Near the end it returns the smaller count that was left, where the typed reads throw.
  return archive_.ReadUpTo(buffer, length);
}
size_t CArchiveSerializer::ReadLine(char* buffer, size_t size) {
  if (size > 0) buffer[0] = '\0';
  return 0;
}

void CArchiveSerializer::WriteInt(int32_t value) { archive_.Write<int32_t>(value); }
int32_t CArchiveSerializer::ReadInt() { return archive_.Read<int32_t>(); }
void CArchiveSerializer::WriteLong(int32_t value) { archive_.Write<int32_t>(value); }
int32_t CArchiveSerializer::ReadLong() { return archive_.Read<int32_t>(); }
void CArchiveSerializer::WriteShort(int value) {
  // Two bytes are stored, so only values from -32768 to 32767 come back unchanged.
  archive_.Write<int16_t>(static_cast<int16_t>(value));
}
int CArchiveSerializer::ReadShort() { return archive_.Read<int16_t>(); }
void CArchiveSerializer::WriteDouble(double value) { archive_.Write<double>(value); }
double CArchiveSerializer::ReadDouble() { return archive_.Read<double>(); }
void CArchiveSerializer::WriteFloat(float value) { archive_.Write<float>(value); }
float CArchiveSerializer::ReadFloat() { return archive_.Read<float>(); }
void CArchiveSerializer::WriteBool(bool value) { WriteByte(value ? 1 : 0); }
bool CArchiveSerializer::ReadBool() { return ReadByte() != 0; }
void CArchiveSerializer::WriteByte(uint8_t value) { archive_.Write<uint8_t>(value); }
uint8_t CArchiveSerializer::ReadByte() { return archive_.Read<uint8_t>(); }

bool CArchiveSerializer::IsEOF() const { return archive_.BytesLeft() < sizeof(int32_t); }
