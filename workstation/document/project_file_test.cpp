/*
 * Checks what a project names, writes and asks about when it is saved and opened while files,
 * folders and cameras change around it. The usual path is to record or add something, store it
 * with Save, alter the disk or the devices behind the document's back, and open the project again.
 * The results are then read from three sides: the stored lists (Stored), the bytes or times of the
 * files, and the state that the Doc functions report. The fixture also plays the user: answer_,
 * pointed_to_ and find_ are set before an opening or a saving, and shown_, question_, sought_ and
 * offered_ are looked at afterwards. Two tests at the end need no document; they check the file
 * format by version and the making of unique names.
 */
#include "workstation/document/project_file.h"

#include <gmock/gmock.h>

#include <ctime>
#include <filesystem>
#include <functional>
#include <map>
#include <utility>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/base/text.h"
#include "workstation/cameras/camera_page_settings.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/testing/project_for_tests.h"
#include "workstation/doors/outside_calls.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// The stored paths lead into the folder "here", which no longer exists when the project is opened
// in "there". That sought_ and shown_ stay empty means the files were found by themselves, without
// a question or a message.
TEST_F(StudioProject, IsTheSameAfterItsFolderWasMoved) {
  Save();
  Record2DTake(10);
  Record2DTake(20);
  StartStopAllCameras(false);
  DocSet2DTakeTitle(0, "Renamed", true);
  Record3DTake();
  for (const auto& model : {SampleSkeleton(), SampleRigidBody("Bat"), SampleRigidBody("Ball")}) {
    DocAddSkeleton(model);
  }
  // Kept by value, since the document is replaced below before the place is compared.
  const CVector3 position = DocFindCamera(3, true)->position;
  SetCaptureSpace(CaptureSpace::kFacial);
  SetReconstructionSettings({.residual = 7, .synchronisation_difference = 33});
  const ReconstructionSettings settings = GetReconstructionSettings();
  const int frames = DocGet2DTakeFrameCount(1);
  document_->project_title = "Käse";
  document_->project_comments = "second day";
  Save();
  // The first 20 bytes are four of "KMCP", four of the version (9, the lowest byte first), FF FE
  // FF for a wide string as CArchive writes it, one for its length of 4, and eight for "Käse" in
  // UTF-16. The explicit 20 is needed because a string made from the literal alone would end at
  // the first zero.
  EXPECT_EQ(ContentOf(project_).substr(0, 20),
            std::string("KMCP\x09\0\0\0\xFF\xFE\xFF\x04K\0\xE4\0s\0e\0", 20));
  // Names are counted for each extension: the skeleton and the first rigid body can both be
  // "untitled", and only the second rigid body needs a number.
  EXPECT_THAT(Stored().models,
              ElementsAre(Here("untitled.skl"), Here("untitled.rgb"), Here("untitled1.rgb")));

  // A new document and the other capture space make sure that the values compared below come from
  // the file and aren't left over from before the saving.
  document_.emplace();
  SetCaptureSpace(CaptureSpace::kFullBody);
  std::filesystem::rename(folder_ / "here", folder_ / "there");
  ASSERT_TRUE(document_->OnOpenDocument(folder_ / "there/show.mcp"));
  EXPECT_THAT(shown_, IsEmpty());
  EXPECT_THAT(sought_, IsEmpty());
  EXPECT_THAT(offered_, ElementsAre(1, 2, 3, 4));
  EXPECT_EQ(document_->project_title, "Käse");
  EXPECT_EQ(document_->project_comments, "second day");
  ASSERT_EQ(DocGet2DTakeCount(), 2);
  EXPECT_EQ(DocGet2DCurrentTakeIndex(), 0);
  EXPECT_EQ(DocGet2DTakeTitle(0), "Renamed");
  EXPECT_EQ(DocGet2DTakeFrameCount(1), frames);
  EXPECT_EQ(DocGet3DFrameCount(-1), 5);
  ASSERT_EQ(DocGetSkeletonCount(), 3);
  EXPECT_EQ(DocHoldSkeleton(2)->GetName(), "Ball");
  ASSERT_TRUE(DocIsCalibrated());
  EXPECT_NEAR(DocFindCamera(3, true)->position.x, position.x, 1e-5);
  EXPECT_EQ(CurrentCaptureSpace, CaptureSpace::kFacial);
  EXPECT_EQ(GetReconstructionSettings(), settings);
  EXPECT_EQ(CurrentAppMode, AppMode::kEdit);
}

TEST_F(StudioProject, IsForBodiesWhenItIsNewAlsoAfterOneOfAFace) {
  const ReconstructionSettings of_bodies =
      ReconstructionSettings::Defaults(CaptureSpace::kFullBody);
  SetCaptureSpace(CaptureSpace::kFacial);
  SetReconstructionSettings({.residual = 33, .minimum_ray_length = 44});
  document_->OnNewDocument();
  EXPECT_EQ(CurrentCaptureSpace, CaptureSpace::kFullBody);
  EXPECT_EQ(GetReconstructionSettings().residual, of_bodies.residual);
  EXPECT_EQ(GetReconstructionSettings().minimum_ray_length, of_bodies.minimum_ray_length);

  // Going back to faces must give their defaults too, and not the 33 and 44 that were set before
  // the new project.
  const ReconstructionSettings of_faces = ReconstructionSettings::Defaults(CaptureSpace::kFacial);
  SetCaptureSpace(CaptureSpace::kFacial);
  EXPECT_EQ(GetReconstructionSettings().residual, of_faces.residual);
  EXPECT_EQ(GetReconstructionSettings().minimum_ray_length, of_faces.minimum_ray_length);
}

// The take is recorded before the first Save, so it lies in the outer folder and not beside the
// project. Saving twice must leave its path alone both times.
TEST_F(StudioProject, KeepsTheTakesThatWereRecordedBeforeItGotAnotherFolder) {
  Record2DTake(10);
  Save();
  const std::string take = DocGet2DTakeFilePath(0);
  EXPECT_EQ(std::filesystem::path(take).parent_path(), folder_.path());
  Save();
  EXPECT_THAT(Stored().takes_2d, ElementsAre(take));
}

// "untitled" is taken by a file on the disk, and "untitled1" by the path of the first take, though
// no such file exists. So both the disk and the project's own paths have to be looked at, and the
// second take becomes "untitled2".
TEST_F(StudioProject, GivesUnnamedTakesNamesThatNobodyHas) {
  Record2DTake(5);
  Record2DTake(10);
  WriteContent(Here("untitled.pt2"), "somebody else's");
  DocSet2DTakeFilePath(0, Here("untitled1.pt2"));  // which is missing at present
  DocSelect2DTake(0, false);
  DocSelect2DTake(1, true);
  DocSet2DTakeFilePath(1, "");
  document_->Get3DTakes()->NewTake();  // without anything to save
  Save();
  EXPECT_THAT(Stored().takes_2d, ElementsAre(Here("untitled1.pt2"), Here("untitled2.pt2")));
  EXPECT_THAT(Stored().takes_3d, IsEmpty());
  EXPECT_THAT(ContentOf(Here("untitled2.pt2")), testing::StartsWith("KPT2"));
  EXPECT_EQ(ContentOf(Here("untitled.pt2")), "somebody else's");
}

// The link's target doesn't exist, so a check that follows links, as std::filesystem::exists does,
// would call the name "untitled.pt2" free. Writing to it would then create the target. The link
// itself has to count as a taken name, which leads to "untitled1.pt2".
TEST_F(StudioProject, SavesNothingThroughALinkThatSomebodyHasPutIntoItsFolder) {
  std::filesystem::create_symlink(folder_ / "startup-script", Here("untitled.pt2"));
  Record2DTake(5);
  DocSelect2DTake(0, true);
  DocSet2DTakeFilePath(0, "");
  Save();
  EXPECT_THAT(Stored().takes_2d, ElementsAre(Here("untitled1.pt2")));
  EXPECT_FALSE(std::filesystem::exists(folder_ / "startup-script"));
}

TEST_F(StudioProject, KeepsItsCalibrationFileWhileThatListsItsCameras) {
  Save();
  Save();
  EXPECT_THAT(Stored().calibrations, ElementsAre(Here("untitled.cal")));
  // With a camera less, the file's list no longer fits. The calibration goes into a new file then,
  // and the former one isn't overwritten.
  DocRemoveCamera(4, false);
  Save();
  EXPECT_THAT(Stored().calibrations, ElementsAre(Here("untitled(1).cal")));

  const std::string calibration = ContentOf(Here("untitled(1).cal"));
  ASSERT_TRUE(document_->OnOpenDocument(project_));  // and no camera is selected
  EXPECT_TRUE(DocFindCamera(3, false)->calibrated);
  // Without selected cameras there is nothing from which the calibration could be written anew, so
  // both the name and the bytes of the file have to stay.
  Save();
  EXPECT_THAT(Stored().calibrations, ElementsAre(Here("untitled(1).cal")));
  EXPECT_EQ(ContentOf(Here("untitled(1).cal")), calibration);
}

TEST_F(StudioProject, KeepsTheCalibrationOfACameraThatIsAwayForADay) {
  const auto plug = [&](int serial) { devices_.push_back(std::make_unique<MarkerDevice>(serial)); };
  Save();
  // The device is disconnected before it is destroyed, so that camera 4 has gone from the
  // document's point of view as well.
  devices_.back()->GetCamera().IncomingDisconnect();
  devices_.pop_back();
  plug(5);
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  ConnectCameras();
  ASSERT_EQ(DocFindCamera(4, true), nullptr);
  Save();

  plug(4);
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  // Camera 4 was away at the last Save and is offered nevertheless, together with 5, which was
  // connected in that session. Being away doesn't take a camera out of the project's selection;
  // only leaving it out does, as the end of the test shows.
  EXPECT_THAT(offered_, UnorderedElementsAre(1, 2, 3, 4, 5));
  ConnectCameras();
  EXPECT_TRUE(DocFindCamera(4, true)->calibrated);

  // One that is there, but left out, isn't selected again.
  ::UseCameras({DocFindCamera(1, true), DocFindCamera(2, true), DocFindCamera(3, true)});
  Save();
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  EXPECT_THAT(offered_, UnorderedElementsAre(1, 2, 3));
}

TEST_F(StudioProject, KeepsAllOfACameraThatIsLeftOutOrAwayForSomeDays) {
  const auto camera = [] { return std::dynamic_pointer_cast<CLumoraCam>(DocFindCamera(4, true)); };
  const auto mask = [&] {
    std::vector<uint8_t> cells(832 * 832);
    camera()->GetDevice()->GetBlockingMask(cells);
    return cells;
  };
  camera()->SetThreshold(77);
  camera()->AddBlockingRectangles({{{10, 20, 60, 80}}});
  camera()->GetDevice()->AddBlockingRectangle(300, 300, 340, 340);  // only the mask knows this one
  const std::vector<uint8_t> blocked = mask();
  const float place = camera()->position.x;
  // On a failure ASSERT_TRUE returns from this lambda only, and the test goes on. The same holds
  // for the ASSERT_NE in expect_all_of_it.
  const auto open = [&](const std::vector<int32_t>& offered) {
    ASSERT_TRUE(document_->OnOpenDocument(project_));
    EXPECT_THAT(offered_, testing::UnorderedElementsAreArray(offered));
  };
  const auto use_three = [] {
    ConnectCameras();
    ::UseCameras({DocFindCamera(1, true), DocFindCamera(2, true), DocFindCamera(3, true)});
  };
  const auto expect_all_of_it = [&] {
    ConnectCameras();
    ASSERT_NE(camera(), nullptr);
    EXPECT_TRUE(camera()->calibrated);
    EXPECT_NEAR(camera()->position.x, place, 1e-5);
    EXPECT_EQ(camera()->GetSettings().threshold, 77);
    EXPECT_EQ(mask(), blocked);
  };

  // The rounds are repeated because data of an unused camera has to be passed on from the loaded
  // project to the next stored one. If it were only read and not written again, the first opening
  // would still look right and a later one would have lost it.
  use_three();
  for (int day = 0; day < 3; ++day) {
    Save();
    open({1, 2, 3});
    use_three();
  }
  expect_all_of_it();

  // Here camera 4 is in use when the project is saved, as expect_all_of_it connects the cameras
  // without leaving one out. That is why it is offered in the rounds below though its device is
  // gone, while it wasn't offered in the rounds above.
  Save();
  devices_.back()->GetCamera().IncomingDisconnect();
  devices_.pop_back();
  for (int day = 0; day < 3; ++day) {
    open({1, 2, 3, 4});
    ConnectCameras();
    ASSERT_EQ(camera(), nullptr);
    Save();
  }
  devices_.push_back(std::make_unique<MarkerDevice>(4));
  open({1, 2, 3, 4});
  expect_all_of_it();
}

TEST_F(StudioProject, KeepsTheBlockingOfCamerasThatAreSelectedOnlyLater) {
  const auto camera = [] { return std::dynamic_pointer_cast<CLumoraCam>(DocFindCamera(2, true)); };
  const auto mask = [&] {
    const auto device = camera()->GetDevice();
    std::vector<uint8_t> cells(device->BlockingMaskWidth() * device->BlockingMaskHeight());
    device->GetBlockingMask(cells);
    return cells;
  };
  camera()->AddBlockingRectangles({{{10, 20, 60, 80}}});
  camera()->GetDevice()->AddBlockingRectangle(300, 300, 340, 340);  // only the mask knows this one
  const std::vector<uint8_t> blocked = mask();
  Save();
  // Cleared so that an equal mask later can only come from the project. The check that follows
  // makes sure that clearing did change the mask.
  camera()->ClearBlocking();
  ASSERT_NE(mask(), blocked);

  ASSERT_TRUE(document_->OnOpenDocument(project_));  // and no camera is selected
  ConnectCameras();
  EXPECT_EQ(mask(), blocked);
  // One and not two: the rectangle that went straight to the device isn't in the camera's list and
  // comes back only as cells of the mask.
  EXPECT_EQ(camera()->blocking_rectangles.size(), 1U);
}

TEST_F(StudioProject, NamesItsCalibrationAlsoWhileThatCannotBeRead) {
  Save();
  AddDevice(5);
  ::UseCameras({DocFindCamera(5, true)});
  // The cameras in use have changed, but the file can't be read to compare its list with them. The
  // project then goes on naming it instead of dropping it or choosing another name.
  WriteContent(Here("untitled.cal"), "another program writes it just now");
  Save();
  EXPECT_THAT(Stored().calibrations, ElementsAre(Here("untitled.cal")));
}

// With the page that keeps what belongs to each camera.
class ProjectWithCameraPage : public StudioProject {
 protected:
  // The page comes first in storing and in loading alike. The blocks follow each other in the
  // file, so another order of these two calls would read the one as the other.
  void SerializeSettings(CMoCapArchive& archive) override {
    page_.Serialize(archive);
    StudioProject::SerializeSettings(archive);
  }
  void ResetSettings() override {
    page_.Reset();
    StudioProject::ResetSettings();
  }
  // OnOpenDocument is called directly here, so the path is set by hand afterwards, as a document
  // template of MFC does it.
  void Reopen() {
    ASSERT_TRUE(document_->OnOpenDocument(project_));
    document_->SetPathName(project_);
  }
  // The page follows after the cameras are connected, so that it meets those that are there now.
  void Connect() {
    ConnectCameras();
    page_.FollowCameras();
  }
  // Only for cameras that are connected: DocFindCamera gives null for others, and the result is
  // dereferenced unchecked. A camera of another class ends in std::bad_cast.
  static CLumoraCam& Camera(int serial) {
    return dynamic_cast<CLumoraCam&>(*DocFindCamera(serial, true));
  }
  // Counts for the cameras 1 to 4 in this order, so {0, 1, 1, 0} means one rectangle each at 2 and
  // 3. All four have to be connected.
  static std::vector<size_t> CountMasks() {
    std::vector<size_t> counts;
    for (const int serial : {1, 2, 3, 4}) {
      counts.push_back(Camera(serial).blocking_rectangles.size());
    }
    return counts;
  }

  CameraPageSettings page_;
};

TEST_F(ProjectWithCameraPage, KeepsMasksAlsoWhileNoCameraIsCalibrated) {
  // With no camera calibrated there is no calibration file, as the empty list below confirms, so
  // the masks have to be kept by the project's own settings.
  DocTakeOverCalibration({});
  for (const int serial : {2, 3}) Camera(serial).AddBlockingRectangles({{{10, 20, 60, 80}}});
  Save();
  EXPECT_THAT(Stored().calibrations, IsEmpty());
  // The first round saves without cameras, so the page has to write back what it has just read.
  // The second one saves with them, from their present state.
  for (const bool has_cameras : {false, true}) {
    Reopen();
    if (has_cameras) Connect();
    Save();
  }
  EXPECT_FALSE(DocIsCalibrated());
  EXPECT_THAT(CountMasks(), ElementsAre(0, 1, 1, 0));

  ::UseCameras({DocFindCamera(1, true)});
  Save();
  Reopen();
  Connect();
  EXPECT_THAT(CountMasks(), ElementsAre(0, 1, 1, 0)) << "of cameras that were left out";

  // Removing has to last as well: what the page remembers from earlier mustn't bring back
  // rectangles that the user has cleared from connected cameras.
  for (const int serial : {2, 3}) Camera(serial).ClearBlocking();
  Save();
  Reopen();
  Connect();
  EXPECT_THAT(CountMasks(), ElementsAre(0, 0, 0, 0));

  // The mask is saved once while the camera is uncalibrated and once more after the fixture's
  // UseCameras, from when on there is a calibration too. It must survive this change and come back
  // once, not twice, though calibration files hold masks as well.
  Camera(4).AddBlockingRectangles({{{10, 20, 60, 80}}});
  Save();
  UseCameras();
  Save();
  Reopen();
  Connect();
  EXPECT_TRUE(DocIsCalibrated());
  EXPECT_THAT(CountMasks(), ElementsAre(0, 0, 0, 1));
}

TEST_F(ProjectWithCameraPage, KeepsMasksOfACameraThatIsAwayWhileTheOthersAreCalibratedAnew) {
  Camera(4).AddBlockingRectangles({{{10, 20, 60, 80}}});
  Save();
  Reopen();
  // Calibrated while no camera is connected, and without number 4. That one loses its calibration,
  // but its mask doesn't depend on this and has to stay.
  DocTakeOverCalibration({1, 2, 3});
  Save();
  Reopen();
  Connect();
  EXPECT_FALSE(Camera(4).calibrated);
  EXPECT_THAT(CountMasks(), ElementsAre(0, 0, 0, 1));
}

TEST_F(ProjectWithCameraPage, BringsNoMaskBackThatAnotherWithTheSameCalibrationFileHasRemoved) {
  Save();
  const std::string unmasked = ContentOf(Here("untitled.cal"));
  Camera(1).AddBlockingRectangles({{{10, 20, 60, 80}}});
  Save();
  // Puts the calibration file back to its state without a mask, as another project that shares the
  // file could do. The project's own file still has the rectangle from the second Save, and the
  // expected zeros show that a readable calibration file decides.
  WriteContent(Here("untitled.cal"), unmasked);
  Reopen();
  Connect();
  EXPECT_THAT(CountMasks(), ElementsAre(0, 0, 0, 0));
}

TEST_F(ProjectWithCameraPage, GetsACalibrationThatWasAwayBackWithWhatWasMaskedMeanwhile) {
  const std::string calibration = folder_ / "drive/studio.cal";
  std::filesystem::create_directory(folder_ / "drive");
  Camera(1).AddBlockingRectangles({{{10, 20, 60, 80}}});
  document_->SaveFile(calibration);
  // Saving a calibration elsewhere isn't enough to make the project use that file. Loading it is
  // what does so here, as the stored path confirms below.
  document_->LoadFile(calibration);
  Save();
  ASSERT_THAT(Stored().calibrations, ElementsAre(calibration));

  std::filesystem::rename(folder_ / "drive", folder_ / "away");
  // Yes keeps the missing file in the project, which is why its path is stored again below
  // although nothing could be read from it.
  answer_ = Answer::kYes;
  Reopen();
  EXPECT_THAT(question_, HasSubstr("stay part of the project"));
  Connect();
  for (const int serial : {1, 2}) Camera(serial).AddBlockingRectangles({{{100, 20, 160, 80}}});
  Save();
  EXPECT_THAT(Stored().calibrations, ElementsAre(calibration));

  std::filesystem::rename(folder_ / "away", folder_ / "drive");
  Reopen();
  Connect();
  EXPECT_TRUE(DocIsCalibrated());
  // Camera 1 has the rectangle of the returned file and the one drawn while it was away, camera 2
  // only the latter. So a file that was missing in between is joined with the newer masks, whereas
  // one that was there all the time decides alone, as in the test above.
  EXPECT_THAT(CountMasks(), ElementsAre(2, 1, 0, 0));
}

TEST_F(StudioProject, IsLiveWithItsOwnCalibrationAfterTheStartOptions) {
  Record2DTake(10);
  // Gives camera 1 a place of its own, so that the x compared after the opening shows whether the
  // project's calibration was taken.
  const SyntheticCamera moved({5, 2, 0}, {0, 1, 0}, SyntheticCamera::Optics());
  DocFindCamera(1, true)->ApplyCalibResult(moved.Result());
  const float x = DocFindCamera(1, true)->position.x;
  Save();

  SelectCamerasOption = StartCamerasOption = true;
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  EXPECT_THAT(offered_, IsEmpty());
  EXPECT_EQ(CurrentAppMode, AppMode::kCapture);
  ASSERT_TRUE(CamerasRunning);
  EXPECT_NEAR(DocFindCamera(1, true)->position.x, x, 1e-5);
  EXPECT_EQ(DocGet2DTakeCount(), 1);
  Deliver(Show({0, 1, 0}));
}

TEST_F(StudioProject, OpensWithoutTheFilesThatAreMissingDamagedOrOfAnotherKind) {
  Record2DTake(10);
  DocAddSkeleton(SampleRigidBody("Bat"));
  Save();
  ProjectFile project = Stored();
  const std::string take = project.takes_2d.front();
  for (const char* name : {"bad.pt2", "bad.pt3", "bad.cal", "bad.skl"}) {
    WriteContent(Here(name), "nothing of the kind");
  }
  // One damaged file, one of another kind (the project itself) and one that is missing. Only
  // missing files are sought; the others are listed in the question. The model on D: isn't sought
  // either, because Bat's file of the same name lies beside the project.
  project.takes_2d = {Here("bad.pt2"), project_, "D:\\takes\\moved.pt2"};
  project.takes_3d = {Here("bad.pt3"), Here("gone.pt3")};
  project.calibrations = {Here("bad.cal")};
  project.models = {Here("bad.skl"), "D:\\models\\untitled.rgb"};
  {
    // The archive has to be destroyed before the project is opened, so that everything is in the
    // file by then.
    CMoCapArchive archive(project_, CArchive::store);
    project.Serialize(archive);
    archive.Write<int32_t>(1);  // a block that ends too early
  }

  // The answer for "moved.pt2", and so the only one of the three 2D takes that opens.
  pointed_to_ = take;
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  EXPECT_THAT(sought_, ElementsAre("moved.pt2", "gone.pt3"));
  EXPECT_THAT(shown_, ElementsAre(HasSubstr("keep their defaults")));
  EXPECT_THAT(question_, AllOf(HasSubstr("bad.pt2"), HasSubstr("show.mcp"), HasSubstr("bad.pt3"),
                               HasSubstr("bad.cal"), HasSubstr("bad.skl")));
  EXPECT_EQ(DocGet2DTakeCount(), 1);
  EXPECT_NE(DocGet2DCurrentFrame(), nullptr);
  EXPECT_EQ(DocGet3DTakeCount(true), 0);
  EXPECT_EQ(DocGetSkeletonCount(), 1);
}

TEST_F(StudioProject, StaysAsItWasWhenItCannotBeSaved) {
  Save();
  const std::string before = ContentOf(project_);
  // Changed so that a project file written in spite of the failure would differ from the content
  // read before.
  document_->project_title = "Another";
  SetRecordingState(true);
  // A running recording makes the saving fail as a whole, with an exception, and goes on
  // undisturbed. The test below has the other outcome: single files fail, and the project is saved
  // all the same.
  EXPECT_THROW(document_->SaveFile(project_), ArchiveError);
  EXPECT_TRUE(Recording::Get().IsRunning());
  Deliver(Show({0, 1, 0}));
  SetRecordingState(false);
  EXPECT_EQ(ContentOf(project_), before);
}

TEST_F(StudioProject, IsSavedWithoutWhatCannotBeWritten) {
  Save();
  std::filesystem::create_directories(folder_ / "no/bat.rgb");  // which has the name
  document_->project_title = "Another";
  DocSetSkeletonFilePath(DocAddSkeleton(SampleRigidBody("Bat")), folder_ / "no/bat.rgb");
  DocAddSkeleton(SampleRigidBody("Ball"));
  EXPECT_TRUE(document_->SaveFile(project_));
  EXPECT_THAT(shown_, ElementsAre(AllOf(HasSubstr("The project was saved"), HasSubstr("bat.rgb"))));
  EXPECT_TRUE(document_->IsModified()) << "or it would be lost without a question";
  EXPECT_EQ(Stored().title, "Another");
  // The model that couldn't be written is still named, so its path isn't lost and the next Save
  // tries it again. The failure doesn't keep the one after it from being saved either.
  EXPECT_THAT(Stored().models, ElementsAre(folder_ / "no/bat.rgb", Here("untitled.rgb")));

  std::filesystem::remove(folder_ / "no/bat.rgb");
  Save();
  EXPECT_FALSE(document_->IsModified());
  EXPECT_TRUE(std::filesystem::exists(folder_ / "no/bat.rgb"));
}

TEST_F(StudioProject, MissesNoTakeThatFoundNoRoomYet) {
  Save();
  // The project's folder is out of reach only while the recording is made, and is back before the
  // first attempt to save it.
  std::filesystem::rename(folder_ / "here", folder_ / "away");
  Record2DTake(2000);
  std::filesystem::rename(folder_ / "away", folder_ / "here");
  const std::string take = TakeFilePath(DocGet2DTakeFilePath(0));
  {
    // The limit ends with this block, so that the second Save finds room.
    const SmallDisk disk(50'000);  // bytes
    Save();
  }
  EXPECT_THAT(shown_.back(), AllOf(HasSubstr("The project was saved"), HasSubstr(take)));
  EXPECT_TRUE(document_->IsModified());
  // Unlike the model in the test above, a take that has no file yet isn't listed. The document
  // stays modified, and the next Save writes and names it.
  EXPECT_THAT(Stored().takes_2d, IsEmpty());
  Save();
  EXPECT_THAT(Stored().takes_2d, ElementsAre(take));
}

TEST_F(StudioProject, WritesOnlyWhatWasChanged) {
  Record2DTake(5);
  Record3DTake();
  DocAddSkeleton(SampleRigidBody("Bat"));
  DocAddSkeleton(SampleRigidBody("Ball"));
  Save();
  // Maps the files beside the project to their times of writing. The project's own file is left
  // out, as only those that it names are compared.
  const auto versions = [&] {
    std::map<std::string, std::filesystem::file_time_type> times;
    for (const auto& file : std::filesystem::directory_iterator(folder_ / "here")) {
      times[file.path().filename()] = file.last_write_time();
    }
    times.erase("show.mcp");
    return times;
  };
  const auto before = versions();
  // These are the 3D take, the two models and the calibration. The 2D take was recorded before the
  // project had a folder and lies outside.
  EXPECT_EQ(before.size(), 4U);
  Save();
  EXPECT_EQ(versions(), before);
  // Opening mustn't count as a change, neither after the first Save nor after a Save of what was
  // itself only opened.
  for (int opened = 0; opened < 2; ++opened) {
    ASSERT_TRUE(document_->OnOpenDocument(project_));
    EXPECT_FALSE(document_->IsModified());
    Save();
    EXPECT_EQ(versions(), before);
  }

  DocHoldSkeleton(1)->GetMarker(0)->SetName("Tip");
  Save();
  // The comparison works both ways: the time must differ for "untitled1.rgb", the file of model 1,
  // and must be equal for the other three.
  const auto after = versions();
  for (const auto& [name, time] : before)
    EXPECT_EQ(after.at(name) != time, name == "untitled1.rgb");
}

TEST_F(StudioProject, AsksBeforeItReplacesWhatAnotherProgramHasSaved) {
  Record3DTake();
  Save();
  const std::string take = Here("untitled.pt3");
  // Writes to the track directly and therefore marks it as modified itself. Each call uses another
  // x, so that the frames do differ from those saved before.
  const auto edit = [&](float x) {
    auto& track = *document_->Get3DTakes()->GetUnlabeledTrack(0);
    track.SetAtGrow(2, C3DTrack(0.02F, CVector3{x, 0, 0}));
    track.SetModified(true);
  };
  edit(1);
  Save();
  EXPECT_EQ(question_, "") << "it was this program";

  WriteContent(take, "the other's");
  Save();
  EXPECT_EQ(ContentOf(take), "the other's") << "nothing was changed here";
  edit(2);
  Save();
  EXPECT_THAT(question_, HasSubstr("untitled.pt3"));
  EXPECT_EQ(ContentOf(take), "the other's");
  EXPECT_TRUE(document_->IsModified());

  answer_ = Answer::kYes;  // both are kept
  Save();
  EXPECT_EQ(ContentOf(take), "the other's");
  EXPECT_THAT(Stored().takes_3d, ElementsAre(Here("untitled(1).pt3")));
  EXPECT_FALSE(document_->IsModified());
  // Nothing was edited since the last Save, but the frames lie in no file any more once this one
  // is replaced. They get a new file again, and as (1) is taken, it becomes (2).
  WriteContent(Here("untitled(1).pt3"), "the other's");
  Save();
  EXPECT_THAT(Stored().takes_3d, ElementsAre(Here("untitled(2).pt3")));
}

TEST_F(StudioProject, InACopiedFolderLeavesTheOriginalAlone) {
  Record3DTake();
  DocAddSkeleton(SampleRigidBody("Bat"));
  std::filesystem::create_directory(Here("props"));
  DocSetSkeletonFilePath(DocAddSkeleton(SampleRigidBody("Ball")), Here("props/ball.rgb"));
  DocSetSkeletonFilePath(DocAddSkeleton(SampleRigidBody("Cup")), folder_ / "untitled.rgb");
  Save();
  // The second copy lies in a folder called "here" like the source, so that "here/untitled.rgb"
  // also exists below "copy". The project in "copy" must still choose the files directly beside
  // it.
  for (const char* const copy : {"copy", "copy/here"}) {  // and a backup within it
    std::filesystem::copy(folder_ / "here", folder_ / copy,
                          std::filesystem::copy_options::recursive);
  }
  ASSERT_TRUE(document_->OnOpenDocument(folder_ / "copy/show.mcp"));
  // The take and the models from inside the project's folder lead into the copy, with "props" kept
  // as a part of the path. The last model came from outside and keeps its path, although
  // "copy/untitled.rgb" has the same name.
  EXPECT_EQ(DocGet3DTakeFilePath(0), folder_ / "copy/untitled.pt3");
  EXPECT_EQ(DocGetSkeletonFilePath(0), folder_ / "copy/untitled.rgb");
  EXPECT_EQ(DocGetSkeletonFilePath(1), folder_ / "copy/props/ball.rgb");
  EXPECT_EQ(DocGetSkeletonFilePath(2), folder_ / "untitled.rgb");

  // Files from elsewhere aren't taken for those of the same name beside the project.
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  EXPECT_EQ(DocGetSkeletonFilePath(0), Here("untitled.rgb"));
  EXPECT_EQ(DocHoldSkeleton(2)->GetName(), "Cup");
  // Bat's file now lies beside the project without being named by it. Cup moves up to index 1 and
  // has the same file name in the outer folder, so a mix-up would show as the name Bat. The second
  // round opens what a reopened project has stored.
  DocDeleteSkeleton(0);  // but its file stays
  for (int day = 0; day < 2; ++day) {
    Save();
    ASSERT_TRUE(document_->OnOpenDocument(project_));
    EXPECT_EQ(DocHoldSkeleton(1)->GetName(), "Cup");
  }

  // Nor while they are away.
  std::filesystem::rename(folder_ / "untitled.rgb", folder_ / "away.rgb");
  answer_ = Answer::kYes;
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  // Only Ball is left. Bat's file beside the project would fit by its name, but mustn't stand in
  // for the missing Cup.
  EXPECT_EQ(DocGetSkeletonCount(), 1);
  EXPECT_THAT(question_, HasSubstr("\"" + (folder_ / "untitled.rgb") + "\""));
  Save();
  std::filesystem::rename(folder_ / "away.rgb", folder_ / "untitled.rgb");
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  EXPECT_EQ(DocHoldSkeleton(1)->GetName(), "Cup");
}

TEST_F(StudioProject, OpensTheFilesThatItNamesAndNotThoseOfTheSameNameBesideIt) {
  std::filesystem::create_directory(folder_ / "props");
  for (const char* const place : {"props", "here"}) {
    // Each model is named after its folder, so GetName tells below which of the two files of the
    // same name was opened.
    const int model = DocAddSkeleton(SampleRigidBody(place));
    ASSERT_TRUE(document_->SaveFile(folder_ / place + "/untitled.rgb", model));
  }
  Store(&ProjectFile::models, {folder_ / "props/untitled.rgb"});
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  ASSERT_EQ(DocGetSkeletonCount(), 1);
  EXPECT_EQ(DocHoldSkeleton(0)->GetName(), "props");

  // But those that marked such files meant the one beside the project, which may be a copy.
  const std::string path = folder_ / "props/untitled.rgb";
  for (const auto& [stored, name] : {std::pair(path, "here"), std::pair("/." + path, "props")}) {
    // The last argument stores a project of the kind that marks files. In it the plain path opens
    // the file beside the project, while the same path with "/." in front, which leads to the same
    // place, opens the one in "props".
    Store(&ProjectFile::models, {stored}, true);
    ASSERT_TRUE(document_->OnOpenDocument(project_));
    EXPECT_EQ(DocHoldSkeleton(0)->GetName(), name);
  }
}

TEST_F(StudioProject, AsksForEachMissingFileThatLiesInNoFolderThatTheUserHasShown) {
  ProjectFile::Paths takes;
  for (const char* const place : {"a", "b"}) {
    std::filesystem::create_directory(folder_ / place);
    for (const int take : {1, 2}) {
      Record3DTake().SaveTake(-1, folder_ / Format("%s/%s%d.pt3", place, place, take));
      takes.push_back(Format("/gone/%s%d.pt3", place, take));
    }
  }
  Store(&ProjectFile::takes_3d, takes);
  // Finds a file in the folder of its first letter: "a1.pt3" in "a". After that answer "a2.pt3" is
  // found in the same folder unasked, but "b1.pt3" isn't, so four missing files need two
  // questions.
  find_ = [&](const std::string& name) { return folder_ / name.substr(0, 1) + "/" + name; };
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  EXPECT_THAT(sought_, ElementsAre("a1.pt3", "b1.pt3"));
  EXPECT_EQ(DocGet3DTakeCount(true), 4);

  // An empty function finds nothing, which counts as cancelling. No further file is asked for
  // then, not even one from another folder. The names gather over several openings, so they are
  // cleared first.
  find_ = {};
  sought_.clear();
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  EXPECT_THAT(sought_, ElementsAre("a1.pt3")) << "the user has cancelled";
}

TEST_F(StudioProject, OpensAtOnceWhateverLengthItsPathsHave) {
#ifdef __SANITIZE_ADDRESS__
  constexpr int kMany = 10;  // It looks at every letter that the system gets.
#else
  constexpr int kMany = 100;
#endif
  // One path of 30,000 nested folders, and many of 2,000 each, as "/a" has two letters. Work that
  // grows with the square of the depth shows in the first case, and work repeated for each path in
  // the second.
  for (const auto& [length, count] : {std::pair(60'000U, 1), {4000U, kMany}}) {
    std::string path;
    while (path.size() < length) path += "/a";
    Store(&ProjectFile::takes_3d, ProjectFile::Paths(count, path + ".pt3"));
    const std::clock_t begin = std::clock();  // of this process, however busy the machine is
    ASSERT_TRUE(document_->OnOpenDocument(project_));
    EXPECT_LT(std::clock() - begin, 5 * CLOCKS_PER_SEC) << length;
    // A hundred paths of 4,000 letters would make 400,000 if the question held them in full, so it
    // has to shorten them.
    EXPECT_LT(question_.size(), 5000U) << "it fits on the screen";
  }
}

TEST_F(StudioProject, FollowsItsFolderThatWasRenamedWhileItWasOpen) {
  Record3DTake();
  DocAddSkeleton(SampleRigidBody("Bat"));
  Record2DTake(3);
  Save();
  WriteContent(Here("film.avi"), "a film");
  DocAddSceneAVFile(Here("film.avi"));
  std::filesystem::path folder = folder_ / "here";
  for (const auto& [day, is_file_renamed] : {std::pair("monday", false), {"tuesday", true}}) {
    // Each day also adds a take before the folder is renamed, so paths from different days have to
    // follow together.
    Record2DTake(4);
    const std::filesystem::path former = std::exchange(folder, folder_ / day);
    std::filesystem::rename(former, folder);
    // The former file name is taken before project_ changes. On Monday only the folder is renamed,
    // and the project is saved under a new name in it; on Tuesday its file is renamed along with
    // the folder.
    const std::filesystem::path file = std::filesystem::path(project_).filename();
    project_ = folder / (std::string(day) + ".mcp");
    if (is_file_renamed) std::filesystem::rename(folder / file, project_);
    Save();
    const ProjectFile stored = Stored();
    int files = 0;
    for (const ProjectFile::List list : ProjectFile::kLists) {
      for (const std::string& path : stored.*list) {
        EXPECT_TRUE(std::filesystem::exists(path)) << path;
        ++files;
      }
    }
    // Guards the loop above, which would pass without checking anything if the lists were empty.
    EXPECT_GE(files, 5);
  }
}

TEST_F(StudioProject, FollowsItsRenamedFolderWithItsCalibrationAlsoWithoutCameras) {
  Record2DTake(3);
  Save();
  const std::string calibration = ContentOf(Here("untitled.cal"));
  // Without cameras the calibration can't be made anew, so its path has to follow the folder while
  // the bytes stay the same.
  ASSERT_TRUE(document_->OnOpenDocument(project_));  // and no camera is selected
  std::filesystem::rename(folder_ / "here", folder_ / "monday");
  project_ = folder_ / "monday/show.mcp";
  Save();
  const std::string moved = folder_ / "monday/untitled.cal";
  EXPECT_THAT(Stored().calibrations, ElementsAre(moved));
  EXPECT_EQ(ContentOf(moved), calibration);
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  EXPECT_TRUE(DocFindCamera(1, false)->calibrated);
}

// The take lies one folder above the project, and both move with "studio". The stored path has
// become wrong, but the file's place relative to the project hasn't, and that is enough to find it
// without asking.
TEST_F(StudioProject, FindsWhatWasMovedWithItFromTheFolderAbove) {
  std::filesystem::create_directories(folder_ / "studio/show");
  Record3DTake();
  document_->Get3DTakes()->SaveTake(-1, folder_ / "studio/2026-12-27_13-57-44_Take.pt3");
  ASSERT_TRUE(document_->SaveFile(folder_ / "studio/show/show.mcp"));
  std::filesystem::rename(folder_ / "studio", folder_ / "moved");
  ASSERT_TRUE(document_->OnOpenDocument(folder_ / "moved/show/show.mcp"));
  EXPECT_TRUE(sought_.empty());
  EXPECT_EQ(DocGet3DTakeFilePath(0), folder_ / "moved/2026-12-27_13-57-44_Take.pt3");
}

TEST_F(StudioProject, KeepsThePathsOfFilesWhoseDriveIsAway) {
  std::filesystem::create_directory(folder_ / "drive");
  constexpr int kTakes = 20;
  for (int take = 0; take < kTakes; ++take) {
    Record3DTake();
    document_->Get3DTakes()->SaveTake(-1, folder_ / Format("drive/%d.pt3", take));
  }
  Save();
  const ProjectFile before = Stored();
  ASSERT_EQ(before.takes_3d.size(), size_t{kTakes});
  std::filesystem::rename(folder_ / "drive", folder_ / "away");
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  EXPECT_EQ(sought_.size(), 1U);
  // Eight of the 20 names are listed and the other 12 only counted, which keeps the question
  // short.
  EXPECT_THAT(question_, AllOf(HasSubstr("0.pt3"), HasSubstr("and 12 more")));
  EXPECT_EQ(DocGet3DTakeCount(true), 0);
  document_->project_comments = "one";
  Save();
  EXPECT_EQ(Stored().takes_3d, before.takes_3d);
  std::filesystem::rename(folder_ / "away", folder_ / "drive");
  // This take is still in the project as a missing one. Loading it by hand mustn't make the next
  // Save name it twice or drop the other 19.
  document_->LoadFile(folder_ / "drive/3.pt3");
  Save();
  EXPECT_THAT(Stored().takes_3d, testing::UnorderedElementsAreArray(before.takes_3d));
  std::filesystem::rename(folder_ / "drive", folder_ / "away");

  // All are found where the user finds one.
  pointed_to_ = folder_ / "away/0.pt3";
  sought_.clear();
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  EXPECT_EQ(sought_.size(), 1U);
  EXPECT_EQ(DocGet3DTakeCount(true), kTakes);
  EXPECT_TRUE(document_->IsModified()) << "the project's file doesn't know where they are";

  // What was found last time wasn't saved, so the project's file still names the drive, and the
  // takes are missing again. The answer No now removes them from it.
  pointed_to_.reset();
  answer_ = Answer::kNo;  // They are gone for good.
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  Save();
  EXPECT_THAT(Stored().takes_3d, IsEmpty());
}

TEST_F(StudioProject, AsksBeforeChangedTrajectoriesAreDropped) {
  EXPECT_TRUE(DocPromptSaveChanges());
  C3DTrackStreamArray& takes = Record3DTake();
  takes.SetModified(true);
  // The fixture's answer up to here is neither Yes nor No, so the caller gets false and must not
  // go on to drop the takes.
  EXPECT_FALSE(DocPromptSaveChanges());
  EXPECT_EQ(question_, "Save changes to " + folder_ / "Untitled.pt3" + "?");

  answer_ = Answer::kYes;
  // The folder "no" doesn't exist, so saving fails in spite of the Yes. The result is false again
  // and the takes stay modified, or the frames would be lost.
  takes.SetTakeFilePath(-1, folder_ / "no/folder.pt3");
  EXPECT_FALSE(DocPromptSaveChanges());
  EXPECT_THAT(shown_, ElementsAre(HasSubstr("folder.pt3")));
  EXPECT_TRUE(takes.IsModified());

  // No has to come first: the file mustn't exist after it, and would if Yes had already written
  // it. Both answers let the caller go on.
  for (const Answer answer : {Answer::kNo, Answer::kYes}) {
    answer_ = answer;
    takes.SetTakeFilePath(-1, Here("walk.pt3"));
    takes.SetModified(true);
    EXPECT_TRUE(DocPromptSaveChanges());
    EXPECT_EQ(takes.IsModified(), answer == Answer::kNo);
    EXPECT_EQ(std::filesystem::exists(Here("walk.pt3")), answer == Answer::kYes);
  }

  question_.clear();
  EXPECT_TRUE(DocPromptSaveChanges());
  EXPECT_EQ(question_, "");
  std::filesystem::remove(Here("walk.pt3"));
  EXPECT_TRUE(DocPromptSaveChanges());
  EXPECT_THAT(question_, HasSubstr("walk.pt3\" has gone"));
  EXPECT_TRUE(std::filesystem::exists(Here("walk.pt3"))) << "its frames were nowhere else";

  // The other's file is kept, and the Yes saves the frames as "walk(1).pt3". The stored project
  // still names "walk.pt3", which is why the document counts as modified.
  Save();
  WriteContent(Here("walk.pt3"), "the other's");
  EXPECT_TRUE(DocPromptSaveChanges());
  EXPECT_TRUE(document_->IsModified()) << "the project's file only knows the other's";

  Save();
  // The same happens to the new file, but this time the user says No. That answer is remembered,
  // so the Save that follows doesn't ask about the same frames again.
  WriteContent(Here("walk(1).pt3"), "the other's");
  answer_ = Answer::kNo;
  const TakeCommand command;
  EXPECT_TRUE(DocPromptSaveChanges());
  question_.clear();
  Save();
  EXPECT_EQ(question_, "") << "they are given up";
}

TEST(ProjectFile, HasTheListsOfItsVersion) {
  // Each list holds its own index as its only path, so the result tells from which place it was
  // read. Scene videos stand at 4 in version 2, at 5 in version 3 and at 6 in version 4, where the
  // grayscale takes come in at 4. Version -1 stands for a file without a header. Below version 1
  // the title is left empty although a string stands in its place.
  const struct {
    int version;
    int lists;
    const char* title;
    ProjectFile::Paths grayscale_takes, scene_videos;
  } cases[] = {{-1, 4, "", {}, {}},        {0, 4, "", {}, {}},
               {1, 4, "Title", {}, {}},    {2, 5, "Title", {}, {"4"}},
               {3, 6, "Title", {}, {"5"}}, {4, 7, "Title", {"4"}, {"6"}}};
  for (const auto& [version, lists, title, grayscale_takes, scene_videos] : cases) {
    SCOPED_TRACE(version);
    std::vector<uint8_t> bytes;
    CMoCapArchive old(&bytes, "old.mcp");
    if (version >= 0) old.WriteHeader(version);
    old.WriteString("Title");
    old.WriteString("Comments");
    for (int list = 0; list < lists; ++list) {
      old.WriteCount(1);
      old.WriteString(std::to_string(list));
    }
    old.Close();

    // The pointer above made an archive that stores into the bytes; the bytes themselves make one
    // that loads. It is created only after Close, when they are complete. No bytes may be left, as
    // these versions are below kFirstWithSettings and have nothing after their lists.
    CMoCapArchive archive(bytes, "old.mcp");
    ProjectFile project;
    project.Serialize(archive);
    EXPECT_EQ(project.title, title);
    EXPECT_THAT(project.models, ElementsAre("3"));
    EXPECT_EQ(project.grayscale_takes, grayscale_takes);
    EXPECT_EQ(project.scene_videos, scene_videos);
    EXPECT_EQ(archive.BytesLeft(), 0U);
  }
}

TEST(UniqueDataFileName, HasTheExtensionOfItsKind) {
  const TestFolder folder;
  WriteContent(folder / "walk(4).pt3", "");
  // The second name exists, so its number is raised from 4 to 5 instead of a second one being
  // added. The extension is replaced in the first case, but appended in the last two, so
  // "walk.mcp" keeps its own in "walk.mcp.cal".
  const std::tuple<const char*, DataKind, const char*> cases[] = {
      {"walk.pt2", DataKind::k3DTake, "walk.pt3"},
      {"walk(4).pt3", DataKind::k3DTake, "walk(5).pt3"},
      {"walk.PT2", DataKind::kC3d, "walk.PT2.c3d"},
      {"walk.mcp", DataKind::kCalibration, "walk.mcp.cal"}};
  for (const auto& [name, kind, unique] : cases) {
    EXPECT_EQ(MakeUniqueFileName("", folder / name, kind), folder / unique);
  }
  // Without a certain kind there is no extension to give, and without a name nothing to build on.
  // Both yield an empty string, which callers have to expect.
  EXPECT_EQ(MakeUniqueFileName("", folder / "walk", DataKind::kAny), "");
  EXPECT_EQ(MakeUniqueFileName(folder.path(), "", DataKind::k3DTake), "");
}

}  // namespace
