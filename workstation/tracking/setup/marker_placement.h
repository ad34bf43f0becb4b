#pragma once

#include <string>
#include <vector>

#include "workstation/tracking/files/skeleton_template.h"

// Where the markers of the templates are worn, in words. They are those of
// resources/marker_placement.json, from which the help pages are made too.

// The place of one marker, or of a left and a right one that mirror each other.
struct MarkerLandmark {
  std::vector<std::string> markers;  // their names in the template
  bool exact = false;                // the skeleton is measured from it; red in the preview
  std::string place;                 // one line
  std::string touch;                 // how to find it with the fingers
};

// What one of the wizards' placement pages asks for.
struct MarkerPlacement {
  int page = 0;
  std::string title;
  std::string help_file;  // in the folder "Help" beside the program; empty when it has none
  std::string summary;    // one sentence: how many markers, on which part
  std::vector<MarkerLandmark> landmarks;
  std::string note;  // what must differ between left and right
};

// For each page that shows this preview template; empty for a template without markers.
std::vector<MarkerPlacement> GetMarkerPlacements(SkeletonTemplate preview);
