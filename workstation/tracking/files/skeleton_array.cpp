/*
 * Keeps the document's models with their titles, comments, files and last saved bytes, next to two
 * lists of models to be streamed. lock_ guards these, and the getters hand out copies, so a caller
 * can go on with a model after the lock is released. New models go through Append, which settles
 * the id before the model is listed or stored. For files, Load appends a model and Serialize
 * writes one, and IsModified compares what a file would hold now with the bytes that MarkSaved
 * kept.
 */
#include "workstation/tracking/files/skeleton_array.h"

#include <algorithm>
#include <utility>

#include "workstation/base/mocap_archive.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/capture_space.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/meshes/mesh_reader.h"
#include "workstation/tracking/meshes/skinned_mesh.h"

namespace {

constexpr int32_t kHighestModelId = 0xFFFF;  // trajectories and the stream have 16 bits for it

void RetireModel(CSkeleton2& model) {
  model.SetEnabled(false);
  model.ReleaseMarkers();
}

// Whether the file leads to the model's mesh, which may have been found elsewhere.
bool NamesMesh(const std::string& path, const CSkeleton2& model) {
  if (model.mesh_path.empty()) return true;
  // Looks for the path in the form in which an archive stores a string, among the bytes of the
  // whole file.
  std::vector<uint8_t> name;
  CArchive text(&name);
  text.WriteString(model.mesh_path);
  text.Close();
  CArchive file(path, CArchive::load);
  std::vector<uint8_t> content(file.Size());
  file.ReadBytes(content.data(), content.size());
  return !std::ranges::search(content, name).empty();
}

}  // namespace

int CSkeletonArray::GetCount() const {
  std::lock_guard guard(lock_);
  return static_cast<int>(entries_.size());
}

CSkeletonArray::Entry CSkeletonArray::GetEntry(int index) const {
  std::lock_guard guard(lock_);
  // An index out of range gives an empty entry, and so GetAt gives a null model.
  return Has(index) ? entries_[index] : Entry{};
}

CSkeletonArray::Model CSkeletonArray::GetAt(int index) const { return GetEntry(index).model; }

std::vector<CSkeletonArray::Model> CSkeletonArray::GetAll() const {
  std::lock_guard guard(lock_);
  std::vector<Model> models;
  models.reserve(entries_.size());
  for (const Entry& entry : entries_) models.push_back(entry.model);
  return models;
}

int CSkeletonArray::FindById(int32_t id) const {
  std::lock_guard guard(lock_);
  return IndexOfId(id);
}

int CSkeletonArray::IndexOfId(int32_t id) const {
  // Takes no lock itself: FindById and Append hold it already.
  for (int i = 0; Has(i); ++i) {
    if (entries_[i].model->GetId() == id) return i;
  }
  return -1;
}

int CSkeletonArray::Add(Model model) {
  // Read before the move below, which leaves model null.
  std::string title = model->GetName();
  return Append({std::move(model), "", std::move(title), ""});
}

int CSkeletonArray::Append(Entry entry) {
  std::lock_guard guard(lock_);
  const auto is_free = [this](int32_t id) {
    return id > 0 && id <= kHighestModelId && id != CSkeleton2::kWizardId && IndexOfId(id) < 0;
  };
  if (!is_free(entry.model->GetId())) {
    // Finds the smallest free one: with 1, 2 and 4 taken, 3. An id that is free already is kept.
    int32_t id = 1;
    while (!is_free(id)) ++id;
    std::lock_guard model_guard(entry.model->GetLock());  // a wizard may have it tracked
    entry.model->SetId(id);
  }
  if (lists_new_models_) {
    for (auto* listed : ListsOf(StreamList::kBoth)) listed->push_back(entry.model);
  }
  entries_.push_back(std::move(entry));
  return static_cast<int>(entries_.size()) - 1;
}

void CSkeletonArray::RemoveAt(int index) {
  std::lock_guard guard(lock_);
  if (!Has(index)) return;
  // This copy keeps the model alive after its entry is gone.
  const Model model = entries_[index].model;
  entries_.erase(entries_.begin() + index);
  for (auto* listed : ListsOf(StreamList::kBoth)) std::erase(*listed, model);
  for (const Entry& entry : entries_) {
    entry.model->ForgetSkeleton(*model);
    model->ForgetSkeleton(*entry.model);
  }
  RetireModel(*model);
}

void CSkeletonArray::RemoveAll() {
  std::lock_guard guard(lock_);
  for (auto* listed : ListsOf(StreamList::kBoth)) listed->clear();
  for (const Entry& entry : std::exchange(entries_, {})) RetireModel(*entry.model);
}

// The models change places, but ids and streaming stay with the place: if the ids are 3 and 7, the
// model that moves to first gets 3, and it is streamed if its predecessor there was.
void CSkeletonArray::Exchange(int first, int second) {
  std::lock_guard guard(lock_);
  if (!Has(first) || !Has(second)) return;
  const Model a = entries_[first].model;
  const Model b = entries_[second].model;
  std::swap(entries_[first], entries_[second]);
  for (auto* listed : ListsOf(StreamList::kBoth)) {
    for (Model& model : *listed) model = model == a ? b : model == b ? a : model;
  }
  const auto set_id = [](CSkeleton2& model, int32_t id) {
    std::lock_guard model_guard(model.GetLock());
    model.SetId(id);
  };
  const int32_t id = a->GetId();
  set_id(*a, b->GetId());
  set_id(*b, id);
}

std::string CSkeletonArray::GetEntryFilePath(int index) const { return GetEntry(index).path; }
std::string CSkeletonArray::GetEntryText(int index) const { return GetEntry(index).title; }
std::string CSkeletonArray::GetEntrySecondText(int index) const { return GetEntry(index).comments; }

void CSkeletonArray::SetEntryFilePath(int index, const std::string& path) {
  // Comes before the lock, as it goes through the other entries and the document by itself. For an
  // entry with the same file it calls this method with an empty path, which ends the recursion.
  if (!path.empty()) ForgetFile(path, index);
  std::lock_guard guard(lock_);
  if (!Has(index) || entries_[index].path == path) return;
  entries_[index].path = path;
  entries_[index].saved.clear();  // It isn't known what this file holds.
}

void CSkeletonArray::SetEntryText(int index, const std::string& title) {
  std::lock_guard guard(lock_);
  if (!Has(index)) return;
  entries_[index].title = title;
  entries_[index].model->SetName(title);
}

void CSkeletonArray::SetEntrySecondText(int index, const std::string& comments) {
  std::lock_guard guard(lock_);
  if (Has(index)) entries_[index].comments = comments;
}

// --- Streaming ---

std::vector<std::vector<CSkeletonArray::Model>*> CSkeletonArray::ListsOf(StreamList list) {
  switch (list) {
    case StreamList::kBoth:
      return {&streamed_markers_, &streamed_bodies_};
    case StreamList::kMarkers:
      return {&streamed_markers_};
    case StreamList::kBodies:
      return {&streamed_bodies_};
  }
  return {};
}

void CSkeletonArray::List(int index, StreamList list) {
  std::lock_guard guard(lock_);
  // Built anew in the order of the entries: if C is listed out of A, B and C, listing index 0
  // gives A, C. A negative index stands for all.
  for (auto* listed : ListsOf(list)) {
    std::vector<Model> in_order;
    for (int i = 0; Has(i); ++i) {
      const Model& model = entries_[i].model;
      const bool is_meant = index < 0 || i == index;
      if (is_meant || std::ranges::count(*listed, model) > 0) in_order.push_back(model);
    }
    listed->swap(in_order);
  }
}

void CSkeletonArray::ListNewModels(bool on) {
  std::lock_guard guard(lock_);
  lists_new_models_ = on;
}

void CSkeletonArray::Unlist(int index, StreamList list) {
  std::lock_guard guard(lock_);
  for (auto* listed : ListsOf(list)) {
    if (index < 0) listed->clear();
    if (Has(index)) std::erase(*listed, entries_[index].model);
  }
}

void CSkeletonArray::UnlistObject(const CSkeleton2* model, StreamList list) {
  std::lock_guard guard(lock_);
  for (auto* listed : ListsOf(list)) {
    // Goes by the object, so it needn't have an entry.
    std::erase_if(*listed, [model](const Model& item) { return item.get() == model; });
  }
}

std::vector<CSkeletonArray::Model> CSkeletonArray::GetListed(StreamList list) const {
  std::lock_guard guard(lock_);
  if (list == StreamList::kMarkers) return streamed_markers_;
  if (list == StreamList::kBodies) return streamed_bodies_;
  return {};
}

// --- Files ---

void CSkeletonArray::Serialize(CMoCapArchive& archive) {
  if (archive.IsLoading()) return Load(archive);
  const Entry entry = GetEntry(ResolveIndex(archive.take_index));
  if (entry.model == nullptr) throw ArchiveError("There is no such model to save.");
  WriteModelFile(archive, {entry.title, entry.comments, entry.model});
}

// Empty for one that no file can hold.
std::vector<uint8_t> CSkeletonArray::ContentOf(const Entry& entry) {
  std::vector<uint8_t> content;
  try {
    // The entry's path lends the extension; without one WriteModelFile throws and the content is
    // empty.
    CMoCapArchive archive(&content, entry.path);
    WriteModelFile(archive, {entry.title, entry.comments, entry.model});
    archive.Close();
  } catch (const ArchiveError&) {
    // Some fields may have been written by the time it throws.
    content.clear();
  }
  return content;
}

void CSkeletonArray::ForgetFile(const std::string& path, int but) {
  for (int i = 0; i < GetCount(); ++i) {
    const std::string own = GetEntryFilePath(i);
    // An entry also counts if its path is spelt differently but leads to the same file.
    if (i == but || (own != path && !IsSameFile(own, path))) continue;
    SetEntryFilePath(i, "");
    // An entry that had a file now has none, which is a change to the document.
    CurrentDocument().SetModifiedFlag(true);
  }
}

void CSkeletonArray::MarkSaved(int index, const std::string& path) {
  // The path goes first: a new one clears the saved bytes, and ContentOf needs its extension.
  SetEntryFilePath(index, path);
  std::vector<uint8_t> content = ContentOf(GetEntry(index));
  std::lock_guard guard(lock_);
  if (Has(index)) entries_[index].saved = std::move(content);
}

bool CSkeletonArray::IsModified(int index) const {
  const Entry entry = GetEntry(index);
  // The bytes are compared, so a change that has been undone counts as none; an entry without
  // saved bytes counts as modified.
  return entry.model != nullptr && (entry.saved.empty() || ContentOf(entry) != entry.saved);
}

void CSkeletonArray::Load(CMoCapArchive& archive) {
  // Throws before anything is added, so a file that can't be read leaves the list as it was.
  const auto [title, comments, model] = ReadModelFile(archive);
  // A character has looked for its mesh already. The path of one that is nowhere stays: the disk
  // may only be missing today.
  if (model->GetTypeCode() == SceneItemType::kSkeleton && !model->mesh_path.empty()) {
    model->mesh_path =
        FindMeshFile(model->mesh_path, archive.GetFilePath()).value_or(model->mesh_path);
  }
  const std::string& path = archive.GetFilePath();
  // Goes in without a path; SetEntryFilePath then takes the path away from another entry that had
  // this file.
  const int index = Append({model, "", title.empty() ? model->GetName() : title, comments});
  SetEntryFilePath(index, path);
  GetHost().AddModelToScene(model);
  // With the ids that the model and its views have here.
  if (NamesMesh(path, *model)) MarkSaved(index, path);
  if (model->IsFaceTemplate()) SetCaptureSpace(CaptureSpace::kFacial);
}

void CSkeletonArray::LoadCharacter(const std::string& path) {
  const auto character = std::make_shared<CSkinnedMesh>();
  character->LoadFromFile(path);
  // Append picks another if this one is taken.
  character->SetId(GetCount() + 1);
  // No path goes with it, so the character counts as modified.
  Add(character);
  GetHost().AddModelToScene(character);
}
