/*
 * Checks that a calibration profile survives saving and loading, that its stored bytes keep one
 * layout, and that content breaking the format is refused. Store and Load take the whole path
 * through the profile's own methods. Unwrap and Wrap undo and redo the header, the zip archive and
 * the cipher, so that a test can read or change the plain content in between. Several tests start
 * from one sample profile and damage a copy of its bytes or fields. A failed load must leave the
 * cameras and settings of its target as they were.
 */
#include "workstation/calibration-engine/files/calibration_profile.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <string>

#include "camera-library/core/toolkit/serializer.h"
#include "camera-library/core/toolkit/zip_archive.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/calibration-engine/files/result_cipher.h"

namespace {

using ::testing::ElementsAre;
using Data = std::vector<uint8_t>;
using Error = CalibrationProfileError;

// One camera carries a stored calibration and the other one separate numbers, so both forms are
// saved and compared. Fields not named here stay unset, which lets the tests tell an unset field
// from one set to zero or false. The mask's numbers must agree with its cells: 3 x 2 makes the six
// bytes at its end.
CalibrationProfile MakeProfile() {
  CalibrationProfile profile;
  profile.settings.resize(1);
  profile.settings[0].residual.Set(0.01);
  profile.settings[0].reserved_1[1].Set(0.5);
  profile.settings[0].volume_limits[5].Set(2.5);
  profile.cameras.resize(2);
  CameraRecord& from_result = profile.cameras[0];
  from_result.id.Set(1234);
  from_result.ir_filter.Set(false);
  from_result.continuous_illumination.Set(true);
  from_result.calibration_form.Set(CameraRecord::kFromResult);
  CALIB_RESULT result{};
  // K becomes 0.5, 1.5 and so on up to 8.5. The test of damaged content finds the 3.5 by its
  // bytes, so other numbers here need a change there too.
  std::iota(result.K, result.K + 9, 0.5F);
  result.iWandPoints = 77;
  StoredCalibration stored;
  ToStored(result, stored);
  from_result.calibration.Set(stored);
  CameraRecord& from_parts = profile.cameras[1];
  from_parts.calibration_form.Set(CameraRecord::kFromParts);
  from_parts.focal_length_x.Set(700.125);
  from_parts.tangential_distortion[1].Set(-1e-5);
  from_parts.orientation[8].Set(-1);
  from_parts.blocking_rectangles = {{1, 2, 3, 4}, {-5, 6, 7, 8}};
  from_parts.blocking_mask.Set({3, 2, 16, 8, {0, 1, 0, 0, 1, 1}});
  return profile;
}

// The profile is passed by value, so saving can't touch the caller's and a const sample can be
// handed in.
Data Store(CalibrationProfile profile) {
  Data stored;
  CArchive archive(&stored);
  CArchiveSerializer serializer(archive);
  profile.Save(serializer);
  return stored;
}

void Fill(Core::cSerializer& serializer, std::span<const uint8_t> bytes) {
  serializer.WriteData(bytes.data(), bytes.size());
}

bool Load(std::span<const uint8_t> stored, CalibrationProfile& profile) {
  Core::cSerializer serializer;
  Fill(serializer, stored);
  return profile.Load(serializer);
}

// The deciphered content of a stored profile, and back.
Data Unwrap(std::span<const uint8_t> stored) {
  Core::cSerializer zip;
  // The two 32-bit numbers of the header take 8 bytes, and the zip archive starts behind them.
  Fill(zip, stored.subspan(8));
  Data content;
  CArchive archive(&content);
  CArchiveSerializer entry(archive);
  EXPECT_TRUE(Core::ReadFileFromZip("caldata.dat", zip, entry));
  DecryptProfile(content);
  return content;
}

// The cipher works on whole blocks of 8 bytes, so the content is first filled up with zeros: 13
// bytes become 16, while 16 stay 16. Because the cipher and the archive are made properly here,
// older or damaged content gets as far as the profile's own reader.
Data Wrap(int32_t version, Data content) {
  content.resize((content.size() + 7) / 8 * 8);
  EncryptProfile(content);
  Core::cSerializer no_archive, entry;
  Fill(entry, content);
  Data stored;
  CArchive archive(&stored);
  CArchiveSerializer serializer(archive);
  serializer.WriteInt(35071);
  serializer.WriteInt(version);
  EXPECT_TRUE(Core::WriteFileToZip("caldata.dat", no_archive, serializer, entry));
  return stored;
}

TEST(CalibrationProfile, KeepsWhatIsSetAndWhatIsNot) {
  const CalibrationProfile profile = MakeProfile();
  CalibrationProfile loaded;
  ASSERT_TRUE(Load(Store(profile), loaded));
  EXPECT_EQ(loaded.cameras, profile.cameras);
  EXPECT_EQ(loaded.settings, profile.settings);
  // The second camera never got an id. Reading it must throw instead of giving a default such as
  // 0.
  EXPECT_THROW(loaded.cameras[1].id.Get(), ArchiveDataError);
}

// Reads set values of one type.
template <typename T>
std::vector<T> Values(CArchive& content, int count) {
  std::vector<T> values;
  for (int i = 0; i < count; ++i) {
    // A set field is one byte of 1 and then its value, so an int32_t takes 5 bytes and a double 9.
    // An unset field is a single byte, which is why the tests skip one byte for each.
    EXPECT_EQ(content.Read<uint8_t>(), 1);
    values.push_back(content.Read<T>());
  }
  return values;
}

// Numbers the fields within a record, so that a swapped pair shows up as a wrong number at its
// place. The content is read strictly from front to back: each skip must match the bytes in
// between, or everything behind it shifts. A changed order or width would make profiles that are
// already stored unreadable.
TEST(CalibrationProfile, StoresItsFieldsInAFixedOrder) {
  CalibrationProfile profile;
  profile.settings.resize(1);
  SettingsRecord& settings = profile.settings[0];
  settings.reconstruction_on.Set(true);
  settings.residual.Set(1);
  settings.minimum_angle.Set(2);
  settings.minimum_ray_count.Set(3);
  settings.minimum_ray_length.Set(4);
  settings.maximum_ray_length.Set(5);
  settings.edge_width.Set(6);
  settings.ray_ranking.Set(11);

  profile.cameras.resize(1);
  CameraRecord& camera = profile.cameras[0];
  int32_t number = 1;
  // These fields get 1 to 14 in the order in which they are stored, so the check below can read
  // them back as one run.
  for (auto* field :
       {&camera.id, &camera.revision, &camera.model, &camera.reserved_1, &camera.width,
        &camera.height, &camera.exposure, &camera.threshold, &camera.intensity, &camera.video_type,
        &camera.frame_rate, &camera.device_option, &camera.reserved_2, &camera.reserved_3}) {
    field->Set(number++);
  }
  for (auto* field : {&camera.ir_filter, &camera.automatic_gain, &camera.automatic_exposure,
                      &camera.high_power}) {
    field->Set(true);
  }
  camera.calibration_form.Set(0);
  camera.calibration.Set({17});
  camera.principal_point_x.Set(24);
  camera.principal_point_y.Set(25);
  camera.focal_length_x.Set(26);
  camera.focal_length_y.Set(27);
  for (size_t i = 0; i < 3; ++i) camera.radial_distortion[i].Set(28. + static_cast<double>(i));
  for (size_t i = 0; i < 3; ++i) camera.position[i].Set(32. + static_cast<double>(i));
  camera.blocking_rectangles = {{1, 2, 3, 4}};
  camera.blocking_mask.Set({1, 2, 3, 4, {5, 6}});
  camera.continuous_illumination.Set(true);
  camera.tangential_distortion[0].Set(31);

  const Data bytes = Unwrap(Store(profile));
  CArchive content(bytes);
  // The number of cameras and the number of settings records stand in front with 5 bytes each, so
  // the first record starts at byte 10.
  EXPECT_THAT(Values<int32_t>(content, 2), ElementsAre(1, 1));

  EXPECT_EQ(content.Read<int32_t>(), 4386);
  EXPECT_THAT(Values<uint8_t>(content, 1), ElementsAre(1));
  EXPECT_THAT(Values<double>(content, 2), ElementsAre(1, 2));
  EXPECT_THAT(Values<int32_t>(content, 1), ElementsAre(3));
  EXPECT_THAT(Values<double>(content, 2), ElementsAre(4, 5));
  EXPECT_THAT(Values<int32_t>(content, 1), ElementsAre(6));
  // Five unset fields, one byte each, lie between the edge width and the ray ranking.
  content.Skip(5);
  EXPECT_THAT(Values<int32_t>(content, 1), ElementsAre(11));
  content.Skip(10);

  EXPECT_EQ(content.Read<int32_t>(), 13124);
  EXPECT_THAT(Values<int32_t>(content, 14),
              ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14));
  EXPECT_THAT(Values<uint8_t>(content, 4), ElementsAre(1, 1, 1, 1));
  content.Skip(1);
  EXPECT_THAT(Values<int32_t>(content, 1), ElementsAre(0));
  // The calibration stands behind its flag and four more bytes, without its last slot.
  EXPECT_THAT(Values<int32_t>(content, 1), ElementsAre(1));
  EXPECT_EQ(content.Read<int32_t>(), 17);
  // Of the calibration's 172 bytes, the last 4 aren't stored and the first 4 were just read as 17,
  // which leaves 164.
  content.Skip(172 - 8);
  // The 31 is missing from this run because the tangential distortion is stored near the record's
  // end, behind the mask.
  EXPECT_THAT(Values<double>(content, 10), ElementsAre(24, 25, 26, 27, 28, 29, 30, 32, 33, 34));
  // The nine unset entries of the orientation.
  content.Skip(9);
  EXPECT_THAT(Values<int32_t>(content, 2), ElementsAre(1, 1));  // the count and the left edge
  content.Skip(12);
  EXPECT_THAT(Values<int32_t>(content, 1), ElementsAre(1));
  // The mask's three other numbers and its two cells.
  content.Skip(12 + 2);
  EXPECT_THAT(Values<uint8_t>(content, 1), ElementsAre(1));
  content.Skip(1);
  EXPECT_THAT(Values<double>(content, 1), ElementsAre(31));
  content.Skip(1);
  EXPECT_EQ(content.Read<int32_t>(), 39406);
}

// Gives the size of the data when the part isn't in it, so callers must look for bytes that they
// know to be there.
size_t Find(const Data& data, const Data& part) {
  return static_cast<size_t>(std::ranges::search(data, part).begin() - data.begin());
}

// Makes older content by cutting out the fields that a version doesn't have. Counting bytes is
// enough because these fields are unset and take one byte each; a field set here would have to be
// cut together with its value. Loading must leave the missing fields unset, or the comparison with
// the profile fails.
TEST(CalibrationProfile, ReadsOlderVersions) {
  CalibrationProfile profile;
  profile.cameras.resize(1);
  profile.cameras[0].id.Set(5);
  profile.settings.resize(1);
  profile.settings[0].edge_width.Set(15);
  const Data content = Unwrap(Store(profile));
  // These four bytes are 39406 in little-endian order, the mark that follows the camera's last
  // field.
  const auto end = content.begin() + static_cast<int>(Find(content, {0xEE, 0x99, 0, 0}));
  // This is byte 27: 10 bytes for the two counts, 4 for the record's mark, 6 unset fields, 5 for
  // the edge width that is set and 2 more unset fields. The two bytes from here on are the fields
  // that version 3 lacks.
  const auto second_settings_part = content.begin() + 10 + 4 + 6 + 5 + 2;
  struct Case {
    int32_t version;
    int fields_missing_at_end;
    int fields_missing_in_settings;
  };
  // Version 3 loses bytes 27 and 28 and the four bytes in front of the end mark, so its content is
  // 6 bytes shorter. Wrap then fills it up to whole cipher blocks again.
  for (const Case& c : {Case{3, 4, 2}, Case{4, 4, 0}, Case{5, 3, 0}, Case{6, 2, 0}}) {
    SCOPED_TRACE(c.version);
    Data older(content.begin(), second_settings_part);
    older.insert(older.end(), second_settings_part + c.fields_missing_in_settings,
                 end - c.fields_missing_at_end);
    older.insert(older.end(), end, content.end());
    CalibrationProfile loaded;
    ASSERT_TRUE(Load(Wrap(c.version, older), loaded));
    EXPECT_EQ(loaded.cameras, profile.cameras);
    EXPECT_EQ(loaded.settings, profile.settings);
  }
}

// The first cases damage the stored form. The later ones change the plain content, which is then
// enciphered and zipped properly, so that only the checks on the content itself can refuse it. The
// target starts out as the old profile, so a load that stops halfway and keeps its changes would
// show in the comparison.
TEST(CalibrationProfile, SaysWhyItCannotLoadAndStaysAsItWas) {
  const CalibrationProfile old_profile = MakeProfile();
  const Data stored = Store(old_profile);
  const Data content = Unwrap(stored);
  const auto with = [](Data data, size_t position, uint8_t byte) {
    data[position] = byte;
    return data;
  };
  // With another number in the place of the first that has this value.
  const auto with_number = [&](auto value, auto number) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(&value);
    const auto* const others = reinterpret_cast<const uint8_t*>(&number);
    Data data = content;
    // The search goes by bytes, so the value must have the type in which it is stored: 3.5F finds
    // a float of the calibration, and 700.125 finds the focal length, which is a double.
    const auto found = std::search(data.begin(), data.end(), bytes, bytes + sizeof(value));
    EXPECT_NE(found, data.end()) << value;
    // When nothing was found, the distance to the end is 0 and nothing is copied, so the
    // expectation above can report it without a write past the data.
    std::copy_n(others, std::min<size_t>(sizeof(number), data.end() - found), found);
    return Wrap(7, data);
  };
  // The width 3, the height 2 and the low byte of 16 mark the start of the mask. The byte at
  // offset 3 is the highest one of the width: 0x7F makes it 0x7F000003, more than two billion, and
  // 0xFF makes it negative.
  const size_t mask = Find(content, {3, 0, 0, 0, 2, 0, 0, 0, 16});
  struct Case {
    const char* name;
    Data stored;
    Error error;
  };
  // In the content, byte 1 is the low byte of the camera count, byte 6 that of the settings count,
  // and byte 10 starts the first record's mark. Bytes 1 and 2 both set to 1 give 256 + 1 = 257
  // cameras. The content is cut by 16 bytes, two whole cipher blocks, so Wrap puts no zeros in
  // their place.
  const Case cases[] = {
      {"no data", {}, Error::kNoProfile},
      {"wrong header", with(stored, 0, 1), Error::kNoProfile},
      {"version 2", with(stored, 4, 2), Error::kTooOld},
      {"cut zip", Data(stored.begin(), stored.end() - 30), Error::kNoContent},
      {"no cameras", Wrap(7, with(content, 1, 0)), Error::kDamaged},
      {"257 cameras", Wrap(7, with(with(content, 1, 1), 2, 1)), Error::kDamaged},
      {"no settings", Wrap(7, with(content, 6, 0)), Error::kDamaged},
      {"wrong tag", Wrap(7, with(content, 10, 0)), Error::kDamaged},
      {"mask larger than the file", Wrap(7, with(content, mask + 3, 0x7F)), Error::kDamaged},
      {"mask of negative width", Wrap(7, with(content, mask + 3, 0xFF)), Error::kDamaged},
      {"cut content", Wrap(7, Data(content.begin(), content.end() - 16)), Error::kDamaged},
      {"result without a place", with_number(3.5F, std::nanf("")), Error::kDamaged},
      {"part that is no number", with_number(700.125, std::nan("")), Error::kDamaged},
      {"part too large for a float", with_number(700.125, 1e300), Error::kDamaged},
      {"endless setting", with_number(0.01, double{INFINITY}), Error::kDamaged},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    CalibrationProfile profile = old_profile;
    EXPECT_FALSE(Load(c.stored, profile));
    EXPECT_EQ(profile.error_code, c.error);
    EXPECT_EQ(profile.cameras, old_profile.cameras);
    EXPECT_EQ(profile.settings, old_profile.settings);
  }
}

// Nobody reads what stands behind a profile's end, and it packs a thousand times smaller.
TEST(CalibrationProfile, RefusesMoreContentThanAnyProfileHas) {
  const Data content = [] {
    Data plain = Unwrap(Store(MakeProfile()));
    EncryptProfile(plain);
    return plain;
  }();
  for (const int megabytes : {1, 70}) {
    Core::cSerializer no_archive, entry, stored;
    Fill(entry, content);
    // One MiB is a multiple of 8, so the padded content still consists of whole cipher blocks and
    // only its length can be a reason to refuse it.
    const Data padding(1 << 20);
    for (int i = 0; i < megabytes; ++i) Fill(entry, padding);
    stored.WriteInt(35071);
    stored.WriteInt(7);
    ASSERT_TRUE(Core::WriteFileToZip("caldata.dat", no_archive, stored, entry));
    // One MiB of padding must load and 70 must not, so the limit has to lie between them.
    EXPECT_EQ(CalibrationProfile().Load(stored), megabytes == 1) << megabytes;
  }
}

// Covers the cases that throw instead of returning false. The sample is made anew after each
// change, because an earlier fault would otherwise carry over and could be the one that throws.
TEST(CalibrationProfile, RefusesWhatNoProfileCanHold) {
  const auto message = [](auto action) -> std::string {
    try {
      action();
    } catch (const ArchiveDataError& error) {
      return error.what();
    }
    return "nothing thrown";
  };
  CalibrationProfile profile = MakeProfile();
  // A file of this length counts as the retired format, so it throws this message, while other
  // data without the right header makes Load return false.
  EXPECT_EQ(message([&] { Load(Data(8480), profile); }),
            "This calibration file is not longer supported. Please recalibrate");
  profile.cameras[0].blocking_rectangles.resize(257);
  EXPECT_EQ(message([&] { Store(profile); }), "Block count out of range");
  profile = MakeProfile();
  profile.settings.clear();
  EXPECT_EQ(message([&] { Store(profile); }), "Accessing uninitialized property");
  profile = MakeProfile();
  profile.cameras.resize(257);
  EXPECT_NE(message([&] { Store(profile); }), "nothing thrown");
  // As a double, 1e39 is finite, but it is above the largest float, about 3.4e38, so it must be
  // refused like the other two.
  for (const double number : {std::nan(""), std::numeric_limits<double>::infinity(), 1e39}) {
    profile = MakeProfile();
    profile.cameras[0].position[1].Set(number);
    EXPECT_THAT(message([&] { Store(profile); }), testing::HasSubstr("aren't finite")) << number;
  }
  profile = MakeProfile();
  StoredCalibration calibration{};
  // Four bytes of 0xFF, read as a float, are a NaN.
  std::ranges::fill(calibration, 0xFF);
  profile.cameras[0].calibration.Set(calibration);
  EXPECT_THAT(message([&] { Store(profile); }), testing::HasSubstr("aren't finite"));
}

// Grows the mask in steps of 50 cells and checks that no stored size hits the length by which the
// retired format is told. The fixed seed gives the same cells in each run.
TEST(CalibrationProfile, IsNeverAsLongAsTheRetiredFormat) {
  std::mt19937 random(1);
  Data cells(3800);
  std::ranges::generate(cells, random);
  CalibrationProfile profile = MakeProfile();
  size_t shortest = SIZE_MAX;
  size_t longest = 0;
  for (int32_t count = 14'000; count < 24'000; count += 50) {
    // The first 3800 cells stay random, and the resize adds zeros behind them. The mask is count
    // cells wide and one high, so the number of cells must follow the count.
    cells.resize(static_cast<size_t>(count));
    profile.cameras[0].blocking_mask.Set({count, 1, 1, 1, cells});
    const size_t size = Store(profile).size();
    EXPECT_NE(size, 8480u);
    EXPECT_NE(size, 8480u - 4);  // in a file, its length stands in front of it
    shortest = std::min(shortest, size);
    longest = std::max(longest, size);
  }
  // Shows that the sizes lay on both sides of the forbidden length. Without this, the loop could
  // pass without coming near it.
  EXPECT_LT(shortest, 8476u);
  EXPECT_GT(longest, 8480u);
  CalibrationProfile loaded;
  EXPECT_TRUE(Load(Store(profile), loaded));
}

// For the address sanitizer: turned bits and noise, in the stored form and below its zip archive
// and cipher, where no checksum protects the reader.
TEST(CalibrationProfile, SurvivesDamage) {
  std::mt19937 random(1);
  const CalibrationProfile old_profile = MakeProfile();
  const Data stored = Store(old_profile);
  const Data content = Unwrap(stored);
  for (int i = 0; i < 1000; ++i) {
    // Every fourth round damages the stored form, with its header and archive; the others damage
    // the plain content and wrap it properly.
    Data damaged = i % 4 == 0 ? stored : content;
    if (i % 4 == 1) {
      // Keeps the two counts in the first 10 bytes. Behind them each byte becomes 0 or 1, the
      // values that the flag of a field can have.
      std::generate(damaged.begin() + 10, damaged.end(), [&] { return random() % 2; });
    } else {
      // Turns one to three bits: round 2, for example, turns 1 + 2 % 3 = 3.
      for (int bit = 0; bit < 1 + i % 3; ++bit)
        damaged[random() % damaged.size()] ^= 1 << random() % 8;
    }
    CalibrationProfile profile = old_profile;
    // Stays false when Load throws, so a refusal of either kind must leave the old cameras and
    // settings in place.
    bool loaded = false;
    try {
      loaded = Load(i % 4 == 0 ? damaged : Wrap(7, damaged), profile);
    } catch (const ArchiveError&) {
    }
    if (!loaded) {
      ASSERT_EQ(profile.cameras, old_profile.cameras);
      ASSERT_EQ(profile.settings, old_profile.settings);
    }
  }
}

}  // namespace
