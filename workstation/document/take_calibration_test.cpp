/*
 * Checks which calibration the cameras have, and which one each file holds, while takes, projects
 * and calibration files are recorded, opened, saved and switched. Calibrations are told apart by
 * camera height, so a wrong number shows which one has leaked. In edit mode the shown cameras are
 * those of the current take, in capture mode the live ones, and many tests go back and forth
 * between the two to see that neither overwrites the other. One long random test keeps its own
 * account of what should be and compares it after each step. The last test follows grayscale
 * cameras as their slots shift.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <map>
#include <random>
#include <set>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/text.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/kept_cameras.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"
#include "workstation/document/items/current_take.h"
#include "workstation/document/items/unsaved_changes.h"
#include "workstation/document/project_file.h"
#include "workstation/document/recording_rescue.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/doors/outside_calls.h"

namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

// A studio with several calibrations, which differ in the height of the floor and thus of all
// cameras.
class TakeCalibrations : public StudioTest {
 protected:
  TakeCalibrations() { SaveCalibrations(); }

  void SaveCalibrations() {
    // The last height stays in force, so each test begins with cameras at 2.
    for (const float height : {3.0F, 2.5F, 2.0F}) {
      // ApplyGroundPlane moves a camera by a difference, from 3 to 2.5 by -0.5. It is worked out
      // before the loop because Height() reads the first camera, which the loop moves as well.
      const float rise = height - Height();
      for (int slot = 0; const auto camera = DocGetCamera(slot); ++slot) {
        camera->ApplyGroundPlane(CMatrix4(), 1, rise);
      }
      document_->SaveFile(CalibrationAt(height));
    }
  }

  std::string CalibrationAt(float height) const { return folder_ / Format("%.1f.cal", height); }
  void Calibrate(float height) { document_->LoadFile(CalibrationAt(height)); }
  // Of the first camera, as it is shown.
  static float Height() { return DocFindCamera(1, true)->Shown().position.y; }
  // The list is a snapshot that shares ownership, so the cameras in it outlive a change of mode or
  // selection.
  static std::vector<std::shared_ptr<CCameraBase>> ListCameras() {
    std::vector<std::shared_ptr<CCameraBase>> cameras;
    for (int slot = 0; auto camera = DocGetCamera(slot); ++slot) {
      cameras.push_back(std::move(camera));
    }
    return cameras;
  }

  // Makes one 2D take of five frames with the calibration that is live at this moment. No separate
  // order ends the recording, the cameras are just stopped.
  void Record() {
    StartStopAllCameras(true);
    ASSERT_TRUE(SetRecordingState(true));
    for (int i = 0; i < 5; ++i) Deliver(Show({0, 1, 0}));
    StartStopAllCameras(false);
  }
  // Of all 2D takes, one after the other.
  std::vector<float> HeightsOfTakes() {
    std::vector<float> heights;
    for (int take = 0; take < DocGet2DTakeCount(); ++take) {
      // Selecting a take brings up its cameras. The last take stays selected afterwards, which
      // matters to a test that goes on.
      SetCurrentTake(DataKind::k2DTake, take);
      EXPECT_EQ(DocGet2DCurrentTakeIndex(), take);
      // 0 stands for a take without a calibration, as none of the saved heights is 0.
      heights.push_back(DocIsCalibrated() ? Height() : 0);
    }
    return heights;
  }

  const std::string project_ = folder_ / "project.mcp";
};

TEST_F(TakeCalibrations, AreTheirOwnAndLeaveTheLiveCamerasTheirs) {
  Record();
  // The take was recorded at 2, so from here on the live cameras and the take differ.
  Calibrate(2.5F);
  const std::string calibration = ContentOf(CalibrationAt(2.5F));
  SetAppMode(AppMode::kEdit);
  EXPECT_FLOAT_EQ(Height(), 2);
  // Saved while the take's cameras at 2 are shown. Writing these to the live calibration's file
  // would spoil 2.5.cal.
  document_->SaveFile(project_);
  EXPECT_TRUE(ContentOf(CalibrationAt(2.5F)) == calibration);

  SetAppMode(AppMode::kCapture);
  EXPECT_FLOAT_EQ(Height(), 2.5F);
  document_->SaveFile(project_);
  EXPECT_TRUE(ContentOf(CalibrationAt(2.5F)) == calibration);
  Record();
  SetAppMode(AppMode::kEdit);
  EXPECT_THAT(HeightsOfTakes(), ElementsAre(FloatNear(2, 1e-5), FloatNear(2.5F, 1e-5)));
}

TEST_F(TakeCalibrations, SurviveReopeningTheProjectAndANewTitle) {
  Record();
  Calibrate(2.5F);
  const std::string take = TakeFilePath(DocGet2DTakeFilePath(0));
  document_->SaveFile(project_);
  // The second round opens what the first one has saved, so a calibration that is lost when the
  // title is rewritten shows up there.
  for (const char* const title : {"New", "Newer"}) {
    ASSERT_TRUE(document_->OnOpenDocument(project_));
    EXPECT_FLOAT_EQ(Height(), 2);
    DocSet2DTakeTitle(0, title, true);
    document_->SaveFile(project_);
  }
  // Opened without the project, the take's own file has to supply both title and calibration.
  ASSERT_TRUE(document_->OnOpenDocument(take));
  EXPECT_EQ(DocGet2DTakeTitle(0), "Newer");
  EXPECT_FLOAT_EQ(Height(), 2);
}

TEST_F(TakeCalibrations, OfTodayAreNotReplacedByYesterdaysWhenTheProgramDied) {
  const auto known_height = [] { return DocFindCamera(1, false)->position.y; };
  document_->project_notes = std::make_shared<ProjectNotes>();
  Calibrate(3);
  document_->SaveFile(project_);
  // Discarded after the project is saved, so that the notes cover just what happens from here on.
  document_->project_notes->Discard();
  Calibrate(2.5F);
  StartStopAllCameras(false);
  DocRemoveCamera(4, true);
  DocTakeOverCalibration({1, 2, 3});
  document_->SaveFile(folder_ / "today.cal");  // as the wizard does at its end

  // Plays the crash: the notes go without Discard, and before OnNewDocument, so that emptying the
  // document isn't noted as well.
  document_->project_notes.reset();
  document_->OnNewDocument();
  document_->project_notes = std::make_shared<ProjectNotes>();
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  document_->SetPathName(project_);
  // The project itself still holds 3. Only ReturnToProject brings back today's 2.5 from the noted
  // file.
  EXPECT_FLOAT_EQ(known_height(), 3);
  EXPECT_THAT(ReturnToProject(*document_), HasSubstr("today.cal"));
  EXPECT_FLOAT_EQ(known_height(), 2.5F);
  EXPECT_FALSE(DocFindCamera(4, false)->calibrated) << "yesterday's doesn't fit the others";
}

TEST_F(TakeCalibrations, ThatAWizardLeftWithoutAFileOutlastACrash) {
  const auto known_height = [] { return DocFindCamera(1, false)->position.y; };
  // Leaves the calibration provisional, so that a case can do something before end_wizard. With a
  // rise of 0 the cameras stay where they are but are still taken over.
  const auto wizard = [&](float rise) {
    DocSetCalibrationProvisional(true);
    std::vector<int32_t> ids;
    for (const auto& camera : ListCameras()) {
      if (rise != 0) camera->ApplyGroundPlane(CMatrix4(), 1, rise);
      ids.push_back(camera->GetId());
    }
    DocTakeOverCalibration(ids);
  };
  const auto end_wizard = [] { DocSetCalibrationProvisional(false); };
  const auto nothing = [] {};
  const struct {
    const char* what;
    // Run while the calibration is still provisional and after it has become final.
    std::function<void()> before_end, after_end;
    // All cases start at 3: a rise of -0.75 gives 2.25, and a second run with -1 gives 1.25. A
    // file opened afterwards wins over the wizard, so the last case ends at 2 and not at 2.5.
    float rise, height;
    const char* returned;
  } cases[] = {
      {"no file", nothing, nothing, -0.75F, 2.25F, "untitled"},
      {"a second run", nothing, [&] { wizard(-1), end_wizard(); }, -0.75F, 1.25F, "untitled"},
      {"nothing new", nothing, nothing, 0, 3, ""},
      {"a file", [&] { document_->SaveFile(folder_ / "today.cal"); }, nothing, -0.5F, 2.5F,
       "today"},
      {"a file that is opened afterwards", nothing,
       [&] { Calibrate(2), document_->NoteNewFile(CalibrationAt(2)); }, -0.5F, 2, "2.0"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    document_->project_notes = std::make_shared<ProjectNotes>();
    Calibrate(3);
    document_->SaveFile(project_);
    document_->SetPathName(project_);
    document_->project_notes->Discard();
    wizard(c.rise);
    c.before_end();
    end_wizard();
    c.after_end();

    document_->project_notes.reset();
    document_->OnNewDocument();
    // Runs between the crash and the new notes, and must not use up what ReturnToProject needs
    // afterwards.
    RecoverRecordings();
    document_->project_notes = std::make_shared<ProjectNotes>();
    ASSERT_TRUE(document_->OnOpenDocument(project_));
    document_->SetPathName(project_);
    const std::string sentence = ReturnToProject(*document_);
    EXPECT_THAT(sentence, HasSubstr(c.returned));
    // Without a comma the sentence can't be a list of several files.
    EXPECT_EQ(std::ranges::count(sentence, ','), 0) << sentence;
    // HasSubstr finds an empty expectation in any sentence, so emptiness has to be compared on its
    // own.
    EXPECT_EQ(sentence.empty(), *c.returned == 0);
    EXPECT_FLOAT_EQ(known_height(), c.height);
    document_->project_notes->Discard();
    // OnNewDocument has emptied the document, and the next case needs its four cameras again.
    for (const int serial : {1, 2, 3, 4}) DocActivateCamera(serial);
  }
}

TEST_F(TakeCalibrations, AreTheLiveOneForATakeFromBeforeThereWasAny) {
  Record();
  // The second take is recorded without a calibration. It has none of its own to show, so it
  // follows the live one to 2.5, while the first take keeps 2.
  DocSetCalibrationLoaded(false);
  Record();
  Calibrate(2.5F);
  SetAppMode(AppMode::kEdit);
  EXPECT_THAT(HeightsOfTakes(), ElementsAre(FloatNear(2, 1e-5), FloatNear(2.5F, 1e-5)));
}

TEST_F(TakeCalibrations, AreReplacedOnlyByTheOrderToSaveThisVeryTake) {
  Record();
  Record();
  SetAppMode(AppMode::kEdit);
  // The round without saving has to come first, since the other one changes the take's file for
  // good.
  for (const bool saves : {false, true}) {
    SetCurrentTake(DataKind::k2DTake, 0);
    Calibrate(3);
    EXPECT_FLOAT_EQ(Height(), 3);
    SetAppMode(AppMode::kCapture);
    EXPECT_FLOAT_EQ(Height(), 3);
    SetAppMode(AppMode::kEdit);
    EXPECT_FLOAT_EQ(Height(), 3) << "no other take was shown";
    DocSet2DTakeTitle(0, "New", true);
    // Saving the project keeps the new title but must not put the opened calibration into the
    // take. That takes the order below, with the take's path and index.
    document_->SaveFile(project_);
    if (saves) document_->SaveFile(TakeFilePath(DocGet2DTakeFilePath(0)), 0);
    // Take 0 keeps an opened calibration until another take is shown, so without this change
    // HeightsOfTakes would read 3 in both rounds.
    SetCurrentTake(DataKind::k2DTake, 1);
    EXPECT_THAT(HeightsOfTakes(), ElementsAre(FloatNear(saves ? 3 : 2, 1e-5), FloatNear(2, 1e-5)));
  }
}

TEST_F(TakeCalibrations, GoToNoCameraThatWasNotPartOfThem) {
  StartStopAllCameras(false);
  DocTakeOverCalibration({1, 2, 3});
  // Camera 4 has to be gone before three.cal is written, so that the file knows nothing of it.
  DocRemoveCamera(4, true);
  const std::string three = folder_ / "three.cal";
  document_->SaveFile(three);
  DocActivateCamera(4);
  // Gives camera 4 a calibration from another file, which it must lose when three.cal is opened:
  // it would not fit the other cameras.
  Calibrate(2.5F);
  ASSERT_TRUE(DocFindCamera(4, true)->calibrated);
  document_->LoadFile(three);
  EXPECT_TRUE(DocFindCamera(3, true)->calibrated);
  EXPECT_FALSE(DocFindCamera(4, true)->calibrated);
}

TEST_F(TakeCalibrations, ReachCamerasThatAreSelectedAfterTheirFileWasOpened) {
  // Sets camera 4 apart from the others, by a height of 2.5 instead of 2 and by its threshold, so
  // that both must have come from the file.
  DocFindCamera(4, true)->ApplyGroundPlane(CMatrix4(), 1, 0.5F);
  static_cast<CLumoraCam&>(*DocFindCamera(4, true)).SetThreshold(77);
  const std::string file = folder_ / "all.cal";
  document_->SaveFile(file);
  StartStopAllCameras(false);
  document_->OnNewDocument();
  const std::vector<int32_t> three{1, 2, 3};
  CameraChoices list;
  FillCameraList(list, SceneItemType::kLumoraCam);
  SelectCameraListItems(list, SceneItemType::kLumoraCam, &three);
  ASSERT_TRUE(ApplyCameraListSelection(list));
  ClearCameraList(list);
  // Camera 4 isn't selected yet. What the file says about it has to be kept until ConnectCameras
  // brings it in.
  document_->LoadFile(file);
  ConnectCameras();
  const auto late = std::dynamic_pointer_cast<CLumoraCam>(DocFindCamera(4, true));
  ASSERT_NE(late, nullptr);
  EXPECT_TRUE(late->calibrated);
  EXPECT_FLOAT_EQ(late->position.y, 2.5F);
  EXPECT_EQ(late->GetSettings().threshold, 77);
}

TEST_F(TakeCalibrations, StayInTheirFilesWhateverProjectIsCalibratedAnew) {
  const auto files = [this] {
    std::map<std::string, std::string> contents;
    // Goes into subfolders too, as the projects below are saved in folders of their own.
    for (const auto& file : std::filesystem::recursive_directory_iterator(folder_.path())) {
      if (file.path().extension() == ".cal") contents[file.path()] = ContentOf(file.path());
    }
    return contents;
  };
  const auto save = [this](const std::string& project) {
    std::filesystem::create_directories(std::filesystem::path(project).parent_path());
    document_->SaveFile(project);
    document_->SetPathName(project);
  };
  const auto open = [this](const std::string& project) {
    ASSERT_TRUE(document_->OnOpenDocument(project));
    document_->SetPathName(project);
  };
  // Reads the project with an archive of its own and leaves the document alone. at(0) throws if
  // the project names no calibration.
  const auto file_of = [](const std::string& path) {
    CMoCapArchive archive(path, CArchive::load);
    ProjectFile project;
    project.Serialize(archive);
    return project.calibrations.at(0);
  };
  const auto set_threshold = [](int threshold) {
    static_cast<CLumoraCam&>(*DocFindCamera(1, true)).SetThreshold(threshold);
  };
  // Twice, as each project then has a file of its own.
  const auto expect_to_change_no_file = [&](const std::string& project) {
    // Just the files that existed before a save are compared, so a new one may appear. In the
    // second round this includes the file that the first round made. The rise of 0.125 is exact in
    // binary, so repeated steps add no rounding errors.
    SCOPED_TRACE(project);
    for (int i = 0; i < 2; ++i) {
      const auto before = files();
      for (const auto& camera : ListCameras()) camera->ApplyGroundPlane(CMatrix4(), 1, 0.125F);
      save(project);
      for (const auto& [file, content] : before) EXPECT_TRUE(ContentOf(file) == content) << file;
    }
    const float height = Height();
    open(project);
    // Read before the cameras are connected, so the height comes from what the project has stored.
    EXPECT_FLOAT_EQ(DocFindCamera(1, false)->position.y, height);
    ConnectCameras();
  };

  const std::string monday = folder_ / "monday/show.mcp";
  // A new threshold alone doesn't give the project another calibration file: it still names
  // 3.0.cal.
  for (const int threshold : {55, 77}) {
    Calibrate(3);
    set_threshold(threshold);
    save(monday);
    EXPECT_EQ(file_of(monday), CalibrationAt(3)) << "it is the same calibration";
  }
  expect_to_change_no_file(monday);
  // By now Monday's project has its own file, which none of the following projects may write to.
  const std::string own = file_of(monday), content = ContentOf(own);
  for (const char* const next : {"monday/copy.mcp", "tuesday/show.mcp"}) {
    // Connecting the cameras before or after the first save under the new name must make no
    // difference.
    for (const bool has_cameras : {true, false}) {
      open(monday);
      if (has_cameras) ConnectCameras();
      save(folder_ / next);
      if (!has_cameras) ConnectCameras();
      set_threshold(99);
      save(folder_ / next);
      EXPECT_TRUE(ContentOf(own) == content) << "also the settings are the other project's";
      expect_to_change_no_file(folder_ / next);
    }
  }
  // Here the other project's calibration file is opened by hand in a new document, and must stay
  // untouched all the same.
  for (const char* const next : {"monday/new.mcp", "wednesday/show.mcp"}) {
    document_->OnNewDocument();
    ConnectCameras();
    document_->LoadFile(own);
    save(folder_ / next);
    expect_to_change_no_file(folder_ / next);
  }
}

TEST_F(TakeCalibrations, AreNotSharedWithAProjectThatWasSavedBesideTheirsWithoutCameras) {
  const std::string copy = folder_ / "copy.mcp", own = folder_ / "untitled.cal";
  const auto raise_cameras = [] {
    for (const auto& camera : ListCameras()) camera->ApplyGroundPlane(CMatrix4(), 1, 0.5F);
  };
  // The heights go from 2.5 to 3 for the project, and later to 3.5 for the copy.
  Calibrate(2.5F);
  raise_cameras();
  // No path has been set yet, hence the name untitled.cal for the file beside the project.
  document_->SaveFile(project_);
  const std::string calibration = ContentOf(own);
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  document_->SetPathName(project_);
  // Saved without connected cameras, so the copy still relies on the first project's calibration.
  // It has to part from it when it is calibrated itself.
  document_->SaveFile(copy);
  ASSERT_TRUE(document_->OnOpenDocument(copy));
  document_->SetPathName(copy);
  ConnectCameras();
  EXPECT_FLOAT_EQ(Height(), 3);
  raise_cameras();
  document_->SaveFile(copy);
  EXPECT_TRUE(ContentOf(own) == calibration);
  ASSERT_TRUE(document_->OnOpenDocument(copy));
  EXPECT_FLOAT_EQ(DocFindCamera(1, false)->position.y, 3.5F);
}

TEST_F(TakeCalibrations, OutlastAChoiceOfOtherCamerasWhileATakeIsShown) {
  Record();
  Calibrate(2.5F);
  // Listed before edit mode, so these are the live cameras and not those of the take.
  const auto all = ListCameras();
  // First one camera is dropped, then it comes back, both while the take is shown.
  for (const size_t count : {3U, 4U}) {
    SetAppMode(AppMode::kEdit);
    ::UseCameras({all.begin(), all.begin() + count});
    EXPECT_EQ(DocGetCameraCount(), 4) << "those of the take";
    for (const auto& camera : ListCameras()) EXPECT_FLOAT_EQ(camera->Shown().position.y, 2);
    SetAppMode(AppMode::kCapture);
    EXPECT_EQ(DocGetCameraCount(), count);
    for (const auto& camera : ListCameras()) EXPECT_FLOAT_EQ(camera->position.y, 2.5F);
  }
}

TEST_F(TakeCalibrations, AreMissedWhenTheyAreDamagedAndMendedByOpeningTheFileFromThatDay) {
  Record();
  const std::string take = TakeFilePath(DocGet2DTakeFilePath(0));
  const std::string content = ContentOf(take);
  // Cuts off the last ten bytes, so that the take's calibration can't be read.
  WriteContent(take, content.substr(0, content.size() - 10));
  Calibrate(2.5F);
  const auto open_alone = [&] {
    // Emptied first, so that the messages below come from this opening alone.
    shown_.clear();
    ASSERT_TRUE(document_->OnOpenDocument(take));
  };
  open_alone();
  EXPECT_THAT(shown_, ElementsAre(HasSubstr("please reload the calibration file")));
  Calibrate(2);
  // With the index the take is written again, now with the calibration opened while it was shown,
  // and the next opening has nothing to report.
  document_->SaveFile(take, 0);
  open_alone();
  EXPECT_THAT(shown_, IsEmpty());
  EXPECT_FLOAT_EQ(Height(), 2);
}

TEST_F(TakeCalibrations, HelpOutCamerasWithoutOneWhichKeepTheirSettingsAndMasks) {
  Record();
  // An empty list leaves no live camera calibrated, while the take keeps its calibration.
  DocTakeOverCalibration({});
  auto& camera = static_cast<CLumoraCam&>(*DocFindCamera(1, true));
  camera.SetThreshold(77);
  Vistrel::Camera& device = *camera.GetDevice();
  std::vector<uint8_t> mask(device.BlockingMaskWidth() * device.BlockingMaskHeight());
  mask[5] = 1;
  device.SetBlockingMask(mask);

  SetAppMode(AppMode::kEdit);
  // Saved in edit mode, the file gets the height of the take's cameras, but the threshold and mask
  // of the live ones.
  document_->SaveFile(folder_ / "yesterday.cal");
  SetAppMode(AppMode::kCapture);
  ASSERT_FALSE(camera.calibrated);
  // Changed after saving, so that 77 can only come back from the file.
  camera.SetThreshold(99);
  document_->LoadFile(folder_ / "yesterday.cal");
  EXPECT_FLOAT_EQ(Height(), 2);
  EXPECT_EQ(camera.GetSettings().threshold, 77);
  std::vector<uint8_t> mask_now(mask.size());
  device.GetBlockingMask(mask_now);
  EXPECT_TRUE(mask_now == mask);
}

TEST_F(TakeCalibrations, StayWithAllSettingsWhenAFileHasNoneForTheCameras) {
  auto& camera = static_cast<CLumoraCam&>(*DocFindCamera(1, true));
  DocTakeOverCalibration({});
  document_->SaveFile(folder_ / "settings.cal");
  Calibrate(2.5F);
  // Set after settings.cal was written, so that settings applied before the file is refused would
  // show.
  camera.SetThreshold(77);
  camera.AddBlockingRectangles({{{10, 20, 60, 80}}});
  EXPECT_THROW(document_->LoadFile(folder_ / "settings.cal"), ArchiveError);
  EXPECT_FLOAT_EQ(Height(), 2.5F);
  EXPECT_EQ(camera.GetSettings().threshold, 77);
  EXPECT_EQ(camera.blocking_rectangles.size(), 1U);
}

TEST_F(TakeCalibrations, AndTheFilesStayAsTheyAreWithoutConnectedCameras) {
  Record();
  Calibrate(2.5F);
  document_->SaveFile(project_);
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  ASSERT_EQ(DocGetCameraCount(SceneItemType::kLumoraCam, false), 0);
  const auto files = [this] {
    return std::pair(ContentOf(CalibrationAt(2.5F)), ContentOf(CalibrationAt(3)));
  };
  const auto before = files();
  // Opened while the take is shown and no camera is connected: the take shows 3 for now, and 3
  // also becomes the live calibration.
  Calibrate(3);
  EXPECT_FLOAT_EQ(Height(), 3);
  document_->SaveFile(project_);
  EXPECT_TRUE(files() == before);
  ASSERT_TRUE(document_->OnOpenDocument(project_));
  // The take was not saved itself, so it is back at 2, while the project has kept 3 for the live
  // cameras.
  EXPECT_FLOAT_EQ(Height(), 2);
  SetAppMode(AppMode::kCapture);
  ConnectCameras();
  EXPECT_EQ(DocGetCameraCount(SceneItemType::kLumoraCam), kCameras);
  EXPECT_FLOAT_EQ(Height(), 3);
}

TEST_F(TakeCalibrations, AreCalledIncompleteWhenAFileLacksACameraInUse) {
  const auto count_status = [this](int state) {
    return CountPosted(HostMessage::kStatus, static_cast<int>(StatusPane::kCalibration), state);
  };
  constexpr int kIncomplete = 2;
  const std::string of_three = folder_ / "three.cal";
  // Reset before saving, so the file holds no calibration for camera 2, which stays in use.
  DocFindCamera(2, true)->Reset();
  document_->SaveFile(of_three);
  Calibrate(3);
  // The complete file has posted no such status, so those counted below come from the file that
  // lacks a camera.
  ASSERT_EQ(count_status(kIncomplete), 0);
  document_->LoadFile(of_three);
  EXPECT_GT(count_status(kIncomplete), 0);
}

TEST_F(TakeCalibrations, AreWhereTheyBelongAfterAnyOrderOfThings) {
  constexpr int kOrders = 1000, kSteps = 2;  // each begins where the last one has ended
  using Heights = std::map<int32_t, float>;  // of the calibrated cameras, by serial number
  const auto heights_of = [](const std::vector<std::shared_ptr<CCameraBase>>& cameras) {
    Heights heights;
    for (const auto& camera : cameras) {
      const CCameraBase& shown = camera->Shown();
      // The heights here are multiples of an eighth. Rounding to them removes small errors, say
      // 2.6249 to 2.625, so that the maps can be compared exactly.
      if (shown.calibrated) heights[camera->GetId()] = std::round(8 * shown.position.y) / 8;
    }
    return heights;
  };
  // Reads a file into cameras of its own, so looking at it changes nothing in the document.
  const auto heights_in = [&](const std::string& file) {
    std::vector<std::shared_ptr<CCameraBase>> cameras;
    for (const int serial : {1, 2, 3}) cameras.push_back(std::make_shared<CCameraBase>(serial));
    CMoCapArchive archive(file, CArchive::load);
    ApplyCalibrationProfile(*LoadCalibrationProfile(archive), cameras,
                            ProfileUse::kCalibrationOnly);
    return heights_of(cameras);
  };
  const auto file_of_project = [&] {
    CMoCapArchive archive(project_, CArchive::load);
    ProjectFile project;
    project.Serialize(archive);
    return project.calibrations.front();
  };
  const auto list_known = [] {
    std::vector<std::shared_ptr<CCameraBase>> cameras;
    for (int i = 0; auto camera = DocGetCamera(i, kAnyCamera, false); ++i) {
      cameras.push_back(std::move(camera));
    }
    return cameras;
  };

  // Three cameras are enough: masks take long to store.
  StartStopAllCameras(false);
  DocRemoveCamera(4, false);
  // Writes the three files again, since those from the constructor still hold camera 4.
  SaveCalibrations();
  std::vector<std::string> take_files;
  std::vector<Heights> takes;
  for (const float height : {2.0F, 3.0F}) {
    Calibrate(height);
    Record();
    take_files.push_back(TakeFilePath(DocGet2DTakeFilePath(-1)));
    takes.push_back(heights_of(ListCameras()));
  }
  // A known start for each camera, by serial number less one, so that calibrating doesn't build on
  // an earlier position.
  const StoredCalibResult optics[] = {DocFindCamera(1, true)->calib_result,
                                      DocFindCamera(2, true)->calib_result,
                                      DocFindCamera(3, true)->calib_result};

  // What should be.
  Heights live = takes.back();
  // These variables are the test's own account. Each step changes the program and the account
  // together, and the two are compared afterwards.
  std::set<int32_t> in_use{1, 2, 3};
  int take = 1;
  // A calibration opened in edit mode hides the take's own until another take is chosen. Empty
  // means that the take shows its own.
  std::optional<Heights> opened;         // for the take
  std::map<std::string, Heights> files;  // that somebody has named
  for (const float height : {2.0F, 2.5F, 3.0F}) {
    files[CalibrationAt(height)] = heights_in(CalibrationAt(height));
  }
  Heights saved = live;  // with the project
  document_->SaveFile(project_);

  // Ends at the first failure, because each order builds on the state the last one left.
  for (int order = 0; order < kOrders && !HasFailure(); ++order) {
    SCOPED_TRACE(order);
    // Seeded with the number of the order, so its choices can be repeated, though the state it
    // starts from needs the orders before it.
    std::mt19937 random(order);
    const auto pick = [&](int count) { return static_cast<int>(random() % count); };
    std::string done;

    const auto is_playing = [] { return CurrentAppMode == AppMode::kEdit; };
    const auto use_some = [&] {
      auto cameras = list_known();
      // In half of the cases one random camera is left out. The choice is made from all known
      // cameras, so one left out earlier can return.
      if (pick(2) == 0) cameras.erase(cameras.begin() + pick(std::ssize(cameras)));
      ::UseCameras(cameras);
      std::set<int32_t> serials;
      for (const auto& camera : cameras) serials.insert(camera->GetId());
      return serials;
    };
    const auto save = [&] {
      document_->SaveFile(project_);
      saved = live;
    };
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"open",
         [&] {
           const auto file = std::next(files.begin(), pick(std::ssize(files)));
           document_->LoadFile(file->first);
           live = file->second;
           if (is_playing()) opened = live;
         }},
        {"play",
         [&] {
           const int next = pick(2);
           SetAppMode(AppMode::kEdit);
           SetCurrentTake(DataKind::k2DTake, next);
           // exchange returns the previous take: choosing the same one again keeps the opened
           // calibration, choosing the other one drops it.
           if (std::exchange(take, next) != next) opened.reset();
         }},
        {"capture", [&] { SetAppMode(AppMode::kCapture); }},
        {"close",
         [&] {
           while (DocGet2DTakeCount() > 0) DocRemove2DTake(0, true);
           // The files are loaded in the order of recording, so the second take is the current one
           // afterwards.
           for (const std::string& file : take_files) document_->LoadFile(file);
           take = 1;
           opened.reset();
         }},
        {"choose", [&] { in_use = use_some(); }},
        {"calibrate",
         [&] {
           // Has to be made before the mode, the selection or a position changes, as Restore goes
           // back to this moment when the wizard is cancelled.
           const KeptCameras before;
           if (pick(2) == 0) SetAppMode(AppMode::kCapture);
           const std::set<int32_t> used = pick(3) == 0 ? use_some() : in_use;
           // From 2 to 3.875 in steps of an eighth, which suits the rounding in heights_of.
           const float height = 2 + pick(16) / 8.0F;
           std::vector<int32_t> ids;
           Heights tried;
           for (const int32_t serial : used) {
             const auto camera = DocFindCamera(serial, false);
             camera->ApplyCalibResult(optics[serial - 1]);
             camera->ApplyGroundPlane(CMatrix4(), 1, height - camera->position.y);
             ids.push_back(serial);
             tried[serial] = height;
           }
           DocTakeOverCalibration(ids);
           // live still has the old heights here, so a project saved in the middle of calibrating
           // must hold these and not the ones being tried.
           if (pick(3) == 0) save();
           if (pick(2) == 0) {
             done += " cancelled";
             return before.Restore();
           }
           // Reached just when the wizard isn't cancelled, so a cancelled one leaves the account
           // as it was.
           in_use = used;
           live = tried;
           if (is_playing()) opened = live;
         }},
        {"save", save},
        {"save calibration",
         [&] {
           const std::string file = folder_ / Format("named%d.cal", pick(3));
           document_->SaveFile(file);
           // The live calibration is written, also while a take with another one is shown.
           files[file] = live;
           // The project may name this very file, and then its stored calibration has changed too.
           if (file == file_of_project()) saved = live;
         }},
    };
    for (int step = 0; step < kSteps && !HasFailure(); ++step) {
      const auto& [name, run] = steps[pick(std::size(steps))];
      done += Format("%s%s", done.empty() ? "" : ", ", name);
      SCOPED_TRACE(done);
      run();
      Heights shown = opened.value_or(takes[take]);
      if (!is_playing()) {
        shown = live;
        // The live calibration may include cameras that aren't in use. They are left out here but
        // stay in live, as they can be chosen again.
        std::erase_if(shown, [&](const auto& camera) { return !in_use.contains(camera.first); });
      }
      EXPECT_EQ(heights_of(ListCameras()), shown);
      // Works in one direction: unsaved heights must be reported, but a document may count as
      // modified for other reasons.
      EXPECT_TRUE(document_->IsModified() || saved == live) << "it would be lost";
    }
    SCOPED_TRACE(done);
    // Files are read once per order, after its steps, to find any that was overwritten unasked.
    for (const auto& [file, heights] : files) EXPECT_EQ(heights_in(file), heights) << file;
    EXPECT_EQ(heights_in(file_of_project()), saved);
  }
}

// --- Images, which take their cameras' slots ---

class CamerasWithImages : public DocumentTest {
 protected:
  CamerasWithImages() {
    for (const int serial : {1, 2, 3, 4}) AddDevice(serial);
    // Slots count from 0 and serial numbers from 1, so slots 2 and 3 hold cameras 3 and 4.
    for (const int slot : {2, 3}) MakeSceneCamera(slot);
  }
  // By slot.
  static std::vector<std::pair<int, int>> Filming() {
    const CGrayscaleFrameStream& stream = *DocGetCurrentGrayscaleStream();
    std::vector<std::pair<int, int>> cameras;
    for (int i = 0; i < stream.GetCameraListSize(); ++i) {
      cameras.emplace_back(stream.GetListSlot(i), stream.GetListCameraId(i));
    }
    return cameras;
  }
};

TEST_F(CamerasWithImages, KeepThemWhenOthersComeAndGo) {
  // Camera 1 leaves slot 0 and the others move down by one. Cameras 3 and 4 must go on filming in
  // slots 1 and 2.
  DocRemoveCamera(1, true);
  EXPECT_THAT(Filming(), ElementsAre(Pair(1, 3), Pair(2, 4)));

  const SyntheticCamera moved({5, 2, 0}, {0, 1, 0}, SyntheticCamera::Optics());
  DocFindCamera(3, true)->ApplyCalibResult(moved.Result());
  ASSERT_TRUE(DocAddGrayscaleTake(false));
  ImageDevice devices[] = {{3, 64, 48}, {4, 64, 48}};
  FrameGroupMaker groups;
  for (int i = 0; i < 8; ++i) {
    groups.Begin(i * 0.01);
    for (const int slot : {1, 2}) {
      // The thousands of the frame number are the camera's serial number: slot 1 gives 3000 to
      // 3007. Dividing by 1000 below tells whose image it is.
      SetRawImage(groups.AddCamera(slot, 1000 * (slot + 2) + i, {}), devices[slot - 1], slot, i);
    }
    DocOnFrameGroup(groups.Get());
  }
  ASSERT_TRUE(DocStopGrayscaleRecording());
  document_->SaveFile(folder_ / "images.grs");
  CMoCapArchive archive(folder_ / "images.grs", CArchive::load);
  // The header has to be read before the body, as both come from the same archive in turn.
  ReadGrayscaleTakeHeader(archive);
  const GrayscaleTakeBody take = ReadGrayscaleTakeBody(archive);
  ASSERT_FALSE(take.sets.empty());
  for (const int slot : {1, 2}) {
    EXPECT_EQ(take.cameras.slots[slot].id, slot + 2U);
    // Only camera 3 was given the moved calibration with its 5, so a mix-up of slots would show
    // here.
    EXPECT_EQ(take.cameras.slots[slot].calibration->slots[25], slot == 1 ? 5 : 0);
    EXPECT_EQ(take.sets.front()->GetImage(slot)->GetFrameID() / 1000, slot + 2);
  }

  DocRemoveCamera(3, true);
  EXPECT_THAT(Filming(), ElementsAre(Pair(1, 4)));
  for (const int serial : {1, 3}) DocActivateCamera(serial);
  // Camera 4 has moved down to slot 1. Camera 1 returns first and takes slot 2, so camera 3 gets
  // slot 3, where it films again without being asked.
  EXPECT_THAT(Filming(), ElementsAre(Pair(1, 4), Pair(3, 3)));
  for (const int slot : {1, 3}) RevertSceneCamera(slot);
  EXPECT_THAT(Filming(), IsEmpty());
  EXPECT_FALSE(DocAnyGrayscaleRecordingEnabled());
}

}  // namespace
