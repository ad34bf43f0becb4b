/*
 * Stores a profile behind its length in an archive and takes it out again. Reading tells the
 * layouts apart by the first one or two words, gathers exactly the profile's bytes in a serializer
 * and hands them to CalibrationProfile::Load, whose error codes become exceptions with a sentence
 * for the user.
 */
#include "workstation/calibration-engine/files/calibration_file.h"

#include <vector>

#include "workstation/base/mocap_archive.h"
#include "workstation/calibration-engine/files/calibration_profile.h"

namespace {

const char* Describe(CalibrationProfileError error) {
  switch (error) {
    case CalibrationProfileError::kTooOld:
      return CalibrationProfile::kRetiredText;
    case CalibrationProfileError::kNoProfile:
      return "The file holds no calibration.";
    default:
      return "The calibration is damaged.";
  }
}

}  // namespace

void WriteCalibration(CArchive& archive, CalibrationProfile& profile) {
  std::vector<uint8_t> stored;
  // The length comes first but is known only after saving, hence the buffer.
  CArchive buffer(&stored);
  CArchiveSerializer serializer(buffer);
  profile.Save(serializer);
  archive.WriteCount(stored.size());
  archive.WriteBytes(stored.data(), stored.size());
}

void ReadCalibration(CArchive& archive, CalibrationProfile& profile) {
  constexpr int32_t kHeader = CalibrationProfile::kHeader;
  constexpr int32_t kRetiredSize = CalibrationProfile::kRetiredSize;
  // A bare block has no length in front, so only a whole file of 8480 bytes gives it away.
  const bool is_bare_block = archive.Position() == 0 && archive.Size() == kRetiredSize;
  const auto first = archive.Read<int32_t>();
  if (is_bare_block || first == kRetiredSize) {
    throw ArchiveDataError(CalibrationProfile::kRetiredText);
  }

  Core::cSerializer serializer;
  size_t left = 0;
  if (first == kHeader) {
    // A length may have the header's value, but then the header follows.
    const auto second = archive.Read<int32_t>();
    // A profile of 35071 bytes with its length begins 35071, 35071; one without begins 35071 and
    // then its version.
    const bool is_length = second == kHeader;
    if (!is_length) serializer.WriteInt(first);
    serializer.WriteInt(second);
    // The second word is already taken from the profile, so a length of 35071 leaves 35067 bytes.
    left = is_length ? archive.CheckCount(first - int64_t{sizeof(second)}, 1) : archive.BytesLeft();
  } else {
    left = archive.CheckCount(first, 1);
  }
  std::vector<uint8_t> stored(left);
  archive.ReadBytes(stored.data(), stored.size());
  serializer.WriteData(stored.data(), stored.size());
  if (!profile.Load(serializer)) throw ArchiveDataError(Describe(profile.error_code));
}
