#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "workstation/doors/host.h"

// What the user does with a model of the document. For the user interface's thread.

// Whether it is tracked, recorded and streamed; the current 3D take's trajectories follow.
void SetModelTracked(CSkeleton2& model, bool tracked);
// Its first root bone, with all that hangs on it, goes back to the reference pose.
void ResetModelPosition(CSkeleton2& model);

// Where the model stands in the document; -1 when it isn't there.
int FindModelIndex(const CSkeleton2& model);

// Takes models out of the document; their files stay. The tracker goes on with the others.
void RemoveModels(std::vector<int> models);
// The same for the user, who is asked about unsaved edits first. False, with all models still
// there, when the answer is to cancel or saving fails.
bool CloseModels(std::vector<int> models);
// Gives one model of the document the place of another, which is taken out.
void GiveModelPlace(int index, int successor);

// New names for a model's markers. They are on the model at once, and can be taken back.
class MarkerRenaming {
 public:
  struct Row {
    int32_t marker;  // its id
    std::string name;
    std::string bone;
  };

  explicit MarkerRenaming(std::shared_ptr<CSkeleton2> model);

  CSkeleton2& GetModel() const { return *model_; }
  // As which kind it is saved, and its names are looked for.
  DataKind GetFileKind() const;
  // One for each marker, in the model's order.
  std::vector<Row> GetRows() const;

  // False when the model has no marker with this id any more, or that is its name.
  bool Rename(int32_t marker, const std::string& name);
  // Those of a model file's markers, as far as both have any. Throws an ArchiveError, with the
  // names as they were, when it can't be read.
  void LoadNames(const std::string& path);
  bool IsChanged() const { return !first_names_.empty(); }
  void RestoreNames();

 private:
  const std::shared_ptr<CSkeleton2> model_;
  std::map<int32_t, std::string> first_names_;  // of the markers that got another one, by id
};
