#include "workstation/document/fbx/fbx_writer.h"

#include <gmock/gmock.h>

#include <sstream>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/document/testing/fbx_for_tests.h"
#include "workstation/document/testing/takes_3d_for_tests.h"
#include "workstation/tracking/tracker.h"

namespace {

class FbxExport : public DocumentTest {
 protected:
  // All takes and models at 100 frames a second, unless the options are changed.
  void Export(const std::function<void(CMoCapArchive&)>& change = [](auto&) {}) {
    SafeFile file(path_);
    CMoCapArchive archive(file);
    change(archive);
    document_->Serialize(archive);
    file.Commit();
  }
  std::string Ask(const std::string& statements) const { return AskFbxReader(path_, statements); }
  static std::shared_ptr<CSkeleton2> AddModel(const std::string& name, SkeletonTemplate id) {
    auto model = LoadSkeletonTemplate(id);
    model->SetName(name);
    DocAddSkeleton(model);
    return model;
  }

  const std::string path_ = folder_ / "take.fbx";
};

TEST_F(FbxExport, MarkerCurvesBeginWithAZeroKeyAndCountFromTheTimecode) {
  C3DTrackStreamArray& takes = AddRisingTake("walk", 100, 100);
  const std::string question = R"(
for marker in "123":
    keys = fbx.curve("walk", "Model::C3D:Prop_M" + marker, "T", "X")
    print(len(keys), keys[0], keys[1], keys[-1], {value for _, value in keys[1:]})
print(fbx.root.one("Definitions").one("Count").values, fbx.root.one("Version5").one("Settings").one("TimeFormat").values,
      [time / UNITS_PER_SECOND for time in fbx.takes["walk"].one("LocalTime").values])
)";
  Export();
  std::string curve = "100 (0.01, 0) (0.02, -25.0) (1.0, -25.0) {-25.0}\n";
  EXPECT_EQ(Ask(question), curve + curve + curve + "[4] [1] [0.0, 0.99]\n");

  takes.SetFrameTimecode(0, {.timeCodeWord = 0x01000000, .valid = true});
  Export();
  curve = "100 (0.01, 0) (3600.02, -25.0) (3601.0, -25.0) {-25.0}\n";
  EXPECT_EQ(Ask(question), curve + curve + curve + "[4] [0] [3600.0, 3600.99]\n");
}

TEST_F(FbxExport, SamplesTheChosenFramesAtTheChosenRate) {
  C3DTrackStreamArray& takes = AddRisingTake("walk", 121, 120, 2);
  for (const int frame : {12, 13}) takes.GetTrackStream(0)->ReplaceAt(frame, {});
  const struct {
    int rate, first, end;
    const char* expected;  // the number of samples, then z of the first, second and last
  } cases[] = {
      {100, 0, -1, "100 0.0 0.12 11.88\n"}, {50, 60, 97, "15 6.0 6.24 9.36\n"},
      {120, 1, 8, "6 0.1 0.2 0.6\n"},     // whose span is a little less than 6 / 120 in floats
      {240, 13, 16, "4 1.4 1.4 1.45\n"},  // at the edge of a gap the one sample counts
      {240, 12, 15, "4 0.0 0.0 1.4\n"},
  };
  for (const auto& one : cases) {
    Export([&](CMoCapArchive& archive) {
      archive.fbx_take = 0;
      archive.export_frame_rate = one.rate;
      archive.export_first_frame = one.first;
      archive.export_end_frame = one.end;
    });
    EXPECT_EQ(Ask(R"(
z = [value for _, value in fbx.curve("walk", "Model::C3D:Prop_M1", "T", "Z")[1:]]
raw = next(node for node in fbx.root.walk() if node.name == "RawSegs").values
assert raw[3] == len(z) and raw[6:4 + 3 * len(z):3] == z
print(len(z), z[0], z[1], z[-1]))"),
              one.expected);
  }

  for (const int marker : {0, 1}) takes.GetTrackStream(marker)->ReplaceAt(120, {});
  Export();
  EXPECT_EQ(Ask(R"(print(len(fbx.curve("walk", "Model::C3D:Prop_M2", "T", "Y"))))"), "101\n")
      << "a take whose last frame is empty";
}

TEST_F(FbxExport, HoldsAllTakesAndTheMarkersOfTheFirstUnderNamesThatCanBeRead) {
  C3DTrackStreamArray& takes = AddRisingTake("\"Käse\"\n", 6, 100, 6);
  takes.GetTrackStream(0)->SetMarkerName(std::string(200, 'x'));
  takes.SaveTake(-1, folder_ / "first.pt3");
  AddRisingTake("second", 8, 100, 2).SaveTake(-1, folder_ / "second.pt3");
  Export();
  EXPECT_EQ(Ask(R"(
print([(name, len(take.all("Model"))) for name, take in fbx.takes.items()], fbx.root.one("Takes").one("Current").values)
print(len(fbx.objects), max(map(len, fbx.objects)) - len("Model::C3D:"))
root, marker = fbx.objects["Model::C3D:optical"], fbx.objects["Model::C3D:Prop_M6"]
print(len(root.properties()), len(marker.properties()), marker.properties()["Lcl Translation"], len(root.one("MARKERS").values))
print([take.one("RawSegs").values[0] for take in fbx.root.one("Relations").one("Model", "Model::C3D:optical").one("OpticalTakes").children]))"),
            "[('_Käse__', 7), ('second', 3)] ['_Käse__']\n7 99\n85 93 [-25.0, 600.0, 0.0] 229\n"
            "[6, 2]\n");
  EXPECT_EQ(takes.GetCurrentTake(), 1);

  const std::string text = ContentOf(path_);
  EXPECT_THAT(text, testing::StartsWith("; FBX 6.0.0 project file\r\n"));
  EXPECT_THAT(text, testing::EndsWith("\r\n    }\r\n}\r\n"));
  EXPECT_THAT(text, testing::HasSubstr("Prop_M6\"\r\n        \r\n        MODELRIGIDBODIES: \r\n"));
  EXPECT_THAT(text, testing::HasSubstr("1847446320,0.200,U,a,n\r\n" + std::string(29, ' ') +
                                       ",2309307900,0.300,U,a,n,"));
}

TEST_F(FbxExport, FitsTheActorToTheSkeletonAndKeepsItsArmsUncrossed) {
  const auto skeleton = AddModel("Anna", SkeletonTemplate::kSkeleton);
  const std::string question = R"(
actor = fbx.objects["Constraint::Actor"]
scales = [node.values for node in actor.all("NODESCALE")]
places = [node.values[12:15] for node in actor.one("SKELETONSTATE").children[1:]]
print(sum(node.values[1] == "Null" for node in fbx.objects.values()), actor.one("ACTIVE").values, len(scales), len(places))
print({tuple(scales[joint]) for joint in (1, 2, 3, 5, 6, 7, 11, 12, 13, 15, 16, 17)} == {(1, 1, 1)}, scales[13])
print(places[14][0], places[18][0], places[2][1], places[20][1], fbx.root.one("Takes").one("Current").values))";
  skeleton->GetBone(7)->SetRotation(QuaternionFromAxis({0, 0, 1}, 0.5F));
  Export();
  EXPECT_EQ(Ask(question), "24 [0] 21 21\nTrue [1.0, 1.0, 1.0]\n71.4 -71.4 50.9 156.8 ['']\n");

  skeleton->SetScale(0.5F);
  Export();
  EXPECT_EQ(Ask(question), "24 [0] 21 21\nFalse [0.5, 1.0, 1.0]\n35.7 -35.7 25.45 78.4 ['']\n");
}

TEST_F(FbxExport, NumbersOnlyBodiesAsActorsAndGivesAFaceOneNull) {
  AddModel("Anna", SkeletonTemplate::kSkeleton);
  AddModel("Prop", SkeletonTemplate::kRigidBody);
  AddModel("Ben", SkeletonTemplate::kSkeletonWithToes);
  AddModel("Face", SkeletonTemplate::kFace23Markers);
  const std::string question = R"(
from collections import Counter
print([name for name in fbx.objects if not name.endswith("Null")])
print(dict(Counter(name.split(":")[2] for name in fbx.objects if name.endswith("Null"))))
print([node.values[0] for node in fbx.root.walk() if node.name == "ACTOR"],
      [fbx.parent_of(name) for name in fbx.objects if name.startswith("MarkerSet")]))";
  Export();
  EXPECT_EQ(Ask(question),
            "['MarkerSet::MarkerSet', 'MarkerSet::MarkerSet 2', 'Constraint::Actor', "
            "'Constraint::Actor 2']\n{'Anna': 24, 'Prop': 1, 'Ben': 26, 'Face': 1}\n"
            "['Constraint::Actor', 'Constraint::Actor 2'] "
            "['Constraint::Actor', 'Constraint::Actor 2']\n");

  Export([](CMoCapArchive& archive) { archive.fbx_skeleton = 3; });
  EXPECT_EQ(Ask(question), "[]\n{'Face': 1}\n[] []\n");

  const std::string older = ContentOf(path_);
  EXPECT_THROW(Export([](auto& archive) { archive.fbx_skeleton = 1; }), ArchiveDataError);
  EXPECT_THROW(Export([](auto& archive) { archive.fbx_export_skeletons = false; }),
               ArchiveDataError);
  EXPECT_THROW(document_->LoadFile(path_), ArchiveDataError);
  EXPECT_TRUE(ContentOf(path_) == older);
}

TEST_F(FbxExport, MovesTheAnkleMarkerToTheFootOnRequest) {
  const auto skeleton = AddModel("Anna", SkeletonTemplate::kSkeletonWithToes);
  const auto wear = [&](const char* name, int bone, const CVector3& offset) {
    CBone2* const wearer = skeleton->GetBone(bone);
    skeleton->AddMarker(std::make_shared<CBoneMarker>(name, wearer, offset), wearer);
  };
  wear("Knee", 17, {-0.05F, 0, 0});
  wear("Ankle", 17, {-0.03F, -0.4F, 0});
  skeleton->GetBone(17)->SortMarkers();  // which a loaded skeleton hasn't been through
  wear("Heel", 18, {0, 0, -0.05F});
  wear("Toe", 24, {0.01F, 0, 0});
  wear("Top", 4, {0, 0.2F, 0});
  const CVector3 foot = skeleton->GetBone(18)->GetOffset();
  ASSERT_LT(Distance(foot, {0, -0.433F, -0.022F}), 1e-6F);
  AddDancingTake("dance", skeleton, 2, 100);
  const std::string question = R"(
slots = fbx.objects["MarkerSet::MarkerSet"].properties()
used = [name[:-5] for name, value in slots.items() if name.endswith(".Used") and value == [1]]
assert [(link[1], link[3]) for link in fbx.connections if link[0] == "OP"] == [
    ("Model::C3D:" + slots[slot + ".Name"][0], slot + ".Model") for slot in used]
assert len(slots) == 2 + 19 * 5 * 6
for slot in used:
    print(slot, *slots[slot + ".Name"], *(f"{value:g}" for value in slots[slot + ".TOffset"]), end="; "))";
  Export();
  EXPECT_EQ(Ask(question),
            "LeftKnee1 Anna_Knee 5 0 0; LeftKnee2 Anna_Ankle 3 -40 0; LeftAnkle1 Anna_Heel 0 0 -5; "
            "RightFoot1 Anna_Toe -1 0 0; Head1 Anna_Top 0 16 -2; ");
  Export([](CMoCapArchive& archive) { archive.fbx_ankle_marker_on_foot = true; });
  EXPECT_EQ(Ask(question),
            "LeftKnee1 Anna_Knee 5 0 0; LeftAnkle1 Anna_Heel 0 0 -5; LeftAnkle2 Anna_Ankle 3 3.3 "
            "2.2; RightFoot1 Anna_Toe -1 0 0; Head1 Anna_Top 0 16 -2; ");
}

TEST_F(FbxExport, NullsPutEachJointWhereItWasTrackedWhicheverDataIsActive) {
  const auto person = AddModel("Anna", SkeletonTemplate::kBody36Markers);
  AddDancingTake("dance", person, 41, 100).SetActive(false);
  Export();
  std::istringstream joints(Ask(R"(
import math
def place(name, key):
    point = [0, 0, 0]
    while name != SCENE:
        for axis, a, b in (("Z", 0, 1), ("X", 1, 2), ("Y", 2, 0)):
            angle = math.radians(fbx.value("dance", name, "R", axis, key))
            point[a], point[b] = (point[a] * math.cos(angle) - point[b] * math.sin(angle),
                                  point[a] * math.sin(angle) + point[b] * math.cos(angle))
        point = [part + fbx.value("dance", name, "T", axis, key) for part, axis in zip(point, "XYZ")]
        name = fbx.parent_of(name)
    return point
assert [time for time, _ in fbx.curve("dance", "Model::Anna:HipNull", "T", "Y")] == [key / 100 for key in range(40)]
for key in range(40):
    for name in fbx.objects:
        if name.endswith("Null"):
            print(*place(name, key)))"));
  for (int frame = 0; frame < 40; ++frame) {
    GetTracker().SolveSkeletonsAtFrame(frame, 2);
    ASSERT_GT(person->GetRootBone()->GetSolvedCount(), 0);
    for (const auto& bone : person->GetBones()) {
      CVector3 place;
      ASSERT_TRUE(joints >> place.x >> place.y >> place.z);
      ASSERT_LT(Distance(CVector3{-place.x, place.y, place.z} / 100, bone->GetWorldPosition()),
                0.001F)
          << bone->GetName() << " in frame " << frame;
    }
  }

  const auto fail_while_sampling = [](CMoCapArchive& archive) {
    archive.export_progress = [](double) {
      if (GetTracker().IsPaused()) throw ExportStopped();
    };
  };
  EXPECT_THROW(Export(fail_while_sampling), ExportStopped);
  EXPECT_FALSE(GetTracker().IsPaused());
}

}  // namespace
