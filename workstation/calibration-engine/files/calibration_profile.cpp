/*
 * Turns a profile into its stored bytes and back. Saving lists the records through ProfileWriter,
 * pads and encrypts the content and zips it behind a plain header and version; loading goes the
 * other way and ends with ProfileReader. PassSettings and PassCamera fix the order of the fields
 * for both directions, so changing them changes the format. Data that can't be read ends in a
 * LoadFailure, which Load turns into an error code, while an ArchiveDataError goes on to the
 * caller.
 */
#include "workstation/calibration-engine/files/calibration_profile.h"

#include <cmath>
#include <limits>
#include <span>

#include "camera-library/core/toolkit/serializer.h"
#include "camera-library/core/toolkit/zip_archive.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/calibration-engine/files/result_cipher.h"

namespace {

using Error = CalibrationProfileError;
using Rectangle = CameraRecord::Rectangle;
using Mask = CameraRecord::Mask;

// Goes into each saved profile. A new field needs a higher version and a condition of its own in
// the list of fields, or older profiles would be read out of step.
constexpr int32_t kVersion = 7;
constexpr int32_t kSettingsTag = 4386;
constexpr int32_t kCameraTag = 13124;
constexpr int32_t kEndMarker = 39406;
constexpr int32_t kLeftOutTag = 21862;  // behind the end, where older programs don't look
constexpr size_t kMaxRectangles = 256;
// Each camera with all its fields and rectangles, and a mask of 512 by 512 cells.
constexpr size_t kLargestContent = CalibrationProfile::kMaxRecords * (8192 + 512 * 512);
constexpr const char* kContentName = "caldata.dat";

// Ends Load with an error code.
struct LoadFailure {
  Error error;
};

void Require(bool condition, Error error) {
  if (!condition) throw LoadFailure{error};
}

// Also as the float that most numbers become.
bool IsFiniteNumber(double value) { return std::abs(value) <= std::numeric_limits<float>::max(); }

[[noreturn]] void ThrowRectangleCount() { throw ArchiveDataError("Block count out of range"); }

[[noreturn]] void ThrowNotFinite() {
  throw ArchiveDataError("The calibration has numbers that aren't finite. Calibrate again.");
}

// ProfileWriter and ProfileReader both take fields in the order in which they are stored, so that
// one list of them serves both directions. Every field has a byte that says whether it is set.

class ProfileWriter {
 public:
  // Lets the version conditions in the lists of fields hold for the writer, so it stores all
  // fields.
  static constexpr int32_t version = kVersion;

  explicit ProfileWriter(CArchive& archive) : archive_(archive) {}

  // The fold over the comma runs from left to right, so the order of the arguments is the stored
  // order.
  template <typename... Fields>
  void operator()(const Fields&... fields) {
    (Write(fields), ...);
  }

 private:
  template <typename T>
  void Write(const Property<T>& property) {
    // An int32_t takes 5 bytes when it is set, the byte 1 and the value, and a single 0 when it
    // isn't.
    WriteValue(property.IsSet());
    if (property.IsSet()) WriteValue(property.Get());
  }
  template <typename T, size_t size>
  void Write(const std::array<Property<T>, size>& properties) {
    for (const Property<T>& property : properties) Write(property);
  }
  void Write(const std::vector<Rectangle>& rectangles) {
    if (rectangles.size() > kMaxRectangles) ThrowRectangleCount();
    // The count and each rectangle get the byte of a set field, because the reader takes them as
    // properties.
    WriteValue(true);
    archive_.WriteCount(rectangles.size());
    for (const Rectangle& rectangle : rectangles) {
      WriteValue(true);
      archive_.WriteBytes(&rectangle, sizeof(rectangle));
    }
  }

  // The property's type picks the overload, so changing the type of a field also changes what is
  // stored.
  void WriteValue(bool value) { archive_.Write<uint8_t>(value ? 1 : 0); }
  void WriteValue(int32_t value) { archive_.Write<int32_t>(value); }
  void WriteValue(double value) {
    // The reader refuses the same numbers, so they must not get into a file. NaN fails the
    // comparison too, and so does 1e39, which is finite as a double but too large for a float.
    if (!IsFiniteNumber(value)) ThrowNotFinite();
    archive_.Write<double>(value);
  }
  void WriteValue(const StoredCalibration& calibration) {
    if (!HasFiniteNumbers(calibration)) ThrowNotFinite();
    // The first word takes the place of the last slot, which is a pointer in memory.
    archive_.Write<int32_t>(1);
    // Together with the word in front this makes calibration.size() bytes again.
    archive_.WriteBytes(calibration.data(), calibration.size() - sizeof(int32_t));
  }
  void WriteValue(const Mask& mask) {
    // Multiplied in 64 bits, as 65536 * 65536 would overflow 32.
    const int64_t cells = int64_t{mask.width} * mask.height;
    // The signs are checked apart from the product, since -2 by -3 would match a mask of 6 cells.
    if (mask.width < 0 || mask.height < 0 || cells != std::ssize(mask.cells)) {
      throw ArchiveDataError("A camera's mask doesn't have the size that it should have.");
    }
    for (const int32_t value : {mask.width, mask.height, mask.cell_width, mask.cell_height}) {
      WriteValue(value);
    }
    archive_.WriteBytes(mask.cells.data(), mask.cells.size());
  }

  CArchive& archive_;
};

// Checks values as it reads them. When the bytes run out, the archive's exception passes through,
// and ReadProfile turns it into kDamaged.
class ProfileReader {
 public:
  const int32_t version;

  ProfileReader(CArchive& archive, int32_t stored_version)
      : version(stored_version), archive_(archive) {}

  template <typename... Fields>
  void operator()(Fields&... fields) {
    (Read(fields), ...);
  }

 private:
  template <typename T>
  void Read(Property<T>& property) {
    // The field then stays unset, as the records are new when they are read.
    if (!ReadBool()) return;
    T value{};
    ReadValue(value);
    property.Set(std::move(value));
  }
  template <typename T, size_t size>
  void Read(std::array<Property<T>, size>& properties) {
    for (Property<T>& property : properties) Read(property);
  }
  void Read(std::vector<Rectangle>& rectangles) {
    Property<int32_t> count;
    Read(count);
    // Get throws when the count isn't set, so a missing count doesn't pass for an empty list.
    if (count.Get() < 0 || count.Get() > static_cast<int32_t>(kMaxRectangles)) {
      ThrowRectangleCount();
    }
    for (int32_t i = 0; i < count.Get(); ++i) {
      Property<Rectangle> rectangle;
      Read(rectangle);
      // An unset rectangle uses up one turn of the count but is dropped, so the list can end up
      // shorter than the count.
      if (rectangle.IsSet()) rectangles.push_back(rectangle.Get());
    }
  }

  // Only the byte 1 means true; 0 and the values from 2 up all read as false.
  bool ReadBool() { return archive_.Read<uint8_t>() == 1; }
  void ReadValue(bool& value) { value = ReadBool(); }
  void ReadValue(int32_t& value) { value = archive_.Read<int32_t>(); }
  void ReadValue(double& value) {
    value = archive_.Read<double>();
    Require(IsFiniteNumber(value), Error::kDamaged);
  }
  void ReadValue(Rectangle& value) { archive_.ReadBytes(&value, sizeof(value)); }
  void ReadValue(StoredCalibration& calibration) {
    // Skips the word that the writer puts in front. The last 4 bytes of the calibration aren't
    // stored and stay as they were initialized.
    archive_.Skip(sizeof(int32_t));
    archive_.ReadBytes(calibration.data(), calibration.size() - sizeof(int32_t));
    Require(HasFiniteNumbers(calibration), Error::kDamaged);
  }
  void ReadValue(Mask& mask) {
    for (int32_t* value : {&mask.width, &mask.height, &mask.cell_width, &mask.cell_height}) {
      ReadValue(*value);
    }
    // This must come before the conversion to unsigned numbers, where -1 by -1 would give 1 cell.
    Require(mask.width >= 0 && mask.height >= 0, Error::kDamaged);
    const uint64_t cells = uint64_t(mask.width) * uint64_t(mask.height);
    // Compared before the resize, so a damaged size can't demand more memory than there are bytes
    // left to read.
    Require(cells <= archive_.BytesLeft(), Error::kDamaged);
    mask.cells.resize(cells);
    archive_.ReadBytes(mask.cells.data(), cells);
  }

  CArchive& archive_;
};

// The two lists of fields. Record is constant for the writer.
template <typename Stream, typename Record>
void PassSettings(Stream& stream, Record& settings) {
  stream(settings.reconstruction_on, settings.residual, settings.minimum_angle,
         settings.minimum_ray_count, settings.minimum_ray_length, settings.maximum_ray_length,
         settings.edge_width, settings.reserved_2);
  // Stands in the middle because that is its place in the stored order. Profiles of version 3
  // don't have it, and it stays unset.
  if (stream.version > 3) stream(settings.reserved_1);
  stream(settings.ray_ranking_on, settings.ray_ranking, settings.volume_limits_on,
         settings.volume_limits, settings.reserved_3, settings.reserved_4);
}

template <typename Stream, typename Record>
void PassCamera(Stream& stream, Record& camera) {
  stream(camera.id, camera.revision, camera.model, camera.reserved_1, camera.width, camera.height,
         camera.exposure, camera.threshold, camera.intensity, camera.video_type, camera.frame_rate,
         camera.device_option, camera.reserved_2, camera.reserved_3, camera.ir_filter,
         camera.automatic_gain, camera.automatic_exposure, camera.high_power, camera.reserved_4);
  stream(camera.calibration_form, camera.calibration, camera.principal_point_x,
         camera.principal_point_y, camera.focal_length_x, camera.focal_length_y,
         camera.radial_distortion, camera.position, camera.orientation);
  stream(camera.blocking_rectangles, camera.blocking_mask);
  // Each condition names the last version without the field: a profile of version 5 has
  // continuous_illumination, but neither of the two fields after it.
  if (stream.version > 4) stream(camera.continuous_illumination);
  if (stream.version > 5) stream(camera.fan_off_while_recording);
  if (stream.version > 6) stream(camera.tangential_distortion);
}

template <typename Record>
Property<int32_t> CountOf(const std::vector<Record>& records) {
  Property<int32_t> count;
  if (!records.empty()) count.Set(static_cast<int32_t>(records.size()));
  // For an empty list the count is unset and Get throws here, which keeps Save from storing a
  // profile that Load would refuse.
  if (count.Get() > CalibrationProfile::kMaxRecords) {
    throw ArchiveDataError("A calibration can't have more than 256 cameras.");
  }
  return count;
}

std::vector<uint8_t> WriteContent(const CalibrationProfile& profile) {
  std::vector<uint8_t> content;
  CArchive archive(&content);
  ProfileWriter writer(archive);
  // The cameras are counted first although the settings are stored first; ReadContent relies on
  // the same order.
  writer(CountOf(profile.cameras), CountOf(profile.settings));
  for (const SettingsRecord& settings : profile.settings) {
    archive.Write<int32_t>(kSettingsTag);
    PassSettings(writer, settings);
  }
  for (const CameraRecord& camera : profile.cameras) {
    archive.Write<int32_t>(kCameraTag);
    PassCamera(writer, camera);
  }
  archive.Write<int32_t>(kEndMarker);
  // Without left-out cameras the content ends at the marker, and the reader takes the missing tag
  // for an empty list.
  if (profile.left_out.empty()) return content;
  archive.Write<int32_t>(kLeftOutTag);
  archive.WriteCount(profile.left_out.size());
  for (const int32_t id : profile.left_out) archive.Write<int32_t>(id);
  return content;
}

size_t ReadRecordCount(ProfileReader& reader) {
  Property<int32_t> count;
  reader(count);
  // Checked before the lists are resized, so a damaged count creates no more than 256 records.
  Require(count.Get() >= 1 && count.Get() <= CalibrationProfile::kMaxRecords, Error::kDamaged);
  return static_cast<size_t>(count.Get());
}

void ReadContent(std::span<const uint8_t> content, int32_t version, CalibrationProfile& profile) {
  CArchive archive(content);
  ProfileReader reader(archive, version);
  profile.cameras.resize(ReadRecordCount(reader));
  profile.settings.resize(ReadRecordCount(reader));
  for (SettingsRecord& settings : profile.settings) {
    Require(archive.Read<int32_t>() == kSettingsTag, Error::kDamaged);
    PassSettings(reader, settings);
  }
  for (CameraRecord& camera : profile.cameras) {
    Require(archive.Read<int32_t>() == kCameraTag, Error::kDamaged);
    PassCamera(reader, camera);
  }
  Require(archive.Read<int32_t>() == kEndMarker, Error::kDamaged);
  // Behind the marker there may be nothing, zeros from the padding or the tag. Only the tag starts
  // a list; all else is ignored.
  if (archive.BytesLeft() < sizeof(int32_t) || archive.Read<int32_t>() != kLeftOutTag) return;
  profile.left_out.resize(archive.ReadCount(sizeof(int32_t)));
  for (int32_t& id : profile.left_out) id = archive.Read<int32_t>();
}

// Works on a copy, because the encryption changes the content in place and Save may need the plain
// content for another try.
std::vector<uint8_t> Pack(std::vector<uint8_t> content) {
  EncryptProfile(content);
  Core::cSerializer no_archive, entry;
  entry.WriteData(content.data(), content.size());

  std::vector<uint8_t> stored;
  CArchive archive(&stored);
  CArchiveSerializer output(archive);
  // Header and version stay outside the encrypted entry, so ReadProfile can check them before it
  // unpacks anything.
  output.WriteInt(CalibrationProfile::kHeader);
  output.WriteInt(kVersion);
  // ReadProfile gives the same limit to the unzipping, so larger content is refused here rather
  // than when it is loaded.
  if (content.size() > kLargestContent ||
      !Core::WriteFileToZip(kContentName, no_archive, output, entry)) {
    throw ArchiveDataError("The calibration is too large to be saved.");
  }
  return stored;
}

// Readers take a profile of that size, or a file that holds it behind its length, for the retired
// format.
bool LooksRetired(size_t stored_size) {
  // The sizes are 8480 and 8476; with 4 bytes of length in front, the latter makes a file of 8480.
  return stored_size == CalibrationProfile::kRetiredSize ||
         stored_size + sizeof(int32_t) == CalibrationProfile::kRetiredSize;
}

CalibrationProfile ReadProfile(Core::cSerializer& input) {
  if (input.Size() == CalibrationProfile::kRetiredSize) {
    throw ArchiveDataError(CalibrationProfile::kRetiredText);
  }
  Require(input.ReadInt() == CalibrationProfile::kHeader, Error::kNoProfile);
  const int32_t version = input.ReadInt();
  // Versions from 3 up pass, and one above 7 is read with the fields of version 7.
  Require(version > 2, Error::kTooOld);

  std::vector<uint8_t> content;
  CArchive archive(&content);
  CArchiveSerializer entry(archive);
  Require(Core::ReadFileFromZip(kContentName, input, entry, kLargestContent) && !content.empty(),
          Error::kNoContent);
  DecryptProfile(content);

  // Filled apart from the caller's profile, so a failure halfway leaves the caller's records
  // alone.
  CalibrationProfile profile;
  try {
    ReadContent(content, version, profile);
  } catch (const ArchiveEndError&) {
    // The entry could be unpacked but ends before the records that it announces, so it counts as
    // damage and not as a file that is too short.
    throw LoadFailure{Error::kDamaged};
  }
  return profile;
}

}  // namespace

bool CalibrationProfile::Load(Core::cSerializer& input) {
  try {
    *this = ReadProfile(input);
  } catch (const LoadFailure& failure) {
    // Only the code changes here. On success the assignment above brings kNone along with the new
    // records, which also clears the error of an earlier call.
    error_code = failure.error;
  }
  return error_code == Error::kNone;
}

void CalibrationProfile::Save(Core::cSerializer& output) {
  std::vector<uint8_t> content = WriteContent(*this);
  // Rounds up to a multiple of 8: 13 bytes give 20 / 8 * 8 = 16, and 16 stay 16.
  content.resize((content.size() + 7) / 8 * 8);
  std::vector<uint8_t> stored = Pack(content);
  // Another 8 bytes change the stored size. It must be neither of the two retired sizes, or a good
  // profile would be rejected when it is read.
  while (LooksRetired(stored.size())) {
    content.resize(content.size() + 8);  // zeros at the end say nothing
    stored = Pack(content);
  }
  // Output is touched only now, after the steps that refuse a profile, so a refused one leaves
  // nothing behind in it.
  output.WriteData(stored.data(), stored.size());
  error_code = Error::kNone;
}
