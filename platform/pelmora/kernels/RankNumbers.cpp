#include "platform/pelmora/kernels/RankNumbers.h"

#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>
#include <utility>

namespace tovi {
namespace {

struct Entry {
  std::uint64_t key;  // whose order is that of the numbers
  std::size_t index;
};

constexpr std::uint64_t signBit = std::uint64_t{1} << 63;

std::uint64_t KeyOf(double number) {
  const auto bits = std::bit_cast<std::uint64_t>(number + 0.0);  // -0 becomes 0
  return bits & signBit ? ~bits : bits | signBit;
}
double NumberOf(std::uint64_t key) { return std::bit_cast<double>(key & signBit ? key ^ signBit : ~key); }

// By one digit of the keys after the other, from the lowest. Those in which all keys agree are passed over, which are
// most for numbers that were short or single.
void Sort(std::vector<Entry>& entries) {
  constexpr std::size_t digitBits = 11, digits = (64 + digitBits - 1) / digitBits, values = 1 << digitBits;
  const auto digitOf = [](std::uint64_t key, std::size_t digit) { return key >> digit * digitBits & (values - 1); };
  std::vector<std::array<std::size_t, values>> counts(digits);
  for (const Entry& entry : entries)
    for (std::size_t digit = 0; digit < digits; ++digit) ++counts[digit][digitOf(entry.key, digit)];
  std::vector<Entry> sorted(entries.size());
  for (std::size_t digit = 0; digit < digits; ++digit) {
    if (counts[digit][digitOf(entries[0].key, digit)] == entries.size()) continue;
    std::size_t before = 0;
    for (std::size_t& place : counts[digit]) before += std::exchange(place, before);
    for (const Entry& entry : entries) sorted[counts[digit][digitOf(entry.key, digit)]++] = entry;
    entries.swap(sorted);
  }
}

// Whole numbers that lie close together, like those of short integers, are found in a table. False for all others.
bool RankByTable(std::span<double> numbers, std::vector<double>& different) {
  constexpr double longest = 1 << 16;
  double low = std::numeric_limits<double>::infinity(), high = -low;
  bool areWhole = true;
  for (const double number : numbers) {
    low = number < low ? number : low;
    high = number > high ? number : high;
    areWhole = areWhole && (number != number || number == std::trunc(number));
  }
  if (!areWhole || !(low <= high && high - low < longest)) return false;  // low stays above high without a number
  std::vector<std::int32_t> places(static_cast<std::size_t>(high - low) + 1);
  for (const double number : numbers)
    if (number == number) places[static_cast<std::size_t>(number - low)] = 1;
  for (std::size_t i = 0; i < places.size(); ++i)
    if (places[i] != 0) {
      places[i] = static_cast<std::int32_t>(different.size());
      different.push_back(low + static_cast<double>(i));
    }
  for (double& number : numbers)
    if (number == number) number = places[static_cast<std::size_t>(number - low)];
  return true;
}

}  // namespace

std::vector<double> RankNumbers(std::span<double> numbers) {
  std::vector<double> different;
  if (RankByTable(numbers, different)) return different;
  std::vector<Entry> entries;
  entries.reserve(numbers.size());
  for (std::size_t i = 0; i < numbers.size(); ++i)
    if (numbers[i] == numbers[i]) entries.push_back({KeyOf(numbers[i]), i});
  if (entries.empty()) return different;
  Sort(entries);
  for (std::uint64_t last = ~entries[0].key; const Entry& entry : entries) {
    if (entry.key != last) different.push_back(NumberOf(entry.key));
    last = entry.key;
    numbers[entry.index] = static_cast<double>(different.size() - 1);
  }
  return different;
}

}  // namespace tovi
