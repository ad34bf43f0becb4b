/*
 * Lets several threads change one Settings object at once and then checks the file for the last
 * value of each.
 */
#include <gtest/gtest.h>

#include <thread>

#include "workstation/base/settings.h"
#include "workstation/base/testing/test_folder.h"

namespace {

TEST(SettingsConcurrency, EveryThreadsChangesReachTheFile) {
  constexpr int kThreads = 4;
  constexpr int kChanges = 25;
  const TestFolder folder;
  {
    Settings settings(folder / "kinetra.ini");
    // Declared after the settings, so the threads are joined before the settings are destroyed.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([&settings, thread] {
        const std::string name = "Value" + std::to_string(thread);
        for (int i = 1; i <= kChanges; ++i) {
          settings.SetInt(name, i);
          EXPECT_EQ(settings.GetInt(name, 0), i);
        }
      });
    }
  }
  // A second object knows only what the first has written to the file.
  const Settings settings(folder / "kinetra.ini");
  for (int thread = 0; thread < kThreads; ++thread) {
    EXPECT_EQ(settings.GetInt("Value" + std::to_string(thread), 0), kChanges);
  }
}

}  // namespace
