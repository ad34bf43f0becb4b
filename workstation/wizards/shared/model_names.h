#pragma once

#include <string>

// Whether a model of the document has this name, whatever the letters' case.
bool IsModelNameTaken(const std::string& name);
// The name itself, or else with the first number behind it that makes it a free one.
std::string MakeFreeModelName(const std::string& name);
