/*
 * Runs the whole program in this process, steers its 3D view and saves pictures of its windows.
 * The constructor opens the project, and RunFor() then lets the program work for a given time.
 * Save() waits in this way before it takes a picture, while SaveAtOnce() doesn't. Dialogs that
 * block their caller are handled by InComingDialog(), which has to be called before the dialog
 * opens.
 */
#include "tools/scene-pictures/sitting.h"

#include <QDialog>
#include <QScreen>
#include <QTabWidget>
#include <QTimer>
#include <cstdio>

#include "workstation/ui/main_window.h"
#include "workstation/ui/testing/picture_names.h"
#include "workstation/ui/tool_page.h"
#include "workstation/view3d/selection/select_list.h"

using namespace std::chrono_literals;

Sitting::Sitting(const std::string& project, QString folder) : folder_(std::move(folder)) {
  application_.InitInstance(parts_, {true, true, project});
  GetMainWindow()->setGeometry(QApplication::primaryScreen()->geometry());
  RunFor(3s);  // for the models to find their markers
}

// Puts selection, display settings, layout and view back, since all topics share one sitting.
void Sitting::Reset() {
  GetSelectList().RemoveAll();
  FindSettingsPage(SettingsPage::kDisplay)->UpdatePage(true);
  GetPane().SetLayout(ScenePane::Layout::kOne);
  GetPane().RunViewCommand(Command::kViewUser);
  GetPane().RunViewCommand(Command::kResetView);
}

void Sitting::LookFrom(const CVector3& eye, const CVector3& target) {
  // Moves only the user view of the first window, the one that Reset() brings up.
  GetPane().GetWindow(0).GetViews()[C3DView::kUser]->LookFrom(eye, target);
}

void Sitting::ShowPage(const QString& title) {
  // A page can sit in any tab widget of the main window, so all are searched. An unknown title
  // changes nothing.
  for (QTabWidget* const tabs : GetMainWindow()->findChildren<QTabWidget*>()) {
    for (int i = 0; i < tabs->count(); ++i) {
      if (tabs->tabText(i) == title) tabs->setCurrentIndex(i);
    }
  }
}

void Sitting::RunFor(std::chrono::milliseconds time) {
  // Set before the loop starts, as nothing else here would end it. The loop can be run again
  // afterwards.
  QTimer::singleShot(time, [] { QCoreApplication::exit(); });
  application_.Run();
}

void Sitting::Save(const QString& name, QWidget* widget) {
  RunFor(500ms);
  SaveAtOnce(name, widget);
}

void Sitting::SaveAtOnce(const QString& name, QWidget* widget) {
  QScreen* const screen = QApplication::primaryScreen();
  const QString path =
      QString("%1/%2-%3.png")
          .arg(folder_, name, NameOfSize(screen->size(), screen->devicePixelRatio()));
  // Without a widget the whole screen is taken, with menus and other windows on it.
  const bool saved = (widget != nullptr ? widget->grab() : screen->grabWindow(0)).save(path);
  std::fprintf(saved ? stdout : stderr, saved ? "%s\n" : "%s can't be written.\n",
               qUtf8Printable(path));
  // One failure keeps this false for the rest of the sitting.
  has_saved_all_ &= saved;
}

void InComingDialog(std::function<void(QDialog&)> act) {
  // Looks just once, after 700 ms: if no modal dialog is open by then, nothing is done. The
  // function is copied, but whatever it refers to must still exist at that time.
  QTimer::singleShot(700ms, [act] {
    if (auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget()))
      act(*dialog);
  });
}
