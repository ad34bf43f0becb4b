#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace Vistrel {

class Camera;
class cModuleConsole;

// The words of a typed line; word 0 is the command's name. Those beyond the last are empty, or 0.
class cCommandArguments {
 public:
  explicit cCommandArguments(std::string_view line);

  int Count() const { return static_cast<int>(words_.size()); }
  std::string Text(int i) const { return i < Count() ? words_[i] : std::string(); }
  // Of up to eight characters, else 0. What is no digit counts as 0.
  int Hexadecimal(int i) const;
  // Of the digits that the word begins with; what doesn't fit becomes the nearest value that does.
  int Decimal(int i) const;

 private:
  std::vector<std::string> words_;
};

// One command of the device console. It runs on the console's thread.
class cCommandLineCommand {
 public:
  // The help line begins with the command's name.
  explicit cCommandLineCommand(std::string_view help) : help_(help) {}
  virtual ~cCommandLineCommand() = default;

  std::string_view Name() const { return help_.substr(0, help_.find(' ')); }
  virtual void PrintHelp(cModuleConsole& console, Camera& camera) const;
  virtual void Execute(cModuleConsole& console, Camera& camera,
                       const cCommandArguments& arguments) const = 0;

 private:
  std::string_view help_;
};

// In the order of the help.
std::vector<std::unique_ptr<cCommandLineCommand>> ConsoleCommands();

}  // namespace Vistrel
