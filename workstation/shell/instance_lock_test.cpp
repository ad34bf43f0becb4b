/*
 * Checks that InstanceLock and Qt's QLockFile keep each other out on one path, and that a path
 * that can't be locked keeps nobody out.
 */
#include "workstation/shell/instance_lock.h"

#include <gtest/gtest.h>

#include <QLockFile>
#include <filesystem>

#include "workstation/base/testing/test_folder.h"

namespace {

TEST(InstanceLock, ProgramsFromBeforeAndThisOneNoticeEachOther) {
  const TestFolder folder;
  const std::string path = folder / "kinetra.lock";
  QLockFile earlier_program(path.c_str());
  // With 0, age alone never makes a lock stale.
  earlier_program.setStaleLockTime(0);
  {
    const InstanceLock lock(path);
    EXPECT_TRUE(lock.MayRun());
    // flock belongs to the opened file, so a second lock conflicts even within one process.
    EXPECT_FALSE(InstanceLock(path).MayRun());
    EXPECT_FALSE(earlier_program.tryLock(0));
  }
  EXPECT_TRUE(earlier_program.tryLock(0));
  EXPECT_FALSE(InstanceLock(path).MayRun());
  earlier_program.unlock();
  EXPECT_TRUE(InstanceLock(path).MayRun());
}

TEST(InstanceLock, EverybodyMayRunWhereNothingCanBeLocked) {
  for (const char* const path : {"", "/no/such/folder/kinetra.lock"}) {
    EXPECT_TRUE(InstanceLock(path).MayRun());
  }
}

}  // namespace
