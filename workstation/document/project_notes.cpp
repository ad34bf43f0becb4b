#include "workstation/document/project_notes.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "workstation/base/archive.h"
#include "workstation/base/log.h"
#include "workstation/data/takes/recording_file.h"

namespace {

constexpr std::string_view kNotesName = "tempprj.bin";

// Without a place for recordings there are no notes, and whoever records is told of that.
void WithoutFail(const std::function<void()>& work) {
  try {
    work();
  } catch (const ArchiveError& error) {
    LogWarning("%s", error.what());
  }
}

}  // namespace

void ProjectNotes::Add(const std::string& project, const NewFile& file) {
  WithoutFail([&] {
    if (last_ == nullptr || last_->GetTitle() != project) {
      last_ = files_.emplace_back(std::make_shared<CRecordingFile>(kNotesName, project));
    }
    std::vector<uint8_t> note;
    CArchive archive(&note);
    archive.WriteString(file.path);
    archive.WriteString(file.replaced);
    last_->WriteRecord(note);
    last_->Sync();
  });
}

std::vector<ProjectNotes::NewFile> ProjectNotes::TakeUp(const std::string& project) {
  std::vector<std::shared_ptr<CRecordingFile>> found;
  for (const std::string& path : CRecordingFile::List(kNotesName)) {
    WithoutFail([&] {
      const auto notes = CRecordingFile::Adopt(path);
      if (notes != nullptr && notes->GetTitle() == project) found.push_back(notes);
    });
  }
  std::ranges::stable_sort(found, {}, [](const auto& notes) { return notes->GetBeginning(); });
  std::vector<NewFile> files;
  for (const auto& notes : found) {
    WithoutFail([&] {
      notes->ForEachRecord([&](CRecordingFile::Bytes note) {
        CArchive archive(note);
        std::string new_path = archive.ReadString();
        files.push_back({std::move(new_path), archive.ReadString()});
      });
    });
  }
  files_.insert(files_.end(), found.begin(), found.end());
  // What takes another's place comes when that is there.
  std::ranges::stable_partition(files, [](const NewFile& file) { return file.replaced.empty(); });
  return files;
}

void ProjectNotes::Discard() {
  for (const auto& notes : files_) notes->Discard();
  files_.clear();
  last_.reset();
}
