#pragma once

#include <array>
#include <string>

#include "workstation/ui/form.h"

class cModuleCorvCalibration;

// The wand module's second tab: sets the ground plane and moves the capture volume.
class cCorvGroundPlaneDialog : public Form {
 public:
  enum Control {
    kSetGroundPlane = 9016,
    kGroundPlaneGroup = 9017,
    kTranslationGroup = 9020,
    kUndo = 9021,
    kApplyTranslation = 9022,
    kTranslationGrid = 9023,
    kVerticalOffset = 9026,
  };

  explicit cCorvGroundPlaneDialog(cModuleCorvCalibration& module);

 private:
  void Build(FormRows& rows) override;
  void SetGroundPlane();
  // The direction is 1, or -1 to take a translation back.
  void Translate(int direction);

  cModuleCorvCalibration& module_;
  int vertical_offset_ = 55;             // millimetres
  std::string offset_text_;              // as it is typed
  std::array<double, 3> translation_{};  // millimetres
};
