#pragma once

#include <QDialog>

class QUrl;

// Shows the news page that the server names, else the product's home page. It is there at once,
// and fills when they have answered. Links lead to the user's browser.
class CNewsDlg : public QDialog {
 public:
  explicit CNewsDlg(QWidget* parent);

 private:
  class Browser;

  void ShowPage(const QUrl& address);

  Browser* const browser_;
};
