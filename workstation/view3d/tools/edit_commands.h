#pragma once

class CommandHub;
class CSkeleton2;

// Makes a character's present pose its T-pose, when the user agrees. False for other models.
bool AskAndSetTPose(CSkeleton2& model);

// Undo, and the keys that reset a pose or make it a character's T-pose.
void HandleEditCommands(CommandHub& commands);
// Those that hide and show bones of the selected models. "Unhide All" also brings back hidden
// figures while no bone is selected.
void HandleHideCommands(CommandHub& commands);
// Whether one of them has something to do.
bool CanHideOrUnhide();
