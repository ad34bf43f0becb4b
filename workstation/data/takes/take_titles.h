#pragma once

#include <string>

// Titles count up from take to take: "Take_t01", "Take_t02". The next one is that of the take that
// is being recorded until it is saved. See Recording::SetTitle.
std::string GetNextTakeTitle();
void SetNextTakeTitle(const std::string& title);
void ResetNextTakeTitle();
std::string CountUpTakeTitle(const std::string& title);
// For a project that was opened: the next title is none that one of its takes has already.
void CountOnFromTakes();
