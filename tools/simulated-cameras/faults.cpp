/*
 * Turns a test's orders into the fields of Faults and applies those that concern the fragments of
 * a frame. Order picks a field by the fault's name and parses its arguments, where false means a
 * bad argument or an unknown fault. Damage later spends the counts that Order has set, one per
 * frame that it really changes.
 */
#include "tools/simulated-cameras/faults.h"

#include <istream>

namespace simulated_cameras {
namespace {

// An absent count means one.
bool ReadCount(std::istream& arguments, int& count) {
  int value = 1;
  // After "last" with nothing behind it the stream is at its end, so the count stays 1; "last x"
  // is refused.
  if (!(arguments >> std::ws).eof() && !(arguments >> value)) return false;
  count = value;
  return value >= 0;
}

bool ReadSwitch(std::istream& arguments, bool& on) {
  std::string state;
  arguments >> state;
  if (state != "on" && state != "off") return false;
  on = state == "on";
  return true;
}

bool ReadIndex(std::istream& arguments, int& index) {
  std::string text;
  arguments >> text;
  if (text == "last") {
    index = -1;
    return true;
  }
  // Five digits at most keep std::stoi from overflowing. A sign is refused, so only "last" gives a
  // negative index.
  const bool number =
      !text.empty() && text.size() <= 5 && text.find_first_not_of("0123456789") == text.npos;
  if (number) index = std::stoi(text);
  return number;
}

}  // namespace

bool Faults::Order(const std::string& fault, std::istream& arguments) {
  if (fault == "mute") {
    muted = true;
  } else if (fault == "unmute") {
    muted = false;
  } else if (fault == "lose-acknowledgement") {
    return ReadCount(arguments, lost_acknowledgements);
  } else if (fault == "lose-fragment") {
    return ReadIndex(arguments, lost_index) && ReadCount(arguments, lost_fragments);
  } else if (fault == "swap-fragments") {
    return ReadCount(arguments, swapped_frames);
  } else if (fault == "counter") {
    return static_cast<bool>(arguments >> counter_offset);
  } else if (fault == "count-alone") {
    return ReadSwitch(arguments, counts_alone);
  } else if (fault == "lose-datagrams") {
    double percent = 0;
    if (!(arguments >> percent) || percent < 0 || percent > 100) return false;
    loss = percent / 100;
  } else if (fault == "delay") {
    int milliseconds = 0;
    if (!(arguments >> milliseconds) || milliseconds < 0) return false;
    delay = std::chrono::milliseconds(milliseconds);
  } else if (fault == "foreign") {
    return ReadSwitch(arguments, foreign);
  } else {
    return false;
  }
  return true;
}

void Faults::Damage(std::vector<Bytes>& fragments) {
  if (swapped_frames > 0 && fragments.size() > 1) {
    std::swap(fragments[0], fragments[1]);
    --swapped_frames;
  }
  // The swap comes first, so index 0 then loses the former second fragment. In a frame of four, -1
  // becomes 3, while index 5 loses nothing and uses up no count.
  const int index = lost_index < 0 ? static_cast<int>(fragments.size()) - 1 : lost_index;
  if (lost_fragments > 0 && index < static_cast<int>(fragments.size())) {
    fragments.erase(fragments.begin() + index);
    --lost_fragments;
  }
}

}  // namespace simulated_cameras
