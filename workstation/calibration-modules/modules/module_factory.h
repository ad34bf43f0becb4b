#pragma once

#include <memory>
#include <vector>

#include "camera-library/core/toolkit/singleton.h"
#include "workstation/calibration-modules/modules/application_module.h"

class cModuleSource;

// Knows the sources of all application modules. It is filled while the program is loaded.
class cModuleFactory : public Vistrel::Singleton<cModuleFactory> {
 public:
  void Register(const cModuleSource* source) { sources_.push_back(source); }
  // In the order in which they registered.
  const std::vector<const cModuleSource*>& GetSources() const { return sources_; }

 private:
  std::vector<const cModuleSource*> sources_;
};

// Makes the modules of one class. A source stays registered for good, so it is a static object.
class cModuleSource {
 public:
  cModuleSource() { cModuleFactory::X().Register(this); }
  cModuleSource(const cModuleSource&) = delete;
  cModuleSource& operator=(const cModuleSource&) = delete;

  // Null when the module isn't on offer.
  virtual std::unique_ptr<cApplicationModule> Create() const { return nullptr; }

 protected:
  ~cModuleSource() = default;
};
