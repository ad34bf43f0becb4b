/*
 * Opens files into the document and saves its items. Each command settles the refusals and dialogs
 * first, then loads or writes, and turns an ArchiveError into one message. The saving paths meet
 * in WriteItem, which retitles the item, guards its own file against replacement and notes a
 * changed path. SaveItem saves a known item, whereas SaveAnyData first derives the kind and the
 * item from the chosen file. The offers to save return true when the caller may go on, which
 * includes the answer no.
 */
#include <algorithm>
#include <filesystem>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/base/timeline_values.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/items/data_commands.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/project_file.h"
#include "workstation/document/replacing.h"
#include "workstation/document/take_export.h"

namespace {

// kAny for a name that ends in none of their extensions, in lower case.
DataKind KindByFileName(const std::string& path) {
  // The comparison respects case, so "prop.RGB" names no kind.
  for (const DataKind kind : DataCommands::kFileKinds) {
    if (path.ends_with(DataFileExtension(kind))) return kind;
  }
  return DataKind::kAny;
}

void CompleteExtension(std::string& path, DataKind kind) {
  // Other endings are kept and extended: "prop.RGB" saved as a rigid body becomes "prop.RGB.rgb".
  if (!path.ends_with(DataFileExtension(kind))) path += DataFileExtension(kind);
}

// --- Opening ---

// A calibration needs cameras: without any, the user is offered those that it was made for.
bool FindCamerasFor(const std::string& calibration) {
  if (DocGetCameraCount(SceneItemType::kLumoraCam) > 0) return true;
  std::vector<int32_t> ids;
  CMoCapArchive archive(calibration, CArchive::load);
  ReadCameraIdsFromProfile(archive, ids);
  GetHost().SelectCameras(&ids);
  // Counted anew after the dialog, so choosing no camera gives false.
  return DocGetCameraCount() > 0;
}

// Throws at the first that can't be read.
void LoadChosenFiles(CMoCapDoc& document, const std::vector<std::string>& paths) {
  const int first_2d = DocGet2DTakeCount();
  for (const std::string& path : paths) {
    // Among the data of this one it would replace the calibration and all settings.
    if (DataKindOf(path) == DataKind::kProject) {
      throw ArchiveDataError("\"" + path + "\" is a project. Open it with File > Open Project.");
    }
    const DataKind kind = KindByFileName(path);
    // Ends the whole opening without a message, since the user has declined the cameras; files
    // further down the list aren't read.
    if (kind == DataKind::kCalibration && !FindCamerasFor(path)) return;
    // A new take or model goes behind the last of its list. The count is read for each file
    // because the one before may have added to it. Models of all kinds share one list.
    const int index = kind == DataKind::k2DTake   ? DocGet2DTakeCount()
                      : kind == DataKind::k3DTake ? DocGet3DTakeCount(true)
                      : IsModelKind(kind)         ? DocGetSkeletonCount()
                                                  : 0;
    // Among several 2D takes the last argument is true for the first alone. With two takes already
    // there and three files, index 2 gets true, 3 and 4 get false.
    document.LoadFile(path, index, kind != DataKind::k2DTake || index == first_2d);
  }
}

// --- Saving ---

bool TellNothingToSave(DataKind kind, const std::string& title) {
  const char* const noun = kind == DataKind::k2DTake         ? "2D take"
                           : kind == DataKind::k3DTake       ? "trajectory take"
                           : kind == DataKind::kSkeleton     ? "skeleton"
                           : kind == DataKind::kRigidBody    ? "rigid body"
                           : kind == DataKind::kFaceTemplate ? "face template"
                           : kind == DataKind::kCalibration  ? "calibration"
                                                             : "greyscale take";
  // An empty title means that there is no such item at all; with a title, the item exists but has
  // nothing in it. The result is false throughout, so callers can return it directly.
  GetHost().ShowMessage(title.empty()
                            ? Format("There is no %s to save.", noun)
                            : Format("The %s \"%s\" has no frames to save.", noun, title.c_str()));
  return false;
}

// False when its file can't be read, which the user is told, or the user cancels.
bool MakeCurrentForSaving(CMoCapDoc& document, DataItem item, bool select_2d) {
  if (item.kind == DataKind::k3DTake) return document.Get3DTakes()->SelectTake(item.index);
  if (item.kind != DataKind::k2DTake || !select_2d || CurrentAppMode != AppMode::kEdit) return true;
  if (item.index == DocGet2DCurrentTakeIndex()) return true;
  // Another 2D take is about to push the current frames and images out of memory.
  if (!DataCommands::MayDropFrames()) return false;
  // Tells a failed load from a take that is merely empty: one with a path that has no frames after
  // its selection couldn't be read.
  const bool lies_in_file = !DocGet2DTakeFilePath(item.index).empty();
  DocSelect2DTake(item.index, true);
  return !lies_in_file || !document.Get2DTakes()->GetTakeStream().IsEmpty();
}

bool IsThereToSave(DataItem item) {
  // A calibration is there as soon as there are cameras, whatever the index.
  const bool is_there = item.kind == DataKind::kCalibration ? DocGetCameraCount() > 0
                        : IsModelKind(item.kind)
                            ? DocHoldSkeleton(item.index) != nullptr
                            : item.index >= 0 && item.index < std::ssize(ListDataItems(item.kind));
  return is_there || TellNothingToSave(item.kind, {});
}

}  // namespace

void DataCommands::OpenData(DataKind kind) {
  CMoCapDoc* const document = GetDocument();
  const bool is_known = kind == DataKind::kAny || kind == DataKind::kSceneVideo ||
                        std::ranges::count(kFileKinds, kind) > 0;
  if (document == nullptr || !is_known) return;
  TakeCommand command;
  const bool may_be_take = kind == DataKind::kAny || IsTakeKind(kind);
  // Both checks come before the file dialog, so nobody chooses files in vain.
  if (may_be_take && (!command.Begin() || !MayDropFrames())) return;
  if (!command.MayDrop3DTake()) return;
  const std::vector<std::string> paths = ChooseFilesToOpen(kind);

  // The state before loading. The comparisons below tell from it what has arrived, also after an
  // exception, when nothing else says how far the loading got.
  const int first_2d = DocGet2DTakeCount();
  const int first_3d = DocGet3DTakeCount(true);
  const bool played_3d = DocIs3DDataActive();
  const CaptureSpace space = CurrentCaptureSpace;
  const int models = DocGetSkeletonCount();
  try {
    LoadChosenFiles(*document, paths);
  } catch (const ArchiveError& error) {
    // Of a damaged file there may be a part to look at.
    if (DocGet3DTakeCount(true) > first_3d) {
      document->SetModifiedFlag(true);
      DocPlayInEditMode(PlayedData::k3D);
    } else if (DocGet2DTakeCount() == first_2d && played_3d) {
      DocPlay(PlayedData::k3D);
    }
    GetHost().ShowMessage(error.what());
  }
  // Each was current while it was read.
  if (DocGet3DTakeCount(true) > first_3d) document->Get3DTakes()->SelectTake(first_3d);
  // A face's template brings its own, in which bodies are tracked badly, and which outlasts it.
  if (CurrentCaptureSpace != space && models > 0) {
    GetHost().TellDone("Set up for a face. For bodies choose Fullbody in the menu Volume");
  }
}

bool DataCommands::IsAnythingToSave() {
  // Greyscale takes are left out, as kAny doesn't stand for them.
  return DocGetCameraCount() + DocGet2DTakeCount() + DocGet3DTakeCount(true) +
             DocGetSkeletonCount() >
         0;
}

bool DataCommands::WriteItem(DataItem item, const ItemTexts& texts, SaveOrder order) {
  CMoCapDoc& document = *GetDocument();
  // The title goes into the item first because the saving calls below get just a path and an
  // index.
  RetitleItem(item, texts.title, texts.comments);
  const std::string path_before = GetItemTexts(item).path;
  // Saving a 2D take among others goes through SaveTake, which leaves the calibration behind it
  // alone; the direct order goes through SaveFile.
  const bool keeps_calibration = item.kind == DataKind::k2DTake && order == SaveOrder::kAmongOthers;
  // The user has chosen any other file, and agreed to replace it.
  const std::optional<std::string> file =
      texts.path == path_before ? AskBeforeReplacing(TakeFilePath(texts.path)) : texts.path;
  // The user has declined to replace or evade the file.
  if (!file) return false;
  // An unchanged answer keeps the path in the form in which the item holds it. Otherwise the
  // answer is a new name, such as "a(1).pt2" beside a foreign "a.pt2".
  const std::string& path = *file == TakeFilePath(texts.path) ? texts.path : *file;
  try {
    const WaitCursor wait;
    if (!(keeps_calibration ? document.Get2DTakes()->SaveTake(item.index, path)
                            : document.SaveFile(path, item.index))) {
      return TellNothingToSave(item.kind, texts.title);
    }
  } catch (const ArchiveError& error) {
    GetHost().ShowMessage(error.what());
    return false;
  }
  const std::string new_path = GetItemTexts(item).path;  // calibrations have none
  if (new_path != path_before) {
    document.SetModifiedFlag(true);
    // Of a model the document has noted it.
    if (document.project_notes && IsTakeKind(item.kind)) {
      // Names the former file too, so that the take isn't listed twice when the notes are taken
      // up.
      document.project_notes->Add(document.GetPathName(),
                                  {TakeFilePath(new_path), TakeFilePath(path_before)});
    }
  }
  const std::filesystem::path written = new_path.empty() ? path : new_path;
  GetHost().TellDone("Saved " + written.filename().string());
  NoteChange(ChangeOf(item.kind));
  return true;
}

bool DataCommands::SaveData(DataKind kind, int index, bool always_ask, bool select_first) {
  if (GetDocument() == nullptr) return false;
  if (kind == DataKind::kAny) return SaveAnyData(select_first);
  if (index < 0) index = CurrentDataItem(kind);
  // Comes before SaveItem because selecting other trajectories would replace the recording and
  // images that are shown.
  if (kind == DataKind::k3DTake && !MaySelectTrajectories(index)) return false;
  return SaveItem({kind, index}, always_ask, select_first, SaveOrder::kThisItem);
}

bool DataCommands::SaveItem(DataItem item, bool always_ask, bool select_first, SaveOrder order) {
  const DataKind kind = item.kind;
  TakeCommand command;
  // SaveAllData calls this with its own command already begun, so Begin has to succeed within
  // another one.
  if ((IsTakeKind(kind) && !command.Begin()) || !IsThereToSave(item)) return false;
  if (kind == DataKind::k3DTake && !command.MaySelect3DTake(item.index)) return false;

  ItemTexts texts = GetItemTexts(item);
  // The texts go in as the proposal and come back as the choice. An item that has a file is saved
  // there without a dialog unless `always_ask` is set.
  if ((always_ask || texts.path.empty()) && !ChooseFileOf(kind, texts)) return false;
  return MakeCurrentForSaving(*GetDocument(), item, select_first) && WriteItem(item, texts, order);
}

// The one that is shown. Where none of several is, as with models, the user chooses; nothing when
// they cancel.
std::optional<int> DataCommands::FindItemFor(const std::string& file, DataKind kind) {
  if (kind == DataKind::k3DTake) return FindPlayedTrajectories();
  const std::vector<int> indexes = ListDataItems(kind);
  const bool is_shown = kind == DataKind::k2DTake && DocIs2DDataActive();
  // With a single item there is nothing to choose. With none, the index that results is turned
  // down by IsThereToSave, which also tells the user.
  if (is_shown || indexes.size() < 2) return CurrentDataItem(kind);
  std::vector<std::string> names;
  std::string proposed;
  for (const int index : indexes) {
    const ItemTexts texts = GetItemTexts({kind, index});
    const std::string own_file = std::filesystem::path(texts.path).filename();
    // The file name tells items with equal titles apart, as in "Ball (ball.rgb)".
    names.push_back(own_file.empty() ? texts.title : texts.title + " (" + own_file + ")");
    // Whoever picks the file of one of the items probably means that item, so it is proposed.
    if (IsSameFile(TakeFilePath(texts.path), file)) proposed = names.back();
  }
  const std::string name = std::filesystem::path(file).filename();
  const auto chosen = ChooseItem("What is to be saved in " + name + "?", names, proposed);
  if (!chosen) return {};
  // The names were added in the order of the indexes, so a position in one list serves for the
  // other.
  return indexes.at(std::ranges::find(names, *chosen) - names.begin());
}

bool DataCommands::SaveAnyData(bool select_first) {
  DataKind kind = DataKind::kAny;
  ItemTexts texts;
  if (!ChooseFileToSave(kind, texts)) return false;
  // A known extension outweighs the filter: "copy.pt3" saves trajectories even with the filter on
  // calibrations.
  if (const DataKind named = KindByFileName(texts.path); named != DataKind::kAny) kind = named;
  CompleteExtension(texts.path, kind);

  TakeCommand command;
  if (IsTakeKind(kind) && !command.Begin()) {
    // SaveItem refuses silently in this case. Here the user has already chosen a file and must
    // learn why it isn't written.
    GetHost().ShowMessage("Takes can't be saved while the cameras run.");
    return false;
  }
  const std::optional<int> index = FindItemFor(texts.path, kind);
  if (!index) return false;
  const DataItem item{kind, *index};
  if (!IsThereToSave(item)) return false;
  if (kind == DataKind::k3DTake && !command.MaySelect3DTake(item.index)) return false;
  const ItemTexts own = GetItemTexts(item);
  // What the dialog left empty keeps the item's own text instead of erasing it.
  if (texts.title.empty()) texts.title = own.title;
  if (texts.comments.empty()) texts.comments = own.comments;
  return MakeCurrentForSaving(*GetDocument(), item, select_first) &&
         WriteItem(item, texts, SaveOrder::kThisItem);
}

bool DataCommands::ChooseFileOf(DataKind kind, ItemTexts& texts) {
  // Proposes a name made from the title, unless there is a path already.
  if (texts.path.empty() && !texts.title.empty()) {
    texts.path = FileNameFromTitle(texts.title).append(DataFileExtension(kind));
  }
  if (!ChooseFileToSave(kind, texts)) return false;
  CompleteExtension(texts.path, kind);
  return true;
}

void DataCommands::SaveAllData(DataKind kind) {
  if (IsModelKind(kind)) {
    for (int index = 0; const auto& model : DocHoldSkeletons()) {
      // The index counts through all models while the kind is taken from each one, so asking for
      // skeletons saves rigid bodies as well.
      if (!SaveData(KindOfModel(*model), index++, false)) return;
    }
    return;
  }
  TakeCommand command;
  // Index -1 equals no current take, so the question comes whenever trajectories are played.
  if (!command.Begin() || (kind == DataKind::k3DTake && !MaySelectTrajectories(-1))) return;
  std::vector<int> takes = ListDataItems(kind);
  const int current = CurrentDataItem(kind);
  if (kind == DataKind::k3DTake && HasUnsavedChanges({kind, current})) {
    // The edited take lies in memory and selecting another would raise the question about its
    // edits. With 1 current, {0, 1, 2} becomes {1, 0, 2}; the others keep their order.
    std::ranges::stable_partition(takes, [current](int take) { return take == current; });
  }
  for (const int take : takes) {
    if (!SaveItem({kind, take}, false, false, SaveOrder::kAmongOthers)) return;
  }
  DocSetPlaybackTime(CurrentTime);  // the take that is shown may have been away from memory
}

bool DataCommands::MayDropFrames(DataKind except) {
  for (const DataKind kind : {DataKind::k2DTake, DataKind::kGrayscaleTake}) {
    const DataItem take{kind, CurrentDataItem(kind)};
    // The first refusal ends the loop, so after cancelling the take the user isn't asked about the
    // images.
    if (kind != except && HasLostFile(take) && !OfferToSaveLost(take)) return false;
  }
  return true;
}

bool DataCommands::MaySelectTrajectories(int take) {
  // While 2D data is played, selecting trajectories leaves the recording and images alone. The
  // current take changes nothing either.
  return !DocIs3DDataActive() || take == DocGet3DCurrentTakeIndex() || MayDropFrames();
}

bool DataCommands::OfferToSaveLost(DataItem take) {
  const Answer answer = GetHost().AskYesNoCancel(SaveQuestion(OwnFileOf(take), true));
  // No accepts the loss. Yes counts only once the file is written, and cancelling stops the
  // caller.
  return answer == Answer::kNo ||
         (answer == Answer::kYes && WriteItem(take, GetItemTexts(take), SaveOrder::kAmongOthers));
}

bool DataCommands::OfferToSave(DataItem take) {
  // A lost file comes first, because a take without changes would otherwise pass although memory
  // alone has its frames.
  if (HasLostFile(take)) return OfferToSaveLost(take);
  if (!HasUnsavedChanges(take)) return true;
  ItemTexts texts = GetItemTexts(take);
  // A recording that has a path couldn't be saved there.
  const bool needs_file = texts.path.empty() || HasUnsavedRecording(take);
  const Answer answer = GetHost().AskYesNoCancel(
      HasUnsavedRecording(take)
          ? Format("The recording of \"%s\" lies in no file yet. Save it?", texts.title.c_str())
          : SaveQuestion(needs_file ? texts.title : TakeFilePath(texts.path), false));
  // No lets the closing go on without saving; cancelling stops it.
  if (answer != Answer::kYes) return answer == Answer::kNo;
  return (!needs_file || ChooseFileOf(take.kind, texts)) &&
         WriteItem(take, texts, SaveOrder::kAmongOthers);
}
