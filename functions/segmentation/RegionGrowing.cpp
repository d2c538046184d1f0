#include "functions/segmentation/RegionGrowing.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

// The cells around a seed that its region can reach.
CellRange BoxOf(const RegionGrowSeed& seed) {
  return {seed.column - seed.radius + 1, seed.row - seed.radius + 1, seed.column + seed.radius, seed.row + seed.radius};
}

CellRange Intersection(const CellRange& a, const CellRange& b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

CellRange Union(const CellRange& a, const CellRange& b) {
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}

// The pixels over which regions grow, and the region of each.
class RegionMap {
 public:
  RegionMap(const CellRange& cells, const PixelBlock& pixels)
      : m_cells(cells),
        m_pixels(pixels),
        m_labels(static_cast<std::size_t>(pixels.Count())),
        m_bits(MaskBytes(pixels.Count())),
        m_valid(m_bits.data(), pixels.Width(), pixels.Height()) {
    m_valid.SetAllValid();
    for (std::int32_t band = 0; band < pixels.Bands(); ++band) m_valid.Intersect(pixels.Mask(band));
  }

  std::int64_t IndexOf(std::int64_t column, std::int64_t row) const {
    return (row - m_cells.top) * m_cells.Width() + column - m_cells.left;
  }
  std::int32_t LabelOf(std::int64_t pixel) const { return m_labels[static_cast<std::size_t>(pixel)]; }

  template <class T>
  void GrowRegion(const RegionGrowSeed& seed, std::int32_t label);

 private:
  void OpenDisk(const RegionGrowSeed& seed, const CellRange& box);

  const CellRange m_cells;
  const PixelBlock& m_pixels;
  std::vector<std::int32_t> m_labels;  // 0: no region
  std::vector<std::uint8_t> m_bits;
  BitMask m_valid;  // in all bands
  // The cells of a seed's box that its region may still take, with closed cells all around the box.
  std::vector<std::uint8_t> m_isOpen;
};

void RegionMap::OpenDisk(const RegionGrowSeed& seed, const CellRange& box) {
  const std::int64_t stride = box.Width() + 2;
  const auto radius = static_cast<double>(seed.radius);
  m_isOpen.assign(static_cast<std::size_t>(stride * (box.Height() + 2)), 0);
  for (std::int64_t row = box.top; row < box.bottom; ++row) {
    const auto down = static_cast<double>(row - seed.row);
    const auto half = static_cast<std::int64_t>(std::sqrt(radius * radius - down * down) + 0.5);
    const std::int64_t first = std::max(seed.column - half, box.left),
                       end = std::min(seed.column + half + 1, box.right);
    std::fill_n(m_isOpen.begin() + (row - box.top + 1) * stride + first - box.left + 1, end - first, 1);
  }
}

template <class T>
void RegionMap::GrowRegion(const RegionGrowSeed& seed, std::int32_t label) {
  struct Place {
    std::int64_t pixel, inBox;
  };
  const std::int64_t start = IndexOf(seed.column, seed.row);
  if (!m_valid.IsValid(start)) return;
  std::vector<const T*> bands;
  std::vector<double> wanted;
  for (std::int32_t band = 0; band < m_pixels.Bands(); ++band) {
    bands.push_back(m_pixels.Pixels<T>(band));
    wanted.push_back(static_cast<double>(bands.back()[start]));
  }
  const double limit = seed.similarityThreshold * seed.similarityThreshold;
  const auto isLikeSeed = [&](std::int64_t pixel) {
    double distance = 0;
    for (std::size_t band = 0; band < bands.size(); ++band) {
      const double difference = wanted[band] - static_cast<double>(bands[band][pixel]);
      distance += difference * difference;
    }
    return distance < limit;
  };

  const CellRange box = Intersection(BoxOf(seed), m_cells);
  const std::int64_t boxStride = box.Width() + 2;
  OpenDisk(seed, box);
  std::vector<Place> front;
  const auto take = [&](const Place& place) {
    m_labels[static_cast<std::size_t>(place.pixel)] = label;
    front.push_back(place);
  };
  take({start, (seed.row - box.top + 1) * boxStride + seed.column - box.left + 1});
  while (!front.empty()) {
    const Place from = front.back();
    front.pop_back();
    for (std::int64_t down = -1; down <= 1; ++down)
      for (std::int64_t right = -1; right <= 1; ++right) {
        const Place next{from.pixel + down * m_cells.Width() + right, from.inBox + down * boxStride + right};
        if (!std::exchange(m_isOpen[static_cast<std::size_t>(next.inBox)], 0)) continue;
        if (m_valid.IsValid(next.pixel) && isLikeSeed(next.pixel)) take(next);
      }
  }
}

// Paints a block whose first pixel is number `first` of the field.
template <class T>
void FillRegions(const RegionMap& field, std::span<const RegionGrowSeed> seeds, const PixelBlock& pixels, double noData,
                 std::int64_t first, PixelBlock& out) {
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    const T* source = pixels.Pixels<T>(band);
    std::vector<T> fills{StoreValue<T>(noData, Store::TruncateWrap)};  // by label
    for (const RegionGrowSeed& seed : seeds)
      fills.push_back(seed.fillValue == noFillValue ? source[field.IndexOf(seed.column, seed.row)]
                                                    : StoreValue<T>(seed.fillValue, Store::TruncateWrap));
    T* painted = out.Pixels<T>(band);
    for (std::int64_t row = 0; row < out.Height(); ++row)
      for (std::int64_t column = 0; column < out.Width(); ++column, ++painted) {
        const std::int64_t pixel = first + row * pixels.Width() + column;
        const std::int32_t label = field.LabelOf(pixel);
        const bool isKept = label == 0 && noData == noNoDataValue;
        *painted = isKept ? source[pixel] : fills[static_cast<std::size_t>(label)];
      }
  }
}

// Makes the pixels invalid that have the value in all bands. With other than one or three bands it means no colour, and
// they stay valid.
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

HRESULT RegionGrowing::Read(std::int64_t column, std::int64_t row, std::int32_t width, std::int32_t height,
                            ReadCells read, ComPtr<PixelBlock>& out) const {
  constexpr std::int64_t mostPixels = std::numeric_limits<std::int32_t>::max();
  const CellRange block{column, row, column + width, row + height};
  CellRange window = block;
  std::vector<RegionGrowSeed> near;
  for (const RegionGrowSeed& seed : seeds) {
    if (seed.radius < 1 || !cells.Has(seed.column, seed.row)) continue;
    const CellRange box = Intersection(BoxOf(seed), cells), shown = Intersection(box, block);
    if (shown.Width() <= 0 || shown.Height() <= 0) continue;
    near.push_back(seed);
    window = Union(window, box);
  }
  if (window.Width() > mostPixels / window.Height()) return E_INVALIDARG;

  const auto pixels = PixelBlock::Create(static_cast<std::int32_t>(window.Width()),
                                         static_cast<std::int32_t>(window.Height()), bands, type);
  RETURN_IF_FAILED(read(window.left, window.top, *pixels));
  out = PixelBlock::Create(width, height, bands, type);
  CopyWindow(*pixels, static_cast<std::int32_t>(column - window.left), static_cast<std::int32_t>(row - window.top),
             *out, 0, 0, width, height);
  RegionMap field(window, *pixels);
  HRESULT result = E_NOTIMPL;
  VisitPixelType(type, [&]<class T>(T) {
    result = S_OK;
    for (std::int32_t label = 1; label <= std::ssize(near); ++label) {
      if (IsCancelled()) result = E_CANCELLED;
      if (Failed(result)) return;
      field.GrowRegion<T>(near[static_cast<std::size_t>(label) - 1], label);
    }
    FillRegions<T>(field, near, *pixels, noData, field.IndexOf(column, row), *out);
    if (noData != noNoDataValue) MaskNoData<T>(noData, *out);
  });
  return result;
}

}  // namespace tovi
