/*
 * Turns a calibration file into its plain content and such content back into a file. Unpacking
 * steps over two integers, takes the third as the version, reads one entry from the zip behind it
 * and deciphers that. Packing goes the other way and writes the same layout. Both rely on the
 * first byte of the content being the version.
 */
#include "tools/mutate-inputs/packed_calibration.h"

#include <algorithm>

#include "camera-library/core/toolkit/serializer.h"
#include "camera-library/core/toolkit/zip_archive.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/calibration-engine/files/calibration_profile.h"
#include "workstation/calibration-engine/files/result_cipher.h"

namespace {

constexpr const char* kContentName = "caldata.dat";

}  // namespace

InputBytes UnpackCalibration(const InputBytes& file) {
  CArchive archive(file);
  archive.Skip(2 * sizeof(int32_t));  // the length and the header
  const auto version = archive.Read<int32_t>();
  Core::cSerializer zip;
  zip.WriteData(&file[archive.Position()], archive.BytesLeft());
  InputBytes content;
  CArchive output(&content);
  CArchiveSerializer entry(output);
  // The entry is written through output into content, so content is filled only once this call has
  // returned.
  if (!Core::ReadFileFromZip(kContentName, zip, entry)) throw ArchiveDataError("no content");
  DecryptProfile(content);
  // Only the low byte of the version is kept: 258 comes back as 2.
  content.insert(content.begin(), static_cast<uint8_t>(version));
  return content;
}

InputBytes PackCalibration(const InputBytes& content) {
  // Drops the version byte. Empty content has none, and one step on from its beginning would lie
  // behind its end.
  InputBytes plain(content.begin() + (content.empty() ? 0 : 1), content.end());
  // Rounds up to whole blocks of 8 bytes and to at least one block, filling with zeros: 0 bytes
  // become 8, and 9 become 16.
  plain.resize(std::max<size_t>((plain.size() + 7) / 8 * 8, 8));
  EncryptProfile(plain);
  Core::cSerializer no_archive, entry;
  entry.WriteData(plain.data(), plain.size());

  InputBytes profile;
  CArchive archive(&profile);
  CArchiveSerializer output(archive);
  output.WriteInt(CalibrationProfile::kHeader);
  output.WriteInt(content.empty() ? 0 : content.front());
  Core::WriteFileToZip(kContentName, no_archive, output, entry);

  InputBytes file;
  CArchive whole(&file);
  whole.WriteCount(profile.size());
  whole.WriteBytes(profile.data(), profile.size());
  return file;
}
