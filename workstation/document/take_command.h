#pragma once

// The one guard in front of every command of the user's that opens, saves, closes, switches,
// exports or trajectorizes takes. Only the current 3D take has its samples in memory, and whatever
// makes another one current drops them.
//
//   TakeCommand command;
//   if (!command.Begin() || !command.MaySelect3DTake(take)) return;
//   ...  // the work
//
// It lives as long as the command. Commands may nest; the user is then still asked only once. When
// the outermost one ends, everything follows the take that is played now.
// For the user interface's thread.
class TakeCommand {
 public:
  TakeCommand();
  ~TakeCommand();
  TakeCommand(const TakeCommand&) = delete;
  TakeCommand& operator=(const TakeCommand&) = delete;

  // Whether takes can be worked on at all: not while the cameras run.
  static bool IsAllowed();
  // False, without a word, when that isn't so. Otherwise the playback stops.
  [[nodiscard]] bool Begin();

  // Asks DocPromptSaveChanges. False when the command is to end with everything as it was. After
  // "No" the take stays modified until it is unloaded.
  [[nodiscard]] bool MayDrop3DTake();
  // The same unless this take (-1 for the current one) is the one in memory.
  [[nodiscard]] bool MaySelect3DTake(int take);

  // Whether the user has answered "No" in the command that is going on.
  static bool AreEditsDeclined();

 private:
  friend bool DocPromptSaveChanges();

  bool edits_declined_ = false;  // kept by the outermost command
};

// Whether the current 3D take has anything that only lies in memory.
bool HasUnsavedTrajectories();

// Before whatever would drop the current 3D take: asks whether that is to be saved. False when the
// user cancels, and, with a message, when saving fails; the take then stays modified.
bool DocPromptSaveChanges();

// After takes were removed: reads the samples of the 3D take that is now current, when they aren't
// in memory. A file that can't be read gives a message.
void LoadCurrent3DTake();
