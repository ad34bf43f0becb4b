#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "workstation/doors/doc.h"

class CArchive;
class CMoCapArchive;
class CSkeleton2;
struct BvhOptions;
struct ExportReport;
struct TakeSpan;

// The document's skeletons, rigid bodies and face templates, each with its file's path, title and
// comments, and the two lists of those that are streamed.
//
// Any thread may call anything. The array's lock is the document's model lock; it is held within a
// call only. Models are shared, so a thread that has got one keeps it whatever is removed. For an
// index outside the array the answer is null or empty, and changes do nothing.
class CSkeletonArray {
 public:
  using Model = std::shared_ptr<CSkeleton2>;

  int GetCount() const;
  Model GetAt(int index) const;
  std::vector<Model> GetAll() const;
  // -1 when there is none.
  int FindById(int32_t id) const;

  // Returns the index; the title is the model's name. A model whose id is missing, taken or the
  // wizard's gets the smallest free one from 1.
  int Add(Model model);
  // For those who still hold them, removed models are disabled and have no markers. They are in no
  // list, and no other model is linked to them.
  void RemoveAt(int index);
  void RemoveAll();
  // Each gets the other's index, id and places in the lists.
  void Exchange(int first, int second);

  std::string GetEntryFilePath(int index) const;
  std::string GetEntryText(int index) const;        // the title
  std::string GetEntrySecondText(int index) const;  // the comments
  void SetEntryFilePath(int index, const std::string& path);
  void SetEntryText(int index, const std::string& title);  // renames the model too
  void SetEntrySecondText(int index, const std::string& comments);

  // --- Streaming ---

  // Puts the model into the lists that it isn't in yet; all models for an index below 0. The lists
  // keep the order of the models, by which clients name what they receive.
  void List(int index, StreamList list);
  // While it is on, models that are added are appended at once.
  void ListNewModels(bool on);
  bool ListsNewModels() const {
    std::lock_guard guard(lock_);
    return lists_new_models_;
  }
  void Unlist(int index, StreamList list);
  void UnlistObject(const CSkeleton2* model, StreamList list);
  // Of one list; empty for kBoth.
  std::vector<Model> GetListed(StreamList list) const;
  // Both at one moment, into vectors that the caller keeps from frame to frame.
  void GetListed(std::vector<Model>& markers, std::vector<Model>& bodies) const {
    std::lock_guard guard(lock_);
    markers = streamed_markers_;
    bodies = streamed_bodies_;
  }

  // --- Files ---

  // Loading appends the model of a ".skl", ".rgb" or ".fct" file and hands it to the host; storing
  // writes the one that the archive's take_index names, the last for -1. Throws an ArchiveError
  // when it can't be done, and then the array is as it was. For the user interface's thread.
  void Serialize(CMoCapArchive& archive);
  // The same for the character of a ".x" file. It has no path of its own until it is saved, for
  // nothing is ever written to such a file.
  void LoadCharacter(const std::string& path);
  // The file holds something else now, or that of one index. Whoever else lay there has no file.
  void ForgetFile(const std::string& path, int but = -1);
  // The model lies in this file now.
  void MarkSaved(int index, const std::string& path);
  // Whether the model, its title or its comments differ from what its file holds, and for a model
  // without a file.
  bool IsModified(int index) const;
  // The index that -1 stands for there.
  int ResolveIndex(int index) const { return index == -1 ? GetCount() - 1 : index; }
  // Writes how one of the skeletons moves through the current 3D take. Throws an ArchiveError when
  // it can't be done, also when the take never shows the skeleton.
  void WriteBvh(CArchive& archive, const BvhOptions& options, const TakeSpan& span,
                const ExportReport& report) const;

 private:
  struct Entry {
    Model model;
    std::string path;
    std::string title;
    std::string comments;
    std::vector<uint8_t> saved = {};  // as it would have been written when it was loaded or saved
  };

  static std::vector<uint8_t> ContentOf(const Entry& entry);
  int Append(Entry entry);
  Entry GetEntry(int index) const;
  void Load(CMoCapArchive& archive);

  // These want the lock held.
  bool Has(int index) const { return index >= 0 && index < static_cast<int>(entries_.size()); }
  int IndexOfId(int32_t id) const;
  std::vector<std::vector<Model>*> ListsOf(StreamList list);

  mutable std::mutex lock_;
  std::vector<Entry> entries_;
  std::vector<Model> streamed_markers_;
  std::vector<Model> streamed_bodies_;
  bool lists_new_models_ = false;
};
