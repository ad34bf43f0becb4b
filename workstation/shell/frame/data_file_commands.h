#pragma once

#include <functional>

#include "workstation/document/items/data_commands.h"

class CommandHub;

// The data commands with their dialogs, and the two of them that the File menu has.
class DataFileCommands : public DataCommands {
 public:
  // "Open Data" is enabled while the function says so.
  void HandleCommands(CommandHub& commands, std::function<bool()> may_open);

 private:
  bool Confirm(const std::string& question) override;
  std::vector<std::string> ChooseFilesToOpen(DataKind kind) override;
  bool ChooseFileToSave(DataKind& kind, ItemTexts& texts) override;
  std::optional<std::string> ChooseItem(const std::string& question,
                                        const std::vector<std::string>& items,
                                        const std::string& proposed) override;
};
