/*
 * Tests that profiles survive writing and reading, with and without a length, alone or between
 * other data, and that unreadable data gives the right sentence. ProfileForFile builds a small
 * profile; Write, Read and MessageFor work on bytes in memory, so that a test can cut or change
 * them in between.
 */
#include "workstation/calibration-engine/files/calibration_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <Eigen/Geometry>
#include <cstdlib>
#include <random>
#include <string>

#include "workstation/base/archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/calibration-engine/files/calibration_profile.h"

namespace {

using Data = std::vector<uint8_t>;

// Has one record of each kind, because a profile without cameras or settings can't be saved.
CalibrationProfile ProfileForFile(const CALIB_RESULT& result = {}) {
  CalibrationProfile profile;
  profile.settings.resize(1);
  profile.cameras.resize(1);
  profile.cameras[0].id.Set(1234);
  StoredCalibration stored;
  ToStored(result, stored);
  profile.cameras[0].calibration.Set(stored);
  return profile;
}

// Takes a copy, since WriteCalibration needs a profile that it may change.
Data Write(CalibrationProfile profile) {
  Data file;
  CArchive archive(&file);
  WriteCalibration(archive, profile);
  return file;
}

CalibrationProfile Read(std::span<const uint8_t> file) {
  CArchive archive(file);
  CalibrationProfile profile;
  ReadCalibration(archive, profile);
  return profile;
}

std::string MessageFor(std::span<const uint8_t> file) {
  try {
    Read(file);
  } catch (const ArchiveError& error) {
    return error.what();
  }
  // Differs from the expected sentences, so a read that succeeds by mistake fails the test.
  return "no error";
}

Eigen::Vector2f Project(const CALIB_RESULT& camera, const Eigen::Vector3f& point) {
  using Matrix = Eigen::Map<const Eigen::Matrix3f>;
  // Moves the point into the camera's axes; K and the division by the third coordinate then give
  // pixels.
  const Eigen::Vector3f seen =
      Matrix(camera.R) * (point - Eigen::Map<const Eigen::Vector3f>(camera.C));
  return (Matrix(camera.K) * seen).hnormalized();
}

TEST(CalibrationFile, CamerasSeeTheSameAfterReloading) {
  CALIB_RESULT camera{};
  const Eigen::Quaternionf rotation(Eigen::AngleAxisf(0.7F, Eigen::Vector3f(1, 2, 3).normalized()));
  // K and -K project alike, since the division cancels the sign. This one has focal lengths of 700
  // and 701 and its principal point at (320, 240).
  Eigen::Map<Eigen::Matrix3f>(camera.K) << -700, 0.1F, -320, 0, -701, -240, 0, 0, -1;
  Eigen::Map<Eigen::Matrix3f>(camera.R) = rotation.toRotationMatrix();
  // Puts the world's origin at -(0.1, 0.2, 4) in the camera's axes, well away from the plane where
  // the division would fail.
  Eigen::Map<Eigen::Vector3f>(camera.C) = rotation.conjugate() * Eigen::Vector3f(0.1F, 0.2F, 4);
  const TestFolder folder;
  {
    // The braces end the writing archive and its file before the same path is opened for reading.
    SafeFile file(folder / "studio.cal");
    CArchive archive(file);
    CalibrationProfile profile = ProfileForFile(camera);
    WriteCalibration(archive, profile);
    file.Commit();
  }
  CArchive archive(folder / "studio.cal", CArchive::load);
  CalibrationProfile loaded;
  ReadCalibration(archive, loaded);
  const CALIB_RESULT reloaded = FromStored(loaded.cameras[0].calibration.Get());
  const Eigen::Vector3f point(0.3F, -0.2F, 0.1F);
  EXPECT_LT((Project(reloaded, point) - Project(camera, point)).norm(), 0.01);
  // Without this, two projections that are both zero would pass as equal.
  EXPECT_GT(Project(reloaded, point).norm(), 1);
}

TEST(CalibrationFile, HoldsAZipArchiveThatOtherProgramsAccept) {
  if (std::system("command -v unzip >/dev/null") != 0) GTEST_SKIP() << "needs unzip";
  const TestFolder folder;
  const Data file = Write(ProfileForFile());
  // The zip archive starts after 12 bytes: length, header and version with 4 bytes each.
  WriteContent(folder / "inner.zip", std::string(file.begin() + 12, file.end()));
  EXPECT_EQ(std::system(("unzip -t '" + folder / "inner.zip" + "' >/dev/null").c_str()), 0);
}

TEST(CalibrationFile, ReadsAProfileWithoutItsLength) {
  const Data file = Write(ProfileForFile());
  EXPECT_EQ(Read(std::span(file).subspan(4)).cameras, ProfileForFile().cameras);
}

// 35071 is also the first word of a profile.
TEST(CalibrationFile, ReadsAProfileWhoseLengthLooksLikeAHeader) {
  // Random cells don't compress, so the file grows with the mask. The fixed seed gives the same
  // cells in each run.
  std::mt19937 random(1);
  Data cells(34'600);
  std::ranges::generate(cells, random);
  CalibrationProfile profile = ProfileForFile();
  Data file;
  do {
    cells.push_back(0);
    profile.cameras[0].blocking_mask.Set({static_cast<int32_t>(cells.size()), 1, 1, 1, cells});
    file = Write(profile);
  } while (file.size() < 4 + 35'071);
  // The loop stops at 35075 bytes or more; this makes sure that it hit the size exactly and that
  // the length really is 35071.
  ASSERT_EQ(file.size(), 4u + 35'071u);
  EXPECT_EQ(Read(file).cameras, profile.cameras);
}

TEST(CalibrationFile, StandsAloneOrInsideAnotherFile) {
  Data file;
  CArchive writer(&file);
  CalibrationProfile profile = ProfileForFile();
  // The number in front moves the profile away from position 0, and the one behind shows that
  // reading stops right at the profile's end.
  writer.Write<int32_t>(1);
  WriteCalibration(writer, profile);
  writer.Write<int32_t>(2);

  CArchive reader(file);
  EXPECT_EQ(reader.Read<int32_t>(), 1);
  CalibrationProfile loaded;
  ReadCalibration(reader, loaded);
  EXPECT_EQ(loaded.cameras, profile.cameras);
  EXPECT_EQ(reader.Read<int32_t>(), 2);
}

TEST(CalibrationFile, SaysWhatIsWrongWithAFile) {
  const std::string retired = "This calibration file is not longer supported. Please recalibrate";
  Data with_length(4 + 8480);
  // With the low byte first, 0x20 and 0x21 make 0x2120, which is 8480.
  with_length[0] = 0x20;
  with_length[1] = 0x21;
  EXPECT_EQ(MessageFor(Data(8480, 7)), retired);
  EXPECT_EQ(MessageFor(with_length), retired);

  Data old_version = Write(ProfileForFile());
  Data no_profile = old_version;
  Data damaged = old_version;
  // Byte 4 begins the header, byte 8 the version, and byte 100 lies behind both in the zip
  // archive. Version 2 is the last one that is refused as too old.
  old_version[8] = 2;
  no_profile[4] ^= 1;
  damaged[100] ^= 1;
  EXPECT_EQ(MessageFor(old_version), retired);
  EXPECT_EQ(MessageFor(no_profile), "The file holds no calibration.");
  EXPECT_EQ(MessageFor(damaged), "The calibration is damaged.");
  EXPECT_EQ(MessageFor(Data(3)), "The data is damaged: it ends too early.");
}

}  // namespace
