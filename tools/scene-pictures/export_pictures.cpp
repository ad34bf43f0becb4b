// The dialogs on the way from a recording to an exported file.

#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QKeyEvent>
#include <QProgressBar>
#include <QTemporaryDir>

#include "tools/scene-pictures/sitting.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/tracking/tracker.h"
#include "workstation/ui/dialogs/export_progress_dialog.h"

namespace {

void PictureTrajectorizing(Sitting& sitting) {
  // Set up before TrajectorizeAll(), which waits for the options dialog to be answered.
  InComingDialog([&](QDialog& options) {
    sitting.SaveAtOnce("trajectorize", &options);
    options.accept();
  });
  GetMainFrame()->TrajectorizeAll();
  // The call above returns while the work is still going on, with the progress dialog as the modal
  // window.
  QWidget* const dialog = QApplication::activeModalWidget();
  auto* const bar = dialog->findChild<QProgressBar*>();
  // Takes the picture from the middle on: with a maximum of 100, first at 50. The function refers
  // to local variables, so the loop below must not let this method return before the work has
  // ended.
  QObject::connect(bar, &QProgressBar::valueChanged, [&](int position) {
    if (position < bar->maximum() / 2) return;
    sitting.SaveAtOnce("trajectorize-progress", dialog);
    dialog->close();
  });
  while (GetTracker().IsTrajectorizing()) sitting.RunFor(std::chrono::milliseconds(100));
}

void PictureExportProgress(Sitting& sitting) {
  // Removes itself and the exported file at the end of the method.
  const QTemporaryDir folder;
  ExportProgressDialog dialog(GetMainFrame(), {});
  const ExportWatcher show = dialog.GetWatcher();
  Export3DTakes(-1, ProposeTakeExport(DataKind::kFbx, -1), folder.filePath("Walk").toStdString(),
                [&](const std::string& path, int number, int count, double share) {
                  // Smaller shares are kept from the dialog. The first report from 0.9 on is
                  // shown, pictured at once and answered with false instead of true.
                  if (share < 0.9) return true;
                  show(path, number, count, share);
                  sitting.SaveAtOnce("export-progress", dialog.GetWindow());
                  return false;
                });
}

}  // namespace

void PictureExports(Sitting& sitting) {
  PictureTrajectorizing(sitting);
  // The picture is taken before the key is sent, so the first one shows the format that the dialog
  // opens with, and the names have to follow the order of the combo box.
  InComingDialog([&](QDialog& dialog) {
    auto* const formats = dialog.findChild<QComboBox*>("fileTypeCombo");
    for (const char* const name : {"export-bvh", "export-c3d", "export-fbx"}) {
      sitting.Save(name, &dialog);
      QKeyEvent down(QEvent::KeyPress, Qt::Key_Down, Qt::NoModifier);
      QApplication::sendEvent(formats, &down);
    }
    dialog.reject();
  });
  GetMainFrame()->ExportData(DataKind::kAny, 0);
  PictureExportProgress(sitting);
}
