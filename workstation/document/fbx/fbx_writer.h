#pragma once

class CArchive;
class DocumentAccess;
struct ExportReport;
struct FbxOptions;
struct TakeSpan;

// Writes the 3D takes and models that are chosen as an ASCII FBX 6.0 file, by filling in the
// resource "fbx/template.fbx". Writes nothing when there is neither a trajectory nor a body nor a
// face among them. Of all takes together, only the span's rate counts.
//
// The take that was written last stays current, so unsaved edits of another one are lost. Bodies
// are left in their reference pose, or, with nulls, where the playback is. Throws an ArchiveError
// when it can't be done.
void WriteFbxFile(DocumentAccess& document, CArchive& archive, const FbxOptions& options,
                  const TakeSpan& span, ExportReport& report);
