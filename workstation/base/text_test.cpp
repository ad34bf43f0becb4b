/*
 * Checks the conversions at the edges of each encoded length and on malformed input, and that
 * formatting and parsing keep the decimal point under a locale with a comma. That last test
 * changes the locale and the environment of the whole process and sets both back in its last
 * steps.
 */
#include "workstation/base/text.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <clocale>
#include <cstdlib>

#include "workstation/base/testing/test_folder.h"

namespace {

// The cases hold the first and last character of two, three and four bytes, and the neighbours of
// the surrogate range.
TEST(Text, ConvertsBetweenUtf8AndUtf16) {
  const struct {
    std::string utf8;
    std::u16string utf16;
  } cases[] = {
      {"", u""},
      {"a\x7F", u"a\x7F"},
      {"\xC2\x80\xDF\xBF", u"\x0080\x07FF"},
      {"\xE0\xA0\x80\xEF\xBF\xBF", u"\x0800\xFFFF"},
      {"\xF0\x90\x80\x80\xF4\x8F\xBF\xBF", u"\xD800\xDC00\xDBFF\xDFFF"},
      {"\xED\x9F\xBF\xEE\x80\x80", u"\xD7FF\xE000"},
  };
  for (const auto& [utf8, utf16] : cases) {
    EXPECT_EQ(Utf8ToUtf16(utf8), utf16);
    EXPECT_EQ(Utf16ToUtf8(utf16), utf8);
  }
}

// A sequence that breaks off gets one replacement for the bytes read so far. F4 90 80 80 gets
// four: 90 is out of range after F4, and none of the remaining bytes can start a character.
TEST(Text, InvalidInputBecomesTheReplacementCharacter) {
  const struct {
    std::string utf8;
    std::u16string utf16;
  } cases[] = {
      {"a\x80z", u"a\xFFFDz"},
      {"\xC3", u"\xFFFD"},
      {"\xE2\x82z", u"\xFFFDz"},
      {"\xC0\xAF", u"\xFFFD\xFFFD"},            // an overlong slash
      {"\xED\xA0\x80", u"\xFFFD\xFFFD\xFFFD"},  // a surrogate
      {"\xF4\x90\x80\x80z", u"\xFFFD\xFFFD\xFFFD\xFFFDz"},
      {"\xFF", u"\xFFFD"},
  };
  for (const auto& [utf8, utf16] : cases) EXPECT_EQ(Utf8ToUtf16(utf8), utf16);

  const std::string replaced = "\xEF\xBF\xBD";
  EXPECT_EQ(Utf16ToUtf8(u"\xD83C"), replaced);
  // The literal is split because the a would otherwise be read as another digit of the escape.
  EXPECT_EQ(Utf16ToUtf8(u"\xD83C"
                        u"a"),
            replaced + "a");
  EXPECT_EQ(Utf16ToUtf8(u"\xDFAC\xD83C"), replaced + replaced);
}

TEST(Text, Windows1252HasEveryByteAndAQuestionMarkForTheRest) {
  std::string all;
  for (int code = 0; code < 256; ++code) all.push_back(static_cast<char>(code));
  EXPECT_EQ(Utf8ToWindows1252(Windows1252ToUtf8(all)), all);
  EXPECT_EQ(Windows1252ToUtf8("\x80 \x99 \xFF"), "€ ™ ÿ");
  EXPECT_EQ(Utf8ToWindows1252("Łódź 撮\U0001F3AC\xFF"),
            "?\xF3"
            "d? ???");
}

TEST(Text, NumbersHaveAPointInEveryCountry) {
  // A locale with a decimal comma of our own, as most machines that build this have none.
  const TestFolder folder;
  const std::string command =
      "localedef -i de_DE -f UTF-8 " + folder / "de_DE.UTF-8" + " >/dev/null 2>&1";
  ASSERT_EQ(std::system(command.c_str()), 0) << "needs the package \"locales\"";
  // Must come before setlocale, which looks for the new locale in this folder.
  setenv("LOCPATH", folder.path().c_str(), 1);
  ASSERT_TRUE(std::setlocale(LC_ALL, "de_DE.UTF-8"));
  char plain[16];
  std::snprintf(plain, sizeof(plain), "%.1f", 0.5);
  EXPECT_STREQ(plain, "0,5");
  EXPECT_EQ(Format("%0.3f %s", 0.5, "é"), "0.500 é");
  EXPECT_EQ(ParseDouble("0.5"), 0.5);
  // Shows that Format has given the thread its former locale back.
  std::snprintf(plain, sizeof(plain), "%.1f", 0.5);
  EXPECT_STREQ(plain, "0,5");
  std::setlocale(LC_ALL, "C");
  unsetenv("LOCPATH");
}

TEST(Text, ParsesWholeNumbersOrNothing) {
  EXPECT_EQ(ParseInt(" -12\r\n"), -12);
  EXPECT_EQ(ParseInt("+5"), 5);
  EXPECT_EQ(ParseDouble("1e-3"), 1e-3);
  EXPECT_EQ(ParseDouble("+.5"), 0.5);
  // The last one is beyond the range of a 32-bit int.
  for (const char* text : {"", " ", "12 mm", "+-1", "1.5", "99999999999"}) {
    EXPECT_FALSE(ParseInt(text)) << text;
  }
  for (const char* text : {"", "1,5", "nan", "inf", "1e999"})
    EXPECT_FALSE(ParseDouble(text)) << text;
}

}  // namespace
