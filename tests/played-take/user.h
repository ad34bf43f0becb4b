#pragma once

#include <QTimer>
#include <memory>
#include <optional>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/ui/commands.h"
#include "workstation/ui/prompt.h"

class CWizardMainDlg;
struct Performance;

// One thing that a user does, "close recording 1 (no)" as text: which of several, and what he
// answers to all that he is asked meanwhile.
struct Step {
  std::string action;
  int choice = 0;
  Answer answer = Answer::kYes;

  std::string ToText() const;
  static Step FromText(const std::string& text);
};

// Sits in front of the main window and does ordinary things there with the material in a folder.
class User : private Prompt {
 public:
  explicit User(std::string folder);
  ~User() override { SetPrompt(nullptr); }

  static Step ThinkOf(std::mt19937& random);
  // False when it isn't possible now.
  bool Do(const Step& step);
  // The window lives on, and cameras that run see something.
  void LookOn();
  // Saves nothing.
  void CloseWindow();

  // What has gone wrong under his hands; empty for nothing.
  const std::string& GetComplaint() const { return complaint_; }
  // What he was told and asked during the last step.
  const std::vector<std::string>& GetMessages() const { return messages_; }
  // Whether the last step was to choose or to close a film.
  bool HasChosenFilm() const { return has_chosen_film_; }
  // Whether a wizard has played another take for him during the last step.
  bool HasSeenOtherTake() const { return has_seen_other_take_; }

 private:
  struct Action;
  static std::span<const Action> Actions();

  bool OpenRecording(int choice);
  bool OpenTrajectories(int choice);
  bool OpenProject(int choice);
  bool OpenFilm(int choice);
  bool ChooseFilm(int choice);
  bool CloseFilm(int choice);
  bool Trajectorize(int choice);
  bool TrajectorizeAll(int choice);
  bool DeleteSamples(int choice);
  bool GoToFrame(int choice);
  bool PlayAWhile(int choice);
  bool ConnectCameras(int choice);
  bool StartOrStopCameras(int choice);
  bool Record(int choice);
  bool LookIntoWizard(int choice);
  bool MakeRigidBody(int choice);
  bool Export(int choice);
  template <DataKind kind>
  bool SetCurrent(int choice);
  template <DataKind kind>
  bool Close(int choice);
  template <DataKind kind>
  bool CloseAll(int choice);
  template <DataKind kind>
  bool Save(int choice);
  template <DataKind kind>
  bool SaveAll(int choice);
  template <DataKind kind>
  bool Retitle(int choice);
  template <Command command>
  bool Give(int /*choice*/) {
    return Run(command);
  }

  static bool Run(Command command);
  bool Open(DataKind kind, const std::string& name);
  void AnswerDialog();
  bool WaitForTrajectories();

  // In the wizard. False when that can't be pressed.
  static CWizardMainDlg& GetWizard();
  bool Press(int button);
  bool SelectPropOf(const Performance& performance);

  // The prompt.
  void Tell(const std::string& text) override { messages_.push_back(text); }
  Answer Ask(const std::string& text, Choices choices, Answer proposed) override;
  bool ChooseFile(FileRequest& request) override;
  QColor ChooseColour(QWidget*, const QColor& initial) override { return initial; }
  std::optional<std::string> ChooseItem(const std::string& question,
                                        const std::vector<std::string>& items,
                                        std::string_view proposed) override;
  int RunTaskDialog(TaskDialog& dialog) override;

  const std::string folder_;
  std::string file_;  // to be opened next
  Answer answer_ = Answer::kYes;
  std::vector<std::string> messages_;
  std::string complaint_;
  bool has_chosen_film_ = false;
  bool has_seen_other_take_ = false;
  int saved_files_ = 0;
  QTimer dialogs_;
  std::vector<std::unique_ptr<MarkerDevice>> devices_;
  int32_t frame_id_ = 0;
};
