/*
 * Draws icons from SVG resources in a colour chosen when they are requested. An icon holds a file
 * path and a colour; its engine renders a picture for the size and mode needed and shares it
 * through Qt's pixmap cache.
 */
#include "workstation/ui/icons.h"

#include <QFile>
#include <QIconEngine>
#include <QPainter>
#include <QPixmap>
#include <QPixmapCache>
#include <QSvgRenderer>

#include "workstation/base/log.h"
#include "workstation/ui/theme.h"

namespace {

class TintedIconEngine : public QIconEngine {
 public:
  TintedIconEngine(QString file, const QColor& colour) : file_(std::move(file)), colour_(colour) {}

  QIconEngine* clone() const override { return new TintedIconEngine(file_, colour_); }

  void paint(QPainter* painter, const QRect& area, QIcon::Mode mode, QIcon::State state) override {
    // The area is in logical pixels: 16x16 on a screen with a ratio of 2 needs a 32x32 picture to
    // stay sharp.
    const QSize size = area.size() * painter->device()->devicePixelRatioF();
    painter->drawPixmap(area, pixmap(size, mode, state));
  }

  QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State) override {
    const QString colour = (mode == QIcon::Disabled ? Theme::kDisabled : colour_).name();
    // The key names everything the picture depends on. Another property that affects drawing must
    // be added here, or icons would get each other's pictures.
    const QString key =
        QString("%1 %2 %3x%4").arg(file_, colour).arg(size.width()).arg(size.height());
    QPixmap picture;
    if (size.isEmpty() || QPixmapCache::find(key, &picture)) return picture;

    QFile file(file_);
    if (!file.open(QIODevice::ReadOnly)) return picture;
    // The colour is put into the SVG's text before parsing, so parts drawn with other colours keep
    // them.
    QSvgRenderer drawing(file.readAll().replace("currentColor", colour.toLatin1()));
    drawing.setAspectRatioMode(Qt::KeepAspectRatio);
    picture = QPixmap(size);
    picture.fill(Qt::transparent);
    {
      QPainter painter(&picture);
      drawing.render(&painter);
    }
    QPixmapCache::insert(key, picture);
    return picture;
  }

 private:
  const QString file_;
  const QColor colour_;
};

}  // namespace

QIcon ThemeIcon(const QString& name, const QColor& colour) {
  // Naming them makes the linker take them out of the library.
  Q_INIT_RESOURCE(own_icons);
  Q_INIT_RESOURCE(bootstrap_icons);
  // The first folder that has the file wins, so an own icon hides a Bootstrap one of the same
  // name.
  for (const char* const folder : {":/icons/own/", ":/icons/bootstrap/"}) {
    const QString file = folder + name + ".svg";
    if (!QFile::exists(file)) continue;
    return QIcon(new TintedIconEngine(file, colour.isValid() ? colour : Theme::kText));
  }
  LogWarning("There is no icon \"%s\".", qUtf8Printable(name));
  return {};
}

QIcon ProgramIcon() {
  // Window managers are given pictures of fixed sizes.
  const QIcon drawing = ThemeIcon("program");
  QIcon icon;
  for (const int size : {16, 32, 48, 128}) icon.addPixmap(drawing.pixmap(size));
  return icon;
}
