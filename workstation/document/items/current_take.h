#pragma once

#include "workstation/doors/host.h"

// Which take is played. For the user interface's thread.

// Whether this 2D or 3D take is the one that drives the playback.
bool IsPlayedTake(DataKind kind, int take);

// The user's "Set Current" of a 2D or a 3D take: its kind of data drives the playback from now on,
// the greyscale take and the video that were recorded with it are shown, and the tracked models
// start from their reference poses. Nothing happens when it is the played one already, while the
// cameras run, and when the user wants to keep what would be lost. True when it has brought images
// along.
bool SetCurrentTake(DataKind kind, int take);
// The same of a greyscale take, which comes without anything else. In edit mode it is loaded.
void SetCurrentGrayscaleTake(int take);

// The user's change between capturing and playing. It plays the current take, so also a 3D take
// that was chosen while capturing, where SetAppMode prefers the 2D takes.
void ChooseAppMode(AppMode mode);
