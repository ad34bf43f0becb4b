#pragma once

#include <functional>
#include <string>
#include <vector>

class CMoCapDoc;

// The project as the user handles it: new, open and save with their questions, the title and the
// recent files. What is done to the data is the document's own business.
//
// Each operation returns false when the user has cancelled it or was told why it failed.
class DocumentSession {
 public:
  static constexpr int kRecentFileCount = 4;

  explicit DocumentSession(CMoCapDoc& document) : document_(document) {}

  // Told the path before a project is read, which may take seconds.
  std::function<void(const std::string& path)> on_opening;
  // What the user is told of anyhow needn't be named again when its project is opened.
  std::vector<std::string> told_files;

  // These first offer to save what has changed. Without a path the user is asked for one.
  bool New();
  bool Open(std::string path = {});
  // Asks for a name when the project has none yet, or its folder isn't there any more.
  bool Save();
  bool SaveAs();
  // Offers to save what has changed; true when the project may be dropped. A running take has ended
  // by then, with the user's consent.
  bool SaveModified();

  // The project's name, with "*" behind it while it has unsaved changes.
  std::string GetTitle() const;

  // The latest first. They are kept in the settings.
  static std::vector<std::string> GetRecentFiles();
  static void AddRecentFile(const std::string& path);

 private:
  // The file dialog for projects. One for saving shows the project's title and comments, and with
  // OK the document takes them over.
  bool DoPromptFileName(std::string& path, bool open);
  bool SaveTo(std::string path);

  CMoCapDoc& document_;
};
