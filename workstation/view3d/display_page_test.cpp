/*
 * Works the display page as a user would, with clicks on its tree and entries in its controls, and
 * compares what then reaches the render objects, the lights and the stored bytes. Those values
 * live outside the page, so the fixture resets them before and after each test to keep one test
 * from colouring the next. Two stored forms run through the tests: the main block, by way of Store
 * and Load, and the additions, by way of StoreAdditions and LoadAdditions. Expected main blocks
 * are spelled out number by number, so a change in the order or count of the stored fields shows
 * up here.
 */
#include "workstation/view3d/display_page.h"

#include <QComboBox>
#include <QScrollBar>
#include <QSpinBox>
#include <QTest>
#include <filesystem>
#include <utility>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/settings_block.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/solvers/tracking_settings.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/stage/background.h"
#include "workstation/view3d/testing/objects_for_tests.h"

namespace {

class DisplayPageTest : public RenderObjectsTest {
 protected:
  using Bytes = std::vector<uint8_t>;
  using Page = CROParamPageDlg;
  // The part of a tree line that a click lands on: the first toggles the line, the second asks for
  // a colour, the third opens the properties.
  enum class Spot { kCheckBox, kSwatch, kText };

  // The page is tall and shown because Click aims at real positions in the tree's viewport; a line
  // scrolled out of view couldn't be hit.
  DisplayPageTest() {
    page_.Open()->resize(300, 700);
    page_.GetWindow()->show();
    page_.UpdatePage(true);
  }
  // Runs after the body of the test, so whatever a test registers that is local to it must be
  // withdrawn before the body ends.
  ~DisplayPageTest() override { page_.UpdatePage(true); }

  DisplayTree& Tree() { return *page_.Item<DisplayTree>(Page::kTree); }
  // Matches the whole text at any depth and takes the first hit in tree order, so of the two lines
  // named "Image" it finds the upper one. The text must exist, as at(0) has no answer for an empty
  // list.
  QTreeWidgetItem& Line(const QString& text) {
    return *Tree().findItems(text, Qt::MatchRecursive).at(0);
  }
  bool IsChecked(const QString& text) { return Line(text).checkState(0) == Qt::Checked; }
  void Click(const QString& text, Spot spot = Spot::kCheckBox) {
    // Pending layout and repaint work has to be done first, or the rectangle below could be out of
    // date.
    QApplication::processEvents();
    const QRect line = Tree().visualItemRect(&Line(text));
    // Distances in pixels from the left edge of the line; they depend on the indentation and the
    // icon size of the tree.
    const int x = spot == Spot::kCheckBox ? 10 : (spot == Spot::kSwatch ? 32 : 60);
    QTest::mouseClick(Tree().viewport(), Qt::LeftButton, {}, {line.left() + x, line.center().y()});
    QApplication::processEvents();
  }
  void ChooseWindow(int window) {
    auto* const choice = page_.Item<QComboBox>(Page::kWindowChoice);
    // Entry 0 stands for all windows, so window 2 is entry 3. Qt emits activated only when a user
    // chooses, not for setCurrentIndex, hence the signal by hand.
    choice->setCurrentIndex(window + 1);
    Q_EMIT choice->activated(window + 1);
  }

  Bytes Store() {
    Bytes bytes;
    CMoCapArchive archive(&bytes);
    page_.SerializePage(archive);
    archive.Close();
    return bytes;
  }
  // The version decides which fields the page expects. The check for leftover bytes catches a page
  // that reads too little; it isn't reached when SerializePage throws.
  void Load(const Bytes& bytes, int version = 9) {
    CMoCapArchive archive{std::span(bytes)};
    archive.version = version;
    page_.SerializePage(archive);
    EXPECT_EQ(archive.BytesLeft(), 0u);
  }
  Bytes StoreAdditions() {
    Bytes bytes;
    CArchive archive(&bytes);
    StoredSettings fields(archive);
    page_.SerializeAdditions(fields);
    archive.Close();
    return bytes;
  }
  void LoadAdditions(const Bytes& bytes) {
    CArchive archive{std::span(bytes)};
    StoredSettings fields(archive);
    page_.SerializeAdditions(fields);
    EXPECT_EQ(archive.BytesLeft(), 0u);
  }
  // Numbers, with a text behind each run of them but the last.
  static Bytes Block(const std::vector<std::vector<int32_t>>& runs,
                     const std::vector<std::string>& texts) {
    Bytes bytes;
    CArchive archive(&bytes);
    for (size_t i = 0; i < runs.size(); ++i) {
      // Run i is followed by text i, so with two runs and two texts the block ends in a text, and
      // with four runs and three texts it ends in numbers.
      for (const int32_t number : runs[i]) archive.Write<int32_t>(number);
      if (i < texts.size()) archive.WriteString(texts[i]);
    }
    archive.Close();
    return bytes;
  }
  // Most numbers differ from the defaults and from their neighbours, so that a swapped or dropped
  // field can't go unnoticed. A skeleton_count other than 1 contradicts the single skeleton that
  // follows.
  static Bytes OddBlock(bool with_logo, int skeleton_count = 1) {
    std::vector<int32_t> middle = {3, 0, 0x010203, 0x040506, 5, 8, 0, 3, 4, 7};
    // The logo's three numbers come right after the first number of this run.
    if (with_logo) middle.insert(middle.begin() + 1, {1, 2, 12});
    return Block({{11, 22, 33, 6, 0, 2, 3, 4, 5, 6, 7, 0, 9, 10, 0x102030, 1, 0},
                  middle,
                  {1, 0x0000FF, 1, 21, 22, 23, 24, 0, 1, 25, 26, 27, 28, 29, 30, skeleton_count, 1},
                  {2, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}},
                 {"wall.png", "plan.png", "Käse"});
  }

  Page page_;
};

// The odd block and the chosen window give the reset something to undo. The expected block ends
// with a skeleton count of 0, so no name or skeleton numbers follow, and both image names are
// stored as a single space.
TEST_F(DisplayPageTest, AResetStoresTheDefaults) {
  Load(OddBlock(true));
  ChooseWindow(2);
  page_.UpdatePage(true);
  EXPECT_EQ(Store(), Block({{50, 70, 20, 0, 1, 1, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0},
                            {1, 0, -1, 0, 1, 0x9B9B9B, 0xFFFFFF, -1, 0, 0, 0, 1, 1},
                            {1, 0xFFFFFF, 0, 0x00FF00, 0x0000FF, 0, 0, 1, 0, 0, 0, 0, 0xFFFF00,
                             0xFF6400, 0x64C8C8, 0}},
                           {" ", " "}));
  EXPECT_EQ(GetSceneLights().SetupLights({}).key_direction, (CVector3{0, -1, 0}));
  EXPECT_EQ(page_.Item<QComboBox>(Page::kWindowChoice)->currentText(), "All Windows");
}

// The model must be in the scene under the block's name before Load, for the skeleton's numbers to
// reach it: in the last run of OddBlock, 4 is the mesh colour and 11 the shadow mask.
TEST_F(DisplayPageTest, ALoadedBlockTakesEffectAndIsStoredAgainWhole) {
  const auto model = LoadSkeletonTemplate(SkeletonTemplate::kSkeleton);
  model->SetName("Käse");
  const CROSkeleton& figure = AddModelObject(model);
  Load(OddBlock(true));
  EXPECT_EQ(figure.GetItemColour("Mesh"), 4u);
  EXPECT_EQ(figure.masks.shadow, 11);
  EXPECT_TRUE(IsChecked("Käse") && IsChecked("Shadow"));
  EXPECT_EQ(Store(), OddBlock(true));
  EXPECT_EQ(page_.Item<QSpinBox>(Page::kViewLight)->value(), 22);
  EXPECT_EQ(page_.Item<QComboBox>(Page::kDirectionChoice)->currentText(), "Directional 6");
  EXPECT_EQ(GetSceneLights().SetupLights({}).key_direction, (CVector3{1, -1, 1}));
  // Packed colours hold red in the lowest byte: 0x102030 is red 0x30, green 0x20, blue 0x10.
  EXPECT_EQ(GetBackgroundColour(), QColor(0x30, 0x20, 0x10));
  EXPECT_FALSE(IsRenderObjectTypeInWindow(kAllWindows, RenderType::kFloor));
  EXPECT_FALSE(IsChecked("Floor"));
  EXPECT_TRUE(IsChecked("Residual"));

  // Read as version 9, this block would give up 0, 0x010203 and 0x040506 as the logo, and all
  // later fields would shift.
  Load(OddBlock(false), 6);  // the logo stays as it is
  EXPECT_EQ(Store(), OddBlock(true));
}

// Two figures share a name, so a lookup by name alone would give both the same state; only the
// second has its masks changed and its model disabled.
TEST_F(DisplayPageTest, ModelsOfOneNameEachComeBackAsTheyWere) {
  const auto add = [](const char* name) -> CROSkeleton& {
    const auto model = LoadSkeletonTemplate(SkeletonTemplate::kSkeleton);
    model->SetName(name);
    return AddModelObject(model);
  };
  CROSkeleton* const figures[] = {&add("Bo"), &add("Bo"), &add("Anna")};
  figures[1]->masks = {.label = 2, .mesh = 0};
  ShowSkeletonRenderObject(figures[2], false, 3);
  figures[1]->GetModel()->SetEnabled(false);
  // Five numbers for each figure: two masks, its presence in windows 0 and 3, and whether its
  // model is enabled.
  const auto look = [&figures] {
    std::vector<int> look;
    for (const CROSkeleton* figure : figures) {
      look.insert(look.end(), {figure->masks.mesh, figure->masks.label});
      for (const int window : {0, 3}) look.push_back(IsRenderObjectInWindow(window, figure));
      look.push_back(figure->GetModel()->IsEnabled());
    }
    return look;
  };
  const std::vector<int> before = look();
  const Bytes stored = Store();
  const Bytes additions = StoreAdditions();
  // Moves every figure away from its stored look, so that a load which does nothing can't pass.
  for (CROSkeleton* const figure : figures) {
    figure->masks = {.label = 1, .mesh = 1};
    ShowSkeletonRenderObject(figure, figure == figures[2]);
    figure->GetModel()->SetEnabled(figure == figures[2]);
  }
  Load(stored);
  LoadAdditions(additions);
  EXPECT_EQ(look(), before);

  // As files had them before they knew of models.
  LoadAdditions(Bytes(additions.begin(), additions.begin() + 12));
  EXPECT_EQ(look(), before);
}

// Hands the stored bytes to a separate reader, so that a mistake made alike in storing and loading
// still shows.
TEST_F(DisplayPageTest, ColoursAndWindowsAreStoredAsThePageOnFormatsSays) {
  const auto model = LoadSkeletonTemplate(SkeletonTemplate::kSkeleton);
  model->SetName("Bo");
  CROSkeleton& figure = AddModelObject(model);
  figure.masks = {.label = 1, .bones = 2, .markers = 3, .mesh = 4, .lines = 5, .shadow = 6};
  gfx::PackedColour colour = 0;
  for (const char* const item : {"Bones", "Marker Set", "Mesh", "Lines", "Label"}) {
    figure.SetItemColour(item, ++colour);
  }
  int red = 10;
  for (const char* const line : {"Background", "Grid", "Tiles", "3D Markers", "Selected",
                                 "Untracked", "Limit", "Preview", "FOV"}) {
    // The first colour is QColor(11, 1, 0), which packs to 11 + 256 = 267; each later line gets
    // one more, up to 275 for "FOV".
    prompt_.colours = {QColor(++red, 1, 0)};
    Click(line, Spot::kSwatch);
  }
  // Window n is bit n of a mask: "Gradient" in window 0 gives 1, "Tiles" in window 1 gives 2,
  // "Selected" 4 and "FOV" 8. "Grid" starts at -1 and loses bits 0 to 3, which leaves -16.
  int window = 0;
  for (const char* const line : {"Gradient", "Tiles", "Selected", "FOV"}) {
    ChooseWindow(window++);
    Click("Grid");  // which all windows have at first
    Click(line);
  }

  const auto ask_reader = [&](const std::string& table, const Bytes& bytes) {
    // In the next line / binds tighter than +, so the path is joined before the quotes go round
    // it.
    WriteContent(folder_ / table, {bytes.begin(), bytes.end()});
    return AskReaderOfThePage("'" + folder_ / table + "'");
  };
  EXPECT_THAT(ask_reader("Display", Store()), testing::HasSubstr("\nFloor: mode: No image\n"));
  using enum ImageDisplayMode;
  // The last round leaves both image names and the floor's 4 by 5 tiles in place, which the
  // expectations further down rely on.
  for (const auto& [mode, name] :
       {std::pair(kStretchFit, "Stretch Fit"), {kCenter, "Center"}, {kTile, "Tile"}}) {
    GetRenderObject<CROBackGround>()->NoteImage("wall.png", mode);
    GetRenderObject<CROFloor>()->NoteImage({"plan.png", mode, 4, 5});
    EXPECT_THAT(ask_reader("Display", Store()),
                testing::AllOf(testing::HasSubstr(Format("Background: mode: %s\n", name)),
                               testing::HasSubstr(Format("Floor: mode: %s\n", name))));
  }
  const std::string read =
      ask_reader("Display", Store()) + ask_reader("More of Display", StoreAdditions());
  for (const char* const line :
       {"Direction: Downward", "Background: colour: 267", "colour of Grid: 268",
        "colour of Tiles: 269", "colour of 3D Markers: 270", "colour of Selected: 271",
        "colour of Untracked: 272", "of Limit, Preview and FOV: colours: (273, 274, 275)",
        "of Limit, Preview and FOV: windows: (0, 0, 8)", "Background: windows with Gradient: 1",
        "windows with Tiles: 2", "windows with Selected: 4", "windows with Grid: -16",
        "Background: Image: wall.png", "Floor: tiles across: 4", "Floor: tiles down: 5",
        "Floor: Image: plan.png", "models: [[1, 'Bo', (1, 1, 2, 3, 4, 5), (2, 3, 4, 5, 6)]]",
        "the same models: [['Bo', 15, 1]]"}) {
    // The line break ends the match, so that an expected 2 isn't found in a 24.
    EXPECT_THAT(read, testing::HasSubstr(std::string(line) + "\n"));
  }
  EXPECT_THAT(read, testing::HasSubstr("whether these are tracked: [[1]]\n"));
}

TEST_F(DisplayPageTest, ADamagedBlockChangesNothing) {
  const Bytes before = Store();
  Bytes cut = OddBlock(true);
  cut.pop_back();
  // The cut is in the very last number, so the page has to read the whole block before it applies
  // any of it. The huge count must end in an ArchiveError too, not in a failed allocation.
  for (const Bytes& damaged : {cut, OddBlock(true, 2'000'000'000), OddBlock(true, -1)}) {
    EXPECT_THROW(Load(damaged), ArchiveError);
    EXPECT_EQ(Store(), before);
  }
}

TEST_F(DisplayPageTest, ChecksCountForTheChosenWindow) {
  ChooseWindow(2);
  Click("Grid");
  Click("Floor");
  // Window 2 is bit 4, taken out of a mask that had all bits set.
  EXPECT_EQ(GetRenderObject<CROFloor>()->masks.grid, ~4);
  EXPECT_FALSE(IsRenderObjectTypeInWindow(2, RenderType::kFloor));
  ChooseWindow(0);
  EXPECT_TRUE(IsChecked("Floor") && IsChecked("Grid"));
  ChooseWindow(kAllWindows);
  // One click takes the mask from ~4 to 0, not back to -1: a line shown in only some windows is
  // cleared in all.
  Click("Grid");
  Click("Floor");
  EXPECT_EQ(GetRenderObject<CROFloor>()->masks.grid, 0);
  EXPECT_FALSE(IsRenderObjectTypeInWindow(kAllWindows, RenderType::kFloor));
}

// With no file lined up in prompt_, the dialog counts as cancelled, and the tick must not stay.
// Choosing an image leaves the tick at "Gradient" alone.
TEST_F(DisplayPageTest, AnImageIsTickedOnlyWhereItIsShown) {
  ChooseWindow(1);
  Click("Gradient");
  Click("Image");  // the first of that name, whose dialog is cancelled
  EXPECT_TRUE(IsChecked("Gradient"));
  EXPECT_FALSE(IsChecked("Image"));

  QImage wall(4, 4, QImage::Format_RGB32);
  ASSERT_TRUE(wall.save(QString::fromStdString(folder_ / "wall.png")));
  prompt_.files = {folder_ / "wall.png"};
  Click("Image");
  EXPECT_TRUE(IsChecked("Gradient"));
  EXPECT_TRUE(IsChecked("Image"));
}

TEST_F(DisplayPageTest, KeepsWhatTheUserHasClosedAndScrolledToWhenTheSceneChanges) {
  // Low enough that the tree has to scroll; the assertion below makes sure that 5 was within the
  // scroll bar's range.
  page_.GetWindow()->resize(300, 400);
  QApplication::processEvents();
  const QString first = Tree().topLevelItem(0)->text(0);
  Tree().topLevelItem(0)->setExpanded(false);
  Tree().verticalScrollBar()->setValue(5);
  ASSERT_EQ(Tree().verticalScrollBar()->value(), 5);
  page_.UpdatePage(false);
  EXPECT_FALSE(Line(first).isExpanded());
  EXPECT_TRUE(Tree().topLevelItem(1)->isExpanded());
  EXPECT_EQ(Tree().verticalScrollBar()->value(), 5);
}

TEST_F(DisplayPageTest, InformationAndLightsReachThoseWhoReadThem) {
  // After a reset the first two lines are ticked and the last two aren't, so one click on each
  // turns the former off and the latter on.
  for (const char* text : {"Information", "Tracking FPS", "Residual", "Time Code"}) Click(text);
  EXPECT_FALSE(SceneDisplay.view_name || SceneDisplay.information ||
               SceneDisplay.calibration_information || SceneDisplay.tracking_fps);
  EXPECT_FALSE(ReconstructionRateCounting || TrackingRateCounting);
  EXPECT_TRUE(ResidualOption && SceneDisplay.time_code);
  EnterInto(page_.Item(Page::kTopLight), "150");
  // The control counts in percent: 150 becomes a factor of 1.5.
  EXPECT_EQ(GetSceneLights().SetupLights({}).key, 1.5f);

  page_.UpdatePage(true);
  EXPECT_TRUE(ReconstructionRateCounting && TrackingRateCounting);
}

TEST_F(DisplayPageTest, TheBackgroundsColourReachesTheGridAndItsImageComesBackWithTheBlock) {
  GetRenderObject<CROFloor>()->SetItemColour("Grid", 0xFFFFFF);
  prompt_.colours = {QColor(200, 200, 200)};
  Click("Background", Spot::kSwatch);
  // White would hardly show on the light grey just chosen, so the grid turns black.
  EXPECT_EQ(GetRenderObject<CROFloor>()->GetItemColour("Grid"), 0u);

  QImage wall(4, 4, QImage::Format_RGB32);
  wall.fill(Qt::yellow);
  ASSERT_TRUE(wall.save(QString::fromStdString(folder_ / "wall.png")));
  prompt_.files = {folder_ / "wall.png"};
  Click("Image");  // the first of that name
  const Bytes stored = Store();
  page_.UpdatePage(true);
  EXPECT_EQ(Render().pixelColor(790, 10), Qt::black);
  Load(stored);
  EXPECT_GT(Render().pixelColor(790, 10).red(), 150);
  // Tells the yellow image from the plain background colour, whose blue is 200.
  EXPECT_EQ(Render().pixelColor(790, 10).blue(), 0);

  std::filesystem::remove(folder_ / "wall.png");
  Load(stored);
  // Only the load with the file gone may report anything; the earlier one found its image.
  EXPECT_EQ(prompt_.told.size(), 1U);
  EXPECT_EQ(Store(), stored) << "its drive may be back tomorrow";
}

TEST_F(DisplayPageTest, WhatAProjectKeepsMarksItAndWhatIsOnlyLookedAtDoesnt) {
  struct Document : DocumentAccess {
    void SetModifiedFlag(bool modified) override { is_modified = modified; }
    bool is_modified = false;
  } document;
  SetCurrentDocument(&document);
  ChooseWindow(2);
  EXPECT_FALSE(document.is_modified);
  Click("Grid");
  // Reads the flag and clears it, so that the last check can only be met by the light.
  EXPECT_TRUE(std::exchange(document.is_modified, false));
  EnterInto(page_.Item(Page::kTopLight), "150");
  EXPECT_TRUE(document.is_modified);
  // The document is a local, and the fixture's reset comes after it is gone. An ASSERT that
  // returns early would skip this line.
  SetCurrentDocument(nullptr);
}

// Gives each line a colour of its own and checks that it sticks exactly where the object says it
// owns the item.
TEST_F(DisplayPageTest, ALineWhoseColourCantBeChosenHasAWhiteSwatch) {
  AddModelObject(LoadSkeletonTemplate(SkeletonTemplate::kBody34Markers));
  int count = 0;
  for (int type = 0; type < 100; ++type) {
    CRenderObject* const object = GetRenderObject(RenderType{type});
    if (object == nullptr) continue;
    const TreeItems items = object->AddTreeItems(0);
    std::vector<std::string> lines = {items.name};
    for (const TreeItems::Part& part : items.parts) lines.push_back(part.text);
    for (const std::string& line : lines) {
      if (line.empty()) continue;
      const gfx::PackedColour colour = 0x123400 + ++count;
      object->SetItemColour(line, colour);
      EXPECT_EQ(object->OwnsItem(line), object->GetItemColour(line) == colour) << line;
    }
  }
  // Keeps the loop from passing with hardly a line visited.
  EXPECT_GT(count, 20);
  // The colours were set behind the page's back, so the swatches need a rebuild.
  page_.UpdatePage(false);
  const auto swatch = [this](const char* line) {
    return Line(line).icon(0).pixmap(16).toImage().pixelColor(8, 8);
  };
  EXPECT_NE(swatch("Grid"), QColor(Qt::white));
  EXPECT_EQ(swatch("Gradient"), QColor(Qt::white));
  EXPECT_EQ(swatch("Time Code"), QColor(Qt::white));
}

TEST_F(DisplayPageTest, ASwatchChoosesTheColourAndATextOpensTheProperties) {
  prompt_.colours = {QColor(1, 2, 3)};
  // Must not use up the one colour lined up, or the next click would be cancelled and "Grid" would
  // keep its old colour.
  Click("Image", Spot::kSwatch);  // it has none
  Click("Grid", Spot::kSwatch);
  Click("Grid", Spot::kSwatch);  // cancelled
  EXPECT_EQ(GetRenderObject<CROFloor>()->GetItemColour("Grid"), 0x030201u);
  EXPECT_EQ(Line("Grid").icon(0).pixmap(16).toImage().pixelColor(8, 8), QColor(1, 2, 3));
  EXPECT_TRUE(IsChecked("Grid"));

  Click("3D Markers", Spot::kText);
  // The control's object name is its number as text.
  auto* const diameter = page_.GetWindow()->findChild<QSpinBox*>("1614");
  ASSERT_NE(diameter, nullptr);
  EXPECT_EQ(diameter->value(), 22);
  EnterInto(diameter, "40");
  EXPECT_EQ(GetMarkerDiameter(), 40);
}

}  // namespace
