/*
 * Checks the conversions between units, the parsing of feet and inches, and the setting of height
 * and shoulder width on skeletons. The last two tests change one skeleton again and again, because
 * errors that are too small to see once could add up.
 */
#include "workstation/wizards/skeleton/body_measures.h"

#include <gtest/gtest.h>

#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/setup/model_setup.h"

TEST(BodyMeasure, KeepsWhatWasGivenAndCutsTheRestOff) {
  const auto all = [](BodyMeasure m) { return std::tuple(m.centimetres, m.inches, m.percent); };
  EXPECT_EQ(all(BodyMeasure::OfCentimetres(175)), std::tuple(175, 68, 97));
  EXPECT_EQ(all(BodyMeasure::OfCentimetres(127)), std::tuple(127, 50, 70));
  // 72 inches are 182.88 cm. The percentage is worked out from the 182 that are left after the
  // cut.
  EXPECT_EQ(all(BodyMeasure::OfInches(72)), std::tuple(182, 72, 101));
  EXPECT_EQ(all(BodyMeasure::OfPercent(150)), std::tuple(270, 106, 150));
}

TEST(ParseFeetAndInches, ReadsEveryWayOfWritingThemAndNothingElse) {
  // An empty optional marks text that must be refused. 999999999 would still fit into an int, but
  // not its twelvefold, so the parser's upper limit has to catch it.
  const std::pair<const char*, std::optional<int>> cases[] = {
      {"5' 10''", 70}, {"5'10''", 70}, {" 5'10", 70}, {"70''", 70},       {"6'", 72},
      {"6", 72},       {"", {}},       {"''", {}},    {"5' x", {}},       {"-5'", {}},
      {"'4", {}},      {"5'6'7", {}},  {"5.5", {}},   {"999999999'", {}},
  };
  for (const auto& [text, inches] : cases) EXPECT_EQ(ParseFeetAndInches(text), inches) << text;
}

TEST(BodyMeasure, WhatIsSetReadsBackAtAnyScale) {
  const auto skeleton = CreateWizardSkeleton(36);
  for (int height = 50; height <= 300; ++height) {
    SetHeightInCentimetres(*skeleton, height);
    ASSERT_EQ(GetHeightInCentimetres(*skeleton), height);
    // Runs through every width from 10 to 100 cm: a height of 91 gives 10, and one of 181 gives
    // 100.
    const int width = 10 + height % 91;
    SetShoulderWidth(*skeleton, static_cast<float>(width) / 100);
    ASSERT_EQ(CutOffToWhole(100 * *GetShoulderWidth(*skeleton)), width);
  }
}

TEST(BodyMeasure, MarkersStayOnTheirBonesHoweverOftenAHeightIsCorrected) {
  const std::pair<SkeletonTemplate, int> suits[] = {{SkeletonTemplate::kBody34Markers, 34},
                                                    {SkeletonTemplate::kBody36Markers, 36},
                                                    {SkeletonTemplate::kBody38Markers, 38}};
  for (const auto& [suit, layout] : suits) {
    const std::shared_ptr<CSkeleton2> first = LoadSkeletonTemplate(suit);
    // Resize compares this with the number of markers, and would merely scale the skeleton if they
    // differed.
    first->marker_layout = layout;
    // As when somebody had moved the skeleton by hand before they were assigned.
    for (int i = 0; i < layout; ++i) {
      CBoneMarker& marker = *first->GetMarker(i);
      marker.SetWorldPosition(marker.GetWorldPosition() + CVector3{0, 0.02F, 0.01F});
    }
    std::shared_ptr<CSkeleton2> skeleton = first;
    // It ends at 180 cm, the templates' height, so that the places on the bones can be compared
    // with those at the start.
    for (const int height : {170, 180, 170, 180}) {
      skeleton = skeleton->Clone();
      // Each round acts as if the last result had been loaded afresh: its scale becomes the loaded
      // one, at which Resize identifies the markers.
      skeleton->loaded_scale = skeleton->GetScaleRef();
      skeleton->ResetToReference();
      SetHeightInCentimetres(*skeleton, height);
    }
    for (int i = 0; i < layout; ++i) {
      EXPECT_LT(Distance(skeleton->GetMarker(i)->GetLocalPosition(),
                         first->GetMarker(i)->GetLocalPosition()),
                0.002F)
          << layout << " " << first->GetMarker(i)->GetName();
    }
  }
}
