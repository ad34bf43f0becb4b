/*
 * Collects a name and a comment for the model that a wizard has made, writes it to a file if
 * asked, and adds it to the project. CanLeavePage does what can fail or be refused, and leaves the
 * written file's path in path_. OnLeavePage then adds the model and hands that path, which may be
 * empty, to the project. The name and the comment live in fields that are bound to the form, so
 * Load has to follow when code changes them.
 */
#include "workstation/wizards/shared/save_page.h"

#include <utility>

#include "workstation/base/archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/files/skeleton_array.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/wizards/shared/model_names.h"

namespace {

// A file holds the id that its model has in the project, because takes know the model by it.
int32_t FindFreeModelId() {
  // The first gap counts: with 1, 2 and 4 taken, this gives 3. The id isn't reserved, so a second
  // call gives the same one until a model has joined the project with it.
  int32_t id = 1;
  while (DocFindSkeletonById(id) != nullptr) ++id;
  return id;
}

}  // namespace

SavePage::SavePage(int id, CWizardMainDlg& frame, Slot slot, QString title, QString subtitle,
                   Controls controls)
    : ModelPage(id, frame, slot,
                {.step = "Save",
                 .title = std::move(title),
                 .subtitle = std::move(subtitle),
                 .header_picture = slot == Slot::kRigidBody      ? HeaderPicture::kProp
                                   : slot == Slot::kFaceTemplate ? HeaderPicture::kFace
                                                                 : HeaderPicture::kPerformer}),
      controls_(std::move(controls)) {}

void SavePage::BuildPage(FormRows& rows) {
  rows.Text(controls_.name_field, "Name:", &name_);
  rows.Note(kOriginalNote);
  rows.Lines(controls_.comment_field, "Comment:", &comment_);
  rows.Check(controls_.save_box, controls_.save_text, &saves_model_);
}

void SavePage::OnLoadPage() {
  const auto& original = frame_.GetOriginal();
  // The note shows only while the project still has a model of the original's name. Once that is
  // gone or renamed, the old name is free again.
  const bool is_correction = original != nullptr && IsModelNameTaken(original->GetName());
  ShowItem(kOriginalNote, is_correction);
  if (!is_correction) return;
  SetItemText(
      kOriginalNote,
      ToQt(Format("\"%s\" stays in the project, so the corrected one needs another name. "
                  "Untick \"Track & Visible\" in the menu of the former one, or both look for "
                  "the same markers.",
                  original->GetName().c_str())));
}

// The name comes from the model at each entry, so one that OnLeavePage stored on the way back
// turns up here again. The comment keeps what was typed.
void SavePage::OnEnterPage(bool) { name_ = GetModel() != nullptr ? GetModel()->GetName() : ""; }

bool SavePage::CanLeavePage(bool forward) {
  if (!forward || GetModel() == nullptr) return true;
  // An earlier Finish may have written the model and then failed at another file. Without this,
  // cancelling the dialog the second time would leave the old path behind.
  path_.clear();
  // The order matters: a name that is taken is refused before a file dialog opens, and the other
  // files are left alone when the model's own couldn't be written.
  const bool may_finish = AcceptName() && (!saves_model_ || SaveModelFile()) && SaveOtherFiles();
  // The file dialog may have changed the name and the comment, also when Finish is refused.
  Load();
  return may_finish;
}

std::string SavePage::ProposeFile(const std::string& title, const std::string& extension) {
  const std::string name = DatedTakeFileName(title, extension);
  try {
    return MakeUniqueFileName(DocGetTakeFolder(), name);
  } catch (const ArchiveError&) {
    return name;  // The user can choose another folder.
  }
}

bool SavePage::AcceptName() const {
  // A name that is taken matters only on pages whose controls ask for a free one.
  if (!controls_.needs_free_name || !IsModelNameTaken(name_)) return true;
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
  // Cancelling isn't a failure: the model still joins the project, and path_ stays empty.
  if (!GetPrompt().ChooseFile(request)) return true;
  name_ = request.options.title;
  comment_ = request.options.comments;
  // The title could be edited in the dialog, so the check that was made before it opened no longer
  // holds.
  if (!AcceptName()) return false;

  // The file gets a copy, so the wizard's model keeps its own id and name if Finish is refused
  // after all.
  const std::shared_ptr<CSkeleton2> stored = GetModel()->Clone();
  stored->SetId(FindFreeModelId());
  stored->SetName(name_);
  if (!RunGuarded([&] { WriteModelFile(request.path, {name_, comment_, stored}); })) return false;
  CurrentDocument().GetSkeletons()->ForgetFile(request.path);  // whether the wizard ends or not
  path_ = request.path;
  return true;
}

void SavePage::OnLeavePage(bool forward) {
  if (GetModel() == nullptr) return;
  if (!forward) return GetModel()->SetName(name_);  // for when the user returns
  frame_.TrackWizardModels(false);
  // The same search as in SaveModelFile, so the id in the project matches the one in the file as
  // long as no model has joined in between.
  GetModel()->SetId(FindFreeModelId());
  const int index = DocAddSkeleton(GetModel());
  DocSetSkeletonFilePath(index, path_);
  DocSetSkeletonTitle(index, name_);
  DocSetSkeletonComments(index, comment_);
  // Only a model that was written counts as saved. The project itself has changed in either case.
  if (!path_.empty()) CurrentDocument().GetSkeletons()->MarkSaved(index, path_);
  CurrentDocument().SetModifiedFlag(true);
  frame_.TrackWizardModels(true);
  NoteChange(Change::kModels);
  GetHost().TellDone("Added " + (name_.empty() ? "the model" : name_) + " to the project");
}
