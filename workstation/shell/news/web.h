#pragma once

#include <QByteArray>
#include <QUrl>
#include <functional>
#include <optional>
#include <string>

class QObject;

// All that the program does on the web. Addresses come from settings and from servers, so nothing
// but http and https is ever fetched or opened.

bool IsWebAddress(const QUrl& address);

// In the user's browser. False, with a message, for any other address and when no browser starts.
bool OpenWebAddress(const QUrl& address);

struct WebRequest {
  QUrl address;
  std::string user_agent;
  int most_bytes = 0;  // what comes after them is cut off
};

struct WebPage {
  QUrl address;  // after redirections
  QByteArray content;
};

// Returns at once. Within ten seconds `done` gets the page, or nothing when there is none; it isn't
// called when the owner has ended, which also ends the request.
void FetchWebPage(const WebRequest& request, QObject* owner,
                  std::function<void(const std::optional<WebPage>&)> done);
