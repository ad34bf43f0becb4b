#pragma once

#include <QColor>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "workstation/doors/host.h"
#include "workstation/ui/file_request.h"

class QWidget;

// A question with more to it than yes and no.
struct TaskDialog {
  enum class Icon { kNone, kInformation, kWarning, kError };
  static constexpr int kOk = 1;
  static constexpr int kCancel = 2;  // also the answer when the dialog is closed
  struct Button {
    int id;
    std::string text;
    std::string explanation = {};  // of a command link
  };

  std::string title = {};
  Icon icon = Icon::kNone;
  std::string instruction = {};
  std::string content = {};
  std::vector<Button> buttons = {};
  bool command_links = false;  // large buttons, one below the other
  int default_button = 0;
  std::string verification = {};  // a check box, unless it is empty
  bool verified = false;          // its state, before and after
  std::string footer = {};
};

// Everything that the program tells or asks the user in a modal window. Texts are plain: a take's
// title can't bring markup in. Tests put their own in its place, see testing/scripted_prompt.h.
class Prompt {
 public:
  enum class Choices { kYesNo, kYesNoCancel };

  virtual ~Prompt() = default;

  virtual void Tell(const std::string& text) = 0;
  // Closing the window means kCancel where that is offered, else kNo.
  virtual Answer Ask(const std::string& text, Choices choices, Answer proposed) = 0;
  // False, with the request as it was, when the user cancels.
  virtual bool ChooseFile(FileRequest& request) = 0;
  // The initial colour when the user cancels.
  virtual QColor ChooseColour(QWidget* owner, const QColor& initial) = 0;
  virtual std::optional<std::string> ChooseItem(const std::string& question,
                                                const std::vector<std::string>& items,
                                                std::string_view proposed) = 0;
  // The id of the button that was pressed.
  virtual int RunTaskDialog(TaskDialog& dialog) = 0;

  bool Confirm(const std::string& text, Answer proposed = Answer::kYes) {
    return Ask(text, Choices::kYesNo, proposed) == Answer::kYes;
  }
};

// The one with real windows, until another is set. Null sets that one again.
Prompt& GetPrompt();
void SetPrompt(Prompt* prompt);

// Does what the user asked for. An exception becomes one message and never reaches Qt; then the
// result is false.
bool RunGuarded(const std::function<void()>& work);

// The colour chooser; its 16 custom colours last as long as the program runs.
struct CChooseColorDlg {
  static QColor Choose(QWidget* owner, const QColor& initial) {
    return GetPrompt().ChooseColour(owner, initial);
  }
};
