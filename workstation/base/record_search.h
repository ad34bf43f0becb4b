#pragma once

#include <iterator>

// The index of the record that is in force at a time: the last one that isn't later, or the first
// one for a time before it. -1 when there are no records. Where times run backwards the answer is
// some record near the time. Both are compared as the float that files and users have.
template <typename Records>
int FindRecordByTime(const Records& records, float time) {
  // Halves the range, so that it ends whatever the times are.
  int not_later = 0;
  int later = static_cast<int>(std::size(records));
  if (later == 0) return -1;
  while (later - not_later > 1) {
    const int middle = not_later + (later - not_later) / 2;
    (static_cast<float>(records[middle]->GetTimeStamp()) > time ? later : not_later) = middle;
  }
  return not_later;
}
