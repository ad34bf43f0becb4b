#pragma once

#include "tools/mutate-inputs/input_kind.h"

// The content of a calibration file as it is before it is enciphered and packed, behind a byte for
// its format's version; and the file made from it.
InputBytes UnpackCalibration(const InputBytes& file);
InputBytes PackCalibration(const InputBytes& content);
