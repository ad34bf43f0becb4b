#pragma once

#include "camera-library/core/client-modules/driven_module.h"

namespace Vistrel {

class cObject;

struct cModuleObjectFilterSettings {
  enum Mode : int { kPassAll = 0, kAreaAndAspect = 1, kAreaAndRoundness = 2 };

  int mode = kPassAll;  // those above the last count as the last
  int minimumArea = 0;  // pixels
  int maximumArea = 0;
  float minimumAspect = 0;  // the smaller side over the larger
  float minimumRoundness = 0;
};

// Tells markers from other blobs by their size and shape.
class cModuleObjectFilter : public cDrivenModule {
 public:
  cModuleObjectFilterSettings* Settings() { return &settings_; }
  void SetSettings(const cModuleObjectFilterSettings& settings) { settings_ = settings; }

  // A blob without runs has no aspect to fail on.
  bool TestObject(cObject* object) const;

 private:
  cModuleObjectFilterSettings settings_;
};

}  // namespace Vistrel
