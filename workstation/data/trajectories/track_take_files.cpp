/*
 * Moves takes between memory and their files. Selecting a take unloads the current one and reads
 * the other from its path, loading a file adds a take, and saving commits the new file only after
 * all of it was written. A damaged file still gives what could be read; its take is marked
 * incomplete and the error goes on. A take that isn't loaded is saved by copying its file.
 */
#include <exception>
#include <mutex>
#include <utility>

#include "workstation/base/file_version.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/host.h"

namespace {

// Returns the error of a damaged file that still has something to show; throws when it hasn't.
std::exception_ptr LoadWhatThereIs(C3DTakeContent& content, CMoCapArchive& archive) {
  try {
    content.Load(archive);
    return nullptr;
  } catch (const ArchiveError&) {
    if (!content.HasTracks()) throw;
    return std::current_exception();
  }
}

// Appends a take's file with another title and other notes. Files from before there were titles are
// brought into the present form.
void CopyRetitledTake(const std::string& path, const std::string& title, const std::string& notes,
                      CMoCapArchive& archive) {
  CMoCapArchive source(path, CArchive::load);
  // From version 1 on, only the two texts are replaced. The header repeats the version of the
  // source, because the rest is passed on in that version's layout.
  if (const int version = source.ReadHeader(); version >= 1) {
    archive.WriteHeader(version);
    for (const std::string* const text : {&title, &notes}) {
      source.ReadString();
      archive.WriteString(*text);
    }
    return CopyRestInto(source, archive);
  }
  // Opened a second time, since the first archive is already past its header and Load reads from
  // the start.
  CMoCapArchive whole(path, CArchive::load);
  C3DTakeContent content;
  content.Load(whole);
  content.title = title;
  content.notes = notes;
  content.Store(archive);
}

}  // namespace

bool C3DTrackStreamArray::SelectTake(int take) {
  if (take >= GetTakeCount()) return false;
  take = take < 0 ? -1 : take;
  const Take* current = FindTake(-1);
  // The same number again is no reason to stop when the take isn't loaded: its file is then read
  // once more.
  if (take == current_take_ && (!current || current->loaded)) return true;

  UnloadTake(current_take_);
  {
    // Released before LoadCurrentTake, as AdoptContent takes this lock itself.
    std::lock_guard guard(lock_);
    current_take_ = take;
    model_map_.clear();
  }
  try {
    LoadCurrentTake();
    return true;
  } catch (const ArchiveError& error) {
    GetHost().ShowMessage(error.what());
    // True when a damaged file still gave some trajectories. There is a take here, as
    // LoadCurrentTake returns without an error when there is none.
    return FindTake(-1)->loaded;
  }
}

bool C3DTrackStreamArray::SelectWholeTake(int take) {
  // Asked first, because SelectTake loads the take. One that was in memory already is accepted
  // even if it is incomplete.
  const bool was_in_memory = FindTake(take) && FindTake(take)->loaded;
  return SelectTake(take) && (was_in_memory || !IsTakeIncomplete(take));
}

// Throws when its file is damaged, whether there was something to load or not.
void C3DTrackStreamArray::LoadCurrentTake() {
  Take* take = FindTake(-1);
  if (!take || take->path.empty()) return;
  CMoCapArchive archive(TakeFilePath(take->path), CArchive::load);
  const std::string change = DescribeChangeByOthers(archive.GetFilePath());
  C3DTakeContent content;
  const std::exception_ptr damage = LoadWhatThereIs(content, archive);
  archive.NoteFileVersion();
  // The texts in memory win over those in the file, as they may have been changed since it was
  // written.
  content.title = take->content.title;
  content.notes = take->content.notes;
  AdoptContent(*take, std::move(content), !damage);
  if (damage) std::rethrow_exception(damage);
  if (!change.empty()) GetHost().ShowMessage(change);
}

void C3DTrackStreamArray::AddLoadedTake(CMoCapArchive& archive) {
  C3DTakeContent content;
  // Throws before NewTake when there is nothing to show, so no empty take is left behind.
  const std::exception_ptr damage = LoadWhatThereIs(content, archive);
  archive.NoteFileVersion();
  Take& take = takes_[NewTake()];
  take.path = archive.GetFilePath();
  const bool has_title = archive.version >= 1;
  if (!has_title) content.title = take.content.title;
  AdoptContent(take, std::move(content), !damage);
  GetHost().PostMessage(HostMessage::kRefreshTakes);
  if (damage) std::rethrow_exception(damage);
}

void C3DTrackStreamArray::AdoptContent(Take& take, C3DTakeContent content, bool complete) {
  std::lock_guard guard(lock_);
  take.content = std::move(content);
  take.loaded = true;
  take.incomplete = !complete;
  frame_rate_ = take.content.frame_rate;
  BindTakeModels();
}

bool C3DTrackStreamArray::StoreTake(CMoCapArchive& archive) const {
  const Take* take = FindTake(archive.take_index);
  if (!take) return false;
  const std::string own_file = TakeFilePath(take->path);
  if (!take->loaded) {
    if (own_file.empty()) return false;
    if (take->retitled) {
      CopyRetitledTake(own_file, take->content.title, take->content.notes, archive);
    } else {
      CopyFileInto(own_file, archive);
    }
    return true;
  }
  if (!take->content.HasTracks()) return false;
  // A partial take may go into any file but its own, where it would replace the part that couldn't
  // be read.
  if (take->incomplete && IsSameFile(own_file, archive.GetFilePath())) {
    throw ArchiveDataError("\"" + archive.GetFilePath() +
                           "\" is damaged and only a part of the take could be read, so the take "
                           "can't be saved over it. Save it under another name.");
  }
  take->content.Store(archive);
  return true;
}

bool C3DTrackStreamArray::Serialize(CMoCapArchive& archive) {
  if (archive.IsStoring()) return StoreTake(archive);
  AddLoadedTake(archive);
  return true;
}

bool C3DTrackStreamArray::SaveTake(int take, const std::string& path) {
  const Take* const own = FindTake(take);
  if (own && !IsSameFile(TakeFilePath(own->path), TakeFilePath(path))) {
    for (const Take& other : takes_) {
      if (&other == own) continue;
      CheckIsNotFileOf(other.path, other.content.title, other.loaded, TakeFilePath(path));
    }
  }
  SafeFile file(TakeFilePath(path));
  CMoCapArchive archive(file);
  archive.take_index = take;
  if (!Serialize(archive)) return false;
  // A false answer or an exception from Serialize never gets here, so the file that had this name
  // stays as it was.
  file.Commit();
  MarkTakeSaved(take, path);
  return true;
}

void C3DTrackStreamArray::MarkTakeSaved(int take, const std::string& path) {
  Take* saved = FindTake(take);
  if (!saved) return;
  saved->path = path;
  saved->incomplete = false;
  saved->retitled = false;
  // A take that isn't loaded was only copied from its file, which says nothing about changes to
  // the one in memory.
  if (saved->loaded) SetModified(false);
}
