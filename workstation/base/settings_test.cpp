/*
 * Checks the settings through their file: values are set on one object and then read by a second
 * one or compared with the file's text. Files written by hand stand for what people or other
 * programs leave there, and unreadable ones show that nothing is overwritten.
 */
#include "workstation/base/settings.h"

#include <gtest/gtest.h>

#include "workstation/base/testing/test_folder.h"

namespace {

TEST(Settings, SurvivesARestart) {
  const TestFolder folder;
  const std::string path = folder / "kinetra.ini";
  // Among these are blanks at the ends, quotes, line breaks and an empty text. The path holds a
  // backslash before an n and a t, which must not come back as a line break or a tab.
  const std::string texts[] = {
      "127.0.0.1;10.0.0.5",       " blanks ", "\"quoted\"", "C:\\new\\takes",
      "two\nlines\r\n= [x] ; \\", "é 撮影",   "",           "\""};
  {
    Settings settings(path);
    settings.SetInt("WandSize", 500);
    settings.SetInt("WandSize", 250, "Wizard");
    for (size_t i = 0; i < std::size(texts); ++i) {
      settings.SetString("Text" + std::to_string(i), texts[i]);
    }
  }
  const Settings settings(path);
  EXPECT_EQ(settings.GetInt("WandSize", 0), 500);
  // Another spelling finds the same value, and the section keeps it apart from the 500 above.
  EXPECT_EQ(settings.GetInt("wandsize", 0, "wizard"), 250);
  for (size_t i = 0; i < std::size(texts); ++i) {
    EXPECT_EQ(settings.GetString("Text" + std::to_string(i), "missing"), texts[i]);
  }
}

TEST(Settings, MissingAndUnfitValuesGiveTheFallback) {
  const TestFolder folder;
  WriteContent(folder / "kinetra.ini", "[Settings]\nWandSize=large\n");
  const Settings settings(folder / "kinetra.ini");
  EXPECT_EQ(settings.GetInt("WandSize", 500), 500);
  EXPECT_EQ(settings.GetString("SkyvelServer", "127.0.0.1"), "127.0.0.1");
}

TEST(Settings, KeepsWhatItDoesNotKnow) {
  const TestFolder folder;
  const std::string path = folder / "kinetra.ini";
  WriteContent(path,
               "; my notes\n"
               "[Settings]\n"
               "WandSize = 500\n"
               "FromTomorrow=1\n"
               "\n"
               "[Other program]\n"
               "no value at all\n"
               "x=1");
  // The last line of the file has no line end yet; it gets one when the file is saved.
  Settings settings(path);
  settings.SetInt("WandSize", 250);
  // A new name goes behind FromTomorrow, in front of the blank line that ends the section.
  settings.SetInt("CheckNews", 1);
  settings.SetInt("Y", 2, "New");
  EXPECT_EQ(ContentOf(path),
            "; my notes\n"
            "[Settings]\n"
            "WandSize=250\n"
            "FromTomorrow=1\n"
            "CheckNews=1\n"
            "\n"
            "[Other program]\n"
            "no value at all\n"
            "x=1\n"
            "\n"
            "[New]\n"
            "Y=2\n");
}

TEST(Settings, NeverReplacesAFileThatItCouldNotRead) {
  const TestFolder folder;
  // A link to itself makes the question whether the file exists fail, while the folder exists but
  // can't be read as a file.
  std::filesystem::create_symlink("loop.ini", folder / "loop.ini");
  std::filesystem::create_directory(folder / "folder.ini");
  for (const char* name : {"loop.ini", "folder.ini"}) {
    Settings settings(folder / name);
    settings.SetInt("WandSize", 250);
    // The value counts in memory although it is never saved.
    EXPECT_EQ(settings.GetInt("WandSize", 0), 250);
  }
  EXPECT_EQ(folder.CountFiles(), 2);
  EXPECT_TRUE(std::filesystem::is_symlink(folder / "loop.ini"));
}

}  // namespace
