#include "workstation/calibration-modules/wand/wand_status.h"

#include <gmock/gmock.h>

#include <tuple>

#include "workstation/base/text.h"

namespace {

TEST(WandStatusTexts, TimesAndQualitiesChangeAtTheirLimits) {
  for (const auto& [seconds, text] :
       {std::pair(0.0, "0:00"), {59.9, "0:59"}, {61, "1:01"}, {3725, "1:02:05"}}) {
    EXPECT_EQ(FormatSolveTime(seconds), text);
  }
  for (const auto& [pixels, word] :
       {std::pair(0.149F, "Exceptional"), {0.15F, "Excellent"}, {0.5F, "Poor"}}) {
    EXPECT_STREQ(ReprojectionQualityWord(pixels), word);
  }
  EXPECT_STREQ(WandQualityWord(0.49F), "Exceptional");
  EXPECT_STREQ(WandQualityWord(0.5F), "Excellent");
}

TEST(WandStatusTexts, TheReportJudgesByTheWorstCameraAndAdvisesOnlyWhatHelps) {
  CWandDisplayStore result;
  result.cameras.resize(2);
  result.cameras[1].cameraId = 7;
  result.cameras[1].meanReprojectionError = 0.35F;
  result.meanError = 0.11;
  result.level = 3;
  result.wandingQuality.suggestedResidual = 0.006;
  const WandReport report = DescribeWandResult(result, 3);
  EXPECT_EQ(report.instruction, "Calibration Result: Good");
  EXPECT_EQ(report.note, "Very High Quality Good (MeanErr 0.110)");
  EXPECT_THAT(report.content, testing::EndsWith("Suggested: 6.0 mm"));
  EXPECT_THAT(report.footer, testing::StartsWith("Camera Calibration Result Summary"));
  EXPECT_THAT(report.footer, testing::HasSubstr("#7:  Std Dev:0.000 pixels  Mean 2D Error:0.350"));
  EXPECT_THAT(DescribeWandResult(result, 2).footer, testing::StartsWith("The best"));
  result.meanError = 0.13;
  EXPECT_THAT(DescribeWandResult(result, 3).footer, testing::StartsWith("Allowing"));
}

TEST(WandStatusTexts, PointsThatWereNotWavedAtDecideWhereTheyAreWorse) {
  CWandDisplayStore result;
  result.cameras.resize(1);
  result.cameras[0].meanReprojectionError = 0.1F;
  for (const auto& [error, word, advises] :
       {std::tuple(0.0, "Exceptional", false), {0.9, "Excellent", false}, {4.2, "Fair", true}}) {
    result.pointErrorMm = error;
    EXPECT_EQ(DescribeWandResult(result, 3).instruction, Format("Calibration Result: %s", word));
    EXPECT_EQ(
        AdviseOnWaving(result).find("4.2 mm off. Wave it also near the floor") != std::string::npos,
        advises);
  }
  result.cameras[0].meanReprojectionError = 0.6F;
  EXPECT_STREQ(OverallQualityWord(result), "Poor");
  EXPECT_EQ(AdviseOnWaving(result), "");
}

}  // namespace
