/*
 * Answers the program's prompts without a user: constructing one registers it with SetPrompt, and
 * code under test that asks something then reaches these overrides. Questions, file requests and
 * task dialogs are first noted in a vector, then answered from the front of a queue. So the queues
 * are filled before the tested code runs, and the vectors are examined afterwards.
 */
#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "workstation/ui/prompt.h"

// Takes the user's place for as long as it exists: notes what is told and asked, and gives the
// answers that were laid out. Where there are none left, it cancels.
class ScriptedPrompt : public Prompt {
 public:
  ScriptedPrompt() { SetPrompt(this); }
  // Passes null rather than a remembered predecessor, so an outer one isn't put back when an inner
  // one ends.
  ~ScriptedPrompt() override { SetPrompt(nullptr); }

  std::vector<std::string> told;
  std::vector<std::string> asked;
  std::vector<FileRequest> file_requests;
  std::vector<TaskDialog> task_dialogs;

  std::deque<Answer> answers;
  std::deque<std::string> files;
  std::optional<int> file_filter;  // otherwise the proposed one stays
  // Runs only when a file was laid out, after path and filter are set.
  std::function<void(FileOptions&)> edit_file_options;
  std::deque<QColor> colours;
  std::deque<int> task_buttons;

  void Tell(const std::string& text) override { told.push_back(text); }
  Answer Ask(const std::string& text, Choices choices, Answer) override {
    asked.push_back(text);
    // A yes/no question has no cancel, so there No stands for it. The proposed answer is ignored.
    return Next(answers, choices == Choices::kYesNo ? Answer::kNo : Answer::kCancel);
  }
  bool ChooseFile(FileRequest& request) override {
    // Copied before the changes below, so the note shows the request as the caller made it.
    file_requests.push_back(request);
    if (files.empty()) return false;
    request.path = Next(files, {});
    request.paths = {request.path};
    request.filter = file_filter.value_or(request.filter);
    if (edit_file_options) edit_file_options(request.options);
    return true;
  }
  QColor ChooseColour(QWidget*, const QColor& initial) override { return Next(colours, initial); }
  std::optional<std::string> ChooseItem(const std::string& question,
                                        const std::vector<std::string>&,
                                        std::string_view proposed) override {
    asked.push_back(question);
    return std::string(proposed);
  }
  int RunTaskDialog(TaskDialog& dialog) override {
    asked.push_back(dialog.instruction);
    task_dialogs.push_back(dialog);
    return Next(task_buttons, TaskDialog::kCancel);
  }

 private:
  template <typename T>
  static T Next(std::deque<T>& queue, T otherwise) {
    if (queue.empty()) return otherwise;
    T next = queue.front();
    queue.pop_front();
    return next;
  }
};
