/*
 * Tests the tracker and the trajectory solvers against a stage whose true poses are known. Dance
 * or Place moves an actor, MakeFrame turns the stage into markers, and the model's pose is then
 * compared with the actor's truth, so the actor has to stand at the compared frame again first.
 * What the tracker sends goes into a queue, from which a test takes one entry for each frame it
 * expects. Other tests record a take with known labels and solve its frames directly, without
 * waiting for the tracker.
 */
#include <condition_variable>
#include <ctime>
#include <numeric>
#include <set>

#include "workstation/document/items/current_take.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/document/testing/takes_3d_for_tests.h"
#include "workstation/tracking/frame_sender.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"
#include "workstation/tracking/tracker.h"
#include "workstation/tracking/trajectory_solver.h"

namespace {

// An upper limit and not a pause: Next() returns as soon as something is there, so a generous
// value costs time only when a frame fails to come.
constexpr std::chrono::seconds kTrackerPatience{20};

// Seconds for which the calling thread has run, however busy the machine is.
double ThreadTime() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

// Keeps what it is told, and how the first model stands at that moment.
class SentFrames : public FrameSender {
 public:
  struct Sent {
    float latency = 0;
    int marker_count = 0;  // -1 for trajectories
    int32_t tracked_frames = 0;
    CVector3 position;
    int trajectory_frame = 0;
  };

  void SendStreamingFrame(float latency, const C3DMarkerSet* markers,
                          int trajectory_frame) override {
    // Needs a model at index 0 whenever a frame is sent, so tests add theirs before they start the
    // tracker.
    const auto model = DocHoldSkeleton(0);
    std::unique_lock model_guard(model->GetLock());
    const Sent sent{latency, markers ? markers->GetCount() : -1,
                    model->GetRootBone()->tracked_frames, model->GetRootPosition(),
                    trajectory_frame};
    // Released before the queue's lock is taken, so that the two are never held together and no
    // order between them has to be kept.
    model_guard.unlock();
    std::lock_guard guard(lock_);
    sent_.push_back(sent);
    changed_.notify_all();
  }
  // Takes the oldest entry that hasn't been read. When none comes in time, the test is marked as
  // failed but goes on with default values.
  Sent Next() {
    std::unique_lock guard(lock_);
    if (!changed_.wait_for(guard, kTrackerPatience, [&] { return !sent_.empty(); })) {
      ADD_FAILURE() << "nothing was sent";
      return {};
    }
    const Sent sent = sent_.front();
    sent_.pop_front();
    return sent;
  }

 private:
  std::mutex lock_;
  std::condition_variable changed_;
  std::deque<Sent> sent_;
};

// Adds a stage and a recording sender to a fixture. The tracker outlives a single test, so the
// destructor resets what tests switch on. It runs before the base's destructor, while the base's
// members still exist.
template <typename Base>
class WithTracker : public Base {
 protected:
  WithTracker() { GetTracker().SetFrameSender(sent_); }
  ~WithTracker() override {
    GetTracker().Stop();
    GetTracker().SetFrameSender(nullptr);
    GetTracker().KeepPoses(false);
  }
  StageActor& Add(std::shared_ptr<CSkeleton2> model) {
    // The document and the stage share one model: what the tracker or a solver does to it, the
    // actor can measure. The document gets its pointer first, because the next line moves it away.
    DocAddSkeleton(model);
    return stage_.Add(std::move(model));
  }

  Stage stage_;
  const std::shared_ptr<SentFrames> sent_ = std::make_shared<SentFrames>();
};

using TrackedStudio = WithTracker<StudioTest>;

TEST_F(TrackedStudio, SendsEveryFrameWithItsLatencyAndCountsAnEmptyOneAsLost) {
  StageActor& body = Add(MakeStageProp(3));
  body.Place({0.2f, 1, -0.1f}, QuaternionFromAxis({1, 1, 0}, 0.5f));
  GetTracker().Start();
  const auto whole_body = [&](size_t device) {
    Points points;
    for (const auto& marker : body.truth->GetMarkers()) {
      points.push_back(Show(marker->position)(device)[0]);
    }
    return points;
  };

  for (int frame = 1; frame <= 3; ++frame) {
    Deliver(whole_body);
    const SentFrames::Sent sent = sent_->Next();
    // The count rises while the body is tracked (1, 2, 3), turns to -1 and -2 when it is lost, and
    // starts again at 1 once it is back.
    EXPECT_EQ(sent.tracked_frames, frame);
    EXPECT_EQ(sent.marker_count, 4);
    EXPECT_GT(sent.latency, 0);
    EXPECT_LT(Distance(sent.position, body.truth->GetRootPosition()), 0.001f);
  }
  EXPECT_EQ(GetTracker().GetTrackedSegmentCount(), 1);

  // One camera alone makes no marker.
  for (int frame = 1; frame <= 2; ++frame) {
    Deliver([&](size_t device) { return device == 0 ? whole_body(0) : Points{}; });
    const SentFrames::Sent sent = sent_->Next();
    EXPECT_EQ(sent.tracked_frames, -frame);
    EXPECT_EQ(sent.marker_count, 0);
  }

  // When no camera sees anything, there isn't even a 2D frame.
  Deliver(whole_body);
  EXPECT_EQ(sent_->Next().tracked_frames, 1);
  for (int frame = 1; frame <= 2; ++frame) {
    Send([](size_t) { return Points{}; });
    EXPECT_EQ(sent_->Next().tracked_frames, -frame);
  }
  EXPECT_EQ(GetTracker().GetTrackedSegmentCount(), 0);
  Deliver(whole_body);
  EXPECT_EQ(sent_->Next().tracked_frames, 1);
}

class TrackedDocument : public WithTracker<DocumentTest> {
 protected:
  static constexpr int kFrames = 60;

  // A take of the dance. `prepare` may hide markers.
  void RecordDance(StageActor& actor, const std::function<void(int frame)>& prepare) {
    C3DTrackStreamArray& takes = *document_->Get3DTakes();
    takes.ProcessTake(true, 0, kFrames);
    for (int frame = 0; frame < kFrames; ++frame) {
      // Has to come before MakeFrame, or what it hides would still be in this frame.
      prepare(frame);
      actor.Dance(TimeOf(frame), {});
      const auto markers = stage_.MakeFrame(TimeOf(frame));
      for (int i = 0; i < actor.model->GetMarkerCount(); ++i) {
        // Labels by the known ids instead of tracking: the model's marker i has the id first_id +
        // i. So labelling errors can't get into the take.
        actor.model->GetMarker(i)->AssignMarker(markers->FindById(actor.first_id + i).get());
      }
      takes.AddFrame(frame, TimeOf(frame), *actor.model);
    }
    takes.ProcessTake(false);
  }
  static float TimeOf(int frame) { return static_cast<float>(frame) / 100; }
};

TEST_F(TrackedDocument, ShowsItsStatusAndStopsBeforeTheDocumentIsEmptied) {
  const auto count_status = [&](int state) {
    return CountPosted(HostMessage::kStatus, static_cast<int>(StatusPane::kTracking), state);
  };
  // The lambda's own pointer ends with it and only a weak one comes out, so from here on the
  // tracker alone keeps the model alive.
  const std::weak_ptr<CSkeleton2> extra = [] {
    const auto model = MakeStageProp();
    GetTracker().SetNewcomer(model);
    GetTracker().Start();
    return model;
  }();
  EXPECT_TRUE(GetTracker().IsRunning());
  EXPECT_EQ(count_status(1), 1);
  EXPECT_FALSE(extra.expired());

  // Stops may have been posted before, so only the increase counts.
  const int stops = count_status(0);
  document_->OnNewDocument();
  EXPECT_FALSE(GetTracker().IsRunning());
  EXPECT_EQ(count_status(0), stops + 1);
  EXPECT_TRUE(extra.expired());

  // Without a document, Start() has to leave the tracker stopped.
  document_.reset();
  GetTracker().Start();
  EXPECT_FALSE(GetTracker().IsRunning());
}

TEST_F(TrackedDocument, GivesThePosesOfExactlyOneFrameAndNoneWhilePaused) {
  StageActor& original = Add(MakeStageProp());
  const auto edited = original.model->Clone();
  edited->SetName("Edited");
  GetTracker().KeepPoses(true);
  GetTracker().SetNewcomer(edited);
  GetTracker().Start();
  const auto show = [&](int frame) {
    original.Place({TimeOf(frame), 1, 0}, {});
    DocAdd3DFrame(stage_.MakeFrame(TimeOf(frame)));
  };
  // Frame 3 is left out, so that asking for it afterwards can't be answered with the poses of a
  // neighbour.
  for (const int frame : {1, 2, 4}) {
    show(frame);
    ASSERT_TRUE(GetTracker().WaitForPoses(TimeOf(frame), kTrackerPatience));
  }

  EXPECT_FALSE(GetTracker().WaitForPoses(TimeOf(3), kTrackerPatience));
  const auto bones = GetTracker().WaitForPoses(TimeOf(2), kTrackerPatience);
  // One bone for each model. Both fit the same markers, but only the newcomer, which stands last,
  // gets them.
  ASSERT_TRUE(bones && bones->size() == 2);
  EXPECT_FALSE(bones->front().tracked);
  EXPECT_TRUE(bones->back().tracked);
  EXPECT_EQ(bones->back().model + "_" + bones->back().bone, "Edited_root");
  // Frame 4 was tracked since, so an x of 0.02 and not 0.04 shows that these are the poses of
  // frame 2.
  EXPECT_NEAR(bones->back().position.x, TimeOf(2), 0.001f);

  const TrackerPause pause;
  show(5);
  // This wait is expected to run out, hence the short limit.
  EXPECT_FALSE(GetTracker().WaitForPoses(TimeOf(5), std::chrono::milliseconds(50)));
}

TEST_F(TrackedDocument, ACorrectedCopyTakesThePlaceOfItsOriginalAndOfNobodyElse) {
  StageActor& bat = Add(MakeStageProp());
  bat.model->SetName("Bat");
  Add(MakeStageProp(3)).model->SetName("Club");
  const auto copy = bat.model->Clone();
  // The copy now bears the name of another model. Were the original looked up by name, Club would
  // be replaced instead of Bat.
  copy->SetName("Club");
  GetTracker().KeepPoses(true);
  GetTracker().SetNewcomer(copy, bat.model);
  for (const int time : {1, 2}) {  // again as after a model was opened or a take trajectorized
    // The newcomer was set once, before the loop, so the second round shows that it outlasts
    // Stop() and Start().
    GetTracker().Start();
    DocAdd3DFrame(stage_.MakeFrame(static_cast<float>(time)));
    const auto bones = GetTracker().WaitForPoses(time, kTrackerPatience);
    ASSERT_TRUE(bones && bones->size() == 2);
    // The real Club and the renamed copy are left, and Bat is gone.
    EXPECT_TRUE(bones->front().model == "Club" && bones->back().model == "Club");
    GetTracker().Stop();
  }
}

TEST_F(TrackedDocument, FollowsThePlaybackOfTrajectories) {
  StageActor& dancer = Add(MakeStagePerson());
  RecordDance(dancer, [](int) {});
  CurrentAppMode = AppMode::kEdit;
  GetTracker().Start();
  const auto expect_sent = [&](int frame) {
    const SentFrames::Sent sent = sent_->Next();
    dancer.Dance(TimeOf(frame), {});
    EXPECT_EQ(sent.marker_count, -1);
    EXPECT_EQ(sent.trajectory_frame, frame);
    EXPECT_LT(Distance(sent.position, dancer.truth->GetRootPosition()), 0.002f) << frame;
  };
  for (const int frame : {0, 40, 7}) {
    // Frame 0 has to come from Start() alone, without a playback time being set.
    if (frame != 0) DocSetPlaybackTime(TimeOf(frame));
    expect_sent(frame);
  }
  // As when playback makes up for a moment in which the windows were busy, or goes backwards.
  {
    // While this lock is held, the tracker can't get at the take, so the fifteen times pile up.
    // Afterwards each has to be sent, in the order in which it was set.
    const std::lock_guard tracker_waits(document_->Get3DTakes()->GetLock());
    for (int frame = 24; frame >= 10; --frame) DocSetPlaybackTime(TimeOf(frame));
  }
  // Ends at the first failure, as each further missing frame would wait for the whole patience.
  for (int frame = 24; frame >= 10 && !HasFailure(); --frame) expect_sent(frame);
}

TEST_F(TrackedDocument, AFigureStandsInTheTrajectoriesThatAreChosenWhileCapturing) {
  StageActor& dancer = Add(MakeStagePerson());
  RecordDance(dancer, [](int) {});
  DocPlay(PlayedData::k2D);
  GetTracker().Start();
  // No playback time is set here; choosing the take is what makes the tracker send its frame 0.
  SetCurrentTake(DataKind::k3DTake, 0);
  const SentFrames::Sent sent = sent_->Next();
  dancer.Dance(0, {});
  EXPECT_EQ(sent.trajectory_frame, 0);
  EXPECT_LT(Distance(sent.position, dancer.truth->GetRootPosition()), 0.002F);
}

TEST_F(TrackedDocument, SolvesFramesOfATakeInAnyOrder) {
  StageActor& dancer = Add(MakeStagePerson());
  RecordDance(dancer, [&](int frame) {
    dancer.Hide("", frame == 50);
    // The calls below pass false for frame 50 and would show their markers again.
    if (frame == 50) return;
    for (const char* name : {"LWrist", "LHand"}) dancer.Hide(name, frame >= 20 && frame < 25);
    for (const char* name : {"Waist", "RKnee"}) dancer.Hide(name, frame >= 30 && frame < 33);
  });
  const auto solve = [&](int frame) {
    DocGetModelSolver()->SolveSkeletonsAtFrame(frame, 2);
    std::vector<CMatrix4> matrices;
    for (const auto& bone : dancer.model->GetBones()) matrices.push_back(bone->GetWorldMatrix());
    return matrices;
  };

  std::vector<std::vector<CMatrix4>> in_order;
  for (int frame = 0; frame < kFrames; ++frame) {
    in_order.push_back(solve(frame));
    dancer.Dance(TimeOf(frame), {});
    // What is hidden stands between the frames around it, not at rest.
    const bool has_gap = (frame >= 20 && frame < 33) || frame == 50;
    EXPECT_LT(dancer.GetLargestJointError(), has_gap ? 0.02f : 0.005f) << frame;
    // A pose that was only filled in mustn't pass for a solved one. The hand has no solved count
    // in frames 20 to 24 and 50, the root in frame 50 only.
    EXPECT_EQ(dancer.model->GetRootBone()->GetSolvedCount() > 0, frame != 50);
    EXPECT_EQ(dancer.model->GetBones().FindByName("LHand")->GetSolvedCount() > 0,
              frame != 50 && (frame < 20 || frame >= 25));
  }
  std::vector<int> frames(kFrames);
  std::iota(frames.begin(), frames.end(), 0);
  std::ranges::shuffle(frames, stage_.random);
  // Compared exactly, without a tolerance: a result mustn't depend on which frames were solved
  // before it.
  for (const int frame : frames) EXPECT_TRUE(solve(frame) == in_order[frame]) << frame;
}

TEST_F(TrackedDocument, SolvesAFrameAnewWhateverHasChangedThoseAroundIt) {
  StageActor& dancer = Add(MakeStagePerson());
  RecordDance(dancer, [&](int frame) { dancer.Hide("LHand", frame >= 20 && frame < 40); });
  const C3DTrackStreamArray& takes = *document_->Get3DTakes();
  const auto solve_hidden_hand = [&](TrajectorySolver& solver) {
    // Frame 30 lies inside the absence from 20 to 39, so the hand's pose rests on the frames
    // around it, with 19 and 40 the nearest.
    solver.Solve({&dancer.model, 1}, takes, 30);
    return dancer.model->GetBones().FindByName("LHand")->GetWorldMatrix();
  };
  // The same solver serves all edits, so that anything it still remembers from before an edit
  // would show.
  TrajectorySolver solver;
  const CMatrix4 original = solve_hidden_hand(solver);

  // Each changes samples that frame 30 rests on, at the edges of the absence or throughout the
  // track, and each by a different method of the track.
  const std::pair<const char*, std::function<void(C3DTrackStream&)>> edits[] = {
      {"replace", [](auto& track) { track.ReplaceAt(40, {}); }},
      {"grow", [](auto& track) { track.SetAtGrow(39, *track.GetTrack(45)); }},
      {"delete", [](auto& track) { track.DeleteFrames(19, 1); }},
      {"shorten", [](auto& track) { track.SetCount(40); }},
      {"clear", [](auto& track) { track.ClearSamples(); }},
      {"move", [](auto& track) { track.OffsetAxis(Axis::kY, 0.1F, 40, 1); }},
      {"smooth", [](auto& track) { track.Smooth(0, -1, 1); }},
      {"exchange", [&](auto& track) { track = *takes.GetTrackStream(0); }},
  };
  for (const auto& [name, edit] : edits) {
    SCOPED_TRACE(name);
    std::vector<std::pair<C3DTrackStream*, C3DTrackStream>> copies;
    for (C3DTrackStream* const track : takes.GetTracksOf(*dancer.model)) {
      if (track->GetMarkerName().starts_with("LHand")) copies.emplace_back(track, *track);
    }
    for (const auto& [track, copy] : copies) edit(*track);
    const CMatrix4 edited = solve_hidden_hand(solver);
    // Without a visible effect of the edit, the comparison with a fresh solver would prove
    // nothing.
    EXPECT_FALSE(edited == original);
    // Having solved nothing yet, it shows what the edited tracks alone lead to.
    TrajectorySolver newcomer;
    EXPECT_TRUE(solve_hidden_hand(newcomer) == edited);
    // Putting the copy back is one more change that the old solver has to notice.
    for (const auto& [track, copy] : copies) *track = copy;
    EXPECT_TRUE(solve_hidden_hand(solver) == original);
  }
}

// Between the frames around a long absence, which lie far away, there is nothing new to find out.
TEST_F(TrackedDocument, WhoeverHasLeftTheStageSlowsNobodyDown) {
  StageActor& dancer = Add(MakeStagePerson());
  AddDancingTake("dance", dancer.model, 1500, 100);
  for (C3DTrackStream* const track : document_->Get3DTakes()->GetTracksOf(*dancer.model)) {
    // Leaves frames 0 to 199 of 1500. The first measurement, 100 to 199, has markers throughout;
    // the second, 1200 to 1299, lies deep in the absence.
    track->DeleteFrames(200, 1300);
  }
  const auto measure = [&](int first) {  // seconds of this thread
    const double begin = ThreadTime();
    for (int frame = first; frame < first + 100; ++frame) {
      DocGetModelSolver()->SolveSkeletonsAtFrame(frame, CModelSolver::kFromTrajectories);
    }
    return ThreadTime() - begin;
  };
  const double present = measure(100);
  // Relative to the frames with markers, so that the limit holds on slow and fast machines alike.
  EXPECT_LT(measure(1200), 2 * present);
}

TEST_F(TrackedDocument, LeavesModelsAsTheyWereSaved) {
  StageActor& dancer = Add(MakeStagePerson());
  RecordDance(dancer, [](int) {});
  ASSERT_TRUE(document_->SaveFile(folder_ / "dancer.skl", 0));
  for (int frame = 0; frame < kFrames; frame += 7) {
    DocGetModelSolver()->SolveSkeletonsAtFrame(frame, 2);
  }
  // Solving moves the bones of the model, but that mustn't count as an edit.
  EXPECT_FALSE(document_->GetSkeletons()->IsModified(0)) << "or closing it would ask";
}

TEST_F(TrackedDocument, LostFramesMoveNobodyWhoHasLostMarkers) {
  StageActor& dancer = Add(MakeStagePerson());
  constexpr int kLast = kFrames - 1;
  const std::set<int> lost = {0, kFrames / 2, kLast};
  for (const std::vector<const char*>& fallen :
       {std::vector{"RKnee"}, std::vector{"LWaist", "RWaist"}}) {
    RecordDance(dancer, [&](int frame) {
      dancer.Hide("", lost.contains(frame));
      // Otherwise the loop below would show the fallen markers again in a lost frame, if it were
      // 10 or 49.
      if (lost.contains(frame)) return;
      // The fallen markers are seen in frames 10 and 49 only, so the neighbours of the lost frames
      // 0, 30 and 59 lack them too.
      for (const char* name : fallen) dancer.Hide(name, frame != 10 && frame != kLast - 10);
    });
    for (const int frame : lost) {
      DocGetModelSolver()->SolveSkeletonsAtFrame(frame, CModelSolver::kFromTrajectories);
      dancer.Dance(TimeOf(frame), {});
      // Before the first frame and behind the last one, it stands still.
      const bool is_between = frame > 0 && frame < kLast;
      // Frames 0 and 59 have neighbours on one side only. The model keeps a neighbour's pose while
      // the dance has moved on, hence the wider limit.
      EXPECT_LT(dancer.GetLargestJointError(), is_between ? 0.01f : 0.04f)
          << fallen[0] << " " << frame;
    }
  }
}

TEST_F(TrackedDocument, FollowsARunnerAsWellAfterADayOfRunning) {
  StageActor& runner = Add(MakeStagePerson());
  ModelTracker tracker({runner.model});
  constexpr double kDay = 24 * 3600;
  for (int frame = 0; frame < 240; ++frame) {
    const double time = frame / 120.0;
    runner.Dance(static_cast<float>(time), {4 * static_cast<float>(time), 0, 0});
    const auto markers = stage_.MakeFrame(0);
    // At 86400 seconds a float has steps of 1/128 second, nearly the 1/120 between these frames,
    // so the sum is made in double. The dance itself gets the small time.
    markers->SetTimeStamp(kDay + time);
    tracker.Track(*markers);
    EXPECT_EQ(runner.CountWrongLabels(), 0) << frame;
  }
}

TEST_F(TrackedDocument, SolvesATakeThatIsOlderThanAnEditOfTheModelsMarkers) {
  StageActor& dancer = Add(MakeStagePerson());
  RecordDance(dancer, [](int) {});
  const auto largest_error = [&] {
    float largest = 0;
    for (int frame = 0; frame < kFrames; frame += 6) {
      // Solving poses the model and Dance the truth, so both stand at the same frame when the
      // error is taken.
      DocGetModelSolver()->SolveSkeletonsAtFrame(frame, CModelSolver::kFromTrajectories);
      dancer.Dance(TimeOf(frame), {});
      largest = std::max(largest, dancer.GetLargestJointError());
    }
    return largest;
  };
  CSkeleton2& model = *dancer.model;
  CBone2& chest = *model.GetBones().FindByName("Chest");
  // The take still has a trajectory for this marker, which now belongs to no marker of the model.
  chest.RemoveMarker(chest.GetMarkers().front()->GetId());
  EXPECT_LT(largest_error(), 0.01f);

  // One that the take doesn't know, in place of the one that has gone.
  CBone2& foot = *model.GetBones().FindByName("LFoot");
  const auto marker = std::make_shared<CBoneMarker>("LFoot3", &foot, CVector3{0, 0, 0.2f});
  // An unused id can't be mistaken for that of a recorded trajectory. The number of markers is the
  // old one again, so a match by number or position alone would go wrong.
  marker->SetId(model.FindUnusedMarkerId());
  model.AddMarker(marker, &foot);
  EXPECT_LT(largest_error(), 0.01f);
}

TEST_F(TrackedDocument, FillsAGapByTheModel) {
  StageActor& dancer = Add(MakeStagePerson());
  // One index serves for the hidden flags, the take's tracks and the markers of the truth, so all
  // of them have to be in the order of the model's markers.
  const int elbow = static_cast<int>(
      std::ranges::find(dancer.model->GetMarkers(), "RElbow", &CBoneMarker::GetName) -
      dancer.model->GetMarkers().begin());
  RecordDance(dancer, [&](int frame) { dancer.hidden[elbow] = frame >= 20 && frame < 26; });
  C3DTrackStream& track = *document_->Get3DTakes()->GetTracksOf(*dancer.model)[elbow];

  // A second model that has no part in the gap. Its unchanged frame count shows that filling
  // doesn't solve it as well.
  const std::shared_ptr<CSkeleton2> other = MakeStagePerson();
  DocAddSkeleton(other);
  const int32_t other_frames = other->GetRootBone()->tracked_frames;
  ASSERT_TRUE(track.FillGap(20, 10, GapFill::kByModel));
  EXPECT_EQ(other->GetRootBone()->tracked_frames, other_frames) << "the others cost time";
  for (int frame = 20; frame < 26; ++frame) {
    dancer.Dance(TimeOf(frame), {});
    EXPECT_LT(Distance(track.GetTrack(frame)->position, dancer.truth->GetMarker(elbow)->position),
              0.005f);
  }
}

}  // namespace
