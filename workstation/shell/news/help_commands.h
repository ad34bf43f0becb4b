#pragma once

#include <QObject>

#include "workstation/shell/news/update_queries.h"

class CommandHub;
class QWidget;

// The Help menu, and the look-out for news and newer versions when the program starts.
class HelpCommands : public QObject {
 public:
  // It belongs to the window.
  HelpCommands(QWidget* window, CommandHub& commands);

  // Asks the server, as far as the settings "CheckNews" and "CheckUpdates" allow, and returns at
  // once. What is new is posted to the host, which hands it to the two below.
  void CheckOnStartup();
  void OnNewsAvailable(int version);
  void OnUpdateAvailable();

 private:
  void HandleStartupOptions(CommandHub& commands);
  void CheckUpdates();
  void ShowNews();

  QWidget* const window_;
  UpdateReply update_;
};
