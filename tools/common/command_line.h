#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// The command line can't be understood; the text says why.
class UsageError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// The words that a tool was started with. Each question takes its option out, wherever it stands,
// and throws a UsageError when the value doesn't suit it. Of an option that is given twice, the
// last one counts.
//
//   options.json = line.Flag("--json");
//   options.out = line.RequiredFile("--out", ".cal");
//   options.take = line.Operand(".pt2");  // last: it is what the options have left
class CommandLine {
 public:
  explicit CommandLine(std::vector<std::string> words) : words_(std::move(words)) {}

  bool Flag(std::string_view option);
  std::optional<double> PositiveNumber(std::string_view option);
  std::optional<int> Integer(std::string_view option, int least, std::optional<int> most = {});
  // For an option that one of these words may follow; without one it means the first.
  std::optional<std::string> Choice(std::string_view option, const std::vector<std::string>& words);

  // The name of a file, with this extension if one is asked for. Empty when the option isn't there.
  std::string File(std::string_view option, std::string_view extension = {});
  std::string RequiredFile(std::string_view option, std::string_view extension = {});
  // For an option that may be repeated.
  std::vector<std::string> Files(std::string_view option, std::string_view extension = {});

  // The one file that is named without an option.
  std::string Operand(std::string_view extension);

  // Throws when there are words that nobody has asked for.
  void RefuseTheRest() const;

 private:
  // An empty one where the value is missing.
  std::vector<std::string> Values(std::string_view option);

  std::vector<std::string> words_;
};
