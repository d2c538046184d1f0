/*
 * Finds the steepest descent among the slopes to eight neighbours, and converts such slopes to and
 * from the byte records of flow directions. A Flow is built from the slopes first, and the writers
 * take its direction and steepness from there. The readers turn a record back into slopes, from
 * which a new Flow can be built, though with less detail than the original had.
 */
#include "functions/terrain/Flow.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numbers>

namespace tovi {
namespace {

// Packs a positive number into 19 bits of mantissa and 5 of exponent.
std::uint32_t PackFloat24(float value) {
  // Written so that NaN gives 0 as well.
  if (!(value > 0)) return 0;
  const auto bits = std::bit_cast<std::uint32_t>(value);
  const int exponent = static_cast<int>(bits >> 23) - 111;  // the bias is 16 instead of 127
  if (exponent > 31) return 0xFFFFFF;
  // Drops the lowest 4 of 23 bits of the mantissa. 1.0 has the exponent 127 - 111 = 16 and becomes
  // 0x800000.
  if (exponent >= 1) return static_cast<std::uint32_t>(exponent) << 19 | (bits >> 4 & 0x7FFFF);
  // The smallest normal number is 2^-15, and 19 bits below it make steps of 2^-34.
  return static_cast<std::uint32_t>(std::lround(std::ldexp(static_cast<double>(value), 34))) & 0x7FFFF;  // subnormal
}

// The drop to a neighbour in hundredths of the heights' unit, and its distance in halves of a cell.
struct Pattern {
  std::uint16_t rise, run;
};
struct AllPatterns {
  Pattern neighbours[8];
  std::uint16_t direction, flatNeighbours;
};
// The struct is copied to and from records as a whole, so it must have no padding: 8 · 4 + 2 · 2 =
// 36.
static_assert(sizeof(AllPatterns) == 36);

}  // namespace

// Keeps a reference to the slopes, so the array has to outlive the Flow. As steepest starts at 0,
// rising neighbours leave no bit: 0, 0.5, 0.5 and then negative slopes give the bits 2 and 4, and
// a cell that only has rising neighbours gets none.
Flow::Flow(const Slopes& from) : slopes(from) {
  for (int k = 0; k < 8; ++k) {
    const auto bit = static_cast<std::uint8_t>(1 << k);
    if (slopes[k] > steepest) {
      steepest = slopes[k];
      steepestNeighbours = bit;
    } else if (slopes[k] == steepest) steepestNeighbours |= bit;
  }
}

// Any descent weighs at least 1, so that a gentle one is not lost: 0.001 gives 1, 1 gives 200, and
// 1.275 or more gives 255.
double WeightOf(double slope) { return slope > 0 ? std::floor(std::clamp(200 * slope, 1.0, 255.0) + 0.5) : 0; }

void WriteWeights(const Flow& flow, std::uint8_t* record) {
  for (int k = 0; k < 8; ++k) record[k] = static_cast<std::uint8_t>(WeightOf(flow.slopes[k]));
}
void ReadWeights(const std::uint8_t* record, Flow::Slopes& slopes) { std::copy(record, record + 8, slopes); }

void WritePartition(const Flow& flow, const Flow::Slopes& weights, std::uint8_t* record) {
  double sum = 0;
  for (const double weight : weights) sum += weight;
  // Shares are rounded one by one, so their sum can miss 255: two equal weights give 128 each.
  // Without any weight, the test avoids a division by 0.
  for (int k = 0; k < 8; ++k) record[k] = sum > 0 ? static_cast<std::uint8_t>(255 * weights[k] / sum + 0.5) : 0;
  record[8] = flow.IsFlat() ? 0 : flow.Direction();
  record[9] = flow.IsFlat() ? flow.Direction() : 0;
}
// The direction gets the slope 1. In a flat cell, neighbours at its height get 0, and all others -1.
void ReadPartition(const std::uint8_t* record, Flow::Slopes& slopes) {
  // Byte 8 is 0 only without a descent, which selects the flat case. There, a byte 9 of 5 gives 0
  // for neighbours 0 and 2, and a new Flow finds the direction 5 again.
  for (int k = 0; k < 8; ++k) slopes[k] = record[8] ? record[8] >> k & 1 : (record[9] >> k & 1) - 1;
}

void WritePattern(const Flow& flow, std::uint8_t* record) {
  std::memset(record, 0, 8);
  if (flow.IsFlat()) {
    record[6] = flow.Direction();
    return;
  }
  // Relies on the return above: a cell that is not flat has exactly one bit in its direction,
  // whose position is the neighbour's number.
  const double inverse = InverseDistance(std::countr_zero(flow.Direction()));
  // Dividing by the inverse distance turns the slope back into the drop. Rise and run are both
  // doubled, so a diagonal drop of 3 is stored as 6 over 2.83, and their ratio remains the slope.
  const std::uint32_t rise = PackFloat24(static_cast<float>(std::min(65535.0, 2 / inverse * flow.steepest)));
  const std::uint32_t run = PackFloat24(static_cast<float>(inverse == 1 ? 2.0 : 2 * std::numbers::sqrt2));
  record[0] = static_cast<std::uint8_t>(rise);
  record[1] = static_cast<std::uint8_t>(rise >> 8);
  record[2] = static_cast<std::uint8_t>(run);
  record[3] = static_cast<std::uint8_t>(run >> 8);
  record[4] = flow.Direction();
  record[5] = static_cast<std::uint8_t>(rise >> 16);
  record[7] = static_cast<std::uint8_t>(run >> 16);
}

void WriteAllPatterns(const Flow& flow, std::uint8_t* record) {
  AllPatterns patterns{};
  for (int k = 0; k < 8; ++k) {
    const double rise = 100 * flow.slopes[k] / InverseDistance(k);
    // Level and rising neighbours get 0, and a descent gets at least 1 even if it is below a
    // hundredth. A drop of 5 is stored as 500.
    patterns.neighbours[k] = {
        rise > 0 ? static_cast<std::uint16_t>(std::clamp(rise, 1.0, 65535.0) + 0.5) : std::uint16_t{0},
        static_cast<std::uint16_t>(k & 1 ? 3 : 2)};  // 3 is the rounded diagonal, 2√2
  }
  (flow.IsFlat() ? patterns.flatNeighbours : patterns.direction) = flow.Direction();
  std::memcpy(record, &patterns, sizeof patterns);
}

void ReadAllPatterns(const std::uint8_t* record, Flow::Slopes& slopes) {
  AllPatterns patterns;
  std::memcpy(&patterns, record, sizeof patterns);
  for (int k = 0; k < 8; ++k) {
    const auto [rise, run] = patterns.neighbours[k];
    // A run of 0, as in an empty record, gives the slope 0 instead of a division by 0.
    slopes[k] = run ? static_cast<double>(rise) / run : 0;
  }
}

}  // namespace tovi
