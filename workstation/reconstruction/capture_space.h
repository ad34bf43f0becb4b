#pragma once

#include "workstation/base/app_mode.h"

// Changes between a volume for a whole body and one for a face. Each keeps its own residual and
// least ray length while the other is in use. For the user interface's thread.
void SetCaptureSpace(CaptureSpace space);
// For a new project: the other one has its defaults again.
void ForgetOtherCaptureSpace();
