/*
 * Skins the file's vertices for a pose and hands the whole list to the mesh, which is then drawn
 * subset by subset.
 */
#include "workstation/view3d/models/character_skin.h"

CharacterSkin::CharacterSkin(const MeshFile& file)
    : file_(file),
      mesh_(MakeSceneMesh(file)),
      looks_(MakeSubsetLooks(file)),
      vertices_(mesh_.GetVertices()) {}

void CharacterSkin::Pose(const FramePose& pose) {
  // One iterator runs on through the parts, so their order and vertex counts must match the
  // mesh's. Only positions and normals change.
  auto vertex = vertices_.begin();
  for (const MeshPart& part : file_.parts) {
    SkinPart(part, pose, part_vertices_);
    for (const MeshVertex& skinned : part_vertices_) {
      vertex->position = skinned.position;
      vertex->normal = skinned.normal;
      ++vertex;
    }
  }
  mesh_.ReplaceVertices(vertices_);
}

void CharacterSkin::Draw(gfx::Canvas& canvas) const {
  for (int subset = 0; const SubsetLook& look : looks_)
    canvas.Draw(mesh_, subset++, look.GetStyle());
}
