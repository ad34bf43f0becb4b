#include "workstation/wizards/shared/save_page.h"

#include <utility>

#include "workstation/base/archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/items/model_commands.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/files/skeleton_array.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/wizards/shared/model_names.h"

SavePage::SavePage(int id, CWizardMainDlg& frame, Slot slot, QString title, QString subtitle,
                   Controls controls)
    : ModelPage(id, frame, slot,
                {.step = "Save",
                 .title = std::move(title),
                 .subtitle = std::move(subtitle),
                 .header_picture = true}),
      controls_(std::move(controls)) {}

void SavePage::BuildPage(FormRows& rows) {
  rows.Text(controls_.name_field, "Name:", &name_);
  rows.Note(kPlaceNote);
  rows.Lines(controls_.comment_field, "Comment:", &comment_);
  rows.Check(controls_.save_box, controls_.save_text, &saves_model_);
}

void SavePage::OnLoadPage() {
  const auto& original = frame_.GetOriginal();
  const bool is_correction = original != nullptr && FindModelIndex(*original) >= 0;
  ShowItem(kPlaceNote, is_correction);
  if (!is_correction) return;
  SetItemText(kPlaceNote,
              ToQt("As \"" + original->GetName() +
                   "\" it takes the former one's place. Under another name both stay in "
                   "the project, and look for the same markers."));
}

void SavePage::OnEnterPage(bool) {
  name_ = GetModel() != nullptr ? GetModel()->GetName() : "";
  path_.clear();
}

bool SavePage::CanLeavePage(bool forward) {
  if (!forward || GetModel() == nullptr) return true;
  const bool is_saved = AcceptName() && (!saves_model_ || SaveModelFile()) && SaveOtherFiles();
  Load();
  return is_saved;
}

std::string SavePage::ProposeFile(const std::string& title, const std::string& extension) {
  const std::string name = DatedTakeFileName(title, extension);
  try {
    return MakeUniqueFileName(DocGetTakeFolder(), name);
  } catch (const ArchiveError&) {
    return name;  // The user can choose another folder.
  }
}

void SavePage::SetOriginal(const std::shared_ptr<CSkeleton2>& original) {
  frame_.SetOriginal(original);
  if (original != nullptr) comment_ = DocGetSkeletonComments(FindModelIndex(*original));
}

int SavePage::FindReplaced() const {
  const auto& original = frame_.GetOriginal();
  const bool is_meant = original != nullptr && CaselessStringEqual(original->GetName(), name_);
  return is_meant ? FindModelIndex(*original) : -1;
}

// A file holds the id that its model has in the project, because takes know the model by it.
int32_t SavePage::GetFutureId() const {
  if (FindReplaced() >= 0) return frame_.GetOriginal()->GetId();
  int32_t id = 1;
  while (DocFindSkeletonById(id) != nullptr) ++id;
  return id;
}

bool SavePage::AcceptName() const {
  const bool is_free =
      !controls_.needs_free_name || !IsModelNameTaken(name_) || FindReplaced() >= 0;
  if (is_free && !Trim(name_).empty()) return true;
  GetPrompt().Tell("Please enter a different name.");
  return false;
}

bool SavePage::SaveModelFile() {
  const FileFilter filter = *DataFileFilter(controls_.kind);
  FileRequest request{.purpose = FileRequest::Purpose::kSave,
                      .title = controls_.save_text.toStdString(),
                      .path = ProposeFile(name_, filter.extensions.front().substr(1)),
                      .filters = {filter},
                      .panel = FilePanel::kTitleAndComments,
                      .options = {.title = name_, .comments = comment_}};
  if (!GetPrompt().ChooseFile(request)) return false;
  name_ = request.options.title;
  comment_ = request.options.comments;
  if (!AcceptName()) return false;

  const std::shared_ptr<CSkeleton2> stored = GetModel()->Clone();
  stored->SetId(GetFutureId());
  stored->SetName(name_);
  if (!RunGuarded([&] { WriteModelFile(request.path, {name_, comment_, stored}); })) return false;
  path_ = request.path;
  return true;
}

void SavePage::OnLeavePage(bool forward) {
  if (GetModel() == nullptr) return;
  if (!forward) return GetModel()->SetName(name_);  // for when the user returns
  frame_.TrackWizardModels(false);
  const int replaced = FindReplaced();
  GetModel()->SetId(GetFutureId());
  if (replaced >= 0) {
    HandSceneOver(*frame_.GetOriginal(), *GetModel());
    ReplaceModel(replaced, GetModel(), path_);
  }
  const int index = replaced >= 0 ? replaced : DocAddSkeleton(GetModel());
  if (replaced < 0) DocSetSkeletonFilePath(index, path_);
  DocSetSkeletonTitle(index, name_);
  DocSetSkeletonComments(index, comment_);
  if (saves_model_) CurrentDocument().GetSkeletons()->MarkSaved(index, path_);
  CurrentDocument().SetModifiedFlag(true);
  frame_.TrackWizardModels(true);
  NoteChange(Change::kModels);
  GetHost().TellDone(replaced >= 0 ? "Corrected " + name_ : "Added " + name_ + " to the project");
}
