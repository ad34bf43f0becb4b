#pragma once

#include <optional>
#include <string>
#include <vector>

#include "workstation/document/items/data_item.h"

// What the user does with the document's data one item at a time: which file, which item, what is
// asked first and what is refreshed afterwards. Whatever fails is told to the user in one message.
// Takes are left alone while the cameras run, and their edits are guarded, see TakeCommand.
//
// A subclass supplies the dialogs. For the user interface's thread.
class DataCommands {
 public:
  // What kAny stands for, in the order of the dialogs' filters.
  static constexpr DataKind kFileKinds[] = {DataKind::kCalibration, DataKind::k2DTake,
                                            DataKind::k3DTake,      DataKind::kSkeleton,
                                            DataKind::kRigidBody,   DataKind::kFaceTemplate};

  virtual ~DataCommands() = default;

  // Adds the chosen files to the document, up to the first that fails. Of several takes of a kind
  // the first becomes current. The kind is kAny, one of the above or kSceneVideo.
  void OpenData(DataKind kind);

  // Whether the document holds anything that kAny could save.
  static bool IsAnythingToSave();
  // Saves an item (-1 see CurrentDataItem) in its own file, or where the user says when it has none
  // or with `always_ask`. A 3D take becomes current; with `select_first` and in edit mode a 2D take
  // does too. For kAny the file's name says what is saved: of takes the played one, see
  // FindPlayedTrajectories, and of several models the one that the user names. A 2D take that is
  // shown with another calibration than its own gets that one. True only when the file is complete.
  bool SaveData(DataKind kind, int index, bool always_ask, bool select_first = true);
  // All takes of the kind, an edited 3D take first; for any kind of model, all models. It ends at
  // the first that isn't saved.
  void SaveAllData(DataKind kind);

  // These three take takes or models out of the document; their files stay. False when the user has
  // declined or they can't be closed now.
  bool CloseData(DataKind kind, int index, bool ask = true);
  bool CloseAllData(DataKind kind);
  bool CloseSelectedData(DataKind kind, std::vector<int> indexes);

  // For a take that is about to be closed: asks whether its changes are to be saved, if it has any.
  // False when the user cancels or saving fails.
  bool OfferToSave(DataItem take);

  // Before others are played than the current 2D take and images: where their file has gone, asks
  // whether they are to be saved. False when the user cancels or saving fails. One of these kinds
  // may stay, or be asked about elsewhere.
  static bool MayDropFrames(DataKind except = DataKind::kAny);

 protected:
  virtual bool Confirm(const std::string& question) = 0;
  // Empty when the user cancels.
  virtual std::vector<std::string> ChooseFilesToOpen(DataKind kind) = 0;
  // The texts are the proposal and then the choice; kAny becomes the kind of the chosen filter.
  // False when the user cancels.
  virtual bool ChooseFileToSave(DataKind& kind, ItemTexts& texts) = 0;
  // Nothing when the user cancels.
  virtual std::optional<std::string> ChooseItem(const std::string& question,
                                                const std::vector<std::string>& items,
                                                const std::string& proposed) = 0;

 private:
  // Only the order to save this very 2D take may replace the calibration behind it.
  enum class SaveOrder { kThisItem, kAmongOthers };
  // Trajectories that are played bring their recording and images with them.
  static bool MaySelectTrajectories(int take);
  static bool OfferToSaveLost(DataItem take);
  static bool WriteItem(DataItem item, const ItemTexts& texts, SaveOrder order);
  bool SaveItem(DataItem item, bool always_ask, bool select_first, SaveOrder order);
  bool SaveAnyData(bool select_first);
  std::optional<int> FindItemFor(const std::string& file, DataKind kind);
  bool ChooseFileOf(DataKind kind, ItemTexts& texts);
  // An empty question isn't asked.
  bool Close(DataKind kind, std::vector<int> indexes, const std::string& question);
};
