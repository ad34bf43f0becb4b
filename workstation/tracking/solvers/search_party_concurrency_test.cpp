/*
 * Checks that searches for absent models burden the tracking thread little, and that what they
 * find is still right in the frame it comes back to. A frame with an arrival time counts as live
 * and may use the search party; one without is searched on the tracking thread, which gives the
 * timing tests their comparison. As a search ends at no fixed frame, the tests poll up to a limit,
 * or wait for its end before they track on. DistantBody goes further and holds a search until the
 * test lets it go.
 */
#include <gtest/gtest.h>
#include <time.h>

#include <array>
#include <atomic>
#include <chrono>
#include <memory>
#include <thread>
#include <vector>

#include "camera-library/devices/testing/eventually.h"
#include "workstation/tracking/model_tracker.h"
#include "workstation/tracking/setup/face_setup.h"
#include "workstation/tracking/setup/testing/worn_markers.h"
#include "workstation/tracking/solvers/frame_solver.h"
#include "workstation/tracking/solvers/rigid_body_follower.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"

namespace {

using namespace std::chrono_literals;

// Counts the processor time of the calling thread alone, so neither the party's work nor the
// sleeps between frames are in it, as they would be with a wall clock.
double GetThreadSeconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

// One performer with a model and two without, and models of people who are away.
class SearchParty : public testing::Test {
 protected:
  SearchParty() {
    // The pointer is kept while more actors are added, so it relies on the stage not moving those
    // it has.
    performer_ = &stage_.Add(MakeStagePerson());
    stage_.Add(MakeStagePerson(0.9F));
    stage_.Add(MakeStagePerson(1.1F));
    models_ = {performer_->model};
    for (int i = 0; i < 6; ++i) {
      // Sizes from 0.72 to 0.82 fit none of the three who dance, so these models stay wanted in
      // every frame.
      models_.push_back(MakeStagePerson(0.72F + 0.02F * static_cast<float>(i)));
    }
  }

  // Frames at 200 a second, in which everybody dances.
  std::shared_ptr<C3DMarkerSet> MakeFrame(int number, bool is_live) {
    const float time = static_cast<float>(number) / 200;
    for (int i = 0; i < std::ssize(stage_.actors); ++i) {
      stage_.actors[i].Dance(time, {1.2F * static_cast<float>(i), 0, 0});
    }
    auto frame = stage_.MakeFrame(time);
    if (is_live) frame->arrival = std::chrono::steady_clock::now();
    return frame;
  }

  Stage stage_;
  StageActor* performer_;
  std::vector<std::shared_ptr<CSkeleton2>> models_;
};

TEST_F(SearchParty, LeavesTheTrackingThreadFreeForThoseWhoAreThere) {
  const auto measure = [&](bool is_live) {
    ModelTracker tracker(models_);
    double seconds = 0;
    for (int i = 0; i < 200; ++i) {
      const auto frame = MakeFrame(i, is_live);
      const double start = GetThreadSeconds();
      tracker.Track(*frame);
      seconds += GetThreadSeconds() - start;
      if (is_live) std::this_thread::sleep_for(1ms);
    }
    return seconds;
  };
  const double live = measure(true);
  // Both runs see the same 200 dance frames with a new tracker, and differ only in whether the
  // frames are live.
  EXPECT_LT(live, measure(false) / 2);
}

// Played takes have no search party.
TEST_F(SearchParty, IsMissedNoMoreWhenATakeIsPlayedBackwards) {
  const auto measure = [&](int first, int step) {
    ModelTracker tracker(models_);
    double seconds = 0;
    for (int i = 0; i < 200; ++i) {
      const auto frame = MakeFrame(first + step * i, false);
      const double start = GetThreadSeconds();
      tracker.Track(*frame);
      seconds += GetThreadSeconds() - start;
    }
    return seconds;
  };
  // Both passes go over frames 1 to 200, one from the end and one from the start, so only the
  // direction differs.
  EXPECT_LT(measure(200, -1), 3 * measure(1, 1));
}

TEST_F(SearchParty, BringsWhatItHasFoundToTheFrameInWhichItComesBack) {
  ModelTracker tracker(models_);
  constexpr int kMostFrames = 5000;
  int number = 0;
  const auto track = [&] {
    tracker.Track(*MakeFrame(++number, true));
    std::this_thread::sleep_for(1ms);
  };
  while (!performer_->IsTracked() && number < kMostFrames) track();
  ASSERT_TRUE(performer_->IsTracked());
  for (int i = 0; i < 20; ++i) track();
  EXPECT_EQ(performer_->CountWrongLabels(), 0);
  EXPECT_EQ(performer_->CountRightLabels(), performer_->shown_count);
  // The two dancers without a model offer plenty of markers, which must not be taken for any of
  // those who are away.
  for (size_t i = 1; i < models_.size(); ++i) {
    EXPECT_FALSE(models_[i]->GetRootBone()->IsTracked()) << i;
  }
}

// Among the markers of a face, much looks like its hidden cap.
TEST_F(SearchParty, LooksForAFaceWhoseCapIsHiddenAndBringsItOnceThatIsSeen) {
  const auto worn = WornMarkers(SkeletonTemplate::kFace37Markers).Frame();
  C3DMarkerSet cap;
  for (int id = 1; id <= 4; ++id) cap.Add(worn->FindById(id));
  Stage stage;
  StageActor& face = stage.Add(CreateStandardFace(FaceKind::k37Markers, *worn, cap));
  int number = 0;
  const auto track = [&](ModelTracker& tracker, bool is_live) {
    const auto frame = stage.MakeFrame(static_cast<float>(++number) / 200);
    if (is_live) frame->arrival = std::chrono::steady_clock::now();
    const double start = GetThreadSeconds();
    tracker.Track(*frame);
    const double seconds = GetThreadSeconds() - start;
    if (is_live) std::this_thread::sleep_for(1ms);
    return seconds;
  };
  for (int i = 0; i < 4; ++i) face.hidden[i] = true;
  ModelTracker live(stage.GetModels()), played(stage.GetModels());
  double live_seconds = 0, played_seconds = 0;
  // The played frames show what the search costs on the tracking thread. The face has to stay
  // unfound in both runs, or the later frames would need no search and the times would say
  // nothing.
  for (int i = 0; i < 200; ++i) played_seconds += track(played, false);
  for (int i = 0; i < 200; ++i) live_seconds += track(live, true);
  EXPECT_FALSE(face.IsTracked());
  EXPECT_LT(live_seconds, played_seconds / 2);

  face.Hide("", false);
  const int last = number + 5000;
  while (!face.IsTracked() && number < last) track(live, true);
  // The 4 markers of the cap and the 37 of the face.
  EXPECT_EQ(face.CountRightLabels(), 41);
}

// At 30 frames a second, a runner's markers are so far apart in two of them that each gets a new
// id.
TEST_F(SearchParty, BringsARunnerWhoseMarkersHaveGotNewIds) {
  Stage stage;
  StageActor& runner = stage.Add(MakeStagePerson());
  ModelTracker tracker({runner.model});
  int32_t last_id = 0;
  for (int number = 0; number < 8; ++number) {
    const float time = static_cast<float>(number) / 30;
    // At 5 m/s the runner gets about 17 cm further from one frame to the next.
    runner.Place({5 * time, 1, 0}, {});
    std::vector<C3DMarkerSet::Marker> markers;
    for (const auto& marker : stage.MakeFrame(time)->GetAll()) {
      // The number runs on over all frames, so no id ever comes twice and the party's result can
      // only be brought over by the places of the markers.
      markers.push_back(std::make_shared<C3DMarker>(++last_id, marker->position));
    }
    C3DMarkerSet frame;
    frame.SetAll(std::move(markers));
    frame.SetTimeStamp(time);
    frame.arrival = std::chrono::steady_clock::now();
    tracker.Track(frame);
    if (number == 0) {
      // Waiting here makes sure that the result is ready for the second frame, from which on the
      // runner must be tracked.
      ASSERT_TRUE(Eventually([&] { return !tracker.IsSearching(); }));
    } else {
      EXPECT_TRUE(runner.IsTracked()) << number;
      EXPECT_LT(runner.GetLargestJointError(), 0.01F) << number;
    }
  }
}

// A body for the party. Its search can be made to end in the middle of a frame of the solver.
class DistantBody : public RigidBodyFollower {
 public:
  DistantBody(const std::vector<Rig::Marker>& markers)
      : RigidBodyFollower(Rig({{}}, markers), {}) {}

  // The solver asks first before it looks whether the party is out, and then again.
  bool IsSearchCostly() const override {
    // Questions count only once ends_in_frame_of is set. At the second one the held search gets
    // leave to end, and the solver goes on only when the party is back.
    if (ends_in_frame_of != nullptr && ++questions_ == 2) {
      *may_end_ = 1;
      EXPECT_TRUE(Eventually([&] { return !ends_in_frame_of->IsPartyOut(); }));
    }
    return true;
  }
  LongSearch PlanSearch(const FrameAtHand& frame) const override {
    // This runs on the party's thread, so it holds its own shares of the two counters and its own
    // search instead of using the body.
    return [=, search = RigidBodyFollower::PlanSearch(frame), may_end = may_end_,
            searches = searches_](const FrameAtHand& searched) {
      // Counted before the wait, so that the test can tell that a search has begun while it is
      // still held.
      ++*searches;
      while (*may_end == 0) std::this_thread::sleep_for(1ms);
      // Each search uses up one leave; with kMany of them none has to wait.
      --*may_end;
      return search(searched);
    };
  }
  void LetSearchesEnd(int count) { *may_end_ = count; }
  int CountSearches() const { return *searches_; }

  static constexpr int kMany = 1'000'000;
  const FrameSolver* ends_in_frame_of = nullptr;

 private:
  mutable int questions_ = 0;
  const std::shared_ptr<std::atomic<int>> may_end_ = std::make_shared<std::atomic<int>>(kMany);
  const std::shared_ptr<std::atomic<int>> searches_ = std::make_shared<std::atomic<int>>(0);
};

TEST_F(SearchParty, KeepsWhatItHasFoundWhenItComesBackDuringAFrame) {
  std::vector<Rig::Marker> markers;
  for (int i = 0; i < 8; ++i) markers.push_back({0, stage_.Scatter(0.15F)});
  std::vector<Rig::Marker> others;
  for (int i = 0; i < 8; ++i) others.push_back({0, stage_.Scatter(0.15F)});
  DistantBody first(markers), second(others);
  const std::array<Follower*, 2> followers = {&first, &second};
  FrameSolver solver;
  double time = 0;
  const auto solve = [&](bool with_first, bool with_second) {
    std::vector<CVector3> positions;
    std::vector<int32_t> ids;
    const auto show = [&](const std::vector<Rig::Marker>& body, float x, int32_t first_id) {
      for (const Rig::Marker& marker : body) {
        positions.push_back(marker.offset + CVector3{x, 0, 0});
        ids.push_back(first_id++);
      }
    };
    if (with_first) show(markers, 0, 1);
    if (with_second) show(others, 2, 101);
    solver.Solve(followers, {positions, ids, time += 0.005, true}, {});
    std::this_thread::sleep_for(1ms);
  };
  while (!first.IsFound() && time < 10) solve(true, false);
  ASSERT_TRUE(first.IsFound());
  ASSERT_TRUE(Eventually([&] { return !solver.IsPartyOut(); }));
  // The party is home at this point, so the next search for the second body is sure to be a held
  // one, and the loop below goes on until it has begun.
  second.LetSearchesEnd(0);
  for (const int before = second.CountSearches(); second.CountSearches() == before;) {
    solve(true, true);
  }
  // Who is lost while it is out is a reason to send it out again at once.
  for (int i = 0; i < 20; ++i) solve(false, true);
  // In the next frame the party is still out at the solver's first question and back at its
  // second, with a result that nobody has taken. Sending it out again at that moment would clear
  // its reports, and the second body would not be found in the frame after.
  second.ends_in_frame_of = &solver;
  solve(false, true);
  solve(false, true);
  EXPECT_TRUE(second.IsFound());
  // A search that is still held would otherwise never end, and the solver, which goes before the
  // bodies do, could not finish its thread.
  second.LetSearchesEnd(DistantBody::kMany);
}

// As when the cameras are started anew while it is out: then other markers get the same ids.
TEST_F(SearchParty, PutsNoBodyOnMarkersThatHaveBecomeOthers) {
  Stage stage;
  for (int i = 0; i < 30; ++i) {
    stage.Add(MakeStageProp(0.8F + 0.05F * static_cast<float>(i))).Hide("", i > 0);
  }
  stage.actors[0].Place({0, 1, 0}, {});
  stage.ScatterStrays(250);  // so many that the bodies' search would take long
  const auto frame = stage.MakeFrame(0);
  std::vector<C3DMarkerSet::Marker> others;
  for (const auto& marker : frame->GetAll()) {
    const int32_t id = marker->GetId() > 0 ? marker->GetId() : 1;
    // The ids stay but every marker is somewhere else. TakeResults goes by the ids, so it is left
    // to the fit in Renew, which allows an rms error of 4 mm, to refuse the candidate.
    others.push_back(std::make_shared<C3DMarker>(id, stage.AnyPlace()));
  }
  C3DMarkerSet later;
  later.SetAll(std::move(others));
  later.SetTimeStamp(0.005F);
  frame->arrival = later.arrival = std::chrono::steady_clock::now();

  ModelTracker tracker(stage.GetModels());
  tracker.Track(*frame);
  ASSERT_TRUE(Eventually([&] { return !tracker.IsSearching(); }));
  tracker.Track(later);
  EXPECT_FALSE(stage.actors[0].IsTracked());
}

TEST_F(SearchParty, MayComeBackWhenItsModelsAreGone) {
  for (int i = 0; i < 20; ++i) {
    ModelTracker tracker(models_);
    for (int frame = 0; frame < 4 + i; ++frame) {
      tracker.Track(*MakeFrame(frame, true));
      // The models are off after frames 1, 4, 7 and so on, which takes followers away while the
      // party may be looking for them. The number of frames grows from 4 to 23, so that the
      // tracker also ends at different moments of a search.
      for (const auto& model : models_) model->SetEnabled(frame % 3 != 1);
      std::this_thread::sleep_for(1ms);
    }
  }
}

}  // namespace
