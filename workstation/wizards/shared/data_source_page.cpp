/*
 * Runs the page that picks the take for a model. A radio button sets the source through Choose,
 * which also sets where Next leads, so the route follows the choice at once. Loading waits until
 * Next: CanLeavePage fetches the file or checks that the project has a take, and a failure there
 * keeps the page. OnLeavePage then compares the choice with the one of the last time and drops the
 * take's models when it differs.
 */
#include "workstation/wizards/shared/data_source_page.h"

#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <utility>

#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/items/current_take.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/ui/prompt.h"
#include "workstation/wizards/frame/take_files.h"
#include "workstation/wizards/frame/wizard_main.h"

namespace {

// As LoadWizardTake does with a 2D take.
bool Load3DSource(const std::string& path) {
  // A file that the project already holds is made the current take instead of being loaded a
  // second time.
  for (int take = 0; take < DocGet3DTakeCount(true); ++take) {
    if (!IsSameFile(TakeFilePath(DocGet3DTakeFilePath(take)), path)) continue;
    SetAppMode(AppMode::kEdit);
    SetCurrentTake(DataKind::k3DTake, take);
    return DocIs3DDataActive() && DocGet3DCurrentTakeIndex() == take;
  }
  TakeCommand command;
  // The question comes first: if it is declined, the file isn't read.
  return command.MayDrop3DTake() && RunGuarded([&] { GetDocument()->LoadFile(path); });
}

}  // namespace

// The setup's next page is kept here because Choose overwrites it, and a return to kNewTake has to
// restore it.
DataSourcePage::DataSourcePage(int id, CWizardMainDlg& frame, Setup setup, Controls controls)
    : CWizardPageDlg(id, frame, std::move(setup)),
      controls_(std::move(controls)),
      next_id_with_capture_(GetNextId()) {}

std::vector<DataSourcePage::Choice> DataSourcePage::PointDataChoices(int new_take, int current_take,
                                                                     int file) {
  return {{Source::kNewTake, new_take, "Create From New Point Data",
           "Record a short take with the cameras."},
          {Source::kCurrentTake, current_take, "Create From Currently Loaded Point Data",
           "Use the project's current take."},
          {Source::kFile, file, "Create From Previously Recorded Point Data"}};
}

void DataSourcePage::BuildPage(FormRows& rows) {
  rows.Heading("Data Source");
  for (const Choice& choice : controls_.choices) {
    auto* const radio = rows.Add(choice.id, {}, new QRadioButton(choice.text));
    QObject::connect(radio, &QRadioButton::toggled,
                     [choose = rows.Edited([=, this] { Choose(choice.source); })](bool on) {
                       // A change of choice toggles two buttons, and the one going off must not
                       // choose its source again.
                       if (on) choose();
                     });
    if (choice.explanation.isEmpty() && choice.source != Source::kFile) continue;
    FormRows details(*this, AddChoicePanel(rows));
    if (!choice.explanation.isEmpty()) details.Note(0, choice.explanation);
    if (choice.source != Source::kFile) continue;
    details.Text(controls_.file_field, "File:", &path_);
    details.Button(controls_.browse_button, "Browse", [this] { Browse(); })
        ->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);  // not as wide as the whole page
  }
}

void DataSourcePage::OnLoadPage() {
  for (const Choice& choice : controls_.choices) {
    if (choice.source == source_) Item<QRadioButton>(choice.id)->setChecked(true);
  }
  EnableItem(controls_.file_field, source_ == Source::kFile);
  EnableItem(controls_.browse_button, source_ == Source::kFile);
}

void DataSourcePage::Choose(Source source) {
  source_ = source;
  const bool skips = !RecordsNewTake() && controls_.next_id_without_capture != 0;
  SetNextId(skips ? controls_.next_id_without_capture : next_id_with_capture_);
  OnSourceChanged();
}

void DataSourcePage::Browse() {
  FileRequest request{
      .title = "Open",
      .path = path_,
      .filters = {*DataFileFilter(DataKind::k2DTake), *DataFileFilter(DataKind::k3DTake)},
      .panel = FilePanel::kTitleAndComments};
  if (GetPrompt().ChooseFile(request)) path_ = request.path;
}

bool DataSourcePage::CanLeavePage(bool forward) {
  if (!forward || source_ == Source::kNewTake) return true;
  if (!frame_.SetCamerasRunning(false)) return false;  // a take that is being recorded goes on
  if (source_ == Source::kCurrentTake) {
    // The scratch take counts among the 2D takes. With nothing else in the project the count is 1
    // and so is own, and the page stays.
    const int own = HasScratchTake() ? 1 : 0;  // which isn't the project's
    if (DocGet2DTakeCount() == own && DocGet3DTakeCount(true) == 0) {
      GetPrompt().Tell("The project has no take. Record a new one, or choose a file.");
      return false;
    }
    // Comes after the check, so that a refused Next leaves the recording where it was.
    RemoveScratchTakes();
    return true;
  }
  if (!(path_.ends_with(".pt3") ? Load3DSource(path_) : LoadWizardTake(path_).has_value())) {
    return false;
  }
  frame_.GoToFrame(0);
  return true;
}

void DataSourcePage::OnLeavePage(bool forward) {
  if (!forward) return;
  // The path counts for kFile alone; one left over from browsing doesn't make another source look
  // changed.
  const std::pair chosen(source_, source_ == Source::kFile ? path_ : "");
  if (std::exchange(used_, chosen) != chosen) frame_.DropModelsOfTake();
}
