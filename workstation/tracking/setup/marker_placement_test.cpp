/*
 * Compares the placement pages of several templates with the expected page numbers and with the
 * markers that the template itself holds, so a marker that is added to only one of the two makes
 * it fail.
 */
#include "workstation/tracking/setup/marker_placement.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "workstation/tracking/model/skeleton.h"

namespace {

TEST(GetMarkerPlacements, TellOfEveryMarkerOfATemplateOnceOnThePagesOfItsWizard) {
  using enum SkeletonTemplate;
  // The page numbers must match in this order. The last case expects neither pages nor markers.
  const std::pair<SkeletonTemplate, std::vector<int>> cases[] = {
      {kBody34Markers, {189, 190, 191, 192, 193, 194, 216, 195}},
      {kBody36Markers, {189, 190, 191, 214, 433, 193, 194, 216, 195}},
      {kBody38Markers, {189, 190, 191, 192, 193, 194, 216, 387}},
      {kBody45Markers, {340, 190, 341, 342, 192, 193, 343, 344, 345}},
      {kFace23Markers, {403}},
      {kFace33Markers, {404}},
      {kFace37Markers, {402}},
      {kSkeleton, {}},
  };
  for (const auto& [id, expected_pages] : cases) {
    SCOPED_TRACE(static_cast<int>(id));
    std::vector<int> pages;
    std::vector<std::string> told;
    for (const MarkerPlacement& placement : GetMarkerPlacements(id)) {
      pages.push_back(placement.page);
      for (const MarkerLandmark& landmark : placement.landmarks) {
        told.insert(told.end(), landmark.markers.begin(), landmark.markers.end());
      }
    }
    std::vector<std::string> worn;
    const auto preview = LoadSkeletonTemplate(id);
    for (const auto& marker : preview->GetMarkers()) worn.push_back(marker->GetName());
    EXPECT_EQ(pages, expected_pages);
    // Ignores the order but not the number: a marker that is told of on two pages fails just like
    // one that is told of nowhere.
    EXPECT_THAT(told, testing::UnorderedElementsAreArray(worn));
  }
}

}  // namespace
