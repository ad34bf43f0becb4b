#pragma once

#include <QWidget>

#include "workstation/doors/host.h"

// The tree of all that the project holds, as the main window addresses it.
class AssetsPane : public QWidget {
 public:
  // Reads the group from the document again. The pane learns of changes in no other way.
  virtual void UpdateTree(AssetGroup group) = 0;
  virtual void EnableTree(bool enabled) = 0;
  // Opens the dialog for the names of a model's markers, unless it is open.
  virtual void RenameMarkerset(int model) = 0;
  // The window with a video source's settings forgets whose they are, before cameras are replaced.
  virtual void ClearAVProperties() = 0;
  // The cameras' frame rate or exposures have changed.
  virtual void UpdateAVPropertiesFrameRate() = 0;
};
