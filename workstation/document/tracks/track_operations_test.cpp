/*
 * Tests the track edits on takes whose samples are known, together with the lists, the shown
 * tracks and the undo stack. Several tests compare the bits of all tracks before an edit and after
 * its undo, so that a sample lost or altered on the way shows up. The damaged take has gaps at
 * known frames, and Truth tells where its markers belong. Other takes follow a formula or a dance,
 * so that a result can be worked out or compared with a copy. The tests at the end need no
 * document and check how a FrameSelection joins and spans runs.
 */
#include "workstation/document/tracks/track_operations.h"

#include <gmock/gmock.h>

#include <complex>
#include <map>

#include "workstation/document/testing/document_for_tests.h"
#include "workstation/document/testing/tracks_for_tests.h"
#include "workstation/document/tracks/track_lists.h"
#include "workstation/tracking/tracker.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

Stroke StrokeThrough(const std::vector<std::pair<int, float>>& points) {
  Stroke stroke;
  for (const auto& [frame, value] : points) stroke.ExtendTo(frame, value);
  return stroke;
}

// The take is made active because the edits change nothing while a recording is played. ShowTrack
// collects the tracks that the edits report, for comparison with those that should have changed.
class TrackOperations : public DocumentTest {
 protected:
  static constexpr int kFrames = DamagedTake::kFrames;
  static constexpr int kShortTrack = DamagedTake::kShortTrack;
  // Long enough for the 20 frames from 30 to 49 that track 0 lacks, which a limit of 10 leaves
  // open.
  static constexpr GapFilling kAllLinearly{20, GapFill::kLinear, TrackChoice::kAll};

  TrackOperations() { takes_.SetActive(true); }

  void ShowTrack(int track) override { shown_tracks_.push_back(track); }

  void AddDamagedTake() {
    damaged_.Add();
    // At 100 frames per second this is frame 60, which the tests of the current sample and of the
    // model's pose count on.
    takes_.SeekTime(0.6F);
    takes_.SetModified(false);
  }
  CVector3 Truth(int marker, int frame) { return damaged_.Truth(marker, frame); }

  C3DTrackStreamArray& takes_ = *document_->Get3DTakes();
  DamagedTake damaged_;
  // damaged_ has to be declared above this, as members are initialised in the order of their
  // declaration.
  const std::shared_ptr<CSkeleton2> body_ = damaged_.body;
  std::vector<int> shown_tracks_;
};

// Runs each edit on the same take, checks that just the listed tracks differ, and undoes it before
// the next. One DocUndo has to bring back every bit and the unmodified state and leave the undo
// stack empty, so an edit that made two steps would fail here.
TEST_F(TrackOperations, AreEachTakenBackExactlyByOneUndo) {
  AddDamagedTake();
  // Track 0's run covers 25 to 54 with the gap from 30 to 49 inside, so the edits of this
  // selection meet missing samples.
  const FrameSelection two = SelectRuns({{0, {25, 30}}, {2, {10, 5}}, {2, {90, 3}}});
  // Two moves of one drag. The first alone passes true, so the one undo has to take back both.
  const auto drag = [&] {
    return MoveSelection(Axis::kY, 0.01F, two, true) && MoveSelection(Axis::kY, 0.3F, two, false);
  };
  const struct {
    const char* name;
    std::function<bool()> edit;
    std::vector<int> tracks;
  } cases[] = {
      {"linear", [] { return FillGaps(kAllLinearly); }, {0, 1}},
      {"cubic",
       [] {
         return FillGaps({10, GapFill::kCubic, TrackChoice::kAll});
       },
       {1}},
      {"one cubic",
       [] {
         return FillGapsAt(69, {10, GapFill::kCubic, TrackChoice::kAll});
       },
       {1}},
      {"angle",
       [] {
         return FillGapsAt(29, {20, GapFill::kByModel, TrackChoice::kAll});
       },
       {0}},
      {"swap",
       [] {
         return FixSwap(0, 2, {20, 40});
       },
       {0, 2}},
      {"swap, short",
       [] {
         return FixSwap(kShortTrack, 2, {0, kFrames});
       },
       {2, kShortTrack}},
      {"label", [&] { return LabelSelection(two, 3); }, {0, 2, 3}},
      {"label, short", [&] { return LabelSelection(two, kShortTrack); }, {0, 2, kShortTrack}},
      {"label one", [] { return LabelCurrentSample(1, {}, kShortTrack); }, {1, kShortTrack}},
      {"move", drag, {0, 2, 0, 2}},
      {"delete", [&] { return DeleteSelection(two); }, {0, 2}},
      {"smooth", [] { return SmoothTracks(6, 0, -1, TrackChoice::kAll); }, {0, 1, 2, 3}},
      {"draw",
       [] {
         return DrawLine(0, Axis::kZ, StrokeThrough({{25, 1}, {40, 2}}));
       },
       {0}},
  };
  const std::vector<TrackBits> before = BitsOfTracks();
  for (const auto& [name, edit, tracks] : cases) {
    SCOPED_TRACE(name);
    takes_.SetModified(false);
    // Asked once before the edit to use up older news, so that the true expected below comes from
    // the edit itself.
    takes_.HasNewFrames(this, 1, true);
    shown_tracks_.clear();
    ASSERT_TRUE(edit());
    EXPECT_EQ(shown_tracks_, tracks);
    EXPECT_TRUE(takes_.IsModified());
    EXPECT_TRUE(takes_.HasNewFrames(this, 1, true));
    const std::vector<TrackBits> after = BitsOfTracks();
    for (int track = 0; track <= kShortTrack; ++track) {
      // The count can be 2, as a drag reports its tracks once for each move.
      EXPECT_EQ(after[track] != before[track], std::ranges::count(tracks, track) > 0) << track;
    }
    DocUndo();
    // An ASSERT, since the next case starts from these bits.
    ASSERT_TRUE(BitsOfTracks() == before);
    EXPECT_FALSE(takes_.IsModified()) << "it is as its file again";
    EXPECT_TRUE(takes_.HasNewFrames(this, 1, true));
    ASSERT_EQ(DocGetUndoCount(UndoType::kAny), 0);
  }
}

// The take is saved with the first two shifts in it. The undos lead to three shifts, then to two,
// which is the saved state, then to one and to none. The last is the take as it was at first, but
// it differs from what was saved and so counts as modified.
TEST_F(TrackOperations, AreSavedOrNotWhereverUndoLeads) {
  AddDamagedTake();
  const auto shift = [&](int frame) {
    return MoveSelection(Axis::kX, 0.01F, SelectRuns({{2, {frame, 3}}}), true);
  };
  ASSERT_TRUE(shift(10) && shift(20));
  takes_.SetModified(false);  // saved
  ASSERT_TRUE(shift(10) && shift(30));
  for (const bool is_modified : {true, false, true, true}) {
    DocUndo();
    EXPECT_EQ(takes_.IsModified(), is_modified);
  }
}

// Each call has nothing to change, for reasons such as a limit below the shortest gap, no shown
// track, a track that isn't there, a span that ends before it begins, or a cutoff of 50 at 100
// frames per second. Each has to return false, and at the end there must be no step for Undo, no
// modified mark and no reported track.
TEST_F(TrackOperations, LeaveNoTraceWhenTheyChangeNothing) {
  AddDamagedTake();
  // Frames 35 to 39 lie inside track 0's gap, and there is no track 99.
  const FrameSelection in_gap = SelectRuns({{0, {35, 5}}, {99, {1, 5}}});
  EXPECT_FALSE(FillGaps({1, GapFill::kLinear, TrackChoice::kAll}));
  EXPECT_FALSE(FillGaps({20, GapFill::kLinear, TrackChoice::kShown}));
  // Frame 50 has the first sample behind the gap, so it is neither in the gap nor directly in
  // front of it.
  EXPECT_FALSE(FillGapsAt(50, kAllLinearly));
  EXPECT_FALSE(DeleteSelection(in_gap));
  EXPECT_FALSE(MoveSelection(Axis::kX, 1, in_gap, true));
  EXPECT_FALSE(MoveSelection(Axis::kX, 0, SelectRuns({{2, {1, 5}}}), true));
  EXPECT_FALSE(LabelSelection(in_gap, 1));
  EXPECT_FALSE(LabelSelection({}, kFirstSelection));
  EXPECT_FALSE(LabelCurrentSample(2, {}, 2));
  EXPECT_FALSE(FixSwap(0, 1, {9, 8}));
  EXPECT_FALSE(FixSwap(0, 99, {0, 8}));
  EXPECT_FALSE(DrawLine(-1, Axis::kX, StrokeThrough({{1, 1}, {9, 1}})));
  EXPECT_FALSE(DrawLine(0, Axis::kX, StrokeThrough({{1, 1}})));
  EXPECT_FALSE(SmoothTracks(50, 0, -1, TrackChoice::kAll));
  EXPECT_FALSE(SmoothTracks(6, 90, 10, TrackChoice::kAll));
  takes_.SetActive(false);  // a recording is played
  EXPECT_FALSE(LabelCurrentSample(2, {}, 3));
  EXPECT_FALSE(FillGaps(kAllLinearly));
  EXPECT_FALSE(takes_.IsModified());
  EXPECT_EQ(DocGetUndoCount(UndoType::kAny), 0);
  EXPECT_THAT(shown_tracks_, IsEmpty());
}

// Plays random edits and undos against a history of copies of all tracks. The seeds are fixed, and
// SCOPED_TRACE names the one that failed, so that its steps can be repeated.
TEST_F(TrackOperations, AreAllUndoneAfterTwoHundredRandomStepsAndTheFileIsAsItWas) {
  AddDamagedTake();
  const std::string path = folder_ / "a.pt3";
  const auto save = [&] {
    takes_.SaveTake(-1, path);
    return ContentOf(path);
  };
  for (const unsigned seed : {11U, 12U, 13U, 14U, 15U}) {
    SCOPED_TRACE(seed);
    std::mt19937 random{seed};
    const auto up_to = [&](int most) { return std::uniform_int_distribution(0, most)(random); };
    // Reaches one past the last track, and frame reaches from 5 before the take to 5 past its
    // count, so the edits also meet tracks and frames that aren't there.
    const auto track = [&] { return up_to(kShortTrack + 1); };
    const auto frame = [&] { return up_to(kFrames + 10) - 5; };
    const auto runs = [&] {
      return SelectRuns({{track(), {frame(), up_to(9)}}, {track(), {frame(), up_to(3)}}});
    };
    const auto filling = [&] {
      return GapFilling{up_to(12), GapFill{up_to(2)}, TrackChoice::kAll};
    };
    // Taking 2 off a label target lets -1 and -2 come up, which are kFirstSelection and
    // kLastSelection.
    const std::function<bool()> edits[] = {
        [&] { return FillGaps(filling()); },
        [&] { return FillGapsAt(frame(), filling()); },
        [&] {
          return FixSwap(track(), track(), {frame(), frame()});
        },
        [&] { return LabelSelection(runs(), track() - 2); },
        [&] { return LabelCurrentSample(track(), runs(), track() - 2); },
        [&] { return MoveSelection(Axis{up_to(2)}, 0.1F, runs(), true); },
        [&] { return DeleteSelection(runs()); },
        [&] {
          return DrawLine(track(), Axis::kY, StrokeThrough({{frame(), 1}, {frame(), 2}}));
        },
        [&] { return SmoothTracks(1 + up_to(20), frame(), frame(), TrackChoice::kAll); },
    };
    const std::string file = save();
    std::vector<std::vector<TrackBits>> history;
    const auto undo = [&] {
      DocUndo();
      ASSERT_TRUE(BitsOfTracks() == history.back()) << history.size();
      history.pop_back();
    };
    for (int step = 0; step < 200;) {
      std::vector<TrackBits> before = BitsOfTracks();
      // With nine edits this gives 0 to 10, where 9 and 10 both mean an undo. An undo without
      // history and an edit that changed nothing don't count among the 200 steps.
      const int choice = up_to(std::size(edits) + 1);
      if (choice >= std::ssize(edits)) {
        if (history.empty()) continue;
        undo();
      } else if (edits[choice]()) {
        history.push_back(std::move(before));
      } else {
        continue;
      }
      ++step;
      EXPECT_EQ(takes_.IsModified(), !history.empty());
    }
    while (!history.empty()) undo();
    EXPECT_EQ(DocGetUndoCount(UndoType::kAny), 0);
    EXPECT_FALSE(takes_.IsModified());
    EXPECT_TRUE(save() == file);
  }
}

// The undo of the deletion leads back to the take with its gaps filled but not smoothed. The file
// holds the smoothed one, so the take stays modified. Saving there makes the filled take the
// file's state, and the next undo, which opens the gaps again, departs from it.
TEST_F(TrackOperations, CountAsUnsavedExactlyWhileTheTakeDiffersFromItsFile) {
  AddDamagedTake();
  const std::string path = folder_ / "a.pt3";
  takes_.SaveTake(-1, path);
  ASSERT_TRUE(FillGaps(kAllLinearly));
  ASSERT_TRUE(SmoothTracks(6, 0, -1, TrackChoice::kAll));
  takes_.SaveTake(-1, path);
  EXPECT_FALSE(takes_.IsModified());
  DocUndo();
  EXPECT_TRUE(takes_.IsModified());
  ASSERT_TRUE(DeleteSelection(SelectRuns({{2, {10, 5}}})));
  DocUndo();
  EXPECT_TRUE(takes_.IsModified());
  takes_.SaveTake(-1, path);
  EXPECT_FALSE(takes_.IsModified());
  DocUndo();
  EXPECT_TRUE(takes_.IsModified());
}

TEST_F(TrackOperations, KeepNoMoreForUndoThanTheTakeItselfHasAndALimitAllows) {
  AddRisingTake("a", 20'000, 100, 3);
  // Room for two and a half edits of three whole tracks. The third edit goes past it, and so do
  // those after it, so of the five the latest two are left, with three actions each.
  UndoStack stack(3 * 20'000 * sizeof(C3DTrack) * 5 / 2);
  const auto smooth = [&] {
    ShapeTrack(0, [](float frame) { return CVector3{std::fmod(frame, 2.0F), frame, 0}; });
    for (int track = 0; track < 3; ++track) {
      KeptFrames kept(track, TrackAt(track));
      kept.Keep(TrackAt(track), {0, 20'000});
      EXPECT_LT(kept.GetSize(), 20'000 * sizeof(C3DTrack) * 1.01);
      // True joins an action to the one before it, so the three tracks are one step and two undos
      // empty the stack.
      stack.Push(std::make_unique<CUndoAction>(std::move(kept), track > 0));
    }
  };
  for (int step = 0; step < 5; ++step) smooth();
  EXPECT_EQ(stack.GetCount(UndoType::kAny), 2 * 3);  // whole edits are forgotten
  stack.Undo();
  stack.Undo();
  EXPECT_EQ(stack.GetCount(UndoType::kAny), 0);

  // A limit of one byte is far below this edit, but the latest edit is kept all the same.
  UndoStack narrow(1);
  KeptFrames kept(0, TrackAt(0));
  kept.Keep(TrackAt(0), {0, 20'000});
  narrow.Push(std::make_unique<CUndoAction>(kept, false));
  EXPECT_EQ(narrow.GetCount(UndoType::kAny), 1);
}

// Track 0 lacks 20 frames from 30 on, and track 1 lacks 2 from 70 on. Frame 60 is at neither gap.
// No track is shown at first, so kShown finds nothing until track 0 is.
TEST_F(TrackOperations, TellTheShortestGapThatCanBeFilled) {
  AddDamagedTake();
  EXPECT_EQ(FindShortestGap(TrackChoice::kAll), 2);
  EXPECT_EQ(FindShortestGap(TrackChoice::kAll, 29), 20);
  EXPECT_EQ(FindShortestGap(TrackChoice::kAll, 69), 2);
  EXPECT_EQ(FindShortestGap(TrackChoice::kAll, 60), std::nullopt);
  EXPECT_EQ(FindShortestGap(TrackChoice::kShown), std::nullopt);
  SetTrackShown(0, true);
  EXPECT_EQ(FindShortestGap(TrackChoice::kShown), 20);
  SetTrackShown(kShortTrack, true);  // it has but one at its start, which stays open
  EXPECT_EQ(FindShortestGap(TrackChoice::kShown), 20);
}

TEST_F(TrackOperations, FillByAngleAlongTheArcAndPutTheModelBack) {
  AddDamagedTake();
  // Undoes its fill, so that both modes start from the same open gap. The straight line is off the
  // arc by about 2 cm at worst, while the model has to stay within 1 mm.
  const auto worst_error = [&](GapFill mode) {
    EXPECT_TRUE(FillGapsAt(29, {20, mode, TrackChoice::kAll}));
    float worst = 0;
    for (int frame = 30; frame < 50; ++frame) {
      worst = std::max(worst, Distance(TrackAt(0).GetTrack(frame)->position, Truth(0, frame)));
    }
    DocUndo();
    return worst;
  };
  EXPECT_NEAR(worst_error(GapFill::kLinear), 0.02, 0.002);
  EXPECT_LT(worst_error(GapFill::kByModel), 0.001);
  // The fill has moved the body through other frames, and it has to stand as in the current frame
  // 60 again.
  EXPECT_LT(Distance(body_->GetMarker(0)->position, Truth(0, 60)), 0.001);
  EXPECT_FALSE(GetTracker().IsPaused());

  // One marker alone gives no pose.
  for (const int track : {1, 2, 3}) CutGaps(track, {{29, 1}});
  // Frame 29 is the last one before track 0's gap. With the three other markers cut there, the
  // model can't be placed on that side, and the gap has to stay open and listed.
  FillGaps({20, GapFill::kByModel, TrackChoice::kAll});
  EXPECT_THAT(ListGaps(), testing::Contains("root1:Rigid Body at frame 30 for 20 frame(s)"));
}

TEST_F(TrackOperations, FillByAngleWithoutAJumpWhereAMarkerHasSlipped) {
  AddDamagedTake();
  // The whole track is moved 1 cm off the body, and the fill has to keep that distance. The loop
  // includes the recorded frames 29 and 50, the neighbours of the gap.
  const CVector3 slip{0, 0.01F, 0};
  TrackAt(0).OffsetAxis(Axis::kY, slip.y, 0, kFrames);
  ASSERT_TRUE(FillGapsAt(29, {20, GapFill::kByModel, TrackChoice::kAll}));
  for (int frame = 29; frame <= 50; ++frame) {
    EXPECT_LT(Distance(TrackAt(0).GetTrack(frame)->position, Truth(0, frame) + slip), 0.001)
        << frame;
  }
}

// The poses at both ends of the gap are nearly the same. In its middle two markers tell where the
// body is, which alone is too little.
TEST_F(TrackOperations, FillByAngleAsABodySwingsWhoseOtherMarkersAreSeen) {
  AddDamagedTake();
  // From frame 40 on, the body goes back the way it came: 50 stands like 30, which is close to 29
  // on the other side of the gap, while 40 is the farthest out. Going straight from one end to the
  // other would miss the swing.
  const auto swing = [&](int marker, int frame) {
    return Truth(marker, 40 - std::abs(frame - 40));
  };
  for (int track = 0; track < 4; ++track) {
    for (int frame = 0; frame <= 60; ++frame) {
      if (!TrackAt(track).HasTrack(frame)) continue;
      TrackAt(track).ReplaceAt(frame,
                               C3DTrack(static_cast<float>(frame) / 100, swing(track, frame)));
    }
  }
  // From 33 to 36 this leaves samples on just tracks 2 and 3 of the body's four.
  CutGaps(1, {{33, 4}});
  ASSERT_TRUE(FillGapsAt(29, {20, GapFill::kByModel, TrackChoice::kAll}));
  for (int frame = 29; frame <= 50; ++frame) {
    EXPECT_LT(Distance(TrackAt(0).GetTrack(frame)->position, swing(0, frame)), 0.001) << frame;
  }
}

TEST_F(TrackOperations, FillByAngleAsALimbSwingsWhoseOtherMarkersAreSeen) {
  const auto dancer = MakeStagePerson();
  DocAddSkeleton(dancer);
  AddDancingTake("dance", dancer, 120, 100);
  for (const std::string_view name : {"LKnee", "RElbow"}) {
    int track = 0;
    while (TrackAt(track).GetMarkerName() != name) ++track;
    // A copy, since the next line cuts the very samples that the fill is measured against.
    const C3DTrackStream seen = TrackAt(track);
    CutGaps(track, {{40, 30}});
    ASSERT_TRUE(FillGapsAt(39, {30, GapFill::kByModel, TrackChoice::kAll}));
    float farthest = 0;
    for (int frame = 40; frame < 70; ++frame) {
      farthest = std::max(farthest, Distance(TrackAt(track).GetTrack(frame)->position,
                                             seen.GetTrack(frame)->position));
    }
    EXPECT_LT(farthest, 0.02) << name;
  }
}

// Nothing but the bones on both sides tells how such a one stands, and they say nothing of its
// twist.
TEST_F(TrackOperations, FillByAngleABoneThatIsHiddenBetweenOthers) {
  const auto dancer = MakeStagePerson();
  DocAddSkeleton(dancer);
  AddDancingTake("dance", dancer, 300, 100);
  // Nothing is undone between the rounds, so a later bone is filled beside samples that the fills
  // of earlier ones made in the same frames.
  for (const std::string_view bone : {"LThigh", "RShoulder", "LUArm", "Chest"}) {
    for (const int start : {40, 120, 200}) {
      std::map<int, C3DTrackStream> seen;
      // Hides each marker of the bone, so that none of its own is left to place it. The take's
      // tracks are in the order of the skeleton's markers, so one index serves for both.
      for (int track = 0; track < dancer->GetMarkerCount(); ++track) {
        if (dancer->GetMarkerBone(track)->GetName() != bone) continue;
        seen.emplace(track, TrackAt(track));
        CutGaps(track, {{start, 20}});
      }
      ASSERT_GE(seen.size(), 2);
      ASSERT_TRUE(FillGapsAt(start - 1, {20, GapFill::kByModel, TrackChoice::kAll}));
      for (const auto& [track, samples] : seen) {
        float farthest = 0;
        for (int frame = start; frame < start + 20; ++frame) {
          farthest = std::max(farthest, Distance(TrackAt(track).GetTrack(frame)->position,
                                                 samples.GetTrack(frame)->position));
        }
        EXPECT_LT(farthest, 0.02) << samples.GetMarkerName() << " from " << start;
      }
    }
  }
}

// The trajectories carry the name Box and an id that the prop holds by now, so the fill has to
// find its model by the name. Frame 40 lies inside the gap from 30 to 49 and tells whether the box
// was used.
TEST_F(TrackOperations, FillByTheModelThatPlaysTheTrajectoryWhateverItsIdWas) {
  body_->SetName("Box");
  DocAddSkeleton(MakeStageProp(3));  // has the id that the box had when the take was made
  DocAddSkeleton(body_);
  takes_.NewTake();
  for (int i = 0; i < 4; ++i) {
    auto track = std::make_unique<C3DTrackStream>(1, "Box", body_->GetMarker(i)->GetId(), "M");
    for (int frame = 0; frame < 60; ++frame) {
      track->SetAtGrow(frame, C3DTrack(static_cast<float>(frame) / 100, Truth(i, frame)));
    }
    takes_.AppendToCurrentTake(std::move(track));
  }
  takes_.BindTakeModels();
  CutGaps(0, {{30, 20}});
  ASSERT_TRUE(FillGaps({20, GapFill::kByModel, TrackChoice::kAll}));
  EXPECT_LT(Distance(TrackAt(0).GetTrack(40)->position, Truth(0, 40)), 0.001);
}

// Track 0 ends at 50, long before the gap at 200 and the check at 250 on track 1. There x jumps
// between 0 and 1 from frame to frame, so smoothing that reaches frame 250 leaves the mean, 0.5.
TEST_F(TrackOperations, UseEachTrajectorysOwnLength) {
  AddRisingTake("a", 300, 100, 2);
  TrackAt(0).SetCount(50);
  ShapeTrack(1, [](float frame) { return CVector3{std::fmod(frame, 2.0F), 0, 0}; });
  CutGaps(1, {{200, 3}});
  EXPECT_TRUE(FillGaps(kAllLinearly));
  EXPECT_THAT(TrackAt(1).GetSegments(), IsEmpty());
  SmoothTracks(6, 0, -1, TrackChoice::kAll);
  EXPECT_NEAR(TrackAt(1).GetTrack(250)->position.x, 0.5, 0.01);
}

TEST_F(TrackOperations, LabelAndSwapWithoutLosingASample) {
  AddDamagedTake();
  const C3DTrack of_0 = *TrackAt(0).GetTrack(60);
  const C3DTrack of_2 = *TrackAt(2).GetTrack(60);
  LabelCurrentSample(0, {}, kShortTrack);
  EXPECT_EQ(*TrackAt(kShortTrack).GetTrack(60), of_0);
  EXPECT_FALSE(TrackAt(0).HasTrack(60));

  // Tracks 2 and 3 end together, and track 3 begins first.
  const FrameSelection selection = SelectRuns({{2, {60, 2}}, {3, {58, 1}}, {3, {61, 1}}});
  LabelSelection(selection, kFirstSelection);
  EXPECT_EQ(*TrackAt(3).GetTrack(60), of_2);
  DocUndo();
  // Of the two tracks that end together, track 2 becomes the target. It gets track 3's sample at
  // 58 and keeps its own at 60, where track 3 isn't selected.
  LabelSelection(selection, kLastSelection);
  EXPECT_EQ(TrackAt(2).GetTrack(58)->position, Truth(3, 58));
  EXPECT_EQ(*TrackAt(2).GetTrack(60), of_2);

  // Gaps move along with the samples: the short track grows to the full length and takes over both
  // gaps of track 1.
  FixSwap(1, kShortTrack, {0, kFrames});
  EXPECT_EQ(TrackAt(1).GetCount(), kFrames);
  EXPECT_EQ(TrackAt(kShortTrack).GetCount(), kFrames);
  EXPECT_THAT(TrackAt(kShortTrack).GetSegments(), ElementsAre(TrackGap{70, 2}, TrackGap{73, 3}));
}

TEST_F(TrackOperations, DrawBetweenTheNeighboursAtTheTakesOwnTimes) {
  AddRisingTake("a", 200, 50, 2);
  CutGaps(0, {{149, 3}});
  CutGaps(1, {{150, 1}});
  TrackAt(1).ReplaceAt(151, C3DTrack(3.025F, CVector3()));
  // Neither track has a sample at 150, so its time is worked out as 150 / 50 = 3.0. At 151 track 1
  // has one, whose 3.025 is taken rather than 3.02. Passing 150 once more with 9 leaves the 2 that
  // is drawn there.
  DrawLine(0, Axis::kX, StrokeThrough({{150, 2}, {151, 3}, {150, 9}, {149, 1}}));
  const C3DTrack drawn = *TrackAt(0).GetTrack(150);
  EXPECT_EQ(drawn.time, 3.0F);
  EXPECT_LT(Distance(drawn.position, {2, 1, 0.150F}), 1e-6);
  EXPECT_EQ(TrackAt(0).GetTrack(151)->time, 3.025F);

  // The stroke is cut off at frame 199. Its value falls from 20 at frame 190 by 1 for each frame,
  // which makes 11 at 199.
  DrawLine(0, Axis::kY, StrokeThrough({{210, 0}, {190, 20}}));
  EXPECT_EQ(TrackAt(0).GetCount(), 200);
  EXPECT_FLOAT_EQ(TrackAt(0).GetTrack(199)->position.y, 11);

  // The stroke lies wholly inside the gap from 50 to 99, so y and z come from the samples at 49
  // and 100.
  CutGaps(0, {{50, 50}});
  DrawLine(0, Axis::kX, StrokeThrough({{60, 5}, {70, 5}}));
  EXPECT_LT(Distance(TrackAt(0).GetTrack(65)->position, {5, 1, 0.065F}), 1e-6);
}

TEST_F(TrackOperations, DrawOverAGapFromOneOfItsSidesToTheOther) {
  AddRisingTake("a", 200, 50, 1);
  ShapeTrack(0, [](float frame) { return CVector3(0, frame * frame, 0); });
  CutGaps(0, {{100, 3}, {110, 1}});
  // A hand begins before the gap and ends behind it.
  DrawLine(0, Axis::kX, StrokeThrough({{90, 5}, {120, 5}}));
  // Frame 101 is midway between 99 and 103: (9801 + 10609) / 2 = 10205. In the same way 110 gets
  // 12101 from 109 and 111. Frame 115 has a sample of its own and keeps 115 * 115 = 13225.
  for (const auto& [frame, height] : {std::pair(101, 10205.F), {110, 12101.F}, {115, 13225.F}}) {
    EXPECT_FLOAT_EQ(TrackAt(0).GetTrack(frame)->position.y, height);
  }
}

TEST_F(TrackOperations, SmoothAwayTheFastSineAndKeepTheSlowOne) {
  AddRisingTake("a", 1000, 100, 2);
  const auto phase = [](double hertz, double frame) { return 2 * M_PI * hertz * frame / 100; };
  for (const int track : {0, 1}) {
    ShapeTrack(track, [&](float frame) {
      return CVector3(static_cast<float>(std::sin(phase(2, frame)) + std::sin(phase(20, frame))), 0,
                      0);
    });
  }
  // Measures how much of one frequency is in x. The 800 frames are 8 seconds, a whole number of
  // periods at 2 and at 20 hertz, so neither sine adds to the other's sum. A sine of amplitude 1
  // sums to 400, hence the division. The first and last 100 frames are left out, to keep clear of
  // the filter's ends.
  const auto amplitude = [&](double hertz) {
    std::complex<double> sum;
    for (int frame = 100; frame < 900; ++frame) {
      sum += std::polar(1.0, phase(hertz, frame)) * double{TrackAt(0).GetTrack(frame)->position.x};
    }
    return std::abs(sum) / 400;
  };
  // Track 1 has the same curve but isn't shown, so its bits have to stay as they are.
  const TrackBits hidden = BitsOfTracks()[1];
  SetTrackShown(0, true);
  takes_.SetModified(false);
  EXPECT_TRUE(SmoothTracks(6, 0, -1, TrackChoice::kShown));
  EXPECT_TRUE(takes_.IsModified());
  EXPECT_LT(amplitude(20), 0.012);
  EXPECT_NEAR(amplitude(2), 1, 0.02);
  EXPECT_TRUE(BitsOfTracks()[1] == hidden);
}

TEST_F(TrackOperations, ListOnlyGapsAwayFromTheEnds) {
  AddRisingTake("a", 100, 100, 2);
  // The gaps lie on both sides of the limits: a start of 10 is too near and 11 is not, an end of
  // 84 + 5 = 89 is listed and 85 + 5 = 90 is not. Track 0 isn't shown, yet its gap is listed.
  CutGaps(0, {{10, 2}, {84, 5}});
  CutGaps(1, {{11, 2}, {85, 5}});
  SetTrackShown(1, true);
  EXPECT_THAT(ListGaps(),
              ElementsAre("M1 at frame 84 for 5 frame(s)", "M2 at frame 11 for 2 frame(s)"));
  EXPECT_EQ(ListTracks()[1].name, "M2");
  // A second model name in the take makes both lists add the model to each labelled track.
  takes_.AppendToCurrentTake(std::make_unique<C3DTrackStream>(77, "Stick", 1, "Tip"));
  EXPECT_EQ(ListTracks()[1].name, "M2:Prop");
  EXPECT_THAT(ListGaps(), ElementsAre("M1:Prop at frame 84 for 5 frame(s)",
                                      "M2:Prop at frame 11 for 2 frame(s)"));
  TrackAt(0).SetMarkerName("");
  EXPECT_EQ(ListTracks()[0].name, "Track 1:Prop");
}

// The runs are added out of order. 50 to 52 and 52 to 53 overlap, and 54 follows directly, which
// makes one run of 5 frames, while 70 stays apart.
TEST(FrameSelection, JoinsRunsThatTouch) {
  const FrameSelection selection =
      SelectRuns({{1, {54, 1}}, {1, {50, 3}}, {1, {70, 1}}, {1, {52, 2}}});
  EXPECT_THAT(selection.GetAll().at(1), ElementsAre(TrackGap{50, 5}, TrackGap{70, 1}));
}

// The span takes in the earliest selected frames and goes on to a later run if the two overlap or
// if the track lacks all the frames between them. The gap from 13 to 49 thus joins 10 to 12 with
// 50 to 52 on its own track, but not when it is on another track than these runs.
TEST(FrameSelection, SpansNoFramesThatLieBetweenTwoSelections) {
  constexpr TrackGap kGap{13, 37};
  const struct {
    std::vector<std::pair<int, TrackGap>> selected;
    int track_with_gap;
    FrameSpan span;
  } cases[] = {
      {{{1, {10, 3}}, {1, {50, 3}}}, -1, {10, 12}},
      {{{1, {50, 3}}, {4, {10, 3}}}, -1, {10, 12}},
      {{{1, {10, 3}}, {1, {50, 3}}}, 1, {10, 52}},
      {{{1, {10, 3}}, {1, {51, 3}}}, 1, {10, 12}},  // frame 50 is there, but not selected
      {{{1, {10, 3}}, {1, {50, 3}}, {2, {60, 1}}}, 2, {10, 12}},
      {{{1, {15, 9}}, {4, {10, 6}}}, -1, {10, 23}},
  };
  for (const auto& [selected, track_with_gap, span] : cases) {
    const auto is_in_gap = [&, track = track_with_gap](int of, int frame) {
      return of == track && frame >= kGap.start && frame < kGap.End();
    };
    EXPECT_EQ(SelectRuns(selected).GetSelectionSpan(is_in_gap), span);
  }
}

}  // namespace
