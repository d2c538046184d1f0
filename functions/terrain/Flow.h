// Flow from a cell to its eight neighbours, and records that store the slopes to several neighbours. Neighbour k lies
// k · 45 degrees clockwise from east. A set of neighbours is a byte in which bit k stands for neighbour k.
#pragma once

#include <cmath>
#include <cstdint>

namespace tovi {

struct Flow {
  using Slopes = double[8];  // positive downwards

  explicit Flow(const Slopes& from);

  bool IsFlat() const { return steepest == 0; }
  // Returns the steepest neighbour, or the first of equally steep ones. For a flat cell, returns all neighbours at its
  // height.
  std::uint8_t Direction() const {
    return IsFlat() ? steepestNeighbours : static_cast<std::uint8_t>(steepestNeighbours & -steepestNeighbours);
  }

  const Slopes& slopes;
  double steepest = 0;
  std::uint8_t steepestNeighbours = 0;
};

// Returns the cell size divided by the distance to neighbour k, for square cells, which the records assume.
constexpr double InverseDistance(int k) { return k & 1 ? 0.7071067811865476 : 1; }

// The mean side of a cell divided by the distance to each neighbour. Cells whose sides differ only by rounding are
// treated as square, so that equal drops stay equally steep.
class InverseDistances {
 public:
  InverseDistances(double width, double height) {
    constexpr double rounding = 1e-6;
    const double mean = (width + height) * 0.5;
    const bool isSquare = !(std::fabs(width - height) > rounding * mean);
    m_across = isSquare ? InverseDistance(0) : mean / width;
    m_down = isSquare ? InverseDistance(2) : mean / height;
    m_diagonal = isSquare ? InverseDistance(1) : mean / std::hypot(width, height);
  }
  double operator[](int k) const { return k & 1 ? m_diagonal : k & 2 ? m_down : m_across; }

 private:
  double m_across, m_down, m_diagonal;
};

// Returns the weight of a slope in the distribution of the water, from 0 to 255.
double WeightOf(double slope);

// Eight bytes: the weights of the neighbours.
void WriteWeights(const Flow& flow, std::uint8_t* record);
void ReadWeights(const std::uint8_t* record, Flow::Slopes& slopes);
// Ten bytes: each neighbour's share of the weights (255 is all of them), the direction, and the direction if the cell
// is flat.
void WritePartition(const Flow& flow, const Flow::Slopes& weights, std::uint8_t* record);
void ReadPartition(const std::uint8_t* record, Flow::Slopes& slopes);  // the direction only
// Eight bytes: rise and run to the steepest neighbour as 24-bit numbers, and the direction (in byte 6 of flat cells).
void WritePattern(const Flow& flow, std::uint8_t* record);
// 36 bytes: rise and run to each neighbour, the direction, and the direction if the cell is flat.
void WriteAllPatterns(const Flow& flow, std::uint8_t* record);
void ReadAllPatterns(const std::uint8_t* record, Flow::Slopes& slopes);

}  // namespace tovi
