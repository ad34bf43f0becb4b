/*
 * Operates the settings pages of the real main window in front of two cameras that have no network
 * and note their orders. Most of the work rests on kRounds, a table of controls, what is entered
 * into them and what the cameras must be told then. The fixture enters these rows through the
 * widgets, reads the widgets back as text, and saves, renews and reopens the project in between.
 * Orders are waited for with Eventually, because they needn't have arrived when an entry returns.
 * Further tests use the same fixture for files of other programs, a damaged setting, the page on
 * formats, camera masks and links between models.
 */
#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QAbstractSlider>
#include <QAbstractSpinBox>
#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QSpinBox>
#include <QTest>
#include <QTreeWidget>
#include <fstream>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/ethernet/ethernet_camera.h"
#include "camera-library/devices/testing/eventually.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/settings_block.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/base/text.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/cameras/windows/camera_page.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/project_file.h"
#include "workstation/program/window_parts.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/reconstruction/windows/point_cloud_page.h"
#include "workstation/shell/bars/settings_tabs.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/mocap_app.h"
#include "workstation/streaming/windows/stream_page.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/meshes/testing/character_for_tests.h"
#include "workstation/tracking/solvers/retargeting.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"
#include "workstation/tracking/windows/tracking_page.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/view3d/display_page.h"

namespace {

// For use with Pointwise, which hands over a tuple of the actual and the expected position. They
// may lie up to 0.0001 apart, so small rounding differences don't fail a test.
MATCHER(IsNear, "") { return Distance(std::get<0>(arg), std::get<1>(arg)) < 1e-4F; }

// A camera without a network that notes what it is ordered.
class OrderedCamera : public Vistrel::CameraRev11 {
 public:
  explicit OrderedCamera(int serial) {
    cVirtualConfigurationData data;
    data.revision = 11;
    data.serial = serial;
    data.name = "Ordered " + std::to_string(serial);
    data.width = data.height = kImagePixels;
    data.frameRate = 100;
    SendVirtualConfigurationData(data);
    // The values the camera starts with are noted as if they had been ordered, so a comparison
    // with Told has something to go by before the first order comes.
    Note("exposure", Exposure());
    Note("intensity", Intensity());
    Note("rate", FrameRate());
  }
  // Has to happen here, while told_, mutex_ and the overrides still exist; the base class's
  // destructor runs after they are gone.
  ~OrderedCamera() override { StopActivity(); }

  // The last order of this kind.
  std::string Told(const std::string& kind) {
    std::lock_guard guard(mutex_);
    // A kind that hasn't been ordered yet comes back as an empty string. Looking it up this way
    // also adds it to the map, so the method can't be const.
    return told_[kind];
  }

  bool IsHighPowerModeAvailable() const override { return true; }
  // The words given to Note are the keys that Entry::order uses. If one is renamed here and not in
  // kRounds, Told finds nothing under the old word and the round fails. Flags are noted as 1 or 0,
  // the video type as its number.
  void SetHighPowerMode(bool on) override { Note("high power", on); }
  void Internal_SetThreshold(int value) override { Note("threshold", value); }
  void Internal_SetExposure(int value) override { Note("exposure", value); }
  void Internal_SetIntensity(int value) override { Note("intensity", value); }
  void Internal_SetFrameRate(int value) override { Note("rate", value); }
  void Internal_SetContinuousIR(bool on) override { Note("continuous", on); }
  void Internal_SetIRFilter(bool on) override { Note("filter", on); }
  void Internal_SetNumeric(bool on, int /*number*/) override { Note("number", on); }
  void Internal_SetVideoType(eVideoMode mode) override { Note("type", static_cast<int>(mode)); }

 protected:
  // When nobody uses it any more; without a network the base class does nothing.
  void PutToRest() override { ClearBlockingMask(); }

 private:
  // Keeps just the latest value of a kind, as decimal text, so it can be compared with Entry::told
  // as it is: after Note("rate", 100) and Note("rate", 60), "60" is left.
  void Note(const std::string& kind, int value) {
    std::lock_guard guard(mutex_);
    told_[kind] = std::to_string(value);
  }

  std::mutex mutex_;
  std::map<std::string, std::string> told_;
};

// What a user enters into a control of a settings page: a number, a choice's text, or for a tree
// the line that is clicked. Nothing stands for a click.
struct Entry {
  SettingsPage page;
  // The control's number on its page. NoControlIsForgottenHere compares it with the number in the
  // widget's object name.
  int control;
  // A line of a tree is given with its group before a slash, as in "Floor/Grid"; without a slash
  // the group's own line is meant.
  const char* entered = "";
  // What the cameras are told then, if they are.
  const char* order = "";
  // Compared as text with what the camera has noted, so a flag that is switched on reads "1".
  const char* told = "";
  // Set for the frame rate: with just the second camera chosen, both cameras are still expected to
  // follow.
  bool for_all = false;  // whichever camera is chosen
};

using Cameras = CLMCamParamPageDlg;
using Cloud = CReconst3DParamPageDlg;
using Tracking = CTrackingParamPageDlg;
using Display = CROParamPageDlg;
using Stream = COtherParamPageDlg;
constexpr auto kCameras = SettingsPage::kCameras;
constexpr auto kCloud = SettingsPage::kReconstruction;
constexpr auto kTracking = SettingsPage::kTracking;
constexpr auto kDisplay = SettingsPage::kDisplay;
constexpr auto kStream = SettingsPage::kStreaming;

// Each round is a project of its own, for controls that share a value. The first one's is also kept
// as earlier programs have stored it, so later settings belong into the others.
const std::vector<std::vector<Entry>> kRounds{
    {{kCameras, Cameras::kThresholdNumber, "77", "threshold", "77"},
     {kCameras, Cameras::kFrameRateNumber, "60", "rate", "60", true},
     {kCameras, Cameras::kExposureNumber, "900", "exposure", "900"},
     {kCameras, Cameras::kIntensityNumber, "7", "intensity", "7"},
     {kCameras, Cameras::kLEDsContinuous, "", "continuous", "1"},
     {kCameras, Cameras::kNumericLEDs, "", "number", "0"},
     {kCameras, Cameras::kIRFilter, "", "filter", "0"},
     {kCameras, Cameras::kHighPower, "", "high power", "1"},
     {kCameras, Cameras::kSegments, "", "type", "0"},
     {kCameras, Cameras::kBorderWidth, "5"},
     {kCameras, Cameras::kBorderHeight, "6"},
     {kCameras, Cameras::kSizeSwitch},
     {kCameras, Cameras::kLeastSize, "12"},
     {kCameras, Cameras::kMostSize, "345"},
     {kCameras, Cameras::kRoundnessSwitch},
     {kCameras, Cameras::kRoundness, "44"},
     {kCloud, Cloud::kResidual, "21"},
     {kCloud, Cloud::kMinimumRays, "4"},
     {kCloud, Cloud::kMinimumAngle, "9"},
     {kCloud, Cloud::kMinimumRayLength, "31"},
     {kCloud, Cloud::kMaximumRayLength, "801"},
     {kCloud, Cloud::kEdgeWidth, "3"},
     {kCloud, Cloud::kAutomaticSynchronisation},
     {kCloud, Cloud::kSynchronisation, "Last"},
     {kCloud, Cloud::kSynchronisationDifference, "17"},
     {kCloud, Cloud::kLimitsOn},
     {kCloud, Cloud::kXLower, "-111"},
     {kCloud, Cloud::kXUpper, "112"},
     {kCloud, Cloud::kYLower, "13"},
     {kCloud, Cloud::kYUpper, "214"},
     {kCloud, Cloud::kZLower, "-115"},
     {kCloud, Cloud::kZUpper, "116"},
     {kTracking, Tracking::kSwapDistance, "33"},
     {kTracking, Tracking::kSnapToCloud},
     {kTracking, Tracking::kSnapDistance, "34"},
     {kTracking, Tracking::kFixFlip},
     {kTracking, Tracking::kColorStatus},
     {kDisplay, Display::kTopLight, "51"},
     {kDisplay, Display::kViewLight, "52"},
     {kDisplay, Display::kAmbientLight, "53"},
     {kDisplay, Display::kDirectionChoice, "Directional 2"},
     {kDisplay, Display::kTree, "Information/Tracking FPS"},
     {kDisplay, Display::kTree, "Information/Residual"},
     {kDisplay, Display::kTree, "Information/Time Code"},
     {kDisplay, Display::kTree, "Background/Gradient"},
     {kDisplay, Display::kTree, "Logo"},
     {kDisplay, Display::kTree, "Logo/Lumora"},
     {kDisplay, Display::kTree, "Logo/Kinetra"},
     {kDisplay, Display::kTree, "Floor/Grid"},
     {kDisplay, Display::kTree, "Floor/Tiles"},
     {kDisplay, Display::kTree, "3D Markers"},
     {kDisplay, Display::kTree, "3D Markers/Labels"},
     {kDisplay, Display::kTree, "Camera"},
     {kDisplay, Display::kTree, "Marker Rays"},
     {kDisplay, Display::kTree, "Marker Rays/Selected"},
     {kDisplay, Display::kTree, "Marker Rays/Untracked"},
     {kDisplay, Display::kTree, "Capture Volume"},
     {kDisplay, Display::kTree, "Capture Volume/Limit"},
     {kDisplay, Display::kTree, "Capture Volume/Preview"},
     {kDisplay, Display::kTree, "Capture Volume/FOV"},
     {kStream, Stream::kLocalAddress, "127.0.0.1"},
     {kStream, Stream::kScale, "150"},
     {kStream, Stream::kFrameRate, " 33%"},
     {kStream, Stream::kRightHanded},
     {kStream, Stream::kMarkerPositions},
     {kStream, Stream::kLocalMarkerPositions},
     {kStream, Stream::kRigidBodyData},
     {kStream, Stream::kLocalChildData},
     {kStream, Stream::kSkeletonAsRigidBodies},
     {kStream, Stream::kRigidBodyMarkerPositions},
     {kStream, Stream::kPauseWhenMarkersMissing},
     {kStream, Stream::kPauseWhenRigidBodyFails},
     {kStream, Stream::kUnlabeledMarkers},
     {kStream, Stream::kCommandPort, "1520"},
     {kStream, Stream::kDataPort, "1521"},
     {kStream, Stream::kMulticast},
     {kStream, Stream::kMulticastAddress, "239.255.42.98"}},
    {{kCameras, Cameras::kThresholdSlider, "88", "threshold", "88"},
     {kCameras, Cameras::kFrameRateSlider, "50", "rate", "50", true},
     {kCameras, Cameras::kExposureSlider, "1500", "exposure", "1500"},
     {kCameras, Cameras::kIntensitySlider, "9", "intensity", "9"},
     {kCameras, Cameras::kLEDsStrobed, "", "continuous", "0"},
     {kCameras, Cameras::kPrecisionGreyscale, "", "type", "4"},
     {kCloud, Cloud::kAutomaticSynchronisation},
     {kCloud, Cloud::kSynchronisation, "Time"},
     {kTracking, Tracking::kFixSwap},
     {kDisplay, Display::kTree, "Information"},
     {kDisplay, Display::kTree, "Background"},
     {kDisplay, Display::kTree, "Floor"},
     {kStream, Stream::kUnicast}},
    {{kCameras, Cameras::kLEDsOff, "", "intensity", "0"},
     {kCameras, Cameras::kHardwareObjects, "", "type", "2"}}};

// What is no setting of the project: choosers of what the page shows, and commands.
const std::set<std::pair<SettingsPage, int>> kNoSettings{{kCameras, Cameras::kCameraChoice},
                                                         {kCameras, Cameras::kBlockVisible},
                                                         {kCameras, Cameras::kRemoveBlocking},
                                                         {kDisplay, Display::kWindowChoice},
                                                         {kStream, Stream::kStart},
                                                         {kStream, Stream::kModelTree}};

// Place 0 means all cameras, so cameras_[i] stands at place i + 1 and the second camera at place
// 2. The tests choose the second one rather than the first, so an order that wrongly goes to the
// first camera is noticed.
constexpr int kAllCameras = 0, kSecondCamera = 2;  // places in the list of cameras

// The real window before two cameras.
class SettingsPages : public testing::Test {
 protected:
  using Answers = std::vector<std::string>;

  // Sets the environment before InitInstance, so the value is there when the application starts,
  // and adds the cameras only once the application is up.
  SettingsPages() {
    setenv("VISTREL_NETWORK_ADAPTERS", "127.13.99.1/24", 1);
    EXPECT_TRUE(application_.InitInstance(parts_, {}));
    for (OrderedCamera* const camera : cameras_) Vistrel::CameraManager::X().AddCamera(camera);
  }
  ~SettingsPages() override { application_.ExitInstance(); }

  // Leaves the cameras running, because ChangeProject starts them at its end. A test that wants
  // them stopped has to stop them after this call, not before it.
  void BeginAnew() { ChangeProject(Command::kNewProject); }
  // The scripted prompt gets the path before the command asks for one. Each call writes the same
  // file, which Open reads, so only the latest save can be reopened.
  void Save() {
    user_.files = {path_};
    EXPECT_TRUE(GetMainFrame()->GetCommands().Run(Command::kSaveProjectAs));
  }
  // The answer is for a question that the command may ask. kYes is for a project whose model file
  // is missing and is to stay part of it.
  void Open(Answer answer = Answer::kNo) {
    user_.files = {path_};
    ChangeProject(Command::kOpenProject, answer);
  }

  // Models are added in the order of the names, so in an empty project the first name is model 0,
  // as the tests below rely on.
  static void AddPeople(std::initializer_list<const char*> names) {
    for (const char* const name : names) {
      const std::shared_ptr<CSkeleton2> model = SampleSkeleton();
      model->SetName(name);
      DocAddSkeleton(model);
    }
  }

  static CToolPageDlg& Page(SettingsPage page) { return *GetMainFrame()->FindPage(page); }
  static QWidget* Find(const Entry& entry) { return Page(entry.page).Item(entry.control); }
  static QComboBox& CameraChooser() {
    return *Page(kCameras).Item<QComboBox>(Cameras::kCameraChoice);
  }

  // Operates a control the way its widget class calls for. A control that is missing or disabled
  // fails the test, so in a round a switch has to come before the controls that it enables. The
  // assertion leaves only this function: the caller goes on with the next entry.
  static void Enter(const Entry& entry) {
    QWidget* const control = Find(entry);
    ASSERT_TRUE(control != nullptr && control->isEnabled()) << Describe(entry);
    if (auto* const slider = qobject_cast<QAbstractSlider*>(control)) {
      slider->setValue(std::stoi(entry.entered));
    } else if (auto* const choice = qobject_cast<QComboBox*>(control)) {
      // In a list that can't be edited, Qt chooses the line with exactly this text and changes
      // nothing if there is none. A misspelt entry is therefore noticed only when the shown text
      // is compared.
      choice->setCurrentText(entry.entered);
    } else if (auto* const button = qobject_cast<QAbstractButton*>(control)) {
      // Clicking the button that its group has already checked would change nothing and order
      // nothing. Another one is chosen first, so the click below is a real change.
      if (button->group() != nullptr && button->isChecked()) ChooseOthers(*button);
      button->click();
    } else if (auto* const tree = qobject_cast<QTreeWidget*>(control)) {
      ClickLine(*tree, FindLine(entry));
    } else {
      EnterInto(control, entry.entered);
    }
  }

  // Gives the control's state in the form that Entry::entered has, so both can be compared. The
  // order of the questions matters for check boxes: they are abstract buttons too, and asked about
  // as such they could only read as on or off, not as mixed.
  static std::string Show(const Entry& entry) {
    // The index is a Qt::CheckState: 0 is unchecked, 1 partially checked, 2 checked. Any other
    // number makes at() throw.
    const auto name_of = [](int state) { return std::array{"off", "mixed", "on"}.at(state); };
    QWidget* const control = Find(entry);
    if (auto* const slider = qobject_cast<QAbstractSlider*>(control)) {
      return std::to_string(slider->value());
    }
    if (auto* const choice = qobject_cast<QComboBox*>(control)) {
      return choice->currentText().toStdString();
    }
    if (auto* const box = qobject_cast<QCheckBox*>(control)) return name_of(box->checkState());
    if (auto* const button = qobject_cast<QAbstractButton*>(control)) {
      return name_of(button->isChecked() ? Qt::Checked : Qt::Unchecked);
    }
    if (qobject_cast<QTreeWidget*>(control)) return name_of(FindLine(entry).checkState(0));
    if (auto* const number = qobject_cast<QSpinBox*>(control)) {
      // Without prefix and suffix, so an entered "77" comes back as "77". A number box can also
      // say "mixed" here, when the cameras differ.
      return number->cleanText().toStdString();
    }
    // Whatever is left is taken for a line edit without being checked, so a new kind of control
    // needs a case of its own above.
    return static_cast<QLineEdit*>(control)->text().toStdString();
  }
  static Answers ShowAll(const std::vector<Entry>& round) {
    Answers shown;
    for (const Entry& entry : round) shown.push_back(Show(entry));
    return shown;
  }

  // Which cameras follow what was entered: "#1 #2", "#2".
  Answers ListFollowers(const std::vector<Entry>& round) {
    Answers followers;
    for (const Entry& entry : round) {
      // There is one string for each entry, at the same index, even if no camera follows.
      std::string& list = followers.emplace_back();
      // For an entry without an order the loop ends at once and its string stays empty, which is
      // also what the first test expects of such entries.
      for (size_t i = 0; i < cameras_.size() && *entry.order != 0; ++i) {
        if (cameras_[i]->Told(entry.order) != entry.told) continue;
        // Cameras are counted from 1: if both follow, the list grows from "#1" to "#1 #2".
        list += (list.empty() ? "#" : " #") + std::to_string(i + 1);
      }
    }
    return followers;
  }

  // Names a control for messages and for the table: a tree's line by its path, a button by its
  // label, anything else by its accessible name. The addition for sliders tells them from a number
  // box of the same name; the test of the page on formats cuts it off again.
  static std::string Describe(const Entry& entry) {
    const QWidget* const control = Find(entry);
    if (qobject_cast<const QTreeWidget*>(control)) return entry.entered;
    const auto* const button = qobject_cast<const QAbstractButton*>(control);
    const QString name = button != nullptr ? button->text() : control->accessibleName();
    const bool is_slider = qobject_cast<const QAbstractSlider*>(control) != nullptr;
    return name.toStdString() + (is_slider ? ", slider" : "");
  }

  // The members are built from here downwards and destroyed in reverse. So the prompt outlives the
  // application, path_ can be made from folder_, and the parts and cameras are there when the
  // constructor's body uses them.
  ScriptedPrompt user_;
  const TestFolder folder_;
  const std::string path_ = folder_ / "studio.mcp";
  CMoCapApp application_;
  WindowParts parts_ = MakeWindowParts();
  const std::array<OrderedCamera*, 2> cameras_{new OrderedCamera(1001), new OrderedCamera(1002)};

 private:
  // What was entered before goes unsaved, if it was entered since the last save.
  void ChangeProject(Command command, Answer answer = Answer::kNo) {
    // The project changes while the cameras stand still; they are connected again before they
    // start.
    StartStopAllCameras(false);
    user_.answers = {answer};
    EXPECT_TRUE(GetMainFrame()->GetCommands().Run(command));
    // If the command asked nothing, the answer is still waiting and would be given to a later
    // question that the test doesn't expect.
    user_.answers.clear();
    ConnectCameras();
    StartStopAllCameras(true);
    GetMainFrame()->ShowChanges();  // before anybody can click
  }

  // For all cameras, so that one that isn't meant can be told from one that is.
  static void ChooseOthers(QAbstractButton& button) {
    const int chosen = CameraChooser().currentIndex();
    // Puts both cameras on another choice of the group. When the chooser is back at the second
    // camera, the click in Enter changes that one alone and ListFollowers gives "#2"; had the
    // first camera had the value from the start, it would give "#1 #2".
    CameraChooser().setCurrentIndex(kAllCameras);
    // In a group that allows one choice, the last of the others that is clicked stays chosen.
    for (QAbstractButton* const other : button.group()->buttons()) {
      if (other != &button) other->click();
    }
    CameraChooser().setCurrentIndex(chosen);
  }

  // Splits "Floor/Grid" into the group "Floor", looked up among the tree's outermost lines, and
  // its child "Grid". "Logo" has one part, so the loop doesn't begin and the group itself is
  // returned. The group is also what comes back if no child has the name, so a misspelt child
  // would click the group.
  static QTreeWidgetItem& FindLine(const Entry& entry) {
    const QStringList path = QString(entry.entered).split('/');
    QTreeWidgetItem* const group =
        static_cast<QTreeWidget*>(Find(entry))->findItems(path[0], Qt::MatchExactly).at(0);
    for (int i = 0; path.size() > 1 && i < group->childCount(); ++i) {
      if (group->child(i)->text(0) == path[1]) return *group->child(i);
    }
    return *group;
  }
  static void ClickLine(QTreeWidget& tree, QTreeWidgetItem& line) {
    constexpr int kCheckBox = 10;  // pixels from the line's left end
    // Has to come before the place is asked for: the rectangle is relative to the visible part of
    // the tree, and a line outside it can't be clicked.
    tree.scrollToItem(&line);
    const QRect place = tree.visualItemRect(&line);
    // Clicks near the left end, where the check box is, at half the line's height; a click on the
    // text needn't change the check.
    QTest::mouseClick(tree.viewport(), Qt::LeftButton, {},
                      {place.left() + kCheckBox, place.center().y()});
    // Lets reactions that are waiting in the event queue happen before the caller reads anything.
    QApplication::processEvents();
  }
};

// Takes each round through four passes: cameras running or stopped, and the second camera or all
// chosen. A pass enters the round into a new project, compares which cameras follow, saves, and
// begins another project, in which the orders must no longer match. Then it opens the saved one
// and expects the same followers and the same texts on the pages as before.
TEST_F(SettingsPages, EveryControlReachesTheCamerasItNamesAndComesBackWithTheProject) {
  // With KINETRA_SETTINGS_TABLE=FILE, what was seen is written there as a table.
  const char* const table_path = std::getenv("KINETRA_SETTINGS_TABLE");
  // Without the variable no file is opened and the stream drops whatever is written to it, so the
  // lines below needn't ask again.
  std::ofstream table(table_path != nullptr ? table_path : "");
  table
      << "| control | entered | order | live: one | all | stopped: one | all | shown | reopened |\n"
      << "|---|---|---|---|---|---|---|---|---|\n";
  for (const std::vector<Entry>& round : kRounds) {
    std::vector<std::string> reached(round.size());
    // Both are overwritten in each pass; after the loops they hold the last one, with stopped
    // cameras and all of them chosen.
    Answers shown, reopened;
    // The order of these two loops is the order of the table's columns, since each pass appends
    // its result to reached. Swapping them would put results under the wrong heading.
    for (const bool live : {true, false}) {
      for (const int place : {kSecondCamera, kAllCameras}) {
        SCOPED_TRACE(Format("live %d, camera %d", live, place));
        Answers named;
        for (const Entry& entry : round) {
          // With the second camera chosen, the threshold is expected at "#2", the frame rate at
          // "#1 #2" because it is for all, and a border width nowhere because it has no order.
          named.push_back(*entry.order == 0                          ? ""
                          : place == kSecondCamera && !entry.for_all ? "#2"
                                                                     : "#1 #2");
        }
        BeginAnew();
        if (!live) StartStopAllCameras(false);
        CameraChooser().setCurrentIndex(place);
        for (const Entry& entry : round) Enter(entry);
        shown = ShowAll(round);
        // What was entered while the cameras stood still is looked for only after this start.
        if (!live) StartStopAllCameras(true);
        // Only waits. The result isn't needed, because the comparison below fails with both lists
        // in its message if the time ran out.
        Eventually([&] { return ListFollowers(round) == named; });
        const Answers followers = ListFollowers(round);
        EXPECT_EQ(followers, named);
        Save();

        BeginAnew();
        // Makes sure that the cameras have lost the round's values. Otherwise a match after
        // opening could be left over from the entries and say nothing about the file.
        EXPECT_TRUE(Eventually([&] { return ListFollowers(round) != named; }));
        Open();
        Eventually([&] { return ListFollowers(round) == named; });
        EXPECT_EQ(ListFollowers(round), named) << "reopened";
        // Read before a camera is chosen again. A number that was entered for the second camera
        // alone must show as "mixed" then, which is checked below for number boxes.
        const Answers of_all = ShowAll(round);
        CameraChooser().setCurrentIndex(place);
        reopened = ShowAll(round);
        for (size_t i = 0; i < round.size(); ++i) {
          EXPECT_EQ(reopened[i], shown[i]) << Describe(round[i]);
          reached[i] += followers[i] + " | ";
          if (qobject_cast<QSpinBox*>(Find(round[i])) && named[i] == "#2") {
            EXPECT_EQ(of_all[i], "mixed") << Describe(round[i]);
          }
        }
      }
    }
    for (size_t i = 0; i < round.size(); ++i) {
      const Entry& entry = round[i];
      // A click has no text to compare with. In a tree the entry's text is the name of the line,
      // while Show gives the state of its check box.
      const bool is_click = *entry.entered == 0 || entry.control == Display::kTree;
      if (!is_click) {
        EXPECT_EQ(shown[i], entry.entered) << Describe(entry);
      }
      table << "| " << Describe(entry) << " | " << (is_click ? "click" : entry.entered) << " | "
            << entry.order << " " << entry.told << " | " << reached[i] << shown[i] << " | "
            << reopened[i] << " |\n";
    }
  }
  EXPECT_THAT(user_.told, testing::IsEmpty());
}

// As it will be when it has got another setting.
template <typename Page>
struct WithAnotherSetting : Page {
  // The added field comes after the page's own ones. This one method serves both directions: it
  // writes the value when the archive stores and sets it when the archive loads.
  void SerializeAdditions(StoredSettings& fields) override {
    Page::SerializeAdditions(fields);
    fields(another);
  }
  // Copies the value at the moment the page is told of the loading, so the test can see that the
  // field had been read by then.
  void OnLoad() override { shown = another; }
  int another = 7;
  int shown = 0;
};

// Compares three files with the same entries: one kept from an earlier program, the same one
// loaded by pages that know one more setting each, and the one those pages write, which the
// present pages have to open in turn.
TEST_F(SettingsPages, OpenTheProjectsOfEarlierAndLaterPrograms) {
  const std::vector<Entry>& round = kRounds.front();
  BeginAnew();
  // Nothing may be saved to path_ before the stored file is copied there, because copy_file throws
  // if its target exists. The entries are made only to learn what the pages should show.
  for (const Entry& entry : round) Enter(entry);
  const Answers entered = ShowAll(round);
  // Begins a new project first, so the texts can't be left over from what was shown before.
  const auto expect_all_shown = [&] {
    BeginAnew();
    Open();
    const Answers shown = ShowAll(round);
    for (size_t i = 0; i < round.size(); ++i) EXPECT_EQ(shown[i], entered[i]) << Describe(round[i]);
  };
  // The program of December 2026 has saved it after the same entries.
  std::filesystem::copy_file(
      std::filesystem::path(__FILE__).parent_path() / "testing/every_setting.mcp", path_);
  expect_all_shown();

  // A second set of pages beside those of the main window, each with one more setting.
  CToolTabDlg later;
  std::vector<int*> others;
  std::vector<const int*> others_shown;
  // Page is deduced from the argument, so this one function takes all five kinds of pages.
  const auto add = [&]<typename Page>(std::unique_ptr<WithAnotherSetting<Page>> page) {
    // The addresses are taken before the page is handed over. They stay good as long as the pages
    // in later exist.
    others.push_back(&page->another);
    others_shown.push_back(&page->shown);
    later.AddPage("", std::move(page));
  };
  add(std::make_unique<WithAnotherSetting<Cameras>>());
  add(std::make_unique<WithAnotherSetting<Cloud>>());
  add(std::make_unique<WithAnotherSetting<Tracking>>());
  add(std::make_unique<WithAnotherSetting<Display>>());
  add(std::make_unique<WithAnotherSetting<Stream>>());
  // The project comes first and then the pages, in both directions. The file has to be in the
  // order in which the window reads it, because expect_all_shown opens what is written here.
  const auto serialize = [&](CArchive::Mode mode) {
    CMoCapArchive archive(path_, mode);
    ProjectFile().Serialize(archive);
    later.SerializePages(archive);
  };
  BeginAnew();
  serialize(CArchive::load);
  // The earlier file has no such field, so each value must still be the 7 it began with. The
  // exchange also sets it to 8, which is stored next.
  for (int* const other : others) EXPECT_EQ(std::exchange(*other, 8), 7);
  serialize(CArchive::store);
  // After the store, 8 is only in the file. Setting 9 here means that an 8 after loading can have
  // come from nowhere else.
  for (int* const other : others) *other = 9;
  serialize(CArchive::load);
  for (const int* const shown : others_shown) EXPECT_EQ(*shown, 8);
  // Now the present pages open a file with fields they don't know, and must show the same as
  // before.
  expect_all_shown();
  EXPECT_THAT(user_.told, testing::IsEmpty());
}

TEST_F(SettingsPages, KeepTheirsWhenAnotherPagesAreDamaged) {
  const std::vector<Entry>& round = kRounds.front();
  BeginAnew();
  for (const Entry& entry : round) Enter(entry);
  const Answers entered = ShowAll(round);
  ReconstructionSettings settings = GetReconstructionSettings();
  // Set directly in the settings instead of through the page, so that the next save writes a value
  // which makes the opening report that defaults are kept.
  settings.synchronisation = Synchronisation{99};
  SetReconstructionSettings(settings);
  Save();
  BeginAnew();
  Open();
  // Exactly one message is allowed: a second one would mean that more than this one page was
  // affected.
  EXPECT_THAT(user_.told, testing::ElementsAre(testing::HasSubstr("keep their defaults")));
  const Answers shown = ShowAll(round);
  for (size_t i = 0; i < round.size(); ++i) {
    // The damaged page is left out, as it isn't expected to have its entries back.
    if (round[i].page == kCloud) continue;
    EXPECT_EQ(shown[i], entered[i]) << Describe(round[i]);
  }
}

// What changes in a file where the page on formats has other words than the window. Nothing: what
// was entered is so at first. Each of them stands in the window.
const std::map<std::string, std::string> kInOtherWords{
    {"IR LED Continuous: 1", "Cameras/IR LED Strobed: 0"},
    {"IR LED Strobed: 1", ""},
    {"IR LED Off: 1", "Cameras/IR LED: 0"},
    {"Segments: 1", "Cameras/image: Segments"},
    {"Precision Greyscale: 1", "Cameras/image: Precision Greyscale"},
    {"HW Objects: 1", ""},
    {"Border: 5", "Cameras/Border beside: 5"},
    {"Border: 6", "Cameras/Border above: 6"},
    {"From, to: 12", "Cameras/from: 12"},
    {"From, to: 345", "Cameras/to: 345"},
    {"At least: 44", "Cameras/At least: 0.44"},
    {"Residual (mm): 21", "Point Cloud/Residual: 21"},
    {"Min Ray Len (cm): 31", "Point Cloud/Min Ray Len: 31"},
    {"Max Ray Len (cm): 801", "Point Cloud/Max Ray Len: 801"},
    {"Limit the Volume: 1",
     "Point Cloud/X to: 200; Point Cloud/X from: -200; Point Cloud/Y to: 250; "
     "Point Cloud/Y from: -10; Point Cloud/Z to: 200; Point Cloud/Z from: -200"},
    {"X from, to: -111", "Point Cloud/X from: -111"},
    {"X from, to: 112", "Point Cloud/X to: 112"},
    {"Y from, to: 13", "Point Cloud/Y from: 13"},
    {"Y from, to: 214", "Point Cloud/Y to: 214"},
    {"Z from, to: -115", "Point Cloud/Z from: -115"},
    {"Z from, to: 116", "Point Cloud/Z to: 116"},
    {"Direction: Directional 2", "Display/Direction: 2"},
    {"Information: 0", "Display/Information: (0, 0, 0)"},
    {"Gradient: 1", "Display/Background: windows with Gradient: -1"},
    {"Lumora: 0", "Display/windows with Lumora: 0"},
    {"Kinetra: 1", "Display/windows with Kinetra: -1"},
    {"Grid: 0", "Display/windows with Grid: 0"},
    {"Tiles: 1", "Display/windows with Tiles: -1"},
    {"Labels: 1", "Display/Labels of 3D Markers: 1"},
    {"Selected: 1", "Display/windows with Selected: -1"},
    {"Untracked: 1", "Display/windows with Untracked: -1"},
    {"Limit: 1", "Display/of Limit, Preview and FOV: windows: (-1, 0, 0)"},
    {"Preview: 1", "Display/of Limit, Preview and FOV: windows: (-1, -1, 0)"},
    {"FOV: 1", "Display/of Limit, Preview and FOV: windows: (-1, -1, -1)"},
    {"IP Address:: 127.0.0.1", ""},
    {"Scale(%): 150", "Stream/Scale: 150"},
    {"Frame Rate:  33%", "Stream/frames left out for each one that is sent: 2"},
    {"Multicast: 1", ""},
    {"Unicast: 1", "Stream/Multicast: 0"}};

// Saves once before the first entry and once after each, and hands all files to the reader in that
// order. It answers with one line for each step from a file to the next: the third round has two
// entries, so three files and two lines. The expected text is put together from the names and
// values that the controls show.
TEST_F(SettingsPages, EveryControlChangesWhatThePageOnFormatsSays) {
  const std::map<SettingsPage, std::string> titles{{kCameras, "Cameras"},
                                                   {kCloud, "Point Cloud"},
                                                   {kTracking, "Tracking"},
                                                   {kDisplay, "Display"},
                                                   {kStream, "Stream"}};
  // A copy, because each rewording is taken out when it is used. What is left at the end belongs
  // to no control and fails the test.
  auto in_other_words = kInOtherWords;
  std::string files;
  const auto save = [&] {
    // The file is named after the length of the list so far, which grows with each save, so no
    // name comes twice in a round. The first is 0.mcp; after a clear the names begin there again
    // and the older files are written over.
    user_.files = {folder_ / std::to_string(files.size()) + ".mcp"};
    files += " '" + user_.files.front() + "'";
    EXPECT_TRUE(GetMainFrame()->GetCommands().Run(Command::kSaveProjectAs));
  };
  for (const std::vector<Entry>& round : kRounds) {
    std::string expected;
    files.clear();
    BeginAnew();
    save();
    for (const Entry& entry : round) {
      Enter(entry);
      save();
    }
    for (const Entry& entry : round) {
      // Read after the whole round has been entered, so this is the final value, not the one right
      // after the entry.
      std::string name = Describe(entry), shown = Show(entry);
      // "Floor/Grid" becomes "Grid". Without a slash find gives npos, and adding 1 makes that 0,
      // so the whole name is kept.
      name = name.substr(name.find('/') + 1);
      name = name.substr(0, name.find(", slider"));
      if (shown == "on" || shown == "off") shown = shown == "on" ? "1" : "0";
      // extract gives an empty handle if there is no rewording. "Border: 5" is found and becomes
      // "Cameras/Border beside: 5"; a text that isn't found gets the title of its page in front.
      const auto words = in_other_words.extract(name + ": " + shown);
      expected += words ? words.mapped() : titles.at(entry.page) + "/" + name + ": " + shown;
      expected += "\n";
    }
    EXPECT_EQ(AskReaderOfThePage(files), expected);
  }
  EXPECT_THAT(in_other_words, testing::IsEmpty());

  // What other panes switch.
  files.clear();
  save();
  // One switch is turned off before each save, so each file differs from the one before in a
  // single value and the reader has one line for each.
  for (std::atomic<bool>* const is_on : {&ScenePreviewEnabled, &SceneVideoRecordingEnabled}) {
    *is_on = false;
    save();
  }
  // The switches are shared by the whole program and would stay off for later tests. The files are
  // written by now, so this doesn't change what the reader finds.
  ScenePreviewEnabled = SceneVideoRecordingEnabled = true;
  EXPECT_EQ(AskReaderOfThePage(files),
            "Cameras/scene video is shown: 0\nCameras/scene video is recorded: 0\n");
}

TEST_F(SettingsPages, MasksComeAndGoOnTheCamerasThatAreNamed) {
  constexpr MarkerDevice::Point kLamp{500, 500};
  // Tells for each camera, in the order of cameras_, whether any cell of its blocking mask is set.
  const auto get_masked = [&] {
    std::vector<bool> masked;
    for (const OrderedCamera* const camera : cameras_) {
      std::vector<uint8_t> cells(camera->BlockingMaskWidth() * camera->BlockingMaskHeight());
      camera->GetBlockingMask(cells);
      masked.push_back(std::ranges::any_of(cells, [](uint8_t cell) { return cell != 0; }));
    }
    return masked;
  };
  // Shows both cameras the same bright point every 20 ms with rising frame numbers, so there is
  // something to block whenever the button is clicked. At the end of the test the jthread asks for
  // the stop and joins, before the fixture takes the application down.
  const std::jthread lamp([&](const std::stop_token& ended) {
    for (int32_t frame = 1; !ended.stop_requested(); ++frame) {
      for (OrderedCamera* const camera : cameras_) {
        MarkerDevice::Deliver(*camera, frame, std::span(&kLamp, 1));
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
  });
  const auto click = [](int id) { Enter({kCameras, id}); };
  const std::vector<bool> both{true, true};
  for (const bool live : {true, false}) {
    for (const int place : {kSecondCamera, kAllCameras}) {
      SCOPED_TRACE(Format("live %d, camera %d", live, place));
      BeginAnew();
      CameraChooser().setCurrentIndex(place);
      click(Cameras::kBlockVisible);
      // With the second camera chosen this is {false, true}, with all chosen {true, true}.
      EXPECT_EQ(get_masked(), (std::vector{place == kAllCameras, true}));
      CameraChooser().setCurrentIndex(kAllCameras);
      click(Cameras::kBlockVisible);
      EXPECT_EQ(get_masked(), both);
      // Only the removal is tried with stopped cameras; the masks above are made while they run.
      if (!live) StartStopAllCameras(false);
      CameraChooser().setCurrentIndex(place);
      click(Cameras::kRemoveBlocking);
      // Removing for the second camera leaves the first one's mask, so {true, false}; removing for
      // all leaves {false, false}.
      EXPECT_EQ(get_masked(), (std::vector{place != kAllCameras, false}));
    }
  }
}

TEST_F(SettingsPages, ModelsGoOnRepeatingAnotherOneInTheReopenedProject) {
  BeginAnew();
  AddPeople({"Anna", "Ben"});
  // One character for two dancers.
  for (int i = 0; i < 2; ++i) GetDocument()->LoadFile(WriteCharacter(folder_.path()));
  // Models 1 to 3 repeat the hip and the right thigh of model 0. Each gets a place and a turn of
  // its own, by 0.1, 0.2 and 0.3 radians, and only model 2 is scaled, so a link or setting that
  // comes back on the wrong model moves a knee.
  for (int i = 1; i < 4; ++i) {
    for (const SegmentCode code : {SegmentCode::kHip, SegmentCode::kRightThigh}) {
      BoneOf(*DocHoldSkeleton(0), code).AttachBone(BoneOf(*DocHoldSkeleton(i), code));
    }
    DocHoldSkeleton(i)->SetRetargetScaled(i == 2);
    // Each beside the one before.
    DocHoldSkeleton(i)->GetRootBone()->Translate({static_cast<float>(i), 1, 0});
    DocHoldSkeleton(i)->GetRootBone()->ApplyRotation(QuaternionFromAxis({0, 1, 0}, 0.1F * i));
  }
  // The shin's position depends on the hip and the thigh above it, so it shows whether both links
  // work.
  const auto get_knees = [] {
    std::vector<CVector3> knees;
    for (const auto& model : DocHoldSkeletons()) {
      knees.push_back(BoneOf(*model, SegmentCode::kRightShin).GetWorldPosition());
    }
    return knees;
  };
  // Puts Anna into one fixed pose and lets the others follow, so the knees from before the save
  // can be compared with those after opening.
  const auto repeat = [&] {
    CSkeleton2& anna = *DocHoldSkeleton(0);
    anna.GetRootBone()->SetPosePosition({0.3F, 0.9F, 1});
    BoneOf(anna, SegmentCode::kRightThigh).SetRotation(QuaternionFromAxis({1, 0, 0}, -1));
    RetargetFrom(anna);
    return get_knees();
  };
  const std::vector<CVector3> knees = repeat();
  Save();
  // The same file twice has no differences, so the reader's answer is one blank line.
  EXPECT_EQ(AskReaderOfThePage("'" + path_ + "' '" + path_ + "'"), "\n") << "and no complaint";

  // Another project has given Anna another number, which is the first character's here.
  const ModelFile anna = ReadModelFile(DocGetSkeletonFilePath(0));
  // The models have files of their own, so Anna's can change without the project file. Afterwards
  // two of the four carry the same number, and the links must still lead to the right ones.
  anna.model->SetId(DocHoldSkeleton(2)->GetId());
  WriteModelFile(DocGetSkeletonFilePath(0), anna);
  BeginAnew();
  Open();
  ASSERT_EQ(DocGetSkeletonCount(), 4);
  // Taken before RetargetFrom is called. If the models are opened in the pose that they are to
  // repeat, retargeting moves none of them and both lists agree.
  const std::vector<CVector3> opened = get_knees();
  RetargetFrom(*DocHoldSkeleton(0));
  EXPECT_THAT(opened, testing::Pointwise(IsNear(), get_knees())) << "before any frame comes";
  EXPECT_THAT(repeat(), testing::Pointwise(IsNear(), knees));
  EXPECT_TRUE(DocHoldSkeleton(0)->marker_driven);
  EXPECT_FALSE(DocHoldSkeleton(1)->marker_driven) << "He has markers, but repeats her.";
  // Neither the opening, with its doubled number, nor the retargeting may count as a change by the
  // user.
  EXPECT_FALSE(GetDocument()->IsModified());
}

TEST_F(SettingsPages, ModelsWhoseFilesWereAwayForAWhileAreLinkedAsBefore) {
  BeginAnew();
  AddPeople({"Anna", "Troll"});
  BoneOf(*DocHoldSkeleton(0), SegmentCode::kHip)
      .AttachBone(BoneOf(*DocHoldSkeleton(1), SegmentCode::kHip));
  Save();
  // Each pass takes one model's file away, opens the project and saves it with that model missing.
  // Then the file is put back and the link has to return in two ways: when the user loads the
  // file, and when the saved project is opened again.
  for (const int missing : {0, 1}) {
    const std::string file = DocGetSkeletonFilePath(missing);
    std::filesystem::rename(file, file + ".away");
    BeginAnew();
    Open(Answer::kYes);  // The file stays part of the project.
    ASSERT_EQ(DocGetSkeletonCount(), 1);
    Save();

    std::filesystem::rename(file + ".away", file);
    const auto expect_link = [&](const char* how) {
      SCOPED_TRACE(file + " " + how);
      ASSERT_EQ(DocGetSkeletonCount(), 2);
      // The models needn't come back in their old order, so Anna is found by her name; 1 - anna is
      // then the other one.
      const int anna = DocHoldSkeleton(0)->GetName() == "Anna" ? 0 : 1;
      const auto links = BoneOf(*DocHoldSkeleton(anna), SegmentCode::kHip).GetAttachedBones();
      ASSERT_EQ(links.size(), 1);
      EXPECT_TRUE(links.front().LeadsInto(*DocHoldSkeleton(1 - anna)));
    };
    GetDocument()->LoadFile(file);
    GetMainFrame()->ShowChanges();
    expect_link("opened by the user");
    // Drops the model that was just loaded, without saving, so the project opened next is the one
    // saved while the file was away.
    BeginAnew();
    Open();
    expect_link("opened with the project");
  }
}

// Fails when a page has a numbered control that is in neither kRounds nor kNoSettings, so whoever
// adds a control has to give it an entry in one of them.
TEST_F(SettingsPages, NoControlIsForgottenHere) {
  std::set<std::pair<SettingsPage, int>> known = kNoSettings;
  for (const std::vector<Entry>& round : kRounds) {
    for (const Entry& entry : round) known.emplace(entry.page, entry.control);
  }
  BeginAnew();
  for (const SettingsPage page : {kCameras, kCloud, kTracking, kDisplay, kStream}) {
    for (const QWidget* const control : Page(page).GetWindow()->findChildren<QWidget*>()) {
      // A widget whose object name isn't a number gives 0 and is passed over below.
      const int id = control->objectName().toInt();
      // Asks whether the control would be seen if its page were, so pages that aren't in front are
      // checked too.
      const bool is_shown = control->isVisibleTo(Page(page).GetWindow());
      if (id == 0 || !is_shown || qobject_cast<const QLabel*>(control)) continue;
      EXPECT_TRUE(known.contains({page, id})) << static_cast<int>(page) << ": " << id;
    }
  }
}

}  // namespace
