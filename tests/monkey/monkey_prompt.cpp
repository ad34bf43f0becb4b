/*
 * Answers the program's requests for files so that a random run stays within one folder. One
 * request in four goes to the real dialog, whose answer counts only if each path lies in the
 * folder; the others get a path made from a number or picked from the files present.
 */
#include "tests/monkey/monkey_prompt.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>

namespace fs = std::filesystem;

std::vector<std::string> FindFiles(const std::string& folder,
                                   const std::vector<std::string>& extensions) {
  std::vector<std::string> files;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
    const bool is_wanted =
        extensions.empty() ||
        std::ranges::find(extensions, entry.path().extension().string()) != extensions.end();
    if (entry.is_regular_file() && is_wanted) files.push_back(entry.path());
  }
  // The iterator's order is unspecified; once sorted, the same random number picks the same file
  // again.
  std::ranges::sort(files);
  return files;
}

MonkeyPrompt::MonkeyPrompt(std::string folder, std::function<int(int)> below)
    : folder_(std::move(folder)), below_(std::move(below)) {
  // windows_ was bound by its initialiser before this call, so it is the prompt that GetPrompt()
  // gave until now.
  SetPrompt(this);
}

bool MonkeyPrompt::ChooseFile(FileRequest& request) {
  constexpr int kNames = 6;  // so few that files are replaced
  if (below_(4) == 0) return ChooseInDialog(request);
  if (!request.filters.empty()) request.filter = below_(static_cast<int>(request.filters.size()));
  const std::vector<std::string> extensions = request.filters.empty()
                                                  ? std::vector<std::string>()
                                                  : request.filters[request.filter].extensions;
  if (request.purpose == FileRequest::Purpose::kSave) {
    const std::string& extension =
        extensions.empty() ? request.filters.front().extensions.front() : extensions.front();
    request.path = folder_ + "/file" + std::to_string(below_(kNames)) + extension;
  } else {
    const std::vector<std::string> files = FindFiles(folder_, extensions);
    if (files.empty()) return false;
    request.path = files[below_(static_cast<int>(files.size()))];
  }
  request.paths = {request.path};
  std::printf("  %s: %s\n", request.title.c_str(), request.path.c_str());
  return true;
}

bool MonkeyPrompt::ChooseInDialog(FileRequest& request) {
  // Works on a copy, so that a refused answer leaves the request as it was.
  FileRequest chosen = request;
  const auto is_ours = [this](const std::string& path) {
    // Resolves links and dots even for a file yet to be saved. The slash keeps /tmp/ab out when
    // the folder is /tmp/a; folder_ itself must be canonical for anything to match.
    return fs::weakly_canonical(path).string().starts_with(folder_ + "/");
  };
  if (!windows_.ChooseFile(chosen) || !std::ranges::all_of(chosen.paths, is_ours)) return false;
  request = chosen;
  return true;
}
