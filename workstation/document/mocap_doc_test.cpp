/*
 * Drives the document through its own calls and the Doc functions, and checks what is left in it
 * afterwards. DocumentTest supplies document_, a folder for files, the messages shown and the
 * delivery of camera frames. Recordings need an order of calls: a device is added, the cameras are
 * started, recording is switched on, and only then are frames delivered. The frame group tests go
 * without devices and hand their groups straight to DocOnFrameGroup. The last test uses no
 * fixture, so it meets the functions when there is no document.
 */
#include "workstation/document/mocap_doc.h"

#include <gmock/gmock.h>

#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/takes/take_titles.h"
#include "workstation/data/testing/frame_groups_for_tests.h"
#include "workstation/data/testing/take_2d_format_for_tests.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/reconstruction/testing/settings_for_tests.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// For 0 this is {100, 50} and for 1 {200, 50}, so devices can be told apart by x.
MarkerDevice::Point PointOf(size_t device) { return {100 * (static_cast<float>(device) + 1), 50}; }
std::vector<MarkerDevice::Point> OwnPoint(size_t device) { return {PointOf(device)}; }

// --- The project ---

class Project : public DocumentTest {
 protected:
  // Puts something into the document for the checks of ExpectNothingIn to miss later: a camera, a
  // recording, a 3D frame, a 3D take and the input periods. The ASSERT at the end leaves only this
  // helper, not the test that called it.
  void FillDocument() {
    AddDevice(1);
    StartStopAllCameras(true);
    SetRecordingState(true);
    for (int i = 0; i < 10; ++i) Deliver(OwnPoint);
    // The recording is not switched off by a call of its own; the cameras are stopped while it
    // runs.
    StartStopAllCameras(false);
    auto frame = std::make_shared<C3DMarkerSet>();
    frame->AddMarker(std::make_shared<C3DMarker>(1, CVector3{1, 2, 3}));
    DocAdd3DFrame(frame);
    document_->Get3DTakes()->NewTake();
    DocSetSyncInputPeriods({1, 2, 3, 4, 5, 6});
    ASSERT_EQ(DocGet2DTakeCount(), 1);
  }
  // Only IsModified is asked of the parameter. The rest goes through document_ and the Doc
  // functions, so this holds for the fixture's document and no other.
  void ExpectNothingIn(const CMoCapDoc& document) {
    EXPECT_EQ(DocGetCameraCount(kAnyCamera, true), 0);
    EXPECT_EQ(DocGetCameraCount(kAnyCamera, false), 0);
    EXPECT_EQ(DocGet2DTakeCount(), 0);
    EXPECT_EQ(document_->Get2DTakes()->GetLiveStream().GetCameraCount(), 0);
    EXPECT_EQ(DocGet3DTakeCount(false), 0);
    EXPECT_EQ(DocGet3DMarkerSet(-1), nullptr);
    EXPECT_FALSE(DocGetSyncInputPeriods());
    // True is the state of an empty document, even though no group has arrived.
    EXPECT_TRUE(DocIsHardwareSynchronized());
    EXPECT_FALSE(document.IsModified());
  }
};

TEST_F(Project, ANewOneIsEmpty) {
  FillDocument();
  // Without this, the later check that nothing is modified could pass on a document that never
  // was.
  EXPECT_TRUE(document_->IsModified());
  document_->OnNewDocument();
  ExpectNothingIn(*document_);
  EXPECT_EQ(document_->project_title, document_->GetTitle());
  EXPECT_EQ(document_->GetPathName(), "");
}

// One filled document goes through all eight names. Each must be refused with a single message
// that names the file, while the recording and the camera stay. Nothing is refilled in the loop,
// so a loss at one name shows at the following ones too.
TEST_F(Project, WhatCannotBeOpenedCostsNothing) {
  FillDocument();
  WriteContent(folder_ / "picture.png", "PNG");
  WriteContent(folder_ / "take.c3d", "only for export");
  for (const char* name : {"empty.pt2", "empty.pt3", "empty.cal", "empty.skl"}) {
    WriteContent(folder_ / name, "");
  }
  for (const char* name : {"picture.png", "take.c3d", "missing.pt2", "no extension", "empty.pt2",
                           "empty.pt3", "empty.cal", "empty.skl"}) {
    // Messages pile up otherwise, and ElementsAre demands exactly one for this name.
    shown_.clear();
    EXPECT_FALSE(document_->OnOpenDocument(folder_ / name)) << name;
    EXPECT_THAT(shown_, ElementsAre(HasSubstr(name)));
    EXPECT_EQ(DocGet2DTakeCount(), 1) << name;
    EXPECT_EQ(DocGetCameraCount(), 1) << name;
  }
}

// Unlike empty takes, calibrations and models, a project file of zero bytes opens without a
// message and replaces what was there. The title is changed first, so that "Untitled" at the end
// proves it was reset.
TEST_F(Project, AnEmptyFileIsANewOne) {
  FillDocument();
  document_->project_title = "Monday";
  WriteContent(folder_ / "new.mcp", "");
  EXPECT_TRUE(document_->OnOpenDocument(folder_ / "new.mcp"));
  EXPECT_THAT(shown_, IsEmpty());
  ExpectNothingIn(*document_);
  EXPECT_EQ(document_->project_title, "Untitled");
}

// Here the earlier contents are not kept: the failed opening leaves the document empty, and one
// message must give both the reason and the project that was closed.
TEST_F(Project, ADamagedFileLeavesNothingHalfDoneAndSaysWhatWasClosed) {
  const struct {
    const char *name, *content, *reason;
  } cases[] = {{"damaged.pt2", "KPT2\t and then something else", "damaged.pt2"},
               {"letter.mcp", "Dear Ann, here is what you asked for", "is damaged, or no project"}};
  for (const auto& [name, content, reason] : cases) {
    // Path and contents are set up in each round, because the round before has emptied the
    // document.
    document_->SetPathName(folder_ / "monday.mcp");
    FillDocument();
    WriteContent(folder_ / name, content);
    shown_.clear();
    EXPECT_FALSE(document_->OnOpenDocument(folder_ / name));
    EXPECT_THAT(shown_, ElementsAre(testing::AllOf(HasSubstr(reason), HasSubstr("monday.mcp"),
                                                   HasSubstr("is closed now"))));
    EXPECT_EQ(DocGet2DTakeCount(), 0);
  }
}

TEST_F(Project, OnlyAProjectFileNamesIt) {
  // Kept from the start, since every refused name must leave exactly this path in place.
  const std::string own_path = document_->GetPathName();
  for (const char* name : {"a.cal", "a.pt2", "A.PT2", "a.skl", "a.c3d", "a"}) {
    document_->SetPathName(folder_ / name);
    EXPECT_EQ(document_->GetPathName(), own_path) << name;
  }
  // The case of the extension doesn't matter: "Dance.MCP" is taken as a project, as "A.PT2" above
  // is still refused.
  document_->SetPathName(folder_ / "Dance.MCP");
  EXPECT_EQ(document_->GetPathName(), folder_ / "Dance.MCP");
  EXPECT_EQ(document_->GetTitle(), "Dance.MCP");
  EXPECT_EQ(DocGetTakeFolder(), folder_.path());
  // The refused names must be missing from the recent files as well.
  EXPECT_THAT(recent_files_, ElementsAre(own_path, folder_ / "Dance.MCP"));
}

TEST_F(Project, EmptyingItSavesTheTakeThatIsBeingRecorded) {
  AddDevice(1);
  StartStopAllCameras(true);
  SetRecordingState(true);
  for (int i = 0; i < 10; ++i) Deliver(OwnPoint);
  // Called in the middle of a recording. It has to stop the cameras, end the recording and write
  // the take before the contents go.
  document_->DeleteContents();
  EXPECT_FALSE(CamerasRunning);
  EXPECT_FALSE(Recording::Get().IsRunning());
  EXPECT_EQ(GetNextTakeTitle(), "Take_t01");

  // The emptied document no longer knows the path, so the file is looked for by its extension. Ten
  // frames delivered and ten loaded mean that none was lost.
  std::string saved;
  for (const auto& file : std::filesystem::directory_iterator(folder_.path())) {
    if (file.path().extension() == ".pt2") saved = file.path();
  }
  document_->LoadFile(saved);
  EXPECT_EQ(DocGet2DTakeFrameCount(-1), 10);
}

// --- Recordings ---

class Recordings : public DocumentTest {
 protected:
  Recordings() {
    AddDevice(1);
    StartStopAllCameras(true);
  }
  // Leaves the recording running, so a test can deliver more frames into the same take or choose
  // how it ends.
  void Record(int frames) {
    ASSERT_TRUE(SetRecordingState(true));
    for (int i = 0; i < frames; ++i) Deliver(OwnPoint);
  }
};

TEST_F(Recordings, EndOnlyWhenTheyAreTold) {
  Record(3);
  SetRecordingState(false);
  Record(5);
  // None of these calls may touch the running take, and saving is refused with an exception. The 5
  // frames before them and the 5 after them make the 10 expected of the second take.
  DocSelect2DTake(0, true);
  DocReload2DTake();
  DocRemove2DTake(-1, true);
  DocRemoveCamera(1, true);
  DocActivateCamera(2);
  EXPECT_THROW(document_->SaveFile(folder_ / "early.pt2"), ArchiveError);
  for (int i = 0; i < 5; ++i) Deliver(OwnPoint);
  SetRecordingState(false);
  EXPECT_EQ(DocGet2DTakeTitle(0), "Take_t01");
  EXPECT_EQ(DocGet2DTakeTitle(1), "Take_t02");
  EXPECT_EQ(DocGet2DTakeFrameCount(0), 3);
  EXPECT_EQ(DocGet2DTakeFrameCount(1), 10);

  // Whoever loads a take wants to play it.
  Record(4);
  // Loading ends the recording first: its 4 frames become take 2. The loaded file is appended as
  // take 3 and repeats the title and the 3 frames of take 0, from whose file it comes.
  document_->LoadFile(TakeFilePath(DocGet2DTakeFilePath(0)));
  EXPECT_FALSE(CamerasRunning);
  EXPECT_EQ(CurrentAppMode, AppMode::kEdit);
  EXPECT_EQ(DocGet2DTakeFrameCount(2), 4);
  EXPECT_EQ(DocGet2DTakeFrameCount(3), 3);
  EXPECT_EQ(DocGet2DTakeTitle(3), "Take_t01");
}

TEST_F(Recordings, ArePlayedWithTheSynchronisationThatTheyWereMadeWith) {
  const SettingsGuard guard;
  SetSynchronisationState(static_cast<int>(Synchronisation::kTime));
  Record(3);
  StartStopAllCameras(false);
  // Asked for before OnNewDocument, which empties the list of takes.
  const std::string path = TakeFilePath(DocGet2DTakeFilePath(-1));
  // Set to the other way, so that kTime can only come back from the file. The same is done again
  // before the project is opened.
  SetSynchronisationState(static_cast<int>(Synchronisation::kFrameId));
  document_->OnNewDocument();
  document_->LoadFile(path);
  EXPECT_EQ(GetReconstructionSettings().synchronisation, Synchronisation::kTime);

  const std::string project = folder_ / "show.mcp";
  ASSERT_TRUE(document_->SaveFile(project));
  SetSynchronisationState(static_cast<int>(Synchronisation::kFrameId));
  ASSERT_TRUE(document_->OnOpenDocument(project));
  EXPECT_EQ(GetReconstructionSettings().synchronisation, Synchronisation::kTime);
  EXPECT_EQ(GetNextTakeTitle(), "Take_t02") << "the project's takes are counted on";
}

TEST_F(Recordings, SayHowTheirFramesBelongTogetherAsThePageOnFormatsHasIt) {
  const SettingsGuard guard;
  // The number stands in the answer before the count of frames: for kFrameId and the 3 frames
  // recorded, it must contain "||1|3|".
  for (const auto& [way, number] : {std::pair(Synchronisation::kTime, 0),
                                    {Synchronisation::kFrameId, 1},
                                    {Synchronisation::kLast, 2}}) {
    StartStopAllCameras(true);
    SetSynchronisationState(static_cast<int>(way));
    Record(3);
    StartStopAllCameras(false);
    EXPECT_THAT(AskTakeFormat("show '" + TakeFilePath(DocGet2DTakeFilePath(-1)) + "'"),
                testing::HasSubstr(Format("||%d|3|", number)));
  }
}

// --- Frame groups ---

class FrameGroupIntake : public DocumentTest {
 protected:
  // Opens a take without any device: first the camera, then the preparation, then the take itself,
  // so that groups handed in later have somewhere to go.
  FrameGroupIntake() {
    CCameraBase camera(1);
    DocAdd2DCamera(camera);
    DocPrepare2DRecording();
    EXPECT_TRUE(DocAdd2DTake(false));
  }
  // Hands in a group with one point of one camera and the state of a recording input. Each group
  // gets a new frame id.
  void TakeIn(double time, bool recording, int mode = Vistrel::FrameGroup::kHardware) {
    groups_.Begin(time, mode);
    groups_.AddCamera(0, ++frame_id_, {{1, 2, 10}});
    groups_.AddSyncDevice(recording);
    DocOnFrameGroup(groups_.Get());
  }

  FrameGroupMaker groups_;
};

TEST_F(FrameGroupIntake, FollowsTheRecordingInputOfTheDevices) {
  const auto& take = document_->Get2DTakes()->GetTakeStream();
  const auto& images = document_->GetGrayscaleTakes()->GetTakeStream();
  // A function rather than a value, because the count grows and is asked for anew at each check.
  const auto ends = [&] { return CountPosted(HostMessage::kDeviceRecording, 0, 1); };

  TakeIn(1, false, Vistrel::FrameGroup::kSoftware);
  EXPECT_EQ(take.GetCapturedCount(), 0);
  EXPECT_TRUE(DocIsHardwareSynchronized()) << "a group that goes no further";

  // The input is on for the first time, so the take starts here: groups 2.5 and 3 are captured,
  // and the start time is 2.5, not the 1 of the group that was passed over.
  TakeIn(2.5, true, Vistrel::FrameGroup::kSoftware);
  TakeIn(3, true, Vistrel::FrameGroup::kSoftware);
  EXPECT_EQ(take.GetCapturedCount(), 2);
  EXPECT_EQ(take.GetStartTime(), 2.5F);
  EXPECT_EQ(images.GetStartTime(), 2.5F);
  EXPECT_FALSE(DocIsHardwareSynchronized());
  EXPECT_EQ(ends(), 0);

  // The input is off again while the take is still open. Both groups post the message, which makes
  // 2, and their hardware mode is taken over.
  TakeIn(4, false);
  TakeIn(5, false);
  EXPECT_EQ(ends(), 2);
  EXPECT_TRUE(DocIsHardwareSynchronized());

  EXPECT_TRUE(DocStop2DRecording());
  // Once the recording has been stopped, a group without the input posts nothing more, so the
  // count stays at 2.
  TakeIn(6, false);
  EXPECT_EQ(ends(), 2);
  DocDiscard2DRecordingTake();
}

// A plain TEST, so nothing sets up a document. Queries must answer with null, 0, -1 or an empty
// text.
TEST(WithoutDocument, TheFunctionsAnswerNothing) {
  EXPECT_EQ(DocGetCamera(0), nullptr);
  EXPECT_EQ(DocGet2DTakeCount(), 0);
  EXPECT_EQ(DocGet2DCurrentTakeIndex(), -1);
  EXPECT_EQ(DocGet2DTakeFilePath(-1), "");
  EXPECT_EQ(DocGet2DStreamEvents()[0], nullptr);
  EXPECT_EQ(DocGet3DMarkerSet(-1), nullptr);
  Vistrel::sTimeCode timecode;
  EXPECT_FALSE(DocGetCurrentTimeCode(&timecode));
  // This call and the last one have no result to compare; the test is that they return.
  DocSetPlaybackTime(1);
  FrameGroupMaker groups;
  DocOnFrameGroup(groups.Begin(1).Get());
}

}  // namespace
