#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The program's settings: values under a name in a section, kept in an INI file that people can
// read and edit. Every change is saved at once. Lines that the program doesn't know stay as they
// are. Any thread may read and change them.
class Settings {
 public:
  static constexpr std::string_view kDefaultSection = "Settings";

  // Reads the file; a missing one holds nothing. A file that is there but can't be read is never
  // written either, and neither is one without a path.
  explicit Settings(std::string path, std::string problem = {});

  // The fallback answers for a value that is missing or isn't of the type.
  int GetInt(std::string_view name, int fallback, std::string_view section = kDefaultSection) const;
  std::string GetString(std::string_view name, std::string_view fallback,
                        std::string_view section = kDefaultSection) const;

  // Why the settings can't be kept, as one sentence for the user; empty when they can, and when it
  // was asked before.
  std::string TakeProblem();

  // The value counts from now on even when it can't be saved; that goes to the log, too.
  void SetInt(std::string_view name, int value, std::string_view section = kDefaultSection);
  void SetString(std::string_view name, std::string_view value,
                 std::string_view section = kDefaultSection);

 private:
  // One line of the file. Comments, blank lines and what isn't understood have no name.
  struct Line {
    std::string text;
    std::string section;
    std::string name;
    std::string value;
  };

  void Load();
  // The position of the line with this value; the number of lines when there is none.
  size_t Find(std::string_view section, std::string_view name) const;
  std::optional<std::string> Read(std::string_view section, std::string_view name) const;
  void Write(std::string_view section, std::string_view name, std::string_view value);
  void Insert(Line line);
  void Save();
  void NoteProblem(const std::string& why);

  const std::string path_;
  bool writable_ = true;

  mutable std::mutex mutex_;  // guards everything below; never held while the disk is written
  std::vector<Line> lines_;
  int revision_ = 0;  // grows with every change
  bool saving_ = false;
  std::string problem_;
  bool is_problem_known_ = false;  // it was noted once, and perhaps told
};

// The settings of this program, read at the first call.
Settings& GetSettings();
