/*
 * Turns the bytes of a ".x" file into a MeshFile by way of Assimp. ImportMesh adjusts the commas
 * of text files, lets the library build its scene and copies that over: materials, then the frames
 * with ImportFrames, then the meshes with ImportPart, which needs the finished frames to look up
 * bones by name. The FromImport overloads convert names and numbers on the way. Nothing in the
 * result points into the scene, which dies with the importer.
 */
#include "workstation/tracking/meshes/mesh_import.h"

#include <assimp/postprocess.h>
#include <assimp/scene.h>

#include <assimp/Importer.hpp>
#include <span>
#include <unordered_map>
#include <utility>

#include "workstation/base/text.h"

namespace {

// The library makes a file right-handed and turns its textures over; these undo that.
constexpr unsigned kImportSteps = aiProcess_MakeLeftHanded | aiProcess_FlipWindingOrder |
                                  aiProcess_FlipUVs | aiProcess_Triangulate;
// What it puts over several top frames.
constexpr std::string_view kMadeUpRoot = "$dummy_root";

using FramesByName = std::unordered_map<std::string, int32_t>;

// The format doesn't say how names are encoded.
std::string FromImport(const aiString& name) {
  const std::string text = name.C_Str();
  // What survives the way to UTF-16 and back is UTF-8 already. "K\xE4se" doesn't, as E4 must not
  // stand before an "s" there, and becomes "Käse".
  return Utf16ToUtf8(Utf8ToUtf16(text)) == text ? text : Windows1252ToUtf8(text);
}

CVector3 FromImport(const aiVector3D& vector) { return {vector.x, vector.y, vector.z}; }

// Its matrices are for column vectors.
CMatrix4 FromImport(const aiMatrix4x4& matrix) {
  CMatrix4 result;
  for (unsigned row = 0; row < 4; ++row) {
    // The library's translation in the last column lands in the last row: m[3][0] is matrix[0][3].
    for (unsigned column = 0; column < 4; ++column) result.m[row][column] = matrix[column][row];
  }
  return result;
}

MeshMaterial FromImport(const aiMaterial& source) {
  aiColor4D diffuse(0.5F, 0.5F, 0.5F, 1);
  aiColor3D emissive;
  aiString texture;
  // Where the material lacks an entry, these calls leave the default from above.
  source.Get(AI_MATKEY_COLOR_DIFFUSE, diffuse);
  source.Get(AI_MATKEY_COLOR_EMISSIVE, emissive);
  source.GetTexture(aiTextureType_DIFFUSE, 0, &texture);
  return {{diffuse.r, diffuse.g, diffuse.b, diffuse.a},
          {emissive.r, emissive.g, emissive.b},
          FromImport(texture)};
}

// Depth first. Returns the meshes, each with its frame.
std::vector<std::pair<const aiMesh*, int32_t>> ImportFrames(const aiScene& scene, MeshFile& file) {
  std::vector<std::pair<const aiMesh*, int32_t>> meshes;
  std::vector<std::pair<const aiNode*, int32_t>> waiting = {{scene.mRootNode, -1}};
  while (!waiting.empty()) {
    auto [node, frame] = waiting.back();
    waiting.pop_back();
    // The made-up root becomes no frame, so its children keep -1 and stand at the top.
    if (node != scene.mRootNode || node->mName.C_Str() != kMadeUpRoot) {
      file.frames.push_back({FromImport(node->mName), frame, FromImport(node->mTransformation)});
      frame = static_cast<int32_t>(file.frames.size()) - 1;
    }
    for (unsigned i = 0; i < node->mNumMeshes; ++i) {
      meshes.emplace_back(scene.mMeshes[node->mMeshes[i]], frame);
    }
    // Backwards, as the last one in is the first one out: of A and B, A and all below it come
    // before B.
    for (unsigned i = node->mNumChildren; i-- > 0;) waiting.emplace_back(node->mChildren[i], frame);
  }
  return meshes;
}

MeshVertex ImportCorner(const aiMesh& mesh, const aiFace& face, unsigned index) {
  // Needed only for a mesh without normals, where each corner gets the normal of its flat
  // triangle.
  const auto corner = [&](int i) { return FromImport(mesh.mVertices[face.mIndices[i]]); };
  const aiVector3D place = mesh.HasTextureCoords(0) ? mesh.mTextureCoords[0][index] : aiVector3D();
  return {FromImport(mesh.mVertices[index]),
          mesh.HasNormals() ? FromImport(mesh.mNormals[index])
                            : Normalized(Cross(corner(1) - corner(0), corner(2) - corner(0))),
          place.x, place.y};
}

// The library gives every face corners of its own. Those that agree in all, their weights included,
// become one vertex again, which leaves a sixth to skin and to draw.
bool ImportPart(const aiMesh& mesh, const FramesByName& frames, MeshPart& part) {
  struct Influence {
    unsigned bone;
    float weight;
  };
  std::vector<std::vector<Influence>> influences(mesh.mNumVertices);
  for (unsigned i = 0; i < mesh.mNumBones; ++i) {
    const aiBone& bone = *mesh.mBones[i];
    const auto frame = frames.find(FromImport(bone.mName));
    if (frame == frames.end()) return false;
    // One entry for each bone in turn, so the library's bone number is also the place in
    // part.skin.
    part.skin.push_back({frame->second, FromImport(bone.mOffsetMatrix), {}});
    for (const aiVertexWeight& weight : std::span(bone.mWeights, bone.mNumWeights)) {
      // at() throws for a vertex beyond the mesh.
      influences.at(weight.mVertexId).push_back({i, weight.mWeight});
    }
  }

  std::unordered_map<std::string, uint32_t> known;
  for (const aiFace& face : std::span(mesh.mFaces, mesh.mNumFaces)) {
    // Cutting faces into triangles leaves points and lines as they are.
    if (face.mNumIndices != 3) continue;
    for (const unsigned index : std::span(face.mIndices, 3)) {
      const MeshVertex vertex = ImportCorner(mesh, face, index);
      std::string key(reinterpret_cast<const char*>(&vertex), sizeof vertex);
      for (const Influence& influence : influences[index]) {
        key.append(reinterpret_cast<const char*>(&influence), sizeof influence);
      }
      // The size before the push is the new vertex's number. Two neighbouring quads of a flat
      // sheet have 8 corners and 12 indices; if the shared corners agree in all, 6 vertices
      // remain.
      const auto [entry, is_new] = known.try_emplace(std::move(key), part.vertices.size());
      part.indices.push_back(entry->second);
      if (!is_new) continue;
      part.vertices.push_back(vertex);
      // Only for a new vertex, or a shared one would get its weights several times.
      for (const auto& [bone, weight] : influences[index]) {
        part.skin[bone].weights.push_back({entry->second, weight});
      }
    }
  }
  return true;
}

// The library takes the comma of "1,0" for a decimal one, unless a blank follows it.
std::string WithBlanksBehindCommas(std::string_view text) {
  std::string result;
  result.reserve(text.size() + text.size() / 8);
  bool is_quoted = false;
  for (const char letter : text) {
    // Names may hold commas: 1,0,"a,b" becomes 1, 0, "a,b".
    if (letter == '"') is_quoted = !is_quoted;
    if (letter == '\n') is_quoted = false;
    result += letter;
    if (letter == ',' && !is_quoted) result += ' ';
  }
  return result;
}

}  // namespace

std::optional<MeshFile> ImportMesh(std::string_view bytes) {
  if (!bytes.starts_with("xof ")) return {};  // or the library would try its other formats
  constexpr std::string_view kHeadOfText = "xof 0303txt ";  // the digits are the format's version
  std::string text;
  // Whatever the digits are. Blanks put into a binary or compressed file would spoil it.
  if (bytes.substr(0, kHeadOfText.size()).ends_with("txt ")) {
    // The view now points into text, which must live as long as the library reads.
    bytes = text = WithBlanksBehindCommas(bytes);
  }
  Assimp::Importer importer;
  const aiScene* scene = importer.ReadFileFromMemory(bytes.data(), bytes.size(), kImportSteps, "x");
  if (scene == nullptr || scene->mRootNode == nullptr) return {};

  MeshFile file;
  for (const aiMaterial* material : std::span(scene->mMaterials, scene->mNumMaterials)) {
    file.materials.push_back(FromImport(*material));
  }
  const auto meshes = ImportFrames(*scene, file);
  FramesByName frames;
  // Where names are alike, the first frame keeps the name, and bones bind to that one.
  for (int32_t i = 0; const MeshFrame& frame : file.frames) frames.try_emplace(frame.name, i++);
  for (const auto& [mesh, frame] : meshes) {
    MeshPart part;
    part.name = FromImport(mesh->mName);
    part.frame = frame;
    part.subset = static_cast<int32_t>(mesh->mMaterialIndex);
    if (!ImportPart(*mesh, frames, part)) return {};
    // Before the look at the normals, so that a mesh without triangles has no say there.
    if (part.indices.empty()) continue;
    file.has_normals = file.has_normals && mesh->HasNormals();
    file.parts.push_back(std::move(part));
  }
  if (file.parts.empty() || !file.IsSound()) return {};
  return file;
}
