/*
 * Builds the settings page of the stream and ties its fields to the streaming settings and to the
 * document's lists of streamed models. Build makes the widgets, mostly over bindings that read and
 * write one setting each. ShowAnew then refills the address choices and the model tree and loads
 * the other values, while ShowModels rebuilds the tree alone. A tick in the tree reaches the
 * document through FollowStreamItem. A click on the start button goes through StartOrStop, and
 * OnLoad shows the outcome from StreamingStarted and problem_.
 */
#include "workstation/streaming/windows/stream_page.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRegularExpressionValidator>
#include <QSpinBox>
#include <QTreeWidget>
#include <algorithm>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/settings_block.h"
#include "workstation/doors/doc.h"
#include "workstation/streaming/streaming.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/settings_field.h"
#include "workstation/ui/theme.h"
#include "workstation/ui/widgets.h"

namespace {

using StreamPage = COtherParamPageDlg;

// One check box of the page. The member pointer lets a single loop bind every row to its own
// option, and a row without a tip gets an empty one.
struct StreamSwitch {
  int id;
  const char* text;
  bool StreamingOptions::*option;
  const char* tip = "";
};

// The check boxes appear in the order of these rows.
constexpr StreamSwitch kStreamSwitches[] = {
    {StreamPage::kRightHanded, "Right Hand Coord.", &StreamingOptions::right_handed,
     "Streams data in right hand coordinate"},
    {StreamPage::kMarkerPositions, "3D Marker Positions", &StreamingOptions::marker_positions,
     "Streams marker positions"},
    {StreamPage::kLocalMarkerPositions, "Local Marker Position",
     &StreamingOptions::local_marker_positions, "Marker positions becomes relative to root bone"},
    {StreamPage::kRigidBodyData, "Rigid Body Data", &StreamingOptions::rigid_body_data,
     "Streams rigidbody positon and angle"},
    {StreamPage::kLocalChildData, "Local Child Data", &StreamingOptions::local_child_data,
     "Child rigidbody positoin and angle become relative to its parent"},
    {StreamPage::kSkeletonAsRigidBodies, "Skeleton as Rigid Bodies",
     &StreamingOptions::skeleton_as_rigid_bodies,
     "Streams skeleton as rigid bodies for older Skyvel SDK backward compatibility"},
    {StreamPage::kRigidBodyMarkerPositions, "Rigid Body Marker Pos",
     &StreamingOptions::rigid_body_marker_positions, "Include marker position in rigid body data"},
    {StreamPage::kPauseWhenMarkersMissing, "Pause When Any Markers Are Missing",
     &StreamingOptions::pause_when_markers_missing},
    {StreamPage::kPauseWhenRigidBodyFails, "Pause When Any Rigid Body Tracking Fails",
     &StreamingOptions::pause_when_rigid_body_fails},
    {StreamPage::kUnlabeledMarkers, "Unlabeled Markers", &StreamingOptions::unlabeled_markers,
     "Streams marker positions as sFrameOfMocapData::OtherMarkers"},
};

// Of the tree's items. A model is known by its id, because its place changes when others go.
constexpr int kModelIdRole = Qt::UserRole;
// Holds a StreamList as an int: both lists for a model's own item, one of them for each of its two
// children.
constexpr int kStreamListRole = Qt::UserRole + 1;

void BuildStreamOptions(FormRows& rows) {
  const SettingsFields option(GetStreamingOptions, SetStreamingOptions);
  rows.Number(StreamPage::kScale, "Scale(%)",
              {StreamingOptions::kLeastScale, StreamingOptions::kMostScale},
              option(&StreamingOptions::scale_percent))
      ->setToolTip("Scales the data sent to client app");

  QStringList rates;
  for (const FrameRateChoice& choice : kFrameRateChoices) rates << choice.text;
  // The combo box counts places in kFrameRateChoices, but the option holds a reduction, so this
  // binding translates both ways.
  const Binding<int> reduction = option(&StreamingOptions::frame_rate_reduction);
  const Binding<int> place(
      [=] {
        const auto found =
            std::ranges::find(kFrameRateChoices, reduction.get(), &FrameRateChoice::reduction);
        // A reduction that no choice has becomes -1, which is Qt's index for nothing chosen.
        return found == kFrameRateChoices.end() ? -1 : int(found - kFrameRateChoices.begin());
      },
      [=](int chosen) { reduction.set(kFrameRateChoices.at(chosen).reduction); });
  rows.Choice(StreamPage::kFrameRate, "Frame Rate", rates, place)
      ->setToolTip("Reduce frame rate send to client app");

  for (const StreamSwitch& row : kStreamSwitches) {
    rows.Check(row.id, row.text, option(row.option))->setToolTip(row.tip);
  }
}

// Shows the port that the server takes.
Binding<std::string> PortField(std::string StreamingConnection::*member, uint16_t default_port) {
  const SettingsFields field(GetStreamingConnection, SetStreamingConnection);
  Binding<std::string> port = field(member);
  // The capture copies the old getter before the new one replaces it; calling port.get inside
  // would call itself without end. The setter stays as it was, so the text is stored as typed and
  // only its display goes through PortOrDefault.
  port.get = [text = port.get, default_port] {
    return std::to_string(PortOrDefault(text(), default_port));
  };
  return port;
}

void BuildStreamTransport(FormRows& rows) {
  const SettingsFields field(GetStreamingConnection, SetStreamingConnection);
  for (QLineEdit* const port :
       {rows.Text(StreamPage::kCommandPort, "Command Port",
                  PortField(&StreamingConnection::command_port, SkyvelServer::kDefaultCommandPort)),
        rows.Text(StreamPage::kDataPort, "Data Port",
                  PortField(&StreamingConnection::data_port, SkyvelServer::kDefaultDataPort))}) {
    // This limits the length and the characters, not the value: 99999 passes here although a port
    // ends at 65535, and PortField then shows the default instead. The field owns its validator.
    port->setValidator(new QRegularExpressionValidator(QRegularExpression("[0-9]{0,5}"), port));
  }
  const Binding<bool> multicast = field(&StreamingConnection::multicast);
  // The radio buttons count from 0 in the order listed, so 0 is multicast and 1 is unicast.
  // Changing the order means changing both lambdas.
  rows.Radios({{StreamPage::kMulticast, "Multicast"}, {StreamPage::kUnicast, "Unicast"}},
              {[=] { return multicast.get() ? 0 : 1; }, [=](int at) { multicast.set(at == 0); }});
  QLineEdit* const group = rows.Text(StreamPage::kMulticastAddress, "Multicast Address",
                                     field(&StreamingConnection::multicast_address));
  // Qt sends textEdited only for edits by the user, not for setText. So an address that was
  // refused stays refused when the page merely shows it, until somebody types in the field.
  QObject::connect(
      group, &QLineEdit::textEdited,
      [refused = field(&StreamingConnection::is_address_refused)] { refused.set(false); });
}

// Asks for its least height only, and takes what room the page has left.
class ModelTree : public QTreeWidget {
 public:
  // The height comes from the minimum that BuildModelTree sets.
  QSize sizeHint() const override { return {0, minimumHeight()}; }
};

// As long as no lists have been made, every model counts as streamed.
bool IsStreamed(int32_t model_id, StreamList list) {
  return !AreStreamedModelsListed() ||
         std::ranges::count(DocHoldStreamedSkeletons(list), model_id,
                            [](const auto& model) { return model->GetId(); }) > 0;
}

// The ticks are set before the item belongs to a tree, so they send no itemChanged and don't reach
// FollowStreamItem. The caller must put the item into a tree or under a parent, which then owns
// it.
QTreeWidgetItem* MakeStreamItem(const QString& text, int32_t model_id, StreamList list,
                                bool is_checked) {
  auto* const item = new QTreeWidgetItem({text});
  item->setData(0, kModelIdRole, model_id);
  item->setData(0, kStreamListRole, static_cast<int>(list));
  item->setCheckState(0, is_checked ? Qt::Checked : Qt::Unchecked);
  return item;
}

// Carries a changed tick into the document's lists, then brings the ticks above and below it into
// line.
void FollowStreamItem(QTreeWidgetItem* item) {
  // The lists have to exist before one model can be taken out of them. Until then everybody is
  // streamed without being listed.
  if (!AreStreamedModelsListed()) ListStreamedModels();
  const auto list = static_cast<StreamList>(item->data(0, kStreamListRole).toInt());
  // The document's calls take a place, but the item knows only an id, so the place is looked up at
  // each change. The loop ends at the first place without a model.
  for (int i = 0; const auto model = DocHoldSkeleton(i); ++i) {
    if (model->GetId() != item->data(0, kModelIdRole).toInt()) continue;
    item->checkState(0) == Qt::Checked ? DocListSkeleton(i, list) : DocUnlistSkeleton(i, list);
  }
  // A model is ticked as long as any of its data is.
  const QSignalBlocker quiet(item->treeWidget());
  // With signals blocked, these changes don't come back here as further edits. A model's item
  // hands its tick down and has no parent; a child's item has no children and goes on to the step
  // below.
  for (int i = 0; i < item->childCount(); ++i)
    item->child(i)->setCheckState(0, item->checkState(0));
  if (QTreeWidgetItem* const model = item->parent()) {
    // With "Marker" unticked and "Rigid Body" still ticked, the model stays ticked; it loses its
    // tick when the second one goes too.
    const bool any = model->child(0)->checkState(0) == Qt::Checked ||
                     model->child(1)->checkState(0) == Qt::Checked;
    model->setCheckState(0, any ? Qt::Checked : Qt::Unchecked);
  }
}

}  // namespace

void COtherParamPageDlg::Build(FormRows& rows) {
  QPushButton* const start = rows.Button(kStart, {}, [this] { StartOrStop(); });
  // A click flips a checkable button before the stream has started or failed. OnLoad sets it from
  // StreamingStarted, so it springs back after a failed start.
  start->setCheckable(true);
  start->setToolTip("Starts sending data to client app");
  Theme::SetRole(rows.Note(kProblem), Theme::Role::kBad);
  BuildLocalAddress(rows);
  rows.Heading("Data");
  BuildStreamOptions(rows);
  BuildModelTree(rows);
  rows.Heading("Skyvel Streaming");
  rows.Note(kStopFirst, "Stop streaming to change where it goes.");
  BuildStreamTransport(rows);
}

void COtherParamPageDlg::BuildLocalAddress(FormRows& rows) {
  QComboBox* const box = rows.Add(kLocalAddress, "IP Address:", new QComboBox);
  box->setEditable(true);
  // Typed text goes to the setting only and doesn't become a further choice in the list.
  box->setInsertPolicy(QComboBox::NoInsert);
  box->setCompleter(nullptr);  // which would make 10.0.0.12 of a 10.0.0.1 that is typed
  box->setToolTip("IP Address");
  const Binding<std::string> address = SettingsFields(
      GetStreamingConnection, SetStreamingConnection)(&StreamingConnection::local_address);
  // The text changes both when the user types and when a choice is picked, so this one signal
  // covers both.
  QObject::connect(box, &QComboBox::editTextChanged,
                   rows.Edited([=] { address.set(box->currentText().toStdString()); }));
  rows.Note(0,
            "Enter an IP address of this PC if MotionBuilder or client app is being run on "
            "another PC.");
}

void COtherParamPageDlg::BuildModelTree(FormRows& rows) {
  constexpr int kLeastRows = 4;
  QTreeWidget* const tree = rows.Add(kModelTree, {}, new ModelTree, true);
  tree->setHeaderHidden(true);
  tree->setAccessibleName("Streamed models");
  tree->setToolTip("Select stream data type for individual skeletons");
  // The width of the names doesn't widen the page, and the height grows into free room.
  tree->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Expanding);
  tree->setMinimumHeight(kLeastRows * Theme::kControlHeight);
  (new QVBoxLayout(tree->viewport()))
      ->addWidget(MakeEmptyHint("The project's models appear here."));
  // Qt sends itemChanged for changes made by code as well as for clicks, which is why
  // FollowStreamItem blocks the tree's signals while it sets other ticks.
  QObject::connect(tree, &QTreeWidget::itemChanged,
                   [this](QTreeWidgetItem* item) { RunEdit([item] { FollowStreamItem(item); }); });
}

void COtherParamPageDlg::OnLoad() {
  Item<QPushButton>(kStart)->setChecked(StreamingStarted);
  SetItemText(kStart, StreamingStarted ? "Stop Streaming Frames" : "Start Streaming Frames");
  SetItemText(kProblem, ToQt(problem_));
  ShowItem(kProblem, !problem_.empty());
  // The server has its connection from the start on.
  ShowItem(kStopFirst, StreamingStarted);
  for (const int id : {kLocalAddress, kCommandPort, kDataPort, kMulticast, kUnicast}) {
    EnableItem(id, !StreamingStarted);
  }
  // The group address matters only for multicast, so unicast disables it even while the stream is
  // stopped.
  EnableItem(kMulticastAddress, !StreamingStarted && GetStreamingConnection().multicast);
}

void COtherParamPageDlg::ShowAnew() {
  // The document can change before the page has a window. Nothing is lost by leaving here, because
  // OnInitDialog calls this again.
  if (!HasWindow()) return;
  auto* const box = Item<QComboBox>(kLocalAddress);
  // Without this, clearing and filling the box would send editTextChanged, and its handler would
  // overwrite the local address before it is read below.
  const QSignalBlocker quiet(box);
  box->clear();
  for (const std::string& choice : GetLocalAddressChoices()) box->addItem(ToQt(choice));
  box->setCurrentIndex(box->findText(ToQt(GetStreamingConnection().local_address)));
  ShowModels();
  Load();
}

void COtherParamPageDlg::ShowModels() {
  auto* const tree = Item<QTreeWidget>(kModelTree);
  // This deletes all items, so pointers to them don't outlive a call of this method.
  tree->clear();
  for (const auto& model : DocHoldSkeletons()) {
    const int32_t id = model->GetId();
    const bool markers = IsStreamed(id, StreamList::kMarkers);
    const bool bodies = IsStreamed(id, StreamList::kBodies);
    QTreeWidgetItem* const root =
        MakeStreamItem(ToQt(model->GetName()), id, StreamList::kBoth, markers || bodies);
    root->addChild(MakeStreamItem("Marker", id, StreamList::kMarkers, markers));
    root->addChild(MakeStreamItem("Rigid Body", id, StreamList::kBodies, bodies));
    tree->addTopLevelItem(root);
  }
  tree->expandAll();
  // The label is the hint that BuildModelTree laid over the viewport. It shows only while there
  // are no models.
  tree->viewport()->findChild<QLabel*>()->setVisible(tree->topLevelItemCount() == 0);
}

void COtherParamPageDlg::StartOrStop() {
  if (StreamingStarted) return StopStreaming();
  // The values on the page have to be stored first, because the server takes its connection at the
  // start.
  Store();
  // An empty text means success, and OnLoad then hides the note. A later successful start thus
  // also clears an earlier problem.
  problem_ = StartStreaming();
  ShowAnew();
}

void COtherParamPageDlg::UpdatePage(bool reset) {
  // An ordinary change of the document rebuilds only the tree and leaves the other fields alone. A
  // reset restores the settings first, so that ShowAnew shows the restored values.
  if (!reset) {
    if (HasWindow()) ShowModels();
    return;
  }
  ResetStreamingSettings();
  problem_.clear();
  ShowAnew();
}

void COtherParamPageDlg::SerializePage(CMoCapArchive& archive) {
  SerializeStreamingSettings(archive);
  // Saving passes here too, but only loading changes what the page has to show.
  if (archive.IsLoading()) ShowAnew();
}

// Older programs have two lists here of who was left out of the stream.
void COtherParamPageDlg::SerializeAdditions(StoredSettings& fields) {
  for (int list = 0; list < 2; ++list) {
    // Each list is a count followed by that many ids. They are read and dropped, so that whatever
    // comes next is read from the right place: 1, 1, 2, 1, 2 is one list with the id 1 and one
    // with the ids 1 and 2. For saving, the count given is 0.
    for (size_t left = fields.Count(0, sizeof(int32_t)); left > 0; --left) {
      int32_t model = 0;
      fields(model);
    }
  }
}
