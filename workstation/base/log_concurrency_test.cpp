/*
 * Checks the log by the files it leaves: lines written by several threads at once, and a large
 * file moved away before new lines begin. Each test opens a log of its own, which takes the place
 * of the one before.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>
#include <thread>

#include "workstation/base/log.h"
#include "workstation/base/testing/test_folder.h"

namespace {

TEST(LogConcurrency, KeepsEveryLineWhole) {
  constexpr int kThreads = 4;
  constexpr int kLines = 50;
  const TestFolder folder;
  const std::string path = folder / "kinetra.log";
  ASSERT_TRUE(OpenLogFile(path));
  {
    // The block ends the life of this vector, and a jthread joins when destroyed, so all 200 lines
    // are written before the file is read.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([thread] {
        for (int i = 0; i < kLines; ++i) LogWarning("thread %d says %s", thread, "hello");
        LogDebug("nobody asked for this");
      });
    }
  }
  std::istringstream log(ContentOf(path));
  int lines = 0;
  for (std::string line; std::getline(log, line); ++lines) {
    EXPECT_THAT(line,
                testing::MatchesRegex("[0-9-]+ [0-9:]+\\.[0-9]+ warning thread [0-3] says hello"));
  }
  EXPECT_EQ(lines, kThreads * kLines);
}

TEST(LogConcurrency, PutsALargeLogAside) {
  const TestFolder folder;
  const std::string path = folder / "kinetra.log";
  WriteContent(path, std::string(5 << 20, 'x'));
  ASSERT_TRUE(OpenLogFile(path));
  LogError("new");
  EXPECT_EQ(std::filesystem::file_size(path + ".old"), 5 << 20);
  EXPECT_THAT(ContentOf(path), testing::EndsWith(" error   new\n"));
  EXPECT_FALSE(OpenLogFile(folder / "missing/kinetra.log"));
}

}  // namespace
