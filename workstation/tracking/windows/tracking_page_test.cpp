/*
 * Drives the page through its widgets and compares the global settings after it, then checks that
 * a project block without retargeting still loads.
 */
#include "workstation/tracking/windows/tracking_page.h"

#include <gtest/gtest.h>

#include <QCheckBox>

#include "workstation/base/settings_block.h"
#include "workstation/tracking/solvers/tracking_settings.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

TEST(TrackingPage, EverySwitchCountsAtOnceAndEnablesItsDistance) {
  using Page = CTrackingParamPageDlg;
  Page page;
  page.Open();
  EXPECT_FALSE(page.Item(Page::kSnapDistance)->isEnabled());
  // Entered first, because the click on Fix Swap below turns that switch off and disables this
  // field.
  EnterInto(page.Item(Page::kSwapDistance), "45");
  for (const int id : {Page::kFixSwap, Page::kFixFlip, Page::kSnapToCloud, Page::kColorStatus}) {
    page.Item<QCheckBox>(id)->click();
  }
  EnterInto(page.Item(Page::kSnapDistance), "12");
  // Each click inverts a default: snapping goes on, the other three go off, and the distances keep
  // what was entered.
  EXPECT_EQ(GetTrackingSettings(), (TrackingSettings{false, 45, false, true, 12, false}));
  EXPECT_FALSE(page.Item(Page::kSwapDistance)->isEnabled());

  page.UpdatePage(true);
  EXPECT_EQ(GetTrackingSettings(), TrackingSettings{});
  EXPECT_TRUE(page.Item<QCheckBox>(Page::kFixSwap)->isChecked());
}

TEST(TrackingPage, OpensProjectsFromBeforeTheyKeptWhoRepeatsWhom) {
  CTrackingParamPageDlg page;
  // With no bytes in it, the block has no next field, so the page must leave its retargeting
  // alone.
  CArchive block(std::vector<uint8_t>{}, "older.mcp");
  StoredSettings fields(block);
  EXPECT_NO_THROW(page.SerializeAdditions(fields));
}

}  // namespace
