/*
 * Works the page through its widgets, as a user does, and checks both the stored settings and what
 * the widgets show afterwards. The tests cover a round trip through a project, bounds that cross,
 * and a synchronisation that is left to the cameras. They share a fixture that opens a new page
 * for each test.
 */
#include "workstation/reconstruction/windows/point_cloud_page.h"

#include <gtest/gtest.h>

#include <QCheckBox>
#include <QComboBox>
#include <QSpinBox>

#include "workstation/base/mocap_archive.h"
#include "workstation/reconstruction/testing/settings_for_tests.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

using Page = CReconst3DParamPageDlg;

// The guard is declared before the page, so it is made first and outlives it.
class PointCloudPage : public testing::Test {
 protected:
  PointCloudPage() { page_.Open(); }

  const SettingsGuard settings_;
  Page page_;
};

TEST_F(PointCloudPage, WhatIsEnteredComesBackFromAProjectAfterAReset) {
  const std::pair<int, const char*> entries[] = {
      {Page::kResidual, "7"},           {Page::kMinimumRays, "4"},
      {Page::kMinimumAngle, "9"},       {Page::kMinimumRayLength, "30"},
      {Page::kMaximumRayLength, "800"}, {Page::kSynchronisationDifference, "12"},
      {Page::kEdgeWidth, "3"},          {Page::kXLower, "-120"}};
  EXPECT_FALSE(page_.Item(Page::kXLower)->isEnabled());
  // Comes before the entries, because switching the limits on fills them with defaults and would
  // overwrite the -120.
  page_.Item<QCheckBox>(Page::kLimitsOn)->click();
  page_.Item<QCheckBox>(Page::kAutomaticSynchronisation)->click();
  page_.Item<QComboBox>(Page::kSynchronisation)->setCurrentText("Last");
  for (const auto& [id, text] : entries) EnterInto(page_.Item(id), text);

  std::vector<uint8_t> bytes;
  CMoCapArchive stored(&bytes);
  page_.SerializePage(stored);
  stored.Close();
  // After the reset, the values compared below can come from the stored bytes alone.
  page_.UpdatePage(true);
  EXPECT_EQ(GetReconstructionSettings(), ReconstructionSettings{});
  EXPECT_FALSE(page_.Item<QCheckBox>(Page::kLimitsOn)->isChecked());

  // One byte short: loading must throw and leave the settings as they were, not half filled.
  CMoCapArchive cut(std::span<const uint8_t>{bytes.data(), bytes.size() - 1});
  EXPECT_THROW(page_.SerializePage(cut), ArchiveError);
  EXPECT_EQ(GetReconstructionSettings(), ReconstructionSettings{});

  bytes[0] = 2;  // a later version, with one field more
  // Grows by the four zero bytes that are appended next, so that the reader can step over the
  // unknown field and end with nothing left.
  bytes[4] += 4;
  bytes.resize(bytes.size() + 4);
  CMoCapArchive loaded(bytes);
  page_.SerializePage(loaded);
  EXPECT_EQ(loaded.BytesLeft(), 0U);
  EXPECT_EQ(GetReconstructionSettings(),
            (ReconstructionSettings{7, 4, 9, 30, 800, 12, 3, 0, Synchronisation::kLast, false}));
  // Of these, just -120 was entered; the others are the defaults that the click filled in.
  EXPECT_EQ(GetCaptureVolumeLimits(), (CaptureVolumeLimits{200, -120, 250, -10, 200, -200}));
  for (const auto& [id, text] : entries) EXPECT_EQ(page_.Item<QSpinBox>(id)->cleanText(), text);
}

TEST_F(PointCloudPage, ABoundThatIsCrossedGivesWay) {
  EnterInto(page_.Item(Page::kMaximumRayLength), "100");
  EnterInto(page_.Item(Page::kMinimumRayLength), "900");
  EXPECT_EQ(GetReconstructionSettings().maximum_ray_length, 901);
  EnterInto(page_.Item(Page::kMaximumRayLength), "100");
  EXPECT_EQ(GetReconstructionSettings().minimum_ray_length, 99);

  page_.Item<QCheckBox>(Page::kLimitsOn)->click();
  EnterInto(page_.Item(Page::kXLower), "300");
  // The box goes no lower than -4999, since the lower limit needs -5000 for itself; min(-10,
  // -5000) then takes that one along.
  EnterInto(page_.Item(Page::kYUpper), "-6000");
  const CaptureVolumeLimits limits = GetCaptureVolumeLimits();
  EXPECT_TRUE(limits.HasAllAxes());
  EXPECT_EQ(std::tuple(limits.x_lower, limits.x_upper, limits.y_lower, limits.y_upper),
            std::tuple(300, 301, -5000, -4999));
  EXPECT_EQ(page_.Item<QSpinBox>(Page::kXUpper)->value(), 301);
}

TEST_F(PointCloudPage, AProjectLeavesAnAutomaticSynchronisationToTheCameras) {
  std::vector<uint8_t> bytes;
  CMoCapArchive stored(&bytes);
  page_.SerializePage(stored);
  stored.Close();
  // Set between storing and loading, so "Time" shows at the end if loading left this state alone.
  SetSynchronisationState(static_cast<int>(Synchronisation::kTime));
  CMoCapArchive loaded(bytes);
  page_.SerializePage(loaded);
  EXPECT_EQ(page_.Item<QComboBox>(Page::kSynchronisation)->currentText(), "Time");
}

}  // namespace
