/*
 * Spreads the differences between observations and a background over a grid, with a Gaussian
 * correlation between places. Build merges the observed cells until the number of pairs is
 * affordable, sorts them into strips of rows for quick searches, and solves a linear system for
 * one weight per cell. FindCorrections then sums, at each requested position, the weights of the
 * cells within reach times their correlations. Build must have succeeded before that, and
 * m_weights follows the order of m_cells, so the cells must not be sorted again afterwards.
 */
#include "functions/interpolation/OptimalAnalysis.h"

#include <Eigen/Core>
#include <tuple>

#include "platform/parallel/Threads.h"

namespace tovi {

constexpr double reachInLengths = 6;  // at this distance, the correlation is 1e-8

// The exponent is a sum of squares, so the correlation over a slanted distance is the product of
// those along columns and along rows. The other methods rely on this. One length gives 0.61, two
// give 0.14.
static double Correlation(double distanceInLengths) { return std::exp(-distanceInLengths * distanceInLengths / 2); }

// Index 0 is the cell itself and index `reach` the farthest cell, hence reach + 1 entries. Two
// cells per length and a reach of 12 give 13 entries, the last one exp(-18).
static std::vector<double> CorrelationsUpTo(std::int32_t reach, double cellsPerLength) {
  return ListOf(reach + 1, [&](std::int32_t cells) { return Correlation(cells / cellsPerLength); });
}

HRESULT OptimalAnalysis::Build(std::vector<ObservedCell> cells, const Grid& grid, double length, bool goesAroundWorld) {
  // Each iteration of the solver processes all pairs of cells that are within reach of each other.
  constexpr std::int64_t mostPairs = std::int64_t{1} << 25;
  m_columnsPerLength = length / grid.CellWidth();
  m_rowsPerLength = length / grid.CellHeight();
  m_columnsAroundWorld = goesAroundWorld ? grid.columns : 0;
  // The division is one of integers: 360 columns give 179, so the reach to both sides spans 359
  // columns, and no cell is found both eastwards and westwards.
  const double widest = goesAroundWorld ? (grid.columns - 1) / 2 : grid.columns;  // each cell counts only once
  // With a length of 500 and cells 10 wide, there are 50 columns per length and a reach of 300,
  // unless the grid is narrower.
  m_columnReach = static_cast<std::int32_t>(std::min(std::ceil(reachInLengths * m_columnsPerLength), widest));
  m_rowReach = static_cast<std::int32_t>(std::min(std::ceil(reachInLengths * m_rowsPerLength), grid.rows + 0.0));
  m_correlationByColumns = CorrelationsUpTo(m_columnReach, m_columnsPerLength);
  m_correlationByRows = CorrelationsUpTo(m_rowReach, m_rowsPerLength);
  m_cells = std::move(cells);
  // The first round, with side 1, only joins observations in the same cell. Each later square
  // consists of four earlier ones, so cells that are already joined can be joined again. The loop
  // ends at the latest when one cell is left.
  std::int32_t side = 1;
  do {
    MergeCells(side);
    SortIntoStrips();
    side *= 2;  // for fewer pairs
  } while (CountPairs() > mostPairs);
  return FindWeights();
}

// Combines several observations in one cell, or in a square of cells, into one that is as precise as all of them
// together.
void OptimalAnalysis::MergeCells(std::int32_t side) {
  constexpr double leastNoise = 1e-12;  // since an observation without any would have an infinite weight
  const auto squareOf = [side](const ObservedCell& cell) { return std::pair(cell.row / side, cell.column / side); };
  // Makes the cells of a square neighbours, so that one pass finds each group. A stable sort keeps
  // their order, and thus the rounding of the sums below, repeatable.
  std::ranges::stable_sort(m_cells, {}, squareOf);
  std::vector<ObservedCell> joined;
  for (auto first = m_cells.begin(); first != m_cells.end();) {
    const auto end = std::find_if(first, m_cells.end(), [&](const auto& c) { return squareOf(c) != squareOf(*first); });
    // A lone observation stays as it is, even with a noise of 0.
    if (end - first == 1) {
      joined.push_back(*first);
    } else {
      // Means weighted by 1 / noise. Noises of 1 and 0.25 give the precisions 1 and 4: differences
      // of 2 and 1 become (2 + 4) / 5 = 1.2, with a noise of 1 / 5 = 0.2.
      double precision = 0, difference = 0, column = 0, row = 0;
      for (auto cell = first; cell != end; ++cell) {
        const double cellPrecision = 1 / std::max(cell->noise, leastNoise);
        precision += cellPrecision;
        difference += cellPrecision * cell->difference;
        column += cellPrecision * cell->column;
        row += cellPrecision * cell->row;
      }
      // The mean place is rounded to a whole cell because Multiply looks correlations up by whole
      // distances. It stays in its square, so no two joined cells share a place.
      joined.push_back({static_cast<std::int32_t>(std::lround(column / precision)),
                        static_cast<std::int32_t>(std::lround(row / precision)), difference / precision,
                        1 / precision});
    }
    first = end;
  }
  m_cells = std::move(joined);
}

void OptimalAnalysis::SortIntoStrips() {
  // At least 1, since it is a divisor. ForEachRun must use the same height, or it would look in
  // the wrong strips.
  const std::int32_t height = std::max(m_rowReach, 1);
  std::ranges::sort(m_cells, {},
                    [height](const ObservedCell& c) { return std::tuple(c.row / height, c.column, c.row); });
  m_firstCellOfStrip = {0};
  // Strips without cells get the start of the next one, and so are empty ranges. With one cell in
  // strip 0 and one in strip 3, the list becomes 0, 1, 1, 1 and, with the end, 2.
  for (std::size_t i = 0; i < m_cells.size(); ++i)
    while (m_firstCellOfStrip.size() <= static_cast<std::size_t>(m_cells[i].row / height))
      m_firstCellOfStrip.push_back(i);
  m_firstCellOfStrip.push_back(m_cells.size());
}

// Calls use(first, end, turn) for ranges that include all cells within reach of a part of the map, and few others. Add
// `turn` to the columns of these cells. The order is the same for all parts.
template <class Use>
void OptimalAnalysis::ForEachRun(double firstColumn, double lastColumn, double firstRow, double lastRow,
                                 const Use& use) const {
  const std::int32_t height = std::max(m_rowReach, 1),
                     strips = static_cast<std::int32_t>(m_firstCellOfStrip.size()) - 1;
  // Clamps before the cast, which is undefined for numbers beyond the integer's range. The results
  // -1 and `strips` stand for places outside, and leave no strip to visit if the whole part is
  // there.
  const auto stripOf = [&](double row) {
    return static_cast<std::int32_t>(std::clamp(std::floor(row / height), -1.0, strips + 0.0));
  };
  const std::int32_t firstStrip = std::max(stripOf(firstRow - m_rowReach), 0),
                     lastStrip = std::min(stripOf(lastRow + m_rowReach), strips - 1);
  // Around the world, the turns are -360, 0 and 360 for 360 columns: a cell in column 350 is also
  // at -10, near column 5. Otherwise the only turn is 0, and the step of at least 1 ends the loop.
  for (std::int32_t turn = -m_columnsAroundWorld; turn <= m_columnsAroundWorld;
       turn += std::max(m_columnsAroundWorld, 1))
    for (std::int32_t strip = firstStrip; strip <= lastStrip; ++strip) {
      const auto begin =
          m_cells.begin() + static_cast<std::ptrdiff_t>(m_firstCellOfStrip[static_cast<std::size_t>(strip)]);
      const auto end =
          m_cells.begin() + static_cast<std::ptrdiff_t>(m_firstCellOfStrip[static_cast<std::size_t>(strip) + 1]);
      const auto place = [turn](const ObservedCell& cell) { return cell.column + double{0} + turn; };
      // Binary search works because a strip is sorted by column. Rows are not compared: with a
      // reach of 10, row 15 gets the strips with rows 0 to 29, although only 5 to 25 are within
      // reach. Callers must check the rows.
      const auto first = std::ranges::lower_bound(begin, end, firstColumn - m_columnReach, {}, place);
      const auto last = std::ranges::upper_bound(first, end, lastColumn + m_columnReach, {}, place);
      if (first != last)
        use(static_cast<std::size_t>(first - m_cells.begin()), static_cast<std::size_t>(last - m_cells.begin()), turn);
    }
}

// Counts what Multiply visits: both orders of a pair, each cell with itself, and cells of the
// visited strips that are too far away in rows.
std::int64_t OptimalAnalysis::CountPairs() const {
  std::int64_t pairs = 0;
  for (const ObservedCell& cell : m_cells)
    ForEachRun(cell.column, cell.column, cell.row, cell.row, [&](std::size_t first, std::size_t end, std::int32_t) {
      pairs += static_cast<std::int64_t>(end - first);
    });
  return pairs;
}

// Multiplies by the correlation matrix of the cells, with the noise added to its diagonal.
HRESULT OptimalAnalysis::Multiply(const double* numbers, double* products) const {
  constexpr std::int64_t step = 1, fewest = 16;
  // Each part writes only its own range of `products` and reads shared data that does not change
  // meanwhile, so no lock is needed.
  return ParallelParts(std::ssize(m_cells), step, fewest, [&](std::int64_t from, std::int64_t to) {
    for (std::int64_t i = from; i < to; ++i) {
      if (IsCancelled()) return E_CANCELLED;
      const ObservedCell& cell = m_cells[static_cast<std::size_t>(i)];
      // The runs below include the cell itself, with a correlation of 1. The diagonal is therefore
      // 1 + noise, as the preconditioner in FindWeights assumes.
      double sum = cell.noise * numbers[i];
      ForEachRun(
          cell.column, cell.column, cell.row, cell.row, [&](std::size_t first, std::size_t end, std::int32_t turn) {
            for (std::size_t k = first; k < end; ++k) {
              // This check also keeps the index within m_correlationByRows. Columns need none,
              // since ForEachRun limits them to the reach.
              const std::int32_t rows = std::abs(m_cells[k].row - cell.row);
              if (rows <= m_rowReach)
                sum +=
                    m_correlationByRows[static_cast<std::size_t>(rows)] *
                    m_correlationByColumns[static_cast<std::size_t>(std::abs(m_cells[k].column + turn - cell.column))] *
                    numbers[k];
            }
          });
      products[i] = sum;
    }
    return S_OK;
  });
}

// Solves (correlations + noise) weights = differences with the conjugate gradient method (M. R. Hestenes and E.
// Stiefel, 1952).
HRESULT OptimalAnalysis::FindWeights() {
  constexpr double tolerance = 1e-18;  // for the square of the residual
  constexpr int mostRounds = 300;      // exact observations close to each other may never converge
  const auto count = static_cast<Eigen::Index>(m_cells.size());
  m_weights.assign(m_cells.size(), 0);
  Eigen::Map<Eigen::VectorXd> weights(m_weights.data(), count);
  Eigen::VectorXd residual(count), scale(count), products(count);
  for (Eigen::Index i = 0; i < count; ++i) {
    const ObservedCell& cell = m_cells[static_cast<std::size_t>(i)];
    residual[i] = cell.difference;
    scale[i] = 1 / (1 + cell.noise);  // preconditioner: the inverse of the matrix's diagonal
  }
  Eigen::VectorXd scaled = residual.cwiseProduct(scale), direction = scaled;
  double size = residual.dot(scaled);  // the square of the residual, weighted by `scale`
  // Relative to the start, so the residual itself must shrink to about 1e-9 of it. Without cells,
  // or if all differences are 0, both sizes are 0: the loop does not run, and the weights stay 0.
  const double smallEnough = size * tolerance;
  for (int round = 0; round < mostRounds && size > smallEnough; ++round) {
    RETURN_IF_FAILED(Multiply(direction.data(), products.data()));
    const double curvature = direction.dot(products);
    // Also true for NaN. The weights found so far are kept, and the result is still S_OK.
    if (!(curvature > 0)) break;
    // A single cell with difference 2 and noise 1 takes one round: size 2, curvature 2, direction
    // 1, so its weight is 1, and the correction there is half the difference.
    weights += size / curvature * direction;
    residual -= size / curvature * products;
    scaled = residual.cwiseProduct(scale);
    const double next = residual.dot(scaled);
    // Needs the old `size`, which is replaced only afterwards.
    direction = scaled + next / size * direction;
    size = next;
  }
  return S_OK;
}

void OptimalAnalysis::FindCorrections(std::span<const double> columns, std::span<const double> rows,
                                      std::vector<double>& out) const {
  out.assign(columns.size() * rows.size(), 0);
  // The calls of front() and back() below need at least one column and one row.
  if (out.empty()) return;
  std::vector<double> along(columns.size());
  const auto add = [&](const ObservedCell& cell, double weight, double column) {
    // Finds the indices of the ascending `places` from place - reach to place + reach, both
    // included.
    const auto indicesWithin = [](std::span<const double> places, double place, double reach) {
      return std::pair(static_cast<std::size_t>(std::ranges::lower_bound(places, place - reach) - places.begin()),
                       static_cast<std::size_t>(std::ranges::upper_bound(places, place + reach) - places.begin()));
    };
    const auto [firstColumn, endColumn] = indicesWithin(columns, column, m_columnReach);
    const auto [firstRow, endRow] = indicesWithin(rows, cell.row, m_rowReach);
    // Computed once per cell and reused for each row. Entries outside this range may be left from
    // an earlier cell, but are not read. The tables of Multiply do not help here, since positions
    // can lie between cells.
    for (std::size_t x = firstColumn; x < endColumn; ++x)
      along[x] = Correlation((columns[x] - column) / m_columnsPerLength);
    for (std::size_t y = firstRow; y < endRow; ++y) {
      const double rowWeight = weight * Correlation((rows[y] - cell.row) / m_rowsPerLength);
      double* const line = out.data() + y * columns.size();
      for (std::size_t x = firstColumn; x < endColumn; ++x) line[x] += rowWeight * along[x];
    }
  };
  ForEachRun(columns.front(), columns.back(), rows.front(), rows.back(),
             [&](std::size_t first, std::size_t end, std::int32_t turn) {
               for (std::size_t i = first; i < end; ++i) add(m_cells[i], m_weights[i], m_cells[i].column + turn);
             });
}

}  // namespace tovi
