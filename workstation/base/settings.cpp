/*
 * Holds an INI file as a list of lines, answers from that list and writes it back as a whole after
 * a change. The constructor loads the file once. Getters go through Read and Find; setters go
 * through Write, which replaces or inserts a line, raises revision_ and then calls Save. One
 * thread at a time writes the file, without the mutex, and repeats that until no newer revision is
 * left. A failure reaches NoteProblem, while the value in memory stays in force.
 */
#include "workstation/base/settings.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "workstation/base/archive.h"
#include "workstation/base/folders.h"
#include "workstation/base/log.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/text.h"

namespace {

// Values stand in the file as they are, unless reading them back would change them.
std::string Quote(std::string_view value) {
  // Load trims values and takes off quotes, so blanks at the ends, a leading quote and line breaks
  // need quoting. A backslash alone doesn't: C:\new is written as it is, because Unquote looks for
  // escapes only between quotes.
  const bool plain = Trim(value) == value && !value.starts_with('"') &&
                     value.find_first_of("\r\n") == std::string_view::npos;
  if (plain) return std::string(value);
  std::string quoted = "\"";
  for (const char letter : value) {
    if (letter == '\n' || letter == '\r') {
      quoted += letter == '\n' ? "\\n" : "\\r";
    } else {
      if (letter == '"' || letter == '\\') quoted += '\\';
      quoted += letter;
    }
  }
  return quoted + '"';
}

std::string Unquote(std::string_view text) {
  // A single quote character is shorter than a pair and stays as it is, as does text with a quote
  // at one end only.
  if (text.size() < 2 || !text.starts_with('"') || !text.ends_with('"')) return std::string(text);
  text = text.substr(1, text.size() - 2);
  std::string value;
  for (size_t i = 0; i < text.size(); ++i) {
    char letter = text[i];
    if (letter == '\\' && i + 1 < text.size()) {
      // Taking both characters at once keeps an escaped backslash in front of an n from turning
      // into a line break.
      letter = text[++i];
      if (letter == 'n') letter = '\n';
      if (letter == 'r') letter = '\r';
    }
    value += letter;
  }
  return value;
}

std::string ReadWholeFile(const std::string& path) {
  CArchive archive(path, CArchive::load);
  std::string text(archive.BytesLeft(), '\0');
  archive.ReadBytes(text.data(), text.size());
  return text;
}

}  // namespace

Settings::Settings(std::string path, std::string problem)
    : path_(std::move(path)), writable_(!path_.empty()) {
  if (!problem.empty()) NoteProblem(problem);
  try {
    // exists throws too when it can't tell, as for a link that leads to itself, so it stands
    // inside the try. An empty path counts as missing.
    if (std::filesystem::exists(path_)) Load();
  } catch (const std::exception& error) {
    NoteProblem(error.what());
    // Save would otherwise replace the unread file with the few values that are known here.
    writable_ = false;
  }
}

// Takes the mutex itself, so callers must not hold it. Every problem is logged, but only the first
// is kept for the user, even after TakeProblem has emptied the text.
void Settings::NoteProblem(const std::string& why) {
  LogError("The settings won't be kept: %s", why.c_str());
  const std::lock_guard lock(mutex_);
  if (std::exchange(is_problem_known_, true)) return;
  problem_ = "The settings that you change now count only until the program ends. " + why;
}

std::string Settings::TakeProblem() {
  const std::lock_guard lock(mutex_);
  return std::exchange(problem_, {});
}

// Runs without the mutex, as only the constructor calls it. The file is read completely before the
// first line is added, so a failed read leaves the list empty.
void Settings::Load() {
  std::string section;
  const std::string file = ReadWholeFile(path_);
  for (size_t start = 0; start < file.size();) {
    // The last line may lack its line end; find then gives npos, and the size of the file takes
    // its place.
    const size_t end = std::min(file.find('\n', start), file.size());
    Line line{.text = file.substr(start, end - start), .section = {}, .name = {}, .value = {}};
    start = end + 1;
    const std::string_view content = Trim(line.text);
    const size_t equals = content.find('=');
    if (content.starts_with('[') && content.ends_with(']')) {
      section = Trim(content.substr(1, content.size() - 2));
    } else if (!content.starts_with(';') && !content.starts_with('#') &&
               equals != std::string_view::npos) {
      line.name = Trim(content.substr(0, equals));
      line.value = Unquote(Trim(content.substr(equals + 1)));
    }
    // A heading already belongs to the section that it opens. Insert relies on this to find a
    // section without values.
    line.section = section;
    lines_.push_back(std::move(line));
  }
}

// Names and sections match regardless of case, and the first of several equal names counts. The
// position holds only as long as the mutex does.
size_t Settings::Find(std::string_view section, std::string_view name) const {
  const auto found = std::find_if(lines_.begin(), lines_.end(), [&](const Line& line) {
    return !line.name.empty() && CaselessStringEqual(line.name, name) &&
           CaselessStringEqual(line.section, section);
  });
  return static_cast<size_t>(found - lines_.begin());
}

std::optional<std::string> Settings::Read(std::string_view section, std::string_view name) const {
  const std::lock_guard lock(mutex_);
  const size_t position = Find(section, name);
  if (position == lines_.size()) return {};
  return lines_[position].value;
}

void Settings::Write(std::string_view section, std::string_view name, std::string_view value) {
  {
    const std::lock_guard lock(mutex_);
    const size_t position = Find(section, name);
    const bool is_new = position == lines_.size();
    if (!is_new && lines_[position].value == value) return;
    Line line{.text = {},
              .section = std::string(section),
              .name = std::string(name),
              .value = std::string(value)};
    // A changed line loses its old spelling: "WandSize = 500" set to 250 becomes "WandSize=250".
    line.text = line.name + "=" + Quote(value);
    if (is_new) {
      Insert(std::move(line));
    } else {
      lines_[position] = std::move(line);
    }
    ++revision_;
  }
  // Save locks the same mutex, so the block above has to end first.
  Save();
}

// At the end of its section, in front of the blank lines that part it from the next.
void Settings::Insert(Line line) {
  const auto last = std::find_if(lines_.rbegin(), lines_.rend(), [&](const Line& other) {
    return CaselessStringEqual(other.section, line.section) && !Trim(other.text).empty();
  });
  if (last != lines_.rend()) {
    // base() of a reverse iterator points just behind the line found, which is where the new one
    // belongs.
    lines_.insert(last.base(), std::move(line));
    return;
  }
  if (!lines_.empty()) lines_.push_back({.text = {}, .section = {}, .name = {}, .value = {}});
  lines_.push_back(
      {.text = "[" + line.section + "]", .section = line.section, .name = {}, .value = {}});
  lines_.push_back(std::move(line));
}

void Settings::Save() {
  std::unique_lock lock(mutex_);
  // A thread that is saving goes on until it has saved this change, too.
  if (saving_ || !writable_) return;
  saving_ = true;
  // Starting one below the revision forces a first round. If another thread makes revision 6 while
  // 5 is being written, its own Save returns at once, and this loop sees the difference and writes
  // again. A setter can therefore return before its value is on the disk.
  for (int saved = revision_ - 1; saved != revision_;) {
    saved = revision_;
    std::string text;
    // Copied under the mutex, since other threads may change the lines as soon as it is released.
    for (const Line& line : lines_) text += line.text + "\n";
    lock.unlock();
    try {
      SafeFile file(path_);
      file.Write(text);
      file.Commit();
    } catch (const ArchiveError& error) {
      NoteProblem(error.what());
    }
    lock.lock();
  }
  // The mutex has been held since the last comparison, so no change can slip in between and stay
  // unsaved.
  saving_ = false;
}

int Settings::GetInt(std::string_view name, int fallback, std::string_view section) const {
  return ParseInt(Read(section, name).value_or("")).value_or(fallback);
}

std::string Settings::GetString(std::string_view name, std::string_view fallback,
                                std::string_view section) const {
  return Read(section, name).value_or(std::string(fallback));
}

void Settings::SetInt(std::string_view name, int value, std::string_view section) {
  Write(section, name, std::to_string(value));
}

void Settings::SetString(std::string_view name, std::string_view value, std::string_view section) {
  Write(section, name, value);
}

Settings& GetSettings() {
  // Never destroyed: threads may still ask while the program ends.
  static Settings& settings = *[] {
    try {
      return new Settings(ConfigFolder() + "/kinetra.ini");
    } catch (const ArchiveError& error) {
      // Without a folder there is no path: the settings work in memory, and the reason waits in
      // TakeProblem.
      return new Settings("", error.what());
    }
  }();
  return settings;
}
