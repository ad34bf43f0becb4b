#include "workstation/calibration-engine/files/calibration_file.h"

#include <vector>

#include "workstation/base/mocap_archive.h"
#include "workstation/calibration-engine/files/calibration_profile.h"

namespace {

enum class Layout { kWithLength, kProfileOnly, kRetired };

// Of a whole file. Leaves the archive at its first byte.
Layout FindLayout(CArchive& archive) {
  const auto first = archive.Read<int32_t>();
  const auto second = archive.Read<int32_t>();
  const auto size = archive.Size();
  archive.Rewind();
  constexpr int32_t kRetiredSize = CalibrationProfile::kRetiredSize;
  if (size == kRetiredSize || first == kRetiredSize) return Layout::kRetired;
  // A length may have the header's value, but then the header follows.
  const bool starts_with_header = first == CalibrationProfile::kHeader && second != first;
  return starts_with_header ? Layout::kProfileOnly : Layout::kWithLength;
}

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
  CArchive buffer(&stored);
  CArchiveSerializer serializer(buffer);
  profile.Save(serializer);
  archive.WriteCount(stored.size());
  archive.WriteBytes(stored.data(), stored.size());
}

void ReadCalibration(CArchive& archive, CalibrationProfile& profile) {
  const Layout layout = archive.Position() == 0 ? FindLayout(archive) : Layout::kWithLength;
  if (layout == Layout::kRetired) throw ArchiveDataError(CalibrationProfile::kRetiredText);
  const size_t length = layout == Layout::kWithLength ? archive.ReadCount(1)
                                                      : static_cast<size_t>(archive.BytesLeft());

  std::vector<uint8_t> stored(length);
  archive.ReadBytes(stored.data(), length);
  Core::cSerializer serializer;
  serializer.WriteData(stored.data(), length);
  if (!profile.Load(serializer)) throw ArchiveDataError(Describe(profile.error_code));
}
