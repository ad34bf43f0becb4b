#pragma once

#include <functional>

#include "workstation/ui/form.h"

// Shows how long work gets on. While it is open, no other window takes a command.
class ProgressDialog : public Form {
 public:
  static constexpr int kText = 1477;
  static constexpr int kBar = 1416;
  static constexpr int kCancel = 1417;

  // The function is called for "Cancel", Escape and the close box. The window goes afterwards. What
  // can't be cancelled has none, and no such button.
  ProgressDialog(QString title, std::function<void()> cancel);

  // These do nothing without a window. The range is 0 to 100 at first.
  void SetText(const QString& text) { SetItemText(kText, text); }
  void SetRange(int lowest, int highest);
  void SetPosition(int position);

 private:
  void Build(FormRows& rows) override;
  void OnInitDialog() override;
  void OnCancel() override {
    if (cancel_) cancel_();
  }

  const std::function<void()> cancel_;
};
