#pragma once

#include <functional>
#include <string>

#include "workstation/base/archive.h"

// Ends an export about which nothing is left to say: the user has cancelled it, or was told why.
class ExportStopped : public ArchiveError {
 public:
  ExportStopped() : ArchiveError("The export was stopped.") {}
};

// Is told, often, how much of an export is done, from 0 to 1. It may throw ExportStopped.
using ExportProgress = std::function<void(double share)>;

// How an export reports to whoever has asked for it.
struct ExportReport {
  ExportProgress progress = [](double) {};
  // What the user should know about the file although it is sound; empty when there is nothing.
  std::string remark = {};
};
