#pragma once

class CArchive;
class CalibrationProfile;

// The content of a ".cal" file, which is also the last part of a stored 2D take: the length of the
// stored profile in bytes, then the profile.

void WriteCalibration(CArchive& archive, CalibrationProfile& profile);

// Also reads a profile that stands without its length and fills the rest of the file. Throws an
// ArchiveError with a sentence for the user when there is nothing to read; the profile's records
// are then as they were.
void ReadCalibration(CArchive& archive, CalibrationProfile& profile);
