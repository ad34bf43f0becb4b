/*
 * Exports small synthetic documents to a file on disk, runs Python statements on that file through
 * a reader and compares what they print with the expected text. The takes move in a known way, so
 * that times and positions can be worked out by hand. One test reads the raw bytes as well, for
 * what a parser would hide, and another compares the nulls with what the tracker solves. Models
 * are added before the takes that show them, and options choose by index in the order of adding.
 */
#include "workstation/document/fbx/fbx_writer.h"

#include <gmock/gmock.h>

#include <sstream>
#include <tuple>

#include "workstation/base/safe_file.h"
#include "workstation/document/take_export.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/document/testing/fbx_for_tests.h"
#include "workstation/document/testing/takes_3d_for_tests.h"
#include "workstation/tracking/tracker.h"

namespace {

// Goes through WriteExport, the entrance for exports of any kind, so its checks are tested along
// with the writer.
class FbxExport : public DocumentTest {
 protected:
  // All takes and models, unless the options say otherwise.
  void Export(
      const FbxOptions& options = {}, const TakeSpan& span = {},
      const ExportProgress& progress = [](double) {}) {
    // The new file counts only once it is committed. If the export throws, Commit is skipped, the
    // older file stays, and remark_ keeps its former value.
    SafeFile file(path_);
    CArchive archive(file);
    ExportReport report{progress};
    WriteExport(archive, {.type = DataKind::kFbx, .span = span, .fbx = options}, report);
    file.Commit();
    remark_ = report.remark;
  }
  std::string Ask(const std::string& statements) const { return AskFbxReader(path_, statements); }
  // The document shares the model that is returned, so a test can still switch it off or scale it
  // between two exports.
  static std::shared_ptr<CSkeleton2> AddModel(const std::string& name, SkeletonTemplate id) {
    auto model = LoadSkeletonTemplate(id);
    model->SetName(name);
    DocAddSkeleton(model);
    return model;
  }

  const std::string path_ = folder_ / "take.fbx";
  std::string remark_;
};

TEST_F(FbxExport, EachFrameHasAKeyAtItsTimeCountedFromTheTimecode) {
  const std::string question = R"(
for marker in "123":
    keys = fbx.curve("walk", "Model::C3D:Prop_M" + marker, "T", "X")
    print(len(keys), keys[0], round(keys[1][0], 6), round(keys[-1][0], 6), {value for _, value in keys})
settings = fbx.root.one("Version5").one("Settings")
print(settings.one("FrameRate").values, settings.one("TimeFormat").values,
      [round(time / UNITS_PER_SECOND, 6) for time in fbx.takes["walk"].one("LocalTime").values])
)";
  // The last of 100 frames comes 99 periods after the first: 0.99 s at 100 frames a second, 0.825
  // s at 120. The second key is one period in, 1/120 being 0.008333.
  for (const auto& [rate, curve, settings] :
       {std::tuple(100, "100 (0.0, -25.0) 0.01 0.99 {-25.0}\n", "['100'] [1] [0.0, 0.99]\n"),
        {120, "100 (0.0, -25.0) 0.008333 0.825 {-25.0}\n", "['120'] [1] [0.0, 0.825]\n"}}) {
    AddRisingTake("walk", 100, rate);
    // Just the current take is exported, because the loop leaves several takes named "walk", and
    // the question asks for that name without a suffix.
    Export({.take = document_->Get3DTakes()->GetCurrentTake()});
    EXPECT_EQ(Ask(question), std::string(curve) + curve + curve + settings);
  }

  C3DTrackStreamArray& takes = AddRisingTake("walk", 100, 100);
  // The highest byte of the word holds the hours, so the take begins at 3600 s. A timecode on the
  // first frame is enough to shift the keys and to turn TimeFormat from 1 to 0.
  takes.SetFrameTimecode(0, {.timeCodeWord = 0x01000000, .valid = true});
  Export({.take = takes.GetCurrentTake()});
  const std::string curve = "100 (3600.0, -25.0) 3600.01 3600.99 {-25.0}\n";
  EXPECT_EQ(Ask(question), curve + curve + curve + "['100'] [0] [3600.0, 3600.99]\n");
  // Three markers and their root model.
  EXPECT_THAT(Ask(R"(print(fbx.root.one("Definitions").one("Count").values))"), "[4]\n");
}

TEST_F(FbxExport, BeginsWhenItsTimecodeSaysWhateverThatCounts) {
  C3DTrackStreamArray& takes = AddRisingTake("walk", 150, 100);
  // The rate here is that of the timecode, while the take itself stays at 100 frames a second.
  for (const int rate : {24, 25, 30}) {
    for (int frame = 0; frame < 150; ++frame) {
      // Counts timecode frames from 12 on. At rate 24, frame 50 gives 12 + 12 = 24, which carries
      // into the next second: the word is then 0x01000300.
      const int ticks = 12 + frame * rate / 100;
      // From the highest byte down, the word holds hours, minutes, seconds and frames. The first
      // one says 1 h, 2 s and 12 frames, hence 3602 + 12 / rate, which is 3602.5 at rate 24.
      const uint32_t word = 0x01000200 + (ticks / rate << 8) + ticks % rate;
      takes.SetFrameTimecode(frame, {.timeCodeWord = word, .valid = true});
    }
    Export({.take = takes.GetCurrentTake()});
    EXPECT_EQ(Ask(R"(print(round(fbx.curve("walk", "Model::C3D:Prop_M1", "T", "X")[0][0], 3)))"),
              Format("%g\n", 3602 + 12.0 / rate));
  }
}

TEST_F(FbxExport, SamplesTheChosenFramesAtTheChosenRate) {
  AddRisingTake("walk", 121, 120, 2);
  // Height z grows by 0.1 a frame, so it tells which moment was sampled. The span's end is
  // exclusive: 60 to 97 covers 36 periods of 1/120 s, thus 0.3 s, which at 50 a second makes 16
  // samples. The second lies at frame 62.4 and the last at 96. Without a rate the take's own
  // holds, as in the third case. The fourth samples between the frames.
  const struct {
    TakeSpan span;
    const char* expected;  // the number of samples, then z of the first, second and last
  } cases[] = {
      {{0, TakeSpan::kToTheEnd, 100}, "101 0.0 0.12 12.0\n"},
      {{60, 97, 50}, "16 6.0 6.24 9.6\n"},
      {{1, 8}, "7 0.1 0.2 0.7\n"},
      {{13, 16, 240}, "5 1.3 1.35 1.5\n"},
  };
  for (const auto& [span, expected] : cases) {
    Export({.take = 0}, span);
    // The raw data must agree with the curve: the same number of samples, the same z in every
    // third value, and a period equal to the distance of the first two keys.
    EXPECT_EQ(Ask(R"(
keys = fbx.curve("walk", "Model::C3D:Prop_M1", "T", "Z")
z = [value for _, value in keys]
raw = next(node for node in fbx.root.walk() if node.name == "RawSegs").values
assert raw[3] == len(z) and raw[6:4 + 3 * len(z):3] == z
assert abs(raw[2] / UNITS_PER_SECOND - keys[1][0] + keys[0][0]) < 1e-9
print(len(z), z[0], z[1], z[-1]))"),
              expected);
  }
}

TEST_F(FbxExport, AGapHasNeitherKeysNorRawData) {
  C3DTrackStreamArray& takes = AddRisingTake("walk", 10, 100, 3);
  // Leaves the second marker the frames 1 to 2, 4 to 5 and 8 to 9, which are the three segments
  // expected below, after the first marker's unbroken one. Its resting position comes from frame
  // 1, the first that it has, hence z 0.1. The third marker has no sample at all, yet is still
  // listed, with 0 segments.
  for (const int frame : {0, 3, 6, 7}) takes.GetTrackStream(1)->ReplaceAt(frame, {});
  takes.GetTrackStream(2)->ClearSamples();
  Export();
  EXPECT_EQ(Ask(R"(
print([round(time * 100) for time, _ in fbx.curve("walk", "Model::C3D:Prop_M2", "T", "Z")],
      fbx.objects["Model::C3D:Prop_M2"].properties()["Lcl Translation"], fbx.curve("walk", "Model::C3D:Prop_M3", "T", "Z"))
take = fbx.root.one("Relations").one("Model", "Model::C3D:optical").one("OpticalTakes").one("Take")
tick = take.one("Period").values[0]
print(take.one("RawSegs").values[0], take.one("Segs").values[0],
      [[start // tick, stop // tick] for start, stop in zip(take.one("Segs").values[2::6], take.one("Segs").values[3::6])],
      [marker.one("Segs").values for marker in take.one("Markers").all("Marker")]))"),
            "[1, 2, 4, 5, 8, 9] [-25.0, 200.0, 0.1] []\n"
            "4 4 [[0, 9], [1, 2], [4, 5], [8, 9]] [[1, 0], [3, 1, 2, 3], [0]]\n");
}

TEST_F(FbxExport, HoldsAllTakesAndTheMarkersOfTheFirstUnderNamesThatCanBeRead) {
  // Quotation marks and the line break turn into underscores, while the umlaut survives. The name
  // of 200 letters further down must be cut.
  C3DTrackStreamArray& takes = AddRisingTake("\"Käse\"\n", 6, 100, 6);
  takes.GetTrackStream(0)->SetMarkerName(std::string(200, 'x'));
  // The export makes one take current after another, so the edits have to be on disk before the
  // second take is added.
  takes.SaveTake(-1, folder_ / "first.pt3");
  AddRisingTake("second", 8, 100, 2).SaveTake(-1, folder_ / "second.pt3");
  Export();
  // The takes hold 6 and 2 markers plus the root, but just the first take's 7 models are declared
  // as objects.
  EXPECT_EQ(Ask(R"(
print([(name, len(take.all("Model"))) for name, take in fbx.takes.items()], fbx.root.one("Takes").one("Current").values)
print(len(fbx.objects), max(map(len, fbx.objects)) - len("Model::C3D:"))
root, marker = fbx.objects["Model::C3D:optical"], fbx.objects["Model::C3D:Prop_M6"]
print(len(root.properties()), len(marker.properties()), marker.properties()["Lcl Translation"], len(root.one("MARKERS").values))
print([take.one("RawSegs").values[0] for take in fbx.root.one("Relations").one("Model", "Model::C3D:optical").one("OpticalTakes").children]))"),
            "[('_Käse__', 7), ('second', 3)] ['_Käse__']\n7 99\n85 93 [-25.0, 600.0, 0.0] 229\n"
            "[6, 2]\n");
  // The last take to be written stays current.
  EXPECT_EQ(takes.GetCurrentTake(), 1);

  // The reader would accept other line breaks and layouts, so these are compared as text.
  const std::string text = ContentOf(path_);
  EXPECT_THAT(text, testing::StartsWith("; FBX 6.0.0 project file\r\n"));
  EXPECT_THAT(text, testing::EndsWith("\r\n    }\r\n}\r\n"));
  EXPECT_THAT(text, testing::HasSubstr("Prop_M6\"\r\n        \r\n        MODELRIGIDBODIES: \r\n"));
  // Raw data wrap in front of a comma, and the next line is indented by 29 spaces. The times are
  // those of frames 3 and 4, at 0.03 s and 0.04 s.
  EXPECT_THAT(text, testing::HasSubstr("1385584740,0.300,U,a,n\r\n" + std::string(29, ' ') +
                                       ",1847446320,0.400,U,a,n,"));
}

TEST_F(FbxExport, TellsPartsApartWhoseNamesTheFormatCantHold) {
  const auto first = AddModel("花子", SkeletonTemplate::kBody36Markers);
  const auto second = AddModel("太郎", SkeletonTemplate::kBody36Markers);
  // Both bones come out as "?", so the second null needs a suffix, and its parent must be the
  // first one rather than itself.
  for (const int bone : {1, 2}) second->GetBone(bone)->SetName("腰");
  AddDancingTake("踊り", second, 3, 100).SaveTake(-1, folder_ / "first.pt3");
  AddDancingTake("歩き", second, 3, 100);
  // The file's parts are connected by name, which the reader checks.
  Export({.skeleton = 1});
  EXPECT_EQ(Ask(R"(
slots = fbx.objects["MarkerSet::MarkerSet"].properties()
print(*{value[0][:4] for slot, value in slots.items() if slot.endswith(".Name") and value[0]},
      *{name[7:11] for name in fbx.objects if name.endswith("Null")}, *fbx.takes)
print(*(fbx.parent_of(f"Model::??_2:?Null{end}") for end in ("", "_2"))))"),
            "??_2 ??_2 ?? ??_2\nModel::??_2:HipNull Model::??_2:?Null\n");
  EXPECT_THAT(remark_, testing::HasSubstr("??_2"));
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
  // The rotation must not show in the file: the places are those of the reference pose, with both
  // sides equally far out, at 71.4 and -71.4.
  skeleton->GetBone(7)->SetRotation(QuaternionFromAxis({0, 0, 1}, 0.5F));
  // There is no take here, so the actor is written as inactive and the current take has an empty
  // name.
  Export();
  EXPECT_EQ(Ask(question), "24 [0] 21 21\nTrue [1.0, 1.0, 1.0]\n71.4 -71.4 50.9 156.8 ['']\n");

  // At half the size the places are halved as well, such as 156.8 to 78.4, and the scales no
  // longer are 1.
  skeleton->SetScale(0.5F);
  Export();
  EXPECT_EQ(Ask(question), "24 [0] 21 21\nFalse [0.5, 1.0, 1.0]\n35.7 -35.7 25.45 78.4 ['']\n");
}

TEST_F(FbxExport, NumbersOnlyBodiesAsActorsAndGivesAFaceOneNull) {
  // The prop stands between the two bodies, so an actor numbered by its index in the document
  // would show.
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

  // A face alone is enough for a file, though it has no actor.
  Export({.skeleton = 3});
  EXPECT_EQ(Ask(question), "[]\n{'Face': 1}\n[] []\n");

  // A prop alone, or no models at all, leaves nothing to write. That has to fail without harming
  // the file of the last export. Loading an FBX file is refused, too.
  const std::string older = ContentOf(path_);
  EXPECT_THROW(Export({.skeleton = 1}), ArchiveDataError);
  EXPECT_THROW(Export({.skeletons = false}), ArchiveDataError);
  EXPECT_THROW(document_->LoadFile(path_), ArchiveDataError);
  // Compared inside EXPECT_TRUE, so that a failure doesn't print both files.
  EXPECT_TRUE(ContentOf(path_) == older);
}

TEST_F(FbxExport, MovesTheAnkleMarkerToTheFootOnRequest) {
  const auto skeleton = AddModel("Anna", SkeletonTemplate::kSkeletonWithToes);
  // The marker is given to the skeleton and tied to its bone, with the offset in that bone's own
  // axes.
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
  // The expected offset on the foot follows from this one. The ankle marker is 0.4 below the knee
  // and the foot 0.433, which leaves 0.033 or 3.3 in the file's unit; in depth it is 0.022 or 2.2.
  // The file's x has the opposite sign, so -0.03 becomes 3.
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
  // Just the ankle marker changes its slot, from LeftKnee2 to LeftAnkle2. The others must keep
  // both slot and offset.
  Export({.ankle_marker_on_foot = true});
  EXPECT_EQ(Ask(question),
            "LeftKnee1 Anna_Knee 5 0 0; LeftAnkle1 Anna_Heel 0 0 -5; LeftAnkle2 Anna_Ankle 3 3.3 "
            "2.2; RightFoot1 Anna_Toe -1 0 0; Head1 Anna_Top 0 16 -2; ");
}

// Yesterday's skeleton beside today's.
TEST_F(FbxExport, WhoIsSwitchedOffHasAnActorButNoNullsThatWouldStandStill) {
  const auto person = AddModel("Anna", SkeletonTemplate::kBody36Markers);
  AddDancingTake("dance", person, 5, 100);
  // Added after the take was made, so the take has no trajectories of this one.
  const auto other = AddModel("Tuesday", SkeletonTemplate::kBody38Markers);
  const char* const question = R"(
print(*sorted({name.split(":")[2] for name in fbx.objects if name.endswith("Null")}),
      sum(name.startswith("Constraint::Actor") for name in fbx.objects)))";
  Export();
  EXPECT_EQ(Ask(question), "Anna Tuesday 2\n");
  EXPECT_THAT(remark_, testing::HasSubstr("\"Tuesday\" wasn't found"));
  // Switching it off takes away the nulls and with them the remark, but both actors remain.
  other->SetEnabled(false);
  Export();
  EXPECT_EQ(Ask(question), "Anna 2\n");
  EXPECT_EQ(remark_, "");

  // His actor still follows his markers.
  const char* const slots = R"(print([link for link in fbx.connections if link[0] == "OP"]))";
  // Kept from while the person is still on, to be compared with the links found by name once it is
  // off.
  const std::string linked = Ask(slots);
  EXPECT_THAT(linked, testing::HasSubstr("Anna_"));
  person->SetEnabled(false);
  Export();
  EXPECT_EQ(Ask(question), "2\n");
  EXPECT_EQ(Ask(slots), linked);
}

TEST_F(FbxExport, NullsPutEachJointWhereItWasTrackedWhicheverDataIsActive) {
  const auto person = AddModel("Anna", SkeletonTemplate::kBody36Markers);
  // The take is made inactive, because the export has to solve from the 3D data whatever the
  // document shows.
  AddDancingTake("dance", person, 41, 100).SetActive(false);
  Export();
  // Rebuilds world positions from the curves: a point is turned about Z, X and Y, then moved, and
  // so on from parent to parent up to the scene. One position is printed per null and frame, frame
  // by frame.
  std::istringstream joints(Ask(R"(
import math
def place(name, time):
    point = [0, 0, 0]
    while name != SCENE:
        for axis, a, b in (("Z", 0, 1), ("X", 1, 2), ("Y", 2, 0)):
            angle = math.radians(fbx.value("dance", name, "R", axis, time))
            point[a], point[b] = (point[a] * math.cos(angle) - point[b] * math.sin(angle),
                                  point[a] * math.sin(angle) + point[b] * math.cos(angle))
        point = [part + fbx.value("dance", name, "T", axis, time) for part, axis in zip(point, "XYZ")]
        name = fbx.parent_of(name)
    return point
assert len(fbx.curve("dance", "Model::Anna:HipNull", "T", "Y")) == 41
for key in range(41):
    for name in fbx.objects:
        if name.endswith("Null"):
            print(*place(name, key / 100)))"));
  // Reads in the order of printing, which works because the nulls are written in the order of the
  // bones.
  for (int frame = 0; frame < 41; ++frame) {
    GetTracker().SolveSkeletonsAtFrame(frame, 2);
    // Makes sure that the frame was really solved; otherwise the bones would keep an older pose
    // and the comparison would mean nothing.
    ASSERT_GT(person->GetRootBone()->GetSolvedCount(), 0);
    for (const auto& bone : person->GetBones()) {
      CVector3 place;
      ASSERT_TRUE(joints >> place.x >> place.y >> place.z);
      // The file mirrors x and counts in centimetres, the skeleton in metres. A millimetre of
      // difference is allowed.
      ASSERT_LT(Distance(CVector3{-place.x, place.y, place.z} / 100, bone->GetWorldPosition()),
                0.001F)
          << bone->GetName() << " in frame " << frame;
    }
  }

  // Throws only while the tracker is paused, thus in the midst of sampling the nulls. The pause
  // must end even when the export is left by an exception.
  const auto fail_while_sampling = [](double) {
    if (GetTracker().IsPaused()) throw ExportStopped();
  };
  EXPECT_THROW(Export({}, {}, fail_while_sampling), ExportStopped);
  EXPECT_FALSE(GetTracker().IsPaused());
}

}  // namespace
