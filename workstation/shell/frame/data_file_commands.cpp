/*
 * Puts dialogs behind the questions that DataCommands asks, and gives the hub the handlers for
 * opening and saving data. A data kind becomes a list of file filters, the prompt shows them, and
 * the user's choice goes back to the caller. When a file dialog is given up, opening yields an
 * empty list, and saving yields false with the caller's kind and texts untouched.
 */
#include "workstation/shell/frame/data_file_commands.h"

#include "workstation/ui/command_hub.h"
#include "workstation/ui/prompt.h"

namespace {

// One for the kind, or one for each that it stands for.
std::vector<FileFilter> DataFileFilters(DataKind kind) {
  std::vector<FileFilter> filters;
  if (kind == DataKind::kAny) {
    // One filter per kind in the order of kFileKinds, on which ChooseFileToSave relies. Each kind
    // in that list must have a filter, since the result is dereferenced.
    for (const DataKind each : DataCommands::kFileKinds) filters.push_back(*DataFileFilter(each));
    return filters;
  }
  if (kind == DataKind::kSceneVideo) filters.push_back(*DataFileFilter(DataKind::kGrayscaleTake));
  filters.push_back(DataFileFilter(kind).value_or(AllFilesFilter()));
  return filters;
}

}  // namespace

void DataFileCommands::HandleCommands(CommandHub& commands, std::function<bool()> may_open) {
  // The function is kept by the callback and asked anew whenever the command's state is wanted.
  commands.Handle(
      Command::kOpenData, [this] { OpenData(DataKind::kAny); },
      [may_open](CommandState& state) { state.enabled = may_open(); });
  commands.Handle(
      Command::kSaveData, [this] { SaveData(DataKind::kAny, -1, false); },
      [](CommandState& state) { state.enabled = IsAnythingToSave(); });
}

bool DataFileCommands::Confirm(const std::string& question) {
  return GetPrompt().Confirm(question);
}

std::vector<std::string> DataFileCommands::ChooseFilesToOpen(DataKind kind) {
  FileRequest request{.purpose = FileRequest::Purpose::kOpenSeveral,
                      .title = "Open Data",
                      .filters = DataFileFilters(kind),
                      .panel = FilePanel::kTitleAndComments};
  if (kind == DataKind::kAny) {
    FileFilter all{"All Supported Formats (*.cal,*.pt2,*.pt3,*.skl,*.rgb,*.fct)", {}};
    // Takes the first extension of each filter, so every filter needs at least one. The label
    // above is written by hand and doesn't follow kFileKinds.
    for (const FileFilter& each : request.filters) all.extensions.push_back(each.extensions[0]);
    request.filters.insert(request.filters.begin(), all);
  }
  if (!GetPrompt().ChooseFile(request)) return {};
  return request.paths;
}

bool DataFileCommands::ChooseFileToSave(DataKind& kind, ItemTexts& texts) {
  FileRequest request{.purpose = FileRequest::Purpose::kSave,
                      .title = "Save Data",
                      .path = texts.path,
                      .filters = DataFileFilters(kind),
                      .name_decides_kind = kind == DataKind::kAny,
                      .panel = FilePanel::kTitleAndComments,
                      .options = {.title = texts.title, .comments = texts.comments}};
  if (!GetPrompt().ChooseFile(request)) return false;
  // For kAny the filters match kFileKinds one for one, so filter 2 means kFileKinds[2]. The entry
  // for all formats would shift this by one, which is why only opening adds it. Any other kind
  // stays as the caller gave it.
  if (kind == DataKind::kAny) kind = kFileKinds[request.filter];
  texts = {request.path, request.options.title, request.options.comments};
  return true;
}

std::optional<std::string> DataFileCommands::ChooseItem(const std::string& question,
                                                        const std::vector<std::string>& items,
                                                        const std::string& proposed) {
  return GetPrompt().ChooseItem(question, items, proposed);
}
