/*
 * Runs the tracker's pass over whole 2D takes and checks the 3D takes that come out: samples
 * against the markers' known path, gaps, names, files and rates. The fixture is itself the
 * progress object handed to StartTrajectorizeAll, so that run's messages arrive in OnProgress, are
 * noted in told_ and may set off on_position_. Through this hook, set before the run, a test steps
 * into the middle of it to cancel, load a model or empty the document, and then checks what is
 * left.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/render_pause.h"
#include "workstation/document/items/unsaved_changes.h"
#include "workstation/document/recording_rescue.h"
#include "workstation/document/testing/takes_2d_for_tests.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/tracking/awaited_progress.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"
#include "workstation/tracking/tracker.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class Trajectorizing : public PropTakesTest, public AwaitedProgress {
 protected:
  // The tracker was handed this object for its reports, so a run still going has to stop before
  // told_ and on_position_ are destroyed.
  ~Trajectorizing() override { GetTracker().CancelTrajectorize(); }

  void OnProgress(ProgressMessage message, int first, int second) override {
    told_.emplace_back(message, first, second);
    AwaitedProgress::OnProgress(message, first, second);
    if (message == ProgressMessage::kPosition && on_position_) on_position_(first, second);
  }

  bool ShowSceneVideo(CAVSource&) override { return true; }

  // Gives true for a run that did all its takes; one that was cancelled, left a take out or
  // couldn't save gives false.
  bool Trajectorize(const TrajectorizeOptions& options) {
    GetTracker().StartTrajectorizeAll(*this, options);
    return Await();
  }
  C3DTrackStreamArray& Takes() { return *document_->Get3DTakes(); }
  // Wherever the first marker has a sample, that is where it was so many 2D frames in.
  void ExpectOnTheTruth(double frames_per_sample) {
    // With 3 frames per sample, sample 2 is held against the marker's place at frame 6. A track
    // without samples passes, so the callers check its gaps too.
    const C3DTrackStream& track = *Takes().GetTrackStream(0);
    for (int frame = 0; frame < track.GetCount(); ++frame) {
      if (!track.HasTrack(frame)) continue;
      const CVector3 truth = MarkerAt(0, frame * frames_per_sample);
      EXPECT_LT(Distance(track.GetTrack(frame)->position, truth), 0.0005F) << frame;
    }
  }

  std::vector<std::tuple<ProgressMessage, int, int>> told_;
  std::function<void(int take, int position)> on_position_;
};

TEST_F(Trajectorizing, SavesEachTakeBesideItsOwnAndLetsTheLiveThreadsRestMeanwhile) {
  AddTake("first", {});
  AddTake("second", {.first_serial = 11});
  const std::string older = folder_ / "first.pt3";
  // Four bytes that the run must not overwrite: the file keeps its size and the result goes to
  // first(1).pt3.
  CArchive(older, CArchive::store).Write<int32_t>(7);
  GetTracker().Start();
  on_position_ = [](int, int) {
    EXPECT_FALSE(GetTracker().IsRunning() || CReconstruct3D::IsRunning());
  };

  ASSERT_TRUE(Trajectorize({}));
  EXPECT_TRUE(GetTracker().IsRunning() && CReconstruct3D::IsRunning());
  EXPECT_FALSE(GetTracker().IsTrajectorizing() || Takes().IsModified());
  EXPECT_EQ(std::filesystem::file_size(older), 4);
  EXPECT_EQ(DocGet3DTakeFilePath(0), folder_ / "first(1).pt3");
  EXPECT_EQ(DocGet3DTakeFilePath(1), folder_ / "second.pt3");
  for (int take = 0; take < 2; ++take) {
    ASSERT_TRUE(Takes().SelectTake(take));
    EXPECT_EQ(Takes().GetTakeName(take), DocGet2DTakeTitle(take));
    EXPECT_EQ(Takes().GetFrameRate(), kRate);
    EXPECT_THAT(Takes().GetTrackStream(0)->GetSegments(), ElementsAre());
    ExpectOnTheTruth(1);
    ASSERT_EQ(Takes().GetUnlabeledCount(), 2);
    C3DMarkerSet early, late;
    EXPECT_EQ(Takes().GetUnlabeledMarkers(5, early), 2);
    EXPECT_EQ(Takes().GetUnlabeledMarkers(31, late), 1) << "the stray, but not the glint";
  }

  using enum ProgressMessage;
  const int last = std::get<2>(told_.front());
  EXPECT_THAT(told_, testing::IsSupersetOf({std::tuple(kRange, 0, last),
                                            {kPosition, 0, last},
                                            {kPosition, 1, 0},
                                            {kPosition, 1, last}}));
  EXPECT_EQ(told_.back(), std::tuple(kDone, 1, 0));
}

TEST_F(Trajectorizing, ComesWithTheTakesVideoAndGivesEachResultItsOwnName) {
  for (const std::string name : {"first", "second"}) {
    AddTake(name, {});
    DocAddSceneAVFile(folder_ / (name + "-7.avi"));
  }
  DocSelect2DTake(0, true);
  // The run starts with the first take and its video chosen, so the change to the second can only
  // come from the run.
  DocSelectSceneAVFile(0);
  for (const char* const title : {"second", "second(1)"}) {
    AwaitedProgress progress;
    GetTracker().StartTrajectorize(progress, 1, {});
    ASSERT_TRUE(progress.Await());
    EXPECT_EQ(DocGetCurrentSceneAVFile(), DocGetSceneAVFile(1));
    EXPECT_EQ(DocGet3DTakeTitle(-1), title);
  }

  DocRemove2DTake(1, true);  // Its trajectories are there still.
  // It gets index 1, which the removal freed. No video bears its name, so the one chosen before
  // must be let go.
  AddTake("without one", {});
  AwaitedProgress progress;
  GetTracker().StartTrajectorize(progress, 1, {});
  ASSERT_TRUE(progress.Await());
  EXPECT_EQ(DocGetCurrentSceneAVFile(), nullptr);
}

TEST_F(Trajectorizing, LeavesMissingInstantsEmptyUnlessGapsAreToBeFilled) {
  // Missing are frames 4, 15, 20 to 24 (f / 5 is 4) and 30 to 39 (f / 10 is 3), which are the four
  // gaps expected below.
  const auto has_frame = [](int f) { return f != 4 && f != 15 && f / 5 != 4 && f / 10 != 3; };
  AddTake("holes", {.has_frame = has_frame});
  ASSERT_TRUE(Trajectorize({.frame_rate = 500}));
  EXPECT_EQ(Takes().GetFrameRate(), kRate);
  EXPECT_THAT(Takes().GetTrackStream(0)->GetSegments(),
              ElementsAre(TrackGap{4, 1}, TrackGap{15, 1}, TrackGap{20, 5}, TrackGap{30, 10}));

  AwaitedProgress again;
  // The gaps of 1 at 15 and of 5 at 20 are within 9 and get filled, the 10 at 30 isn't. The one at
  // 4 has just four samples before it and stays open as well.
  GetTracker().StartTrajectorize(again, -1, {.fill_gaps = true, .maximum_gap = 9});
  ASSERT_TRUE(again.Await());
  Takes().RebuildAllSegments();
  EXPECT_THAT(Takes().GetTrackStream(0)->GetSegments(),
              ElementsAre(TrackGap{4, 1}, TrackGap{30, 10}));
  ExpectOnTheTruth(1);
}

// Lateness grows by 0.01 a frame and trembles by up to 0.1: frame 50 has 0.5 + 0.1 = 0.6, frame 51
// only 0.51. Even so the take must keep its length and have no gap.
TEST_F(Trajectorizing, HasEachFrameOfASignalWhoseTimesTrembleAndWhoseRateIsntQuiteTheTakes) {
  // In the take's middle they stand between two instants.
  AddTake("genlock", {.lateness = [](int frame) { return 0.01 * frame + 0.05 * (frame % 3); }});
  ASSERT_TRUE(Trajectorize({}));
  EXPECT_EQ(Takes().GetTakeLength(-1), kFrames);
  EXPECT_THAT(Takes().GetTrackStream(0)->GetSegments(), ElementsAre());
  ExpectOnTheTruth(1);
}

TEST_F(Trajectorizing, ShowsEachInstantOfALowerRateAlsoBetweenTwoFrames) {
  // The single frame that is missing leaves no gap at either rate.
  AddTake("slow", {.has_frame = [](int frame) { return frame <= 57 && frame != 24; }});
  // If kRate is 120, samples lie 3 frames apart at 40 and 2.4 at 50. Sample 8 or 10 then falls
  // right on the missing frame 24 and has to come from its neighbours.
  for (const int rate : {40, 50}) {
    SCOPED_TRACE(rate);
    AwaitedProgress progress;
    GetTracker().StartTrajectorize(progress, 0, {.frame_rate = rate});
    ASSERT_TRUE(progress.Await());
    EXPECT_EQ(Takes().GetFrameRate(), rate);
    // The last sample is the last instant not after frame 57: at 50 of 120, 57 * 50 / 120 is 23,
    // which lies at frame 55.2, and counting from 0 makes 24 samples.
    EXPECT_EQ(Takes().GetTakeFrameCount(-1), 57 * rate / kRate + 1);
    EXPECT_THAT(Takes().GetTrackStream(0)->GetSegments(), ElementsAre());
    ExpectOnTheTruth(static_cast<double>(kRate) / rate);
    C3DMarkerSet late;
    EXPECT_EQ(Takes().GetUnlabeledMarkers(57 * rate / kRate, late), 1) << "the stray";
    // Timecodes go on counting in the 2D take's frames, rounded down: sample 9 at 40 of 120 is
    // frame 27.
    EXPECT_EQ(Takes().GetFrameTimecode(9).Frame(), 9 * kRate / rate);
  }
}

// One is seen until frame 9, the other from 14 on. The film's third instant is frame 10.
TEST_F(Trajectorizing, ShowsNothingBetweenTwoMarkersWithoutAModelAtTheRateOfAFilm) {
  AddTake("film", {.has_newcomer = [](int frame) { return frame >= 14; }});
  // Sample 1 lies at frame 5 and sample 3 at 15, each with one marker beside the stray. The two
  // are different markers, so sample 2 must not be filled in between them.
  ASSERT_TRUE(Trajectorize({.frame_rate = 24, .shortest_run = 0}));
  C3DMarkerSet before, between, after;
  EXPECT_EQ(Takes().GetUnlabeledMarkers(1, before), 2);
  EXPECT_EQ(Takes().GetUnlabeledMarkers(2, between), 1) << "the stray";
  EXPECT_EQ(Takes().GetUnlabeledMarkers(3, after), 2);
}

// Three of its four markers are there, which must be seen five times to be believed.
TEST_F(Trajectorizing, WhoeverIsFoundLateHasTheFramesBeforeToo) {
  prop_->SetEnabled(false);
  DocAddSkeleton(MakeStageBody({markers_[0], markers_[1], markers_[2], {0.1F, 0.3F, -0.2F}}));
  AddTake("late", {.has_frame = [](int frame) { return frame <= 57; }});
  for (const int step : {1, 3}) {
    AwaitedProgress progress;
    GetTracker().StartTrajectorize(progress, 0, {.frame_rate = kRate / step});
    ASSERT_TRUE(progress.Await());
    EXPECT_TRUE(Takes().GetTrackStream(0)->HasTrack(0));
    EXPECT_THAT(Takes().GetTrackStream(0)->GetSegments(), ElementsAre());
    ExpectOnTheTruth(step);
    C3DMarkerSet others;
    // Makes sure that the distance below is measured to something.
    EXPECT_GT(Takes().GetUnlabeledMarkers(1, others), 0);
    // Once the earlier frames are given to the body, the same marker mustn't remain among the
    // unlabelled ones.
    EXPECT_GT(others.DistanceToNearest(MarkerAt(0, step)), 0.1F) << "it is there twice";
  }
}

TEST_F(Trajectorizing, WhoeverWasHalfHiddenForLongHasTheMarkersThatWereSeen) {
  AddTake("half hidden", {.seen_markers = [](int frame) { return frame < 50 ? 2 : 4; }});
  ASSERT_TRUE(Trajectorize({}));
  for (const int marker : {0, 1}) {
    EXPECT_TRUE(Takes().GetTrackStream(marker)->HasTrack(0)) << marker;
    EXPECT_THAT(Takes().GetTrackStream(marker)->GetSegments(), ElementsAre()) << marker;
  }
  ExpectOnTheTruth(1);
  // What wasn't seen isn't made up: at 49, the last half-hidden frame, the third marker stays
  // empty.
  EXPECT_FALSE(Takes().GetTrackStream(2)->HasTrack(49));
}

TEST_F(Trajectorizing, CancellingRemovesOnlyTheTakeAtHand) {
  AddTake("first", {});
  AddTake("second", {});
  GetTracker().Start();
  on_position_ = [](int take, int) {
    // Take 0 is finished by now, so it must survive whole, while the one begun for take 1 goes and
    // leaves no file.
    if (take == 1) GetTracker().CancelTrajectorize();
  };
  EXPECT_FALSE(Trajectorize({}));
  EXPECT_EQ(Takes().GetTakeCount(), 1);
  EXPECT_EQ(Takes().GetTakeLength(-1), kFrames);
  EXPECT_FALSE(std::filesystem::exists(folder_ / "second.pt3"));
  EXPECT_FALSE(Takes().IsRecording() || RenderPaused);
  EXPECT_TRUE(GetTracker().IsRunning());
}

TEST_F(Trajectorizing, KeepsTheTrackerOffItsModelsWhenAnotherIsLoadedMeanwhile) {
  AddTake("first", {});
  const std::string other = folder_ / "other.rgb";
  WriteModelFile(other, {"other", "", MakeStageBody({{0, 0, 0}, {0.05F, 0, 0}, {0, 0.08F, 0}})});
  on_position_ = [&](int, int position) {
    // Loaded at the first position, so the later ones check that the new model didn't set the
    // tracker going early.
    if (position == 0) document_->LoadFile(other, 1);
    EXPECT_FALSE(GetTracker().IsRunning());
  };
  ASSERT_TRUE(Trajectorize({}));
  EXPECT_EQ(DocGetSkeletonCount(), 2);
  EXPECT_TRUE(GetTracker().IsRunning());
  EXPECT_THAT(Takes().GetTrackStream(0)->GetSegments(), ElementsAre());
  ExpectOnTheTruth(1);
}

TEST_F(Trajectorizing, EndsBeforeTheDocumentIsEmptied) {
  AddTake("first", {});
  GetTracker().Start();
  on_position_ = [&](int, int) { document_->OnNewDocument(); };
  EXPECT_FALSE(Trajectorize({}));
  EXPECT_EQ(Takes().GetTakeCount(), 0);
  EXPECT_FALSE(GetTracker().IsRunning() || CReconstruct3D::IsRunning());
}

TEST_F(Trajectorizing, LeavesNoHalfTakeWhenTheProgramIsToldToEnd) {
  document_->project_notes = std::make_shared<ProjectNotes>();
  AddTake("first", {});
  on_position_ = [&](int, int position) {
    // By then the take has begun to fill, so there is a half take that could be kept.
    if (position > 0) KeepUnsavedChanges(*document_);
  };
  EXPECT_FALSE(Trajectorize({.save = false}));
  EXPECT_THAT(RecoverRecordings(), Not(HasSubstr(".pt3")));
}

TEST_F(Trajectorizing, NamesATakeWithoutCalibrationAndGoesOn) {
  AddTake("blind", {.is_calibrated = false, .first_serial = 11});
  AddTake("good", {});
  EXPECT_FALSE(Trajectorize({}));
  EXPECT_THAT(shown_, ElementsAre(HasSubstr("\"blind\" can't be trajectorized")));
  ASSERT_EQ(Takes().GetTakeCount(), 1);
  EXPECT_EQ(DocGet3DTakeFilePath(0), folder_ / "good.pt3");
}

TEST_F(Trajectorizing, NamesAllTakesThatItLeftOutAtOnceAtItsEnd) {
  AddTake("one", {});
  AddTake("blind", {.is_calibrated = false, .first_serial = 11});
  AddTake("dark", {.is_calibrated = false, .first_serial = 21});
  for (const char* name : {"good", "two", "torn", "three"}) AddTake(name, {});
  for (const char* name : {"one.pt2", "two.pt2", "three.pt2"}) {
    std::filesystem::remove(folder_ / name);
  }
  // Index 3 is "good", so none of the takes whose files are spoiled is the chosen one.
  DocSelect2DTake(3, true);
  WriteContent(folder_ / "torn.pt2", "cut off");
  on_position_ = [&](int, int) { EXPECT_THAT(shown_, ElementsAre()) << "nobody may be there"; };
  EXPECT_FALSE(Trajectorize({}));
  EXPECT_THAT(shown_, ElementsAre(AllOf(HasSubstr("one.pt2"), HasSubstr("blind"), HasSubstr("dark"),
                                        HasSubstr("two.pt2"), HasSubstr("torn.pt2"),
                                        HasSubstr("three.pt2"))));
  EXPECT_EQ(Takes().GetTakeCount(), 1);
}

TEST_F(Trajectorizing, StopsAtATakeThatCannotBeSavedAndKeepsIt) {
  AddTake("first", {});
  AddTake("second", {});
  // The result is saved beside its 2D take, so a folder that doesn't exist makes the save fail.
  on_position_ = [&](int, int) { DocSet2DTakeFilePath(0, folder_ / "gone/first.pt2"); };
  EXPECT_FALSE(Trajectorize({}));
  EXPECT_THAT(shown_, ElementsAre(HasSubstr("gone")));
  EXPECT_EQ(Takes().GetTakeCount(), 1);
  EXPECT_EQ(Takes().GetTakeLength(-1), kFrames);
  EXPECT_TRUE(Takes().IsModified());
}

}  // namespace
