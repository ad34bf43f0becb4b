#pragma once

#include <ctime>
#include <string>
#include <string_view>

// The name that a new take's file gets: date and time, the title and the extension, for example
// "2009-05-12_14-03-22_Take_t01.pt2". It holds no folder, whatever the title says.
std::string DatedTakeFileName(std::string_view title, std::string_view extension,
                              std::time_t time = std::time(nullptr));

// Where a take's file lies: names without a folder belong to the project's folder, or to the user's
// take folder. Empty for an empty name.
std::string TakeFilePath(const std::string& name);

// Whether both names lead to one existing file.
bool IsSameFile(const std::string& path, const std::string& other_path);
