#pragma once

#include <string>

class CMoCapDoc;

// Gives the document's active cameras the calibrations of a ".cal" file, or those of a scene of
// simulated cameras, which is JSON. Throws an ArchiveError when there is none for any of them.
void UseCalibration(CMoCapDoc& document, const std::string& path);
