// Whether the values of a series tend to rise or fall, whatever the shape of the trend, and by how much.
#pragma once

#include <span>
#include <vector>

namespace tovi {

// The score is the number of pairs that rise less the number that fall (Mann 1945, Kendall 1975). Scores and variances
// of independent series add up (Hirsch, Slack and Smith 1982).
struct MannKendallScore {
  double score = 0, variance = 0;

  MannKendallScore& operator+=(const MannKendallScore& other) {
    score += other.score;
    variance += other.variance;
    return *this;
  }
  double Z() const;  // standardised, with the correction for continuity
};
// `sorted` is room to work in.
MannKendallScore ScoreOf(std::span<const double> values, std::vector<double>& sorted);

// The slopes between all pairs of values, by their positions. Their median is Sen's slope (Sen 1968).
void AppendSlopes(std::span<const double> values, std::vector<double>& slopes);
void AppendSlopes(std::span<const double> values, std::vector<float>& slopes);
// Reorders the values, of which there is at least one.
double MedianOf(std::vector<double>& values);
double MedianOf(std::vector<float>& values);

}  // namespace tovi
