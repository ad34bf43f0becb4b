/*
 * Answers a tool's questions about its command line by taking words out of one shared list. Values
 * removes an option and the word after it, and the typed questions check what it returns. What
 * nobody has asked for stays in the list, where Operand and RefuseTheRest find it, so these two
 * have to come after all the options.
 */
#include "tools/common/command_line.h"

#include <algorithm>
#include <utility>

#include "workstation/base/text.h"

namespace {

std::string NameOfAFile(std::string_view extension) {
  if (extension.empty()) return "the name of a file";
  return "the name of a " + std::string(extension) + " file";
}

[[noreturn]] void ThrowThatItNeeds(std::string_view option, const std::string& what) {
  throw UsageError(std::string(option) + " needs " + what);
}

}  // namespace

// Removes every occurrence, so a flag given twice is the same as one given once.
bool CommandLine::Flag(std::string_view option) { return std::erase(words_, option) > 0; }

std::optional<double> CommandLine::PositiveNumber(std::string_view option) {
  std::optional<double> number;
  // Every value is checked, not just the one that counts: "--seconds 0 --seconds 5" is refused.
  for (const std::string& value : Values(option)) {
    number = ParseDouble(value);
    // Written as a negation so that a value that couldn't be parsed, which compares as not
    // greater, is refused too.
    if (!(number > 0)) ThrowThatItNeeds(option, "a number above 0");
  }
  return number;
}

std::optional<int> CommandLine::Integer(std::string_view option, int least,
                                        std::optional<int> most) {
  std::optional<int> number;
  for (const std::string& value : Values(option)) {
    number = ParseInt(value);
    if (!number || *number < least || (most && *number > *most)) {
      ThrowThatItNeeds(option, most ? Format("a number from %d to %d", least, *most)
                                    : Format("a number from %d on", least));
    }
  }
  return number;
}

std::optional<std::string> CommandLine::Choice(std::string_view option,
                                               const std::vector<std::string>& words) {
  std::optional<std::string> choice;
  for (const std::string& value : Values(option)) {
    // An option without a word means the first choice, so `words` must not be empty.
    choice = value.empty() ? words.front() : value;
    if (std::ranges::find(words, *choice) == words.end()) {
      throw UsageError(std::string(option) + " doesn't know " + value);
    }
  }
  return choice;
}

std::string CommandLine::File(std::string_view option, std::string_view extension) {
  const std::vector<std::string> files = Files(option, extension);
  // Files refuses empty names, so an empty result can only mean that the option is absent.
  return files.empty() ? "" : files.back();
}

std::string CommandLine::RequiredFile(std::string_view option, std::string_view extension) {
  std::string file = File(option, extension);
  if (file.empty()) ThrowThatItNeeds(option, NameOfAFile(extension));
  return file;
}

std::vector<std::string> CommandLine::Files(std::string_view option, std::string_view extension) {
  std::vector<std::string> files = Values(option);
  for (const std::string& file : files) {
    // Every name ends with an empty extension, so without one only a missing name is refused.
    if (file.empty() || !file.ends_with(extension)) {
      ThrowThatItNeeds(option, NameOfAFile(extension));
    }
  }
  return files;
}

std::string CommandLine::Operand(std::string_view extension) {
  // Looked for before the words are counted, so that a mistyped option is named instead of being
  // taken for a second file.
  for (const std::string& word : words_) {
    if (word.starts_with("-")) throw UsageError("unknown option " + word);
  }
  if (words_.size() > 1) {
    throw UsageError("there can be only one " + std::string(extension) + " file");
  }
  if (words_.empty() || !words_[0].ends_with(extension)) {
    throw UsageError(NameOfAFile(extension) + " is missing");
  }
  // Leaves the list empty, so that RefuseTheRest finds nothing afterwards.
  return std::exchange(words_, {})[0];
}

void CommandLine::RefuseTheRest() const {
  if (!words_.empty()) throw UsageError("unknown option " + words_[0]);
}

std::vector<std::string> CommandLine::Values(std::string_view option) {
  std::vector<std::string> values;
  auto word = words_.begin();
  while ((word = std::find(word, words_.end(), option)) != words_.end()) {
    // After erasing, `word` stands at what followed the option: its value, or the place where the
    // search goes on.
    word = words_.erase(word);
    values.emplace_back();
    // Only two dashes mark the next option. A value such as -5 is taken, and the range check can
    // then complain about it.
    if (word == words_.end() || word->starts_with("--")) continue;
    values.back() = std::move(*word);
    word = words_.erase(word);
  }
  return values;
}
