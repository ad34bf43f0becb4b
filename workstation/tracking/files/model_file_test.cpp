/*
 * Checks the model file from several sides: a round trip for the kinds of model, the text that a
 * separate reader gives for a file, and bytes laid down by hand for older versions. Further tests
 * cut the bytes short, overwrite them with forged numbers and try to save what can't be read back.
 * WithEveryFieldSet fills a sample, ModelFileBytes writes it to memory, and ExpectSameModel
 * compares two models, bone by bone through ExpectSameBone.
 */
#include "workstation/tracking/files/model_file.h"

#include <gtest/gtest.h>

#include <cstring>
#include <limits>
#include <typeinfo>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/tracking/files/skeleton_array.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"

namespace {

const char* ExtensionOf(const CSkeleton2& model) {
  return model.IsFaceTemplate() ? ".fct" : model.IsRigidBody() ? ".rgb" : ".skl";
}

// Gives every field that a file holds a value of its own.
std::shared_ptr<CSkeleton2> WithEveryFieldSet(std::shared_ptr<CSkeleton2> model) {
  model->SetId(12);
  model->SetName("Zoë");
  model->SetScale(0.9F);
  model->SetBoneLevels(36);
  model->face_settings = {3, 11};
  model->symmetry = 2;
  model->mesh_id = model->IsFaceTemplate() ? 365 : -1;
  if (model->IsRigidBody()) model->mesh_path = "meshes/wand.X";
  model->attached_views = {
      {"Eyes", 8, 1, CMatrix4::RotationX(1) * CMatrix4::Translation({1, 2, 3})}};
  float n = 0;
  // n is 1 for the first bone, 2 for the second and so on, so limits that end up on the wrong bone
  // show: the second gets 2.1, 2.2 and -2.
  for (const auto& bone : model->GetBones()) {
    ++n;
    bone->limits = {n + 0.1F, n + 0.2F, -n,       n + 0.3F, n + 0.4F,
                    n + 0.5F, n + 0.6F, n + 0.7F, {5, 6}};
    bone->SetShapePosition({n, 2, 3});
    bone->SetShapeRotation(QuaternionFromAxis({1, 2, 3}, n));
    bone->SetShapeScale({1, n, 3});
    bone->shape.default_scale = bone->shape.scale;
    bone->SetBaseRotation(QuaternionFromAxis({3, 2, 1}, n / 10));
  }
  model->GetMarker(1)->SetLocalPosition({0.01F, 0.02F, 0.03F});
  // The bone has a marker fewer now; the number it has and the number it should have are compared
  // separately in ExpectSameBone.
  model->GetRootBone()->RemoveMarker(1);
  return model;
}

void ExpectSameBone(const CBone2& read, const CBone2& saved) {
  SCOPED_TRACE(saved.GetName());
  const auto fields = [](const CBone2& bone) {
    return std::tuple(bone.GetId(), bone.GetName(), bone.IsRoot() ? 0 : bone.GetParent()->GetId(),
                      bone.code, bone.mapped_code, bone.mirror_bone_id, bone.expected_marker_count,
                      bone.GetMarkerCount(), std::string(typeid(bone).name()));
  };
  EXPECT_EQ(fields(read), fields(saved));
  EXPECT_EQ(read.reference, saved.reference);
  EXPECT_EQ(read.rest, saved.rest);
  EXPECT_EQ(read.limits, saved.limits);
  EXPECT_EQ(read.shape, saved.shape);
  EXPECT_THAT(read.GetWorldPosition(), StandsAt(saved.GetWorldPosition()));
}

void ExpectSameModel(CSkeleton2& read, CSkeleton2& saved) {
  const auto fields = [](const CSkeleton2& model) {
    return std::tuple(model.GetId(), model.GetName(), model.mesh_id, model.mesh_path,
                      model.GetScaleRef(), model.marker_layout, model.face_kind,
                      model.face_settings, model.symmetry, model.label_bone, model.marker_driven,
                      model.attached_views, model.GetBoneCount(), model.GetMarkerCount());
  };
  // Stops here when the counts differ, since the loops below go by the counts of saved and would
  // ask read for bones and markers it may not have.
  ASSERT_EQ(fields(read), fields(saved));
  for (int i = 0; i < saved.GetBoneCount(); ++i)
    ExpectSameBone(*read.GetBone(i), *saved.GetBone(i));
  const auto marker_fields = [](const CBoneMarker& marker) {
    return std::tuple(marker.GetId(), marker.GetName(), marker.GetBone()->GetId(),
                      marker.GetLocalPosition(), marker.GetInitialLocalPosition());
  };
  for (int i = 0; i < saved.GetMarkerCount(); ++i) {
    EXPECT_EQ(marker_fields(*read.GetMarker(i)), marker_fields(*saved.GetMarker(i)));
    EXPECT_THAT(read.GetMarker(i)->position, StandsAt(saved.GetMarker(i)->position));
  }
}

std::vector<uint8_t> ModelFileBytes(const std::shared_ptr<CSkeleton2>& model) {
  std::vector<uint8_t> bytes;
  // The archive needs a name with a model's extension, even in memory, or WriteModelFile would
  // refuse it.
  CMoCapArchive archive(&bytes, std::string("a") + ExtensionOf(*model));
  WriteModelFile(archive, {"", "", model});
  archive.Close();
  return bytes;
}

TEST(ModelFile, KeepsEveryFieldOfEveryKind) {
  const TestFolder folder;
  for (const auto& [model, header] :
       {std::pair(SampleSkeleton(), "KSKL"), {SampleRigidBody(), "KRGB"}, {SampleFace(), "KFCT"}}) {
    SCOPED_TRACE(header);
    // WithEveryFieldSet changes the object it is given, so model itself has the new values from
    // here on.
    const std::string path = folder / "model" + ExtensionOf(*WithEveryFieldSet(model));
    model->GetRootBone()->Translate({3, 2, 1});  // as if it were tracked
    WriteModelFile(path, {"A title", "Two\nlines", model});
    // The root was moved by 3, 2, 1 when the file was written. What is read has to match the model
    // in its reference pose, so the file mustn't hold the tracked place.
    model->ResetToReference();

    // The length is given as 4 because the zeros would end a plain string; the four bytes are the
    // version, 8, lowest byte first.
    EXPECT_EQ(ContentOf(path).substr(0, 8), header + std::string("\x08\0\0\0", 4));
    const ModelFile read = ReadModelFile(path);
    EXPECT_EQ(read.title, "A title");
    EXPECT_EQ(read.comments, "Two\nlines");
    ExpectSameModel(*read.model, *model);
    ExpectSameModel(*model->Clone(), *model);
    EXPECT_EQ(read.model->loaded_scale, model->GetScaleRef());
  }
}

// Prints a bone with the reader from the page on formats, so a change to the layout that the page
// doesn't follow fails here, even if this code still reads its own files.
TEST(ModelFile, IsAsThePageOnFormatsSays) {
  const auto model = SampleSkeleton();
  model->mesh_id = 0;
  model->SetScale(0.5F);
  model->marker_layout = 36;
  model->symmetry = CSkeleton2::kSymmetricOrientation;
  model->label_bone = 2;
  model->attached_views = {{"Eyes", 8, 1, CMatrix4::Translation({1, 2, 3})}};
  model->GetMarker(0)->SetLocalPosition({1, 2, 3});
  model->GetMarker(0)->SetInitialLocalPosition({4, 5, 6});
  CBone2& hip = *model->GetRootBone();
  // Quarters and eighths are exact in a float, so the reader prints 0.125 and not a neighbour of
  // it.
  hip.limits.max_rest_distance = 0.125F;
  hip.limits.max_twist = 0.5F;
  hip.limits.min_twist = -0.25F;
  hip.limits.max_squared_turn = 2.25F;
  hip.limits.lower_factor = 0.75F;
  hip.limits.upper_factor = 1.5F;
  hip.shape.mesh_subset = 7;
  hip.shape.joint_subset = 8;
  hip.shape.position = {1, 2, 3};
  hip.shape.rotation = {0, 1, 0, 0};
  hip.shape.scale = {4, 5, 6};
  hip.expected_marker_count = 9;
  const TestFolder folder;
  WriteModelFile(folder / "model.skl", {"", "", model});
  EXPECT_THAT(AskReaderOfThePage("'" + folder / "model.skl" + "' Hip"), testing::EndsWith(R"(
least length: 0.75
greatest length: 1.5
piece of the mesh: 7
piece for the joint: 8
same bone of the other side: 0
how the piece sits on the bone: position: (1.0, 2.0, 3.0)
how the piece sits on the bone: rotation: (0.0, 1.0, 0.0, 0.0)
how the piece sits on the bone: scale: (4.0, 5.0, 6.0)
part of the body: 1
how far a face's markers may stray: 0.125
greatest twist: 0.5
least twist: -0.25
square of the largest turn at once: 2.25
markers that it should have: 9
marker: Hip1 (1.0, 2.0, 3.0) (4.0, 5.0, 6.0)
mesh: 0, scale: (0.5, 0.5, 0.5), layout: 36
symmetry: 2
the bone with the name: Chest
views: [('Eyes', 8, 1, 1.0, 0.0, 0.0, 0.0, 0.0, 1.0, 0.0, 0.0, 0.0, 0.0, 1.0, 0.0, 1.0, 2.0, 3.0, 1.0)]
)"));

  model->symmetry = CSkeleton2::kSymmetricLengths;
  WriteModelFile(folder / "model.skl", {"", "", model});
  // This bone was left alone above, so the lines show the values it starts with, such as half a
  // turn each way for the twist.
  const std::string untouched = AskReaderOfThePage("'" + folder / "model.skl" + "' HeadEnd");
  for (const char* const line :
       {"piece for the joint: -1\n", "how far a face's markers may stray: -1.0\n",
        "greatest twist: 3.14159", "least twist: -3.14159",
        "square of the largest turn at once: -1.0\n", "symmetry: 1\n"}) {
    EXPECT_THAT(untouched, testing::HasSubstr(line));
  }

  WriteModelFile(folder / "face.fct", {"", "", SampleFace()});
  EXPECT_THAT(AskReaderOfThePage("'" + folder / "face.fct" + "'"), testing::StartsWith("5\n"));
}

// The layout that files in the world have, written down apart from the code that stores it.
void WriteWandByHand(CMoCapArchive& archive, int version) {
  const auto ints = [&](std::initializer_list<int32_t> values) {
    for (const int32_t value : values) archive.Write<int32_t>(value);
  };
  const auto floats = [&](std::initializer_list<float> values) {
    for (const float value : values) archive.Write<float>(value);
  };
  // Version -1 stands for a file without a header.
  if (version >= 0) archive.WriteHeader(version);
  for (int i = 0; version >= 1 && i < 2; ++i) archive.WriteString("");
  ints({1});
  if (version >= 2) ints({3});
  ints({7});
  archive.WriteString("Wand");
  archive.WriteString("0");
  floats({2, 2, 2});
  ints({36, 0, 2, 10, 1, 0, /* bones */ 1, 4});
  archive.WriteString("root");
  ints({0});
  // The bone's place, 0, 1, 0, comes first, then a rotation that turns nothing. With the tip half
  // a unit along x, the marker stands at 0.5, 1, 0, as the test below expects.
  floats({0, 1, 0, 0, 0, 0, 1, /* limits */ -1, 0.6F, -2, 1.3F});
  ints({8, 9, 5});
  floats({1, 2, 3, 0, 0, 0, 1, 4, 5, 6});
  ints({20});
  floats({0.2F, 1, -1, 2.25F});
  ints({11, 12, 3, /* markers */ 1, 2});
  archive.WriteString("tip");
  ints({4});
  floats({0.5F, 0, 0, 0.25F, 0, 0});
  ints({/* views */ 0});
  archive.Close();
}

// The versions differ in what stands before the model, so they have to give the same model, and
// the same bytes when it is saved anew.
TEST(ModelFile, ReadsEveryVersionAndWritesTheLatest) {
  std::vector<uint8_t> latest;
  for (const int version : {8, 2, 1, 0, -1}) {
    SCOPED_TRACE(version);
    std::vector<uint8_t> bytes;
    CMoCapArchive by_hand(&bytes, "wand.rgb");
    WriteWandByHand(by_hand, version);
    // Version 8 comes first in the list, so the later rounds have its bytes to compare with.
    if (version == 8) latest = bytes;

    CMoCapArchive archive(std::span<const uint8_t>(bytes), "wand.rgb");
    const auto model = ReadModelFile(archive).model;
    const CBone2& bone = *model->GetBone(0);
    // The file has them in another order: -1, 0.6, -2, 1.3 right after the bone's rotation, then
    // 0.2, 1, -1, 2.25 after the shape, and 11, 12 last.
    EXPECT_EQ(bone.limits, (BoneLimits{0.2F, 1, -1, 2.25F, 0.6F, 1.3F, -1, -2, {11, 12}}));
    EXPECT_EQ(std::tuple(bone.shape.mesh_subset, bone.mirror_bone_id, bone.code),
              std::tuple(8, 5, SegmentCode::kRightFoot));
    EXPECT_EQ(bone.shape.scale, (CVector3{4, 5, 6}));
    EXPECT_THAT(model->GetMarker(0)->position, StandsAt(CVector3{0.5F, 1, 0}));
    EXPECT_EQ(ModelFileBytes(model), latest);
  }
}

TEST(ModelFile, IsRefusedWhenItIsCutAtAnyByte) {
  for (const auto& model : {SampleSkeleton(), SampleRigidBody(), SampleFace()}) {
    const std::vector<uint8_t> bytes = ModelFileBytes(WithEveryFieldSet(model));
    CSkeletonArray models;
    // From no bytes at all to one short of the whole; each length has to throw.
    for (size_t length = 0; length < bytes.size(); ++length) {
      CMoCapArchive cut(std::span<const uint8_t>(bytes).first(length),
                        std::string("a") + ExtensionOf(*model));
      ASSERT_THROW(models.Serialize(cut), ArchiveError) << length;
    }
    // Load reads the model to its end before it appends, so no half of one gets into the list.
    EXPECT_EQ(models.GetCount(), 0);
  }
}

TEST(ModelFile, WithAnyForgedNumberIsRefusedOrStillAModel) {
  const std::vector<uint8_t> sound = ModelFileBytes(WithEveryFieldSet(SampleFace()));
  int refused = 0;
  // Read as floats, the bits of -1 and of the largest integer are NaN, which the isnan check below
  // would catch in a marker.
  for (const int32_t forged : {0, -1, std::numeric_limits<int32_t>::max()}) {
    for (size_t at = 0; at + sizeof(forged) <= sound.size(); ++at) {
      std::vector<uint8_t> bytes = sound;
      std::memcpy(&bytes[at], &forged, sizeof(forged));
      CMoCapArchive archive(std::span<const uint8_t>(bytes), "a.fct");
      try {
        const auto model = ReadModelFile(archive).model;
        // A file that is accepted has to give a model that can be used; a scale of NaN fails this
        // comparison as well.
        ASSERT_GT(model->GetScale(), 0) << at;
        ASSERT_NE(model->GetBone(model->label_bone), nullptr) << at;
        for (const auto& marker : model->GetMarkers()) {
          ASSERT_EQ(model->FindMarkerById(marker->GetId()), marker.get()) << at;
          ASSERT_FALSE(std::isnan(marker->GetLocalPosition().x)) << at;
        }
      } catch (const ArchiveError&) {
        // Another kind of exception isn't caught here and fails the test.
        ++refused;
      }
    }
  }
  EXPECT_GT(refused, 0);
}

TEST(ModelFile, NeverReplacesAFileByOneThatCannotBeRead) {
  const TestFolder folder;
  const auto model = SampleRigidBody();
  EXPECT_THROW(WriteModelFile(folder / "wand.model", {"", "", model}), ArchiveError);

  WriteContent(folder / "wand.rgb", "older");
  // The name is a good one this time, so it is the NaN that makes the writing fail, and the older
  // content has to stay.
  model->GetMarker(2)->SetLocalPosition({std::nanf(""), 0, 0});
  EXPECT_THROW(WriteModelFile(folder / "wand.rgb", {"", "", model}), ArchiveError);
  EXPECT_EQ(ContentOf(folder / "wand.rgb"), "older");
  // That is wand.rgb alone: neither wand.model nor a half-written file is left behind.
  EXPECT_EQ(folder.CountFiles(), 1);
}

}  // namespace
