/*
 * Tests the document's models through the Doc functions: their ids, streaming lists, deletion,
 * undo, and saving and loading. The fixture also plays the host and writes down what it is told
 * about the scene and the tracks, so a test can check the order of those calls as well as the
 * state they leave. RecordTake adds a short take where a test needs trajectories bound to the
 * models.
 */
#include <gtest/gtest.h>

#include "workstation/cameras/capture_state.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/reconstruction/capture_space.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"
#include "workstation/tracking/tracker.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class DocumentModels : public DocumentTest {
 protected:
  // Loading a face switches the capture space, which is global and would otherwise carry over into
  // the next test.
  ~DocumentModels() override { SetCaptureSpace(CaptureSpace::kFullBody); }

  // The id is set before adding, because adding may replace it. The 0 by default leaves the choice
  // to the document.
  static std::shared_ptr<CSkeleton2> AddBody(const std::string& name, int32_t id = 0) {
    const auto body = SampleRigidBody(name);
    body->SetId(id);
    DocAddSkeleton(body);
    return body;
  }
  static std::vector<std::string> Streamed(StreamList list) {
    std::vector<std::string> names;
    for (int i = 0; i < DocGetStreamedSkeletonCount(list); ++i) {
      names.push_back(DocGetStreamedSkeleton(i, list)->GetName());
    }
    return names;
  }
  // Five frames of the document's models, and one unlabelled trajectory.
  C3DTrackStreamArray& RecordTake() {
    // Each marker is assigned to itself, so every model counts as found at the place where it
    // stands. Frames 0 to 4 lie 0.01 s apart, and the point at (9, 9, 9) makes up the unlabelled
    // trajectory. The models have to be added before this is called.
    C3DTrackStreamArray& takes = *document_->Get3DTakes();
    takes.ProcessTake(true, 0, 5);
    for (int frame = 0; frame < 5; ++frame) {
      for (const auto& model : DocHoldSkeletons()) {
        for (const auto& marker : model->GetMarkers()) marker->AssignMarker(marker.get());
        takes.AddFrame(frame, frame / 100.0F, *model);
      }
      takes.AddUnlabeledFrame(frame, frame / 100.0F, *SampleMarkers({{9, 9, 9}}), 0.03F, false);
    }
    takes.ProcessTake(false);
    return takes;
  }

  void ClearSelection() override { scene_.push_back("unselect"); }
  void AddModelToScene(const std::shared_ptr<CSkeleton2>& model) override {
    scene_.push_back("add " + model->GetName());
  }
  void RemoveModelFromScene(const CSkeleton2& model) override {
    scene_.push_back("remove " + model.GetName());
  }
  void ShowTrack(int trajectory) override { shown_tracks_.push_back(trajectory); }
  // Plays a user who always points to the same file, so "told.x" in a result shows that the host
  // was asked.
  std::optional<std::string> LocateFile(DataKind, const std::string&) override { return "told.x"; }

  std::vector<std::string> scene_;
  std::vector<int> shown_tracks_;
};

// The first 2 is kept, 0 becomes 1, the second 2 becomes 3, and the wizard's id and 70000 become 4
// and 5: each time the lowest number still free. 9 is free and stays, though 6 to 8 are unused.
TEST_F(DocumentModels, HaveIdsOfTheirOwn) {
  std::vector<int32_t> ids;
  for (const int32_t id : {2, 0, 2, CSkeleton2::kWizardId, 70000, 9}) {
    ids.push_back(AddBody("Wand", id)->GetId());
  }
  EXPECT_THAT(ids, ElementsAre(2, 1, 3, 4, 5, 9));
  EXPECT_TRUE(document_->IsModified());
  EXPECT_EQ(DocFindSkeletonById(9), DocGetSkeleton(5));
  EXPECT_EQ(DocGetSkeletonOfType(5, SceneItemType::kSkeleton), DocGetSkeleton(5));
  EXPECT_EQ(DocCountSkeletonsOfType(SceneItemType::kSkinnedMesh), 0);
  EXPECT_EQ(DocGetSkeleton(6), nullptr);
  EXPECT_EQ(DocGetSkeleton(-1), nullptr);
}

// Model c is listed before the others, yet the order is that of the document, and listing all of
// them twice repeats none. kBoth serves to change the two lists together; asking for its contents
// gives nothing. Index 7 names no model and is ignored.
TEST_F(DocumentModels, AreInEachStreamingListAtMostOnce) {
  AddBody("a");
  const auto b = AddBody("b");
  AddBody("c");
  DocListSkeleton(2, StreamList::kBodies);
  DocListSkeleton(-1, StreamList::kBoth);
  DocListSkeleton(-1, StreamList::kBoth);
  EXPECT_THAT(Streamed(StreamList::kBodies), ElementsAre("a", "b", "c"));
  EXPECT_THAT(Streamed(StreamList::kBoth), IsEmpty());

  DocUnlistSkeleton(0, StreamList::kMarkers);
  DocUnlistSkeleton(7, StreamList::kBoth);
  DocUnlistSkeletonObject(b.get(), StreamList::kBodies);
  EXPECT_THAT(Streamed(StreamList::kMarkers), ElementsAre("b", "c"));
  EXPECT_THAT(Streamed(StreamList::kBodies), ElementsAre("a", "c"));
  DocUnlistSkeleton(-1, StreamList::kBodies);
  EXPECT_THAT(Streamed(StreamList::kBodies), IsEmpty());
}

// The local pointers keep a and b alive, so that b can still be asked about its links and tracks
// once the document has let go of it.
TEST_F(DocumentModels, AreDeletedWithAllThatPointsIntoThem) {
  const auto a = AddBody("a");
  const auto b = AddBody("b");
  AddBody("c");
  const C3DTrackStreamArray& takes = RecordTake();
  DocListSkeleton(-1, StreamList::kBoth);
  a->GetRootBone()->AttachBone(*b->GetRootBone());
  DocPushUndo(std::make_unique<CUndoAction>(*b->GetRootBone()));
  DocPushUndo(std::make_unique<CUndoAction>(*a->GetRootBone()));

  // Neither -1 nor the unknown id 99 deletes anything, and they don't even clear the selection:
  // the scene hears of b alone.
  DocDeleteSkeleton(-1);
  DocDeleteSkeletonById(99);
  DocDeleteSkeletonById(b->GetId());
  EXPECT_THAT(scene_, ElementsAre("unselect", "remove b"));
  EXPECT_EQ(DocGetSkeletonTitle(1), "c");
  EXPECT_THAT(Streamed(StreamList::kMarkers), ElementsAre("a", "c"));
  EXPECT_THAT(Streamed(StreamList::kBodies), ElementsAre("a", "c"));
  EXPECT_FALSE(a->IsLinkedTo(*b));
  // Of the two entries pushed, the one for b's bone is gone and the one for a's remains.
  EXPECT_EQ(DocGetUndoCount(UndoType::kAny), 1);
  EXPECT_FALSE(b->IsEnabled());
  EXPECT_THAT(takes.GetTracksOf(*b), IsEmpty());
  // The tracks stay in the take when their model goes. A new body b is bound to them on being
  // added, beginning at index 4, behind the tracks of a.
  EXPECT_EQ(takes.GetTracksOf(*AddBody("b"))[0], takes.GetTrackStream(4));

  document_->OnNewDocument();
  EXPECT_EQ(DocGetSkeletonCount(), 0);
  EXPECT_EQ(DocGetUndoCount(UndoType::kAny), 0);
  EXPECT_THAT(Streamed(StreamList::kBodies), IsEmpty());
}

// Three edits are undone in reverse order: the removed foot, the marker added to the head and the
// one taken from the hip. The hip moves after the last entry is pushed, so undo has to restore
// markers relative to a bone that is no longer where it was.
TEST_F(DocumentModels, GetTheirMarkersBackAsTheyWereThoughTheyHaveMoved) {
  const auto model = SampleSkeleton();
  DocAddSkeleton(model);
  // Local positions are compared, as they don't depend on where the bones stand.
  const auto describe = [&] {
    std::vector<std::tuple<int32_t, std::string, CVector3>> markers;
    for (const auto& marker : model->GetMarkers()) {
      markers.emplace_back(marker->GetId(), marker->GetName(), marker->GetLocalPosition());
    }
    return markers;
  };
  CBone2& hip = *model->GetRootBone();
  CBone2& head = BoneOf(*model, SegmentCode::kHead);
  model->GetMarker(0)->SetName("Belt");
  const auto before = describe();

  DocPushUndo(std::make_unique<CUndoAction>(hip));
  hip.RemoveMarker(1);
  DocPushUndo(std::make_unique<CUndoAction>(head));
  head.AddBoneMarkers(*SampleMarkers({{0, 1.8F, 0}}));
  DocPushUndo(std::make_unique<CUndoAction>(BoneOf(*model, SegmentCode::kLeftFoot)));
  model->RemoveBoneById(BoneOf(*model, SegmentCode::kLeftFoot).GetId());
  hip.Translate({2, 0.972F, 0});

  DocUndo();
  DocUndo();
  // One marker short of the start: the hip's is still missing until the third undo.
  EXPECT_EQ(model->GetMarkerCount(), 4);
  DocUndo();
  DocUndo();  // nothing is left
  EXPECT_EQ(describe(), before);
  // In the world the marker stands with the moved hip. Undo brought back the marker, not the
  // bone's place.
  EXPECT_THAT(model->GetMarker(0)->position, StandsAt(CVector3{2.15F, 1, 0}));
}

// An action made from a text can't be taken back and only names what was done. The stack holds
// such a turn, then the edit of the hip's markers, then two more turns.
TEST_F(DocumentModels, UndoSaysWhatItCannotTakeBackAndTouchesNothingElse) {
  const auto model = SampleSkeleton();
  DocAddSkeleton(model);
  CBone2& hip = *model->GetRootBone();
  const int markers = model->GetMarkerCount();
  const auto turn = [&] { DocPushUndo(std::make_unique<CUndoAction>("Turning a bone", &hip)); };
  turn();
  DocPushUndo(std::make_unique<CUndoAction>(hip));
  hip.AddBoneMarkers(*SampleMarkers({{0, 1, 0}}));
  model->GetMarker(0)->SetLocalPosition({0.1F, 0.2F, 0.3F});
  turn();
  turn();

  // The two turns on top cost a single undo and a single message. The message offers another undo
  // because an edit that can be taken back lies below them.
  DocUndo();
  EXPECT_THAT(shown_, ElementsAre("Turning a bone can't be undone. Undo again to take back the "
                                  "edit before it."));
  EXPECT_EQ(model->GetMarkerCount(), markers + 1);
  DocUndo();
  EXPECT_EQ(model->GetMarkerCount(), markers);
  // This marker was moved after the entry was made. Undo removes the added marker but leaves the
  // new position alone.
  EXPECT_EQ(model->GetMarker(0)->GetLocalPosition(), (CVector3{0.1F, 0.2F, 0.3F}));
  DocUndo();
  // Nothing lies below the first turn, so the offer to undo again is missing.
  EXPECT_EQ(shown_.back(), "Turning a bone can't be undone.");
  turn();
  DocDeleteSkeleton(0);
  EXPECT_EQ(DocGetUndoCount(UndoType::kAny), 0);
}

// Each call of replace is one entry, however many frames it changes. From the top, the undos reach
// a track that doesn't exist, the unlabelled sample, the single sample at frame 2 and last the
// three emptied frames.
TEST_F(DocumentModels, UndoTakesBackOneEditOfManySamples) {
  constexpr int kUnlabelled = 4;
  const auto body = AddBody("a");
  C3DTrackStreamArray& takes = RecordTake();
  C3DTrackStream& labelled = *takes.GetTrackStream(1);
  C3DTrackStream& unlabelled = *takes.GetUnlabeledTrack(0);
  const auto replace = [](C3DTrackStream& track, int index, const std::vector<int>& frames,
                          const std::optional<C3DTrack>& sample) {
    // The old samples have to be kept before they are replaced, for they are what undo puts back.
    // An empty sample makes a gap.
    KeptFrames kept(index, track);
    for (const int frame : frames) {
      kept.Keep(track, {frame, 1});
      track.ReplaceAt(frame, sample);
    }
    DocPushUndo(std::make_unique<CUndoAction>(std::move(kept), false));
    track.RebuildSegments();
  };
  replace(labelled, 1, {1, 2, 3}, {});
  replace(labelled, 1, {2}, C3DTrack(0.02F, CVector3{7, 7, 7}));
  replace(unlabelled, kUnlabelled, {2}, {});
  // No track has the index 99. Undoing this entry changes no sample, though the host is still told
  // to show the track.
  DocPushUndo(std::make_unique<CUndoAction>(KeptFrames(99, unlabelled), false));
  DocPushUndo(std::make_unique<CUndoAction>(*body->GetRootBone()));
  DocClearUndoEntries(UndoType::kBoneMarkers);
  // Clearing by type took the bone's entry only, so all that is left are track samples.
  EXPECT_EQ(DocGetUndoCount(UndoType::kTrackSample), DocGetUndoCount(UndoType::kAny));

  DocUndo();
  DocUndo();
  EXPECT_TRUE(unlabelled.HasTrack(2));
  DocUndo();
  // Frame 2 is empty again, so the gap runs from 1 to 3 without a break. The next undo fills it
  // with the recorded samples.
  EXPECT_THAT(labelled.GetSegments(), ElementsAre(TrackGap{1, 3}));
  // With the flag cleared, the check below proves that undo itself marks the track as modified.
  labelled.SetModified(false);  // saved
  DocUndo();
  EXPECT_THAT(labelled.GetSegments(), IsEmpty());
  EXPECT_THAT(labelled.GetTrack(2)->position, StandsAt(CVector3{1.2F, 1, 1}));
  EXPECT_TRUE(labelled.IsModified());
  EXPECT_THAT(shown_tracks_, ElementsAre(99, kUnlabelled, 1, 1));
}

// The extension is in capitals to show that case doesn't matter. There are two models, so saving
// index 2 fails.
TEST_F(DocumentModels, AreSavedAndLoadedByTheirExtension) {
  DocAddSkeleton(SampleFace());
  AddBody("Wand");
  DocSetSkeletonTitle(0, "Mia");
  DocSetSkeletonComments(0, "Tuesday");
  const std::string path = folder_ / "mia.FCT";
  ASSERT_TRUE(document_->SaveFile(path, 0));
  EXPECT_EQ(DocGetSkeletonFilePath(0), path);
  EXPECT_FALSE(document_->SaveFile(path, 2));

  // The first 300 bytes aren't a whole model. Loading them has to throw and leave the document
  // with the two models it had.
  WriteContent(folder_ / "cut.fct", ContentOf(path).substr(0, 300));
  EXPECT_THROW(document_->LoadFile(folder_ / "cut.fct"), ArchiveError);
  EXPECT_EQ(DocGetSkeletonCount(), 2);

  document_->LoadFile(path);
  // The loaded model comes third and gets an id of its own beside the one it was saved from. Its
  // comments were in the file.
  EXPECT_EQ(DocGetSkeleton(2)->GetId(), 3);
  EXPECT_EQ(DocGetSkeletonComments(2), "Tuesday");
  EXPECT_EQ(DocGetSkeletonFilePath(2), path);
  // Only loading puts a model into the scene; the two that were added directly left no entry.
  EXPECT_THAT(scene_, ElementsAre("add Mia"));
  EXPECT_EQ(CurrentCaptureSpace, CaptureSpace::kFacial);
  EXPECT_TRUE(GetTracker().IsRunning());
}

// The stored path leads nowhere. On the first load nothing lies beside the model file either, so
// the host is asked. Then a file with the mesh's name is put there, and the second load takes it
// without using the host's answer.
TEST_F(DocumentModels, FindAMeshThatHasMoved) {
  const auto body = SampleRigidBody();
  body->mesh_id = -1;
  body->mesh_path = folder_ / "gone/wand.x";
  WriteModelFile(folder_ / "wand.rgb", {"", "", body});
  document_->LoadFile(folder_ / "wand.rgb");
  WriteContent(folder_ / "wand.x", "");
  document_->LoadFile(folder_ / "wand.rgb");
  EXPECT_EQ(DocHoldSkeleton(0)->mesh_path, "told.x");
  EXPECT_EQ(DocHoldSkeleton(1)->mesh_path, folder_ / "wand.x");
}

// Loading a model mustn't stop the cameras.
TEST_F(StudioTest, KeepsCapturingWhileAModelIsLoaded) {
  WriteModelFile(folder_ / "wand.rgb", {"", "", SampleRigidBody()});
  document_->LoadFile(folder_ / "wand.rgb");
  EXPECT_TRUE(CamerasRunning);
}

}  // namespace
