#pragma once

#include <QUrl>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

class QObject;

// What the program asks its maker's server. That is named by the setting "UpdateServer": a host,
// with a port unless it has the usual one. It is asked by https, or by http when the setting begins
// with "http://". While none is set, nobody is contacted.

struct UpdateReply {
  int version = -1;  // of the news; or, other than 0, that there is a newer program
  std::string version_text;
  std::string url;  // of the news page or the installer
};

// Whatever the bytes don't say stays as above.
UpdateReply ParseUpdateReply(std::string_view bytes);

// They return at once, see FetchWebPage. `done` gets nothing when the server doesn't answer.
using UpdateQueryDone = std::function<void(const std::optional<UpdateReply>&)>;
void QueryNews(QObject* owner, UpdateQueryDone done);
void QueryUpdate(QObject* owner, UpdateQueryDone done);

bool IsUpdateServerSet();
// Where a browser is told about newer versions.
QUrl GetUpdatePage();
// The setting "HomePage"; empty unless it is a web address.
QUrl GetHomePage();
std::string GetUserAgent();

// The newest news that the operator has seen or declined.
int GetStoredNewsVersion();
void StoreNewsVersion(int version);
