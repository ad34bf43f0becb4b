/*
 * Paints an SVG resource on a rounded panel, parsing it once in the constructor and scaling it to
 * the widget at each paint.
 */
#include "workstation/wizards/frame/drawing.h"

#include <QPainter>

#include "workstation/base/resources.h"
#include "workstation/ui/theme.h"

WizardDrawing::WizardDrawing(std::string_view resource) {
  const std::string_view bytes = FindResource(resource);
  renderer_.load(QByteArray(bytes.data(), std::ssize(bytes)));
  renderer_.setAspectRatioMode(Qt::KeepAspectRatio);
}

void WizardDrawing::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  // Without this the panel would get an outline.
  painter.setPen(Qt::NoPen);
  painter.setBrush(Theme::kWell);
  painter.drawRoundedRect(rect(), Theme::kCorner, Theme::kCorner);
  renderer_.render(&painter, rect());
}
