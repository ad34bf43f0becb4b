#pragma once

#include <string>
#include <vector>

#include "workstation/doors/host.h"

// One thing of the current document that has a file of its own: the project, its calibration, a
// take, a video or a model. The three kinds of models share one list and its indexes.
struct DataItem {
  DataKind kind = DataKind::kAny;
  int index = -1;
};

struct ItemTexts {
  std::string path;  // as it is stored, see TakeFilePath; for the project its name
  std::string title;
  std::string comments;
};

bool IsTakeKind(DataKind kind);
bool IsModelKind(DataKind kind);
// Where the assets tree lists it.
AssetGroup AssetGroupOf(DataKind kind);
// To be noted when one of them has changed.
Change ChangeOf(DataKind kind);

// The indexes of the takes, videos or models of a kind, ascending.
std::vector<int> ListDataItems(DataKind kind);
// What the index -1 stands for: the current take, or the first model of the kind. -1 for none.
int CurrentDataItem(DataKind kind);

// Empty for an item that isn't there.
ItemTexts GetItemTexts(DataItem item);
// Where the file of a take, video or model lies. Empty when it has none.
std::string OwnFileOf(DataItem item);
// What is another text than before is an edit of the item and of the project.
void RetitleItem(DataItem item, const std::string& title, const std::string& comments);

// Of a take: it was recorded and lies in no file of its own yet.
bool HasUnsavedRecording(DataItem take);
// That, or of a take or model: the user has edited it since it was saved.
bool HasUnsavedChanges(DataItem item);
// Of a take or model: its file has gone, or holds something else now, and only memory still has
// what lay there.
bool HasLostFile(DataItem item);
