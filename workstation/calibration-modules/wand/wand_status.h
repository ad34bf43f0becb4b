#pragma once

#include <optional>
#include <string>
#include <vector>

#include "workstation/calibration-modules/wand-engine/wand_display.h"

class CWandCalibrationEngine;

// What the operator reads of a calibration's progress.
struct WandStatus {
  struct Cell {
    std::string text;
    std::optional<WandColour> colour = {};
  };
  using Row = std::vector<Cell>;

  std::string title = "Calibration Engine: Ready";
  std::string summary = {};       // the line below the title
  std::string detail = {};        // and the one below that
  std::string advice = {};        // what would make a better result
  bool wanding_suffices = false;  // for the solver to begin
  bool ready_to_apply = false;
  bool applied = false;
  bool on_standby = false;
  std::vector<std::string> columns = {};  // none without a table
  std::vector<Row> rows = {};
  std::string units = {};  // of the table's numbers
  std::string elapsed = {};
  // Of its frame and of its ground; none without an engine.
  std::optional<WandColour> outer = {};
  std::optional<WandColour> inner = {};
};

// The coverage while it is wanding, then the solver's results or its error.
WandStatus DescribeWandStatus(const CWandCalibrationEngine& engine);

// The texts of the report about a result.
struct WandReport {
  std::string instruction;
  std::string content;
  std::string footer;
  std::string note;  // one line, see cModuleCorvCalibration::resultNote
};
// The level is the one that the settings ask for.
WandReport DescribeWandResult(const CWandDisplayStore& result, int level);

// By the worst camera's image errors, or by the points of the volume where those are worse. Poor
// where a refined calibration has the wrong scale or may have lost its world.
const char* OverallQualityWord(const CWandDisplayStore& result);
// What is wrong with a refined calibration; else where to wave, too, if the points decide about the
// overall quality, or which cameras make it a poor one, and what to do. Empty when all is well.
std::string AdviseOnResult(const CWandDisplayStore& result);

// "Exceptional" to "Poor".
const char* ReprojectionQualityWord(float pixels);
const char* WandQualityWord(float millimetres);
// "0:59", "1:01", "1:02:05".
std::string FormatSolveTime(double seconds);
