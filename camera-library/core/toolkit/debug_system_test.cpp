/*
 * Checks the exact text of log lines, debug lines and fatal reports, with a pattern in place of
 * the time. The log test steers the output into a temporary folder through the environment, and
 * the fatal reports run in child processes, because they end the one they are called in.
 */
#include "camera-library/core/toolkit/debug_system.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace {

const std::string kDebugTime = "[01][0-9]/[0-3][0-9]/2[0-9]{3} [0-9]{2}(:[0-9]{2}){2}:[0-9]{3}";

TEST(DebugSystem, AppendsToTheLogInTheStateFolderAndCutsLongMessages) {
  std::string folder = testing::TempDir() + "kinetra-log-XXXXXX";
  ASSERT_NE(mkdtemp(folder.data()), nullptr);
  setenv("XDG_STATE_HOME", (folder + "/state").c_str(), 1);
  cDebugSystem::ReportLog(1, "x=%d", 5);
  // No subsystem has the code 42, and of the 3,000 characters 1,024 remain.
  cDebugSystem::ReportLog(42, "%s", std::string(3000, 'y').c_str());
  // The state folder is now a regular file, so no folder can be made below it. The log read
  // afterwards must hold just the first two lines.
  setenv("XDG_STATE_HOME", (folder + "/state/kinetra/DebugLog.log").c_str(), 1);
  cDebugSystem::ReportLog(1, "has nowhere to go");
  unsetenv("XDG_STATE_HOME");

  std::string log;
  std::getline(std::ifstream(folder + "/state/kinetra/DebugLog.log"), log, '\0');
  EXPECT_THAT(log, testing::MatchesRegex("\\[CamMan  \\] " + kDebugTime +
                                         ",  x=5\n\\[Unknown \\] " + kDebugTime + ",  y{1024}\n"));
  std::filesystem::remove_all(folder);
}

TEST(DebugSystem, WritesOnlyDebugLinesWhileAllIsWell) {
  testing::internal::CaptureStderr();
  cDebugSystem::Failure(false, "a.cpp", 1, "no");
  cDebugSystem::Assert(true, "a.cpp", 2);
  cDebugSystem::ReportDebug(8, "%.1f", 2.5);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::MatchesRegex("\\[USB     \\] " + kDebugTime + "  2\\.5\n"));
}

TEST(DebugSystemDeathTest, ReportsAndShowsTheBoxBeforeTheProcessEnds) {
  EXPECT_EXIT(cDebugSystem::Assert(false, "a.cpp", 7), testing::ExitedWithCode(1),
              "^\n\nAssertion\n\n" + kDebugTime + "\n\nFile: a.cpp\nLine: 7\n\n$");
  // Set in the parent, since a child's changes would be lost; the child of the next check sees it
  // too.
  cDebugSystem::SetMessageBox(
      [](const char* title, const char* text) { std::fprintf(stderr, "<%s|%s>", title, text); });
  const std::string text = kDebugTime + "\n\nFile: b.cpp\nLine: 9\n\n3 left\n\n";
  EXPECT_EXIT(cDebugSystem::Failure(true, "b.cpp", 9, "%d left", 3), testing::ExitedWithCode(1),
              "^\n\nCritical Error\n\n" + text + "<Critical Error\\|" + text + ">$");
  cDebugSystem::SetMessageBox(nullptr);
}

}  // namespace
