#pragma once

#include <QStringList>
#include <QWidget>
#include <functional>
#include <map>

class QBoxLayout;
class QPushButton;

// The wizards' window: the row of steps, the room for a page, and the buttons. Enter presses none
// of them; Escape and the close box are the exit button, also while that is disabled.
class WizardWindow : public QWidget {
 public:
  // Buttons are known by the ids of CWizardMainDlg.
  WizardWindow(QWidget* main_window, const QString& title, std::function<void(int)> on_button);

  QPushButton& GetButton(int id) { return *buttons_.at(id); }
  // It stays hidden.
  void AddPage(QWidget* page);
  void ShowSteps(const QStringList& steps, int present);
  // Makes it the only blue button, one of the page's or of the frame's.
  void PointOut(QPushButton& button);

 private:
  void keyPressEvent(QKeyEvent* event) override;
  void closeEvent(QCloseEvent* event) override;

  const std::function<void(int)> on_button_;
  QBoxLayout* const steps_;
  QBoxLayout* const pages_;
  std::map<int, QPushButton*> buttons_;
  QPointer<QPushButton> pointed_out_;
};
