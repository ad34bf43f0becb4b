#include "tools/mutate-inputs/mutation.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <cstring>
#include <limits>
#include <random>
#include <string>

namespace {

constexpr size_t kLargestInput = 1 << 17;  // bytes; doubling again and again would exceed any

constexpr int64_t kBoundaries[] = {
    0,     1,     2,     3,       -1,         -2,         127,        128,
    255,   256,   257,   500,     501,        4000,       32767,      32768,
    65534, 65535, 65536, 1000000, 0x3FFFFFFF, 0x40000000, 0x7FFFFFFF, -0x80000000LL};

constexpr float kNumbers[] = {std::numeric_limits<float>::quiet_NaN(),
                              std::numeric_limits<float>::infinity(),
                              -std::numeric_limits<float>::infinity(),
                              std::numeric_limits<float>::max(),
                              std::numeric_limits<float>::denorm_min(),
                              -0.0F,
                              1e10F,
                              -1e10F};

constexpr const char* kTexts[] = {
    "",      "-1",  "0",     "1e39", "nan",       "-inf",       "2147483648",
    "[0 0]", "\"",  "<",     "/>",   "&lt;",      "&#0;",       "99999999999999999999",
    "<!--",  "]]>", "<?x?>", "\xFF", "<![CDATA[", "[1 2 3 4 5]"};

class Mutation {
 public:
  Mutation(const std::vector<SeedGroup>& groups, uint64_t run_seed, uint64_t number)
      : random_(run_seed * 0x9E3779B97F4A7C15 + number), group_(groups[Below(groups.size())]) {}

  InputBytes Make() {
    bytes_ = Seed();
    int changes = 1;
    while (changes < 12 && Below(3) != 0) ++changes;
    for (; changes > 0; --changes) {
      group_.is_text&& Below(2) == 0 ? ChangeText() : Change();
      if (bytes_.size() > kLargestInput) bytes_.resize(kLargestInput);
    }
    return group_.wrap ? group_.wrap(bytes_) : bytes_;
  }

 private:
  struct Range {
    size_t begin;
    size_t end;
  };

  size_t Below(size_t limit) { return limit == 0 ? 0 : random_() % limit; }
  const InputBytes& Seed() { return group_.seeds[Below(group_.seeds.size())]; }

  // Counts and sizes stand in front of what they count.
  size_t Place(size_t size) {
    if (bytes_.size() < size) return 0;
    const size_t places = bytes_.size() - size + 1;
    return Below(Below(2) == 0 ? std::min<size_t>(places, 96) : places);
  }

  // Mostly short. In texts it begins and ends with elements.
  Range SomeRange() {
    const size_t begin = Below(bytes_.size() + 1);
    const size_t longest = bytes_.size() - begin;
    Range range{begin, begin + Below(std::min(longest, size_t{1} << Below(14)) + 1)};
    if (group_.is_text) {
      range.begin = NextElement(range.begin);
      range.end = std::max(range.begin, NextElement(range.end));
    }
    return range;
  }
  size_t NextElement(size_t from) const {
    return static_cast<size_t>(std::find(bytes_.begin() + from, bytes_.end(), '<') -
                               bytes_.begin());
  }

  InputBytes Take(Range range) const {
    return {bytes_.begin() + range.begin, bytes_.begin() + range.end};
  }
  void Insert(size_t place, const InputBytes& bytes) {
    bytes_.insert(bytes_.begin() + std::min(place, bytes_.size()), bytes.begin(), bytes.end());
  }
  void Erase(Range range) {
    bytes_.erase(bytes_.begin() + range.begin, bytes_.begin() + range.end);
  }

  template <typename Number>
  void Put(size_t place, Number value) {
    if (place + sizeof(value) <= bytes_.size()) {
      std::memcpy(&bytes_[place], &value, sizeof(value));
    }
  }

  // A small number that isn't 0 is often a count.
  size_t PlaceOfCount() {
    size_t place = 0;
    for (int attempt = 0; attempt < 8; ++attempt) {
      place = Place(sizeof(uint32_t));
      uint32_t value = 0;
      if (place + sizeof(value) > bytes_.size()) break;
      std::memcpy(&value, &bytes_[place], sizeof(value));
      if (value > 0 && value < 5000) break;
    }
    return place;
  }

  int64_t Boundary(size_t place) {
    const auto left = static_cast<int64_t>(bytes_.size() - std::min(place + 4, bytes_.size()));
    switch (Below(5)) {
      case 0:
        return left + static_cast<int64_t>(Below(3)) - 1;
      case 1:
        return left / (int64_t{1} << Below(6));
      default:
        return kBoundaries[Below(std::size(kBoundaries))];
    }
  }

  void Change() {
    if (bytes_.empty()) bytes_ = Seed();
    if (bytes_.empty()) bytes_.resize(1);
    switch (Below(14)) {
      case 0:
        bytes_[Place(1)] ^= static_cast<uint8_t>(1 << Below(8));
        break;
      case 1:
        bytes_[Place(1)] = static_cast<uint8_t>(random_());
        break;
      case 2: {
        const size_t place = Place(sizeof(uint16_t));
        Put(place, static_cast<uint16_t>(Boundary(place)));
        break;
      }
      case 3: {
        const size_t place = Place(sizeof(uint32_t));
        Put(place, static_cast<uint32_t>(Boundary(place)));
        break;
      }
      case 4:
      case 5: {
        const size_t place = PlaceOfCount();
        Put(place, static_cast<uint32_t>(Boundary(place)));
        break;
      }
      case 6: {
        const float number = kNumbers[Below(std::size(kNumbers))];
        Below(4) == 0 ? Put(Place(sizeof(double)), double{number})
                      : Put(Place(sizeof(number)), number);
        break;
      }
      case 7: {
        const size_t place = PlaceOfCount();
        uint32_t value = 0;
        if (place + sizeof(value) <= bytes_.size()) {
          std::memcpy(&value, &bytes_[place], sizeof(value));
        }
        Put(place, value + static_cast<uint32_t>(Below(9)) - 4);
        break;
      }
      case 8:
        bytes_.resize(Below(bytes_.size()) + 1);
        break;
      case 9:
        Erase(SomeRange());
        break;
      case 10: {
        const InputBytes copy = Take(SomeRange());
        for (size_t times = Below(8) == 0 ? Below(60) : 1; times > 0; --times) {
          Insert(Below(bytes_.size() + 1), copy);
        }
        break;
      }
      case 11: {
        const Range range = SomeRange();
        const InputBytes moved = Take(range);
        Erase(range);
        Insert(Below(bytes_.size() + 1), moved);
        break;
      }
      case 12: {  // the beginning of this and the end of another
        const InputBytes& other = Seed();
        const size_t cut = Below(std::min(bytes_.size(), other.size()) + 1);
        bytes_.resize(cut);
        bytes_.insert(bytes_.end(), other.begin() + cut, other.end());
        break;
      }
      default:
        Insert(Below(bytes_.size() + 1),
               InputBytes(Below(40), static_cast<uint8_t>(Below(2) == 0 ? 0 : random_())));
        break;
    }
  }

  // Puts something else in the place of a number, or of nothing.
  void ChangeText() {
    const auto is_digit = [](uint8_t byte) { return std::isdigit(byte) != 0; };
    const auto from = bytes_.begin() + Below(bytes_.size() + 1);
    const auto begin = std::find_if(from, bytes_.end(), is_digit);
    const auto end = std::find_if_not(begin, bytes_.end(), is_digit);
    const Range range{static_cast<size_t>(begin - bytes_.begin()),
                      static_cast<size_t>(end - bytes_.begin())};
    Erase(range);
    const std::string text = kTexts[Below(std::size(kTexts))];
    Insert(range.begin, {text.begin(), text.end()});
  }

  std::mt19937_64 random_;
  const SeedGroup& group_;
  InputBytes bytes_;
};

}  // namespace

InputBytes MakeInput(const std::vector<SeedGroup>& groups, uint64_t run_seed, uint64_t number) {
  return Mutation(groups, run_seed, number).Make();
}
