/*
 * Works the stream page the way a user does, by clicks and typing, and compares it with the
 * streaming state, the document's lists and the datagrams that arrive. The fixture passes the
 * document's saving, loading, resetting and change notices on to the page, so tests can go through
 * whole projects. Its base class supplies free ports and default settings before the page opens.
 * Tests fetch tree items anew for each step, because the page rebuilds its tree when models
 * change.
 */
#include "workstation/streaming/windows/stream_page.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTreeWidget>

#include "workstation/base/settings_block.h"
#include "workstation/base/text.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/streaming/testing/streaming_for_tests.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

using Page = COtherParamPageDlg;

// The page is the last member, so it is made after the settings it shows and goes before the
// streaming that the base class keeps alive.
class StreamPageTest : public StreamingTest {
 protected:
  StreamPageTest() { page_.Open(); }

  QPushButton& StartButton() { return *page_.Item<QPushButton>(Page::kStart); }
  std::string Problem() {
    const auto* const label = page_.Item<QLabel>(Page::kProblem);
    // isHidden tells whether the label itself was hidden, whereas isVisible would also be false
    // when a window around it isn't shown.
    return label->isHidden() ? "" : label->text().toStdString();
  }
  // Checks that the state, the button's position and its caption agree, since a click alone can
  // flip the button.
  void ExpectStarted(bool started) {
    EXPECT_EQ(StreamingStarted, started);
    EXPECT_EQ(StartButton().isChecked(), started);
    EXPECT_EQ(StartButton().text(), started ? "Stop Streaming Frames" : "Start Streaming Frames");
  }
  // The tracker solves and streams it.
  static void AddFrame() { DocAdd3DFrame(SampleMarkers({{1, 2, 3}})); }

  // Loading and saving both come through here, so the two parts keep the same order in either
  // direction.
  void SerializeSettings(CMoCapArchive& archive) override {
    page_.SerializePage(archive);
    StoredSettings fields(archive);
    page_.SerializeAdditions(fields);
  }
  void ResetSettings() override { page_.UpdatePage(true); }
  void OnChange(Change) override { page_.UpdatePage(false); }

  Page page_;
};

TEST_F(StreamPageTest, StartsStopsAndRestartsWhileAClientListens) {
  Add(MakeStreamedBox("Box"));
  GetTracker().Start();
  const cSocket listener(BindDatagramSocket({kAnyAddress, ports_.data.number()}, true));
  // The group is joined on the loopback interface, where this server sends. inet_addr already
  // gives network byte order, but INADDR_LOOPBACK is in host order and needs htonl.
  const ip_mreq group{{inet_addr(SkyvelServer::kDefaultMulticastAddress)},
                      {htonl(INADDR_LOOPBACK)}};
  ASSERT_EQ(setsockopt(listener.Handle(), IPPROTO_IP, IP_ADD_MEMBERSHIP, &group, sizeof(group)), 0);

  // The second round shows that stopping gives the port back and that a new start reaches the same
  // listener.
  for (int round = 0; round < 2; ++round) {
    StartButton().click();
    ExpectStarted(true);
    // No frames are being made yet, so the server's information has to come first.
    EXPECT_EQ(ReceivePacket(listener.Handle()).message_id, kMessageServerInformation);
    {
      // Receiving blocks this thread, so frames have to come from another. The end of the block
      // stops and joins that thread before the next click.
      const Repeatedly frames(AddFrame);
      EXPECT_EQ(ReceivePacket(listener.Handle()).message_id, kMessageFrame);
    }
    StartButton().click();
    ExpectStarted(false);
    GetTracker().Start();  // which waits for the frame at hand
    // Frames sent before the stop may still wait in the socket. They are taken out until 50 ms
    // pass in silence, or they would fail the check below.
    while (ReceivePacket(listener.Handle(), 50).message_id != -1) {
    }
    // Frames keep being made here, so the silence comes from the stopped stream and not from a
    // lack of data.
    const Repeatedly frames(AddFrame);
    EXPECT_EQ(ReceivePacket(listener.Handle(), 200).message_id, -1);
  }
}

TEST_F(StreamPageTest, ShowsWhyItCannotStartAndStaysUnstarted) {
  // Held exclusively, without SO_REUSEADDR, so the server can't share this port as it shares the
  // fixture's.
  const ReservedPort taken(true);
  TypeInto(page_.Item(Page::kCommandPort), ToQt(taken.text()));
  StartButton().click();
  ExpectStarted(false);
  EXPECT_THAT(Problem(), testing::HasSubstr("another program is using port " + taken.text()));

  // The port is put right first, so that only the address can stop the next start.
  TypeInto(page_.Item(Page::kCommandPort), ToQt(ports_.command.text()));
  auto* const address = page_.Item<QComboBox>(Page::kLocalAddress);
  // This address is from a range reserved for documentation, so the computer shouldn't have it.
  TypeInto(address->lineEdit(), "203.0.113.77");
  StartButton().click();
  ExpectStarted(false);
  EXPECT_THAT(Problem(), testing::HasSubstr("doesn't have the address 203.0.113.77"));

  address->setCurrentIndex(address->findText("127.0.0.1"));
  StartButton().click();
  ExpectStarted(true);
  // A successful start also has to take away the message of the failed one.
  EXPECT_EQ(Problem(), "");
}

TEST_F(StreamPageTest, TheTreeTakesModelsOutOfTheirListsWhereverTheyStandByNow) {
  for (const char* name : {"A", "B", "C"}) Add(MakeStreamedBox(name));
  StartButton().click();
  // The models have the ids 1 to 3. Without "A", "B" moves to place 0 and "C" to place 1, so ids
  // and places no longer run together.
  DocDeleteSkeleton(0);
  const auto* const tree = page_.Item<QTreeWidget>(Page::kModelTree);
  // This is "Rigid Body" of "B". It leaves "C", now at place 1, as the only one in the list of
  // bodies, while the list of markers keeps both.
  tree->topLevelItem(0)->child(1)->setCheckState(0, Qt::Unchecked);
  EXPECT_EQ(DocGetStreamedSkeletonCount(StreamList::kMarkers), 2);
  EXPECT_THAT(DocHoldStreamedSkeletons(StreamList::kBodies),
              testing::ElementsAre(DocHoldSkeleton(1)));
  // Unticking the model itself takes "C" out of both lists: "B" remains for markers and nobody for
  // bodies.
  tree->topLevelItem(1)->setCheckState(0, Qt::Unchecked);
  EXPECT_EQ(DocGetStreamedSkeletonCount(StreamList::kMarkers), 1);
  EXPECT_EQ(DocGetStreamedSkeletonCount(StreamList::kBodies), 0);
}

TEST_F(StreamPageTest, EachStartStreamsAllModelsWhoeverWasUntickedBefore) {
  for (const char* name : {"A", "B"}) Add(MakeStreamedBox(name));
  page_.UpdatePage(false);
  const auto* const tree = page_.Item<QTreeWidget>(Page::kModelTree);
  // In the first round the lists are made by the unticking itself; in the second they are left
  // from the start before.
  for (int round = 0; round < 2; ++round) {
    tree->topLevelItem(0)->setCheckState(0, Qt::Unchecked);
    EXPECT_EQ(tree->topLevelItem(0)->child(0)->checkState(0), Qt::Unchecked);
    EXPECT_THAT(DocHoldStreamedSkeletons(StreamList::kMarkers),
                testing::ElementsAre(DocHoldSkeleton(1)));
    StartButton().click();
    // The start has to bring "A" back into both lists, and the tree has to show it.
    for (const StreamList list : {StreamList::kMarkers, StreamList::kBodies}) {
      EXPECT_EQ(DocHoldStreamedSkeletons(list), DocHoldSkeletons());
    }
    EXPECT_EQ(tree->topLevelItem(0)->checkState(0), Qt::Checked);
    EXPECT_EQ(tree->topLevelItem(0)->child(1)->checkState(0), Qt::Checked);
    StartButton().click();
  }
  // Both lists lose "A", then its bodies alone come back. That ticks the model again but leaves
  // its markers out: 1 for markers, 2 for bodies.
  tree->topLevelItem(0)->setCheckState(0, Qt::Unchecked);
  tree->topLevelItem(0)->child(1)->setCheckState(0, Qt::Checked);
  EXPECT_EQ(tree->topLevelItem(0)->checkState(0), Qt::Checked);
  EXPECT_EQ(DocGetStreamedSkeletonCount(StreamList::kMarkers), 1);
  EXPECT_EQ(DocGetStreamedSkeletonCount(StreamList::kBodies), 2);
}

TEST_F(StreamPageTest, ProjectsThatSayWhoIsLeftOutStillOpenAndNewOnesDont) {
  for (const char* name : {"A", "B"}) Add(MakeStreamedBox(name));
  std::vector<uint8_t> older;
  CArchive writer(&older);
  // Two lists as older programs stored them: one entry, the id 1, then two entries, the ids 1 and
  // 2.
  for (const int32_t number : {1, 1, 2, 1, 2}) writer.Write<int32_t>(number);
  writer.Close();
  CArchive reader{std::span(older)};
  StoredSettings block(reader);
  page_.SerializeAdditions(block);
  EXPECT_FALSE(block.HasNext()) << "or a later setting would be read from there";
  // Both lists name the id 1, yet the model keeps its tick, because the ids are read and dropped.
  EXPECT_EQ(page_.Item<QTreeWidget>(Page::kModelTree)->topLevelItem(0)->checkState(0), Qt::Checked);

  std::vector<uint8_t> settings;
  CArchive archive(&settings);
  StoredSettings fields(archive);
  page_.SerializeAdditions(fields);
  archive.Close();
  WriteContent(folder_ / "More of Stream", {settings.begin(), settings.end()});
  EXPECT_EQ(AskReaderOfThePage("'" + folder_ / "More of Stream" + "'"), "\n");
}

TEST_F(StreamPageTest, OnlyTheUserCanStreamToOneComputerAndNoProject) {
  const cSocket computer(BindDatagramSocket({kLoopbackAddress, ports_.data.number()}, true));
  // An address of one computer in the field for a group works here because it is typed, which
  // clears any refusal.
  EnterInto(page_.Item(Page::kMulticastAddress), "127.0.0.1");
  StartButton().click();
  ExpectStarted(true);
  document_->SaveFile(folder_ / "theirs.mcp");
  StartButton().click();

  // Another address goes in first, so the one refused below can only have come from the project.
  EnterInto(page_.Item(Page::kMulticastAddress), "239.255.42.99");
  ASSERT_TRUE(document_->OnOpenDocument(folder_ / "theirs.mcp"));
  // The first round checks that opening the project started nothing, the second that a click
  // didn't either. The last click leaves the problem that is checked below.
  for (int round = 0; round < 2; ++round) {
    ExpectStarted(false);
    StartButton().click();
  }
  EXPECT_THAT(Problem(), testing::HasSubstr("\"127.0.0.1\" isn't a multicast address"));
  // Typing the same address again is enough, since the edit counts and not a new value.
  EnterInto(page_.Item(Page::kMulticastAddress), "127.0.0.1");
  StartButton().click();
  ExpectStarted(true);
}

TEST_F(StreamPageTest, TheConnectionThatIsShownIsTheOneInUse) {
  auto* const port = page_.Item<QLineEdit>(Page::kDataPort);
  // Five digits pass the field's validator, but the number is too big for a port, so the default
  // is shown.
  EnterInto(port, "99999");
  EXPECT_EQ(port->text(), ToQt(std::to_string(SkyvelServer::kDefaultDataPort)));
  EnterInto(port, ToQt(ports_.data.text()));
  EXPECT_EQ(port->text(), ToQt(ports_.data.text()));
  StartButton().click();
  const auto can_change = [&](int id) { return page_.Item(id)->isEnabled(); };
  const auto connection = {Page::kLocalAddress, Page::kCommandPort, Page::kDataPort, Page::kUnicast,
                           Page::kMulticastAddress};
  EXPECT_TRUE(std::ranges::none_of(connection, can_change));
  StartButton().click();
  // The group address is among these only because the fixture's connection is multicast; with
  // unicast it would stay disabled.
  EXPECT_TRUE(std::ranges::all_of(connection, can_change));
}

TEST_F(StreamPageTest, AModelThatComesWhileStreamingIsStreamedAndListedAtOnce) {
  Add(MakeStreamedBox("A"));
  StartButton().click();
  const auto* const tree = page_.Item<QTreeWidget>(Page::kModelTree);
  tree->topLevelItem(0)->child(0)->setCheckState(0, Qt::Unchecked);
  // The new model joins both lists at once, while "A" stays out of the markers: one model there,
  // two for bodies.
  Add(MakeStreamedBox("B"));
  EXPECT_EQ(DocHoldStreamedSkeletons(StreamList::kMarkers), std::vector{DocHoldSkeleton(1)});
  EXPECT_EQ(DocGetStreamedSkeletonCount(StreamList::kBodies), 2);
  ASSERT_EQ(tree->topLevelItemCount(), 2);
  // These are new items, made after "B" came, so the missing tick was read back from the
  // document's list.
  EXPECT_EQ(tree->topLevelItem(0)->child(0)->checkState(0), Qt::Unchecked);
  EXPECT_EQ(tree->topLevelItem(1)->child(0)->checkState(0), Qt::Checked);
}

TEST_F(StreamPageTest, AProjectThatWasSavedWhileStreamingStreamsItsModelsAgain) {
  Add(MakeStreamedBox("Box"));
  // The leading space belongs to the choice's text. This choice stands for a reduction of 6, as
  // the comparison further down shows.
  page_.Item<QComboBox>(Page::kFrameRate)->setCurrentText(" 15%");
  page_.Item<QCheckBox>(Page::kRigidBodyData)->click();
  page_.Item<QRadioButton>(Page::kUnicast)->click();
  StartButton().click();
  document_->SaveFile(folder_ / "live.mcp");

  // A new document resets the page, so whatever appears after opening the project was read from
  // it.
  document_->OnNewDocument();
  ExpectStarted(false);
  EXPECT_EQ(page_.Item<QComboBox>(Page::kFrameRate)->currentText(), "100%");
  ASSERT_TRUE(document_->OnOpenDocument(folder_ / "live.mcp"));
  // The project was saved while streaming, so opening it starts the stream without a click.
  ExpectStarted(true);
  EXPECT_EQ(GetStreamingOptions(),
            (StreamingOptions{.frame_rate_reduction = 6, .rigid_body_data = true}));
  EXPECT_FALSE(GetStreamingConnection().multicast);
  EXPECT_EQ(DocGetStreamedSkeletonCount(StreamList::kBodies), 1);
  EXPECT_EQ(page_.Item<QTreeWidget>(Page::kModelTree)->topLevelItem(0)->text(0), "Box");
}

}  // namespace
