/*
 * Asks Linux how much memory and processor time this process has used.
 */
#pragma once

#include <sys/resource.h>
#include <unistd.h>

#include <fstream>

inline double PeakMegabytes() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  // Linux counts in kilobytes here, and the peak never falls.
  return static_cast<double>(usage.ru_maxrss) / 1000;
}

inline double ResidentMegabytes() {
  size_t pages = 0;
  // The second number, the resident pages, overwrites the first, the total size.
  std::ifstream("/proc/self/statm") >> pages >> pages;
  return static_cast<double>(pages * getpagesize()) / 1e6;
}

// Of all threads together.
inline double ProcessorSeconds() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  const auto seconds = [](const timeval& time) {
    return static_cast<double>(time.tv_sec) + 1e-6 * static_cast<double>(time.tv_usec);
  };
  return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}
