#pragma once

#include "camera-library/core/frames/time_code.h"

class CArchive;

// A frame's timecode as the files of all kinds of takes hold it: one byte for a frame without one.
void StoreTimecode(const Vistrel::sTimeCode& timecode, CArchive& archive);
Vistrel::sTimeCode LoadTimecode(CArchive& archive);
