/*
 * Feeds small computed takes to the set and checks its answers frame by frame. The recording
 * fixture opens takes for three fake models with ProcessTake, fills them through AddFrame and
 * AddUnlabeledFrame, and reads them back by model, by place or as unlabelled tracks. The playback
 * fixture starts with one empty take that drives the playback; its tests append trajectories,
 * mostly from MakeTrack, before they seek, look for gaps or search for swaps.
 */
#include "workstation/data/trajectories/track_stream_array.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <memory>
#include <random>
#include <string>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/testing/models_for_tests.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Frame i gets the time i / 100 seconds and the place start + i * step, so without a step the
// marker rests. A count of 0 gives a trajectory without samples that the caller can fill.
std::unique_ptr<C3DTrackStream> MakeTrack(int model_id, const std::string& model_name,
                                          int frame_count, const CVector3& start = {},
                                          const CVector3& step = {}) {
  auto track = std::make_unique<C3DTrackStream>(model_id, model_name, 1, "M");
  for (int i = 0; i < frame_count; ++i) {
    const auto frame = static_cast<float>(i);
    track->SetAtGrow(i, C3DTrack(frame / 100, start + step * frame));
  }
  return track;
}

TEST(C3DTrackStreamArray, NumbersNewTakesAndTheirTrajectories) {
  C3DTrackStreamArray tracks;
  for (const int count : {5, 3}) {
    tracks.NewTake();
    for (int i = 0; i < count; ++i) tracks.AppendToCurrentTake(MakeTrack(1, "A", 2));
  }
  // The takes before it have the indices 0 and 1 and hold 5 + 3 trajectories, so this one gets
  // index 2 and its trajectories begin at place 8, even while it has none.
  EXPECT_EQ(tracks.NewTake(), 2);
  EXPECT_EQ(tracks.GetTakeName(-1), "untitled3");
  EXPECT_EQ(tracks.GetTakeFirstTrack(2), 8);
  EXPECT_EQ(tracks.GetTakeTrackCount(2), 0);
  EXPECT_EQ(tracks.AppendToCurrentTake(MakeTrack(1, "A", 2)), 8);
  EXPECT_EQ(tracks.GetAt(8), tracks.GetTrackStream(0));
  EXPECT_EQ(tracks.GetAt(9), nullptr);
  // Valid indices are 0 to 2 here; this getter throws where others answer 0 for a missing take.
  EXPECT_THROW(tracks.GetTakeFirstTrack(3), std::out_of_range);
  EXPECT_EQ(tracks.GetTakeLength(1), 0) << "only the current take's samples are in memory";
  EXPECT_EQ(tracks.GetTakeLength(-1), 2);
}

TEST(C3DTrackStreamArray, KeepsTheCurrentTakeWhenAnotherOneIsRemoved) {
  C3DTrackStreamArray tracks;
  for (int i = 0; i < 3; ++i) tracks.NewTake();
  tracks.AppendToCurrentTake(MakeTrack(1, "A", 2));
  // The current take moves from index 2 to 1 as the one in front of it goes. It was never saved,
  // so its samples can still be there only because the set leaves them alone, although reload is
  // true.
  tracks.RemoveTake(0, true);
  EXPECT_EQ(tracks.GetCurrentTake(), 1);
  EXPECT_EQ(tracks.GetTakeName(-1), "untitled3");
  EXPECT_TRUE(tracks.GetTrackStream(0)->HasTrack(1));

  // The current take is now the last in the list, so the neighbour that takes over is the one in
  // front of it.
  tracks.RemoveCurrentTake();
  EXPECT_EQ(tracks.GetTakeName(-1), "untitled2");
  tracks.RemoveCurrentTake();
  EXPECT_EQ(tracks.GetCurrentTake(), -1);
  EXPECT_EQ(tracks.GetTrackStream(0), nullptr);
}

// The twin has the name and the number of markers of hips_ but is switched off. Unless a test
// enables it, a take gets 2 + 3 trajectories: places 0 and 1 for hips_, 2 to 4 for prop_.
class TakeBeingRecorded : public testing::Test {
 protected:
  TakeBeingRecorded() {
    document_.models = {&hips_, &twin_, &prop_};
    twin_.enabled = false;
  }

  // Where marker i of a model was recorded in a frame.
  CVector3 Recorded(FakeModel& model, int marker, int frame) const {
    // The take must know the model, as the result is indexed unchecked. A missing sample becomes
    // -99, where no test puts a marker, so one comparison can also check for absence.
    const C3DTrack* sample = tracks_.GetTracksOf(model)[marker]->GetTrack(frame);
    return sample ? sample->position : CVector3{-99, -99, -99};
  }

  ModelDocument document_;
  FakeModel hips_{3, "Hips", {"L", "R"}};
  FakeModel twin_{4, "Hips", {"L", "R"}};
  FakeModel prop_{5, "Prop", {"a", "b", "c"}};
  C3DTrackStreamArray tracks_;
};

TEST_F(TakeBeingRecorded, TakesOverWhatModelsHaveFound) {
  // The take starts at 10 seconds, which is subtracted from the times given to AddFrame: 10.5
  // becomes 0.5, and 9 would become -1 but is held at 0.
  EXPECT_TRUE(tracks_.ProcessTake(true, 10, 4));
  EXPECT_EQ(tracks_.GetTakeTrackCount(-1), 5);
  EXPECT_THAT(tracks_.GetTracksOf(twin_), IsEmpty());

  // A model's sample can come from an assigned marker, or from a solved position where no marker
  // was assigned.
  hips_.markers[0].assigned = std::make_shared<C3DMarker>(1, CVector3{1, 2, 3}, 5U);
  prop_.markers[2].solved = CVector3{4, 5, 6};
  EXPECT_EQ(tracks_.AddFrame(1, 10.5F, hips_), 4);
  // Frame 5 lies beyond the four frames that were announced, so the take grows to six.
  EXPECT_EQ(tracks_.AddFrame(5, 9, prop_), 6);

  EXPECT_EQ(*tracks_.GetTracksOf(hips_)[0]->GetTrack(1), C3DTrack(0.5F, {1, 2, 3}, 5));
  EXPECT_FALSE(tracks_.GetTracksOf(hips_)[1]->HasTrack(1));
  EXPECT_EQ(*tracks_.GetTracksOf(prop_)[2]->GetTrack(5), C3DTrack(0, {4, 5, 6}))
      << "no time lies before the take";

  EXPECT_FALSE(tracks_.ProcessTake(false));
  // The only sample of this trajectory is in frame 1 of its four, which leaves a gap of one frame
  // at 0 and one of two frames at 2.
  EXPECT_THAT(tracks_.GetTracksOf(hips_)[0]->GetSegments(),
              ElementsAre(TrackGap{0, 1}, TrackGap{2, 2}));
  EXPECT_TRUE(tracks_.IsModified()) << "it isn't saved yet";
  EXPECT_EQ(tracks_.AddFrame(2, 11, hips_), 0);
  EXPECT_EQ(tracks_.CountDistinctNames(), 2);
}

TEST_F(TakeBeingRecorded, PutsMarkersWhereTheModelsOptionsWantThem) {
  struct Case {
    bool local_frame;
    int offset_mode;
    CVector3 expected;
  };
  // The root is at (10, 20, 30) and turned by half about y; the marker is one metre beside it.
  hips_.bone.position = {10, 20, 30};
  // Half a turn about y, so an offset of (1, 0, 0) from the root becomes (-1, 0, 0) in the root's
  // own frame.
  hips_.bone.rotation = {0, 1, 0, 0};
  hips_.options.matrix = CMatrix4::Scaling({2, 2, 2});
  hips_.options.offset = {0.5F, 0.25F, 0.125F};
  tracks_.ProcessTake(true);
  // Bit 1 of the mode makes x and z relative to the root, bit 2 does so for y. In world axes the
  // offset is then added: x is 11 - 10 + 0.5 = 1.5. In the local frame the marker's (1, 0, 0) is
  // turned to (-1, 0, 0) and scaled to (-2, 0, 0); the root is added back only for axes whose bit
  // is off, so x is 8 or -2, and the offset isn't used.
  for (const Case& c : {Case{false, 0, {11, 20, 30}}, Case{false, 1, {1.5F, 20, 0.125F}},
                        Case{false, 2, {11, 0.25F, 30}}, Case{false, 3, {1.5F, 0.25F, 0.125F}},
                        Case{true, 0, {8, 20, 30}}, Case{true, 1, {-2, 20, 0}},
                        Case{true, 2, {8, 0, 30}}, Case{true, 3, {-2, 0, 0}}}) {
    hips_.options.local_frame = c.local_frame;
    hips_.options.offset_mode = c.offset_mode;
    hips_.markers[0].assigned = std::make_shared<C3DMarker>(1, CVector3{11, 20, 30}, 1U);
    // Every case writes frame 0 again, over the sample of the case before.
    tracks_.AddFrame(0, 0, hips_);
    EXPECT_LT(Distance(Recorded(hips_, 0, 0), c.expected), 1e-5) << c.local_frame << c.offset_mode;
  }
}

TEST_F(TakeBeingRecorded, ContinuesTheNearestTrajectoryWithAnUnlabelledMarker) {
  tracks_.ProcessTake(true, 1, 20);
  // All markers have the id 0, which ties none of them to a trajectory, so place and silence
  // decide. With false as the last argument the trajectory is sought by its samples in earlier
  // frames.
  const auto add = [&](int frame, std::initializer_list<CVector3> positions) {
    C3DMarkerSet markers;
    for (const CVector3& position : positions) {
      markers.AddMarker(std::make_shared<C3DMarker>(0, position, 1U));
    }
    return tracks_.AddUnlabeledFrame(frame, 1 + static_cast<float>(frame) / 100, markers, 0.1F,
                                     false);
  };
  EXPECT_EQ(add(0, {{0, 0, 0}, {1, 0, 0}}), 2);
  // 0.05 from the second track's last place and within the limit of 0.1, although three frames
  // have passed.
  EXPECT_EQ(add(3, {{1.05F, 0, 0}}), 2);
  // The first track has been without samples for four frames and the second for one, both less
  // than kSilence, so a third one begins.
  EXPECT_EQ(add(4, {{5, 0, 0}}), 3) << "neither is near, nor silent for long enough";
  EXPECT_EQ(add(8, {{7, 0, 0}}), 3) << "the first track has fallen silent";
  EXPECT_EQ(tracks_.GetUnlabeledTrack(0)->GetTrack(8)->position.x, 7);
  EXPECT_EQ(tracks_.GetUnlabeledTrack(1)->GetTrack(3)->position.x, 1.05F);
  // The marker was added at 1.03 seconds in a take that starts at 1.
  EXPECT_NEAR(tracks_.GetUnlabeledTrack(1)->GetTrack(3)->time, 0.03, 1e-6);

  // A marker that the model has lost goes on in the model's trajectory.
  hips_.markers[1].assigned = std::make_shared<C3DMarker>(1, CVector3{3, 3, 3}, 1U);
  // Gives the model's trajectory a last sample in frame 10. No AddFrame follows for frame 11, so
  // the place there is free for the unlabelled marker 0.01 away.
  tracks_.AddFrame(10, 1.1F, hips_);
  add(11, {{3.01F, 3, 3}});
  EXPECT_EQ(Recorded(hips_, 1, 11).x, 3.01F);

  C3DMarkerSet seen;
  // Frame 0 holds the first two tracks only; the ids count down from -1 in the order of the
  // tracks.
  EXPECT_EQ(tracks_.GetUnlabeledMarkers(0, seen), 2);
  EXPECT_EQ(seen.GetAt(1)->GetId(), -2);
}

// What the model misses goes on in its trajectory, but not with somebody who only touches it.
TEST_F(TakeBeingRecorded, AMarkerDoesntCarryAModelsTrajectoryAway) {
  constexpr int kFrames = 40;
  for (const bool stays : {true, false}) {
    tracks_.ProcessTake(true, 0, kFrames);
    hips_.bone.solved_count = 1;
    // The model claims to have both of its markers at this place in every frame, whatever the
    // unlabelled marker does.
    for (FakeMarker& marker : hips_.markers)
      marker.world_position = [] { return CVector3{0, 1, 0}; };
    // Its id differs from the 1002 used below, so the id can't be what leads the unlabelled marker
    // into this trajectory.
    hips_.markers[1].assigned = std::make_shared<C3DMarker>(1001, CVector3{0, 1, 0}, 1U);
    for (int frame = 0; frame < kFrames; ++frame) {
      tracks_.AddFrame(frame, static_cast<float>(frame) / 100, hips_);
      // The marker is seen in frame 0 only, which gives its trajectory a sample to go on from;
      // afterwards the model misses it.
      hips_.markers[1].assigned.reset();
      if (frame == 0) continue;
      // One marker rests 0.03 beside the place that the model tells. The other moves 0.02 a frame:
      // always near its own last sample, but 0.04 from the model's place in frame 2 and 0.78 in
      // frame 39, so nearness to the last sample alone would keep it in the model's trajectory.
      const float way = stays ? 0.03F : 0.02F * static_cast<float>(frame);
      C3DMarkerSet markers;
      markers.AddMarker(std::make_shared<C3DMarker>(1002, CVector3{way, 1, 0}, 1U));
      tracks_.AddUnlabeledFrame(frame, static_cast<float>(frame) / 100, markers, 0.03F, false);
    }
    // The marker that leaves must end up in a track of its own, and the model's trajectory has no
    // sample in the last frame.
    EXPECT_EQ(Recorded(hips_, 1, kFrames - 1).x, stays ? 0.03F : -99);
    EXPECT_EQ(tracks_.GetUnlabeledCount(), stays ? 0 : 1);
  }
}

// The markers of a waved wand come in another order in every frame, as point clouds do. Where they
// are close, each can get to where its neighbour was while frames are lost.
TEST_F(TakeBeingRecorded, FollowsUnlabelledMarkersAcrossLostFrames) {
  constexpr int kFrames = 400;
  for (const std::array<float, 3>& places :  // on the wand
       {std::array{-0.25F, 0.075F, 0.25F}, {-0.075F, 0, 0.075F}}) {
    // The wand moves 1/40 m = 0.025 a frame, just within the limit of 0.03. After a single lost
    // frame the step is about 0.05, so nearness no longer suffices. With two lost it is about
    // 0.075, the distance between the close markers.
    const auto place = [&](int marker, int frame) {
      const float turn = static_cast<float>(frame) / 40;
      return CVector3{std::sin(turn) + places[marker], 1, std::cos(turn)};
    };
    const bool are_close = places[2] < 0.1F;
    for (const int lost : {0, 1, 2, 3, 5, 15}) {
      if (are_close && lost > 5) continue;  // a turn takes them farther than their course tells
      SCOPED_TRACE(std::to_string(places[2]) + " m, lost " + std::to_string(lost));
      // Opening a take anew leaves the tracks of the round before behind, so the count below
      // starts from none.
      tracks_.ProcessTake(true, 0, kFrames);
      std::array<int, 3> order = {0, 1, 2};
      for (int frame = 0; frame < kFrames; ++frame) {
        // Leaves out the last frames of each fifty: with three lost these are 47, 48 and 49, with
        // none the condition never holds. Frame 0 is always there, which the checks below need.
        if (frame % 50 > 49 - lost) continue;
        // Steps through the six orders and begins again after the last, so a marker's place in the
        // set tells nothing about its track.
        std::ranges::next_permutation(order);
        C3DMarkerSet markers;
        for (const int marker : order) {
          markers.AddMarker(std::make_shared<C3DMarker>(0, place(marker, frame), 1U));
        }
        tracks_.AddUnlabeledFrame(frame, static_cast<float>(frame) / 100, markers, 0.03F, false);
      }
      ASSERT_EQ(tracks_.GetUnlabeledCount(), 3);
      for (int i = 0; i < 3; ++i) {
        const C3DTrackStream& track = *tracks_.GetUnlabeledTrack(i);
        const float own = track.GetTrack(0)->position.x;
        for (int frame = 0; frame < kFrames; ++frame) {
          const C3DTrack* const sample = track.GetTrack(frame);
          if (sample == nullptr) continue;
          // The wand is rigid, so a marker keeps its distance in x from marker 0. A track that
          // changed over to a neighbour would be off by at least 0.075.
          ASSERT_NEAR(sample->position.x - place(0, frame).x, own - place(0, 0).x, 1e-5) << frame;
        }
      }
    }
  }
}

// They run one behind the other, and each gets nearly to where the next one was, or past it.
TEST_F(TakeBeingRecorded, KnowsUnlabelledMarkersByTheirIds) {
  constexpr int kFrames = 60;
  for (const float rate : {100.0F, 60.0F, 30.0F}) {
    // The markers are 0.07 apart and run at 6 metres a second: 0.06 a frame at 100 fps, 0.1 at 60
    // and 0.2 at 30. That is always more than the limit of 0.03, and at 100 fps each stops 0.01
    // short of where the next one was, so going by the nearest place would exchange them.
    const auto place = [&](int marker, int frame) {
      return 0.07F * static_cast<float>(marker) + 6 * static_cast<float>(frame) / rate;
    };
    tracks_.ProcessTake(true, 0, kFrames);
    std::array<int, 3> order = {0, 1, 2};
    for (int frame = 0; frame < kFrames; ++frame) {
      std::ranges::next_permutation(order);
      C3DMarkerSet markers;
      for (const int marker : order) {
        const CVector3 position{place(marker, frame), 0, 0};
        // The ids 1001 to 1003 stay with their markers while the order in the set changes.
        markers.AddMarker(std::make_shared<C3DMarker>(1001 + marker, position, 1U));
      }
      tracks_.AddUnlabeledFrame(frame, static_cast<float>(frame) / rate, markers, 0.03F, false);
    }
    ASSERT_EQ(tracks_.GetUnlabeledCount(), 3) << rate;
    for (int i = 0; i < 3; ++i) {
      const C3DTrackStream& track = *tracks_.GetUnlabeledTrack(i);
      const float start = track.GetTrack(0)->position.x;
      for (int frame = 0; frame < kFrames; ++frame) {
        // Every frame must have its sample: a gap would mean that the marker was put elsewhere for
        // a while.
        ASSERT_TRUE(track.HasTrack(frame)) << rate << " fps, " << frame;
        ASSERT_NEAR(track.GetTrack(frame)->position.x - place(0, frame), start, 1e-4) << frame;
      }
    }
  }
}

TEST_F(TakeBeingRecorded, DropsUnlabelledMarkersThatAreSeenForMomentsOnly) {
  constexpr int kFrames = 400;
  tracks_.ProcessTake(true, 0, kFrames);
  // The real marker is hidden for the 21 frames from 150 to 170, far longer than kSilence, so its
  // track may be taken over in between.
  const auto lying = [](int frame) { return frame < 150 || frame > 170; };
  // A fixed seed, so that each run sees the same ghosts.
  std::mt19937 random{5};
  std::map<int, CVector3> ghosts;  // by the frame behind their last
  for (int frame = 0; frame < kFrames; ++frame) {
    std::erase_if(ghosts, [&](const auto& ghost) { return ghost.first <= frame; });
    if (random() % 4 == 0) {
      const auto place = static_cast<float>(random() % 1000);
      // A ghost is seen for one to five frames, as many as ApplyToUnlabeled removes below. When
      // two would end at the same frame, try_emplace keeps the earlier one.
      ghosts.try_emplace(frame + 1 + static_cast<int>(random() % 5), CVector3{5, place, 0});
    }
    C3DMarkerSet markers;
    if (lying(frame)) markers.AddMarker(std::make_shared<C3DMarker>(0, CVector3{1, 0, 0}, 1U));
    for (const auto& [end, place] : ghosts) {
      markers.AddMarker(std::make_shared<C3DMarker>(0, place, 1U));
    }
    tracks_.AddUnlabeledFrame(frame, static_cast<float>(frame) / 100, markers, 0.03F, false);
  }
  tracks_.RebuildAllSegments();
  // The short runs have to go before the merge: left in, ghosts would share frames with the pieces
  // of the real marker's track and keep them from being joined. The merge then drops the tracks
  // that have been emptied.
  tracks_.ApplyToUnlabeled(5);
  tracks_.MergeUnlabeledTracks(1);
  ASSERT_EQ(tracks_.GetUnlabeledCount(), 1);
  for (int frame = 0; frame < kFrames; ++frame) {
    const C3DTrack* const sample = tracks_.GetUnlabeledTrack(0)->GetTrack(frame);
    ASSERT_EQ(sample != nullptr, lying(frame)) << frame;
    if (sample != nullptr) {
      EXPECT_EQ(sample->position.x, 1);
    }
  }
}

TEST_F(TakeBeingRecorded, JoinsUnlabelledTracks) {
  tracks_.ProcessTake(true);
  const auto add = [&](int first, int end, float place) {
    for (int frame = first; frame < end; ++frame) {
      C3DMarkerSet markers;
      markers.AddMarker(std::make_shared<C3DMarker>(0, CVector3{place, 0, 0}, 1U));
      tracks_.AddUnlabeledFrame(frame, static_cast<float>(frame) / 100, markers, 0.1F, false);
    }
  };
  // Frames run from first up to but not including end. The three markers of frame 9 are too far
  // apart to share a track, and in frame 10 no track has been silent for five frames, so each call
  // begins a new one.
  add(0, 10, 1);
  add(9, 10, 5);
  add(9, 10, 8);
  add(10, 20, 2);
  ASSERT_EQ(tracks_.GetUnlabeledCount(), 4);
  // The last one continues the third; the second shares its only frame with both others.
  tracks_.MergeUnlabeledTracks(1);
  ASSERT_EQ(tracks_.GetUnlabeledCount(), 2);
  EXPECT_TRUE(tracks_.GetUnlabeledTrack(0)->HasTrack(0));
  EXPECT_EQ(tracks_.GetUnlabeledTrack(1)->GetTrack(9)->position.x, 8);
  EXPECT_EQ(tracks_.GetUnlabeledTrack(1)->GetTrack(19)->position.x, 2);
  // The numbers follow the order after the merge and start from 1.
  EXPECT_EQ(tracks_.GetUnlabeledTrack(1)->GetMarkerName(), "Unlabeled2");
}

TEST_F(TakeBeingRecorded, BindsEachRunOfTrajectoriesToAModelOfItsName) {
  twin_.enabled = true;
  tracks_.ProcessTake(true);
  // Two enabled models share the name Hips, and their runs go to them in the order of the
  // document: places 0 and 1, then 2 and 3. Prop follows at 4.
  EXPECT_EQ(tracks_.GetTracksOf(hips_)[1], tracks_.GetTrackStream(1));
  EXPECT_EQ(tracks_.GetTracksOf(twin_)[1], tracks_.GetTrackStream(3));
  EXPECT_EQ(tracks_.GetTracksOf(prop_)[0], tracks_.GetTrackStream(4));

  // Models of another project: only the numbers of markers tell them apart.
  FakeModel stick(8, "Stick", {"1", "2", "3"});
  FakeModel mesh(9, "Mesh", {"1", "2"});
  // Has as many markers as either run of Hips, yet a skinned mesh gets no trajectories.
  mesh.type = SceneItemType::kSkinnedMesh;
  document_.models = {&mesh, &stick};
  tracks_.BindTakeModels();
  EXPECT_EQ(tracks_.GetTracksOf(stick)[0], tracks_.GetTrackStream(4));
  EXPECT_THAT(tracks_.GetTracksOf(mesh), IsEmpty());
}

TEST_F(TakeBeingRecorded, StaysWithAModelThatHasGotAnotherName) {
  twin_.enabled = true;
  twin_.name = "Twin";
  tracks_.ProcessTake(true);
  // The id is still 4, by which the run at places 2 and 3 is found although the name no longer
  // fits.
  twin_.name = "Hero";
  tracks_.BindTakeModels();
  EXPECT_EQ(tracks_.GetTracksOf(twin_)[1], tracks_.GetTrackStream(3));

  // Somebody else with as many markers isn't the one who is switched off, or gone.
  twin_.name = "Twin";
  twin_.enabled = false;
  FakeModel other(8, "Other", {"1", "2"});
  document_.models.push_back(&other);
  tracks_.BindTakeModels();
  EXPECT_THAT(tracks_.GetTracksOf(other), IsEmpty());

  // When all others are, too, it may be the new skeleton of the first of them.
  hips_.enabled = false;
  prop_.enabled = false;
  // Both hips_ and twin_ have runs of two markers, which would fit the stranger; it gets the
  // first, at places 0 and 1.
  tracks_.BindTakeModels();
  EXPECT_EQ(tracks_.GetTracksOf(other)[1], tracks_.GetTrackStream(1));
  other.enabled = false;
  twin_.enabled = true;
  twin_.name = "Hero";
  tracks_.BindTakeModels();
  EXPECT_EQ(tracks_.GetTracksOf(twin_)[1], tracks_.GetTrackStream(3));
}

// Models get the ids of those that were closed. But who is alone may have been measured anew since.
TEST_F(TakeBeingRecorded, GoesToSomebodyWithOtherMarkersOnlyWhenNobodyIsKnownByName) {
  // Sets the places of the first two markers only, so their distance is what can be compared with
  // the recorded one.
  const auto wear = [](FakeModel& model, float distance) {
    model.markers[0].world_position = [] { return CVector3(); };
    model.markers[1].world_position = [=] { return CVector3{distance, 0, 0}; };
  };
  wear(prop_, 0.2F);
  // With hips_ enabled its trajectories come first and prop_ begins at place 2, and there is a
  // model known by name. Otherwise prop_ is alone in the take and begins at 0.
  for (const bool beside_others : {true, false}) {
    hips_.enabled = beside_others;
    prop_.name = "Prop";
    tracks_.ProcessTake(true);
    const int first = beside_others ? 2 : 0;
    for (int frame = 0; frame < 300; ++frame) {
      const float place = 0.01F * static_cast<float>(frame);
      tracks_.GetTrackStream(first)->SetAtGrow(frame, C3DTrack(place, {place, 1, 0}));
      // The recorded markers are 0.21 apart, along z and not along x as in the models, so only the
      // distance can match.
      tracks_.GetTrackStream(first + 1)->SetAtGrow(frame, C3DTrack(place, {place, 1, 0.21F}));
    }
    tracks_.ProcessTake(false);
    // Same id, and 0.2 against the recorded 0.21 is close enough for the renamed model to keep its
    // run.
    prop_.name = "Renamed";
    tracks_.BindTakeModels();
    EXPECT_EQ(tracks_.GetTracksOf(prop_)[0], tracks_.GetTrackStream(first));

    // Has the id of prop_, but its distance is 0.025 off the recorded one instead of 0.01. That
    // rules it out beside a model known by name; alone it gets the run all the same.
    FakeModel next(prop_.id, "Next", {"a", "b", "c"});
    wear(next, 0.185F);
    document_.models.back() = &next;
    tracks_.BindTakeModels();
    EXPECT_EQ(tracks_.FindModelOf(*tracks_.GetTrackStream(first)), beside_others ? nullptr : &next);

    // Has another id but exactly the recorded distance, and therefore goes before the model with
    // the old id when nobody is known by name.
    FakeModel same(next.id + 1, "Same", {"a", "b", "c"});  // in new markers
    wear(same, 0.21F);
    document_.models.push_back(&same);
    tracks_.BindTakeModels();
    EXPECT_EQ(tracks_.FindModelOf(*tracks_.GetTrackStream(first)), beside_others ? nullptr : &same);
    // The next round opens its take from the document's models, while these two end with this
    // round.
    document_.models.pop_back();
    document_.models.back() = &prop_;
  }
}

// A take outlives many edits of the models that it was made with.
TEST_F(TakeBeingRecorded, LeavesEachMarkerItsTrajectoryWhenOthersComeAndGo) {
  prop_.markers = {{1, "a"}, {2, "b"}, {3, "c"}, {4, "d"}};
  tracks_.ProcessTake(true);
  struct Case {
    std::vector<int32_t> ids;       // of the model's markers by now
    std::vector<int> trajectories;  // by their places in the model's run, -1 for none
  };
  for (const auto& [ids, trajectories] : {
           Case{{1, 3, 4}, {0, 2, 3}},               // one was deleted
           Case{{1, 3, 4, 5}, {0, 2, 3, -1}},        // and another one came
           Case{{1, 2, 5, 3, 4}, {0, 1, -1, 2, 3}},  // one came in between
           Case{{4, 2, 1, 3}, {3, 1, 0, 2}},         // they have changed places
           Case{{11, 12, 13}, {0, 1, 2}},            // a take from before the ids
       }) {
    prop_.markers.clear();
    // All markers get the same name, so names can't help to find the trajectories.
    for (const int32_t id : ids) prop_.markers.emplace_back(id, "any");
    std::vector<C3DTrackStream*> expected;
    for (const int place : trajectories) {
      // The two trajectories of hips_ come first, so the run of prop_ starts at place 2.
      expected.push_back(place < 0 ? nullptr : tracks_.GetTrackStream(2 + place));
    }
    EXPECT_EQ(tracks_.GetTracksOf(prop_), expected) << testing::PrintToString(ids);
  }
  // The marker in the first place is gone, but the trajectory there still belongs to the model.
  prop_.markers.erase(prop_.markers.begin());
  EXPECT_EQ(tracks_.FindModelOf(*tracks_.GetTrackStream(2)), &prop_);
}

// Starts with an empty current take and makes the set active, because no frame can become current
// while it isn't.
class Playback : public testing::Test {
 protected:
  Playback() {
    tracks_.NewTake();
    tracks_.SetActive(true);
  }

  int FrameAt(float time) {
    tracks_.SeekTime(time);
    return tracks_.GetCurrentFrame();
  }
  // Exchanges whole samples in the frames from first up to but not including end. Both
  // trajectories need a sample in each of them, as none is checked for null. Doing it twice
  // restores them.
  void ExchangeFrames(int track_a, int track_b, int first, int end) {
    C3DTrackStream& a = *tracks_.GetTrackStream(track_a);
    C3DTrackStream& b = *tracks_.GetTrackStream(track_b);
    for (int frame = first; frame < end; ++frame) {
      const C3DTrack of_a = *a.GetTrack(frame);
      a.ReplaceAt(frame, *b.GetTrack(frame));
      b.ReplaceAt(frame, of_a);
    }
  }

  C3DTrackStreamArray tracks_;
};

TEST_F(Playback, ShowsTheFrameNearestInTime) {
  tracks_.AppendToCurrentTake(MakeTrack(1, "A", 4));
  // The samples lie at 0, 0.01, 0.02 and 0.03 seconds, so 0.0195 is nearest to frame 2 and 0.0149
  // to frame 1.
  EXPECT_EQ(FrameAt(0.0195F), 2);
  EXPECT_EQ(FrameAt(0.0149F), 1);
  EXPECT_EQ(tracks_.GetTrackStream(0)->GetCurrentFrame(), 1);
  EXPECT_TRUE(tracks_.GetTrackChangeEvent().Wait(std::chrono::milliseconds(0)));
  // Where there are no samples, the frame rate tells.
  EXPECT_EQ(FrameAt(0.1295F), 13);
  // At 100 frames a second these are frames 12.95 and 12.85. The estimate isn't rounded to the
  // nearest: it goes down unless the next frame is almost reached.
  EXPECT_EQ(FrameAt(0.1285F), 12);

  tracks_.SetActive(false);
  // A set that isn't active ignores the seek and stays on the frame from before.
  EXPECT_EQ(FrameAt(0), 12);
}

TEST_F(Playback, FindsAnEndWhateverTheTimesAre) {
  auto track = MakeTrack(1, "A", 0);
  for (int i = 0; i < 10; ++i) {
    // The times are 3, 4, 5, 6, 7, 0, 9, 10, 11 and 12 seconds, followed by one that is not a
    // number, so a search can't rely on their order.
    const auto time = static_cast<float>(i == 5 ? 0 : i + 3);  // begins late and jumps back
    track->SetAtGrow(i, C3DTrack(time, CVector3()));
  }
  track->SetAtGrow(10, C3DTrack(std::nanf(""), CVector3()));
  tracks_.AppendToCurrentTake(std::move(track));
  int first = 0;
  int second = 0;
  float fraction = 0;
  for (const int rate : {-5, 0, 1, 100}) {
    tracks_.SetFrameRate(rate);
    EXPECT_GE(tracks_.GetFrameRate(), 1);
    for (const float time : {-1e30F, -1.0F, 0.0F, 2.0F, 4.5F, 8.5F, 1e30F, std::nanf("")}) {
      // The results don't matter here; what counts is that the search ends for every rate and
      // time.
      tracks_.FindFrameAtTime(time, first, second, fraction);
      tracks_.SeekTime(time);
    }
  }
  tracks_.SetFrameRate(1);
  // Frame 1 is at 4 seconds and frame 2 at 5, so 4.25 lies a quarter of the way between them. The
  // time 2 further down is before the first sample at 3.
  ASSERT_TRUE(tracks_.FindFrameAtTime(4.25F, first, second, fraction));
  EXPECT_EQ(first, 1);
  EXPECT_EQ(fraction, 0.25F);
  EXPECT_FALSE(tracks_.FindFrameAtTime(2, first, second, fraction));
}

// A take of 4 frames is played from 0 to 4, and nobody may vanish each time it begins anew.
TEST_F(Playback, ShowsTheLastFrameUntilTheTakesEnd) {
  tracks_.AppendToCurrentTake(MakeTrack(1, "A", 4));
  const auto time_of = [&](int frame) {
    return static_cast<float>(frame) / static_cast<float>(tracks_.GetFrameRate());
  };
  EXPECT_EQ(FrameAt(time_of(3)), 3);
  // 0.04 seconds is behind the last sample at 0.03 but is the take's end, so frame 3 stays. One
  // frame later the set goes by the frame rate and arrives at 5, which has no samples.
  EXPECT_EQ(FrameAt(time_of(4)), 3);
  EXPECT_EQ(FrameAt(time_of(5)), 5) << "there is nothing to be shown";
}

TEST_F(Playback, FollowsTheTimecodeWhileItIsTracked) {
  tracks_.AppendToCurrentTake(MakeTrack(1, "A", 4));
  tracks_.SetFrameTimecode(2, {0x01020304, 7, 0, true});
  Vistrel::sTimeCode timecode;
  tracks_.SetCurrentFrame(2);
  EXPECT_FALSE(tracks_.GetTimecode(timecode));
  // Switching it on takes the timecode of the frame that is already current, without another seek.
  // Frame 0 has none, so the seek below takes it away again.
  tracks_.SetTimecodeTracking(true);
  ASSERT_TRUE(tracks_.GetTimecode(timecode));
  EXPECT_EQ(timecode.SubFrame(), 7);
  tracks_.SeekTime(0);
  EXPECT_FALSE(tracks_.GetTimecode(timecode));
}

TEST_F(Playback, FindsGapsOfTheSelectedTrajectories) {
  for (int i = 0; i < 3; ++i) {
    auto track = MakeTrack(1, "A", 30);
    // The gaps are two frames long and start at 5, 10 and 15, one in each trajectory.
    track->DeleteFrames(5 + 5 * i, 2);
    tracks_.AppendToCurrentTake(std::move(track));
  }
  tracks_.RebuildAllSegments();
  EXPECT_EQ(tracks_.FirstGapAfter(5), 10);
  EXPECT_EQ(tracks_.LastGapBefore(20, true), 15);
  tracks_.SetSelected(1, false);
  EXPECT_EQ(tracks_.FirstGapAfter(5), 15) << "the third counts until somebody chooses";
  tracks_.SetSelected(2, false);
  EXPECT_EQ(tracks_.FirstGapAfter(5), -1);
  // The first trajectory has its gap at 5 but no longer counts: choosing a later one has settled
  // those in front of it as not selected.
  EXPECT_EQ(tracks_.LastGapBefore(20, true), -1);
  EXPECT_EQ(tracks_.LastGapBefore(20, false), 15);
}

TEST_F(Playback, FindsWhereTrajectoriesHaveChangedPlaces) {
  // The second passes through the first between frames 40 and 41, where they are then exchanged.
  tracks_.AppendToCurrentTake(MakeTrack(1, "A", 60));
  // It is at -0.5 on each axis in frame 40 and at 0.5 in frame 41, while the first rests at 0. The
  // third stays 100 away in z.
  tracks_.AppendToCurrentTake(MakeTrack(1, "B", 60, {-40.5F, -40.5F, -40.5F}, {1, 1, 1}));
  tracks_.AppendToCurrentTake(MakeTrack(1, "C", 60, {-20.5F, -20.5F, 100}, {1, 1, 0}));
  int none = -1;
  // Without a swap the answer is the last frame, 59, although the second has passed straight
  // through the first.
  EXPECT_EQ(tracks_.FindNextSwap(0, SwapSearch::kAllPairs, none, none), 59);
  ExchangeFrames(0, 1, 41, 60);
  for (const SwapSearch mode : {SwapSearch::kAllPairs, SwapSearch::kSelectedPairs}) {
    int a = -1;
    int b = -1;
    EXPECT_EQ(tracks_.FindNextSwap(30, mode, a, b), 41);
    EXPECT_EQ(a, 0);
    EXPECT_EQ(b, 1);
    EXPECT_EQ(tracks_.FindPrevSwap(59, mode, a, b), 41);
    EXPECT_EQ(tracks_.FindNextSwap(40, mode, a, b), 59);
    EXPECT_EQ(a, -1);
    EXPECT_EQ(tracks_.FindPrevSwap(40, mode, a, b), 0);
  }
  // Here the two are given by the caller, and their order is kept: 1 and 0 come back as they were.
  int a = 1;
  int b = 0;
  EXPECT_EQ(tracks_.FindNextSwap(0, SwapSearch::kGivenPair, a, b), 41);
  EXPECT_EQ(a, 1);
  b = 2;
  EXPECT_EQ(tracks_.FindNextSwap(0, SwapSearch::kGivenPair, a, b), 59);
}

TEST_F(Playback, FindsBothEndsOfASwapBetweenMarkersAtOneHeight) {
  // Two at a hip that rises by a millimetre a frame, and a hand that passes close by.
  tracks_.AppendToCurrentTake(MakeTrack(1, "Left", 60, {0, 1, 0}, {0.01F, 0.001F, 0}));
  tracks_.AppendToCurrentTake(
      MakeTrack(1, "Right", 60, {0.1F, 1.0005F, 0.02F}, {0.01F, 0.001F, 0}));
  // In frame 40 the hand is at x = 1 - 40 * 0.015 = 0.4, exactly that of Left, and only 0.01 away
  // in y and z. The swap back in that frame must still be put down to the other two.
  tracks_.AppendToCurrentTake(MakeTrack(1, "Hand", 60, {1, 1.01F, 0.01F}, {-0.015F, 0.001F, 0}));
  int a = -1;
  int b = -1;
  EXPECT_EQ(tracks_.FindNextSwap(0, SwapSearch::kAllPairs, a, b), 59)
      << "nobody has changed places";
  ExchangeFrames(0, 1, 20, 40);
  EXPECT_EQ(tracks_.FindNextSwap(0, SwapSearch::kAllPairs, a, b), 20);
  EXPECT_EQ(std::pair(a, b), std::pair(0, 1));
  EXPECT_EQ(tracks_.FindNextSwap(20, SwapSearch::kAllPairs, a, b), 40);
  EXPECT_EQ(std::pair(a, b), std::pair(0, 1));
}

TEST_F(Playback, FindsMarkersThatComeBackExchangedAfterTheyHaveHiddenEachOther) {
  tracks_.AppendToCurrentTake(MakeTrack(1, "Left", 60, {0, 1, 0}, {0.01F, 0.001F, 0}));
  tracks_.AppendToCurrentTake(MakeTrack(1, "Right", 60, {0.4F, 1, 0.02F}, {-0.01F, 0.001F, 0}));
  for (const int right_hidden : {0, 1, 5}) {
    SCOPED_TRACE(right_hidden);
    // They meet at x = 0.2 in frame 20, where Left is hidden for five frames. Both were last seen
    // together in frame 19 at the latest in the longest case, so the look back from frame 25 must
    // bridge the gap.
    tracks_.GetTrackStream(0)->DeleteFrames(20, 5);
    // Hides Right for none, the last one or all of the five frames, ending with frame 24 each
    // time.
    tracks_.GetTrackStream(1)->DeleteFrames(25 - right_hidden, right_hidden);
    int a = -1;
    int b = -1;
    EXPECT_EQ(tracks_.FindNextSwap(0, SwapSearch::kAllPairs, a, b), 59) << "they passed each other";
    ExchangeFrames(0, 1, 25, 60);
    EXPECT_EQ(tracks_.FindNextSwap(0, SwapSearch::kAllPairs, a, b), 25);
    EXPECT_EQ(std::pair(a, b), std::pair(0, 1));
    EXPECT_EQ(tracks_.FindPrevSwap(50, SwapSearch::kAllPairs, a, b), 25);
    // Undoes the exchange, so the next round starts with both on their straight ways again.
    ExchangeFrames(0, 1, 25, 60);
  }
}

TEST_F(Playback, BlamesNoMarkerThatRestsBetweenTwoThatHaveChangedPlaces) {
  tracks_.AppendToCurrentTake(MakeTrack(1, "Waist", 60, {0.3F, 1, 0.1F}, {}));
  tracks_.AppendToCurrentTake(MakeTrack(1, "Hand", 60, {0, 1.2F, 0.3F}, {}));
  tracks_.AppendToCurrentTake(MakeTrack(1, "Foot", 60, {0.6F, 0.1F, 0}, {}));
  // A copy, because the sample is overwritten next and put back afterwards.
  const C3DTrack in_place = *tracks_.GetTrackStream(1)->GetTrack(10);
  int a = -1;
  int b = -1;
  // The mirror image of the hand's place through the waist: (0.6, 0.8, -0.1) is as far from the
  // waist as (0, 1.2, 0.3). Nobody moves the other way, so it is no swap.
  tracks_.GetTrackStream(1)->SetAtGrow(10, C3DTrack(in_place.time, {0.6F, 0.8F, -0.1F}));
  EXPECT_EQ(tracks_.FindNextSwap(0, SwapSearch::kAllPairs, a, b), 59) << "one has jumped alone";
  tracks_.GetTrackStream(1)->SetAtGrow(10, in_place);

  // Lasts to the end of the take, so there is one change at 20 and none back.
  ExchangeFrames(1, 2, 20, 60);
  EXPECT_EQ(tracks_.FindNextSwap(0, SwapSearch::kAllPairs, a, b), 20);
  EXPECT_EQ(std::pair(a, b), std::pair(1, 2));
}

}  // namespace
