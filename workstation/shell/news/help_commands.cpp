/*
 * Connects the help commands to their dialogs and web pages, and runs the check at startup as a
 * chain: first the news, then the updates. A reply worth showing is posted to the host, and the
 * question is asked when that message comes back. Declined versions are kept in the settings, so
 * the same one isn't offered again.
 */
#include "workstation/shell/news/help_commands.h"

#include "workstation/base/settings.h"
#include "workstation/shell/news/about_dialog.h"
#include "workstation/shell/news/news_dialog.h"
#include "workstation/shell/news/web.h"
#include "workstation/ui/command_hub.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"

namespace {

struct StartupOption {
  Command command;
  const char* setting;
  const char* warning;  // before it is turned off

  // A setting that was never stored counts as on.
  bool IsOn() const { return GetSettings().GetInt(setting, 1) != 0; }
};

constexpr StartupOption kNewsOption{
    Command::kNewsCheckOnStartup, "CheckNews",
    "If you disable news checks you will not receive notifications of important software updates "
    "or other specials.\n\nAre you sure you want to disable news checking?"};
constexpr StartupOption kUpdatesOption{
    Command::kUpdatesCheckOnStartup, "CheckUpdates",
    "If you disable updates checks you will not receive notifications of software updates.\n\n"
    "Are you sure you want to disable updates checking?"};

constexpr std::string_view kDeclinedVersionSetting = "LatestUpdatesVersion";

// Only for what the user asks for himself. The check at startup doesn't come through here and so
// stays silent without a server.
bool RequireUpdateServer() {
  if (IsUpdateServerSet()) return true;
  GetPrompt().Tell(
      "No server for news and updates is set. Its host name belongs in the setting "
      "\"UpdateServer\".");
  return false;
}

}  // namespace

HelpCommands::HelpCommands(QWidget* window, CommandHub& commands)
    : QObject(window), window_(window) {
  commands.Handle(Command::kNews, [this] { ShowNews(); });
  commands.Handle(Command::kCheckForUpdates, [] {
    if (RequireUpdateServer()) OpenWebAddress(GetUpdatePage());
  });
  commands.Handle(Command::kAbout, [window] { CAboutDlg(window).exec(); });
  HandleStartupOptions(commands);
}

void HelpCommands::HandleStartupOptions(CommandHub& commands) {
  for (const StartupOption& option : {kNewsOption, kUpdatesOption}) {
    // Takes a copy of the option, because the list in the loop is gone long before the command is
    // run.
    const auto toggle = [option] {
      // Only turning a check off needs a confirmation, with no as the default answer.
      if (option.IsOn() && !GetPrompt().Confirm(option.warning, Answer::kNo)) return;
      GetSettings().SetInt(option.setting, option.IsOn() ? 0 : 1);
    };
    commands.Handle(option.command, toggle,
                    [option](CommandState& state) { state.checked = option.IsOn(); });
  }
}

void HelpCommands::CheckOnStartup() {
  if (!kNewsOption.IsOn()) return CheckUpdates();
  // The updates are asked for only after the news reply, even a failed one, so the two questions
  // keep their order.
  QueryNews(this, [this](const std::optional<UpdateReply>& news) {
    // With 3 stored, 3 is no longer offered but 4 is.
    if (news && news->version > GetStoredNewsVersion()) {
      GetHost().PostMessage(HostMessage::kNewsAvailable, news->version);
    }
    CheckUpdates();
  });
}

void HelpCommands::CheckUpdates() {
  if (!kUpdatesOption.IsOn()) return;
  QueryUpdate(this, [this](const std::optional<UpdateReply>& update) {
    if (!update || update->version_text.empty()) return;
    // Compares for equality, not for order: after "2.0" was declined, "1.0" is still offered.
    if (update->version_text == GetSettings().GetString(kDeclinedVersionSetting, "")) return;
    // Must be kept before the message is posted, since that carries no data and its handler reads
    // this.
    update_ = *update;
    GetHost().PostMessage(HostMessage::kUpdateAvailable);
  });
}

void HelpCommands::OnNewsAvailable(int version) {
  if (GetPrompt().Confirm("Updated news is available. View news now?")) {
    ShowNews();
  } else {
    StoreNewsVersion(version);
  }
}

void HelpCommands::OnUpdateAvailable() {
  if (update_.version_text.empty()) return;
  const QUrl address(ToQt(update_.url));
  // The question leaves out a user name or password in the address; the address that is opened
  // keeps them.
  if (GetPrompt().Confirm("New version " + update_.version_text +
                          " is available. Download the installer now?\n\n" +
                          address.toDisplayString(QUrl::RemoveUserInfo).toStdString())) {
    OpenWebAddress(address);
  } else {
    GetSettings().SetString(kDeclinedVersionSetting, update_.version_text);
  }
}

void HelpCommands::ShowNews() {
  if (RequireUpdateServer()) CNewsDlg(window_).exec();
}
