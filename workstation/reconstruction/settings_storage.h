#pragma once

class CArchive;

// The reconstruction's settings and volume limits as a project has them. While the synchronisation
// is automatic it stays what the cameras or the take have told.

// Those of a new project in the present capture space, without limits.
void ResetReconstructionSettings();

// Their block in a project file. A damaged one throws an ArchiveError and changes nothing.
void SerializeReconstructionSettings(CArchive& archive);
