/*
 * Drives a shown PropertyGrid as a user would, through fields, arrows, slider, mouse and keys, and
 * checks three things: the text that is shown, the bound variables and the signals sent. The
 * fixture binds rows to its own members and records each signal, so a test can tell a change by
 * the user from one made in code. Fill can be called again at any time to rebuild the same rows,
 * also from within a signal's handler.
 */
#include "workstation/ui/controls/property_grid.h"

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QLabel>
#include <QScrollBar>
#include <QSlider>

#include "workstation/ui/testing/grid_user.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class Properties : public testing::Test {
 protected:
  Properties() {
    const auto note = [this](auto signal, std::string what) {
      QObject::connect(&grid_, signal, [=, this](PropertyItem* row) {
        if (!what.empty()) signals_.push_back(what + ' ' + row->GetCaption().toStdString());
        // Only EditChanged is noted with an empty name: it is counted, while the others are listed
        // by name and caption.
        edits_ += what.empty();
      });
    };
    note(&PropertyGrid::ValueChanged, "value");
    note(&PropertyGrid::ButtonPressed, "button");
    note(&PropertyGrid::EditChanged, "");
    // The signals are connected before this, so one sent while the rows are built would be
    // recorded too.
    Fill();
    grid_.resize(400, 400);
    grid_.show();
  }

  void Fill() {
    grid_.Rebuild([this] {
      PropertyItem& lens = grid_.AddCategory("Lens");
      lens.AddText("Name", "Wide").SetDescription("What it is called.");
      lens.AddInteger("Count", &count_).SetSlider(1, 15);
      lens.AddDecimal("Rate", &rate_);
      lens.AddSpin("Offset", &offset_, "%0.3f");
      lens.AddSpin("Scale", 1, "%0.2f");
      lens.AddCheck("Clock", &clock_);
      lens.AddButton("Again", "Reset");
      lens.AddChoice("Size", &size_, {{"Full", 1}, {"Quarter", 4}});
      PropertyItem& matrix = grid_.AddCategory("Matrix");
      // Thirty rows more than fill the height of 400, which gives the scroll bar a range.
      for (int i = 0; i < 30; ++i) matrix.AddSpin(QString::number(i), i, "%0.3f").SetReadOnly();
    });
  }

  QTreeWidget* Tree() { return grid_.findChild<QTreeWidget*>(); }
  void ClickValue(const QString& caption) {
    const QPoint at = Tree()->visualRect(Tree()->indexFromItem(&user_.Row(caption), 1)).topLeft();
    // A drag that ends where it began is a click. The point lies inside a check box as well as a
    // button.
    DragMouse(Tree()->viewport(), at + QPoint(14, 12), at + QPoint(14, 12));
  }

  // The bound variables stand before grid_, so they are destroyed after the rows that point to
  // them.
  int count_ = 3;
  float rate_ = 100.1F;
  double offset_ = 0.5;
  bool clock_ = false;
  int size_ = 1;
  std::vector<std::string> signals_;
  int edits_ = 0;
  PropertyGrid grid_;
  GridUser user_{&grid_};
};

TEST_F(Properties, FieldsTakeOnlyWhatIsValid) {
  EXPECT_EQ(user_.Text("Rate"), "100.1");
  const struct {
    const char *row, *typed, *shown;
    // The cases run in order and build on each other: the second "7" changes nothing, "2.5" is no
    // integer and leaves 7, and 99 ends at 15, the top of the slider's range.
    bool changes;
  } cases[] = {{"Count", "7", "7", true},         {"Count", "7", "7", false},
               {"Count", "2.5", "7", false},      {"Count", "99", "15", true},
               {"Rate", "nan", "100.1", false},   {"Rate", "2e-5", "0.00002", true},
               {"Offset", "2,5", "2.500", true},  {"Offset", "1.25", "1.250", true},
               {"Name", "Narrow", "Narrow", true}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.typed);
    signals_.clear();
    user_.Enter(each.row, each.typed);
    EXPECT_EQ(user_.Text(each.row), each.shown);
    EXPECT_EQ(user_.Open<QLineEdit>(each.row)->text(), each.shown);
    EXPECT_EQ(signals_.size(), each.changes);
  }
  EXPECT_EQ(std::tuple(count_, rate_, offset_), std::tuple(15, 2e-5F, 1.25));
}

TEST_F(Properties, AUnitStandsBehindTheNumberAndMayBeTyped) {
  user_.Row("Rate").SetUnit("Hz");
  EXPECT_EQ(user_.Text("Rate"), "100.1 Hz");
  EXPECT_EQ(user_.Open<QLineEdit>("Rate")->text(), "100.1");
  for (const char* const typed : {"50", "50 Hz", "50Hz"}) {
    // Set behind the row's back, so each spelling has to write 50 itself.
    rate_ = 1;
    user_.Enter("Rate", typed);
    EXPECT_EQ(user_.Text("Rate"), "50 Hz") << typed;
    EXPECT_EQ(rate_, 50) << typed;
  }
  user_.Enter("Rate", "50 mm");
  // A foreign unit makes the text invalid, so the earlier 50 stays.
  EXPECT_EQ(rate_, 50);
}

TEST_F(Properties, OnlyTheUserMakesItSignal) {
  user_.Open<QSlider>("Count");
  // The open slider can only show 5 here, yet it must not write that back: count_ is still 9
  // below.
  user_.Row("Count").SetValue(9).SetSlider(1, 5);
  user_.Open<QComboBox>("Size");
  user_.Row("Size").SetChoices({{"Half", 2}, {"Quarter", 4}}).SetValue(2);
  // Brings back the range of 1 to 15 and the first choices. size_ is 2 by now, which isn't among
  // them, so the list shows none until "Quarter" is chosen.
  Fill();
  EXPECT_THAT(signals_, IsEmpty());
  EXPECT_EQ(count_, 9);

  user_.Open<QSlider>("Count")->setValue(4);
  user_.Choose("Size", "Quarter");
  ClickValue("Clock");
  ClickValue("Again");
  EXPECT_THAT(signals_, ElementsAre("value Count", "value Size", "value Clock", "button Again"));
  EXPECT_EQ(std::tuple(count_, size_, clock_, edits_), std::tuple(4, 4, true, 0));
}

TEST_F(Properties, ASpinClickChangesTheLastDigitOfWhatIsTyped) {
  for (int i = 0; i < 10; ++i) user_.Open<QAbstractButton>("Offset", "up")->click();
  EXPECT_EQ(user_.Text("Offset"), "0.510");
  // Compared exactly: ten steps of 0.001 from 0.5 must not add up rounding errors.
  EXPECT_EQ(offset_, 0.51);
  const QWidget* const field = user_.Open<QLineEdit>("Offset");
  QApplication::processEvents();
  // The difference is the gap plus the arrows, once the layout has been done.
  EXPECT_EQ(field->parentWidget()->width() - field->width(), 17);

  TypeInto(user_.Open<QLineEdit>("Scale"), "2");
  // The typed 2 is committed first and then lowered by 0.01, which gives 1.99.
  user_.Open<QAbstractButton>("Scale", "down")->click();
  EXPECT_EQ(user_.Text("Scale"), "1.99");
  // A read-only row opens no editor, so it has no arrow to find.
  EXPECT_EQ(user_.Open<QAbstractButton>("Matrix/3"), nullptr);
}

TEST_F(Properties, WorksByKeyboard) {
  const auto press = [this](int key, const QString& text = {}) {
    PressKey(grid_.focusWidget(), key, text);
  };
  grid_.setFocus();
  grid_.Select(&user_.Row("Lens"));
  press(Qt::Key_Down);
  EXPECT_EQ(grid_.findChild<QLabel*>("description")->text(), "What it is called.");
  press(Qt::Key_X, "x");
  press(Qt::Key_Escape);
  press(Qt::Key_Down);
  press(Qt::Key_1, "1");
  press(Qt::Key_2, "2");
  // The first Down leaves the field of "Count" and commits 12; all four together lead over "Rate",
  // "Offset" and "Scale" to "Clock".
  for (int i = 0; i < 4; ++i) press(Qt::Key_Down);
  press(Qt::Key_Space, " ");
  press(Qt::Key_Down);
  press(Qt::Key_Return);
  EXPECT_THAT(signals_, ElementsAre("value Count", "value Clock", "button Again"));
  // The three edits are "x", "1" and "2". The "x" was dropped by Escape, so "Name" sent no value.
  EXPECT_EQ(std::tuple(user_.Text("Name"), count_, edits_), std::tuple("Wide", 12, 3));
}

TEST_F(Properties, ALiveUpdateLeavesAnEditAlone) {
  auto* const field = user_.Open<QLineEdit>("Rate");
  TypeInto(field, "25");
  user_.Row("Name").SetText("Other").SetDim();
  user_.Row("Offset").SetShown(false);
  grid_.Load();
  EXPECT_EQ(field->text(), "25");
  grid_.Store();
  EXPECT_EQ(rate_, 25);
}

TEST_F(Properties, ARebuildKeepsItsStateAlsoFromWithinAHandler) {
  QObject::connect(&grid_, &PropertyGrid::ValueChanged, [this] { Fill(); });
  TypeInto(user_.Open<QLineEdit>("Offset"), "3");
  user_.Open<QAbstractButton>("Offset", "up")->click();
  // The click first commits 3, whose handler rebuilds the grid. The old editor has then let go of
  // its row, so the step itself is not taken and the result isn't 3.001.
  EXPECT_EQ(user_.Text("Offset"), "3.000");

  user_.Row("Lens").SetExpanded(false);
  // Collapsing changes the scroll range, which must be up to date before 9 is set.
  Tree()->doItemsLayout();
  Tree()->verticalScrollBar()->setValue(9);
  Fill();
  EXPECT_FALSE(user_.Row("Lens").isExpanded());
  // Selecting a row inside a collapsed category must not expand it.
  EXPECT_EQ(grid_.GetSelected(), &user_.Row("Offset"));
  EXPECT_EQ(Tree()->verticalScrollBar()->value(), 9);
}

}  // namespace
