/*
 * Takes items out of the document by index. The public calls word a question and pass the indexes
 * to Close, which gets all answers before it removes a take: about edits in memory, about closing
 * itself, about saving each take, and about frames that the next take would displace. Cancelling
 * anywhere therefore leaves the list whole, though takes that were saved on the way stay saved.
 * Models branch off to CloseModels.
 */
#include <algorithm>

#include "workstation/document/items/data_commands.h"
#include "workstation/document/items/model_commands.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/scene_video_of_take.h"

namespace {

// The wording for one kind. A single item's title goes between the first two texts, so a 2D take
// "a" gives: Close Take "a"?
struct CloseQuestions {
  DataKind kind;
  const char* before_title;
  const char* behind_title;
  const char* all;
  const char* selected;
};

// Null for what can't be closed.
const CloseQuestions* FindCloseQuestions(DataKind kind) {
  static constexpr CloseQuestions kQuestions[] = {
      {DataKind::k2DTake, "Close Take \"", "\"?", "Close All Takes?", "Close Selected Takes?"},
      {DataKind::k3DTake, "Close Trajectory \"", "\"?", "Close All Trajectories?",
       "Close Selected Trajectories?"},
      {DataKind::kSkeleton, "Close skeleton ", "?", "Close all skeletons?",
       "Close selected skeletons?"},
      {DataKind::kRigidBody, "Close rigid body ", "?", "Close all rigid bodies?",
       "Close selected rigid bodies?"},
      {DataKind::kFaceTemplate, "Close face template ", "?", "Close all face templates?",
       "Close selected face templates?"},
      {DataKind::kGrayscaleTake, "Close Scene AV File \"", "\"?", "Close All Scene AV Files?",
       "Close Selected Scene AV Files?"},
  };
  // The table is static, so the pointer stays good after the return. Calibrations have no entry
  // and give null.
  const auto found = std::ranges::find(kQuestions, kind, &CloseQuestions::kind);
  return found != std::end(kQuestions) ? found : nullptr;
}

// The indexes of these three descend, so that each is still good when its turn comes.

void Remove2DTakes(CMoCapDoc& document, const std::vector<int>& takes) {
  // The manager would load whichever take moves up, also one that goes next. So the one that stays
  // is chosen first.
  const auto stays = [&](int take) { return take >= 0 && std::ranges::count(takes, take) == 0; };
  const int current = DocGet2DCurrentTakeIndex();
  if (!stays(current)) {
    int next = 0;
    // Finds the nearest take before the current one that stays, or else the first one behind it.
    // Of six takes with 5, 3 and 1 going and 5 current, next ends at 4. If 0 is current and goes
    // alone, next becomes 1. When all go it remains 0.
    for (int take = 0; take < DocGet2DTakeCount(); ++take) {
      if (stays(take) && (take < current || !stays(next))) next = take;
    }
    DocSelect2DTake(next, false);
    // Once its take has gone, nobody knows whose video it was.
    if (CurrentAppMode == AppMode::kEdit && DocIs2DDataActive()) SelectSceneVideoOfCurrentTake();
  }
  for (const int take : takes) document.Get2DTakes()->RemoveTake(take, true);

  if (DocGet2DTakeCount() == 0 && DocGet3DTakeCount(true) > 0) DocPlay(PlayedData::k3D);
  DocRemove3DMarkerFrame(-1);
  DocRebuildActiveCameras();  // and with that the reconstruction begins anew
}

void Remove3DTakes(CMoCapDoc& document, const std::vector<int>& takes) {
  // Has to be known before the loop, because removing takes moves the indexes.
  const bool current_goes = std::ranges::count(takes, DocGet3DCurrentTakeIndex()) > 0;
  for (const int take : takes) document.Get3DTakes()->RemoveTake(take, false);
  if (DocGet3DTakeCount(true) == 0) {
    DocPlay(PlayedData::k2D);
  } else if (current_goes) {
    LoadCurrent3DTake();
  }
}

void RemoveGrayscaleTakes(CMoCapDoc& document, const std::vector<int>& takes) {
  for (const int take : takes) document.GetGrayscaleTakes()->RemoveTake(take, true);
  NoteChange(Change::kTakes);
  RefreshTimelineOfImages();
}

}  // namespace

bool DataCommands::CloseData(DataKind kind, int index, bool ask) {
  const CloseQuestions* const questions = FindCloseQuestions(kind);
  if (questions == nullptr) return false;
  // A negative index means the current item, also for the title in the question.
  if (index < 0) index = CurrentDataItem(kind);
  std::string title = GetItemTexts({kind, index}).title;
  if (title.empty()) title = "untitled";  // as in the assets tree
  // Without `ask` the empty text skips the confirmation, but questions about saving still come.
  return Close(kind, {index}, ask ? questions->before_title + title + questions->behind_title : "");
}

bool DataCommands::CloseAllData(DataKind kind) {
  const CloseQuestions* const questions = FindCloseQuestions(kind);
  return questions != nullptr && Close(kind, ListDataItems(kind), questions->all);
}

bool DataCommands::CloseSelectedData(DataKind kind, std::vector<int> indexes) {
  const CloseQuestions* const questions = FindCloseQuestions(kind);
  return questions != nullptr && Close(kind, std::move(indexes), questions->selected);
}

bool DataCommands::Close(DataKind kind, std::vector<int> indexes, const std::string& question) {
  std::vector<int> closing = ListDataItems(kind);
  // Filtering the document's own list drops duplicates and unknown indexes and keeps the list's
  // order: {5, 1, 3} becomes {1, 3, 5}.
  std::erase_if(closing, [&](int index) { return std::ranges::count(indexes, index) == 0; });
  TakeCommand command;
  if (closing.empty() || (IsTakeKind(kind) && !command.Begin())) return false;

  // For other kinds this is -1, which matches nothing in the list.
  const int in_memory = kind == DataKind::k3DTake ? DocGet3DCurrentTakeIndex() : -1;
  if (std::ranges::count(closing, in_memory) > 0 && !command.MayDrop3DTake()) return false;
  if (!question.empty() && !Confirm(question)) return false;
  if (IsModelKind(kind)) return CloseModels(std::move(closing));
  for (const int index : closing) {
    // The user has already said no to saving these edits in MayDrop3DTake and isn't asked twice.
    const bool was_declined = index == in_memory && TakeCommand::AreEditsDeclined();
    if (!was_declined && !OfferToSave({kind, index})) return false;
  }
  // The take that is played next has a recording and images of its own.
  const bool is_played = kind == (DocIs3DDataActive() ? DataKind::k3DTake : DataKind::k2DTake) &&
                         std::ranges::count(closing, CurrentDataItem(kind)) > 0;
  const bool has_next = closing.size() < ListDataItems(kind).size();
  // The kind being closed is excepted, since OfferToSave has just asked about it.
  if (is_played && has_next && !MayDropFrames(kind)) return false;

  const WaitCursor wait;
  // Removing from the back keeps the lower indexes valid.
  std::ranges::reverse(closing);
  CMoCapDoc& document = *GetDocument();
  if (kind == DataKind::k2DTake) {
    Remove2DTakes(document, closing);
  } else if (kind == DataKind::k3DTake) {
    Remove3DTakes(document, closing);
  } else {
    RemoveGrayscaleTakes(document, closing);
  }
  document.SetModifiedFlag(true);
  return true;
}
