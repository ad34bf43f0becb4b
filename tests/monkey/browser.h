#pragma once

#include <QDesktopServices>
#include <QObject>
#include <QUrl>
#include <cstdio>

// Takes the pages and folders that the program wants to show elsewhere.
class Browser : public QObject {
  Q_OBJECT

 public:
  Browser() {
    for (const char* const scheme : kSchemes) QDesktopServices::setUrlHandler(scheme, this, "Show");
  }
  ~Browser() override {
    for (const char* const scheme : kSchemes) QDesktopServices::unsetUrlHandler(scheme);
  }
  Q_INVOKABLE void Show(const QUrl& address) {
    std::printf("  would show %s\n", qUtf8Printable(address.toString()));
  }

 private:
  static constexpr const char* kSchemes[] = {"http", "https", "file"};
};
