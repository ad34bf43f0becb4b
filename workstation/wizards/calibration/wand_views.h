#pragma once

#include "workstation/cameras/capture_state.h"

class CWizardMainDlg;
class QWidget;

// The frame's camera windows on the pages before which a wand is waved.

// They also mark whether a camera sees as many markers as the wand has.
void ShowWandViews(CWizardMainDlg& frame, QWidget* host, WandOverlay overlay, int marker_count);
void HideWandViews(CWizardMainDlg& frame);
void EraseWandPaths(CWizardMainDlg& frame);

// "Save Calibration Point", as SaveScratchTake.
bool SaveWandTake();
