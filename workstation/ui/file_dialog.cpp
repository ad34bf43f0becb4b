/*
 * Shows Qt's own file dialog for a FileRequest, with a panel of options below it, and writes the
 * answer into its copy of the request. The constructor sets up modes, filters and the proposed
 * path, then adds the panel, which edits request_.options in place. A change of filter may replace
 * the proposed name and, in an export, changes the options shown. accept() settles the names,
 * stores the panel, checks a name to save and fills in the request before it lets the dialog
 * close. Several steps find Qt's child widgets by object name, which works only while the dialog
 * isn't a native one.
 */
#include "workstation/ui/file_dialog.h"

#include <QAbstractFileIconProvider>
#include <QComboBox>
#include <QFileInfo>
#include <QGridLayout>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QTreeView>
#include <algorithm>
#include <utility>

#include "workstation/base/archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/document/file_kinds.h"
#include "workstation/doors/doc.h"
#include "workstation/ui/export_panel.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/icons.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"

namespace {

class TitleAndCommentsPanel : public Form {
 public:
  // AddPanel makes the fields editable when saving; when opening they only show the title and
  // comments.
  TitleAndCommentsPanel(FileOptions& options, bool editable)
      : Form(static_cast<int>(FilePanel::kTitleAndComments)),
        options_(options),
        editable_(editable) {}

 private:
  enum { kTitle = 1478, kComments = 1479 };

  void Build(FormRows& rows) override {
    rows.Text(kTitle, "Titl&e:", &options_.title);
    rows.Lines(kComments, "&Comments:", &options_.comments);
    for (const int id : {kTitle, kComments}) EnableItem(id, editable_);
  }

  FileOptions& options_;
  const bool editable_;
};

class ImageDisplayPanel : public Form {
 public:
  ImageDisplayPanel(FilePanel panel, FileOptions& options)
      : Form(static_cast<int>(panel), {}, Flow::kLine),
        is_floor_(panel == FilePanel::kFloorImage),
        options_(options) {}

 private:
  enum { kStretchFit = 1026, kTile = 1027, kCenter = 1028, kAcross = 1609, kDown = 1611 };

  void Build(FormRows& rows) override {
    rows.Heading("Display Option");
    // A button's place is its display mode less one: "Tile" is at place 2 and stands for mode 3.
    // The order must therefore follow ImageDisplayMode, not the ids.
    rows.Radios({{kStretchFit, "Stretch Fit"}, {kCenter, "Center"}, {kTile, "Tile"}},
                {[this] { return static_cast<int>(options_.display_mode) - 1; },
                 [this](int place) { options_.display_mode = ImageDisplayMode{place + 1}; }});
    if (!is_floor_) return;
    // The button is hidden, not left out, so that "Tile" keeps its place and with it its mode.
    ShowItem(kCenter, false);
    rows.Number(kAcross, {}, {1, 100}, &options_.tiles_across);
    rows.Number(kDown, "by", {1, 100}, &options_.tiles_down);
  }

  const bool is_floor_;
  FileOptions& options_;
};

// Qt asks it from a thread of its own, so the icons are made beforehand.
class FileIcons : public QAbstractFileIconProvider {
 public:
  QIcon icon(IconType type) const override {
    // Whatever is neither a file nor the computer, such as a drive or the desktop, gets the
    // folder's icon.
    return type == File ? file_ : type == Computer ? computer_ : folder_;
  }
  QIcon icon(const QFileInfo& info) const override { return info.isDir() ? folder_ : file_; }

  // The system doesn't know the program's own kinds.
  QString type(const QFileInfo& info) const override {
    const DataKind kind = info.isDir() ? DataKind::kAny : DataKindOf(info.fileName().toStdString());
    const std::string_view text = DataFileFilterText(kind);
    return text.empty() ? QAbstractFileIconProvider::type(info)
                        : ToQt(text.substr(0, text.find('('))).trimmed();
  }

 private:
  const QIcon computer_ = ThemeIcon("pc-display", Theme::kAccentLight);
  const QIcon folder_ = ThemeIcon("folder", Theme::kAccentLight);
  const QIcon file_ = ThemeIcon("file-earmark");
};

// Qt takes the patterns from the last brackets, and shows what stands before them.
QString NameFilter(const FileFilter& filter) {
  QStringList patterns;
  for (const std::string& extension : filter.extensions) patterns << "*" + ToQt(extension);
  // The filter "Skeleton (*.skl)" becomes "Skeleton (*.skl) (*.skl)", of which Qt hides the last
  // part. Without extensions the pattern is "*", which lets all files through.
  return QString("%1 (%2)").arg(ToQt(filter.text), patterns.isEmpty() ? "*" : patterns.join(' '));
}

bool EndsInOneOf(const QString& path, const std::vector<std::string>& extensions) {
  // Case counts: "walk.SKL" doesn't end in ".skl". An empty list gives false, so the filter for
  // all files never claims a name.
  return std::ranges::any_of(extensions,
                             [&](const std::string& end) { return path.endsWith(ToQt(end)); });
}

QString UsualFolder() {
  try {
    return ToQt(DocGetTakeFolder());
  } catch (const ArchiveError&) {
    return QDir::homePath();
  }
}

}  // namespace

CCustomFileDialog::CCustomFileDialog(FileRequest request, QWidget* parent)
    : QFileDialog(parent), request_(std::move(request)), proposal_(request_.filter) {
  // The native dialog has none of the child widgets that are looked up below. Qt mustn't ask about
  // overwriting, because MayBeSavedAs does so once the extension has been added.
  setOptions(DontUseNativeDialog | HideNameFilterDetails | DontConfirmOverwrite);
  // The dialog doesn't own its icon provider, so one instance serves all dialogs and outlives
  // them.
  static FileIcons icons;
  setIconProvider(&icons);
  setWindowTitle(ToQt(request_.title));
  const bool saving = request_.purpose == FileRequest::Purpose::kSave;
  setAcceptMode(saving ? AcceptSave : AcceptOpen);
  setFileMode(saving                                            ? AnyFile
              : request_.purpose == FileRequest::Purpose::kOpen ? ExistingFile
                                                                : ExistingFiles);
  // From here on there is at least one filter, so index 0, to which GetChosenFilter falls back, is
  // valid.
  if (request_.filters.empty()) request_.filters = {AllFilesFilter()};
  QStringList filters;
  for (const FileFilter& filter : request_.filters) filters << NameFilter(filter);
  setNameFilters(filters);
  selectNameFilter(filters.value(request_.filter));
  Propose(ToQt(request_.path));
  // Qt calls slots in the order they were connected, so the name is followed before AddPanel's
  // connection shows the options of the new filter.
  connect(this, &QFileDialog::filterSelected, this, [this] { FollowFilter(); });
  AddPanel();
  // This comes after the panel, so that the size hint includes it.
  Tidy();
}

void CCustomFileDialog::Tidy() {
  constexpr QSize kLeastSize{760, 560};
  constexpr int kPlacesWidth = 140;
  if (auto* const places = findChild<QAbstractItemView*>("sidebar")) {
    places->setIconSize({Theme::kIconSize, Theme::kIconSize});
    places->setMinimumWidth(kPlacesWidth);
  }
  if (auto* const files = findChild<QTreeView*>("treeView")) {
    files->header()->setStretchLastSection(false);
    files->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    // This must follow the call for all columns, which would overwrite it. The name column takes
    // the width that is left, and the others fit their contents.
    files->header()->setSectionResizeMode(0, QHeaderView::Stretch);
  }
  // A hint of 900 by 500 gives 900 by 560.
  resize(sizeHint().expandedTo(kLeastSize));
}

void CCustomFileDialog::Propose(const QString& path) {
  const QString usual = UsualFolder();
  setSidebarUrls(
      {QUrl("file:"), QUrl::fromLocalFile(QDir::homePath()), QUrl::fromLocalFile(usual)});
  // A relative path starts from the usual folder; an absolute one ignores it.
  const QFileInfo proposal(QDir(usual), path);
  if (proposal.isDir()) return setDirectory(proposal.filePath());
  // If the proposed folder is gone, the file name is still proposed, in the usual folder. The
  // folder is set first, because the name is selected within it.
  setDirectory(proposal.dir().exists() ? proposal.path() : usual);
  selectFile(proposal.fileName());
}

// Qt has given the name the filter's extension by now. What the user has typed stays.
void CCustomFileDialog::FollowFilter() {
  const int former = std::exchange(proposal_, GetChosenFilter());
  // Nothing is proposed where the new filter has no proposal, or where the filter is the same as
  // before.
  if (proposal_ >= std::ssize(request_.proposals) || former == proposal_) return;
  const auto stem_of = [](const QString& path) { return QFileInfo(path).completeBaseName(); };
  const QStringList present = selectedFiles();
  // Only the stems are compared. With the proposals "walk.bvh" and "walk_all.fbx", a "walk.fbx" in
  // the field still counts as the first proposal and becomes "walk_all.fbx", while "mine.fbx"
  // stays.
  if (present.isEmpty() || stem_of(present.front()) != stem_of(ToQt(request_.proposals[former]))) {
    return;
  }
  selectFile(QFileInfo(ToQt(request_.proposals[proposal_])).fileName());
}

void CCustomFileDialog::AddPanel() {
  FileOptions& options = request_.options;
  switch (request_.panel) {
    case FilePanel::kNone:
      return;
    case FilePanel::kTitleAndComments:
      panel_ = std::make_unique<TitleAndCommentsPanel>(options, acceptMode() == AcceptSave);
      FollowName();
      break;
    case FilePanel::kBackgroundImage:
    case FilePanel::kFloorImage:
      panel_ = std::make_unique<ImageDisplayPanel>(request_.panel, options);
      break;
    case FilePanel::kExport: {
      panel_ = std::make_unique<ExportPanel>(options.exporting, ExportChoices::OfDocument());
      // This connection only handles later changes. The format shown at first comes from
      // options.exporting.type.
      connect(this, &QFileDialog::filterSelected, this, [this] { ShowOptions(GetChosenFilter()); });
      break;
    }
  }
  QWidget* const window = panel_->Open(this);
  window->setContentsMargins(0, Theme::kControlGap, 0, 0);
  auto* const grid = static_cast<QGridLayout*>(layout());
  // Its fields begin where Qt's above them do.
  if (auto* const rows = qobject_cast<QGridLayout*>(window->layout())) {
    int labels_width = 0;
    for (const char* const name : {"lookInLabel", "fileNameLabel", "fileTypeLabel"}) {
      // The widest of Qt's three labels decides where its fields begin.
      labels_width = std::max(labels_width, findChild<QLabel*>(name)->sizeHint().width());
    }
    // With labels 80 wide and spacings of 6 in Qt's grid and 8 in the panel, the column gets 78,
    // and both sets of fields begin at 86.
    rows->setColumnMinimumWidth(
        0, labels_width + grid->horizontalSpacing() - rows->horizontalSpacing());
  }
  // The panel goes into a new row below Qt's, and the span of -1 takes it to the last column.
  grid->addWidget(window, grid->rowCount(), 0, 1, -1);
  grid->setRowStretch(1, 1);  // the files
}

void CCustomFileDialog::ShowOptions(int filter) {
  // Without a panel, or with another kind of panel, this does nothing, so accept() may call it for
  // any request.
  if (auto* const panel = dynamic_cast<ExportPanel*>(panel_.get())) {
    // DataKindOf wants a file name, so the extension gets a stem: ".bvh" is asked as "any.bvh".
    // Each filter of an export needs at least one extension for this.
    panel->ShowOptions(DataKindOf("any" + request_.filters[filter].extensions.front()));
  }
}

void CCustomFileDialog::FollowName() {
  FileOptions& options = request_.options;
  auto* const field = findChild<QLineEdit*>("fileNameEdit");
  if (options.title_follows_name && field != nullptr) {
    const auto title_of = [this](const QString& name) {
      // The extension is added before the last one is cut off, so a dot within the name survives:
      // with ".skl", "walk.v2" gives the title "walk.v2" and not "walk".
      const QFileInfo file(WithExtension(name));
      return file.completeBaseName().toStdString();
    };
    connect(
        field, &QLineEdit::textChanged, this,
        [this, &options, title_of, former = title_of(field->text())](const QString& name) mutable {
          // An emptied field leaves the former title remembered, so the title goes on following
          // when a new name is typed.
          if (name.isEmpty()) return;
          const std::string title = title_of(name);
          // The title follows while it equals that of the previous name: when "walk" becomes
          // "walk2", a title "walk" changes with it and "Morning" stays.
          if (options.title == std::exchange(former, title)) options.title = title;
          panel_->Load();
        });
  }
}

int CCustomFileDialog::GetChosenFilter() const {
  const auto* const list = findChild<QComboBox*>("fileTypeCombo");
  // A list without a selection has index -1, which becomes the first filter.
  return list != nullptr ? std::max(0, list->currentIndex()) : 0;
}

std::optional<int> CCustomFileDialog::FindTypedFilter(const QString& path) const {
  if (!request_.name_decides_kind) return {};
  for (int filter = 0; filter < std::ssize(request_.filters); ++filter) {
    // If several filters share an extension, the first of them wins.
    if (EndsInOneOf(path, request_.filters[filter].extensions)) return filter;
  }
  return {};
}

QString CCustomFileDialog::WithExtension(const QString& path) const {
  const FileFilter& chosen = request_.filters[GetChosenFilter()];
  // The filter for all files has no extension to add, so the first filter's are used.
  const auto& extensions = (chosen.extensions.empty() ? request_.filters[0] : chosen).extensions;
  // With ".bvh" chosen, "walk.c3d" stays as it is if the name may decide the kind and a filter has
  // ".c3d"; otherwise it becomes "walk.c3d.bvh".
  const bool is_complete = FindTypedFilter(path) || EndsInOneOf(path, extensions);
  return is_complete || extensions.empty() ? path : path + ToQt(extensions.front());
}

bool CCustomFileDialog::MayBeSavedAs(const QString& path) {
  const QFileInfo file(path);
  if (!file.dir().exists()) {
    GetPrompt().Tell("There is no folder " + file.path().toStdString() + ".");
    return false;
  }
  // The user is asked only when the name is taken, and the preset answer is no.
  return IsNameFree(path.toStdString()) ||
         GetPrompt().Confirm(
             file.fileName().toStdString() + " already exists.\nDo you want to replace it?",
             Answer::kNo);
}

// Qt takes quotation marks for the bounds of several names. Here they belong to the name, but where
// several files can be chosen and there is none of that name.
QStringList CCustomFileDialog::GetNamedFiles() const {
  const auto* const field = findChild<QLineEdit*>("fileNameEdit");
  if (field == nullptr || !field->text().contains('"')) return selectedFiles();
  // The text is taken literally as one name in the current folder, quotation marks included.
  const QString named = QDir::cleanPath(directory().absoluteFilePath(field->text()));
  const bool may_be_several = fileMode() == ExistingFiles && !QFileInfo::exists(named);
  return may_be_several ? selectedFiles() : QStringList{named};
}

void CCustomFileDialog::accept() {
  QStringList files = GetNamedFiles();
  if (files.isEmpty()) return;
  const std::optional<int> typed_filter = FindTypedFilter(files.front());
  // A typed extension can change the format, so its options are loaded before the panel is stored
  // for the last time.
  if (typed_filter) ShowOptions(*typed_filter);
  if (panel_ != nullptr) panel_->Store();
  // When the names differ from Qt's reading of the field, QFileDialog::accept would act on the
  // wrong ones, so folders and missing files are dealt with here.
  const bool is_for_qt = files == selectedFiles();
  const QFileInfo first(files.front());
  const bool is_folder = first.isDir();
  if (!is_for_qt && is_folder) return setDirectory(first.filePath());
  // Qt goes into a folder, and says when a file to be opened isn't there.
  const bool is_name_to_save = acceptMode() == AcceptSave && !is_folder;
  if (is_name_to_save) {
    files = QStringList{WithExtension(files.front())};
    // Returning leaves the dialog open for another name.
    if (!MayBeSavedAs(files.front())) return;
  } else if (!is_for_qt && !first.exists()) {
    return GetPrompt().Tell("There is no file " + first.filePath().toStdString() + ".");
  }
  request_.filter = typed_filter.value_or(GetChosenFilter());
  // accept() runs again after Qt has only entered a folder, so the paths of the earlier run must
  // go.
  request_.paths.clear();
  for (const QString& file : files) request_.paths.push_back(file.toStdString());
  request_.path = request_.paths.front();
  // QDialog::accept just closes, which suits names that were checked here. In the other cases Qt
  // still has to enter a folder or report a missing file.
  is_name_to_save || !is_for_qt ? QDialog::accept() : QFileDialog::accept();
}
