/*
 * Opens real form windows, works them as a user would and checks what arrives in the bound
 * members. A sample form binds its rows to its own public fields, so a test can change a field and
 * call Load to show it, or edit a control and read the field back. Typing alone leaves a numeric
 * or one-line field's member as it was; Enter or Store commits the text. The later tests cover the
 * window's lifetime, a dialog that grows with its text and the dialog that names a new view.
 */
#include "workstation/ui/form.h"

#include <gmock/gmock.h>

#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSlider>
#include <QSpinBox>

#include "workstation/ui/add_view_dialog.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

class SampleForm : public Form {
 public:
  enum { kSlider = 10, kSliderNumber, kLength, kName, kNotes, kOn, kKind, kFirst, kSecond, kDone };

  SampleForm() : Form(154) {}

  int threshold = 150;
  double length = 0.5;
  std::string name = "Take";
  std::string notes = "Good";
  std::atomic<bool> on = true;
  int kind = 1;
  int which = 1;
  int changes = 0;
  // Runs inside the shared handler, after the count. A test uses it to change a bound field or to
  // throw.
  std::function<void()> also;
  std::function<void()> on_load;

 private:
  void Build(FormRows& rows) override {
    const auto changed = [this] {
      ++changes;
      if (also) also();
    };
    rows.Slider(kSlider, kSliderNumber, "Threshold", {0, 255}, &threshold, changed);
    rows.Decimal(kLength, "Length", {0, 10, "m"}, &length, changed);
    rows.Text(kName, "Name", &name, changed);
    rows.Lines(kNotes, "Notes", &notes);
    rows.Check(kOn, "On", &on, changed);
    rows.Choice(kKind, "Kind", {"a", "b", "c"}, &kind, changed);
    // The ids address the buttons, while `which` holds the place in this list: 0 for kFirst, 1 for
    // kSecond.
    rows.Radios({{kFirst, "First"}, {kSecond, "Second"}}, &which, changed);
    rows.Button(kDone, "Done", [this] { Close(); });
  }
  void OnLoad() override {
    // Disabling the slider's id is expected to disable the number beside it too, though that has
    // an id of its own.
    EnableItem(kSlider, on);
    if (on_load) on_load();
  }
};

class FormTest : public testing::Test {
 protected:
  // Items exist only while there is a window, so the fixture opens one before a test asks for
  // them.
  FormTest() { form_.Open()->show(); }
  int Shown() const { return form_.Item<QSpinBox>(SampleForm::kSliderNumber)->value(); }

  SampleForm form_;
};

TEST_F(FormTest, ShowingValuesRunsNoHandlerAndChangesNoValue) {
  form_.threshold = 200;
  form_.name = "Käse";
  form_.on = false;
  form_.kind = 2;
  form_.which = 0;
  form_.Load();
  EXPECT_EQ(Shown(), 200);
  EXPECT_EQ(form_.Item<QLineEdit>(SampleForm::kName)->text(), "Käse");
  EXPECT_TRUE(form_.Item<QAbstractButton>(SampleForm::kFirst)->isChecked());
  EXPECT_FALSE(form_.Item(SampleForm::kSliderNumber)->isEnabled());

  // Narrowing the range to 0..100 clips the 200 on display to 100, but `threshold` keeps 200: only
  // an edit or Store may write to it. Likewise the new choices keep place 2, which now reads "z".
  form_.SetItemRange(SampleForm::kSlider, 0, 100);
  form_.SetItemChoices(SampleForm::kKind, {"x", "y", "z"});
  EXPECT_EQ(Shown(), 100);
  EXPECT_EQ(form_.Item<QComboBox>(SampleForm::kKind)->currentText(), "z");
  EXPECT_EQ(form_.threshold, 200);
  EXPECT_EQ(form_.changes, 0);
}

TEST_F(FormTest, EachEditIsStoredAndRunsItsHandlerOnce) {
  EnterInto(form_.Item(SampleForm::kSliderNumber), "123");
  EXPECT_EQ(form_.Item<QSlider>(SampleForm::kSlider)->value(), 123);
  EnterInto(form_.Item(SampleForm::kLength), "2.25");
  EnterInto(form_.Item(SampleForm::kName), "Walk");
  PressKey(form_.Item(SampleForm::kKind), Qt::Key_Down);
  form_.Item<QAbstractButton>(SampleForm::kFirst)->click();
  form_.Item<QAbstractButton>(SampleForm::kOn)->click();

  EXPECT_EQ(std::tuple(form_.threshold, form_.length, form_.name, form_.kind, form_.which),
            std::tuple(123, 2.25, "Walk", 2, 0));
  EXPECT_FALSE(form_.on);
  // Number, length, name, kind, radio button and check box make six edits. The slider moves along
  // with its number without a second count.
  EXPECT_EQ(form_.changes, 6);
}

// The notes are read straight after pasting, with neither Enter nor Store between. The new text
// lands in front of "Good" because the cursor stands at the start.
TEST_F(FormTest, PastingFromAnEmptyClipboardChangesNothing) {
  QApplication::clipboard()->clear();
  form_.Item<QPlainTextEdit>(SampleForm::kNotes)->paste();
  EXPECT_EQ(form_.notes, "Good");
  QApplication::clipboard()->setText("Very ");
  form_.Item<QPlainTextEdit>(SampleForm::kNotes)->paste();
  EXPECT_EQ(form_.notes, "Very Good");
}

TEST_F(FormTest, ANumberBeyondTheRangeBecomesTheNearerBoundAndAnEmptiedFieldStays) {
  EnterInto(form_.Item(SampleForm::kSliderNumber), "600");
  EnterInto(form_.Item(SampleForm::kLength), "25");
  EXPECT_EQ(std::pair(form_.threshold, form_.length), std::pair(255, 10.0));

  // With the field emptied there is no number to store, so the 255 from before stays. The 7
  // entered next is below the new minimum and becomes 80.
  form_.SetItemRange(SampleForm::kSlider, 80, 255);
  form_.Item<QSpinBox>(SampleForm::kSliderNumber)->clear();
  form_.Store();
  EXPECT_EQ(form_.threshold, 255);
  EnterInto(form_.Item(SampleForm::kSliderNumber), "7");
  EXPECT_EQ(form_.threshold, 80);
}

// The same text goes into both fields, and the whole-number one rounds: 3.6 gives 4, 0.25 gives 0
// and 7.5 gives 8. A typed unit is accepted there as well, although that row has none.
TEST_F(FormTest, TakesDecimalsAsTheyAreTypedWithPointOrComma) {
  for (const auto& [typed, length, threshold] :
       {std::tuple("3.6", 3.6, 4), std::tuple("0,25", 0.25, 0), std::tuple("7,5 m", 7.5, 8)}) {
    EnterInto(form_.Item(SampleForm::kLength), typed);
    EnterInto(form_.Item(SampleForm::kSliderNumber), typed);
    EXPECT_EQ(std::pair(form_.length, form_.threshold), std::pair(length, threshold)) << typed;
  }
}

// Neither Load nor a new range may replace or commit unfinished text, so `threshold` is still 150
// until Store turns the 42 into its value.
TEST_F(FormTest, WhatIsBeingTypedOutlastsARefreshAndCountsWithStore) {
  TypeInto(form_.Item(SampleForm::kSliderNumber), "42");
  form_.Load();
  form_.SetItemRange(SampleForm::kSlider, 0, 255);
  EXPECT_EQ(form_.threshold, 150);
  form_.Store();
  EXPECT_EQ(form_.threshold, 42);

  TypeInto(form_.Item(SampleForm::kName), "Run");
  form_.Load();
  form_.Store();
  EXPECT_EQ(form_.name, "Run");
}

TEST_F(FormTest, WhatIsBeingTypedOutlastsNewValuesRangesAndSteps) {
  auto* const field = form_.Item<QSpinBox>(SampleForm::kSliderNumber);
  TypeInto(field, "42");
  form_.threshold = 160;
  // Changes the spin box during the refresh itself, since setting a step could also make it
  // rewrite its text.
  form_.on_load = [field] { field->setSingleStep(5); };
  form_.Load();
  form_.SetItemRange(SampleForm::kSlider, 10, 200);
  EXPECT_EQ(field->text(), "42");
  EXPECT_EQ(form_.threshold, 160);
  // Return commits the 42 over the 160 that arrived meanwhile. It also ends the typing, which is
  // why the next Load may show 170.
  PressKey(field, Qt::Key_Return);
  EXPECT_EQ(form_.threshold, 42);

  form_.threshold = 170;  // nothing is being typed any more
  form_.Load();
  EXPECT_EQ(field->text(), "170");
}

// The 99 is stored first, then the handler replaces it with 17 and throws. The row must still read
// the value back, and the exception's text must reach the prompt instead of the test.
TEST_F(FormTest, ShowsWhatTheHandlerMadeOfAValueEvenWhenItThrows) {
  ScriptedPrompt user;
  form_.also = [this] {
    form_.threshold = 17;
    throw std::runtime_error("The camera refused.");
  };
  EnterInto(form_.Item(SampleForm::kSliderNumber), "99");
  EXPECT_EQ(Shown(), 17);
  EXPECT_THAT(user.told, testing::ElementsAre("The camera refused."));
}

TEST_F(FormTest, OutlivesItsWindowAndGetsAnother) {
  form_.Item<QAbstractButton>(SampleForm::kDone)->click();
  EXPECT_FALSE(form_.HasWindow());
  form_.Load();

  auto parent = std::make_unique<QWidget>();
  form_.Open(parent.get());
  // Deleting the parent deletes the window with its controls. The form has to notice: Item answers
  // null, and the calls after it must cope without controls.
  parent.reset();
  EXPECT_EQ(form_.Item(SampleForm::kName), nullptr);
  form_.Load();
  form_.Store();
  form_.EnableItem(SampleForm::kName, false);

  form_.threshold = 7;
  // Unlike DoModal, this returns while the dialog is open, so the test can go on to read and close
  // it.
  form_.OpenDialog(nullptr);
  EXPECT_EQ(Shown(), 7);
  PressKey(form_.GetWindow(), Qt::Key_Escape);
  EXPECT_FALSE(form_.HasWindow());
}

class ListWithANote : public Form {
 public:
  enum { kList = 10, kNote };
  ListWithANote() : Form(155) {}

 private:
  void Build(FormRows& rows) override {
    rows.Add(kList, {}, new QWidget, true)->setMinimumSize(300, 200);
    rows.Note(kNote, "Looking.");
  }
};

TEST(FormDialog, GrowsWithWhatItSays) {
  ListWithANote form;
  form.OpenDialog(nullptr);
  const QWidget& list = *form.Item(ListWithANote::kList);
  const QWidget& note = *form.Item(ListWithANote::kNote);
  // Layout takes place while events are handled, so both this and the new height have to be waited
  // for.
  ASSERT_TRUE(WorkUntil([&] { return note.isVisible(); }));
  form.SetItemText(ListWithANote::kNote, QString("No cameras were found. ").repeated(20));
  EXPECT_TRUE(WorkUntil([&] { return note.height() >= note.heightForWidth(note.width()); }));
  EXPECT_GT(note.y(), list.geometry().bottom());
}

TEST(AddViewDialog, ProposesAFreeNameAndRefusesATakenOne) {
  ScriptedPrompt user;
  CAddViewDlg dialog({"Front", "View 2", "View 1"});
  EXPECT_EQ(dialog.GetName(), "View 3");
  // DoModal blocks until the dialog closes, so the steps are handed over beforehand. Entering the
  // taken "View 2" leaves the window open with one message; "view 2" passes, as names differ by
  // case. It is merely typed, so the OK button has to commit it.
  InNextDialog([&](QWidget* window) {
    EnterInto(dialog.Item(CAddViewDlg::kNameField), "View 2");
    EXPECT_TRUE(window->isVisible());
    TypeInto(dialog.Item(CAddViewDlg::kNameField), "view 2");
    dialog.Item<QPushButton>(Form::kOkButton)->click();
  });
  EXPECT_TRUE(dialog.DoModal(nullptr));
  EXPECT_EQ(dialog.GetName(), "view 2");
  EXPECT_THAT(user.told, testing::ElementsAre("Please enter a different name"));
}

}  // namespace
