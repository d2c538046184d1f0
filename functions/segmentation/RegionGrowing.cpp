#include "functions/segmentation/RegionGrowing.h"

#include <map>

#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

// Regions grow over squares of cells. Only squares that a region reaches are read.
constexpr std::int64_t squareSide = 512;

CellRange Intersection(const CellRange& a, const CellRange& b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

// The cells around a seed that its region can reach.
CellRange BoxOf(const RegionGrowSeed& seed) {
  return {seed.column - seed.radius + 1, seed.row - seed.radius + 1, seed.column + seed.radius, seed.row + seed.radius};
}

// The part of a region in one square.
struct RegionPart {
  CellRange cells;
  std::vector<std::uint8_t> bits;  // a mask over these cells; empty if the region has all of them

  BitMask Mask() const {
    return {const_cast<std::uint8_t*>(bits.data()), static_cast<std::int32_t>(cells.Width()),
            static_cast<std::int32_t>(cells.Height())};
  }
};

struct GrownRegion {
  std::vector<double> colour;  // of the seed's pixel
  std::vector<RegionPart> parts;

  std::size_t Bytes() const {
    std::size_t bytes = sizeof *this;
    for (const RegionPart& part : parts) bytes += sizeof part + part.bits.size();
    return bytes;
  }
};

// Grows the region of one seed, run by run of cells in a row.
class RegionGrower {
 public:
  RegionGrower(const RegionGrowSeed& seed, const CellRange& cells, ReadCells read)
      : m_seed(seed), m_box(Intersection(BoxOf(seed), cells)), m_read(read) {}

  // `layout` is a block with the raster's pixel type and number of bands.
  HRESULT Grow(const PixelBlock& layout, GrownRegion& out);

 private:
  enum Cell : std::uint8_t { Outside, SimilarToSeed, InRegion };
  struct Square {
    CellRange cells;
    std::vector<std::uint8_t> states;  // of its cells, row by row

    std::uint8_t* Row(std::int64_t row) {
      return states.data() + static_cast<std::size_t>((row - cells.top) * cells.Width());
    }
  };
  struct Run {
    std::int64_t row, begin, end;
  };

  HRESULT Open(const PixelBlock& layout, Square& square) const;
  void AddToRegion(Square& square, const Run& run);

  const RegionGrowSeed& m_seed;
  const CellRange m_box;
  const ReadCells m_read;
  std::vector<double> m_colour;
  std::map<std::pair<std::int64_t, std::int64_t>, Square> m_squares;
  std::vector<Run> m_cellsToCheck;  // next to the region
};

// Finds the cells of a square that are similar to the seed and near it.
HRESULT RegionGrower::Open(const PixelBlock& layout, Square& square) const {
  const CellRange& cells = square.cells;
  const auto width = static_cast<std::int32_t>(cells.Width()), height = static_cast<std::int32_t>(cells.Height());
  const auto pixels = PixelBlock::ForReading(width, height, layout.Bands(), layout.Type());
  RETURN_IF_FAILED(m_read(cells.left, cells.top, *pixels));
  BitMask valid = pixels->Mask(0);
  for (std::int32_t band = 1; band < pixels->Bands(); ++band) valid.Intersect(pixels->Mask(band));
  square.states.assign(static_cast<std::size_t>(pixels->Count()), Outside);

  const double limit = m_seed.similarityThreshold * m_seed.similarityThreshold;
  const auto radius = static_cast<double>(m_seed.radius);
  std::vector<double> distances(static_cast<std::size_t>(width));
  VisitPixelType(pixels->Type(), [&]<class T>(T) {
    for (std::int64_t row = cells.top; row < cells.bottom; ++row) {
      const auto rowDistance = static_cast<double>(row - m_seed.row);
      const auto halfWidth = static_cast<std::int64_t>(std::sqrt(radius * radius - rowDistance * rowDistance) + 0.5);
      const std::int64_t begin = std::max(m_seed.column - halfWidth, cells.left) - cells.left;
      const std::int64_t end = std::min(m_seed.column + halfWidth + 1, cells.right) - cells.left;
      const std::int64_t first = (row - cells.top) * width;
      std::ranges::fill(distances, 0.0);
      for (std::int32_t band = 0; band < pixels->Bands(); ++band) {
        const T* const values = pixels->Pixels<T>(band) + first;
        const double wanted = m_colour[static_cast<std::size_t>(band)];
        for (std::int64_t column = begin; column < end; ++column) {
          const double difference = wanted - static_cast<double>(values[column]);
          distances[static_cast<std::size_t>(column)] += difference * difference;
        }
      }
      std::uint8_t* const states = square.Row(row);
      for (std::int64_t column = begin; column < end; ++column)
        states[column] = distances[static_cast<std::size_t>(column)] < limit ? SimilarToSeed : Outside;
      if (valid.AllValid(first, width)) continue;
      for (std::int64_t column = begin; column < end; ++column)
        if (!valid.IsValid(first + column)) states[column] = Outside;
    }
  });
  // The seed belongs to its region, whatever the threshold.
  if (cells.Has(m_seed.column, m_seed.row)) square.Row(m_seed.row)[m_seed.column - cells.left] = SimilarToSeed;
  return S_OK;
}

// Adds the similar cells of a run to the region, with those connected to them in the same row. Adds the cells
// around them to `m_cellsToCheck`.
void RegionGrower::AddToRegion(Square& square, const Run& run) {
  const CellRange& cells = square.cells;
  std::uint8_t* const states = square.Row(run.row);
  const auto stateOf = [&](std::int64_t column) -> std::uint8_t& { return states[column - cells.left]; };
  for (std::int64_t column = run.begin; column < run.end; ++column) {
    if (stateOf(column) != SimilarToSeed) continue;
    std::int64_t begin = column, end = column + 1;
    while (begin > cells.left && stateOf(begin - 1) == SimilarToSeed) --begin;
    while (end < cells.right && stateOf(end) == SimilarToSeed) ++end;
    std::fill(&stateOf(begin), &stateOf(begin) + (end - begin), InRegion);
    m_cellsToCheck.push_back({run.row - 1, begin - 1, end + 1});
    m_cellsToCheck.push_back({run.row + 1, begin - 1, end + 1});
    if (begin == cells.left) m_cellsToCheck.push_back({run.row, begin - 1, begin});
    if (end == cells.right) m_cellsToCheck.push_back({run.row, end, end + 1});
    column = end;  // which is outside, or not similar
  }
}

HRESULT RegionGrower::Grow(const PixelBlock& layout, GrownRegion& out) {
  const auto pixel = PixelBlock::ForReading(/*width=*/1, /*height=*/1, layout.Bands(), layout.Type());
  RETURN_IF_FAILED(m_read(m_seed.column, m_seed.row, *pixel));
  for (std::int32_t band = 0; band < pixel->Bands(); ++band) {
    if (!pixel->Mask(band).IsValid(0)) return S_OK;
    LoadPixels(*pixel, band, /*first=*/0, /*count=*/1, &m_colour.emplace_back());
  }
  m_cellsToCheck.push_back({m_seed.row, m_seed.column, m_seed.column + 1});
  while (!m_cellsToCheck.empty()) {
    Run run = m_cellsToCheck.back();
    m_cellsToCheck.pop_back();
    if (run.row < m_box.top || run.row >= m_box.bottom) continue;
    run.begin = std::max(run.begin, m_box.left);
    const std::int64_t end = std::min(run.end, m_box.right), top = run.row / squareSide * squareSide;
    for (; run.begin < end; run.begin = run.end) {
      const std::int64_t left = run.begin / squareSide * squareSide;
      run.end = std::min(end, left + squareSide);
      Square& square = m_squares[{top, left}];
      if (square.states.empty()) {
        if (IsCancelled()) return E_CANCELLED;
        square.cells = Intersection({left, top, left + squareSide, top + squareSide}, m_box);
        RETURN_IF_FAILED(Open(layout, square));
      }
      AddToRegion(square, run);
    }
  }

  out.colour = std::move(m_colour);
  for (const auto& [place, square] : m_squares) {
    const std::vector<std::uint8_t>& states = square.states;
    const auto count = std::ranges::count(states, InRegion);
    if (count == 0) continue;
    RegionPart& part = out.parts.emplace_back(RegionPart{square.cells, {}});
    if (count == std::ssize(states)) continue;
    part.bits.resize(MaskBytes(std::ssize(states)));
    BitMask mask = part.Mask();
    for (std::size_t cell = 0; cell < states.size(); ++cell)
      if (states[cell] == InRegion) mask.SetValid(static_cast<std::int64_t>(cell));
  }
  return S_OK;
}

// Writes a region into a block, whose first pixel is at (column, row).
template <class T>
void WriteRegion(const GrownRegion& region, double fillValue, std::int64_t column, std::int64_t row, PixelBlock& out) {
  const CellRange block{column, row, column + out.Width(), row + out.Height()};
  for (const RegionPart& part : region.parts) {
    const CellRange visible = Intersection(part.cells, block);
    if (visible.IsEmpty()) continue;
    const BitMask mask = part.Mask();
    for (std::int32_t band = 0; band < out.Bands(); ++band) {
      const double value = fillValue == noFillValue ? region.colour[static_cast<std::size_t>(band)] : fillValue;
      const T fill = StoreValue<T>(value, Store::TruncateWrap);
      for (std::int64_t y = visible.top; y < visible.bottom; ++y) {
        const std::int64_t first = (y - part.cells.top) * part.cells.Width() - part.cells.left;
        T* const pixels = out.Pixels<T>(band) + (y - row) * out.Width() - column;
        if (part.bits.empty()) std::fill(pixels + visible.left, pixels + visible.right, fill);
        else
          for (std::int64_t x = visible.left; x < visible.right; ++x)
            if (mask.IsValid(first + x)) pixels[x] = fill;
      }
    }
  }
}

// Makes pixels invalid that have the NoData value in all bands, if there are one or three bands.
template <class T>
void MaskNoData(double noData, PixelBlock& block) {
  if (block.Bands() != 1 && block.Bands() != 3) return;
  const T value = StoreValue<T>(noData, Store::TruncateWrap);
  for (std::int64_t pixel = 0; pixel < block.Count(); ++pixel) {
    bool isNoData = true;
    for (std::int32_t band = 0; band < block.Bands(); ++band) isNoData &= block.Pixels<T>(band)[pixel] == value;
    for (std::int32_t band = 0; band < block.Bands() && isNoData; ++band) block.Mask(band).SetInvalid(pixel);
  }
}

}  // namespace

HRESULT RegionGrowing::Read(std::int64_t column, std::int64_t row, PixelBlock& out) const {
  const CellRange block{column, row, column + out.Width(), row + out.Height()};
  std::vector<std::size_t> nearbySeeds;
  for (std::size_t i = 0; i < seeds.size(); ++i)
    if (seeds[i].radius >= 1 && cells.Has(seeds[i].column, seeds[i].row) &&
        !Intersection(BoxOf(seeds[i]), block).IsEmpty())
      nearbySeeds.push_back(i);
  const auto regionOf = [&](std::size_t i, std::shared_ptr<const GrownRegion>& region) {
    return grown.Get<GrownRegion>(i, region, [&](GrownRegion& newRegion, std::size_t& bytes) -> HRESULT {
      RETURN_IF_FAILED(RegionGrower(seeds[i], cells, read).Grow(out, newRegion));
      bytes = newRegion.Bytes();
      return S_OK;
    });
  };
  std::shared_ptr<const GrownRegion> region;
  for (const std::size_t i : nearbySeeds)  // begins with regions that no other thread is growing
    if (grown.Claim(i)) RETURN_IF_FAILED(regionOf(i, region));

  RETURN_IF_FAILED(read(column, row, out));
  HRESULT result = E_NOTIMPL;
  VisitPixelType(out.Type(), [&]<class T>(T) {
    result = S_OK;
    if (noData != keepsValuesOutside)
      for (std::int32_t band = 0; band < out.Bands(); ++band)
        std::fill_n(out.Pixels<T>(band), out.Count(), StoreValue<T>(noData, Store::TruncateWrap));
    for (const std::size_t i : nearbySeeds) {
      if (result = regionOf(i, region); Failed(result)) return;
      WriteRegion<T>(*region, seeds[i].fillValue, column, row, out);
    }
    if (noData != keepsValuesOutside) MaskNoData<T>(noData, out);
  });
  return result;
}

}  // namespace tovi
