/*
 * Runs the reading from end to end: the tests write files into a folder of their own and let
 * ReadMeshFile start the real mesh-reader on them. Sound files show that numbers, names and order
 * arrive as the file gives them. Damaged ones go through ComplaintAboutMesh, which turns the
 * exception into its sentence. The built-in meshes are read without that process.
 */
#include "workstation/tracking/meshes/mesh_reader.h"

#include <gmock/gmock.h>

#include "workstation/base/archive.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/tracking/meshes/testing/character_for_tests.h"

namespace {

// When the text lacks what is to be replaced, find gives npos and replace throws, so a damage that
// no longer applies fails the test.
std::string WithFirstReplaced(std::string text, const std::string& from, const std::string& to) {
  return text.replace(text.find(from), from.size(), to);
}

// The sentence with which the file is refused; empty when it gives a mesh.
std::string ComplaintAboutMesh(const std::string& path,
                               std::chrono::milliseconds patience = std::chrono::minutes(2)) {
  try {
    EXPECT_TRUE(ReadMeshFile(path, patience).IsSound());
    return "";
  } catch (const ArchiveError& error) {
    return error.what();
  }
}

TEST(ReadMeshFile, GivesTheFilesOwnNumbers) {
  const TestFolder folder;
  // Has commas with and without a blank, a name that isn't UTF-8 and two top frames, each of which
  // the importer must put right.
  WriteContent(folder / "a.x",
               "xof 0303txt 0032\n"
               "Frame First { FrameTransformMatrix {"
               " 0.0,0.0,-1.0,0.0, 0,1,0,0,1,0,0,0,1,2,3,1;; }\n"
               " Frame K\xE4se { Mesh { 3; 0.0;0.0;5.0;, 0.0;1.0;5.0;, 1.0;0.0;5.0;; 1; 3;0,1,2;;\n"
               "  MeshTextureCoords { 3; 0.0;0.25;, 0.0;0.0;, 1.0;1.0;; } } } }\n"
               "Frame Second { }\n");
  const MeshFile file = ReadMeshFile(folder / "a.x");
  ASSERT_EQ(file.frames.size(), 3u);
  EXPECT_EQ(file.frames[1].name, "Käse");
  EXPECT_EQ(file.frames[1].parent, 0);
  EXPECT_EQ(file.frames[2].parent, -1);
  // Row 0 of the matrix plus row 3: (0, 0, -1) + (1, 2, 3). The inner frame has no matrix and adds
  // nothing.
  EXPECT_EQ(TransformPoint({1, 0, 0}, file.GetFileFromFrames()[1]), (CVector3{1, 2, 2}));

  ASSERT_EQ(file.parts.size(), 1u);
  const MeshPart& part = file.parts[0];
  EXPECT_EQ(part.frame, 1);
  // A texture turned over would give 0.75.
  EXPECT_EQ(part.vertices[part.indices[0]].v, 0.25F);
  EXPECT_EQ(part.vertices[part.indices[1]].position, (CVector3{0, 1, 5}));
  EXPECT_EQ(part.vertices[part.indices[2]].position, (CVector3{1, 0, 5}));
  EXPECT_FALSE(file.has_normals);
  // The cross product of the edges from the first corner, (0, 1, 0) and (1, 0, 0).
  EXPECT_EQ(part.vertices[0].normal, (CVector3{0, 0, -1}));
}

TEST(ReadMeshFile, NumbersSubsetsByTheirMaterialsAndFindsTexturesByTheirBareNames) {
  const TestFolder folder;
  const MeshFile file = ReadMeshFile(WriteCharacter(folder.path()));
  ASSERT_EQ(file.materials.size(), 3u);
  ASSERT_EQ(file.parts.size(), 2u);
  // Material 1 has no triangles and so no part, but the numbers behind it don't move up.
  EXPECT_EQ(file.parts[1].subset, 2);
  EXPECT_EQ(file.parts[1].vertices.size(), 24u);  // the head's box
  EXPECT_EQ(file.materials[2].diffuse, (std::array<float, 4>{1, 0, 0, 1}));
  EXPECT_EQ(file.materials[0].texture, folder / "suit.ppm");
  EXPECT_EQ(file.materials[2].texture, "");
}

TEST(ReadMeshFile, AnswersEveryDamagedFileWithOneSentence) {
  const TestFolder folder;
  const std::string whole = ContentOf(WriteCharacter(folder.path()));
  std::string nested = "xof 0303txt 0032\n";
  // Holds no triangle either, so it must be refused whether the reader gets through the nesting or
  // dies of it.
  for (int i = 0; i < 200'000; ++i) nested += "Frame a {\n";
  const std::pair<const char*, std::string> files[] = {
      {"empty", ""},
      {"another format", "v 0 0 0\nv 0 1 0\nv 1 0 0\nf 1 2 3\n"},
      {"cut short", whole.substr(0, whole.size() / 2)},
      {"vertex count", WithFirstReplaced(whole, "Mesh {\n600;", "Mesh {\n2000000000;")},
      {"weighted vertex", WithFirstReplaced(whole, ";\n0,\n1,\n", ";\n2000000000,\n1,\n")},
      {"missing frame", WithFirstReplaced(whole, "\"LHand\"", "\"Paw\"")},
      {"no number", WithFirstReplaced(TriangleFile(), "1.0;0.0;0.0;;", "1.0e99;0.0;0.0;;")},
      {"nested", nested + std::string(200'000, '}')}};
  for (const auto& [fault, content] : files) {
    WriteContent(folder / "damaged.x", content);
    // The same words whether the reader refused the file, threw or crashed.
    EXPECT_THAT(ComplaintAboutMesh(folder / "damaged.x"),
                testing::StartsWith("The mesh \"" + folder / "damaged.x" + "\" is damaged"))
        << fault;
  }
  // A corner that isn't there is left out.
  WriteContent(folder / "damaged.x", WithFirstReplaced(whole, "4;0,1,2,3;", "4;0,1,2,2000000000;"));
  // Only the triangles without that corner remain, and they are enough for a mesh.
  EXPECT_EQ(ComplaintAboutMesh(folder / "damaged.x"), "");
  EXPECT_THAT(ComplaintAboutMesh(folder / "none.x"), testing::EndsWith("wasn't found."));
  // With no patience the deadline has passed at the first look, however fast the reader is.
  EXPECT_THAT(ComplaintAboutMesh(folder / "Hero.x", {}), testing::EndsWith("too long to read."));
}

TEST(ReadBuiltInMesh, KnowsTheProgramsOwn) {
  EXPECT_EQ(ReadBuiltInMesh(kBodyMeshId).value().materials.size(), 42u);
  // A number without a mesh gives an empty result, not an exception.
  EXPECT_FALSE(ReadBuiltInMesh(7));
}

}  // namespace
