/*
 * Runs the help commands in a real main frame against a small web server on this machine, with a
 * scripted prompt for the user and a text browser's signal for the web browser. Each test sets
 * what the server replies, triggers a check, command or dialog, and then compares the requests
 * received, the questions asked and the addresses opened. Replies arrive through the event loop,
 * so the tests have to keep it working while they wait. One test needs no server and only parses
 * reply texts.
 */
#include "workstation/shell/news/help_commands.h"

#include <gmock/gmock.h>

#include <QBuffer>
#include <QDesktopServices>
#include <QLabel>
#include <QNetworkAccessManager>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTextBrowser>
#include <map>

#include "workstation/base/program_version.h"
#include "workstation/base/settings.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/news/about_dialog.h"
#include "workstation/shell/news/news_dialog.h"
#include "workstation/shell/news/update_queries.h"
#include "workstation/shell/testing/parts_for_tests.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The replies look like XML but are not parsed as such: a value runs from its tag to the next "<"
// or "/>", and "&" stays as it is.
TEST(UpdateReplyText, GivesWhatItSaysAndNothingElse) {
  // " 8" gives the number 8 but keeps its blank as text, while the address is trimmed. A blank
  // before the first tag costs the version, not the address. Tags are case-sensitive, the byte E9
  // is read as Latin-1, and with 0 for a newer version its text is dropped.
  const std::pair<const char*, UpdateReply> cases[] = {
      {"<NewsInfo><URLVersion>7</URLVersion><ReplyURL>\n http://a/?b&c </ReplyURL>",
       {7, "7", "http://a/?b&c"}},
      {"<NewsInfo><URLVersion> 8/><ReplyURL>u/>", {8, " 8", "u"}},
      {" <NewsInfo><URLVersion>7</URLVersion><ReplyURL>u</ReplyURL>", {-1, "", "u"}},
      {"<NewsInfo></URLVersion><URLVersion>7/><replyurl>u</replyurl>", {}},
      {"<VersionInfo><NewerVersionAvailable>1/><CurrentVersion>2 \xE9</CurrentVersion>",
       {1, "2 é", ""}},
      {"<VersionInfo><NewerVersionAvailable>0/><CurrentVersion>2</CurrentVersion>", {0, "", ""}},
      {"", {}},
  };
  for (const auto& [text, expected] : cases) {
    const UpdateReply reply = ParseUpdateReply(text);
    EXPECT_EQ(std::tie(reply.version, reply.version_text, reply.url),
              std::tie(expected.version, expected.version_text, expected.url))
        << text;
  }
}

class HelpMenu : public testing::Test {
 protected:
  static constexpr char kNewsPath[] = "/update/news/query_url.cgi";
  static constexpr char kUpdatePath[] = "/update/version/query_url.cgi";

  HelpMenu() {
    // Takes any free port, so it must come before the first call of Address, which puts that port
    // into the URL.
    server_.listen(QHostAddress::LocalHost);
    QObject::connect(&server_, &QTcpServer::newConnection, [this] {
      QTcpSocket* const socket = server_.nextPendingConnection();
      QObject::connect(socket, &QTcpSocket::readyRead, [=, this] { Reply(*socket); });
    });
    GetSettings().SetString("UpdateServer", Address(""));
    // Any signal that carries an address can stand for the user's browser.
    QObject::connect(&browser_, &QTextBrowser::anchorClicked,
                     [this](const QUrl& url) { opened_.push_back(url.toString().toStdString()); });
    // Files are caught as well: a local address that slipped through would show up in the opened
    // ones instead of starting a program.
    for (const char* scheme : {"http", "file"}) {
      QDesktopServices::setUrlHandler(scheme, &browser_, "anchorClicked");
    }
  }
  // The handlers point to the browser, a member, and have to go before it does. The settings
  // outlast the fixture, so they are cleared for the next test.
  ~HelpMenu() override {
    for (const char* scheme : {"http", "file"}) QDesktopServices::unsetUrlHandler(scheme);
    for (const char* name : {"UpdateServer", "HomePage", "CheckNews", "CheckUpdates",
                             "LatestNewsVersion", "LatestUpdatesVersion"}) {
      GetSettings().SetString(name, "");
    }
  }

  std::string Address(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(server_.serverPort()) + path;
  }
  void Serve(const std::string& path, const std::string& content) {
    replies_[path] = "HTTP/1.0 200 OK\r\n\r\n" + content;
  }
  void ServeUpdate(const std::string& version, const std::string& url) {
    Serve(kUpdatePath, "<VersionInfo><NewerVersionAvailable>1/><CurrentVersion>" + version +
                           "</CurrentVersion><ReplyURL>" + url + "</ReplyURL>");
  }
  void Reply(QTcpSocket& socket) {
    // A request may come in pieces. Peeking leaves the bytes in place until the blank line that
    // ends the head has arrived.
    if (!socket.peek(socket.bytesAvailable()).endsWith("\r\n\r\n")) return;
    const QByteArray request = socket.readAll();
    requests_.push_back(request.toStdString());
    // The second word of the request line is the target; its query is cut off, so a page is found
    // whatever parameters come with it.
    const auto found = replies_.find(QUrl(request.split(' ')[1]).path().toStdString());
    std::string reply = found != replies_.end() ? found->second : "HTTP/1.0 404 Not Found\r\n\r\n";
    // The client hangs up. If the server did, a client that is held up would take that for a lost
    // request and send it again.
    const size_t head = reply.find("\r\n\r\n");
    // For "HTTP/1.0 200 OK", a blank line and "abc", the head ends at 15 of 22 characters, and 22
    // - 15 - 4 = 3 is the length. It goes in front of the blank line, where it still belongs to
    // the head.
    reply.insert(head, "\r\nContent-Length: " + std::to_string(reply.size() - head - 4));
    socket.write(QByteArray::fromStdString(reply));
  }
  // Up to the question about the update, which comes last.
  void StartUp() {
    // An old question about an update would end the wait below at once.
    prompt_.asked.clear();
    frame_.GetHelpCommands().CheckOnStartup();
    ASSERT_TRUE(WorkUntil(
        [&] { return !prompt_.asked.empty() && prompt_.asked.back().starts_with("New version"); }));
  }
  // What the News dialog comes to show.
  static bool NewsShow(const QString& words) {
    // A new dialog for each call, so that it fetches again what the server has by now.
    const CNewsDlg dialog(nullptr);
    return WorkUntil(
        [&] { return dialog.findChild<QTextBrowser*>()->toPlainText().contains(words); });
  }
  bool Run(Command command) { return frame_.GetCommands().Run(command); }

  std::map<std::string, std::string> replies_;
  std::vector<std::string> requests_;
  std::vector<std::string> opened_;
  QTcpServer server_;
  QTextBrowser browser_;
  ScriptedPrompt prompt_;
  // The frame is built from the parts and is declared after them, so that it is destroyed first.
  WindowParts parts_ = MakeQuietParts();
  CMainFrame frame_{parts_, nullptr};
};

TEST_F(HelpMenu, ContactsNobodyWithoutAServer) {
  GetSettings().SetString("UpdateServer", "");
  frame_.GetHelpCommands().CheckOnStartup();
  Run(Command::kNews);
  Run(Command::kCheckForUpdates);
  // Two rounds, so that a step queued by the first would get its turn as well.
  QApplication::processEvents();
  QApplication::processEvents();
  // The network isn't even prepared. The two messages come from the two commands, none from the
  // check at startup.
  EXPECT_EQ(frame_.findChild<QNetworkAccessManager*>(), nullptr);
  EXPECT_THAT(prompt_.told, ElementsAre(HasSubstr("No server"), HasSubstr("No server")));
  EXPECT_THAT(opened_, IsEmpty());
}

TEST_F(HelpMenu, AsksByHttpsUnlessTheSettingSaysOtherwise) {
  // A bare host gets https, a port is kept, and http is used only where it is written out. Any
  // other scheme counts as no server.
  const std::pair<const char*, const char*> cases[] = {
      {"updates.example", "https://updates.example/"},
      {"updates.example:8443", "https://updates.example:8443/"},
      {"https://updates.example", "https://updates.example/"},
      {"http://updates.example:81", "http://updates.example:81/"},
      {"ftp://updates.example", ""},
  };
  for (const auto& [setting, beginning] : cases) {
    GetSettings().SetString("UpdateServer", setting);
    EXPECT_THAT(GetUpdatePage().toString().toStdString(), testing::StartsWith(beginning));
    EXPECT_EQ(IsUpdateServerSet(), *beginning != 0) << setting;
  }
}

TEST_F(HelpMenu, OffersNewsAndUpdatesUntilTheyAreDeclined) {
  const std::string version = std::string(kProgramVersion) + "000.0";
  Serve(kNewsPath, "<NewsInfo><URLVersion>3</URLVersion>");
  ServeUpdate("2.0", Address("/installer"));
  // The news is declined, which stores version 3; the update is accepted, which stores nothing.
  prompt_.answers = {Answer::kNo, Answer::kYes};
  StartUp();
  EXPECT_THAT(prompt_.asked,
              ElementsAre("Updated news is available. View news now?",
                          "New version 2.0 is available. Download the installer now?\n\n" +
                              Address("/installer")));
  EXPECT_THAT(opened_, ElementsAre(Address("/installer")));
  // The news is asked for first, so this is its request.
  EXPECT_THAT(requests_[0], HasSubstr("Corvane Kinetra software_version=" + version + "\r\n"));

  // News 3 is no longer above the stored 3, so only the update is offered. No answer is left,
  // which declines it and stores "2.0".
  StartUp();
  EXPECT_EQ(prompt_.asked.size(), 1) << "the update again, and declined now";

  // Had the declined one been offered, its question would come before that of the older one.
  requests_.clear();
  frame_.GetHelpCommands().CheckOnStartup();
  // No question is expected this time, so the two requests are what shows that the check has run.
  ASSERT_TRUE(WorkUntil([&] { return requests_.size() == 2; }));
  // An older version, but not the declined one, so it is offered. Though the user accepts, its
  // address is no web address: he is told of it, and the number of opened ones stays at 1.
  ServeUpdate("1.0", "file:///bin/sh");
  prompt_.answers = {Answer::kYes};
  StartUp();
  EXPECT_THAT(prompt_.asked, ElementsAre(HasSubstr("version 1.0 ")));
  EXPECT_EQ(opened_.size(), 1);
  EXPECT_THAT(prompt_.told, ElementsAre(HasSubstr("file:///bin/sh")));

  Run(Command::kCheckForUpdates);
  EXPECT_EQ(opened_.back(),
            Address("/update/index.html?user_version=" + version + "&user_product=Kinetra"));
}

TEST_F(HelpMenu, TurnsACheckOffOnlyWhenThatIsConfirmed) {
  const auto is_on = [&] {
    return frame_.GetCommands().GetState(Command::kNewsCheckOnStartup).checked == true;
  };
  // The first try is answered with no and leaves the check on, the second with yes turns it off.
  prompt_.answers = {Answer::kNo, Answer::kYes};
  Run(Command::kNewsCheckOnStartup);
  EXPECT_TRUE(is_on());
  Run(Command::kNewsCheckOnStartup);
  EXPECT_FALSE(is_on());

  ServeUpdate("2.0", "");
  StartUp();
  // With the news turned off, the update is the only thing asked for.
  EXPECT_THAT(requests_, ElementsAre(HasSubstr(kUpdatePath)));
  // No answers are left, so a question here would be declined and the check would stay off.
  // Turning it on asks none.
  Run(Command::kNewsCheckOnStartup);
  EXPECT_TRUE(is_on());
}

TEST_F(HelpMenu, ShowsTheNewsElseTheHomePageAndNeverALocalFile) {
  const auto announce = [&](const std::string& url, size_t padding = 0) {
    Serve(kNewsPath, "<NewsInfo><URLVersion>5</URLVersion>" + std::string(padding, ' ') +
                         "<ReplyURL>" + url + "</ReplyURL>");
  };
  Serve("/news", "<h1>Fresh</h1>");
  Serve("/home", "Welcome");
  replies_["/moved"] = "HTTP/1.0 302 Found\r\nLocation: /news\r\n\r\n";
  replies_["/trap"] = "HTTP/1.0 302 Found\r\nLocation: file:///etc/passwd\r\n\r\n";

  // A local file is no news, and no home page is set to fall back on.
  announce("file:///etc/passwd");
  EXPECT_TRUE(NewsShow("There is no news."));
  GetSettings().SetString("HomePage", Address("/home"));
  // The 4096 blanks push the address so far back that the reply isn't used. The home page appears
  // instead, and the news doesn't count as seen.
  announce(Address("/news"), 4096);
  EXPECT_TRUE(NewsShow("Welcome"));
  EXPECT_EQ(GetStoredNewsVersion(), 0);

  // A redirect within the web is followed, and showing the news stores its version. One that leads
  // to a local file ends with a message instead.
  announce(Address("/moved"));
  EXPECT_TRUE(NewsShow("Fresh"));
  EXPECT_EQ(GetStoredNewsVersion(), 5);
  announce(Address("/trap"));
  EXPECT_TRUE(NewsShow("could not be fetched"));
}

TEST_F(HelpMenu, ShowsOnlyThePicturesOfTheNewsThatComeFromTheWeb) {
  const TestFolder folder;
  QImage picture(100, 100, QImage::Format_RGB32);
  // Red stands for the local picture and green for the one from the server, so one look at the
  // colours tells which were loaded.
  picture.fill(Qt::red);
  ASSERT_TRUE(picture.save(ToQt(folder / "local.png")));
  picture.fill(Qt::green);
  QBuffer png;
  picture.save(&png, "PNG");
  Serve("/web.png", png.data().toStdString());
  // The local picture is named twice, as a file address and as a bare path. "web.png" is relative
  // and has to be resolved against the address of the page.
  Serve("/home", "<img src='file://" + folder / "local.png" + "'><img src='" +
                     folder / "local.png" + "'><img src='web.png'>");
  GetSettings().SetString("HomePage", Address("/home"));

  CNewsDlg dialog(nullptr);
  dialog.show();
  const auto shows = [&](QColor colour) {
    const QImage shown = dialog.grab().toImage();
    // Steps of 10 can't miss a picture that is 100 pixels wide, provided that row 70 crosses it.
    for (int x = 0; x < shown.width(); x += 10) {
      if (shown.pixelColor(x, 70) == colour) return true;
    }
    return false;
  };
  // Waits for green first: before the page has loaded, the absence of red would prove nothing.
  EXPECT_TRUE(WorkUntil([&] { return shows(Qt::green); }));
  EXPECT_FALSE(shows(Qt::red));
}

TEST_F(HelpMenu, LinksTheAboutBoxOnlyToAHomePageOnTheWeb) {
  GetSettings().SetString("HomePage", "file:///bin/sh");
  EXPECT_EQ(CAboutDlg(nullptr).findChild<QLabel*>("HomePage"), nullptr);

  GetSettings().SetString("HomePage", Address("/home"));
  // Must be set up before the command, which blocks until the dialog is closed.
  InNextDialog([&](QWidget* about) {
    // Pressing and releasing at one point is a click. On the link it leaves the dialog open; the
    // next one, beside it, closes the dialog and lets the command return.
    DragMouse(about->findChild<QLabel*>("HomePage"), {2, 2}, {2, 2});
    EXPECT_TRUE(about->isVisible());
    DragMouse(about, {2, 2}, {2, 2});
  });
  Run(Command::kAbout);
  EXPECT_THAT(opened_, ElementsAre(Address("/home")));
}

}  // namespace
