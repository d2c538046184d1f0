/*
 * Finds the known name that is closest to a misspelled one. MostSimilar compares lower-case
 * copies, counts the mistakes with MistakesBetween, and keeps the name with the fewest.
 */
#include "platform/runtime/Similar.h"

#include <numeric>

namespace tovi {

// Returns the number of letters that were omitted, added, replaced or swapped with their neighbour (optimal string
// alignment distance).
static std::size_t MistakesBetween(TextView a, TextView b) {
  // Row i holds the mistakes between the first i letters of `a` and each beginning of `b`. A swap
  // looks back two rows, so three rows are enough.
  std::vector<std::size_t> beforeLast, last(b.size() + 1), row(b.size() + 1);
  std::iota(last.begin(), last.end(), 0);
  for (std::size_t i = 1; i <= a.size(); ++i) {
    row[0] = i;
    for (std::size_t k = 1; k <= b.size(); ++k) {
      // The three choices are to omit a letter of `a`, to add one of `b`, or to match or replace
      // one.
      row[k] = std::min({last[k] + 1, row[k - 1] + 1, last[k - 1] + (a[i - 1] == b[k - 1] ? 0 : 1)});
      const bool areSwapped = i > 1 && k > 1 && a[i - 1] == b[k - 2] && a[i - 2] == b[k - 1];
      if (areSwapped) row[k] = std::min(row[k], beforeLast[k - 2] + 1);
    }
    beforeLast = last;
    last = row;
  }
  return last[b.size()];
}

String MostSimilar(TextView written, const std::vector<String>& names) {
  constexpr std::size_t shortestPart = 3;  // letters
  const String wanted = MakeLower(written);
  String best;
  // The limit grows with the length: nine letters allow three mistakes, and up to five letters
  // allow one.
  std::size_t fewest = std::max<std::size_t>(1, wanted.size() / 3) + 1;
  for (const String& each : names) {
    const String name = MakeLower(each);
    // A name that begins with the other counts as one mistake, however many letters are missing,
    // so "col" finds "column".
    const bool isPart =
        std::min(wanted.size(), name.size()) >= shortestPart && (name.starts_with(wanted) || wanted.starts_with(name));
    const std::size_t mistakes = isPart ? 1 : MistakesBetween(wanted, name);
    if (mistakes >= fewest) continue;
    fewest = mistakes;
    best = each;
  }
  return best;
}

}  // namespace tovi
