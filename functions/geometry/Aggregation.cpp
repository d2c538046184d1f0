#include "functions/geometry/Aggregation.h"

#include <numbers>

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/Placement.h"
#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

// The cells that a column or a row of pixels covers. A cell is included if at least a fifth of it is covered, so
// adjacent pixels may share cells. A pixel that covers less of every cell gets the one under its centre.
struct CellRange {
  std::int64_t first, end;
};
CellRange CellsUnder(double from, double to) {
  const auto cellAt = [](double place) { return static_cast<std::int64_t>(std::floor(place)); };
  const CellRange covered{cellAt(from + 0.2), cellAt(to + 0.8)};
  if (covered.first < covered.end) return covered;
  const std::int64_t middle = cellAt((from + to) / 2);
  return {middle, middle + 1};
}

CellRange ClampRange(CellRange range, CellRange limits) {
  return {std::clamp(range.first, limits.first, limits.end), std::clamp(range.end, limits.first, limits.end)};
}

// The cells that the input covers. Without this limit, a loop could visit far too many empty cells: if the cell size is
// in metres and the raster in degrees, one pixel may be a million times as large as the whole input.
struct Coverage {
  CellRange columns, rows;
};
Coverage CoverageOf(const Grid& input, const Grid& cells) {
  constexpr std::int64_t far = std::int64_t{1} << 40;
  // There is no limit if the references differ, or if a place has several coordinates, like 190 and -170 degrees.
  if (!IsSameSpatialReference(input.reference, cells.reference) || NeedsLongitudeShift(cells, input))
    return {{-far, far}, {-far, far}};
  const auto rangeOf = [&](double from, double to, double cell) {
    const auto limited = [&](double index) { return static_cast<std::int64_t>(std::clamp<double>(index, -far, far)); };
    return CellRange{limited(from / cell) - 2, limited(to / cell) + 2};  // with a margin for rounding
  };
  const WKSEnvelope &covered = input.extent, &whole = cells.extent;
  return {rangeOf(covered.xmin - whole.xmin, covered.xmax - whole.xmin, cells.CellWidth()),
          rangeOf(whole.ymax - covered.ymax, whole.ymax - covered.ymin, cells.CellHeight())};
}

// The rows of cells under a block. They are read in strips, because one block may cover the whole input.
class CellRows {
 public:
  CellRows(const Input& input, const Request& request, const Grid& cells, CellRange columns, std::int64_t endRow,
           const PixelBlock& output)
      : m_input(input), m_reader(request.reader->Copy()), m_columns(columns), m_endRow(endRow), m_output(output) {
    m_reader->view.grid = cells;
    m_reader->view.pixelType = output.Type();
    m_values.resize(static_cast<std::size_t>(Width() * output.Bands()));
  }

  HRESULT MoveTo(std::int64_t row) {
    if (!m_strip || row < m_stripRow || row >= m_stripRow + m_strip->Height()) RETURN_IF_FAILED(ReadStrip(row));
    m_firstPixelOfRow = (row - m_stripRow) * Width();
    for (std::int32_t band = 0; band < m_output.Bands(); ++band)
      LoadPixels(*m_strip, band, m_firstPixelOfRow, Width(), m_values.data() + band * Width());
    return S_OK;
  }
  // Columns are counted from the first one under the block.
  const double* Values(std::int32_t band) const { return m_values.data() + band * Width(); }
  bool AllValid(std::int32_t band) const { return m_strip->Mask(band).AllValid(m_firstPixelOfRow, Width()); }
  bool IsValid(std::int32_t band, std::int64_t column) const {
    return m_strip->Mask(band).IsValid(m_firstPixelOfRow + column);
  }

 private:
  std::int64_t Width() const { return m_columns.end - m_columns.first; }

  HRESULT ReadStrip(std::int64_t row) {
    constexpr std::int64_t valuesOfStrip = std::int64_t{2} << 20;
    if (IsCancelled()) return E_CANCELLED;
    if (!std::in_range<std::int32_t>(Width())) return E_OUTOFMEMORY;
    const std::int64_t rows = std::clamp<std::int64_t>(valuesOfStrip / std::ssize(m_values), 1, m_endRow - row);
    m_stripRow = row;
    m_strip = PixelBlock::Create(static_cast<std::int32_t>(Width()), static_cast<std::int32_t>(rows), m_output.Bands(),
                                 m_output.Type());
    return m_input.Read({m_columns.first, row, m_reader, m_reader->view.grid}, *m_strip);
  }

  const Input& m_input;
  const ComPtr<Raster> m_reader;
  const CellRange m_columns;
  const std::int64_t m_endRow;
  const PixelBlock& m_output;
  ComPtr<PixelBlock> m_strip;
  std::int64_t m_stripRow = 0;         // the first row of the strip
  std::int64_t m_firstPixelOfRow = 0;  // in the strip
  std::vector<double> m_values;        // of the current row, band after band
};

// Aggregates the cells under one row of pixels, in each band.
class Totals {
 public:
  Totals(Aggregate method, std::vector<CellRange> columns, std::int32_t bands)
      : m_method(method), m_columns(std::move(columns)), m_bands(static_cast<std::size_t>(bands)) {}

  void Reset() {
    constexpr double most = std::numeric_limits<double>::max();
    const double start = m_method == aggregateMinimum ? most : m_method == aggregateMaximum ? -most : 0;
    for (Band& band : m_bands) {
      band.values.assign(m_columns.size(), start);
      band.counts.assign(m_columns.size(), 0);
    }
  }

  void Add(const CellRows& cells) {
    if (m_method == aggregateVectorAverage) return AddVectors(cells);
    for (std::int32_t band = 0; band < std::ssize(m_bands); ++band) {
      if (m_method == aggregateAverage) Fold(cells, band, [](double sum, double v) { return sum + v; });
      if (m_method == aggregateMinimum) Fold(cells, band, [](double least, double v) { return std::min(least, v); });
      if (m_method == aggregateMaximum) Fold(cells, band, [](double most, double v) { return std::max(most, v); });
    }
  }

  // All pixels of the row must be marked as valid before.
  void StoreRow(PixelBlock& out, std::int32_t row) {
    if (m_method == aggregateAverage || m_method == aggregateVectorAverage)
      for (Band& band : m_bands)
        for (std::size_t i = 0; i < m_columns.size(); ++i) band.values[i] /= static_cast<double>(band.counts[i]);
    if (m_method == aggregateVectorAverage) ToMagnitudesAndDirections(QueryMinMax(out.Type()).low < 0);
    const std::int64_t first = std::int64_t{row} * out.Width();
    for (std::int32_t index = 0; index < out.Bands(); ++index) {
      const Band& band = m_bands[static_cast<std::size_t>(index)];
      for (std::int32_t i = 0; i < out.Width(); ++i)
        if (band.counts[static_cast<std::size_t>(i)] == 0) out.Mask(index).SetInvalid(first + i);
      StorePixels(band.values.data(), out, index, first, out.Width(), Store::TruncateClamp);
    }
  }

 private:
  struct Band {
    std::vector<double> values;        // the sum or extreme of each pixel
    std::vector<std::int64_t> counts;  // of valid cells
  };

  template <class Combine>
  void Fold(const CellRows& cells, std::int32_t index, Combine combine) {
    Band& band = m_bands[static_cast<std::size_t>(index)];
    const double* const values = cells.Values(index);
    const bool allValid = cells.AllValid(index);
    for (std::size_t i = 0; i < m_columns.size(); ++i) {
      double total = band.values[i];
      std::int64_t count = 0;
      for (std::int64_t column = m_columns[i].first; column < m_columns[i].end; ++column) {
        if (!allValid && !cells.IsValid(index, column)) continue;
        total = combine(total, values[column]);
        ++count;
      }
      band.values[i] = total;
      band.counts[i] += count;
    }
  }

  // Sums the components of the vectors in the two bands. Both magnitude and direction must be valid. It does not matter
  // from where directions are counted, because the result is counted in the same way.
  void AddVectors(const CellRows& cells) {
    const double *magnitudes = cells.Values(0), *directions = cells.Values(1);
    for (std::size_t i = 0; i < m_columns.size(); ++i)
      for (std::int64_t column = m_columns[i].first; column < m_columns[i].end; ++column) {
        if (!cells.IsValid(0, column) || !cells.IsValid(1, column)) continue;
        const double angle = directions[column] * std::numbers::pi / 180;
        m_bands[0].values[i] += magnitudes[column] * std::cos(angle);
        m_bands[1].values[i] += magnitudes[column] * std::sin(angle);
        for (Band& band : m_bands) ++band.counts[i];
      }
  }

  // Directions are in (-180, 180], or in [0, 360) for unsigned pixels.
  void ToMagnitudesAndDirections(bool isSigned) {
    for (std::size_t i = 0; i < m_columns.size(); ++i) {
      const double u = m_bands[0].values[i], v = m_bands[1].values[i];
      const double direction = std::atan2(v, u) * 180 / std::numbers::pi;
      m_bands[0].values[i] = std::sqrt(u * u + v * v);
      // Directions between -1 and 0 stay, because they are truncated to 0.
      m_bands[1].values[i] = !isSigned && direction <= -1 ? direction + 360 : direction;
    }
  }

  const Aggregate m_method;
  const std::vector<CellRange> m_columns;  // the cells under each pixel
  std::vector<Band> m_bands;
};

}  // namespace

HRESULT AggregateCells(Aggregate method, const Input& input, const Grid& cells, const Request& request,
                       PixelBlock& out) {
  const Coverage covered = CoverageOf(input.raster->view.grid, cells);
  const Grid& grid = request.grid;
  const double left = (grid.extent.xmin - cells.extent.xmin) / cells.CellWidth();  // in cells
  const double top = (cells.extent.ymax - grid.extent.ymax) / cells.CellHeight();
  const NumberPair pixelSize{grid.CellWidth() / cells.CellWidth(), grid.CellHeight() / cells.CellHeight()};
  const auto columnsOf = [&](std::int32_t i) {
    const auto column = static_cast<double>(request.column + i);
    return ClampRange(CellsUnder(left + column * pixelSize.x, left + (column + 1) * pixelSize.x), covered.columns);
  };
  const auto rowsOf = [&](std::int32_t i) {
    const auto row = static_cast<double>(request.row + i);
    return ClampRange(CellsUnder(top + row * pixelSize.y, top + (row + 1) * pixelSize.y), covered.rows);
  };
  const CellRange allColumns{columnsOf(0).first, columnsOf(out.Width() - 1).end};
  if (allColumns.first >= allColumns.end) {
    out.Clear();
    return S_OK;
  }
  std::vector<CellRange> columns;
  for (std::int32_t i = 0; i < out.Width(); ++i)
    columns.push_back({columnsOf(i).first - allColumns.first, columnsOf(i).end - allColumns.first});

  out.SetAllValid();
  return ParallelRows(out, [&](std::int32_t firstRow, std::int32_t endRow) -> HRESULT {
    CellRows rows(input, request, cells, allColumns, rowsOf(endRow - 1).end, out);
    Totals totals(method, columns, out.Bands());
    for (std::int32_t row = firstRow; row < endRow; ++row) {
      totals.Reset();
      for (auto [cellRow, end] = rowsOf(row); cellRow < end; ++cellRow) {
        RETURN_IF_FAILED(rows.MoveTo(cellRow));
        totals.Add(rows);
      }
      totals.StoreRow(out, row);
    }
    return S_OK;
  });
}

}  // namespace tovi
