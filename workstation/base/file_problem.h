#pragma once

#include <string>

// Why the system refused something to do with a file, from its errno, as the end of a sentence:
// "the disk is full".
std::string FileProblem(int error);
