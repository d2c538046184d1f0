// Numbers by their order alone.
#pragma once

#include <span>
#include <vector>

namespace tovi {

// Replaces each number by its place among all different ones, counted from 0 for the lowest, and returns these. NaN
// stays, and does not count.
std::vector<double> RankNumbers(std::span<double> numbers);

}  // namespace tovi
