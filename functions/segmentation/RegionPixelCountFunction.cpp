// Gives each pixel the number of pixels in its region: the connected pixels that have its value.
#include "functions/segmentation/RegionPixelCountFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/kernels/ConnectedRegions.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IRegionPixelCountFunctionArguments>;

// How many pixels a window has beyond each side of the block.
struct Borders {
  std::int64_t left, top, right, bottom;
};

// The regions in a window, by the label of each of its pixels; 0 is for invalid ones.
struct Regions {
  std::int64_t width, height;
  std::vector<std::int32_t> labels;
  std::vector<LabelledRegion> all;  // by label, as far as the window shows them

  std::int32_t LabelAt(std::int64_t column, std::int64_t row) const {
    return labels[static_cast<std::size_t>(row * width + column)];
  }
  std::int64_t SizeOf(std::int32_t label) const { return all[static_cast<std::size_t>(label)].pixels; }
};

Regions FindRegions(const PixelBlock& pixels, Neighbours neighbours) {
  Regions found{
      pixels.Width(), pixels.Height(), std::vector<std::int32_t>(static_cast<std::size_t>(pixels.Count())), {}};
  const BitMask mask = pixels.Mask(0);
  VisitPixelType(pixels.Type(), [&]<class T>(T) {
    const T* values = pixels.Pixels<T>(0);
    found.all = LabelRegions(
        pixels.Width(), pixels.Height(), neighbours, [&](std::int64_t pixel) { return mask.IsValid(pixel); },
        [&](std::int64_t a, std::int64_t b) { return values[a] == values[b]; }, found.labels.data());
  });
  return found;
}

class RegionPixelCountFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  bool WidenBorders(const Regions& regions, const PixelBlock& block, Borders& borders) const;

  Input m_input;
  std::int32_t m_maximumPixels = 0;  // of a region that is counted
  Neighbours m_neighbours = Neighbours::Four;
};

HRESULT RegionPixelCountFunction::Bind(Binding& binding) {
  constexpr std::int32_t maximumInLargeRasters = 10'000;
  constexpr std::int64_t largeRaster = 400'000'000;
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input, {.onlyFirstBand = true, .resampling = rstNearest}));
  if (!IsReal(m_input.PixelType())) return binding.Refuse(Args::Raster, E_NOTIMPL);
  m_maximumPixels = Args::MaxRegionSize(binding);
  const Grid& grid = m_input.raster->view.grid;
  const bool isLargeRaster = std::int64_t{grid.columns} * grid.rows > largeRaster;
  if (m_maximumPixels < 1 || (m_maximumPixels > maximumInLargeRasters && isLargeRaster))
    return binding.Refuse(Args::MaxRegionSize, E_INVALIDARG,
                          u"Please reduce Maximum Region Size to 10,000 or less. Or use Region Group and Remap to get "
                          u"pixel count for any region size.");
  if (Args::PixelNeighborhood(binding) == toviEightNeighbors) m_neighbours = Neighbours::Eight;

  const rstPixelType type = m_maximumPixels < 255 ? rstU8 : m_maximumPixels < 65535 ? rstU16 : rstU32;
  binding.DefineKeyProperty(c_name_DataType, Variant(c_value_Thematic));
  return binding.Describe(
      m_input,
      {.values = ResultValues::Codes, .cells = Cells::Own, .pixelType = Always(type), .bands = 1, .noData = 0});
}

// Widens the window on each side that a region of the block reaches, if this region may still be small enough to be
// counted. Returns false if there is no such region. A region that crosses a border of m_maximumPixels is always too
// large.
bool RegionPixelCountFunction::WidenBorders(const Regions& regions, const PixelBlock& block, Borders& borders) const {
  std::vector<bool> isOpen(regions.all.size());  // by label: in the block, and not too large yet
  for (std::int64_t row = 0; row < block.Height(); ++row)
    for (std::int64_t column = 0; column < block.Width(); ++column) {
      const std::int32_t label = regions.LabelAt(borders.left + column, borders.top + row);
      isOpen[static_cast<std::size_t>(label)] = label > 0 && regions.SizeOf(label) <= m_maximumPixels;
    }
  const auto isOpenAt = [&](std::int64_t column, std::int64_t row) {
    return isOpen[static_cast<std::size_t>(regions.LabelAt(column, row))];
  };
  bool left = false, top = false, right = false, bottom = false;
  for (std::int64_t row = 0; row < regions.height; ++row) {
    left = left || isOpenAt(0, row);
    right = right || isOpenAt(regions.width - 1, row);
  }
  for (std::int64_t column = 0; column < regions.width; ++column) {
    top = top || isOpenAt(column, 0);
    bottom = bottom || isOpenAt(column, regions.height - 1);
  }
  const auto widen = [&](bool isReached, std::int64_t& border) {
    if (isReached) border = std::min<std::int64_t>(2 * border, m_maximumPixels);
  };
  widen(left, borders.left);
  widen(top, borders.top);
  widen(right, borders.right);
  widen(bottom, borders.bottom);
  return left || top || right || bottom;
}

HRESULT RegionPixelCountFunction::Read(const Request& request, PixelBlock& out) const {
  constexpr std::int64_t maximumPixelsOfWindow = std::numeric_limits<std::int32_t>::max();
  out.Clear();
  if (!IsReal(out.Type()) || QueryMinMax(out.Type()).high < m_maximumPixels + 1.0)
    return ChainError(E_INVALIDARG, {}, Args::MaxRegionSize, u"Pixel type too small to hold maximum region size");
  if (!IsInteger(out.Type()) || out.SeriesLength() > 1) return E_NOTIMPL;

  // The window extends the block by a border, which is at first wide enough for most regions that are small enough to
  // be counted. If such a region reaches the edge of the window, a larger window is read and labelled.
  const auto border = std::min(m_maximumPixels, static_cast<std::int32_t>(2 * std::sqrt(m_maximumPixels)));
  Borders borders{border, border, border, border};
  ComPtr<PixelBlock> pixels;
  Regions regions;
  do {
    if (IsCancelled()) return E_CANCELLED;
    const std::int64_t width = out.Width() + borders.left + borders.right;
    const std::int64_t height = out.Height() + borders.top + borders.bottom;
    if (width > maximumPixelsOfWindow / height)
      return ChainError(E_INVALIDARG, {}, Args::MaxRegionSize, u"A region reaches too far to be counted.");
    regions = {};
    const HRESULT created = Guard([&] {
      pixels = PixelBlock::Create(static_cast<std::int32_t>(width), static_cast<std::int32_t>(height), 1,
                                  m_input.PixelType());
    });
    if (Failed(created)) return ChainError(E_OUTOFMEMORY, {}, Args::MaxRegionSize, u"Create pixel block failed");
    const Request window{request.column - borders.left, request.row - borders.top, request.reader, request.grid};
    RETURN_IF_FAILED(m_input.Read(window, *pixels));
    regions = FindRegions(*pixels, m_neighbours);
  } while (WidenBorders(regions, out, borders));

  out.Mask(0).Copy(pixels->Mask(0), /*column=*/0, /*row=*/0, static_cast<std::int32_t>(borders.left),
                   static_cast<std::int32_t>(borders.top), out.Width(), out.Height());
  std::vector<double> counts(static_cast<std::size_t>(out.Width()));
  for (std::int32_t row = 0; row < out.Height(); ++row) {
    for (std::int32_t column = 0; column < out.Width(); ++column) {
      const std::int64_t size = regions.SizeOf(regions.LabelAt(borders.left + column, borders.top + row));
      // All larger regions get the maximum plus 1.
      counts[static_cast<std::size_t>(column)] =
          static_cast<double>(std::min<std::int64_t>(size, m_maximumPixels + 1LL));
    }
    StorePixels(counts.data(), out, /*band=*/0, std::int64_t{row} * out.Width(), out.Width(), Store::TruncateWrap);
  }
  return S_OK;
}

constexpr FunctionClass about{
    .clsid = "62F911BD-1778-48CE-B25D-27E28F272F66"_guid,
    .name = u"RegionPixelCountFunction",
    .description = u"Counts the pixels inside regions.",
    .help = u"Number of connected pixels with the same value, for each pixel.",
    .firstDocumentVersion = 320,
    .streamVersions = {{.sinceDocumentVersion = 12}},
};

const FunctionEntry<about, Args, RegionPixelCountFunction> entry(
    {.clsid = "CD303411-B622-47D6-A7CF-A00EAA66DECF"_guid});

}  // namespace
}  // namespace tovi
