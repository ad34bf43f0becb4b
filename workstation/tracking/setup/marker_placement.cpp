/*
 * Reads the wizards' placement pages from a JSON resource and returns those that list the given
 * template, in the order of the file, with their landmarks looked up by key.
 */
#include "workstation/tracking/setup/marker_placement.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "workstation/base/resources.h"

std::vector<MarkerPlacement> GetMarkerPlacements(SkeletonTemplate preview) {
  // Parsed at the first call and kept for the later ones. Malformed text throws here, and a
  // missing entry throws below.
  static const auto table = nlohmann::json::parse(FindResource("marker_placement.json"));
  std::vector<MarkerPlacement> placements;
  for (const auto& page : table.at("pages")) {
    const auto templates = page.at("templates").get<std::vector<SkeletonTemplate>>();
    if (std::ranges::find(templates, preview) == templates.end()) continue;
    std::vector<MarkerLandmark> landmarks;
    // A page holds only keys into a common table, so several pages can use one landmark without
    // repeating its text.
    for (const auto& key : page.at("landmarks")) {
      const auto& landmark = table.at("landmarks").at(key.get<std::string>());
      landmarks.push_back({.markers = landmark.at("markers").get<std::vector<std::string>>(),
                           .exact = landmark.value("exact", false),
                           .place = landmark.at("place"),
                           .touch = landmark.at("touch")});
    }
    placements.push_back({.page = page.at("page"),
                          .title = page.at("title"),
                          .help_file = page.at("help"),
                          .summary = page.at("summary"),
                          .landmarks = std::move(landmarks),
                          .note = page.at("note")});
  }
  return placements;
}
