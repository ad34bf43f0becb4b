/*
 * Runs the folder functions against a temporary home, to see where the folders arise, with which
 * rights, and how the environment and the settings move them. The suite first clears the XDG
 * variables and points HOME at the test folder, so the user's real folders stay out of it. Tests
 * that change a variable or setting put it back at their end, because the whole process shares
 * them.
 */
#include "workstation/base/folders.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>

#include "workstation/base/archive.h"
#include "workstation/base/settings.h"
#include "workstation/base/take_folder.h"
#include "workstation/base/testing/test_folder.h"

namespace {

// The program's settings are read once, so all of these share one home.
class Folders : public ::testing::Test {
 protected:
  static const TestFolder& Home() {
    static const TestFolder home;
    return home;
  }
  static void SetUpTestSuite() {
    // Any of these would take precedence over HOME if it held an absolute path.
    for (const char* variable : {"XDG_CONFIG_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME"}) {
      unsetenv(variable);
    }
    setenv("HOME", Home().path().c_str(), 1);
  }
  static mode_t RightsOf(const std::string& path) {
    struct stat status {};
    // EXPECT rather than ASSERT, which can't be used in a function that returns a value.
    EXPECT_EQ(stat(path.c_str(), &status), 0) << path;
    return status.st_mode & 0777;
  }
};

TEST_F(Folders, StandInTheUsersHomeAndExist) {
  EXPECT_EQ(ConfigFolder(), Home() / ".config/kinetra");
  EXPECT_EQ(StateFolder(), Home() / ".local/state/kinetra");
  EXPECT_EQ(RecordingFolder(), Home() / ".cache/kinetra/recordings");
  EXPECT_EQ(RightsOf(ConfigFolder()), 0700);
  EXPECT_EQ(RightsOf(StateFolder()), 0700);
}

TEST_F(Folders, NobodyElseSeesUnsavedRecordings) {
  // Opens the existing folder to all; the next call has to close it again, as mkdir alone would
  // leave its rights alone.
  chmod(RecordingFolder().c_str(), 0777);
  EXPECT_EQ(RightsOf(RecordingFolder()), 0700);
}

TEST_F(Folders, FollowTheEnvironmentUnlessItIsRelative) {
  setenv("XDG_STATE_HOME", (Home() / "elsewhere").c_str(), 1);
  EXPECT_EQ(StateFolder(), Home() / "elsewhere/kinetra");
  setenv("XDG_STATE_HOME", "elsewhere", 1);
  EXPECT_EQ(StateFolder(), Home() / ".local/state/kinetra");
  unsetenv("XDG_STATE_HOME");
}

TEST_F(Folders, TakesGoWhereTheUserWantsThem) {
  // No user-dirs.dirs has been written yet, so the home folder itself stands in for the documents.
  EXPECT_EQ(TakeFolder(), Home() / "Kinetra");

  std::filesystem::create_directory(Home() / "Dokumente");
  WriteContent(Home() / ".config/user-dirs.dirs",
               "# comment\nXDG_DOCUMENTS_DIR=\"$HOME/Dokumente\"\nXDG_MUSIC_DIR=\"$HOME/Musik\"\n");
  EXPECT_EQ(TakeFolder(), Home() / "Dokumente/Kinetra");

  GetSettings().SetString("TakeFolder", Home() / "big disk/takes/");
  EXPECT_EQ(TakeFolder(), Home() / "big disk/takes");
  EXPECT_TRUE(std::filesystem::is_directory(Home() / "big disk/takes"));
  EXPECT_TRUE(std::filesystem::exists(Home() / ".config/kinetra/kinetra.ini"));

  // A plain file now stands where a parent folder would have to be, so nothing can be made beneath
  // it.
  WriteContent(Home() / "file", "");
  GetSettings().SetString("TakeFolder", Home() / "file/takes");
  EXPECT_THROW(TakeFolder(), ArchiveFileError);
  GetSettings().SetString("TakeFolder", "");
}

}  // namespace
