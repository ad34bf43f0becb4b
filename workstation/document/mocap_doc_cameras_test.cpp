/*
 * Checks the camera lists of the document, the markers shown for takes, and calibrations that are
 * saved and loaded again. The first fixture reads the active ids in the order of their slots, on
 * which the tests of replacing, removing and frame slots rest. The second switches from a
 * calibrated take to a plain one in several ways and looks at the markers that remain. The third
 * extends the first by two calibrated cameras, keeps copies of them, and compares these with what
 * a loaded file brings back.
 */
#include <gmock/gmock.h>

#include "camera-library/core/math/distortion_model.h"
#include "camera-library/core/toolkit/serializer.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/data/testing/frame_groups_for_tests.h"
#include "workstation/document/items/current_take.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/document/testing/takes_2d_for_tests.h"
#include "workstation/doors/outside_calls.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class DocumentCameras : public DocumentTest {
 protected:
  // Stops at the first index without a camera. The ids come in the order of the active list, so
  // ElementsAre checks the slots, too.
  std::vector<int> ActiveIds(SceneItemType kind = kAnyCamera) {
    std::vector<int> ids;
    for (int i = 0; const auto camera = DocGetCamera(i, kind); ++i) ids.push_back(camera->GetId());
    return ids;
  }
};

TEST_F(DocumentCameras, KeepsOneCameraForEachId) {
  const auto plain = std::make_shared<CCameraBase>(1);
  const auto bound = std::make_shared<CLumoraCam>();
  bound->SetId(2);
  DocAddCamera(plain);
  DocAddCamera(bound);
  // Id 2 is already known as a bound camera, so this object is dropped.
  DocAddCamera(std::make_shared<CCameraBase>(2));
  DocAddCamera(plain);
  EXPECT_THAT(ActiveIds(), ElementsAre(1, 2));
  EXPECT_EQ(DocFindCamera(2, true), bound) << "a plain one doesn't replace it";
  EXPECT_EQ(DocGetCamera(0, SceneItemType::kLumoraCam), bound);
  // The index counts only cameras of the kind, and there is a single bound one.
  EXPECT_EQ(DocGetCamera(1, SceneItemType::kLumoraCam), nullptr);
  EXPECT_EQ(DocGetCameraCount(SceneItemType::kCameraBase), 1);

  // The other way round, a bound camera does replace the plain one with its id, in both lists.
  const auto newer = std::make_shared<CLumoraCam>();
  newer->SetId(1);
  DocAddCamera(newer);
  for (const bool active : {false, true}) {
    EXPECT_EQ(DocFindCamera(1, active), newer);
    EXPECT_EQ(DocGetCameraCount(kAnyCamera, active), 2);
  }

  DocRemoveCamera(1, true);
  EXPECT_THAT(ActiveIds(), ElementsAre(2));
  // Camera 1 is still known, so no device has to be connected for it. The second call finds it
  // active and returns early.
  DocActivateCamera(1);
  DocActivateCamera(1);
  DocActivateCamera(3);  // not there
  // A camera that comes back goes to the end instead of its former place.
  EXPECT_THAT(ActiveIds(), ElementsAre(2, 1));
  DocRemoveCamera(1, false);
  // There is no such index, so camera 2 stays until the next line removes index 0.
  DocRemoveActiveCameraAt(5);
  DocRemoveActiveCameraAt(0);
  EXPECT_THAT(ActiveIds(), IsEmpty());
  // Camera 1 was dropped from both lists, camera 2 only from the active one.
  EXPECT_EQ(DocGetCameraCount(kAnyCamera, false), 1);
}

TEST_F(DocumentCameras, PositionsAreKeptWithTheCurrent3DTake) {
  C3DTrackStreamArray& takes = *document_->Get3DTakes();
  DocAdd3DMarkerPosition(0, {9, 9, 9});  // There is no take yet.
  takes.NewTake();
  // The repeated 0, the jump to 3 and the -1 must neither disturb the position at 1 nor give one
  // to 2, which was never set.
  for (const int index : {0, 0, 1, 3, -1})
    DocAdd3DMarkerPosition(index, {1, 2, static_cast<float>(index)});
  CVector3 position;
  ASSERT_TRUE(takes.GetCameraPosition(1, position));
  EXPECT_EQ(position, (CVector3{1, 2, 1}));
  EXPECT_FALSE(takes.GetCameraPosition(2, position));
}

TEST_F(DocumentCameras, TellTheHighestFrameRate) {
  // Without cameras, the lower limit is the answer.
  EXPECT_EQ(DocGetMaxCameraFrameRate(), 100);
  const auto camera = std::make_shared<CLumoraCam>();
  camera->SetFrameRate(200);
  DocAddCamera(camera);
  EXPECT_EQ(DocGetMaxCameraFrameRate(), 200);
  camera->SetVirtual(true);
  EXPECT_EQ(DocGetMaxCameraFrameRate(), 100);
  const auto plain = std::make_shared<CCameraBase>(5);
  plain->SetFrameRate(120);
  DocAddCamera(plain);
  EXPECT_EQ(DocGetMaxCameraFrameRate(), 120);
  plain->SetVirtual(true);
  EXPECT_EQ(DocGetMaxCameraFrameRate(), 100);
  document_->OnNewDocument();
  // The highest rate was raised to 200 when the first camera was added. Neither making that camera
  // virtual nor emptying the document takes it back.
  EXPECT_EQ(document_->GetHighestFrameRate(), 200);
}

TEST_F(DocumentCameras, FollowTheCameraTableOfTheTake) {
  C2DPointSetArrayStream& take = document_->Get2DTakes()->GetTakeStream();
  take.SetCameras({{.serial = 7, .number = 2, .width = 640, .height = 480}, {.serial = 5}});
  document_->Get2DTakes()->SetCurrentStream(take);
  DocRebuildActiveCameras();
  // The order is that of the table, not of the serial numbers.
  EXPECT_THAT(ActiveIds(), ElementsAre(7, 5));
  const auto camera = DocGetCamera(0);
  EXPECT_EQ(camera->number, 2);
  // The camera is neither calibrated nor bound, so it takes the size of the table itself.
  EXPECT_EQ(camera->image_width, 640);

  DocRebuildActiveCameras();
  // The second run finds the cameras by their ids and uses the same objects again, so pointers
  // held elsewhere stay right.
  EXPECT_EQ(DocGetCamera(0), camera);
  EXPECT_EQ(DocGetCameraCount(kAnyCamera, false), 2);
}

TEST_F(DocumentCameras, EachHasItsSlotInTheFramesAlsoWhenOthersLeave) {
  for (const int serial : {1, 2, 3, 4}) AddDevice(serial);
  StartStopAllCameras(true);
  const auto expect_frame = [&](const std::vector<int>& cameras) {
    // The x value tells which device a point came from: device 2, counted from 0, has serial 3 and
    // sends 100 * (2 + 1) = 300.
    Deliver([](size_t device) -> Points { return {{100 * (device + 1.0F), 50}}; });
    EXPECT_EQ(ActiveIds(), cameras);
    const auto frame = DocGet2DCurrentFrame();
    ASSERT_EQ(frame->GetCount(), static_cast<int>(cameras.size()));
    for (int slot = 0; slot < frame->GetCount(); ++slot) {
      EXPECT_EQ(document_->Get2DTakes()->GetCameraSerial(slot), cameras[slot]);
      ASSERT_NE(frame->GetAt(slot), nullptr);
      // Once camera 2 has left, slot 1 has to hold serial 3 and x = 300. Points that kept their
      // old slots would show up here.
      EXPECT_EQ(frame->GetAt(slot)->points.front().x, 100.0F * static_cast<float>(cameras[slot]));
    }
  };
  expect_frame({1, 2, 3, 4});
  DocRemoveCamera(2, true);
  expect_frame({1, 3, 4});
  const auto stops = [&] {
    return CountPosted(HostMessage::kStatus, static_cast<int>(StatusPane::kCameras),
                       kCamerasStopped);
  };
  // Counted before the call, as earlier steps may have posted this status, too.
  const int stops_before = stops();
  DocActivateCamera(2);
  EXPECT_EQ(stops(), stops_before) << "the status bar says so, too";
  // Camera 2 now has the last slot, and the others keep theirs.
  expect_frame({1, 3, 4, 2});
}

// --- Takes without a calibration ---

class CamerasOfTakes : public PropTakesTest {
 protected:
  // No marker set at all counts as none.
  static int CountMarkers() {
    const std::shared_ptr<C3DMarkerSet> markers = DocGet3DMarkerSet(-1);
    return markers != nullptr ? markers->GetCount() : 0;
  }
  // Markers arrive with a delay, so this asks again every millisecond. After five seconds it gives
  // up, and the test fails instead of hanging.
  static bool ShowsMarkers() {
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(5);
    while (CountMarkers() == 0 && std::chrono::steady_clock::now() < limit) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return CountMarkers() > 0;
  }
};

TEST_F(CamerasOfTakes, ShowNoMarkersOfTheFormerTakeWithoutACalibration) {
  const std::string project = folder_ / "plain first.mcp";
  AddTake("plain", {.is_calibrated = false, .first_serial = 11});
  // Saved while the plain take is the only one, so opening the project later leaves no calibrated
  // take behind.
  document_->SaveFile(project);
  AddTake("calibrated", {});
  const std::pair<const char*, std::function<void()>> ways[] = {
      {"chosen", [] { SetCurrentTake(DataKind::k2DTake, 0); }},
      {"opened", [&] { document_->LoadFile(folder_ / "plain.pt2", DocGet2DTakeCount()); }},
      {"played after capturing",
       [] {
         SetAppMode(AppMode::kCapture);
         SetCurrentTake(DataKind::k2DTake, 0);
         SetAppMode(AppMode::kEdit);
       }},
      {"opened with its project", [&] { document_->OnOpenDocument(project); }},
      {"left over", [] { DocRemove2DTake(1, true); }},
  };
  for (const auto& [way, show] : ways) {
    SCOPED_TRACE(way);
    // Opening the project or removing take 1 leaves just the plain take. The calibrated one is
    // then added again as take 1 for the next round.
    if (DocGet2DTakeCount() == 1) AddTake("calibrated", {});
    SetCurrentTake(DataKind::k2DTake, 1);
    // Without markers at this point, the 0 below would prove nothing.
    ASSERT_TRUE(ShowsMarkers());
    show();
    EXPECT_EQ(DocGet2DTakeTitle(-1), "plain");
    // Read once, without waiting: the old markers have to be gone when the call returns.
    EXPECT_EQ(CountMarkers(), 0);
  }
}

// --- Calibrations ---

class CalibrationFiles : public DocumentCameras {
 protected:
  // One camera of each form.
  CalibrationFiles() {
    const SyntheticCamera first({4, 2, 0}, {0, 1, 0}, {.skew = 0.5, .k1 = -0.1});
    DocAddCamera(first.MakeCamera(1));
    auto second = std::make_shared<CCameraBase>(2);
    Core::DistortionModel lens;
    lens.enabled = true;
    lens.fx = 690;
    lens.fy = 700;
    lens.cx = 420;
    lens.cy = 410;
    lens.k1 = 0.1;
    lens.k3 = 0.01;
    lens.p1 = 0.001;
    // The nine numbers are a rotation by a quarter turn about the y axis.
    second->SetCalibrationFromParts(832, 832, lens, {0, 2, -4}, {0, 0, 1, 0, 1, 0, -1, 0, 0});
    DocAddCamera(second);
    DocSetCalibrationLoaded(true);
    // Copies by value, so that resetting the document's cameras doesn't change what is expected.
    for (const int id : {1, 2}) cameras_.push_back(*DocFindCamera(id, true));
  }
  // What a camera knows without the calibration.
  void ForgetCalibrations() {
    for (const int id : {1, 2}) {
      DocFindCamera(id, true)->Reset();
      DocFindCamera(id, true)->image_width = DocFindCamera(id, true)->image_height = 832;
    }
    DocSetCalibrationLoaded(false);
  }
  void ExpectCalibrations() {
    EXPECT_TRUE(DocIsCalibrated());
    for (const CCameraBase& expected : cameras_) {
      const auto found = DocFindCamera(expected.GetId(), true);
      ASSERT_NE(found, nullptr);
      // The same check serves takes, whose cameras have a copy of their own in in_take, so it
      // looks at what is shown.
      const CCameraBase* const camera = &found->Shown();
      EXPECT_TRUE(camera->calibrated);
      EXPECT_EQ(camera->calibrated_from_parts, expected.calibrated_from_parts);
      for (int i = 0; i < 4; ++i) {
        for (int j = 0; j < 4; ++j) {
          EXPECT_NEAR(camera->pose.m[i][j], expected.pose.m[i][j], 1e-6);
          EXPECT_NEAR(camera->lens.m[i][j], expected.lens.m[i][j], 1e-4);
          EXPECT_NEAR(camera->projection.m[i][j], expected.projection.m[i][j], 1e-5);
        }
      }
      EXPECT_EQ(camera->tangential, expected.tangential);
    }
  }

  const std::string path_ = folder_ / "studio.cal";
  std::vector<CCameraBase> cameras_;
};

TEST_F(CalibrationFiles, GiveBackWhatWasSaved) {
  EXPECT_TRUE(document_->SaveFile(path_));
  ForgetCalibrations();
  document_->LoadFile(path_);
  ExpectCalibrations();

  // Behind its length, the file is a profile.
  const std::string content = ContentOf(path_);
  Core::cSerializer stored;
  // The first 4 bytes are the length; the profile has to load from the rest alone.
  stored.WriteData(content.data() + 4, content.size() - 4);
  CalibrationProfile profile;
  ASSERT_TRUE(profile.Load(stored));
  EXPECT_EQ(profile.cameras.size(), 2U);

  // A file without the leading length has to load as well. The calibrations are forgotten again
  // first, or those of the former load would pass the check.
  WriteContent(path_, content.substr(4));
  ForgetCalibrations();
  document_->LoadFile(path_);
  ExpectCalibrations();
}

TEST_F(CalibrationFiles, AreRefusedWhenTheyAreOfNoUse) {
  // The size 4 is given because the zeros would otherwise end the string. Low byte first, these
  // bytes are 0x2120 = 8480, the length of what follows.
  const std::string retired = std::string("\x20\x21\0\0", 4) + std::string(8480, 'x');
  const struct {
    std::string content;
    const char* complaint;
  } cases[] = {
      {retired, CalibrationProfile::kRetiredText},
      {"", "empty"},
      {std::string("\xFF\0\0\0 short", 10), ""},
  };
  // The last case announces 255 bytes, but only 6 follow.
  for (const auto& c : cases) {
    WriteContent(path_, c.content);
    try {
      document_->LoadFile(path_);
      ADD_FAILURE() << c.complaint;
    } catch (const ArchiveError& error) {
      // An empty complaint is part of any text, so for the last case only the type of the error
      // counts.
      EXPECT_THAT(error.what(), HasSubstr(c.complaint));
    }
  }
  document_->SaveFile(path_);
  document_->OnNewDocument();
  DocAddCamera(std::make_shared<CCameraBase>(77));
  // The file holds cameras 1 and 2, while the document has only 77.
  EXPECT_THROW(document_->LoadFile(path_), ArchiveError) << "for other cameras";
  EXPECT_FALSE(DocIsCalibrated());
}

TEST_F(CalibrationFiles, StandBehindTakesToo) {
  for (const CCameraBase& camera : cameras_) DocAdd2DCamera(camera);
  // The ASSERT lines leave just this function when they fail, not the whole test.
  const auto record = [&](const std::string& name) {
    ASSERT_TRUE(DocAdd2DTake(false));
    FrameGroupMaker groups;
    groups.Begin(0).AddCamera(0, 1, {{1, 2, 10}});
    DocOnFrameGroup(groups.Get());
    ASSERT_TRUE(DocStop2DRecording());
    EXPECT_TRUE(document_->SaveFile(folder_ / name));
  };
  record("calibrated.pt2");
  DocSetCalibrationLoaded(false);
  record("plain.pt2");
  const std::string plain = ContentOf(folder_ / "plain.pt2");
  // The tail announces 0x10 = 16 bytes: 15 characters and the closing zero of the literal, which
  // makes 4 + 16 = 20.
  WriteContent(folder_ / "odd.pt2", plain + std::string("\x10\0\0\0 no calibration", 20));

  document_->OnNewDocument();
  document_->LoadFile(folder_ / "calibrated.pt2");
  ExpectCalibrations();

  // Takes without one, or with something else in its place, don't take that of another take over.
  for (const char* name : {"plain.pt2", "odd.pt2"}) {
    // Loaded without emptying the document, so the calibration of the take before is still there
    // and could be taken over by mistake.
    document_->LoadFile(folder_ / name);
    // The odd tail costs the take only its calibration; its frame is still read.
    EXPECT_EQ(DocGet2DTakeFrameCount(-1), 1) << name;
    EXPECT_FALSE(DocIsCalibrated()) << name;
  }
  EXPECT_THAT(shown_, IsEmpty());
}

}  // namespace
