#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "workstation/doors/host.h"

// All kinds of files that the workstation reads or writes, in one table.

// With its point, as ".pt2". Empty for the kinds that have none of their own.
std::string_view DataFileExtension(DataKind kind);
// What file dialogs call the kind, as "Skeleton (*.skl)". Empty for those that they never offer.
std::string_view DataFileFilterText(DataKind kind);
// By the name's extension, in upper or lower case; kAny for that of another program's file.
DataKind DataKindOf(const std::string& path);
// The kinds that are only ever written, for other programs, in the order in which they are offered.
std::vector<DataKind> ExportKinds();

// A path that no file has yet, as by the function of safe_file.h, with the kind's extension in
// place of that of any other data file. Empty for an empty name and for a kind without extension.
std::string MakeUniqueFileName(const std::string& folder, std::string name, DataKind kind);
