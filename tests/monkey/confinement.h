#pragma once

#include <string>

// From now on this thread and whatever it starts can change no file outside of the folder, except
// for devices. False where the kernel can't see to that.
bool ConfineWritesTo(const std::string& folder);
