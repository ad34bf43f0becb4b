#pragma once

#include <QLineEdit>
#include <QPointer>
#include <QString>
#include <QStringList>
#include <QWidget>
#include <functional>
#include <map>
#include <vector>

class FormRows;

// Base of the pages, bars and dialogs that others address by their number and their controls'
// numbers. The object may outlive its window, and get another one.
//
//   class NamePage : public Form {
//     void Build(FormRows& rows) override {
//       rows.Heading("Take");
//       rows.Text(1140, "Name", &name_);
//       rows.Number(1141, "Length", {0, 600, "s"}, &seconds_, [this] { Apply(); });
//     }
//
// Each control is bound to a value. What the user enters is stored there at once, then the
// control's handler runs, then all controls show their values again. Showing a value never runs a
// handler.
class Form {
 public:
  // How the rows stand: labels in one column and fields in another, or all in one line.
  enum class Flow { kColumns, kLine };

  explicit Form(int id, QString title = {}, Flow flow = Flow::kColumns);
  virtual ~Form();
  Form(const Form&) = delete;
  Form& operator=(const Form&) = delete;

  int GetId() const { return id_; }
  const QString& GetTitle() const { return title_; }

  // Makes the window as a panel, which the caller puts into a layout.
  QWidget* Open(QWidget* parent = nullptr);
  // Shows it as a dialog beside the other windows; one that is open comes to the front.
  void OpenDialog(QWidget* parent);
  // Runs it as a modal dialog with OK and Cancel. True for OK.
  bool DoModal(QWidget* parent);
  // A handler of the form itself may call it.
  void Close();
  bool HasWindow() const { return window_ != nullptr; }
  QWidget* GetWindow() const { return window_; }

  // Null without a window, for an unknown id and for a control of another class.
  QWidget* Item(int id) const;
  template <typename Control>
  Control* Item(int id) const {
    return dynamic_cast<Control*>(Item(id));
  }
  // With its label, and a slider with its number. They do nothing where Item gives null.
  void EnableItem(int id, bool enabled);
  void ShowItem(int id, bool shown);
  // Of a label or a button.
  void SetItemText(int id, const QString& text);
  // Of a number or a slider; the value is shown anew.
  void SetItemRange(int id, int minimum, int maximum);
  // Of a choice; the value is shown anew.
  void SetItemChoices(int id, const QStringList& choices);

  // Shows the bound values; what the user is just typing stays.
  void Load();
  // Takes over what the user has typed and not yet confirmed.
  void Store();

  // The ids of a modal dialog's buttons.
  static constexpr int kOkButton = 1;
  static constexpr int kCancelButton = 2;

 protected:
  // Makes the controls.
  virtual void Build(FormRows& rows) = 0;
  // The controls are there and show their values.
  virtual void OnInitDialog() {}
  // At the end of every Load: the place for what is enabled when, and for texts that change.
  virtual void OnLoad() {}
  // False keeps the dialog open.
  virtual bool OnOK() { return true; }
  virtual void OnCancel() {}
  // Changes controls without running their handlers; what the user is just typing stays.
  void ChangeControls(const std::function<void()>& change);
  // Does what follows from an edit of the user's.
  virtual void RunEdit(const std::function<void()>& work);

 private:
  friend class FormRows;
  class Dialog;
  class TypedNumberKeeper;

  struct Control {
    QPointer<QWidget> widget;
    std::vector<QPointer<QWidget>> companions;  // enabled and shown with it
  };

  void BuildControls(QWidget* window, QWidget* panel);
  Dialog* MakeDialog(QWidget* parent, bool modal);
  void ForItemAndCompanions(int id, const std::function<void(QWidget*)>& change);
  void ShowValues();
  // Runs what follows from an edit, unless it is the form itself that changes the control.
  void OnEdited(const std::function<void()>& work);

  const int id_;
  const QString title_;
  const Flow flow_;
  QPointer<QWidget> window_;
  // Ends with the window or the form, whichever is first, and cuts the controls' connections.
  QPointer<QObject> connections_;
  std::map<int, Control> controls_;
  std::vector<std::function<void()>> loaders_;
  std::vector<std::function<void()>> storers_;
  // Of the number fields; the one in which a number is being typed is marked as modified.
  std::vector<QPointer<QLineEdit>> number_texts_;
  bool showing_values_ = false;
};
