/*
 * A dialog that first shows a waiting text, then asks the update server for the news and shows the
 * page named in the reply, or the home page when no web address came back. Each request names the
 * dialog or its browser as the owner, so an answer that comes after that one has ended is dropped.
 * The page's text doesn't wait for its pictures: each starts as a transparent pixel and is put in
 * place when its own fetch ends.
 */
#include "workstation/shell/news/news_dialog.h"

#include <QBoxLayout>
#include <QDialogButtonBox>
#include <QImage>
#include <QStringDecoder>
#include <QTextBrowser>
#include <set>

#include "workstation/shell/news/update_queries.h"
#include "workstation/shell/news/web.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"

namespace {

constexpr int kLargestNewsFile = 4 << 20;  // bytes

}  // namespace

// Shows a page from a server, with its pictures from the web and nothing from this machine.
class CNewsDlg::Browser : public QTextBrowser {
 public:
  Browser() {
    setObjectName("1498");
    setAccessibleName("News");
    setOpenLinks(false);
    document()->setDocumentMargin(Theme::kPanelMargin);
    connect(this, &QTextBrowser::anchorClicked, this, [this](const QUrl& link) {
      if (link.toString().startsWith('#')) return scrollToAnchor(link.fragment());
      OpenWebAddress(address_.resolved(link));
    });
  }

  void Show(const WebPage& page) {
    // Set before the HTML, since showing that asks loadResource() for pictures, and their relative
    // names are resolved against this address.
    address_ = page.address;
    // Bytes that don't declare an encoding known to Qt are read as UTF-8.
    const auto encoding = QStringDecoder::encodingForHtml(page.content);
    setHtml(QStringDecoder(encoding.value_or(QStringDecoder::Utf8))(page.content));
  }

  // Qt looks on the disk for whatever gets no answer here, so everything gets one.
  QVariant loadResource(int type, const QUrl& name) override {
    if (type != QTextDocument::ImageResource) return QString(" ");
    QImage nothing(1, 1, QImage::Format_ARGB32);
    nothing.fill(Qt::transparent);
    // Qt can ask for the same picture again at a later layout. The name is kept from the first
    // time on, so even a fetch that failed isn't repeated.
    if (asked_for_.insert(name).second) FetchPicture(name);
    return nothing;
  }

 private:
  void FetchPicture(const QUrl& name) {
    FetchWebPage({address_.resolved(name), GetUserAgent(), kLargestNewsFile}, this,
                 [this, name](const std::optional<WebPage>& file) {
                   // Not every format: a drawing could name local files in its turn.
                   for (const char* const format : {"PNG", "JPEG", "GIF"}) {
                     // A failed fetch is read as no bytes, which fit none of the formats, so the
                     // transparent pixel stays.
                     const QImage picture = QImage::fromData(file ? file->content : "", format);
                     if (picture.isNull()) continue;
                     document()->addResource(QTextDocument::ImageResource, name, picture);
                     // The picture is seldom as large as the pixel it replaces, so the whole text
                     // is laid out again.
                     document()->markContentsDirty(0, document()->characterCount());
                   }
                 });
  }

  QUrl address_;
  std::set<QUrl> asked_for_;
};

CNewsDlg::CNewsDlg(QWidget* parent) : QDialog(parent), browser_(new Browser) {
  constexpr QSize kSize{640, 480};
  setObjectName("346");
  setWindowTitle("News");
  resize(kSize);
  auto* const buttons = new QDialogButtonBox(QDialogButtonBox::Ok);
  buttons->setCenterButtons(true);
  connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
  auto* const layout = new QVBoxLayout(this);
  layout->addWidget(browser_);
  layout->addWidget(buttons);

  browser_->setPlainText("Asking for news...");
  QueryNews(this, [this](const std::optional<UpdateReply>& reply) {
    const QUrl news(ToQt(reply ? reply->url : ""));
    // Without a reply the address is empty and ends here, so below this line `reply` has a value.
    if (!IsWebAddress(news)) return ShowPage(GetHomePage());
    // The version is still -1 when the reply gave no readable number; the stored one is then kept.
    if (reply->version >= 0) StoreNewsVersion(reply->version);
    ShowPage(news);
  });
}

void CNewsDlg::ShowPage(const QUrl& address) {
  if (address.isEmpty()) return browser_->setPlainText("There is no news.");
  FetchWebPage(
      {address, GetUserAgent(), kLargestNewsFile}, this,
      [this, address](const std::optional<WebPage>& page) {
        if (page) return browser_->Show(*page);
        browser_->setPlainText("The page " + address.toDisplayString() + " could not be fetched.");
      });
}
