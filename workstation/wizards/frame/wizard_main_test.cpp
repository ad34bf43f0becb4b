/*
 * Drives the wizard frame with three small pages that note which of their hooks the frame calls,
 * and checks those notes together with the buttons, the row of steps and the scene. The fixture
 * starts a run on page 1 before each test, so "enter1" is always the first note. Create refuses a
 * second run, so a test that wants other starting conditions has to end the first one before it
 * calls Create again.
 */
#include "workstation/wizards/frame/wizard_main.h"

#include <QLabel>
#include <QSpinBox>

#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/setup/model_setup.h"
#include "workstation/tracking/tracker.h"
#include "workstation/ui/form_rows.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/wizards/testing/wizard_fixture.h"

namespace {

using testing::ElementsAre;

// Writes each hook as a word and the page's id, such as "leave3", into a list that belongs to the
// fixture. The pages last for one run only, so notes kept in them would be lost before a test
// could compare them.
class NotingPage : public CWizardPageDlg {
 public:
  NotingPage(int id, int next_id, CWizardMainDlg& frame, std::vector<std::string>& notes)
      : CWizardPageDlg(id, frame, {.next_id = next_id, .step = QString::number(id)}),
        notes_(notes) {}

  bool may_leave = true;

 private:
  void BuildPage(FormRows& rows) override {
    AddHost(10);
    rows.Number(11, "Number", {0, 9}, &number_);
  }
  // Borrows the windows on every entry, also when coming back, because the frame takes them back
  // whenever the page is left.
  void OnEnterPage(bool forward) override {
    frame_.Attach3DView(Item(10));
    frame_.AttachCameraControlBar(this);
    Note(forward ? "enter" : "return");
  }
  bool CanLeavePage(bool) override { return may_leave; }
  void OnLeavePage(bool) override { Note("leave"); }
  void OnCancelPage() override { Note("cancel"); }
  void Note(const std::string& what) { notes_.push_back(what + std::to_string(GetId())); }

  std::vector<std::string>& notes_;
  int number_ = 0;
};

// The pages 1, 2 and 3, which lead to each other in that order.
class WizardFrameTest : public WizardTest {
 protected:
  WizardFrameTest() { EXPECT_TRUE(frame_.Create(1, "Test")); }

  QAbstractButton& Button(int id) {
    return *frame_.GetWindow()->findChild<QAbstractButton*>(QString::number(id));
  }
  QString Steps() {
    QString steps;
    for (const QLabel* const label : frame_.GetWindow()->findChildren<QLabel*>()) {
      if (label->objectName() == "step") steps += label->text();
      if (label->objectName() == "present step") steps += "[" + label->text() + "]";
    }
    return steps;
  }

  // Declared before frame_ and so destroyed after it: the pages that the frame owns hold a
  // reference to this list.
  std::vector<std::string> notes_;
  CWizardMainDlg frame_{
      *main_, [this](CWizardMainDlg& frame, WizardPages& pages) {
        for (int id = 1; id <= 3; ++id) {
          // The next ids come out as 2, 3 and 0, and 0 marks page 3 as the last one.
          pages.push_back(std::make_unique<NotingPage>(id, (id + 1) % 4, frame, notes_));
        }
      }};
};

TEST_F(WizardFrameTest, FollowsTheRouteThatWasTaken) {
  EXPECT_FALSE(Button(kBack).isEnabled());
  EXPECT_EQ(Steps(), "[1]23");
  // Takes page 2 out of the route while page 1 is shown. Back must then lead from 3 to 1, the page
  // that Next was pressed on, and page 2 never gets a note.
  frame_.SetPageNextId(1, 3);
  Button(kNext).click();
  EXPECT_EQ(Steps(), "1[3]");
  EXPECT_TRUE(Button(kFinish).isVisible() && !Button(kNext).isVisible());
  Button(kBack).click();
  EXPECT_TRUE(Button(kNext).isVisible() && !Button(kFinish).isVisible());
  EXPECT_THAT(notes_, ElementsAre("enter1", "leave1", "enter3", "leave3", "return1"));
  EXPECT_TRUE(frame_.GetViewWindow(0)->isVisible()) << "it came back with the page";
}

TEST_F(WizardFrameTest, StaysWhenThePageRefusesOrTheNextOneIsUnknown) {
  frame_.FindPage<NotingPage>(1)->may_leave = false;
  Button(kNext).click();
  // The refusal is lifted so that only the unknown id 77 can stop the second click. Neither click
  // may note "leave1": the frame has to find the next page before it tells the present one that it
  // is being left.
  frame_.FindPage<NotingPage>(1)->may_leave = true;
  frame_.SetPageNextId(1, 77);
  Button(kNext).click();
  EXPECT_FALSE(frame_.Create(2, "Another"));
  EXPECT_THAT(notes_, ElementsAre("enter1"));
}

TEST_F(WizardFrameTest, EnterPressesNothingAndEscapeAsks) {
  PressKey(&Button(kNext), Qt::Key_Return);
  EnterInto(frame_.GetCurrentPage()->Item(11), "4");
  PressKey(frame_.GetCurrentPage()->Item(11), Qt::Key_Escape);  // answered with No
  EXPECT_THAT(prompt_.asked, ElementsAre("Are you sure you want to exit the wizard?"));
  EXPECT_FALSE(main_->close()) << "No cancels the end of the program, too";
  EXPECT_THAT(notes_, ElementsAre("enter1"));

  prompt_.answers = {Answer::kYes};
  Button(kExit).click();
  EXPECT_THAT(notes_, ElementsAre("enter1", "cancel1"));
  ASSERT_TRUE(frame_.Create(1, "Again"));
  // The 4 typed in the first run is gone, since the new run has made new pages whose number_
  // starts at 0.
  EXPECT_EQ(frame_.GetCurrentPage()->Item<QSpinBox>(11)->value(), 0);
}

TEST_F(WizardFrameTest, AViewChosenInItLeavesTheMainWindowsPictureAlone) {
  // Ends the fixture's run first, so that the video is set in the main window between runs and is
  // already there when the next one begins.
  frame_.Abandon();
  ShowRenderObjectType(RenderType::kVideo, true, 0);
  ASSERT_TRUE(frame_.Create(1, "Again"));
  frame_.GetViewWindow(0)->GetCommands().Run(Command::kViewFront);
  frame_.Abandon();
  EXPECT_TRUE(IsRenderObjectTypeInWindow(0, RenderType::kVideo));
}

TEST_F(WizardFrameTest, ExitDeletesTheModelAndFinishLeavesItInTheScene) {
  const auto begin_model = [this] {
    const std::shared_ptr<CSkeleton2> model = CreateWizardSkeleton(34);
    frame_.SetWizardSkeleton(model);
    frame_.SetWizardSkeletonView();
    frame_.TrackWizardModels(true);
    // Only a weak pointer leaves the lambda, so the test itself doesn't keep the model alive, and
    // expired() tells whether everyone else has let go of it.
    return std::weak_ptr(model);
  };
  const auto dropped = begin_model();
  frame_.Abandon();
  EXPECT_TRUE(GetModelObjects().empty());
  EXPECT_FALSE(GetTracker().IsRunning());

  // Starts on the last page, where Finish takes the place of Next.
  ASSERT_TRUE(frame_.Create(3, "Again"));
  const auto kept = begin_model();
  Button(kFinish).click();
  EXPECT_TRUE(dropped.expired());
  EXPECT_TRUE(IsRenderObjectInWindow(3, FindModelObject(*kept.lock())));
  EXPECT_TRUE(GetTracker().IsRunning());
}

}  // namespace
