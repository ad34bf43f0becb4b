#pragma once

#include <functional>
#include <memory>

// Does the parts of some work on several processors at once, while others wait for the result.
//
// The thread that asks does its share and takes over what nobody has begun. Where other programs
// keep the processors busy, helpers are often interrupted in the midst of a part, and the thread
// waits for them; when that costs more than they save, it works alone for a while.
//
// Who does which part is up to chance: parts that write to places of their own give the same result
// however many processors there are.
class Processors {
 public:
  Processors();
  Processors(Processors&&) noexcept;
  ~Processors();

  // Calls work(part) for each part from 0 on and returns when all are done. One thread at a time.
  void DoParts(int count, const std::function<void(int part)>& work);

 private:
  class Helpers;

  std::unique_ptr<Helpers> helpers_;  // from the first call on
};
