#pragma once

#include <ctime>
#include <string>
#include <string_view>
#include <vector>

// The name that a new take's file gets: date and time, the title and the extension, for example
// "2009-05-12_14-03-22_Take_t01.pt2". It holds no folder, whatever the title says.
std::string DatedTakeFileName(std::string_view title, std::string_view extension,
                              std::time_t time = std::time(nullptr));

// The same for a new recording that began at this time, without an extension: all of its files are
// called so, by which they find each other, also those that are only recovered after a crash. Where
// a take of this second has the name already, the next second stands in it.
std::string NewRecordingName(std::string_view title, std::time_t beginning);

// Where a take's file lies: names without a folder belong to the project's folder, or to the user's
// take folder. Empty for an empty name.
std::string TakeFilePath(const std::string& name);

// Of the video source with this id: beside the take, "Take_t01-3.avi".
std::string TakeVideoPath(const std::string& take_path, int source_id);

// By which the other files of a take's recording are found, the likeliest first: the take's path
// without its extension, and that without the counter of one that was trajectorized more than once,
// "walk(1).pt3"; but a title may end with a bracket, too. None for a take without a file.
std::vector<std::string> RecordingNamesOf(const std::string& take_path);

// Whether both names lead to one existing file.
bool IsSameFile(const std::string& path, const std::string& other_path);

// Throws when a take is to be saved in the file of another one, whose frames lie nowhere else. The
// name of a file that was deleted is free, unless memory still has the frames for it.
void CheckIsNotFileOf(const std::string& take_path, const std::string& title, bool is_in_memory,
                      const std::string& file);
