/*
 * Puts the program's questions to the update server and reads what it answers. OnUpdateServer()
 * builds the address from the setting, AskUpdateServer() fetches it, and ParseUpdateReply() turns
 * the bytes into the reply that the caller's `done` gets. A setting that gives no web address
 * needs no path of its own: the empty address is refused by FetchWebPage(), and `done` gets
 * nothing, just as when the server is silent.
 */
#include "workstation/shell/news/update_queries.h"

#include <QString>
#include <charconv>

#include "workstation/base/program_version.h"
#include "workstation/base/settings.h"
#include "workstation/base/text.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/doors/doc.h"
#include "workstation/shell/news/web.h"
#include "workstation/ui/qt_text.h"

namespace {

const std::string kVersionText = std::string(kProgramVersion) + "000";
// Built from the constant above, so it has to stay below it: constants of one file are initialized
// in their order. A program version of 4.5 would give 4.5000 there and 4.5000.0 here.
const std::string kVersionInFourParts = kVersionText + ".0";
constexpr int kLongestReply = 4096;  // bytes
constexpr std::string_view kNewsVersionSetting = "LatestNewsVersion";

// Replies only look like XML: an element may end with "/>", and an address keeps its bare "&".
std::optional<std::string> FindReplyElement(const std::string& text, const std::string& name) {
  const std::string opening = "<" + name + ">";
  const size_t tag = text.find(opening);
  if (tag == std::string::npos) return {};
  const size_t begin = tag + opening.size();
  // Searched from the start of the text, so a closing tag ahead of the opening one can be found.
  // Then `end` is less than `begin`, and the check below prevents a length that wraps around. For
  // URLVersion, both "<URLVersion>12</URLVersion>" and "<URLVersion>12/>" give "12".
  size_t end = text.find("</" + name + ">");
  if (end == std::string::npos) end = text.find("/>", begin);
  if (end == std::string::npos || end < begin) return {};
  return text.substr(begin, end - begin);
}

std::string TrimReplyText(const std::string& text) { return ToQt(text).trimmed().toStdString(); }

void ReadReplyNumber(const std::optional<std::string>& element, int& number) {
  const std::string text = TrimReplyText(element.value_or(""));
  // std::from_chars takes no plus sign, so one is skipped: "+7" gives 7. Without digits, or with a
  // number too large for an int, it leaves `number` as the caller set it.
  std::from_chars(text.data() + text.starts_with('+'), text.data() + text.size(), number);
}

QUrl OnUpdateServer(const std::string& path, const std::string& query) {
  std::string server = GetSettings().GetString("UpdateServer", "");
  // Somebody on the way could answer in the server's place, unless the connection is encrypted.
  if (server.find("://") == std::string::npos) server.insert(0, "https://");
  QUrl address(ToQt(server), QUrl::StrictMode);
  if (!IsWebAddress(address)) return {};
  // Path and query replace those that the setting may contain; its scheme, host and port stay.
  address.setPath(ToQt(path));
  address.setQuery(ToQt(query));
  return address;
}

void AskUpdateServer(const QUrl& address, const std::string& version, QObject* owner,
                     UpdateQueryDone done) {
  FetchWebPage(
      {address, GetUserAgent() + " software_version=" + version, kLongestReply}, owner,
      [done = std::move(done)](const std::optional<WebPage>& page) {
        // Only a failed fetch gives nothing. A page that can't be understood still gives a reply,
        // with the defaults of UpdateReply.
        done(page ? std::optional(ParseUpdateReply(page->content.toStdString())) : std::nullopt);
      });
}

}  // namespace

UpdateReply ParseUpdateReply(std::string_view bytes) {
  const std::string text = Windows1252ToUtf8(bytes);
  UpdateReply reply;
  // The tag is compared without its ">", so it may have attributes. It must be the very first
  // thing in the text.
  if (text.starts_with("<NewsInfo")) {
    reply.version_text = FindReplyElement(text, "URLVersion").value_or("");
    ReadReplyNumber(reply.version_text, reply.version);
  } else if (text.starts_with("<VersionInfo")) {
    ReadReplyNumber(FindReplyElement(text, "NewerVersionAvailable"), reply.version);
    // An unreadable number stays -1, which also passes, so only an explicit 0 leaves the version
    // text empty.
    if (reply.version != 0) {
      reply.version_text = FindReplyElement(text, "CurrentVersion").value_or("");
    }
  }
  reply.url = TrimReplyText(FindReplyElement(text, "ReplyURL").value_or(""));
  return reply;
}

void QueryNews(QObject* owner, UpdateQueryDone done) {
  const auto camera = DocGetCamera(0, SceneItemType::kLumoraCam);
  const std::string query = Format(
      "camera_serial=%d&software_version=%s&software_type=Kinetra&camera_count=%d&"
      "operating_system=unknown_64",
      camera != nullptr ? camera->GetId() : 0, kVersionInFourParts.c_str(),
      DocGetCameraCount(SceneItemType::kLumoraCam));
  AskUpdateServer(OnUpdateServer("/update/news/query_url.cgi", query), kVersionInFourParts, owner,
                  std::move(done));
}

void QueryUpdate(QObject* owner, UpdateQueryDone done) {
  AskUpdateServer(OnUpdateServer("/update/version/query_url.cgi",
                                 "software_type=Kinetra&software_version=" + kVersionText),
                  kVersionText, owner, std::move(done));
}

bool IsUpdateServerSet() { return !GetUpdatePage().isEmpty(); }

QUrl GetUpdatePage() {
  return OnUpdateServer("/update/index.html",
                        "user_version=" + kVersionInFourParts + "&user_product=Kinetra");
}

QUrl GetHomePage() {
  // Unlike "UpdateServer", this setting gets no scheme added, so a bare host name counts as no
  // home page.
  const QUrl address(ToQt(GetSettings().GetString("HomePage", "")));
  return IsWebAddress(address) ? address : QUrl();
}

std::string GetUserAgent() { return "Corvane Kinetra"; }

int GetStoredNewsVersion() { return GetSettings().GetInt(kNewsVersionSetting, 0); }
void StoreNewsVersion(int version) { GetSettings().SetInt(kNewsVersionSetting, version); }
