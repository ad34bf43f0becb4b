/*
 * Checks the object of a model from outside: the tests render it and read pixels, or send a ray at
 * it and read which bone or marker comes back. The fixture keeps the current model in model_, and
 * its Add functions put an object for that model in the scene. Points are in metres throughout.
 * ColourAt turns them into pixels at 300 to the metre, with x = 0 in column 400 and y = 0 in row
 * 540, and the expected rectangles follow from the same scale.
 */
#include "workstation/view3d/models/skeleton_object.h"

#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/meshes/testing/character_for_tests.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/selection/mouse_handler.h"
#include "workstation/view3d/testing/stage_for_tests.h"

namespace {

class ModelObjectTest : public StageTest {
 protected:
  using Model = std::shared_ptr<CSkeleton2>;

  // Colours come out as they are.
  ModelObjectTest() { GetSceneLights().SetLightLevels({0, 0, 100}); }
  // Both globals outlive a test. One test points ActiveMouseTool at a handler in its own body,
  // which is gone by the time this runs, so the pointer must not be left for the next test.
  ~ModelObjectTest() override {
    ActiveMouseTool = &NavigationTool;
    SelectionBlinkColour = kSelectionColour;
  }

  void AddModelToScene(const Model& model) override { AddModelObject(model); }

  CROSkeleton& Add(SkeletonTemplate id) {
    model_ = LoadSkeletonTemplate(id);
    // Negative counts change the mesh's colour, as the first test shows; with 1 it keeps its own.
    model_->SetTrackCount(1);
    return Add();
  }
  CROSkeleton& Add() {
    CROSkeleton& object = AddModelObject(model_);
    // A name would add lit pixels to the pictures that the tests measure.
    object.masks.label = 0;
    return object;
  }
  // Bones with the ids 1, 2 and so on at these joints, each on the one before, and without a mesh.
  CROSkeleton& AddChain(std::initializer_list<CVector3> joints) {
    model_ = std::make_shared<CSkeleton2>();
    model_->mesh_id = 0;
    CBone2* last = nullptr;
    for (const CVector3& joint : joints) {
      // The joints are given in world space, but a bone takes its offset from its parent: (0, 1,
      // 0) and then (0, 0.5, 0) gives (0, -0.5, 0). This holds because no bone is turned yet.
      const CVector3 offset = last != nullptr ? joint - last->GetWorldPosition() : joint;
      last = model_->AddBone(std::make_shared<CBone2>(0, "bone", offset), last);
    }
    model_->SetTrackCount(1);
    return Add();
  }
  // The bone is given by its place, from 0, while ids start at 1. The point is in world space.
  // Markers get the ids 1, 2, 3 in the order they are added, and the tests count on that.
  CBoneMarker& AddMarker(int bone, const CVector3& point) {
    CBone2* const owner = model_->GetBone(bone);
    return *model_->AddMarker(
        std::make_shared<CBoneMarker>("marker", owner, point - owner->GetWorldPosition()), owner);
  }
  CBone2& Bone(SegmentCode code) { return *model_->GetBones().FindByCode(code); }
  // The bone must have a child, whose joint is taken as its far end.
  CVector3 MiddleOf(SegmentCode code) {
    return Lerp(Bone(code).GetWorldPosition(), Bone(code).GetFirstChild()->GetWorldPosition(),
                0.5f);
  }

  // From the front.
  QColor ColourAt(const CVector3& point, int window = 0) {
    // The point (0.2, 1) is read at column 460, row 240. Depth plays no part.
    return Render(C3DView::kFront, window)
        .pixelColor(qRound(400 + 300 * point.x), qRound(300 - 300 * (point.y - 0.8f)));
  }
  // What a ray from the front hits: "bone 3", "marker 2" or "".
  static std::string PickAt(CROSkeleton& object, const CVector3& point) {
    // The ray starts 3 m in front and runs towards greater z, so what has the smaller z is nearer.
    // PickOnRay renews the object's copy itself, so no render is needed before it.
    const auto entry = object.PickOnRay({point.x, point.y, -3}, {0, 0, 1});
    if (entry == nullptr) return "";
    return Format("%s %d", entry->GetType() == SceneItemType::kBone ? "bone" : "marker",
                  entry->GetId());
  }
  static std::string ItemsOf(const CROSkeleton& object, int window) {
    std::string text;
    for (const auto& part : object.AddTreeItems(window).parts) {
      text += (part.checked ? "+" : "-") + part.text;
    }
    return text;
  }

  Model model_;
};

TEST_F(ModelObjectTest, TheMannequinShowsHowItIsTrackedAndWhatIsSelected) {
  CROSkeleton& object = Add(SkeletonTemplate::kSkeleton);
  const QRect figure = LitArea(Render());
  EXPECT_NEAR(figure.height(), 1.8 * 300, 4);
  EXPECT_NEAR(figure.bottom(), 300 + 0.8 * 300, 3);

  const CVector3 thigh = MiddleOf(SegmentCode::kLeftThigh);
  // Red is in the lowest byte: 0x204080 comes out as red 0x80, green 0x40, blue 0x20.
  object.SetItemColour(CROSkeleton::kMeshItem, 0x204080);
  // A count of 5 leaves the mesh its own colour; the negative counts replace it.
  const std::pair<int, QColor> states[] = {{5, {0x80, 0x40, 0x20}},
                                           {-2, Qt::yellow},
                                           {-3, {255, 204, 0}},
                                           {-5, {255, 204, 0}},
                                           {-6, Qt::red}};
  for (const auto& [frames, colour] : states) {
    model_->SetTrackCount(frames);
    model_->BumpReaders();
    EXPECT_PRED2(LooksLike, ColourAt(thigh), colour) << frames;
  }

  GetSelectList().AddNew(Bone(SegmentCode::kLeftThigh));
  // The count is still -6, so an unselected thigh stays red. With the blink colour at -1 the
  // selected one is red again too, though it is still selected.
  SelectionBlinkColour = kSelectionColour;
  EXPECT_THAT(ColourAt(thigh), IsColour(0, 255, 255));
  EXPECT_THAT(ColourAt(MiddleOf(SegmentCode::kRightThigh)), IsColour(255, 0, 0));
  SelectionBlinkColour = -1;
  EXPECT_THAT(ColourAt(thigh), IsColour(255, 0, 0));
}

TEST_F(ModelObjectTest, HidingBonesNeverNarrowsTheMeshToOneWindow) {
  CROSkeleton& object = Add(SkeletonTemplate::kSkeleton);
  const auto shown = [&] {
    return std::pair(ColourAt(MiddleOf(SegmentCode::kLeftShin), 2) != Qt::black,
                     ColourAt(MiddleOf(SegmentCode::kRightShin), 2) != Qt::black);
  };
  object.SetBoneMeshVisible(&Bone(SegmentCode::kLeftShin), false);
  EXPECT_EQ(shown(), std::pair(false, true));
  // The left shin was hidden just before, so this must also bring back the bones it is given.
  object.ShowOnlyBones(std::vector{Bone(SegmentCode::kLeftShin).shared_from_this()});
  EXPECT_EQ(shown(), std::pair(true, false));
  object.SetBoneMeshVisible(nullptr, false);
  EXPECT_EQ(shown(), std::pair(false, false));
  // The right shin is still hidden one by one at this point; null has to undo that as well as the
  // mesh's own mask.
  object.SetBoneMeshVisible(nullptr, true);
  EXPECT_EQ(shown(), std::pair(true, true));
}

TEST_F(ModelObjectTest, EachKindHasItsItemsAndEachWindowItsChecks) {
  model_ = LoadSkeletonTemplate(SkeletonTemplate::kFace);
  // Even with a second bone a face gets neither a Bones nor an Origin item.
  model_->AddBone(std::make_shared<CBone2>(), model_->GetRootBone());
  EXPECT_EQ(ItemsOf(AddModelObject(model_), 0), "-Label+Marker Set+Mesh+Lines-Shadow");
  EXPECT_EQ(ItemsOf(Add(SkeletonTemplate::kRigidBody), 0),
            "-Label-Origin+Marker Set+Mesh-Lines-Shadow");
  EXPECT_EQ(FindModelObject(*model_)->GetItemColour("Origin"), 0x7F7F7Fu);
  CROSkeleton& body = Add(SkeletonTemplate::kSkeleton);
  model_->SetName("Anna");
  // The name is found whatever its case.
  EXPECT_EQ(FindSkeletonRenderObject("ANNA"), &body);
  body.SetItemChecked(1, "Label", true);
  body.SetItemChecked(1, "Bones", true);
  body.SetItemChecked(1, "Mesh", false);
  EXPECT_EQ(ItemsOf(body, 0), "-Label-Bones+Marker Set+Mesh-Lines-Shadow");
  EXPECT_EQ(ItemsOf(body, 1), "+Label+Bones+Marker Set-Mesh-Lines-Shadow");
  // The label was checked in window 1 alone, so the name is drawn 0 times in window 0 and once in
  // window 1.
  for (const int window : {0, 1}) {
    Render(C3DView::kFront, window);
    EXPECT_EQ(std::ranges::count(canvas_.GetPicture().texts, "Anna", &gfx::Text::text), window);
  }
}

TEST_F(ModelObjectTest, MarkersAndTheirLinesFollowTheModel) {
  CROSkeleton& object = AddChain({{0, 1, 0}, {0, 0.5f, 0}});
  AddMarker(0, {0.2f, 1, 0});
  AddMarker(1, {0.2f, 0.5f, 0});
  AddMarker(0, {0.2f, 1.4f, 0});
  // Marker centres lie in column 460, in rows 120, 240 and 390. Squares 8 pixels wide reach from
  // 116 to 394.
  EXPECT_THAT(AreaOf(Render(), QColor(160, 160, 160)), IsNear(QRect(456, 116, 8, 278)));
  object.masks = {.label = 0, .markers = 0, .lines = -1};
  // The line runs from row 120 to row 240, between the two markers of the first bone. The third
  // marker, in row 390, is on another bone and isn't joined to them.
  EXPECT_THAT(LitArea(Render()), IsNear(QRect(460, 120, 1, 120)));

  object.masks.lines = 0;
  object.side_colour_marker_count = 36;
  EXPECT_THAT(ColourAt({0.2f, 1, 0}), IsColour(0, 0, 255));
  EXPECT_THAT(ColourAt({0.2f, 0.5f, 0}), IsColour(255, 0, 0));
  // The bone with id 2 is the second one; its marker goes with it.
  model_->RemoveBoneById(2);
  model_->BumpReaders();
  EXPECT_THAT(ColourAt({0.2f, 0.5f, 0}), IsColour(0, 0, 0));
}

TEST_F(ModelObjectTest, ASkeletonOfAnySizeIsPickedWhereItIsDrawn) {
  CROSkeleton& object = Add(SkeletonTemplate::kSkeleton);
  const CVector3 at_full_size = MiddleOf(SegmentCode::kLeftForearm);
  // The figure shrinks to two thirds, so the forearm moves away from where it was at full size.
  model_->SetScale(1.2f / 1.8f);
  const CVector3 forearm = MiddleOf(SegmentCode::kLeftForearm);
  EXPECT_EQ(PickAt(object, forearm), Format("bone %d", Bone(SegmentCode::kLeftForearm).GetId()));
  EXPECT_EQ(PickAt(object, at_full_size), "");
  // No outcome is fixed for these heights, but a ray must hit exactly where the picture isn't
  // black.
  for (const float above : {0.01f, 0.036f, 0.05f}) {
    const CVector3 point = forearm + CVector3{0, above, 0};
    EXPECT_EQ(PickAt(object, point).empty(), ColourAt(point) == Qt::black) << above;
  }
}

TEST_F(ModelObjectTest, ARayFindsAxesThenMarkersThenBones) {
  CROSkeleton& object = AddChain({{0, 1, 0}, {0, 0.5f, 0}, {0.5f, 0.5f, 0}, {0.5f, 0.5f, -1}});
  model_->AddBone(std::make_shared<CBone2>(-1, "end", CVector3{0, -0.3f, 0}), model_->GetBone(3));
  AddMarker(0, {0, 0.9f, 0});
  object.masks.bones = -1;
  // The first marker is at a height of 0.9. A ray 9 mm beside it is within the reach of 10 mm,
  // while one 11 mm below it misses and goes on to the bones. The spike it meets there leads to
  // the second joint but counts as the first bone.
  const std::pair<CVector3, const char*> picks[] = {
      {{0.009f, 0.9f, 0}, "marker 1"},
      {{0, 0.889f, 0}, "bone 1"},  // its spike
      {{0.003f, 0.503f, 0}, "bone 2"},
      {{0.505f, 0.503f, 0}, "bone 3"},  // though 4 is nearer
      {{0.503f, 0.203f, 0}, "bone 4"},  // its end site
      {{0, 0.525f, 0}, ""},             // the gap before a joint
      {{0.3f, 1.005f, 0}, ""}};
  for (const auto& [point, picked] : picks) {
    EXPECT_EQ(PickAt(object, point), picked) << point.x << " " << point.y;
  }
  AddMarker(1, {0.3f, 1.005f, 0});
  EXPECT_EQ(PickAt(object, {0.3f, 1.005f, 0}), "marker 2");
  // One window's bit is enough. The x axis of the first bone passes 5 mm below the ray and wins,
  // although the ray goes right through the second marker.
  object.masks.origin_axes = 4;
  EXPECT_EQ(PickAt(object, {0.3f, 1.005f, 0}), "bone 1");
}

TEST_F(ModelObjectTest, OnAFaceARayMustComeNearer) {
  CROSkeleton& object = AddChain({{0, 1, 0}, {0, 0.5f, 0}});
  model_->face_kind = FaceKind::kCustom;
  AddMarker(1, {0.2f, 0.5f, 0});
  AddMarker(1, {0.4f, 0.5f, 0});
  object.masks.lines = -1;
  // A distance of 2 mm is within a face's reach and 5 mm isn't, though it would do on a body.
  // Halfway between the markers their line is hit, which gives the bone that holds both.
  EXPECT_EQ(PickAt(object, {0.2f, 0.502f, 0}), "marker 1");
  EXPECT_EQ(PickAt(object, {0.2f, 0.505f, 0}), "");
  EXPECT_EQ(PickAt(object, {0.3f, 0.502f, 0}), "bone 2");
  EXPECT_EQ(PickAt(object, {0.45f, 0.5f, 0}), "");
}

TEST_F(ModelObjectTest, OnlySomeToolsFrameBoneMarkers) {
  CROSkeleton& object = AddChain({{0, 1, 0}});
  for (const float x : {0.1f, -0.1f, 0.3f}) AddMarker(0, {x, 1, 0});
  // PickInVolume reads the copy as it stands, so the new markers must be fetched first.
  object.Update();
  // Four times the same plane leaves the half space of positive x.
  const CPlane right_half{1, 0, 0, 0};
  const PickVolume volume{{right_half, right_half, right_half, right_half}};
  // Starting at place 1 passes over the marker at 0.1. The next, at -0.1, is outside, so place 2
  // with id 3 is found. The search goes on from one place further.
  int cursor = 1;
  EXPECT_EQ(object.PickInVolume(cursor, volume), nullptr);
  CMouseHandler tool(ToolKind::kAssign);
  ActiveMouseTool = &tool;
  EXPECT_EQ(object.PickInVolume(cursor, volume)->GetObject().get(), model_->FindMarkerById(3));
  EXPECT_EQ(cursor++, 2);
  EXPECT_EQ(object.PickInVolume(cursor, volume), nullptr);
}

TEST_F(ModelObjectTest, AMeshFileIsReadOnceAndFittedToItsModel) {
  CROSkeleton& object = AddChain({{0, 0.5f, 0}});
  EXPECT_FALSE(object.FitMeshScale(1));
  model_->mesh_path = folder_ / "gone.x";
  AddMarker(0, {-0.2f, 1, 0});
  EXPECT_FALSE(object.Create(model_));
  // The copy is renewed, but the missing file isn't tried again: the user has been told once.
  model_->BumpReaders();
  EXPECT_THAT(LitArea(Render()), IsNear(QRect(336, 236, 8, 8)));
  EXPECT_THAT(shown_, testing::ElementsAre(testing::HasSubstr("gone.x\" wasn't found")));

  model_->mesh_path = folder_ / "prop.x";
  WriteContent(model_->mesh_path, TriangleFile());
  model_->BumpReaders();
  EXPECT_EQ(PickAt(object, {0.2f, 0.7f, 0}), "bone 1");
  EXPECT_THAT(ColourAt({0.2f, 0.7f, 0}), IsColour(128, 128, 128));
  // Three times 0.5 is 1.5, more than 1.41, so the scale stays at 1. Three times 0.2 is 0.6, so
  // the shape is scaled to 0.2 / 1.414 = 0.1414 and no longer reaches the point picked before.
  EXPECT_TRUE(object.FitMeshScale(0.5f));  // its diagonal is 1.41
  EXPECT_EQ(model_->GetBone(0)->shape.scale.x, 1);
  EXPECT_TRUE(object.FitMeshScale(0.2f));
  EXPECT_NEAR(model_->GetBone(0)->shape.scale.x, 0.1414f, 1e-4);
  EXPECT_EQ(PickAt(object, {0.2f, 0.7f, 0}), "");
}

TEST_F(ModelObjectTest, ACharacterWearsItsTextureUprightAndFollowsItsBones) {
  const std::string path = WriteCharacter(folder_.path());
  document_->LoadFile(path);
  model_ = DocHoldSkeleton(0);
  CROSkeleton& object = Add();
  EXPECT_THAT(ColourAt({0, 1.58f, 0}), IsColour(255, 255, 0));  // its bones show through
  object.masks.bones = 0;
  // The figure is 1.8 m wide and high: columns 130 to 670 are x from -0.9 to 0.9.
  EXPECT_THAT(LitArea(Render()), IsNear(QRect(130, 0, 540, 540)));
  EXPECT_THAT(ColourAt({0, 1.7f, 0}), IsColour(255, 0, 0));
  EXPECT_THAT(ColourAt({0, 1.3f, 0}), IsColour(0, 255, 0));
  EXPECT_THAT(ColourAt({0.1f, 0.3f, 0}), IsColour(0, 0, 255));

  // A quarter turn of the forearm must carry the mesh to a new place.
  Bone(SegmentCode::kLeftForearm).ApplyRotation(QuaternionFromAxis({0, 0, 1}, 1.5708f));
  EXPECT_THAT(ColourAt({-0.46f, 1.25f, 0}), IsColour(0, 255, 0));
  const std::string before = ContentOf(path);
  // A loaded character can't be saved over its file, and the refusal must leave the contents as
  // they were.
  EXPECT_THROW(document_->SaveFile(path, 0), ArchiveError);
  EXPECT_EQ(ContentOf(path), before);
}

}  // namespace
