/*
 * Opens web addresses in the user's browser and fetches pages within limits of time and size. A
 * fetch runs on a network manager that is a child of the owner, and the owner is also the receiver
 * of the reply's signals, so both end with it. Whatever the outcome, time running out and a
 * refused address included, it reaches `done` through the one queued call in `deliver`.
 */
#include "workstation/shell/news/web.h"

#include <QDesktopServices>
#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QTimer>
#include <chrono>
#include <memory>

#include "workstation/ui/prompt.h"

namespace {

QNetworkAccessManager& NetworkOf(QObject* owner) {
  // Only direct children count. A manager found deeper down would belong to some child, and would
  // end with that child while the owner still needs it.
  auto* const network = owner->findChild<QNetworkAccessManager*>({}, Qt::FindDirectChildrenOnly);
  return network != nullptr ? *network : *new QNetworkAccessManager(owner);
}

}  // namespace

bool IsWebAddress(const QUrl& address) {
  return address.isValid() && !address.host().isEmpty() &&
         (address.scheme() == "http" || address.scheme() == "https");
}

bool OpenWebAddress(const QUrl& address) {
  const std::string quoted = ('"' + address.toDisplayString() + '"').toStdString();
  if (!IsWebAddress(address)) {
    GetPrompt().Tell(quoted + " isn't the address of a web page, so it wasn't opened.");
    return false;
  }
  if (QDesktopServices::openUrl(address)) return true;
  GetPrompt().Tell("No web browser could be started for " + quoted + ".");
  return false;
}

void FetchWebPage(const WebRequest& request, QObject* owner,
                  std::function<void(const std::optional<WebPage>&)> done) {
  constexpr std::chrono::seconds kPatience{10};
  // Never from within a call of the reply: whoever gets it may run a dialog, or end the owner.
  const auto deliver = [owner, done](const std::optional<WebPage>& page) {
    QMetaObject::invokeMethod(
        owner, [done, page] { done(page); }, Qt::QueuedConnection);
  };
  if (!IsWebAddress(request.address)) return deliver({});

  QNetworkRequest get(request.address);
  get.setHeader(QNetworkRequest::UserAgentHeader, QByteArray::fromStdString(request.user_agent));
  // With this policy Qt waits at each redirection until redirectAllowed() is emitted, which gives
  // the handler below its say.
  get.setAttribute(QNetworkRequest::RedirectPolicyAttribute,
                   QNetworkRequest::UserVerifiedRedirectPolicy);
  QNetworkReply* const reply = NetworkOf(owner).get(get);
  // One timer covers the whole fetch, redirections included. abort() makes the reply emit
  // finished(), so running out of time needs no handler of its own. The timer is void once the
  // reply is deleted.
  QTimer::singleShot(kPatience, reply, &QNetworkReply::abort);
  QObject::connect(reply, &QNetworkReply::redirected, owner, [reply](const QUrl& target) {
    const QUrl next = reply->url().resolved(target);
    const bool loses_protection = reply->url().scheme() == "https" && next.scheme() != "https";
    IsWebAddress(next) && !loses_protection ? Q_EMIT reply->redirectAllowed() : reply->abort();
  });

  // The handlers run after this function has returned, so they share the bytes through a pointer
  // and copy the limit out of `request`.
  const auto content = std::make_shared<QByteArray>();
  const auto is_full = [content, most = request.most_bytes] { return content->size() >= most; };
  QObject::connect(reply, &QNetworkReply::readyRead, owner, [=, most = request.most_bytes] {
    // Reads no more than there is room for: with a limit of 10 and 8 bytes held, 2.
    content->append(reply->read(most - content->size()));
    if (is_full()) reply->abort();
  });
  QObject::connect(reply, &QNetworkReply::finished, owner, [=] {
    constexpr int kStatusOk = 200;
    // Reaching the limit aborts the reply, which leaves an error on it. is_full() tells that cut
    // from a real failure, so the bytes up to the limit count as the page.
    const bool is_there = reply->attribute(QNetworkRequest::HttpStatusCodeAttribute) == kStatusOk &&
                          (is_full() || reply->error() == QNetworkReply::NoError);
    deliver(is_there ? std::optional(WebPage{reply->url(), *content}) : std::nullopt);
    reply->deleteLater();
  });
}
