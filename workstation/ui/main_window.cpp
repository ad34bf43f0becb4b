/*
 * Passes requests on to the main window registered here, through a pointer that doesn't own it.
 * The background colour is kept separately, so it can be set and read before a window exists.
 */
#include "workstation/ui/main_window.h"

namespace {

MainWindowAccess* main_window = nullptr;
QColor background_colour = Qt::black;

}  // namespace

void SetMainWindow(MainWindowAccess* window) { main_window = window; }

QWidget* GetMainWindow() { return main_window != nullptr ? main_window->GetWindow() : nullptr; }

CommandHub* GetMainCommands() {
  return main_window != nullptr ? &main_window->GetCommands() : nullptr;
}

CToolPageDlg* FindSettingsPage(SettingsPage page) {
  return main_window != nullptr ? main_window->FindPage(page) : nullptr;
}

void SetVideoPaneLayout(VideoPaneLayout layout) {
  if (main_window != nullptr) main_window->LayOutVideoPane(layout);
}

bool IsVideoPaneShown() { return main_window != nullptr && main_window->ShowsVideoPane(); }

void SetBackgroundColour(const QColor& colour) {
  // Stored before the window is told, so that it can already read the new colour.
  background_colour = colour;
  if (main_window != nullptr) main_window->ShowBackgroundColour();
}

QColor GetBackgroundColour() { return background_colour; }
