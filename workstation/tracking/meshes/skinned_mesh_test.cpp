/*
 * Loads small characters from ".x" files written to a test's own folder and judges them mostly by
 * where their skinned vertices end up. The fixture keeps the loaded character; its helpers turn a
 * forearm, skin the whole mesh and compare the places with calculated ones or with an earlier
 * state. On that rest the tests of loading, retargeting, changing the reference pose, and storing
 * and reopening. The last two tests need no mesh and give lists of frame names straight to the
 * recognition of body segments.
 */
#include "workstation/tracking/meshes/skinned_mesh.h"

#include <gmock/gmock.h>

#include <cstring>
#include <fstream>
#include <numbers>
#include <sstream>

#include "workstation/base/archive.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/meshes/bone_names.h"
#include "workstation/tracking/meshes/testing/character_for_tests.h"
#include "workstation/tracking/solvers/retargeting.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"

namespace {

using enum SegmentCode;

class CharacterTest : public testing::Test {
 protected:
  static constexpr float kTolerance = 0.0001F;  // metres
  static constexpr int kMoreFrames = 3;         // in place of a naming scheme

  // Schemes 0 to 2 are ways of naming the bones. 3 writes the file of scheme 0, as 3 % 3 is 0, and
  // then puts the extra frames into it.
  void Load(int scheme = 0) {
    const std::string path = WriteCharacter(folder_.path(), scheme % kMoreFrames);
    if (scheme == kMoreFrames) AddFrames(path);
    hero_ = std::make_shared<CSkinnedMesh>();
    hero_->LoadFromFile(path);
  }
  // Whose names mean nothing: one above all others, which brings centimetres to metres, and two
  // between the hip and what hangs on it, each a half turn about a point beside him.
  static void AddFrames(const std::string& path) {
    std::string mesh = ContentOf(path);
    const auto insert = [&](const char* before, const std::string& text) {
      mesh.insert(mesh.find(before), text);
    };
    const auto frame = [](const char* matrix) {
      return Format("Frame Joint {\nFrameTransformMatrix { %s;; }\n", matrix);
    };
    // A point (x, y) goes to (0.3 - x, 0.2 - y), and the second frame brings it back to (x, y).
    // The pair changes no place, so the same calculated vertices hold, but a loader that skips one
    // of the two frames is found out.
    const std::string turned = frame("-1,0,0,0, 0,-1,0,0, 0,0,1,0, 0.3,0.2,0,1");
    // These two braces balance the turned frames opened below. The outermost frame gets its own at
    // the end of the file.
    insert("Frame Suit", "}\n}\n");
    insert("Frame Ab", turned + turned);
    insert("Frame Hip", frame("0.01,0,0,0, 0,0.01,0,0, 0,0,0.01,0, 0,0,0,1"));
    WriteContent(path, mesh + "}\n");
  }
  // The character must have a bone with this code, since the result of the search is used
  // unchecked.
  CBone2& Bone(SegmentCode code) { return *hero_->GetBones().FindByCode(code); }
  static void TurnToFront(CBone2& left_forearm) {
    left_forearm.SetRotation(QuaternionFromAxis({0, 1, 0}, std::numbers::pi_v<float> / 2));
  }

  // Vertices come in the order of the parts, so the same index means the same vertex in two calls
  // for one mesh.
  static std::vector<CVector3> Skin(const CSkinnedMesh& character) {
    std::vector<CVector3> positions;
    std::vector<MeshVertex> vertices;
    for (const MeshPart& part : character.GetMesh()->parts) {
      SkinPart(part, character.UpdateFrames(), vertices);
      for (const MeshVertex& vertex : vertices) positions.push_back(vertex.position);
    }
    return positions;
  }
  // Compares by index; a shorter second list throws from at(), and an empty first one gives 0.
  static float LargestMove(const std::vector<CVector3>& from, const std::vector<CVector3>& to) {
    float largest = 0;
    for (size_t i = 0; i < from.size(); ++i)
      largest = std::max(largest, Distance(from[i], to.at(i)));
    return largest;
  }
  // How many vertices agree with no line of the script's calculation.
  int CountMisplaced(const std::vector<CVector3>& standing, const std::vector<CVector3>& turned) {
    // Each line holds six numbers: a vertex while he stands, then the same vertex with the forearm
    // turned. Without the file the list stays empty and every vertex counts as misplaced.
    std::vector<std::pair<CVector3, CVector3>> expected;
    std::ifstream lines(folder_ / "vertices.txt");
    for (CVector3 a, b; lines >> a.x >> a.y >> a.z >> b.x >> b.y >> b.z;)
      expected.emplace_back(a, b);
    int misplaced = 0;
    for (size_t i = 0; i < standing.size(); ++i) {
      // Both places must fit the same line, but it may be any line, so the order of the vertices
      // in the mesh doesn't matter.
      misplaced += std::ranges::none_of(expected, [&](const auto& line) {
        return Distance(line.first, standing[i]) < kTolerance &&
               Distance(line.second, turned[i]) < kTolerance;
      });
    }
    return misplaced;
  }
  // Gives null if the file holds another kind of model; errors of reading pass through to the
  // test.
  std::shared_ptr<CSkinnedMesh> Reopen(const std::string& path) {
    return std::dynamic_pointer_cast<CSkinnedMesh>(ReadModelFile(path).model);
  }

  TestFolder folder_;
  std::shared_ptr<CSkinnedMesh> hero_;
};

TEST_F(CharacterTest, StandsUndistortedAndBendsAsCalculatedInEveryNamingScheme) {
  for (const int scheme : {0, 1, 2, kMoreFrames}) {
    SCOPED_TRACE(scheme);
    Load(scheme);
    EXPECT_EQ(hero_->GetName(), "Hero");
    EXPECT_EQ(hero_->GetBoneCount(), scheme == 2 ? 23 : 21);  // only that one knows fingers
    EXPECT_EQ(Bone(kChest).GetParent(), &Bone(kAbdomen));
    EXPECT_EQ(Bone(kLeftThigh).GetParent(), &Bone(kHip));
    EXPECT_EQ(Bone(kLeftToes).GetMirrorBone(), &Bone(kRightToes));
    // The file's character is 0.9 high and becomes 1.8, so an elbow at 0.72 in the file stands at
    // 1.44. His left is on the side of negative x.
    EXPECT_LT(Distance(Bone(kLeftForearm).GetWorldPosition(), {-0.46F, 1.44F, 0}), kTolerance);

    const std::vector<CVector3> standing = Skin(*hero_);
    EXPECT_NEAR(std::ranges::max(standing, {}, &CVector3::y).y, 1.8F, kTolerance);
    TurnToFront(Bone(kLeftForearm));
    // A quarter turn moves a point by 1.41 times its distance from the axis, so only what lies
    // more than 0.35 m out can pass this: the far end of the arm really follows.
    EXPECT_GT(LargestMove(standing, Skin(*hero_)), 0.5F);
    EXPECT_EQ(CountMisplaced(standing, Skin(*hero_)), 0);
  }
}

TEST_F(CharacterTest, RepeatsTheSkeletonThatItsBonesAreLinkedTo) {
  Load();
  const std::vector<CVector3> standing = Skin(*hero_);
  const auto person = LoadSkeletonTemplate(SkeletonTemplate::kSkeleton);
  for (const auto& bone : person->GetBones()) {
    // The hip stays unlinked here, as only the turn of the forearm is of interest. The tests of
    // standing on the floor link it too, because it carries the height.
    if (bone->code > kHip) bone->AttachBone(Bone(bone->code));
  }
  TurnToFront(*person->GetBones().FindByCode(kLeftForearm));
  RetargetFrom(*person);
  // The places are those for a forearm turned by hand, so repeating the person must give the same
  // result as turning the bone itself.
  EXPECT_EQ(CountMisplaced(standing, Skin(*hero_)), 0);
}

TEST_F(CharacterTest, StandsOnTheFloorAndOnAStageWhateverItsBuildAndShoes) {
  const struct {
    float performers_legs;  // beside usual ones
    float shoes;
  } cases[] = {{1, 1}, {1.7F, 1}, {0.6F, 1}, {1.4F, 4}};
  for (const auto& [performers_legs, shoes] : cases) {
    Load();
    // The ankle's height must come out as for straight legs, although the shin is bent by one
    // radian when the feet change their shape.
    Bone(kLeftShin).SetRotation(QuaternionFromAxis({1, 0, 0}, 1));  // while he gets his shoes
    for (const SegmentCode code : {kLeftFoot, kRightFoot}) Bone(code).SetShapeScale({1, 1, shoes});
    const auto person = LoadSkeletonTemplate(SkeletonTemplate::kSkeleton);
    for (const SegmentCode code : {kLeftThigh, kLeftShin, kRightThigh, kRightShin}) {
      CBone2& bone = BoneOf(*person, code);
      bone.SetLength(bone.GetLength() * performers_legs);
    }
    for (const auto& bone : person->GetBones()) {
      if (bone->code >= kHip) bone->AttachBone(Bone(bone->code));
    }
    // The unscaled round has to come first: the character is loaded once for each case, and
    // bringing him to the performer's size stays in force.
    for (const bool aligned : {false, true}) {
      if (aligned) hero_->ScaleToReferenceSize(person->GetReferenceSize());
      hero_->SetRetargetScaled(aligned);
      // All places shrink with his legs, unless he was brought to the performer's size.
      const float room = aligned ? 1 : hero_->GetLegLength() / person->GetLegLength();
      const struct {
        float bent;
        float stage;
      } poses[] = {{0, 0}, {0.7F, 0}, {0, 0.5F}, {0.7F, 0.5F}};
      for (const auto& [bent, stage] : poses) {
        SCOPED_TRACE(Format("legs %g, aligned %d, bent %g, on a stage of %g", performers_legs,
                            aligned, bent, stage));
        // The hip is moved from where it stands, so without this each pose would add to the one
        // before.
        person->ResetToReference();
        for (const SegmentCode code : {kLeftThigh, kRightThigh}) {
          CBone2& thigh = BoneOf(*person, code);
          CBone2& shin = *thigh.GetFirstChild();
          // The three turns add up to nothing: with 0.7, the thigh is at -0.7, the shin at -0.7 +
          // 1.4 = 0.7 and the foot at 0. The knees bend while the soles stay level.
          thigh.SetRotation(QuaternionFromAxis({1, 0, 0}, -bent));
          shin.SetRotation(QuaternionFromAxis({1, 0, 0}, 2 * bent));
          shin.GetFirstChild()->SetRotation(QuaternionFromAxis({1, 0, 0}, -bent));
        }
        constexpr float kAnkle = 0.076F;  // above the floor
        // How far the bent legs have drawn the ankle up. The hip sinks by as much, so that the
        // feet meet the stage: an ankle at 0.276 is lifted by 0.2, and for a stage of 0.5 the hip
        // rises by only 0.3. An ankle below its usual height makes this negative and raises him.
        const float lifted = BoneOf(*person, kLeftFoot).GetWorldPosition().y - kAnkle;
        CBone2& hip = *person->GetRootBone();
        hip.SetPosePosition(hip.GetWorldPosition() + CVector3{3, stage - lifted, -2});
        RetargetFrom(*person);
        // The lowest vertex of the whole mesh is compared, not a bone, so the shape of the shoes
        // counts. Two centimetres are allowed.
        EXPECT_NEAR(std::ranges::min(Skin(*hero_), {}, &CVector3::y).y, stage * room, 0.02F);
      }
    }
  }
}

TEST_F(CharacterTest, StandsOnTheFloorAlsoWhileItsMeshIsMissing) {
  Load(kMoreFrames);
  const float ankle = Bone(kLeftFoot).GetWorldPosition().y;
  // Neither the folder nor the file name exists, so a search beside the model finds nothing
  // either.
  hero_->mesh_path = "D:\\gone\\Gone.x";
  WriteModelFile(folder_ / "hero.skl", {"", "", hero_});
  hero_ = Reopen(folder_ / "hero.skl");
  ASSERT_EQ(hero_->GetMesh(), nullptr);
  const auto person = LoadSkeletonTemplate(SkeletonTemplate::kSkeleton);
  // With the hip alone linked, the legs keep their reference pose, and the foot's height shows
  // where the hip was put.
  person->GetRootBone()->AttachBone(Bone(kHip));
  RetargetFrom(*person);
  EXPECT_NEAR(Bone(kLeftFoot).GetWorldPosition().y, ankle, 0.05F);
}

TEST_F(CharacterTest, KeepsItsLookWhenItsPoseBecomesTheReference) {
  Load();
  hero_->SetScale(0.5F);
  TurnToFront(Bone(kLeftForearm));
  Bone(kHead).SetShapeScale({2, 2, 2});
  const std::vector<CVector3> before = Skin(*hero_);
  // At scale 0.5 he is 0.9 high with the head's joint at 0.79. The 0.11 above it is doubled, which
  // makes 1.01.
  EXPECT_NEAR(std::ranges::max(before, {}, &CVector3::y).y, 0.79F + 2 * 0.11F, kTolerance);
  hero_->CaptureReferencePose();
  // Without the capture, this reset would straighten the forearm again and the comparison would
  // fail.
  hero_->ResetToReference();
  EXPECT_LT(LargestMove(before, Skin(*hero_)), kTolerance);
}

TEST_F(CharacterTest, IsStoredWholeAlsoWhileItsMeshIsMissing) {
  Load();
  hero_->SetName("Käse");
  hero_->SetScale(1.25F);
  TurnToFront(Bone(kLeftForearm));
  hero_->CaptureReferencePose();
  Bone(kChest).SetShapeScale({1, 2, 3});
  // The folder is gone but the file name is right, so the mesh can be found again where it lies
  // beside the model.
  hero_->mesh_path = "D:\\gone\\Hero.x";
  WriteModelFile(folder_ / "hero.skl", {"", "", hero_});

  // Here the model lies without its mesh, and what is written from it must still match the first
  // file byte for byte: nothing may depend on the mesh being there.
  const TestFolder elsewhere;
  std::filesystem::copy(folder_ / "hero.skl", elsewhere.path());
  const auto without_mesh = Reopen(elsewhere / "hero.skl");
  EXPECT_EQ(without_mesh->GetMesh(), nullptr);
  WriteModelFile(folder_ / "again.skl", {"", "", without_mesh});
  EXPECT_EQ(ContentOf(folder_ / "again.skl"), ContentOf(folder_ / "hero.skl"));

  // The second file was written into the mesh's folder, so this time the mesh is found, and the
  // path follows it.
  const auto beside_mesh = Reopen(folder_ / "again.skl");
  EXPECT_EQ(beside_mesh->GetName(), "Käse");
  EXPECT_EQ(beside_mesh->mesh_path, folder_ / "Hero.x");
  // The head is the fifth bone, at place 4, and the label takes the next.
  EXPECT_EQ(beside_mesh->label_bone, 5);
  EXPECT_LT(LargestMove(Skin(*hero_), Skin(*beside_mesh)), kTolerance);
}

// As it may be that today's program knows more names than the one that stored it.
TEST_F(CharacterTest, IsStoredWithTheBonesThatItHadWhateverTheirNamesMeanToday) {
  const std::string mesh = ContentOf(WriteCharacter(folder_.path(), 1));
  const auto replace = [](std::string text, const std::string& from, const std::string& to) {
    // The search goes on from the place just replaced, so the new text must not begin with the old
    // one, or this would never end.
    for (size_t i = 0; (i = text.find(from, i)) != std::string::npos;) {
      text.replace(i, from.size(), to);
    }
    return text;
  };
  WriteContent(folder_ / "Hero.x", replace(mesh, "_Thigh", "_Whigh"));
  hero_ = std::make_shared<CSkinnedMesh>();
  hero_->LoadFromFile(folder_ / "Hero.x");
  // With the thighs unknown no segment is recognised at all, so the other bones lose their codes
  // too.
  EXPECT_EQ(hero_->GetBone(3)->code, kUnknown);
  hero_->GetBone(8)->SetRotation(QuaternionFromAxis({0, 1, 0}, 1));
  hero_->CaptureReferencePose();
  WriteModelFile(folder_ / "hero.skl", {"", "", hero_});

  // Now the mesh has its proper names again, and the stored bones get them as well, while their
  // stored codes still say unknown. Recognising the names afresh would give other bones than those
  // stored.
  WriteContent(folder_ / "Hero.x", mesh);
  WriteContent(folder_ / "hero.skl",
               replace(ContentOf(folder_ / "hero.skl"), {"_\0W", 3}, {"_\0T", 3}));
  EXPECT_LT(LargestMove(Skin(*hero_), Skin(*Reopen(folder_ / "hero.skl"))), kTolerance);
}

TEST_F(CharacterTest, IsAsTallAsAPersonWhateverItsFramesMakeOfTheMesh) {
  WriteContent(folder_ / "hero.x",
               "xof 0303txt 0032\n"
               "Frame Turned { FrameTransformMatrix {"
               " 2.5,0.0,0.0,0.0, 0.0,0.0,2.5,0.0, 0.0,2.5,0.0,0.0, 0.0,0.0,0.0,1.0;; }\n"
               " Mesh { 3; 0.0;0.0;0.0;, 0.0;9.0;90.0;, 9.0;0.0;0.0;; 1; 3;0,1,2;;\n"
               "  MeshNormals { 1; 0.0;0.0;-1.0;; 1; 3;0,0,0;; } } }\n");
  hero_ = std::make_shared<CSkinnedMesh>();
  hero_->LoadFromFile(folder_ / "hero.x");
  const auto expect_highest_at = [&](const CVector3& place) {
    const CVector3 highest = std::ranges::max(Skin(*hero_), {}, &CVector3::y);
    EXPECT_LT(Distance(highest, place), kTolerance * place.y) << highest.y;
  };
  // The frame swaps y and z and enlarges by 2.5, so the vertex (0, 9, 90) lands at (0, 225, 22.5).
  // His height of 1.8 is then reached with a factor of 0.008, which leaves 0.18 for z.
  expect_highest_at({0, 1.8F, 0.18F});

  hero_->SetScale(1);  // as it was stored by versions that measured the mesh alone
  WriteModelFile(folder_ / "hero.skl", {"", "", hero_});
  hero_ = Reopen(folder_ / "hero.skl");
  // The mesh alone is 9 high, which gives a factor of 0.2. With a scale of 1 nothing makes up for
  // the frame: 225 * 0.2 is 45 and 22.5 * 0.2 is 4.5.
  expect_highest_at({0, 45, 4.5F});
}

const std::string kFileHead = "xof 0303txt 0032\n";

// A metre high, where the character has 0.9.
std::string Wall(const char* name = "Only") {
  // The head of the file is cut off, so that the piece can be put into the middle of another file.
  std::string wall = TriangleFile().substr(kFileHead.size());
  return wall.replace(wall.find("Only"), 4, name);
}

// Bent by the head, and named like one. Another mesh hangs on its frame.
std::string Mask() {
  std::string mask = Wall("head_mask");
  // The weights go inside the mesh, before its closing brace. The last brace left is the frame's,
  // and the strap is put before that one to hang on the frame.
  mask.insert(mask.rfind("}\n}"),
              "SkinWeights { \"Head\"; 3; 0, 1, 2; 1.0, 1.0, 1.0;\n"
              "0.05,0.0,0.0,0.0, 0.0,0.05,0.0,0.0, 0.0,0.0,0.05,0.0, 0.0,0.0,0.0,1.0;; }\n");
  return mask.insert(mask.rfind('}'), Wall("Strap"));
}

TEST_F(CharacterTest, HasTheHeightAndTheBonesOfItsBodyWhateverElseIsInItsFile) {
  const struct {
    const char* frame;
    float neck;  // to the top of the head, beside his height
  } cases[] = {{"Frame LHand {\n", 0.11F / 0.9F}, {"Frame Head {\n", 1 / 1.79F}};
  for (const auto& [frame, neck] : cases) {
    SCOPED_TRACE(frame);
    std::string mesh = ContentOf(WriteCharacter(folder_.path()));
    mesh.insert(mesh.find(frame) + std::strlen(frame), Wall("Spear"));
    // These stand before the body in the file, and yet the hip must become the first bone, and the
    // chest and the mask must not pass for parts of the body.
    mesh.insert(kFileHead.size(), Wall() + Wall("TreasureChest") + Mask());
    WriteContent(folder_ / "Hero.x", mesh);
    hero_ = std::make_shared<CSkinnedMesh>();
    hero_->LoadFromFile(folder_ / "Hero.x");
    EXPECT_EQ(hero_->GetBone(0), &Bone(kHip)) << "from which its motion is exported";
    EXPECT_EQ(Bone(kHead).GetParent(), &Bone(kNeck));
    EXPECT_NEAR(Bone(kHead).GetWorldPosition().y, 1.8F * (1 - neck), kTolerance);

    WriteModelFile(folder_ / "hero.skl", {"", "", hero_});
    const auto reopened = Reopen(folder_ / "hero.skl");
    EXPECT_EQ(reopened->label_bone, 5);
    // Both get the same turn, since a bone bound to the wrong frame would show only once it moves.
    TurnToFront(Bone(kLeftForearm));
    TurnToFront(BoneOf(*reopened, kLeftForearm));
    EXPECT_LT(LargestMove(Skin(*hero_), Skin(*reopened)), kTolerance);
  }
}

// A stiff piece of a metre stands on the hip, and only the mask bends.
TEST_F(CharacterTest, IsAsTallAsAPersonAlsoIfOnlyAPartOfItBends) {
  for (const char* thigh : {"LThigh", "Joint"}) {  // without which no name is known
    SCOPED_TRACE(thigh);
    std::string mesh = ContentOf(WriteCharacter(folder_.path()));
    // Takes away the skin of the body, so that the mask is the only mesh left with weights.
    mesh.erase(mesh.find("Frame Suit"));
    mesh.replace(mesh.find("LThigh"), 6, thigh);
    mesh.insert(mesh.find("Frame Ab"), Wall("Piece"));
    // The frame opened here encloses the whole scene, and the brace added on writing closes it.
    mesh.insert(kFileHead.size(), "Frame Scene {\n" + Wall() + Wall("TreasureChest") + Mask());
    WriteContent(folder_ / "Hero.x", mesh + "}\n");
    hero_ = std::make_shared<CSkinnedMesh>();
    hero_->LoadFromFile(folder_ / "Hero.x");
    // Sought by name, because in the second round no bone has a code. The piece makes the height
    // 1, so the factor is 1.8 and the head's joint stands at 1.422.
    const auto head = std::ranges::find(hero_->GetBones(), "Head", &CBone2::GetName);
    EXPECT_NEAR((*head)->GetWorldPosition().y, 1.8F * 0.79F, kTolerance);
  }
}

TEST_F(CharacterTest, RefusesADamagedRecord) {
  hero_ = std::make_shared<CSkinnedMesh>();
  hero_->AddBone(std::make_shared<CBone2>(1, "a"), nullptr);
  WriteModelFile(folder_ / "hero.skl", {"", "", hero_});
  const std::string whole = ContentOf(folder_ / "hero.skl");
  // Counted from the end, where the only bone lies: 39 fields of four bytes and six bytes for the
  // name "a", with the four bytes of the count before them.
  const size_t count = whole.size() - (39 * 4 + 6) - 4;
  // Behind the count come four bytes of id and six of name.
  const size_t parent = count + 4 + 4 + 6;
  // The whole file must open, or the refusals below would prove nothing.
  ASSERT_EQ(Reopen(folder_ / "hero.skl")->GetBoneCount(), 1);
  // In turn: the last byte is missing, the count becomes more than a thousand million, and the
  // parent is a bone 9 that doesn't exist.
  for (const std::string& damaged :
       {whole.substr(0, whole.size() - 1), std::string(whole).replace(count + 3, 1, "\x77"),
        std::string(whole).replace(parent, 1, "\x09")}) {
    WriteContent(folder_ / "hero.skl", damaged);
    EXPECT_THROW(Reopen(folder_ / "hero.skl"), ArchiveError);
  }
}

TEST_F(CharacterTest, NeedsNormalsButNoKnownNames) {
  CSkinnedMesh prop;
  WriteContent(folder_ / "prop.x", TriangleFile(false));
  EXPECT_THROW(prop.LoadFromFile(folder_ / "prop.x"), ArchiveError);
  WriteContent(folder_ / "prop.x", TriangleFile());
  // The same object is used after the refusal, which must have left it as new.
  prop.LoadFromFile(folder_ / "prop.x");
  EXPECT_EQ(prop.GetBone(0)->code, kUnknown);
  EXPECT_FALSE(prop.IsRigidBody()) << "it is saved as a character";
  prop.GetBone(0)->Translate({1, 0, 0});
  // The triangle's top is brought from 1 to 1.8 and goes along with the bone, one metre to the
  // side.
  EXPECT_THAT(Skin(prop), testing::Contains(CVector3{1, 1.8F, 0}));

  // 17 is the length of the file's first line, behind which the two outer frames are opened. The
  // bones are then crane, jib and triangle, at places 0 to 2.
  WriteContent(folder_ / "prop.x",
               TriangleFile().insert(17, "Frame Crane {\nFrame Jib {\n") + "}}");
  CSkinnedMesh crane;
  crane.LoadFromFile(folder_ / "prop.x");
  EXPECT_EQ(crane.GetBone(2)->GetParent(), crane.GetBone(1)) << "each hangs on the one above";
}

TEST(RecogniseSegments, NeedsEveryPartButThePlainSchemesToes) {
  std::vector<MeshFrame> frames;
  for (const char* name :
       {"Root",      "HeadEnd", "Hip",   "Ab",    "Chest",     "Neck",  "HEAD",
        "LShoulder", "LUArm",   "LFArm", "LHand", "RShoulder", "RUArm", "RFArm",
        "RHand",     "LThigh",  "LShin", "LFoot", "RThigh",    "RShin", "RFoot"}) {
    frames.push_back({name, -1, {}});
  }
  const std::vector<SegmentCode> codes = RecogniseSegments(frames);
  EXPECT_EQ(codes[0], kNone);
  EXPECT_EQ(codes[1], kHead);
  EXPECT_EQ(codes[6], kHead);
  EXPECT_EQ(codes.back(), kRightFoot);
  // Without the right foot a needed part is missing, and then even the names that were known
  // before give nothing.
  frames.pop_back();
  EXPECT_THAT(RecogniseSegments(frames), testing::Each(kUnknown));
}

// What tools write, and other frames that characters have.
TEST(RecogniseSegments, KnowsNamesInAnyCaseButNoneInTheMiddleOfAWord) {
  // Gives the codes as text, one for each name with a space after it, so that a failure shows the
  // whole row.
  const auto recognise = [](const std::string& names) {
    std::vector<MeshFrame> frames;
    std::istringstream stream(names);
    for (std::string name; stream >> name;) frames.push_back({name, -1, {}});
    std::string found;
    for (const SegmentCode code : RecogniseSegments(frames)) {
      found += Format("%d ", static_cast<int>(code));
    }
    return found;
  };
  const std::string biped =
      "Bip01 Bip01_Footsteps Bip01_Pelvis Bip01_Spine Bip01_Spine1 Bip01_Spine2 Bip01_Neck "
      "Bip01_Head Bip01_L_Clavicle Bip01_L_UpperArm Bip01_L_Forearm Bip01_L_ForeTwist Bip01_L_Hand "
      "Bip01_R_Clavicle Bip01_R_UpperArm Bip01_R_Forearm Bip01_R_Hand Bip01_L_Thigh Bip01_L_Calf "
      "Bip01_L_Foot Bip01_L_Toe0 Bip01_R_Thigh Bip01_R_Calf Bip01_R_Foot Bip01_R_Toe0 Necklace";
  // Several frames may share a segment: the first two spines are both the abdomen, 2, and the
  // third is the chest, 3. The twist bone and the necklace get 0 although they begin like a
  // forearm and a neck.
  const std::string codes = "0 0 1 2 2 3 4 5 6 7 8 0 9 10 11 12 13 14 15 16 17 18 19 20 21 0 ";
  EXPECT_EQ(recognise(biped), codes);
  std::string lower = biped;
  for (char& letter : lower) letter = static_cast<char>(std::tolower(letter));
  EXPECT_EQ(recognise(lower), codes);

  // The right side comes first here, so its codes 10 to 13 stand before 6 to 9. "otherHand",
  // "underfoot" and "smallToe" contain "rHand", "rfoot" and "lToe", but inside a word, and must
  // stay 0.
  EXPECT_EQ(recognise("BODY hip abdomen chest neck head rCollar rShldr rForearm rHand lCollar "
                      "lShldr lForearm lHand rThigh rShin rFoot rToe lThigh lShin lFoot lToe "
                      "hipEnd HIP_2 whip otherHand underfoot smallToe"),
            "0 1 2 3 4 5 10 11 12 13 6 7 8 9 18 19 20 21 14 15 16 17 1 1 0 0 0 0 ");
  // "cable" holds the "ab" of this scheme in its middle and gets 0, while "LHipJoint" counts as a
  // second hip.
  EXPECT_EQ(recognise("hip ab chest neck head lshoulder luarm lfarm lhand rshoulder ruarm rfarm "
                      "rhand lthigh lshin lfoot ltoes rthigh rshin rfoot rtoes LHipJoint cable"),
            "1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 1 0 ");
}

}  // namespace
