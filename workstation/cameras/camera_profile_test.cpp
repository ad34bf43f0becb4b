/*
 * Checks that calibrations and settings survive the way through a file, and which of them each use
 * of a profile applies. The helpers make a round trip: TwoCalibratedCameras builds the cameras,
 * Stored turns them into bytes, SameCamerasAnew makes blank ones with the same ids, and Load
 * applies the bytes to those. Two tests give the file to a separate reader through AskReader and
 * compare its answers, so that an error made alike in storing and loading shows too. The
 * CameraProfileSettings tests use cameras with devices, as settings and masks need them.
 */
#include "workstation/cameras/camera_profile.h"

#include <dlfcn.h>
#include <gmock/gmock.h>

#include <bit>
#include <sstream>

#include "camera-library/core/math/distortion_model.h"
#include "camera-library/core/toolkit/serializer.h"
#include "workstation/base/archive.h"
#include "workstation/base/text.h"
#include "workstation/calibration-engine/files/result_block.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/data/scene/camera_sight.h"
#include "workstation/data/testing/cameras_for_tests.h"
#include "workstation/data/testing/scripts_for_tests.h"

namespace {

using testing::ElementsAre;
using testing::FloatNear;
using Cameras = std::vector<std::shared_ptr<CCameraBase>>;

void ExpectSame(const CMatrix4& matrix, const CMatrix4& expected) {
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 4; ++column) {
      // The tolerance grows with the value: 1e-6 for entries up to 1, but 4e-4 for one of 400,
      // where a float can't be held to 1e-6.
      EXPECT_NEAR(matrix.m[row][column], expected.m[row][column],
                  1e-6 * std::max(1.0F, std::abs(expected.m[row][column])))
          << row << "," << column;
    }
  }
}

// One camera with a calibration of either form.
Cameras TwoCalibratedCameras() {
  const SyntheticCamera camera({2, 1.5, -3}, {0, 1, 0},
                               {.height = 800, .centre_x = 410, .k1 = -0.1});
  auto from_parts = std::make_shared<CCameraBase>(102);
  // The values for x and y differ throughout, so that exchanged axes would show.
  const Core::DistortionModel lens{true, 420, 411, 705, 702, 0.11, -0.02, 0.003, 0.01, -0.02};
  // Turned about two axes, the matrix isn't symmetric, and a mix-up of rows and columns can't go
  // unnoticed.
  const CMatrix4 turn = CMatrix4::RotationX(0.3F) * CMatrix4::RotationY(2);
  std::array<float, 9> orientation;
  for (int i = 0; i < 9; ++i) orientation[i] = turn.m[i / 3][i % 3];
  from_parts->SetCalibrationFromParts(832, 800, lens, {-1, 2, 3}, orientation);
  from_parts->blocking_rectangles = {{1, 2, 30, 40}};
  // Tests rely on this order: index 0 is camera 101 with a result, index 1 is camera 102 with
  // parts.
  return {camera.MakeCamera(101), from_parts};
}

// Only the ids are carried over, so a calibration found in these cameras afterwards must have come
// from the file.
Cameras SameCamerasAnew(const Cameras& cameras) {
  Cameras fresh;
  for (const auto& camera : cameras)
    fresh.push_back(std::make_shared<CCameraBase>(camera->GetId()));
  return fresh;
}

std::vector<uint8_t> Stored(const Cameras& cameras, const SettingsRecord& settings = {},
                            const std::vector<int32_t>& left_out = {}) {
  std::vector<uint8_t> file;
  CArchive archive(&file);
  StoreCalibrationFile(archive, cameras, settings, left_out);
  return file;
}

bool Load(const std::vector<uint8_t>& file, const Cameras& cameras,
          ProfileUse use = ProfileUse::kEverything) {
  CArchive archive(file);
  // The profile is used without asking whether there is one, so the file must not be empty.
  return ApplyCalibrationProfile(*LoadCalibrationProfile(archive), cameras, use);
}

TEST(CameraProfile, RestoresBothFormsOfCalibration) {
  const Cameras cameras = TwoCalibratedCameras();
  const Cameras loaded = SameCamerasAnew(cameras);
  EXPECT_TRUE(Load(Stored(cameras), loaded));
  for (size_t i = 0; i < cameras.size(); ++i) {
    SCOPED_TRACE(i);
    EXPECT_TRUE(loaded[i]->calibrated);
    EXPECT_EQ(loaded[i]->calibrated_from_parts, cameras[i]->calibrated_from_parts);
    ExpectSame(loaded[i]->pose, cameras[i]->pose);
    ExpectSame(loaded[i]->view, cameras[i]->view);
    ExpectSame(loaded[i]->lens, cameras[i]->lens);
    EXPECT_EQ(loaded[i]->tangential, cameras[i]->tangential);
    EXPECT_FLOAT_EQ(loaded[i]->field_of_view, cameras[i]->field_of_view);
  }
}

// Python can't load a library that was built with a sanitizer.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
// What a reader of the page on formats finds of a camera: its settings in the first line.
std::istringstream AskReader(const std::vector<uint8_t>& file, int camera,
                             const std::string& points = {}) {
  const TestFolder folder;
  WriteContent(folder / "cameras.cal", {file.begin(), file.end()});
  Dl_info library{};
  // Tells from the address of a function which library file it was loaded from; the reader gets
  // that path. The call returns 0 when it fails, not when it succeeds.
  EXPECT_NE(dladdr(reinterpret_cast<void*>(&StoreCalibrationFile), &library), 0);
  return std::istringstream(
      AskReaderOfThePage(Format("'%s' '%s' %d%s", (folder / "cameras.cal").c_str(),
                                library.dli_fname, camera, points.c_str())));
}

TEST(CameraProfile, TellsAReaderOfThePageOnFormatsWhatEachCameraSees) {
  const Cameras cameras = TwoCalibratedCameras();
  // Much the same in the other form.
  CALIB_RESULT result = FromStored(std::bit_cast<StoredCalibration>(cameras[1]->calib_result));
  // Both values are exact in binary, so the reader can be expected to print precisely "0.25 0.5".
  result.std2Derr = 0.25F;
  result.mean2Derr = 0.5F;
  StoredCalibration stored;
  ToStored(result, stored);
  // Camera 101 now has the calibration of camera 102, but as a result instead of parts. Both
  // therefore have to satisfy the same expectations below.
  cameras[0]->ApplyCalibResult(std::bit_cast<StoredCalibResult>(stored));
  SettingsRecord settings;
  settings.reconstruction_on.Set(true);
  // Camera 102 is marked as left out, yet the loop expects the reader to find it: leaving out
  // doesn't remove the record.
  const std::vector<uint8_t> file = Stored(cameras, settings, {102});
  for (const auto& camera : cameras) {
    const CameraSight sight(*camera);
    std::string points;
    for (const float x : {100.0F, 400.0F, 700.0F}) {
      for (const float y : {120.0F, 420.0F, 720.0F}) {
        // Each point lies 3 units along the ray through one place in the image. The reader gets
        // the point together with that place, and its own projection has to come back there within
        // 0.02.
        const CVector3 point = sight.GetPosition() + sight.DirectionOf(x, y) * 3;
        points += Format(" %.9g %.9g %.9g %g %g", point.x, point.y, point.z, x, y);
      }
    }
    std::istringstream distances = AskReader(file, camera->GetId(), points);
    std::string settings_line, error;
    std::getline(distances, settings_line);
    EXPECT_THAT(settings_line, testing::StartsWith("image width: 832, image height: 800, "));
    std::getline(distances, error);
    // Only the result form carries these errors; for a calibration from parts the line is empty.
    EXPECT_EQ(error, camera == cameras[0] ? "0.25 0.5" : "");
    int count = 0;
    for (double distance; distances >> distance; ++count) EXPECT_LT(distance, 0.02) << count;
    // The loop also ends quietly when the reader prints no numbers, so the three by three answers
    // are counted.
    EXPECT_EQ(count, 9);
  }
}
#endif

TEST(CameraProfile, IsAProfileBehindItsLength) {
  std::vector<uint8_t> file = Stored(TwoCalibratedCameras());
  // The length in front takes four bytes and doesn't count itself, so it equals what is left once
  // they are erased.
  int32_t length;
  memcpy(&length, file.data(), sizeof(length));
  file.erase(file.begin(), file.begin() + sizeof(length));
  ASSERT_EQ(static_cast<size_t>(length), file.size());

  Core::cSerializer stream;
  stream.WriteData(file.data(), file.size());
  // Loaded here without an archive, to show that the bytes behind the length are a complete
  // profile by themselves.
  CalibrationProfile profile;
  EXPECT_TRUE(profile.Load(stream));
  EXPECT_EQ(profile.cameras.size(), 2U);

  const Cameras cameras = SameCamerasAnew(TwoCalibratedCameras());
  EXPECT_TRUE(Load(file, cameras)) << "without the length in front";
}

TEST(CameraProfile, RefusesWhatItCannotRead) {
  const std::vector<uint8_t> good = Stored(TwoCalibratedCameras());
  const auto error_of = [](const std::vector<uint8_t>& file) -> std::string {
    try {
      CArchive archive(file);
      LoadCalibrationProfile(archive);
    } catch (const ArchiveError& error) {
      return error.what();
    }
    return "none";
  };
  // A length and that many bytes: 0x20 and 0x21, low byte first, make 0x2120, which is 8480, and
  // with the four bytes of the length 8484.
  std::vector<uint8_t> retired(8484);
  retired[0] = 0x20;  // 8480
  retired[1] = 0x21;
  EXPECT_EQ(error_of(retired), CalibrationProfile::kRetiredText);
  // The same size without a length in front. Filled with 7, its first four bytes make a number far
  // too large to be taken for one.
  EXPECT_EQ(error_of(std::vector<uint8_t>(8480, 7)), CalibrationProfile::kRetiredText);
  EXPECT_NE(error_of({good.begin(), good.end() - 1}), "none") << "cut off";
  // The length of 1 is right for the single byte behind it, so it is the content that has to be
  // refused.
  EXPECT_NE(error_of({1, 0, 0, 0, 5}), "none") << "something else";
  EXPECT_EQ(error_of({}), "none") << "an old take";

  std::vector<uint8_t> file;
  CArchive archive(&file);
  EXPECT_THROW(StoreCalibrationFile(archive, {}, {}), ArchiveDataError);
  StoreTakeCameras(archive, {}, {});
  archive.Close();
  // Covers both calls: the one that throws must not have begun to write, and the one for takes has
  // nothing to write.
  EXPECT_TRUE(file.empty());
}

TEST(CameraProfile, LeavesCamerasWithOtherImagesAsTheyAre) {
  const Cameras cameras = TwoCalibratedCameras();
  const Cameras present = SameCamerasAnew(cameras);
  // Camera 101 now has a size of its own that differs from the stored one and refuses its record.
  // Camera 102 is still loaded, which is why the result is true.
  present[0]->image_width = present[0]->image_height = 640;
  EXPECT_TRUE(Load(Stored(cameras), present));
  EXPECT_FALSE(present[0]->calibrated);
  EXPECT_TRUE(present[1]->calibrated);
}

TEST(CameraProfile, ListsTheCamerasOfAFile) {
  std::vector<int32_t> ids;
  const std::vector<uint8_t> file = Stored(TwoCalibratedCameras());
  CArchive archive(file);
  EXPECT_TRUE(ReadCameraIdsFromProfile(archive, ids));
  EXPECT_THAT(ids, ElementsAre(101, 102));
  const std::vector<uint8_t> without_one = Stored(TwoCalibratedCameras(), {}, {101});
  CArchive with_tail(without_one);
  // The list still holds both ids from the first call, so this also shows that it is cleared
  // before it is filled.
  EXPECT_TRUE(ReadCameraIdsFromProfile(with_tail, ids));
  EXPECT_THAT(ids, ElementsAre(102));
  CArchive nothing(std::span<const uint8_t>{});
  // An empty archive is no error but has no cameras either.
  EXPECT_FALSE(ReadCameraIdsFromProfile(nothing, ids));
}

class CameraProfileSettings : public CaptureTest {};

TEST_F(CameraProfileSettings, BelongToACalibrationFileButNotToATake) {
  CLumoraCam& camera = AddActiveCamera(1);
  const Cameras cameras{DocFindCamera(1, true)};
  camera.SetThreshold(77);
  camera.SetFrameRate(60);
  camera.SetExposure(1234);
  camera.SetLEDMode(true, false);
  camera.AddBlockingRectangles(std::array{BlockingRectangle{100, 100, 120, 120}});
  const std::vector<uint8_t> file = Stored(cameras);

  // Sets what is checked later to other values, so that the stored ones can only come back from
  // the file.
  const auto spoil = [&] {
    camera.SetThreshold(150);
    camera.SetFrameRate(100);
    camera.SetExposure(500);
    camera.SetLEDMode(true, true);
    camera.ClearBlocking();
  };
  spoil();
  Load(file, cameras, ProfileUse::kCalibrationOnly);
  EXPECT_EQ(camera.GetSettings().threshold, 150);
  EXPECT_TRUE(camera.blocking_rectangles.empty());

  camera.SetGrayscaleMode(CLumoraCam::kMJPEG);  // ends with the markers' settings from before
  // The camera is showing its image at this point. Loading has to leave that mode before it sets
  // anything, or the spoilt settings would come back over the loaded ones.
  Load(file, cameras);
  EXPECT_EQ(camera.GetSettings().threshold, 77);
  EXPECT_EQ(camera.GetSettings().frame_rate, 60);
  EXPECT_EQ(camera.GetSettings().exposure, 1234);
  EXPECT_FALSE(camera.GetSettings().leds_strobed);
  EXPECT_EQ(camera.blocking_rectangles.size(), 1U);
  std::vector<uint8_t> mask(832 * 832);
  devices_.front()->GetCamera().GetBlockingMask(mask);
  // The index is row times width plus column: 110, 110 lies within the rectangle from 100 to 120,
  // while 130, 130 lies outside. This asks the device, not just the camera's list of rectangles.
  EXPECT_EQ(mask[110 * 832 + 110], 1);
  EXPECT_EQ(mask[130 * 832 + 130], 0);
}

TEST_F(CameraProfileSettings, OfAFileGiveCamerasThatItLacksTheSamePace) {
  AddActiveCamera(1).SetFrameRate(60);
  // Stored before the second camera is added, so the file knows only the first, at 60.
  const std::vector<uint8_t> file = Stored({DocGetCamera(0)});
  AddActiveCamera(2);
  for (const int i : {0, 1}) static_cast<CLumoraCam&>(*DocGetCamera(i)).SetFrameRate(100);
  const Cameras both{DocGetCamera(0), DocGetCamera(1)};
  Load(file, both, ProfileUse::kCalibrationOnly);
  // With the calibration alone, the pace of the file is ignored.
  EXPECT_EQ(both[1]->GetFrameRate(), 100);
  Load(file, both);
  EXPECT_EQ(both[0]->GetFrameRate(), 60);
  EXPECT_EQ(both[1]->GetFrameRate(), 60);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_F(CameraProfileSettings, AreStoredAsThePageOnFormatsSays) {
  struct Model : Vistrel::Camera {
    using Camera::model_;  // which only cameras on USB have
  };
  CLumoraCam& camera = AddActiveCamera(1);
  Vistrel::Camera& device = devices_.front()->GetCamera();
  // The using-declaration opens access to the member, but the pointer still belongs to
  // Vistrel::Camera. It can therefore be used on a device that isn't a Model.
  const auto model = &Model::model_;
  device.*model = 9;
  SettingsRecord settings;
  settings.reconstruction_on.Set(true);
  // Stores and reads the file anew with each call, so that changes made in between show.
  const auto read = [&] {
    std::string line;
    std::istringstream lines = AskReader(Stored({DocFindCamera(1, true)}, settings), 1);
    std::getline(lines, line);
    return line;
  };
  camera.SetThreshold(77);
  camera.SetExposure(1234);
  camera.SetIntensity(7);
  camera.SetFrameRate(60);
  constexpr int kPrecisionGreyscale = 4;
  camera.SetVideoType(kPrecisionGreyscale);
  camera.SetIRFilter(false);
  camera.SetAGC(true);
  EXPECT_EQ(read(),
            "image width: 832, image height: 832, Thresh: 77, Expos: 1234, Intensity: 7, FPS: 60, "
            "image: 4, IR Band-Pass Filter: 0, IR LED Strobed: 1, High Power Mode: 0, "
            "revision: 11, model: 9, automatic gain: 1, automatic exposure: 0, "
            "fan off while recording: 0");
  // On but not strobed: the file holds this as continuous illumination, and the reader has to turn
  // it round to print 0.
  camera.SetLEDMode(true, false);
  camera.SetHighPower(true);
  EXPECT_THAT(read(), testing::HasSubstr("IR LED Strobed: 0, High Power Mode: 1, "));
  // Gain and exposure change places compared with the first reading. Had one been stored in place
  // of the other, one of the two readings would fail.
  camera.SetAGC(false);
  camera.SetAEC(true);
  camera.SetHighPower(false);
  EXPECT_THAT(read(),
              testing::HasSubstr("High Power Mode: 0, revision: 11, model: 9, automatic gain: 0, "
                                 "automatic exposure: 1, fan off while recording: 0"));
  // Set at the device, because RecordSettings asks the device for it and not the camera's
  // settings.
  device.SetQuietMode(true);
  EXPECT_THAT(read(), testing::EndsWith("fan off while recording: 1"));
}
#endif

}  // namespace
