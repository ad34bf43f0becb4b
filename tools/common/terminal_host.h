#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "workstation/doors/host.h"

// Stands in front of the workstation in the terminal.
class TerminalHost : public Host {
 public:
  TerminalHost() { SetHost(this); }
  ~TerminalHost() override { SetHost(nullptr); }

  void ShowMessage(const std::string& text) override;
  void PostMessage(HostMessage message, int first, int second) override;
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>& codecs,
                                              std::string_view preferred) override;

  // Whether the user was told of anything.
  bool HasShownMessages() const { return has_shown_messages_; }

 private:
  bool has_shown_messages_ = false;
};
