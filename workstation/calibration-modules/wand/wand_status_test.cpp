/*
 * Checks the operator's texts and grade words against results that are filled in by hand, so
 * neither an engine nor a camera takes part. A test sets the fields it is about in a
 * CWandDisplayStore, leaves the others at their defaults and compares what the describing
 * functions make of it. The tables step across the limits between grades, or swap the cause of a
 * poor result.
 */
#include "workstation/calibration-modules/wand/wand_status.h"

#include <gmock/gmock.h>

#include <tuple>

#include "workstation/base/text.h"

namespace {

TEST(WandStatusTexts, TimesAndQualitiesChangeAtTheirLimits) {
  // Seconds are cut and not rounded, so 59.9 stays below the minute. 3725 is 3600 + 2 * 60 + 5,
  // where the minutes get a leading zero behind the hours.
  for (const auto& [seconds, text] :
       {std::pair(0.0, "0:00"), {59.9, "0:59"}, {61, "1:01"}, {3725, "1:02:05"}}) {
    EXPECT_EQ(FormatSolveTime(seconds), text);
  }
  // A limit belongs to the worse grade: 0.149 is still the best one, 0.15 no longer is.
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
  // Camera 7 with its 0.35 pixels decides the grade, although the mean of 0.11 in the note would
  // earn a better one.
  const WandReport report = DescribeWandResult(result, 3);
  EXPECT_EQ(report.instruction, "Calibration Result: Good");
  EXPECT_EQ(report.note, "Very High Quality Good (MeanErr 0.110)");
  // The residual is stored in metres and shown in millimetres: 0.006 becomes 6.0.
  EXPECT_THAT(report.content, testing::EndsWith("Suggested: 6.0 mm"));
  EXPECT_THAT(report.footer, testing::StartsWith("Camera Calibration Result Summary"));
  EXPECT_THAT(report.footer, testing::HasSubstr("#7:  Std Dev:0.000 pixels  Mean 2D Error:0.350"));
  // How the footer opens depends on the level asked for as well as on the mean error, so one of
  // them changes at a time.
  EXPECT_THAT(DescribeWandResult(result, 2).footer, testing::StartsWith("The best"));
  result.meanError = 0.13;
  EXPECT_THAT(DescribeWandResult(result, 3).footer, testing::StartsWith("Allowing"));
}

TEST(WandStatusTexts, PointsThatWereNotWavedAtDecideWhereTheyAreWorse) {
  CWandDisplayStore result;
  result.state = WandState::kGlobalInitial;
  result.cameras.resize(1);
  result.cameras[0].meanReprojectionError = 0.1F;
  // The camera's 0.1 pixels alone are exceptional, so here the points can only lower the grade:
  // 0.9 mm by one step, 4.2 mm down to Fair, where advice is due.
  for (const auto& [error, word, advises] :
       {std::tuple(0.0, "Exceptional", false), {0.9, "Excellent", false}, {4.2, "Fair", true}}) {
    result.pointErrorMm = error;
    EXPECT_EQ(DescribeWandResult(result, 3).instruction, Format("Calibration Result: %s", word));
    EXPECT_EQ(
        AdviseOnResult(result).find("4.2 mm off. Wave it also near the floor") != std::string::npos,
        advises);
  }
}

TEST(WandStatusTexts, ARefinedCalibrationIsPoorWithTheWrongWandOrWithoutItsWorld) {
  CWandDisplayStore result;
  result.state = WandState::kGlobalInitial;
  result.cameras.resize(1);
  result.cameras[0].meanReprojectionError = 0.1F;
  result.wandLengthMm = 500;
  // A former length of 0 raises no complaint, nor does 470 for 500, which is 6 % off; 400 is 20 %
  // off. That row has lost its world too, and the length must still be named.
  for (const auto& [former_length, is_world_lost, reason] :
       {std::tuple(0, false, ""),
        {470, false, ""},
        {400, true, "measures 400 mm in place of 500"},
        {500, true, "Cameras were moved"}}) {
    result.formerWandLengthMm = former_length;
    result.isWorldLost = is_world_lost;
    // An empty reason is found in any text, so in those rows it is the grade below that decides.
    EXPECT_THAT(AdviseOnResult(result), testing::HasSubstr(reason));
    EXPECT_STREQ(OverallQualityWord(result), *reason == 0 ? "Exceptional" : "Poor");
  }
}

TEST(WandStatusTexts, APoorResultSaysWhichCamerasMadeIt) {
  // In the second row camera 1 saw doubles in 60 of 100 samples but fits well, so camera 3 with 2
  // pixels keeps the blame. In the third all fit badly, and 60 and 30 doubles explain it; the 3
  // doubles of the fourth are too few for that.
  const struct {
    std::vector<float> errors;  // pixels
    std::vector<int> doubles;   // of 100 samples
    const char* reason;
  } cases[] = {{{0.3F, 0.4F, 2, 0.4F}, {0, 0, 0, 0}, "Cameras that don't fit the others: 3. "},
               {{0.3F, 0.4F, 2, 0.4F}, {60, 0, 0, 0}, "Cameras that don't fit the others: 3. "},
               {{20, 70, 30, 20}, {0, 0, 60, 30}, "Cameras that often saw several wands: 3, 4. "},
               {{0.8F, 0.7F, 0.9F, 0.8F}, {0, 3, 0, 0}, "What the cameras saw doesn't fit "},
               {{0.3F, 0.1F, 0.1F, 0.1F}, {0, 60, 0, 0}, ""}};
  for (const auto& [errors, doubles, reason] : cases) {
    CWandDisplayStore result;
    result.state = WandState::kGlobalFinal;
    for (size_t i = 0; i < errors.size(); ++i) {
      CWandCameraDisplay& camera = result.cameras.emplace_back();
      camera.cameraId = static_cast<int>(i) + 1;
      camera.sampleCount = 100;
      camera.doubleCount = doubles[i];
      camera.meanReprojectionError = errors[i];
    }
    EXPECT_THAT(AdviseOnResult(result), testing::StartsWith(reason));
    // The last row needs this, as any text starts with an empty reason.
    EXPECT_EQ(AdviseOnResult(result).empty(), *reason == 0);
  }
}

}  // namespace
