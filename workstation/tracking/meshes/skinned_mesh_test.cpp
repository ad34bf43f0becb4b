#include "workstation/tracking/meshes/skinned_mesh.h"

#include <gmock/gmock.h>

#include <fstream>
#include <numbers>

#include "workstation/base/archive.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/meshes/bone_names.h"
#include "workstation/tracking/meshes/testing/character_for_tests.h"
#include "workstation/tracking/solvers/retargeting.h"

namespace {

using enum SegmentCode;

class CharacterTest : public testing::Test {
 protected:
  static constexpr float kTolerance = 0.0001F;  // metres

  void Load(int scheme = 0) {
    hero_ = std::make_shared<CSkinnedMesh>();
    hero_->LoadFromFile(WriteCharacter(folder_.path(), scheme));
  }
  CBone2& Bone(SegmentCode code) { return *hero_->GetBones().FindByCode(code); }
  static void TurnToFront(CBone2& left_forearm) {
    left_forearm.SetRotation(QuaternionFromAxis({0, 1, 0}, std::numbers::pi_v<float> / 2));
  }

  static std::vector<CVector3> Skin(const CSkinnedMesh& character) {
    std::vector<CVector3> positions;
    std::vector<MeshVertex> vertices;
    for (const MeshPart& part : character.GetMesh()->parts) {
      SkinPart(part, character.UpdateFrames(), vertices);
      for (const MeshVertex& vertex : vertices) positions.push_back(vertex.position);
    }
    return positions;
  }
  static float LargestMove(const std::vector<CVector3>& from, const std::vector<CVector3>& to) {
    float largest = 0;
    for (size_t i = 0; i < from.size(); ++i)
      largest = std::max(largest, Distance(from[i], to.at(i)));
    return largest;
  }
  // How many vertices agree with no line of the script's calculation.
  int CountMisplaced(const std::vector<CVector3>& standing, const std::vector<CVector3>& turned) {
    std::vector<std::pair<CVector3, CVector3>> expected;
    std::ifstream lines(folder_ / "vertices.txt");
    for (CVector3 a, b; lines >> a.x >> a.y >> a.z >> b.x >> b.y >> b.z;)
      expected.emplace_back(a, b);
    int misplaced = 0;
    for (size_t i = 0; i < standing.size(); ++i) {
      misplaced += std::ranges::none_of(expected, [&](const auto& line) {
        return Distance(line.first, standing[i]) < kTolerance &&
               Distance(line.second, turned[i]) < kTolerance;
      });
    }
    return misplaced;
  }
  std::shared_ptr<CSkinnedMesh> Reopen(const std::string& path) {
    return std::dynamic_pointer_cast<CSkinnedMesh>(ReadModelFile(path).model);
  }

  TestFolder folder_;
  std::shared_ptr<CSkinnedMesh> hero_;
};

TEST_F(CharacterTest, StandsUndistortedAndBendsAsCalculatedInEveryNamingScheme) {
  for (const int scheme : {0, 1, 2}) {
    SCOPED_TRACE(scheme);
    Load(scheme);
    EXPECT_EQ(hero_->GetName(), "Hero");
    EXPECT_EQ(hero_->GetBoneCount(), scheme == 2 ? 23 : 21);  // only that one knows fingers
    EXPECT_EQ(Bone(kChest).GetParent(), &Bone(kAbdomen));
    EXPECT_EQ(Bone(kLeftToes).GetMirrorBone(), &Bone(kRightToes));
    EXPECT_LT(Distance(Bone(kLeftForearm).GetWorldPosition(), {-0.46F, 1.44F, 0}), kTolerance);

    const std::vector<CVector3> standing = Skin(*hero_);
    EXPECT_NEAR(std::ranges::max(standing, {}, &CVector3::y).y, 1.8F, kTolerance);
    TurnToFront(Bone(kLeftForearm));
    EXPECT_GT(LargestMove(standing, Skin(*hero_)), 0.5F);
    EXPECT_EQ(CountMisplaced(standing, Skin(*hero_)), 0);
  }
}

TEST_F(CharacterTest, RepeatsTheSkeletonThatItsBonesAreLinkedTo) {
  Load();
  const std::vector<CVector3> standing = Skin(*hero_);
  const auto person = LoadSkeletonTemplate(SkeletonTemplate::kSkeleton);
  for (const auto& bone : person->GetBones()) {
    if (bone->code > kHip) bone->AttachBone(Bone(bone->code));
  }
  TurnToFront(*person->GetBones().FindByCode(kLeftForearm));
  RetargetFrom(*person);
  EXPECT_EQ(CountMisplaced(standing, Skin(*hero_)), 0);
}

TEST_F(CharacterTest, KeepsItsLookWhenItsPoseBecomesTheReference) {
  Load();
  hero_->SetScale(0.5F);
  TurnToFront(Bone(kLeftForearm));
  Bone(kHead).SetShapeScale({2, 2, 2});
  const std::vector<CVector3> before = Skin(*hero_);
  EXPECT_NEAR(std::ranges::max(before, {}, &CVector3::y).y, 0.79F + 2 * 0.11F, kTolerance);
  hero_->CaptureReferencePose();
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
  hero_->mesh_path = "D:\\gone\\Hero.x";
  WriteModelFile(folder_ / "hero.skl", {"", "", hero_});

  const TestFolder elsewhere;
  std::filesystem::copy(folder_ / "hero.skl", elsewhere.path());
  const auto without_mesh = Reopen(elsewhere / "hero.skl");
  EXPECT_EQ(without_mesh->GetMesh(), nullptr);
  WriteModelFile(folder_ / "again.skl", {"", "", without_mesh});
  EXPECT_EQ(ContentOf(folder_ / "again.skl"), ContentOf(folder_ / "hero.skl"));

  const auto beside_mesh = Reopen(folder_ / "again.skl");
  EXPECT_EQ(beside_mesh->GetName(), "Käse");
  EXPECT_EQ(beside_mesh->mesh_path, folder_ / "Hero.x");
  EXPECT_EQ(beside_mesh->label_bone, 5);
  EXPECT_LT(LargestMove(Skin(*hero_), Skin(*beside_mesh)), kTolerance);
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
  expect_highest_at({0, 1.8F, 0.18F});

  hero_->SetScale(1);  // as it was stored by versions that measured the mesh alone
  WriteModelFile(folder_ / "hero.skl", {"", "", hero_});
  hero_ = Reopen(folder_ / "hero.skl");
  expect_highest_at({0, 45, 4.5F});
}

TEST_F(CharacterTest, RefusesADamagedRecord) {
  hero_ = std::make_shared<CSkinnedMesh>();
  hero_->AddBone(std::make_shared<CBone2>(1, "a"), nullptr);
  WriteModelFile(folder_ / "hero.skl", {"", "", hero_});
  const std::string whole = ContentOf(folder_ / "hero.skl");
  const size_t count = whole.size() - (39 * 4 + 6) - 4;
  const size_t parent = count + 4 + 4 + 6;
  ASSERT_EQ(Reopen(folder_ / "hero.skl")->GetBoneCount(), 1);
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
  prop.LoadFromFile(folder_ / "prop.x");
  EXPECT_EQ(prop.GetBone(0)->code, kUnknown);
  EXPECT_FALSE(prop.IsRigidBody()) << "it is saved as a character";
  prop.GetBone(0)->Translate({1, 0, 0});
  EXPECT_THAT(Skin(prop), testing::Contains(CVector3{1, 1.8F, 0}));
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
  frames.pop_back();
  EXPECT_THAT(RecogniseSegments(frames), testing::Each(kUnknown));
}

}  // namespace
