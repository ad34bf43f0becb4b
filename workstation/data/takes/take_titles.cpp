/*
 * Keeps the title of the next take in one variable and works out titles that count up. A title is
 * split into a name and its trailing number, and the number plus one goes back behind the name.
 * CountOnFromTakes does this for the takes of the document, starting from whatever title is set.
 */
#include "workstation/data/takes/take_titles.h"

#include <algorithm>
#include <utility>

#include "workstation/base/text.h"
#include "workstation/doors/doc.h"

namespace {

constexpr const char* kFirstTakeTitle = "Take_t01";
std::string next_take_title = kFirstTakeTitle;

// "Take_t01" as "Take_t" and 1. A title without a number has 0.
std::pair<std::string, int> SplitTakeTitle(const std::string& title) {
  constexpr size_t kMostDigits = 9;  // what is longer is no number of a take
  const size_t digits_begin = title.find_last_not_of("0123456789") + 1;
  // At most the last nine digits are the number, so that one more still fits an int.
  // "x12345678901" splits into "x12" and 345678901. A title of digits alone has an empty name, as
  // npos + 1 is 0.
  const size_t number_begin =
      std::max(digits_begin, title.size() - std::min(title.size(), kMostDigits));
  return {title.substr(0, number_begin), ParseInt(title.substr(number_begin)).value_or(0)};
}

}  // namespace

std::string GetNextTakeTitle() { return next_take_title; }
void SetNextTakeTitle(const std::string& title) { next_take_title = title; }
void ResetNextTakeTitle() { next_take_title = kFirstTakeTitle; }

std::string CountUpTakeTitle(const std::string& title) {
  const auto [name, number] = SplitTakeTitle(title);
  return Format("%s%02d", name.c_str(), number + 1);
}

void CountOnFromTakes() {
  for (int take = 0; take < DocGet2DTakeCount(); ++take) {
    const auto [name, number] = SplitTakeTitle(DocGet2DTakeTitle(take));
    // Split anew for each take, as the title may have moved. With "Take_t01" next, takes 3 and 1
    // lead to "Take_t04", and the second changes nothing, so the order of the takes does not
    // matter.
    const auto [next_name, next_number] = SplitTakeTitle(next_take_title);
    if (name == next_name && number >= next_number) {
      next_take_title = CountUpTakeTitle(DocGet2DTakeTitle(take));
    }
  }
}
