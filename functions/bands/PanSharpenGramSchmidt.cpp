/*
 * Sharpens coarse colour bands with a finer panchromatic block, by a Gram-Schmidt transform and
 * its inverse. The constructor turns weights and statistics into a matrix of shares and into a
 * gain and bias for the panchromatic band. Run then splits the colours into components,
 * interpolates these row by row to the fine cells, puts the adjusted panchromatic band in the
 * place of the first component and adds the shares back. The last two methods help to find
 * weights: one gathers products of the colours with the panchromatic band, the other solves for
 * the weights.
 */
#include "functions/bands/PanSharpenGramSchmidt.h"

#include <Eigen/Eigenvalues>
#include <cstring>
#include <numeric>

#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

FOR_WIDE_VECTORS void AddScaled(double* sum, double factor, const double* values, std::int64_t count) {
  for (std::int64_t i = 0; i < count; ++i) sum[i] += factor * values[i];
}

// A block whose mask shows the colour cells that are valid in all bands and have a valid panchromatic cell over them.
ComPtr<PixelBlock> UsableCells(const PixelBlock& pan, const PixelBlock& colour) {
  auto usable = ValidInAllBands(colour);
  const BitMask fine = pan.Mask(0);
  // Without gaps in the panchromatic band, the mask of the colours is already the answer, and the
  // walk over the fine cells is saved.
  if (fine.AllValid()) return usable;
  const std::int32_t across = pan.Width() / colour.Width(), down = pan.Height() / colour.Height();
  const auto covered = PixelBlock::Create(colour.Width(), colour.Height(), 1, rstU8);
  BitMask coarse = covered->Mask(0);
  // The mask starts empty and one valid fine cell is enough to set a coarse one. With 4 fine cells
  // per side and 10 coarse columns, fine row 9 and column 6 set cell 9 / 4 * 10 + 6 / 4 = 21.
  coarse.SetAllInvalid();
  for (std::int64_t row = 0; row < pan.Height(); ++row)
    for (std::int64_t column = 0; column < pan.Width(); ++column)
      if (fine.IsValid(row * pan.Width() + column)) coarse.SetValid(row / down * colour.Width() + column / across);
  usable->Mask(0).Intersect(coarse);
  return usable;
}

// Where a fine cell lies along one axis: between the coarse cells `next - 1` and `next`.
struct Between {
  // With a ratio of 4, fine cell 0 gets next = 0 and a step of 2, so its fraction is 5 / 8: it
  // lies between the cells -1 and 0, nearer to 0. With a ratio of 3, the fractions of the cells 0
  // to 3 are 1, 0, 0.5 and 1. `next` runs from 0 to the number of coarse cells, so both neighbours
  // can lie one cell outside.
  Between(std::int32_t fine, std::int32_t ratio) : next((fine + (ratio + 1) / 2) / ratio) {
    const std::int32_t step = (fine + (ratio + 1) / 2) % ratio;
    // Odd ratios go from one coarse value right to the next.
    if (ratio % 2 == 0) fraction = (2.0 * step + 1) / (2.0 * ratio);
    else if (ratio > 1) fraction = static_cast<double>(step) / (ratio - 1);
  }

  std::int32_t next;
  double fraction = 0;
};

// Interpolates the bands of a coarse block bilinearly, one fine row at a time. Invalid cells and those outside have no
// part in it: the weights of the others are scaled up.
class UpSampler {
 public:
  // The block is kept by reference and must outlive the sampler. Positions along a row are the
  // same for all rows, so they are worked out once here.
  UpSampler(const PixelBlock& coarse, std::int32_t across, std::int32_t down, std::int32_t firstColumn,
            std::int32_t width)
      : m_coarse(coarse), m_down(down), m_width(static_cast<std::size_t>(width)), m_divisors(m_width) {
    for (std::int32_t column = 0; column < width; ++column) {
      const Between between(firstColumn + column, across);
      m_next.push_back(between.next);
      m_fractions.push_back(between.fraction);
    }
  }

  // Band after band into `out`; `isValid` gets 0 where no cell has a part.
  void Row(std::int32_t row, float* out, std::uint8_t* isValid) {
    const Between between(row, m_down);
    // After each call, m_upper holds the coarse row just before m_lower. When the fine rows go
    // down the image, the old lower row becomes the upper one and a single new row is spread.
    // Other orders give the same values but spread more rows.
    if (between.next != m_lower.row) {
      std::swap(m_upper, m_lower);
      if (m_upper.row != between.next - 1) Spread(between.next - 1, m_upper);
      Spread(between.next, m_lower);
    }
    const std::size_t bands = static_cast<std::size_t>(m_coarse.Bands());
    // The entry after the last band holds the validity. Weigh must come before Blend, because it
    // fills the divisors that Blend uses for this row.
    Weigh(between.fraction, Sides(m_upper, bands), Sides(m_lower, bands), isValid);
    for (std::size_t band = 0; band < bands; ++band)
      Blend(between.fraction, Sides(m_upper, band), Sides(m_lower, band), out + band * m_width);
  }

 private:
  // A coarse row as the fine cells see it. For each band, and last for the validity: the values to their left, then
  // those to their right. What is not valid is 0.
  struct SpreadRow {
    // No fine row asks for coarse row -2, as the lowest possible is -1, so the first call fills
    // both rows.
    std::int32_t row = -2;
    std::vector<double> values;
  };
  const double* Sides(const SpreadRow& spread, std::size_t band) const { return &spread.values[2 * band * m_width]; }

  void Spread(std::int32_t row, SpreadRow& out) const {
    const std::int32_t bands = m_coarse.Bands(), columns = m_coarse.Width();
    out.row = row;
    out.values.assign(2 * static_cast<std::size_t>(bands + 1) * m_width, 0);
    // A row outside the block stays all 0, including its validity, and so gets no weight.
    if (row < 0 || row >= m_coarse.Height()) return;
    const std::int64_t first = std::int64_t{row} * columns;
    const BitMask mask = m_coarse.Mask(0);
    // One cell of 0 on either side lets the loop below read the columns -1 and `columns` without a
    // test.
    std::vector<double> framed(static_cast<std::size_t>(columns) + 2);
    double *const cells = framed.data() + 1, *left = out.values.data();
    // The extra pass, with band == bands, writes 1 for valid cells and 0 for the others.
    // Interpolated like a band, it gives the total weight of the valid neighbours.
    for (std::int32_t band = 0; band <= bands; ++band) {
      for (std::int32_t column = 0; column < columns; ++column) {
        const double value = band < bands ? m_coarse.Pixels<double>(band)[first + column] : 1;
        cells[column] = mask.IsValid(first + column) ? value : 0;
      }
      double* const right = left + m_width;
      for (std::size_t i = 0; i < m_width; ++i) {
        left[i] = cells[m_next[i] - 1];
        right[i] = cells[m_next[i]];
      }
      left = right + m_width;
    }
  }

  // The four weights add up to 1. For x = 0.625 and y = 0.125 they are 0.328125, 0.546875,
  // 0.046875 and 0.078125. `toRight` is the distance from a left value to the right value of the
  // same fine cell.
  static double Mix(double x, double y, const double* upper, const double* lower, std::size_t toRight) {
    return (1 - y) * (1 - x) * upper[0] + (1 - y) * x * upper[toRight] + y * (1 - x) * lower[0] +
           y * x * lower[toRight];
  }

  FOR_WIDE_VECTORS void Weigh(double y, const double* upper, const double* lower, std::uint8_t* __restrict isValid) {
    constexpr double leastWeight = 1e-6;
    const std::size_t width = m_width;
    const double* const fractions = m_fractions.data();
    double* const __restrict divisors = m_divisors.data();
    for (std::size_t i = 0; i < width; ++i) {
      const double weight = Mix(fractions[i], y, upper + i, lower + i, width);
      // With four valid neighbours the divisor is exactly 1, free of the rounding in the sum of
      // weights. It is also 1 where almost no weight is left, which avoids a division by 0; such
      // cells are reported as invalid.
      const bool isWhole = upper[i] * upper[width + i] * lower[i] * lower[width + i] == 1;
      divisors[i] = (isWhole | (weight <= leastWeight)) ? 1 : weight;
      isValid[i] = weight > leastWeight;
    }
  }

  // Invalid neighbours are 0 in the sum, so dividing by the weight of the valid ones gives their
  // weighted mean. If valid neighbours with the value 50 have a weight of 0.4, the sum is 20 and
  // the result is 50 again.
  FOR_WIDE_VECTORS void Blend(double y, const double* upper, const double* lower, float* __restrict out) const {
    const std::size_t width = m_width;
    const double *const fractions = m_fractions.data(), *const divisors = m_divisors.data();
    for (std::size_t i = 0; i < width; ++i)
      out[i] = static_cast<float>(Mix(fractions[i], y, upper + i, lower + i, width) / divisors[i]);
  }

  const PixelBlock& m_coarse;
  std::int32_t m_down;
  std::size_t m_width;
  std::vector<std::int32_t> m_next;
  std::vector<double> m_fractions, m_divisors;
  SpreadRow m_upper, m_lower;
};

}  // namespace

// ---- the transform

BandMatrix PanSharpenGramSchmidt::ComputeGramSchmidtMatrix(const BandMatrix& covariance,
                                                           const std::vector<double>& weights) {
  const std::size_t bands = weights.size();
  const auto length = static_cast<std::int64_t>(bands);
  // The bands depend on the simulated pan, so one component is only noise from rounding. It counts as constant.
  double noise = 0;
  // The limit grows with the total variance of the bands, so it suits small and large pixel values
  // alike.
  for (std::size_t band = 0; band < bands; ++band) noise += 1e-12 * covariance[band][band];

  BandMatrix shares(bands + 1, std::vector<double>(bands + 1));
  BandMatrix components(bands, std::vector<double>(bands));  // each as a mix of the bands
  components[0] = weights;
  // Component i is band i - 1 less its shares in the earlier components; component 0 is the
  // weighted sum. Row i of `shares` is complete to the left of the diagonal when the loop gets
  // there. For two uncorrelated bands of variance 4 and weights of 0.5, component 0 has a variance
  // of 2 and a share of 1 in both bands. Component 1 is then (0.5, -0.5), with a share of -1 in
  // the second band.
  for (std::size_t i = 0; i < bands; ++i) {
    std::vector<double>& component = components[i];
    for (std::size_t j = 0; j < i; ++j) AddScaled(component.data(), -shares[i][j], components[j].data(), length);
    if (i > 0) component[i - 1] += 1;
    // The product of the covariance matrix and the component is the covariance of the component
    // with each band. Its product with the component again is the component's own variance.
    std::vector<double> withBands(bands);
    for (std::size_t band = 0; band < bands; ++band)
      withBands[band] = Dot(covariance[band].data(), component.data(), length);
    const double variance = Dot(component.data(), withBands.data(), length);
    // Skipping leaves the column at 0, so the component takes no part later, and nothing is
    // divided by a variance near 0.
    if (variance <= noise) continue;
    shares[i][i] = variance;
    for (std::size_t band = i; band < bands; ++band) shares[band + 1][i] = withBands[band] / variance;
  }
  return shares;
}

// The shares are computed from m_weights, because `weights` has been moved from by then. This
// relies on m_weights being declared before m_shares.
PanSharpenGramSchmidt::PanSharpenGramSchmidt(std::vector<double> weights, const Distribution& colour,
                                             const Distribution& pan, double maximum)
    : m_weights(std::move(weights)),
      m_shares(ComputeGramSchmidtMatrix(colour.covariance, m_weights)),
      m_maximum(maximum) {
  const double panVariance = pan.covariance[0][0];
  // The first diagonal entry is the variance of the simulated band. If that band has mean 100 and
  // deviation 20, and the real one 300 and 40, the gain is 0.5 and the bias -50, so 340 becomes
  // 120. A constant panchromatic band gets a gain of 1 and is merely shifted.
  m_gain = panVariance > 0 ? std::sqrt(m_shares[0][0]) / std::sqrt(panVariance) : 1;
  m_bias = std::inner_product(m_weights.begin(), m_weights.end(), colour.means.begin(), 0.0) - m_gain * pan.means[0];
}

PanSharpenGramSchmidt PanSharpenGramSchmidt::OfBlocks(std::vector<double> weights, const PixelBlock& pan,
                                                      const PixelBlock& colour, double maximum) {
  Moments ofColour(colour.Bands()), ofPan(1);
  // Colour cells without any valid panchromatic cell over them are left out, while the
  // panchromatic statistics use all its valid cells.
  ofColour.Add(colour, UsableCells(pan, colour)->Mask(0));
  ofPan.Add(pan, pan.Mask(0));
  return {std::move(weights), ofColour.Summarise(), ofPan.Summarise(), maximum};
}

// The components after the simulated pan, one for each band. The first band's mask holds for all.
ComPtr<PixelBlock> PanSharpenGramSchmidt::ForwardTransform(const PixelBlock& pan, const PixelBlock& colour) const {
  auto components = PixelBlock::Create(colour.Width(), colour.Height(), colour.Bands(), rstF64);
  components->Mask(0).Intersect(UsableCells(pan, colour)->Mask(0));
  for (std::int64_t first = 0; first < colour.Count(); first += runLength) {
    const std::int64_t count = std::min(runLength, colour.Count() - first);
    // The weighted sum builds up here band by band, so it must start at 0 for each run. It is not
    // part of the returned block, because Run puts the real panchromatic band in its place.
    double simulated[runLength] = {};
    std::vector<double*> runs{simulated};
    for (std::int32_t band = 0; band < colour.Bands(); ++band) {
      runs.push_back(components->Pixels<double>(band) + first);
      LoadPixels(colour, band, first, count, runs.back());
      AddScaled(simulated, m_weights[static_cast<std::size_t>(band)], runs.back(), count);
    }
    // The bands are changed in place, in ascending order: by the time runs[j] is subtracted from a
    // later run, it is already a component. Another order would subtract plain bands.
    for (std::size_t i = 1; i < runs.size(); ++i)
      for (std::size_t j = 0; j < i; ++j) AddScaled(runs[i], -m_shares[i][j], runs[j], count);
  }
  return components;
}

namespace {

// The fine cells are computed in single precision.
FOR_WIDE_VECTORS void AddScaled(float* sum, float factor, const float* values, std::int64_t count) {
  for (std::int64_t i = 0; i < count; ++i) sum[i] += factor * values[i];
}

// Adds the change to the value instead of multiplying by the gain, so a gain of 1 and a bias of 0
// leave pixels exactly as they are.
FOR_WIDE_VECTORS void AdjustPanGainBias(float* pan, float gainLessOne, float bias, std::int64_t count) {
  for (std::int64_t i = 0; i < count; ++i) pan[i] = pan[i] + gainLessOne * pan[i] + bias;
}

}  // namespace

void PanSharpenGramSchmidt::Run(const PixelBlock& pan, const PixelBlock& colour, std::int32_t column, std::int32_t row,
                                PixelBlock& out) const {
  const ComPtr<PixelBlock> coarse = ForwardTransform(pan, colour);
  const std::int64_t width = out.Width();
  const std::int32_t bands = out.Bands();
  const double ofType = QueryMinMax(out.Type()).high;
  // The lower limit is 1. A maximum of 2047 on unsigned 16-bit output gives 1 to 2047, and a
  // maximum of 0 leaves the upper limit to the type.
  const Store rule = Store::RoundClamp.Within({1, m_maximum > 0 ? std::min(m_maximum, ofType) : ofType});
  for (std::int32_t band = 0; band < bands; ++band)
    out.Mask(band).Copy(pan.Mask(0), 0, 0, column, row, out.Width(), out.Height());

  ParallelRows(out.Height(), [&](std::int32_t firstRow, std::int32_t endRow) {
    // The sampler remembers its last two coarse rows, so each range of rows needs its own, along
    // with its own buffers.
    UpSampler upSampler(*coarse, pan.Width() / colour.Width(), pan.Height() / colour.Height(), column, out.Width());
    // Holds bands + 2 rows: the adjusted panchromatic row as component 0, then one interpolated
    // component per band, and last the result.
    std::vector<float> room(static_cast<std::size_t>((bands + 2) * width));
    std::vector<std::uint8_t> isValid(static_cast<std::size_t>(width));
    float *const components = room.data(), *const result = components + (bands + 1) * width;
    for (std::int32_t y = firstRow; y < endRow; ++y) {
      LoadPixels(pan, 0, std::int64_t{row + y} * pan.Width() + column, width, components);
      AdjustPanGainBias(components, static_cast<float>(m_gain - 1), static_cast<float>(m_bias), width);
      upSampler.Row(row + y, components + width, isValid.data());
      // One quick search per row saves the pass over the pixels for each band when there are no
      // gaps, which is the case if all cells got a weight.
      const bool hasGaps = std::memchr(isValid.data(), 0, isValid.size()) != nullptr;
      for (std::int32_t band = 0; band < bands; ++band) {
        for (std::int64_t x = 0; hasGaps && x < width; ++x)
          if (!isValid[static_cast<std::size_t>(x)]) out.Mask(band).SetInvalid(y * width + x);
        const std::vector<double>& shares = m_shares[static_cast<std::size_t>(band) + 1];
        // Undoes ForwardTransform: a band is its own component, with a share of 1, plus its shares
        // in the components before it. Those include component 0, now the adjusted panchromatic
        // row, which brings in the detail.
        std::copy_n(components + (band + 1) * width, width, result);
        for (std::int32_t j = 0; j <= band; ++j)
          AddScaled(result, static_cast<float>(shares[static_cast<std::size_t>(j)]), components + j * width, width);
        StorePixels(result, out, band, y * width, width, rule);
      }
    }
  });
}

// ---- weights from the data

PanCovariance PanSharpenGramSchmidt::AccumulatePanMSCovar(const PixelBlock& pan, const PixelBlock& colour,
                                                          const std::vector<double>& colourMeans, double panMean) {
  // The sums are not divided by the count, so the results of several blocks can be added up before
  // the division.
  const std::int32_t across = pan.Width() / colour.Width(), down = pan.Height() / colour.Height();
  const auto columns = static_cast<std::size_t>(colour.Width());
  const ComPtr<PixelBlock> usable = UsableCells(pan, colour);
  PanCovariance result{static_cast<double>(usable->Mask(0).CountValidBits()), std::vector<double>(colourMeans.size())};
  std::vector<double> fine(static_cast<std::size_t>(pan.Width())), values(columns), coarse, counts;
  for (std::int64_t row = 0; row < colour.Height(); ++row) {
    coarse.assign(columns, 0);
    counts.assign(columns, 0);
    for (std::int64_t y = row * down; y < (row + 1) * down; ++y) {
      LoadPixelsOrNaN(pan, 0, y * pan.Width(), pan.Width(), fine.data());
      const double* value = fine.data();
      for (std::size_t x = 0; x < columns; ++x) {
        // `value` runs on through the whole fine row, `across` cells for each colour cell. Missing
        // cells add to neither sum nor count: 10, 12, 14 and a gap give 36 / 3 = 12.
        for (const double* end = value + across; value < end; ++value) {
          coarse[x] += std::isnan(*value) ? 0 : *value;
          counts[x] += std::isnan(*value) ? 0 : 1;
        }
      }
    }
    // Cells that are not usable get a deviation of 0, so they add nothing to the products below. A
    // usable cell has at least one valid fine cell, so its count is not 0.
    const std::int64_t first = row * colour.Width();
    for (std::size_t x = 0; x < columns; ++x)
      coarse[x] = usable->Mask(0).IsValid(first + static_cast<std::int64_t>(x)) ? coarse[x] / counts[x] - panMean : 0;
    for (std::size_t band = 0; band < colourMeans.size(); ++band) {
      LoadPixels(colour, static_cast<std::int32_t>(band), first, colour.Width(), values.data());
      for (double& value : values) value -= colourMeans[band];
      result.sums[band] += Dot(values.data(), coarse.data(), colour.Width());
    }
  }
  return result;
}

// A covariance matrix is symmetric, so its eigenvectors are its singular vectors.
std::vector<double> PanSharpenGramSchmidt::ComputeMSToPanWeights(const BandMatrix& covariance,
                                                                 const std::vector<double>& withPan) {
  constexpr double leastSingularValue = 0.0001;
  // The size comes from `withPan`. The matrix may be larger, as just its first rows and columns
  // are read.
  const auto bands = std::ssize(withPan);
  Eigen::MatrixXd matrix(bands, bands);
  for (Eigen::Index row = 0; row < bands; ++row)
    matrix.row(row) = Eigen::Map<const Eigen::RowVectorXd>(covariance[static_cast<std::size_t>(row)].data(), bands);
  const Eigen::SelfAdjointEigenSolver<Eigen::MatrixXd> solver(matrix);
  std::vector<double> weights(withPan.size());
  for (Eigen::Index i = 0; i < bands; ++i) {
    const double value = solver.eigenvalues()[i];
    const double* const direction = solver.eigenvectors().col(i).data();
    // Adds up the solution along the eigenvectors. Directions with almost no variance, as with two
    // identical bands, are left out, because dividing by their values would give huge weights. A
    // matrix with 4 and 0 on its diagonal and `withPan` of (2, 0) gives the weights 0.5 and 0.
    if (std::abs(value) >= leastSingularValue)
      AddScaled(weights.data(), Dot(direction, withPan.data(), bands) / value, direction, bands);
  }
  return weights;
}

}  // namespace tovi
