#pragma once

#include <functional>

#include "workstation/ui/prompt.h"

// The program's own messages and questions, but a file that is chosen lies in the folder. Some file
// dialogs come up; for the others a file is named at random.
class MonkeyPrompt : public Prompt {
 public:
  // `below` gives a random number below its argument.
  MonkeyPrompt(std::string folder, std::function<int(int)> below);
  ~MonkeyPrompt() override { SetPrompt(nullptr); }

  void Tell(const std::string& text) override { windows_.Tell(text); }
  Answer Ask(const std::string& text, Choices choices, Answer proposed) override {
    return windows_.Ask(text, choices, proposed);
  }
  bool ChooseFile(FileRequest& request) override;
  QColor ChooseColour(QWidget* owner, const QColor& initial) override {
    return windows_.ChooseColour(owner, initial);
  }
  std::optional<std::string> ChooseItem(const std::string& question,
                                        const std::vector<std::string>& items,
                                        std::string_view proposed) override {
    return windows_.ChooseItem(question, items, proposed);
  }
  int RunTaskDialog(TaskDialog& dialog) override { return windows_.RunTaskDialog(dialog); }

 private:
  bool ChooseInDialog(FileRequest& request);

  Prompt& windows_ = GetPrompt();
  const std::string folder_;
  const std::function<int(int)> below_;
};

// All files below the folder, in the order of their names, whose extension is one of these; any
// file when there are none.
std::vector<std::string> FindFiles(const std::string& folder,
                                   const std::vector<std::string>& extensions);
