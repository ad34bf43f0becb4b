#pragma once

#include <QSvgRenderer>
#include <QWidget>
#include <string_view>

// An SVG among the resources, as large as its room allows and in its own proportions.
class WizardDrawing : public QWidget {
 public:
  explicit WizardDrawing(std::string_view resource);

  QSize sizeHint() const override { return renderer_.defaultSize(); }

 private:
  void paintEvent(QPaintEvent* event) override;

  QSvgRenderer renderer_;
};
