/*
 * Checks that a VideoRecording which can't open its folder throws, and that one can be made again
 * afterwards.
 */
#include "workstation/reference-video/video_recording.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cstdlib>

#include "workstation/base/archive.h"
#include "workstation/base/testing/test_folder.h"

namespace {

TEST(VideoRecording, IsRefusedWhenTheProgramHasTooManyFilesOpen) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "The sanitizer needs a file of its own to look at an exception.";
#endif
  const TestFolder folder;
  setenv("XDG_CACHE_HOME", folder.path().c_str(), 1);
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  // Only the soft limit drops to 0: files already open go on working, new ones fail, and the usual
  // limit can be restored.
  const rlimit none{0, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  EXPECT_THROW(VideoRecording(2001, ""), ArchiveError);
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_NO_THROW(VideoRecording(2001, ""));
  unsetenv("XDG_CACHE_HOME");
}

}  // namespace
