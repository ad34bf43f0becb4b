#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

using InputBytes = std::vector<uint8_t>;

// Sound inputs, and how the reader gets them.
struct SeedGroup {
  std::vector<InputBytes> seeds;
  // Brings a changed seed into its final form: packed, enciphered or with its check bytes. Without
  // that nothing behind the first check would ever see a change. Null when there is no such form.
  std::function<InputBytes(const InputBytes&)> wrap = nullptr;
  bool is_text = false;
};

enum class Depth {
  kRefused,  // at its beginning
  kPartly,   // some of it was read
  kWhole,
};

// One reader of bytes that come from outside the program. What it throws, apart from what it
// catches itself, counts as a crash.
class InputReader {
 public:
  virtual ~InputReader() = default;

  virtual std::vector<SeedGroup> MakeSeeds() = 0;
  virtual Depth Read(std::span<const uint8_t> input) = 0;
};

struct InputKind {
  std::string name;
  std::function<std::unique_ptr<InputReader>()> make_reader;
  // What one input may make the reader allocate however short it is, in MB: a picture or a camera
  // object of a fixed size.
  uint64_t free_growth = 48;
};

// Each file adds the kinds that it knows.
void AddDocumentKinds(std::vector<InputKind>& kinds);
void AddFileKinds(std::vector<InputKind>& kinds);
void AddDeviceKinds(std::vector<InputKind>& kinds);
void AddStreamKinds(std::vector<InputKind>& kinds);
