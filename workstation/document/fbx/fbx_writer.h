#pragma once

class CMoCapArchive;
class DocumentAccess;

// Samples per second at which the motion in an FBX file keeps its speed.
inline constexpr int kFbxFrameRate = 100;

// Writes the 3D takes and models that the archive selects as an ASCII FBX 6.0 file, by filling in
// the resource "fbx/template.fbx". Writes nothing when the selection holds neither a trajectory nor
// a body nor a face. The archive's scale has no effect, and its frames only on a single take.
//
// The take that was written last stays current, so unsaved edits of another one are lost. Bodies
// are left in their reference pose, or, with nulls, in that of the last sample. Throws an
// ArchiveError when it can't be done.
void WriteFbxFile(DocumentAccess& document, CMoCapArchive& archive);
