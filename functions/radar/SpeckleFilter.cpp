#include "functions/radar/SpeckleFilter.h"

#include <numbers>

#include "platform/toolkit/kernels/FocalFilter.h"
#include "platform/toolkit/loops/Neighbourhood.h"

namespace tovi {
namespace {

double Squared(double v) { return v * v; }

// The filters get the mean m and the standard deviation s of the window around a pixel z. `scatter` is the coefficient
// of variation s / m. For a homogeneous surface, it is `smooth` = 1 / sqrt(looks).

// Lopes, Touzi and Nezry, "Adaptive speckle filters and scene heterogeneity" (1990).
struct EnhancedLee {
  double smooth, rough, dampFactor;
  EnhancedLee(const SpeckleFilter& filter)
      : smooth(1 / std::sqrt(filter.looks)), rough(std::sqrt(1 + 2.0 / filter.looks)), dampFactor(filter.dampFactor) {}

  double operator()(const CellsAround<double>& cells, double m, double s) const {
    const double z = cells(0, 0), scatter = s / m;
    if (scatter <= smooth) return m;
    if (scatter >= rough) return z;
    const double weight = std::exp(-dampFactor * (scatter - smooth) / (rough - scatter));
    return m * weight + z * (1 - weight);
  }
};

// Frost et al., "A model for radar images and its application to adaptive digital filtering of multiplicative noise"
// (1982).
struct Frost {
  double dampFactor;
  std::int32_t border;
  std::vector<double> distances;            // from the pixel to its cells, each once
  std::vector<std::int32_t> distanceIndex;  // of each cell, row by row

  Frost(const SpeckleFilter& filter) : dampFactor(filter.dampFactor), border(filter.Border()) {
    for (std::int32_t down = -border; down <= border; ++down)
      for (std::int32_t right = -border; right <= border; ++right) {
        const double distance = std::hypot(right, down);
        const auto known = std::ranges::find(distances, distance);
        distanceIndex.push_back(static_cast<std::int32_t>(known - distances.begin()));
        if (known == distances.end()) distances.push_back(distance);
      }
  }

  double operator()(const CellsAround<double>& cells, double m, double s) const {
    double weights[32], weighted = 0, total = 0;  // the largest window, 11 × 11, has 20 distances
    const double decay = -dampFactor * Squared(s / m);
    for (std::size_t i = 0; i < distances.size(); ++i) weights[i] = std::exp(decay * distances[i]);
    const std::int32_t* distance = distanceIndex.data();
    for (std::int32_t down = -border; down <= border; ++down)
      for (std::int32_t right = -border; right <= border; ++right) {
        const double cell = cells(right, down), weight = cell == cell ? weights[*distance] : 0;  // 0 for NaN
        weighted += cell == cell ? weight * cell : 0;
        total += weight;
        ++distance;
      }
    return weighted / total;
  }
};

// Lopes et al., "Maximum a posteriori speckle filtering and first order texture models in SAR images" (1990).
struct GammaMAP {
  double looks, smooth = 1 / std::sqrt(looks);
  GammaMAP(const SpeckleFilter& filter) : looks(filter.looks) {}

  double operator()(const CellsAround<double>& cells, double m, double s) const {
    const double z = cells(0, 0), scatter = s / m;
    if (scatter <= smooth) return m;
    if (scatter >= std::numbers::sqrt2 * smooth) return z;
    const double alpha = (1 + Squared(smooth)) / (Squared(scatter) - Squared(smooth)), b = (alpha - looks - 1) * m;
    // If thermal noise was subtracted before, powers may be negative, and there may be no root.
    return (b + std::sqrt(std::max(0.0, b * b + 4 * alpha * looks * m * z))) / (2 * alpha);
  }
};

// Kuan et al., "Adaptive noise smoothing filter for images with signal-dependent noise" (1985).
struct Kuan {
  double smoothSquared;
  Kuan(const SpeckleFilter& filter) : smoothSquared(1.0 / filter.looks) {}

  double operator()(const CellsAround<double>& cells, double m, double s) const {
    if (s == 0) return m;
    const double weight = std::max(0.0, (1 - smoothSquared / Squared(s / m)) / (1 + smoothSquared));
    return m + weight * (cells(0, 0) - m);
  }
};

// Lee, "Digital image enhancement and noise filtering by use of local statistics" (1980). A sample is the signal times
// multiplicative noise, plus additive noise.
struct Lee {
  double factorMean = 1, factorVariance = 0, addedMean = 0, addedVariance = 0;

  Lee(const SpeckleFilter& filter) {
    if (filter.noiseModel != toviSpeckleNoiseAdditive) {
      factorMean = filter.multiplicativeMean;
      factorVariance = filter.noiseVariance;
    }
    if (filter.noiseModel != toviSpeckleNoiseMultiplicative) {
      addedMean = filter.additiveMean;
      addedVariance = filter.noiseVariance;
    }
  }

  double operator()(const CellsAround<double>& cells, double m, double s) const {
    const double expected = (m - addedMean) / factorMean;
    const double squares = (s * s + Squared(m - addedMean) - addedVariance) / (factorVariance + Squared(factorMean));
    const double signalVariance = std::max(0.0, squares - Squared(expected));
    const double sampleVariance =
        Squared(expected) * factorVariance + Squared(factorMean) * signalVariance + addedVariance;
    const double gain = sampleVariance == 0 ? 0 : factorMean * signalVariance / sampleVariance;
    return expected + gain * (cells(0, 0) - factorMean * expected - addedMean);
  }
};

// Lee, "Refined filtering of image noise using local statistics" (1981): statistics from the half of the window that
// lies on the pixel's side of an edge.
struct RefinedLee {
  double smoothSquared;
  RefinedLee(const SpeckleFilter& filter) : smoothSquared(1.0 / filter.looks) {}

  struct Side {
    std::int32_t right, down;  // from the pixel to the centre of this half
  };

  // Returns the mean of the 3 × 3 cells in this part of the window; NaN if none is valid. `column` and `row` are -1, 0
  // or 1, and adjacent parts share a line of cells.
  static double MeanOfPart(const CellsAround<double>& cells, std::int32_t column, std::int32_t row) {
    double sum = 0, count = 0;
    for (std::int32_t down = 2 * row - 1; down <= 2 * row + 1; ++down)
      for (std::int32_t right = 2 * column - 1; right <= 2 * column + 1; ++right) {
        const double cell = cells(right, down);
        sum += cell == cell ? cell : 0;
        count += cell == cell;
      }
    return sum / count;
  }

  static Side FindSide(const CellsAround<double>& cells) {
    double means[3][3];  // a part without valid cells gets the mean of the middle one, so that it makes no edge
    bool hasValidCells[3][3];
    const double middle = MeanOfPart(cells, 0, 0);
    for (std::int32_t row = -1; row <= 1; ++row)
      for (std::int32_t column = -1; column <= 1; ++column) {
        const double mean = MeanOfPart(cells, column, row);
        hasValidCells[row + 1][column + 1] = mean == mean;
        means[row + 1][column + 1] = mean == mean ? mean : middle;
      }
    const auto at = [&](Side side) { return means[side.down + 1][side.right + 1]; };
    // A part without valid cells is never the more similar one.
    const auto differenceTo = [&](Side side) {
      return hasValidCells[side.down + 1][side.right + 1] ? std::abs(at(side) - middle)
                                                          : std::numeric_limits<double>::infinity();
    };

    // Each side and its two neighbours are compared with the three parts on the opposite side.
    struct Edge {
      Side side, left, right;
    };
    constexpr Edge edges[] = {{{1, 0}, {1, -1}, {1, 1}},
                              {{1, -1}, {0, -1}, {1, 0}},
                              {{0, -1}, {-1, -1}, {1, -1}},
                              {{-1, -1}, {-1, 0}, {0, -1}}};
    constexpr auto opposite = [](Side side) { return Side{-side.right, -side.down}; };
    double strongest = -1;
    Side found{};
    for (const Edge& edge : edges) {
      const double rise = at(edge.left) + at(edge.side) + at(edge.right) - at(opposite(edge.left)) -
                          at(opposite(edge.side)) - at(opposite(edge.right));
      if (!(std::abs(rise) > strongest)) continue;
      strongest = std::abs(rise);
      found = differenceTo(edge.side) <= differenceTo(opposite(edge.side)) ? edge.side : opposite(edge.side);
    }
    return found;
  }

  double operator()(const CellsAround<double>& cells, double, double) const {
    const Side side = FindSide(cells);
    double sum = 0, squares = 0, count = 0;
    const double z = cells(0, 0);
    for (std::int32_t down = -3; down <= 3; ++down)
      for (std::int32_t right = -3; right <= 3; ++right) {
        const double difference = cells(right, down) - z;  // keeps small variances exact
        if (right * side.right + down * side.down < 0 || difference != difference) continue;
        sum += difference;
        squares += difference * difference;
        ++count;
      }
    const double shift = sum / count, m = z + shift, variance = std::max(0.0, squares / count - shift * shift);
    if (m == 0 || variance == 0) return m;
    const double signalVariance = std::max(0.0, (variance - m * m * smoothSquared) / (1 + smoothSquared));
    return m + signalVariance / variance * (z - m);
  }
};

template <class Filter>
HRESULT Apply(const SpeckleFilter& settings, const PixelBlock& in, const Request& request, PixelBlock& out) {
  const std::int32_t border = settings.Border();
  const auto statistic = [&](toviFocalStatistic which, ComPtr<PixelBlock>& block) {
    block = PixelBlock::Create(out.Width(), out.Height(), out.Bands(), rstF64);
    const FocalFilter filter{.statistic = which, .columns = settings.size, .rows = settings.size};
    return filter.Compute(in, request.column - border, request.row - border, *block);
  };
  ComPtr<PixelBlock> means, deviations;
  RETURN_IF_FAILED(statistic(toviFocalMean, means));
  RETURN_IF_FAILED(statistic(toviFocalStandardDeviation, deviations));

  const Filter filter(settings);
  return MapWindows(in, request, out, border, Store::RoundClamp, [&](CellsAround<double> cells, At at) {
    const std::int64_t pixel = std::int64_t{at.row} * out.Width() + at.column;
    const double m = means->Pixels<double>(at.band)[pixel];
    return m == 0 ? 0 : filter(cells, m, deviations->Pixels<double>(at.band)[pixel]);  // most filters divide by m
  });
}

}  // namespace

HRESULT SpeckleFilter::Compute(const PixelBlock& in, const Request& request, PixelBlock& out) const {
  switch (type) {
    case toviSpeckleEnhancedLee: return Apply<EnhancedLee>(*this, in, request, out);
    case toviSpeckleFrost: return Apply<Frost>(*this, in, request, out);
    case toviSpeckleGammaMAP: return Apply<GammaMAP>(*this, in, request, out);
    case toviSpeckleKuan: return Apply<Kuan>(*this, in, request, out);
    case toviSpeckleLee: return Apply<Lee>(*this, in, request, out);
    case toviSpeckleRefinedLee: return Apply<RefinedLee>(*this, in, request, out);
  }
  return E_INVALIDARG;
}

}  // namespace tovi
