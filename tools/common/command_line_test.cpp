/*
 * Checks that options are found wherever they stand around the operand, and that each kind of
 * mistake is reported in exact words. The second test puts the same row of questions to every
 * command line, so the first question that fails decides which message is expected.
 */
#include "tools/common/command_line.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <utility>

namespace {

TEST(CommandLine, FindsOptionsWhereverTheyStand) {
  CommandLine line({"--model", "a.skl", "--samples", "90", "walk.pt2", "--json", "--model", "b.rgb",
                    "--samples", "100"});
  EXPECT_TRUE(line.Flag("--json"));
  EXPECT_THAT(line.Files("--model"), testing::ElementsAre("a.skl", "b.rgb"));
  // Both 90 and 100 are in range, and the later one counts. It also shows that the upper limit
  // itself is allowed.
  EXPECT_EQ(line.Integer("--samples", 80, 100), 100);
  EXPECT_EQ(line.File("--calibration"), "");
  EXPECT_EQ(line.PositiveNumber("--seconds"), std::nullopt);
  EXPECT_EQ(line.Operand(".pt2"), "walk.pt2");
  EXPECT_NO_THROW(line.RefuseTheRest());
}

TEST(CommandLine, SaysWhatIsWrong) {
  // Where --scene is followed by --out, the second word is an option and no value, so --scene is
  // the one that lacks a name.
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"a.pt2"}, "--out needs the name of a .cal file"},
      {{"a.pt2", "--out"}, "--out needs the name of a .cal file"},
      {{"a.pt2", "--out", "b.pt2"}, "--out needs the name of a .cal file"},
      {{"a.pt2", "--scene", "--out", "b.cal"}, "--scene needs the name of a file"},
      {{"--seconds", "0"}, "--seconds needs a number above 0"},
      {{"--seconds", "3s"}, "--seconds needs a number above 0"},
      {{"--samples", "79"}, "--samples needs a number from 80 to 500"},
      {{"--samples", "501"}, "--samples needs a number from 80 to 500"},
      {{"--stream", "broadcast"}, "--stream doesn't know broadcast"},
      {{"--out", "b.cal"}, "the name of a .pt2 file is missing"},
      {{"--out", "b.cal", "a.pt2", "b.pt2"}, "there can be only one .pt2 file"},
      {{"--out", "b.cal", "a.pt2", "--jsno"}, "unknown option --jsno"},
  };
  for (const auto& [words, message] : cases) {
    // A new line for each case, because the questions use up its words.
    CommandLine line(words);
    const auto read = [&] {
      line.PositiveNumber("--seconds");
      line.Integer("--samples", 80, 500);
      line.File("--scene");
      line.Choice("--stream", {"multicast", "unicast"});
      line.RequiredFile("--out", ".cal");
      line.Operand(".pt2");
    };
    EXPECT_THAT(read, testing::ThrowsMessage<UsageError>(message));
  }
}

}  // namespace
