/*
 * Builds frames from a box, model 1, and an arm, model 2, and compares them as text, so that one
 * string shows sets, other markers, bodies and skeletons in their order. Build hands over a cloud
 * with a single marker at (4, 5, 6), which stands for the other markers until a test assigns it to
 * a model. The mode, the rates and the streaming state are global, so tests change them before
 * they build.
 */
#include "workstation/streaming/frame_builder.h"

#include <gmock/gmock.h>

#include <span>
#include <string>

#include "workstation/base/timeline_values.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/streaming/testing/streaming_for_tests.h"

namespace {

using testing::ElementsAre;

// Rounding to whole numbers also turns the -0 of a negated x into a plain 0.
std::string PositionsText(const StreamPosition* positions, int count) {
  std::string text;
  for (const StreamPosition& p : std::span(positions, count)) {
    text += Format("(%ld %ld %ld)", std::lround(p.x), std::lround(p.y), std::lround(p.z));
  }
  return text;
}

// Each as " ID(position)", with "[markers]" if it has any.
std::string BodiesText(const RigidBodyRecord* bodies, int count) {
  std::string text;
  for (const RigidBodyRecord& body : std::span(bodies, count)) {
    // In hexadecimal an ID shows its two parts: 20001 is bone 1 of model 2.
    text += Format(" %x", body.id) + PositionsText(&body.position, 1);
    if (body.marker_count > 0) text += "[" + PositionsText(body.markers, body.marker_count) + "]";
  }
  return text;
}

class FrameBuilderTest : public StreamingTest {
 protected:
  FrameBuilderTest() {
    // Both models exist by now, as members are initialized before this body runs; -1 lists them
    // all.
    DocListSkeleton(-1, StreamList::kBoth);
    StreamingStarted = true;
    cloud_.AddMarker(std::make_shared<C3DMarker>(1, CVector3{4, 5, 6}));
  }

  const sFrameOfMocapData* Build(const StreamingOptions& options) {
    SetStreamingOptions(options);
    // With a cloud given, the builder doesn't look at the trajectory frame, so -1 will do.
    return builder_->BuildFrame(0, &cloud_, -1);
  }
  std::string BuildText(const StreamingOptions& options) { return Text(Build(options)); }
  static std::string Text(const sFrameOfMocapData* frame) {
    if (frame == nullptr) return "nothing";
    std::string text;
    for (const MarkerSetRecord& set : std::span(frame->marker_sets, frame->marker_set_count)) {
      text += std::string(" ") + set.name + PositionsText(set.markers, set.marker_count);
    }
    if (frame->other_marker_count > 0) {
      text += " other" + PositionsText(frame->OtherMarkers, frame->other_marker_count);
    }
    text += BodiesText(frame->rigid_bodies, frame->rigid_body_count);
    for (const SkeletonRecord& skeleton : std::span(frame->skeletons, frame->skeleton_count)) {
      text += Format(" skeleton %d:", skeleton.id) +
              BodiesText(skeleton.rigid_bodies, skeleton.rigid_body_count);
    }
    // Drops the space that each part starts with. There is at least one part, as a frame without
    // sets, bodies or skeletons comes back as null.
    return text.substr(1);
  }

  const std::shared_ptr<CSkeleton2> box_ = Add(MakeStreamedBox("Box", {0, 1, 0}));
  const std::shared_ptr<CSkeleton2> arm_ = Add(MakeStreamedArm("Arm"));
  C3DMarkerSet cloud_;
  const std::unique_ptr<FrameBuilder> builder_ = std::make_unique<FrameBuilder>();
};

TEST_F(FrameBuilderTest, BuildsWhatTheOptionsSay) {
  const std::string all = "All(-125 1000 0)(0 1125 0)(0 1000 125)(-1750 2000 3000)";
  const std::string arm = "20001(-1000 2000 3000) 20002(-1500 2000 3000) 2fffd(-2000 2000 3000)";
  // The arm's marker is at (1.75, 2, 3). By default that gives (-1750 2000 3000); at 20 percent
  // and left-handed, 350 400 600. Seen from the root, which is at x = 1, 0.75 remains, hence -750.
  // With local child data the second bone, at x = 1.5, is 0.5 from its parent and becomes -500,
  // while its marker stays at -1750. Unlabelled markers without marker positions or bodies make no
  // frame.
  const std::pair<StreamingOptions, std::string> cases[] = {
      {{}, all},
      {{.scale_percent = 20, .right_handed = false},
       "All(25 200 0)(0 225 0)(0 200 25)(350 400 600)"},
      {{.local_marker_positions = true, .unlabeled_markers = true},
       "All(-125 0 0)(0 125 0)(0 0 125)(-750 0 0) other(-4000 5000 6000)"},
      {{.marker_positions = false, .unlabeled_markers = true}, "nothing"},
      {{.rigid_body_data = true}, all + " 10001(0 1000 0) skeleton 2: " + arm},
      {{.marker_positions = false,
        .unlabeled_markers = true,
        .rigid_body_data = true,
        .skeleton_as_rigid_bodies = true},
       "10001(0 1000 0) " + arm},
      {{.marker_positions = false,
        .rigid_body_data = true,
        .local_child_data = true,
        .rigid_body_marker_positions = true},
       "10001(0 1000 0)[(-125 1000 0)(0 1125 0)(0 1000 125)] skeleton 2: 20001(-1000 2000 3000) "
       "20002(-500 0 0)[(-1750 2000 3000)] 2fffd(-500 0 0)"},
  };
  for (const auto& [options, expected] : cases) EXPECT_EQ(BuildText(options), expected);
}

TEST_F(FrameBuilderTest, GivesRotationsInTheWorldOrTheParentWithOnlyQxNegated) {
  // The squares add up to 1, so this is a proper rotation as it stands.
  arm_->GetRootBone()->SetRotation({0.1F, 0.3F, 0.3F, 0.9F});
  const auto lower_bone = [&](const StreamingOptions& options) {
    // The bone below the root, which has no rotation of its own: in the world it shows the root's,
    // relative to its parent none.
    const RigidBodyRecord& bone = Build(options)->skeletons[0].rigid_bodies[1];
    // Adding 0 turns a negated zero into a plain one, which would otherwise print as -0.00.
    return Format("%.2f %.2f %.2f %.2f", bone.qx + 0.0F, bone.qy, bone.qz, bone.qw);
  };
  EXPECT_EQ(lower_bone({.rigid_body_data = true}), "-0.10 0.30 0.30 0.90");
  EXPECT_EQ(lower_bone({.right_handed = false, .rigid_body_data = true}), "0.10 0.30 0.30 0.90");
  EXPECT_EQ(lower_bone({.rigid_body_data = true, .local_child_data = true}), "0.00 0.00 0.00 1.00");
  // The root's rotation is undone along with its position, so the marker is where it was before
  // the turn.
  EXPECT_THAT(BuildText({.local_marker_positions = true}), testing::EndsWith("(-750 0 0)"));
}

TEST_F(FrameBuilderTest, PausesModelsThatAreNotSeenWhole) {
  const StreamingOptions pausing{.pause_when_markers_missing = true,
                                 .rigid_body_data = true,
                                 .pause_when_rigid_body_fails = true};
  // One of the box's three markers and one of the arm's three bones are not enough, so neither
  // model gives markers or bodies.
  box_->GetMarker(0)->AssignMarker(cloud_.GetAt(0).get());
  arm_->GetRootBone()->tracked_frames = 1;
  EXPECT_EQ(BuildText(pausing), "nothing");

  // Now the arm's only marker is assigned and the box's only bone is tracked. The arm sends its
  // marker, at the measured place, and the box its body; the other halves still pause.
  arm_->GetMarker(0)->AssignMarker(cloud_.GetAt(0).get());
  box_->SetTrackCount(1);
  EXPECT_EQ(BuildText(pausing), "All(-4000 5000 6000) 10001(0 1000 0)");
}

TEST_F(FrameBuilderTest, TakesEnabledModelsFromEachList) {
  const StreamingOptions both{.unlabeled_markers = true, .rigid_body_data = true};
  // Model 0 is the box and 1 the arm: the arm is left with its markers, the box with its body.
  DocUnlistSkeleton(0, StreamList::kMarkers);
  DocUnlistSkeleton(1, StreamList::kBodies);
  EXPECT_EQ(BuildText(both), "All(-1750 2000 3000) other(-4000 5000 6000) 10001(0 1000 0)");
  // Both are still listed, but disabled models add nothing, and the other marker alone makes no
  // frame.
  box_->SetEnabled(false);
  arm_->SetEnabled(false);
  EXPECT_EQ(BuildText(both), "nothing");
}

TEST_F(FrameBuilderTest, KeepsModelsInTheOrderOfTheirNamesWhenOneIsTickedAgain) {
  const std::string before = BuildText({.rigid_body_data = true});
  // If the list kept the order of ticking, the box would now come after the arm.
  DocUnlistSkeleton(0, StreamList::kBoth);
  DocListSkeleton(0, StreamList::kBoth);
  EXPECT_EQ(BuildText({.rigid_body_data = true}), before);
}

TEST_F(FrameBuilderTest, StreamsOnlyTheHeadOfAFace) {
  // Each arm has three bones, of which only the first is expected. Both still go out as skeletons,
  // not as loose bodies.
  arm_->face_kind = FaceKind::kCustom;
  Add(MakeStreamedArm("Second"))->face_kind = FaceKind::kCustom;
  DocListSkeleton(2, StreamList::kBodies);
  EXPECT_EQ(BuildText({.marker_positions = false, .rigid_body_data = true}),
            "10001(0 1000 0) skeleton 2: 20001(-1000 2000 3000) "
            "skeleton 3: 30001(-1000 2000 3000)");
}

TEST_F(FrameBuilderTest, KeepsMarkersInTheOrderOfTheirNamesWhenABoneSortsThem) {
  // Moves the third marker from 0.125 to 0.5, so that the bone has reason to sort its markers
  // anew. The frame must still give it third, now at 500.
  box_->GetMarker(2)->SetLocalPosition({0, 0, 0.5F});
  box_->GetRootBone()->SortMarkers();
  EXPECT_THAT(BuildText({}), testing::StartsWith("All(-125 1000 0)(0 1125 0)(0 1000 500)"));
}

TEST_F(FrameBuilderTest, SendsOneFrameInSevenAndNumbersThoseThatItSends) {
  std::vector<std::pair<int, int>> sent;
  for (int tracked = 1; tracked <= 21; ++tracked) {
    // Six calls are left out before each frame, and the numbers 0, 1 and 2 count only the frames
    // that were built.
    if (const auto* frame = Build({.frame_rate_reduction = 6})) {
      sent.emplace_back(tracked, frame->frame_number);
    }
  }
  EXPECT_THAT(sent, ElementsAre(std::pair(7, 0), std::pair(14, 1), std::pair(21, 2)));
  // Once streaming has stopped, a call builds nothing and leaves the count alone: 3 is still the
  // next number.
  StopStreaming();
  EXPECT_EQ(Build({}), nullptr);
  EXPECT_EQ(GetStreamFrameNumber(false), 3);
}

TEST_F(FrameBuilderTest, TakesNumberTimecodeAndOtherMarkersFromThePlayedTake) {
  C3DTrackStreamArray& takes = *document_->Get3DTakes();
  takes.ProcessTake(true, 0, 2);
  for (const int frame : {0, 1}) {
    // The unlabelled marker is at y = 5 in frame 0 and at 6 in frame 1, so the text tells which
    // frame was read.
    cloud_.GetAt(0)->position.y = 5.0F + frame;
    takes.AddFrame(frame, frame * 0.01F, *box_);
    takes.AddUnlabeledFrame(frame, frame * 0.01F, cloud_, 2, true);
    takes.SetFrameTimecode(frame, {0x01020303U + frame, 5, 0, true});
  }
  takes.ProcessTake(false);
  // A labelled trajectory with a sample in frame 1, expected ahead of the unlabelled one.
  takes.GetTrackStream(1)->SetAtGrow(1, C3DTrack(0.01F, CVector3{7, 8, 9}));
  CurrentAppMode = AppMode::kEdit;
  // Neither this nor the playback time below points to frame 1, so a builder that went by them
  // would give another number or timecode.
  CurrentFrame = 41;  // where the timeline has gone meanwhile
  DocSet2DDataActive(false);
  DocSet3DDataActive(true);
  DocSetPlaybackTime(0);  // as it has been wound meanwhile

  SetStreamingOptions({.unlabeled_markers = true});
  // Without a cloud, the other markers, the number and the timecode have to come from the take.
  const sFrameOfMocapData* const frame = builder_->BuildFrame(0, nullptr, 1);
  ASSERT_THAT(Text(frame), testing::EndsWith("other(-7000 8000 9000)(-4000 6000 6000)"));
  EXPECT_EQ(frame->frame_number, 1);
  EXPECT_EQ(frame->timecode, 0x01020304U);
  EXPECT_EQ(frame->timecode_sub_frame, 5U);
}

TEST_F(FrameBuilderTest, TakesNumberAndTimecodeFromTheMarkersThatThePlayedTakeGives) {
  TimelineFrameRate = 120;
  cloud_.SetTimeStamp(0.25F);
  cloud_.timecode = {0x01020304U, 5, 0, true};
  EXPECT_EQ(Build({})->frame_number, 0) << "live frames are counted";
  CurrentAppMode = AppMode::kEdit;
  // 0.25 seconds at 120 frames a second is frame 30.
  EXPECT_EQ(Build({})->frame_number, 30);
  EXPECT_EQ(Build({})->timecode, 0x01020304U);
  EXPECT_EQ(Build({})->timecode_sub_frame, 5U);
  // The rate is global, so it is set back for the tests that follow.
  TimelineFrameRate = 100;
}

TEST_F(FrameBuilderTest, StopsAtWhatAFrameHolds) {
  // With three bones each, these alone come to 1020, more than the 1000 bodies of a frame, and as
  // skeletons they exceed its 100.
  for (int i = 0; i < 340; ++i) Add(MakeStreamedArm("Extra"));
  // Adds 206 bones to the arm's three: 209, where a skeleton holds 200. The arm comes before the
  // extra ones, so it is skeleton 0.
  for (int id = 4; id < 210; ++id) {
    arm_->AddBone(std::make_shared<CBone2>(id, "Finger"), arm_->GetRootBone());
  }
  DocListSkeleton(-1, StreamList::kBodies);
  const sFrameOfMocapData* const frame = Build({.rigid_body_data = true});
  EXPECT_EQ(frame->skeleton_count, 100);
  EXPECT_EQ(frame->skeletons[0].rigid_body_count, 200);
  EXPECT_EQ(Build({.rigid_body_data = true, .skeleton_as_rigid_bodies = true})->rigid_body_count,
            1000);
}

}  // namespace
