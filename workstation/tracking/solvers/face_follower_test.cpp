/*
 * Runs the tracker on a synthetic face: the tests move, distort or hide the truth, and the tracker
 * has to keep the model in step with it. Helpers of the fixture change the truth, Track makes a
 * frame of it at a slightly later time, and the tests then count right and wrong labels. What the
 * fixture's tracker has learnt carries over from frame to frame, so the order of the steps within
 * a test matters. Tests that need a fresh start make their own tracker, and some their own stage.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <initializer_list>
#include <string>

#include "workstation/tracking/model_tracker.h"
#include "workstation/tracking/setup/face_setup.h"
#include "workstation/tracking/setup/testing/worn_markers.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"

namespace {

class FaceTracking : public testing::Test {
 protected:
  FaceTracking() : face_(stage_.Add(MakeFace())), tracker_(stage_.GetModels()) {
    stage_.noise = 0.0001f;
  }

  // With only three markers on the head, which the face's own easily match.
  static std::shared_ptr<CSkeleton2> MakeFace() {
    const auto frame = WornMarkers(SkeletonTemplate::kFace37Markers).Frame();
    // Ids 1 to 4 are the cap's; without the fourth, 40 markers remain, of which 37 are skin.
    frame->RemoveById(4);
    C3DMarkerSet head;
    // By id, as the frame is shuffled.
    for (int id = 1; id <= 3; ++id) head.Add(frame->FindById(id));
    return CreateStandardFace(FaceKind::k37Markers, *frame, head);
  }
  // The last segment.
  static CBone2& Chin(CSkeleton2& face) { return *face.GetRootBone()->GetChildren().back(); }
  // In the head's frame.
  void MoveChin(const CVector3& shift) {
    for (const auto& marker : Chin(*face_.truth).GetMarkers()) {
      marker->SetLocalPosition(marker->GetInitialLocalPosition() + shift);
    }
  }
  // The head's frame goes with the cap, so it is the skin that moves in it.
  static void SlipCap(CSkeleton2& face, const CVector3& skin_shift, float skin_degrees) {
    const CQuaternion turn = QuaternionFromYawPitchRoll(0, skin_degrees * kStageDegree, 0);
    const CVector3 head = face.GetRootBone()->GetWorldPosition();
    for (const auto& marker : face.GetMarkers()) {
      if (marker->GetBone()->IsRoot()) continue;
      marker->SetWorldPosition(head + Rotated(marker->position - head, turn) + skin_shift);
    }
  }
  // Metres by which the jaw goes down with the lower lip, and the brows go up.
  void PullFace(float jaw, float brows) {
    // A jaw of 0.032 lowers the lower lip by 32 mm and the corners of the mouth by 16 mm. A name
    // that fits several groups takes the shift of the last, and names that fit none go back to
    // rest.
    for (const auto& marker : face_.truth->GetMarkers()) {
      const std::string& name = marker->GetName();
      const auto is_any = [&](std::initializer_list<const char*> parts) {
        return std::ranges::any_of(
            parts, [&](const char* part) { return name.find(part) != std::string::npos; });
      };
      CVector3 shift;
      if (is_any({"LowerLip", "Chin"})) shift = CVector3{0, -1, -0.3f} * jaw;
      if (is_any({"MouthCorner", "Dimple", "Jaw"})) shift = CVector3{0, -0.5f, -0.1f} * jaw;
      if (is_any({"Brow", "Forehead"})) shift = CVector3{0, 1, 0} * brows;
      marker->SetLocalPosition(marker->GetInitialLocalPosition() + shift);
    }
  }
  // The bone's first child stands for the tip of the chin, which should be at the middle of the
  // true chin markers.
  float GetChinTipError() {
    CVector3 centroid;
    const BoneMarkers& markers = Chin(*face_.truth).GetMarkers();
    for (const auto& marker : markers) centroid += marker->position;
    return Distance(centroid / static_cast<float>(markers.size()),
                    Chin(*face_.model).GetFirstChild()->GetWorldPosition());
  }
  void Track() { tracker_.Track(*stage_.MakeFrame(time_ += 0.01f)); }

  // Declared first, because the face and the tracker are made from it.
  Stage stage_;
  StageActor& face_;
  ModelTracker tracker_;
  float time_ = 0;
};

TEST_F(FaceTracking, FollowsAJawThatMovesInAHeadThatTurns) {
  for (int frame = 0; frame < 300; ++frame) {
    // Goes from 0, closed, to 1, fully open, and back.
    const float open = (1 - std::cos(time_ * 9)) / 2;
    MoveChin(CVector3{0.004f, -0.025f, -0.006f} * open);
    face_.Place({0.1f * std::sin(time_ * 3), 0.4f, 0},
                QuaternionFromYawPitchRoll(std::sin(time_ * 4), 0.3f * std::sin(time_ * 5), 0));
    // Hidden in frames 31 to 49 of each 50, so it is lost and found again several times.
    face_.Hide("LChin", frame % 50 > 30);
    Track();
    ASSERT_EQ(face_.CountRightLabels(), face_.shown_count) << frame;
    ASSERT_LT(GetChinTipError(), 0.001f) << frame;
  }
  // One hidden marker must not interrupt the tracking of its segment.
  EXPECT_EQ(Chin(*face_.model).tracked_frames, 300);
  EXPECT_EQ(tracker_.GetUnlabeledMarkers()->GetCount(), 0);
}

TEST_F(FaceTracking, TakesNoMarkersOfTheFaceForAHiddenHead) {
  // Leaves two markers on the head, too few to fix its pose, while the whole skin is in view as a
  // temptation.
  face_.hidden[0] = true;
  for (int frame = 0; frame < 20; ++frame) Track();
  EXPECT_EQ(face_.model->GetRootBone()->tracked_frames, -26);
  EXPECT_EQ(Chin(*face_.model).tracked_frames, -26);
}

// Three of a cap of four fit their mirror image as well, and there a marker of the skin may stand
// for the hidden one.
TEST_F(FaceTracking, FindsAFaceWhicheverMarkerOfItsCapIsHidden) {
  WornMarkers worn(SkeletonTemplate::kFace37Markers);
  // A copy, so that each cap is scattered about the original places and doesn't drift from one
  // round to the next.
  const std::vector<CVector3> places(worn.Positions().begin(), worn.Positions().begin() + 4);
  for (int cap = 0; cap < 100; ++cap) {
    for (int i = 0; i < 4; ++i) worn.Positions()[i] = places[i] + stage_.Scatter(0.012f);
    const auto frame = worn.Frame();
    C3DMarkerSet head;
    for (int id = 1; id <= 4; ++id) head.Add(frame->FindById(id));
    Stage stage;
    stage.noise = stage_.noise;
    StageActor& face = stage.Add(CreateStandardFace(FaceKind::k37Markers, *frame, head));
    for (int hidden = 0; hidden < 4; ++hidden) {
      face.hidden.assign(face.hidden.size(), false);
      face.hidden[hidden] = true;
      // A new tracker each time, so that nothing known from the last round helps.
      ModelTracker(stage.GetModels()).Track(*stage.MakeFrame(0));
      // All 41 but the hidden one.
      EXPECT_EQ(face.CountRightLabels(), 40) << cap << " without " << hidden;
    }
  }
}

// Caps are taken off for lunch.
TEST_F(FaceTracking, FindsAFaceUnderACapThatSitsElsewhereThanWhenTheModelWasMade) {
  // Slips before the first frame, so the tracker has never seen the cap where the model has it.
  SlipCap(*face_.truth, {0.008f, -0.007f, 0.008f}, 4);
  for (int frame = 0; frame < 10; ++frame) {
    Track();
    EXPECT_EQ(face_.CountRightLabels(), 40) << frame;
  }
}

TEST_F(FaceTracking, FollowsAFaceUnderACapThatSlidesAndFindsItWhenThatIsPutOnAnew) {
  const CVector3 slide{0.008f, -0.014f, 0.005f};
  for (int frame = 0; frame < 50; ++frame) {
    // In 50 steps this adds up to the whole slide and 3 degrees.
    SlipCap(*face_.truth, slide / 50, 0.06f);
    Track();
    ASSERT_EQ(face_.CountRightLabels(), 40) << frame;
  }
  for (int i = 0; i < 3; ++i) face_.hidden[i] = true;
  Track();
  EXPECT_FALSE(face_.IsTracked());
  // Farther from where it was last than from where the model has it.
  SlipCap(*face_.truth, slide * -1.7f, -3);
  for (int i = 0; i < 3; ++i) face_.hidden[i] = false;
  time_ += 1;
  Track();
  EXPECT_EQ(face_.CountRightLabels(), 40);
}

TEST_F(FaceTracking, TakesASurprisedFaceForNoSlippedCap) {
  for (int frame = 0; frame < 150; ++frame) {
    // 150 steps of 0.04 make 6 radians, nearly a full cycle from calm to surprised and back.
    const float surprise = (1 - std::cos(static_cast<float>(frame) * 0.04f)) / 2;
    PullFace(0.032f * surprise, 0.01f * surprise);
    Track();
    ASSERT_EQ(face_.CountRightLabels(), 40) << frame;
  }
}

TEST_F(FaceTracking, KnowsWhomItFoundSurprisedOnceTheFaceIsCalm) {
  for (float surprise = 1; surprise > 0; surprise -= 0.01f) {
    PullFace(0.024f * surprise, 0.012f * surprise);
    Track();
    // Only the first frame is checked here: its labels must be incomplete, or the test wouldn't
    // start from a hard case.
    EXPECT_TRUE(surprise < 1 || face_.CountRightLabels() < 40) << "nobody can know them yet";
  }
  EXPECT_EQ(face_.CountRightLabels(), 40);
}

TEST_F(FaceTracking, OfTwoWhoWearOneCapTheOneWhoseFaceFitsIsFound) {
  const auto colleague = MakeFace();
  // The same cap, with the skin 9 mm higher and turned by 3 degrees, so only the skin tells the
  // two apart.
  SlipCap(*colleague, {0, 0.009f, 0}, 3);
  // In both orders, so that being first in the list can't be what decides.
  for (const bool is_last : {false, true}) {
    std::vector<std::shared_ptr<CSkeleton2>> models{face_.model, colleague};
    if (is_last) std::swap(models[0], models[1]);
    ModelTracker tracker(models);
    tracker.Track(*stage_.MakeFrame(time_ += 1));
    EXPECT_EQ(face_.CountRightLabels(), 40) << is_last;
  }
}

TEST_F(FaceTracking, FixSwapUncrossesNeighboursAfterAJerk) {
  const BoneMarkers& chin = Chin(*face_.truth).GetMarkers();
  // With the two markers at 0 and 1, the jerk takes them to 0.6 and 1.6. The first is now nearer
  // to the second's old place, 0.4 against 0.6, so nearest offers cross them. Uncrossing compares
  // squares, 0.36 + 0.36 = 0.72 against 0.16 + 2.56 = 2.72, and swaps them back.
  const CVector3 jerk = (chin[1]->GetLocalPosition() - chin[0]->GetLocalPosition()) * 0.6f;
  for (const bool fix_swap : {false, true}) {
    SetTrackingSettings({.fix_swap = fix_swap});
    // Back to rest first, so that both rounds start alike.
    MoveChin({});
    Track();
    for (int i = 0; i < 2; ++i) chin[i]->SetLocalPosition(chin[i]->GetLocalPosition() + jerk);
    Track();
    EXPECT_EQ(face_.CountWrongLabels(), fix_swap ? 0 : 2);
  }
}

TEST_F(FaceTracking, KeepsASegmentWithinItsLimits) {
  CBone2& chin = Chin(*face_.model);
  const float rest_length = chin.GetLength();
  const CVector3 outwards = Normalized(chin.GetFirstChild()->GetOffset());
  chin.limits.upper_factor = 1.1f;
  chin.limits.max_rest_distance = 0.3f;
  // Opens in small steps, so that the labels stay right while the length runs into its limit.
  for (int millimetres = 0; millimetres <= 28; millimetres += 2) {
    MoveChin(outwards * (static_cast<float>(millimetres) / 1000));
    Track();
  }
  EXPECT_EQ(face_.CountRightLabels(), 40);
  EXPECT_NEAR(chin.GetLength(), rest_length * 1.1f, 1e-5f);

  // Now the markers are too far from rest: the segment must let go of them all, while the head is
  // still followed.
  MoveChin(outwards * 0.033f);
  Track();
  EXPECT_EQ(chin.GetAssignedCount(), 0);
  EXPECT_EQ(chin.tracked_frames, -1);
  EXPECT_TRUE(face_.IsTracked());
}

// Of which nobody has said how far its segments move.
TEST_F(FaceTracking, ACustomFaceOpensItsMouthAsWideAsThePerformer) {
  const auto frame = WornMarkers(SkeletonTemplate::kFace37Markers).Frame();
  C3DMarkerSet head;
  C3DMarkerSet chin;
  // Four markers for the head and three for the chin make the 7 labels expected below.
  for (int id = 1; id <= 4; ++id) head.Add(frame->FindById(id));
  for (int id = 39; id <= 41; ++id) chin.Add(frame->FindById(id));
  const auto custom = CreateBareFace(FaceKind::kCustom, head);
  const BoneLimits as_made = AddFaceSegment(*custom, chin).limits;
  for (const BoneLimits& limits : {as_made, BoneLimits{}}) {  // and of older files
    // Each round has its own stage and a clone, so the first leaves nothing behind for the second.
    Stage stage;
    StageActor& face = stage.Add(custom->Clone());
    stage.noise = 0;
    CBone2& segment = Chin(*face.model);
    segment.limits = limits;
    ModelTracker tracker(stage.GetModels());
    for (int millimetres = 0; millimetres <= 30; millimetres += 2) {
      CVector3 centroid;
      for (const auto& marker : Chin(*face.truth).GetMarkers()) {
        const CVector3 opening{0, static_cast<float>(-millimetres) / 1000, 0};
        marker->SetLocalPosition(marker->GetInitialLocalPosition() + opening);
        // A third of each of the three markers adds up to their centroid.
        centroid += marker->position / 3;
      }
      tracker.Track(*stage.MakeFrame(time_ += 0.01f));
      ASSERT_EQ(face.CountRightLabels(), 7) << millimetres;
      EXPECT_LT(Distance(segment.GetFirstChild()->GetWorldPosition(), centroid), 0.001f);
    }
  }
}

}  // namespace
