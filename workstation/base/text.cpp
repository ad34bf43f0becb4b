/*
 * Converts text between UTF-8, UTF-16 and Windows-1252, and numbers to text and back without
 * regard to the user's locale. Both conversions from UTF-8 walk the text with NextCharacter, which
 * moves by at least one byte per call, so that their loops end on malformed input too; those to
 * UTF-8 build it with AppendUtf8. Formatting goes through FormatList, which switches the thread's
 * locale while it runs, whereas parsing rests on from_chars, which knows no locale.
 */
#include "workstation/base/text.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdarg>
#include <cstdint>
#include <cstdio>

namespace {

constexpr char32_t kReplacement = 0xFFFD;

// What the 32 bytes from 0x80 stand for in Windows-1252. The five that it leaves open keep their
// value, so that they survive a round trip.
constexpr std::array<char16_t, 32> kWindows1252 = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

// The character at the position, which moves behind it; behind as much as can't be the start of any
// character when that isn't valid.
char32_t NextCharacter(std::string_view text, size_t& position) {
  const auto first = static_cast<uint8_t>(text[position++]);
  if (first < 0x80) return first;
  // Overlong forms, surrogates and values beyond the last character show in the second byte.
  int more = 0;
  // These bounds hold for the second byte; the loop widens them again for those after it. After
  // 0xE0 a byte below 0xA0 would make an overlong form, after 0xED one above 0x9F a surrogate.
  uint8_t lowest = 0x80;
  uint8_t highest = 0xBF;
  if (first >= 0xC2 && first <= 0xDF) {
    more = 1;
  } else if (first >= 0xE0 && first <= 0xEF) {
    more = 2;
    if (first == 0xE0) lowest = 0xA0;
    if (first == 0xED) highest = 0x9F;
  } else if (first >= 0xF0 && first <= 0xF4) {
    more = 3;
    if (first == 0xF0) lowest = 0x90;
    if (first == 0xF4) highest = 0x8F;
  } else {
    return kReplacement;
  }
  // The mask keeps the payload of the first byte: 0x1F with one byte to follow, 0x0F with two,
  // 0x07 with three. E2 82 AC gives 0x2, then 0x82, then 0x20AC.
  char32_t character = first & (0x3F >> more);
  for (; more > 0; --more) {
    if (position == text.size()) return kReplacement;
    const auto next = static_cast<uint8_t>(text[position]);
    // The byte that doesn't fit isn't consumed, as it may start a character itself: E2 82 'z'
    // gives one replacement and then the z.
    if (next < lowest || next > highest) return kReplacement;
    character = character << 6 | (next & 0x3F);
    lowest = 0x80;
    highest = 0xBF;
    ++position;
  }
  return character;
}

// Surrogates must be replaced before the call, as they would get three bytes like their
// neighbours.
void AppendUtf8(std::string& text, char32_t character) {
  const auto append = [&](char32_t byte) { text.push_back(static_cast<char>(byte)); };
  if (character < 0x80) {
    append(character);
  } else if (character < 0x800) {
    append(0xC0 | character >> 6);
    append(0x80 | (character & 0x3F));
  } else if (character < 0x10000) {
    append(0xE0 | character >> 12);
    append(0x80 | (character >> 6 & 0x3F));
    append(0x80 | (character & 0x3F));
  } else {
    append(0xF0 | character >> 18);
    append(0x80 | (character >> 12 & 0x3F));
    append(0x80 | (character >> 6 & 0x3F));
    append(0x80 | (character & 0x3F));
  }
}

bool IsHighSurrogate(char32_t unit) { return unit >= 0xD800 && unit <= 0xDBFF; }
bool IsLowSurrogate(char32_t unit) { return unit >= 0xDC00 && unit <= 0xDFFF; }

// While one of these lives, the thread's numbers are written with a point. Qt sets the user's
// locale for the whole program, and with it a decimal comma in many countries.
class PlainNumbers {
 public:
  // uselocale affects the calling thread alone and returns what was in force there, so nested
  // objects restore each other's locale in turn.
  PlainNumbers() : previous_(uselocale(PlainLocale())) {}
  ~PlainNumbers() { uselocale(previous_); }
  PlainNumbers(const PlainNumbers&) = delete;
  PlainNumbers& operator=(const PlainNumbers&) = delete;

 private:
  static locale_t PlainLocale() {
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    return plain;
  }

  locale_t previous_;
};

template <typename Number>
std::optional<Number> Parse(std::string_view text) {
  text = Trim(text);
  // from_chars takes no plus sign, so it is dropped here, but not in front of a minus: "+-1" would
  // pass as -1.
  if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
  Number number{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // from_chars reports no error for what follows a number, so the end is checked too: "12 mm"
  // would pass as 12.
  if (error != std::errc() || end != text.data() + text.size()) return {};
  return number;
}

}  // namespace

std::u16string Utf8ToUtf16(std::string_view text) {
  std::u16string result;
  // Enough for any input, as no sequence gives more units than it has bytes.
  result.reserve(text.size());
  for (size_t position = 0; position < text.size();) {
    const char32_t character = NextCharacter(text, position);
    if (character < 0x10000) {
      result.push_back(static_cast<char16_t>(character));
    } else {
      // U+1F3AC less 0x10000 is 0xF3AC: the bits above the lowest ten give 0xD83C, the lowest ten
      // 0xDFAC.
      result.push_back(static_cast<char16_t>(0xD800 + ((character - 0x10000) >> 10)));
      result.push_back(static_cast<char16_t>(0xDC00 + ((character - 0x10000) & 0x3FF)));
    }
  }
  return result;
}

std::string Utf16ToUtf8(std::u16string_view text) {
  std::string result;
  result.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    char32_t character = text[i];
    // The length is checked before the next unit is read, so a high surrogate at the very end
    // counts as unpaired. For a pair, the ++i below skips the second half.
    if (IsHighSurrogate(character) && i + 1 < text.size() && IsLowSurrogate(text[i + 1])) {
      character = 0x10000 + ((character - 0xD800) << 10) + (text[++i] - 0xDC00);
    } else if (IsHighSurrogate(character) || IsLowSurrogate(character)) {
      character = kReplacement;
    }
    AppendUtf8(result, character);
  }
  return result;
}

std::string Utf8ToWindows1252(std::string_view text) {
  std::string result;
  result.reserve(text.size());
  for (size_t position = 0; position < text.size();) {
    const char32_t character = NextCharacter(text, position);
    if (character < 0x80 || (character >= 0xA0 && character <= 0xFF)) {
      result.push_back(static_cast<char>(character));
      continue;
    }
    // Characters from U+0080 to U+009F are looked up as well, since apart from the five open ones
    // they have no byte here. The replacement for invalid input isn't in the table either and ends
    // as "?".
    const auto* found = std::find(kWindows1252.begin(), kWindows1252.end(), character);
    result.push_back(found == kWindows1252.end()
                         ? '?'
                         : static_cast<char>(0x80 + (found - kWindows1252.begin())));
  }
  return result;
}

std::string Windows1252ToUtf8(std::string_view text) {
  std::string result;
  result.reserve(text.size());
  for (const char letter : text) {
    const auto code = static_cast<uint8_t>(letter);
    AppendUtf8(result, code >= 0x80 && code < 0xA0 ? kWindows1252[code - 0x80] : code);
  }
  return result;
}

std::string FormatList(const char* format, va_list arguments) {
  const PlainNumbers plain_numbers;
  va_list again;
  // A va_list can be walked only once, and the text is printed twice: first to measure it, then to
  // write it.
  va_copy(again, arguments);
  const int length = std::vsnprintf(nullptr, 0, format, again);
  va_end(again);
  // A negative length reports an error of the format and gives an empty text.
  std::string text(static_cast<size_t>(std::max(length, 0)), '\0');
  std::vsnprintf(text.data(), text.size() + 1, format, arguments);
  return text;
}

std::string Format(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::string text = FormatList(format, arguments);
  va_end(arguments);
  return text;
}

std::optional<int> ParseInt(std::string_view text) { return Parse<int>(text); }

std::optional<double> ParseDouble(std::string_view text) {
  const auto number = Parse<double>(text);
  // from_chars also reads "inf" and "nan" as numbers.
  return number && std::isfinite(*number) ? number : std::nullopt;
}

std::string_view Trim(std::string_view text) {
  constexpr std::string_view kBlanks = " \t\r\n";
  const size_t first = text.find_first_not_of(kBlanks);
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}
