/*
 * Prints messages to stderr and remembers that it did, acts on kSynchronised alone and at once on
 * the caller's thread, and answers a codec choice with none.
 */
#include "tools/common/terminal_host.h"

#include <cstdio>

#include "workstation/reconstruction/reconstruction_settings.h"

void TerminalHost::ShowMessage(const std::string& text) {
  std::fprintf(stderr, "%s\n", text.c_str());
  has_shown_messages_ = true;
}

void TerminalHost::PostMessage(HostMessage message, int first, int /*second*/) {
  if (message == HostMessage::kSynchronised) SetSynchronisationState(first);
}

std::optional<std::string> TerminalHost::ChooseVideoCodec(
    const std::vector<std::string>& /*codecs*/, std::string_view /*preferred*/) {
  return {};
}
