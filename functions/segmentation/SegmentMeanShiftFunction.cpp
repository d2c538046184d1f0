// Segments an image: each pixel gets the colour of its segment.
#include "functions/segmentation/MeanShift.h"
#include "functions/segmentation/SegmentMeanShiftFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"
#include "platform/toolkit/kernels/SegmentAttributes.h"

namespace tovi {
namespace {

using Args = FunctionArguments<ISegmentMeanShiftFunctionArguments2>;

// Cuts segments of more than `maximumPixels` pixels along a grid of squares of that size. Each piece gets its mean
// colour in the image, which is larger than the block of segments by the frame.
HRESULT SplitLargeSegments(double maximumPixels, const PixelBlock& image, const Border& frame, PixelBlock& segments) {
  struct Piece {
    std::int64_t pixels = 0;
    std::int64_t sums[3] = {};
  };
  const auto side = static_cast<std::int32_t>(std::sqrt(maximumPixels) + 0.5);
  if (side < 2) return S_OK;
  const std::int32_t width = segments.Width(), height = segments.Height();
  const auto indexes = PixelBlock::Create(width, height, /*bands=*/1, rstS32);
  SegmentIndexes found;
  RETURN_IF_FAILED(CreateIndexBlockFromSegmentBlock(segments, *indexes, found));
  if (found.largest <= maximumPixels) return S_OK;
  const auto* const segmentOf = indexes->Pixels<std::int32_t>(0);
  std::vector<std::int64_t> sizes(static_cast<std::size_t>(found.count));
  for (std::int64_t pixel = 0; pixel < segments.Count(); ++pixel) ++sizes[static_cast<std::size_t>(segmentOf[pixel])];

  std::vector<Piece> pieces(sizes.size());
  for (std::int32_t firstRow = 0; firstRow < height; firstRow += side)
    for (std::int32_t firstColumn = 0; firstColumn < width; firstColumn += side) {
      // Calls visit(piece, pixel of the segments, pixel of the image) for each pixel of a large segment in the square.
      const auto forEachPixel = [&](const auto& visit) {
        for (std::int32_t row = firstRow; row < std::min(firstRow + side, height); ++row)
          for (std::int32_t column = firstColumn; column < std::min(firstColumn + side, width); ++column) {
            const std::int64_t pixel = std::int64_t{row} * width + column;
            const auto segment = static_cast<std::size_t>(segmentOf[pixel]);
            if (segment != 0 && sizes[segment] > maximumPixels)
              visit(pieces[segment], pixel, (std::int64_t{frame.above} + row) * image.Width() + frame.left + column);
          }
      };
      forEachPixel([&](Piece& piece, std::int64_t, std::int64_t pixel) {
        ++piece.pixels;
        for (std::int32_t band = 0; band < image.Bands(); ++band) piece.sums[band] += image.Pixels(band)[pixel];
      });
      forEachPixel([&](const Piece& piece, std::int64_t pixel, std::int64_t) {
        for (std::int32_t band = 0; band < image.Bands(); ++band) {
          const double mean = static_cast<double>(piece.sums[band]) / static_cast<double>(piece.pixels);
          segments.Pixels(band)[pixel] = static_cast<std::uint8_t>(std::max(mean, 1.0) + 0.5);  // 0 is NoData
        }
      });
      forEachPixel([](Piece& piece, std::int64_t, std::int64_t) { piece = {}; });
    }
  return S_OK;
}

// Keeps only pixels that differ from their left or upper neighbour, and makes them 1. Pixels at the edges are dropped.
void KeepBoundaries(PixelBlock& segments) {
  const std::int32_t width = segments.Width(), height = segments.Height(), bands = segments.Bands();
  const auto boundaries = PixelBlock::Create(width, height, bands, rstU8);
  boundaries->Clear();
  for (std::int32_t row = 1; row < height - 1; ++row)
    for (std::int32_t column = 1; column < width - 1; ++column) {
      const std::int64_t pixel = std::int64_t{row} * width + column;
      bool isBoundary = false;
      for (std::int32_t band = 0; band < bands; ++band) {
        const std::uint8_t* const value = segments.Pixels(band) + pixel;
        isBoundary = isBoundary || *value != value[-1] || *value != value[-width];
      }
      if (!isBoundary || !segments.Mask(0).IsValid(pixel)) continue;
      for (std::int32_t band = 0; band < bands; ++band) {
        boundaries->Pixels(band)[pixel] = 1;
        boundaries->Mask(band).SetValid(pixel);
      }
    }
  CopyWindow(*boundaries, 0, 0, segments, 0, 0, width, height);  // all pixels
}

constexpr std::int32_t tileSide = 2048;

class SegmentMeanShiftFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;
  // Large segments have different colours in different tiles. So a raster with no more cells than four tiles is a
  // single tile: four tiles would be computed at the same time, and need as much memory.
  NumberPair RequiredBlockSize() const override {
    const double columns = std::max(tileSide, m_inputGrid.columns), rows = std::max(tileSide, m_inputGrid.rows);
    return columns * rows <= 4.0 * tileSide * tileSide ? NumberPair{columns, rows} : NumberPair{tileSide, tileSide};
  }

 private:
  Border FrameAround(const Request& request, const PixelBlock& out) const;

  Input m_input;
  Grid m_inputGrid;
  MeanShiftSettings m_settings;
  // Without a limit, m_maximumPixels is below 2. If m_threads is below 1, the default number is used.
  std::int32_t m_maximumPixels = -1, m_frameWidth = 128, m_threads = -1;
  bool m_onlyBoundaries = false;
};

HRESULT SegmentMeanShiftFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input, {.resampling = rstBilinear}));
  RETURN_IF_FAILED(binding.CheckBandCount(m_input, {1, 3}, E_SEGMENT_BANDS));
  if (m_input.PixelType() != rstU8)
    return binding.Refuse(Args::Raster, E_SEGMENT_PIXEL_TYPE,
                          u"The raster must be 8-bit unsigned. Stretch other types to 0 to 255 first, with --type U8, "
                          u"or in JSON with \"outputPixelType\": \"U8\" beside \"rasterFunction\".");
  m_inputGrid = m_input.raster->view.grid;

  // More detail means a smaller radius: 2 for the highest detail, 20.
  constexpr std::int32_t maximumDetail = 20;
  double spectralRadius = Args::SpectralRadius(binding);
  if (const double detail = Args::SpectralDetail(binding); detail != 0) {
    if (!(detail >= 1 && detail <= maximumDetail)) return binding.Refuse(Args::SpectralDetail, E_INVALIDARG);
    spectralRadius = maximumDetail + 2 - detail;
  }
  m_settings.spatialRadius = Args::SpatialRadius(binding);
  if (const std::int32_t detail = Args::SpatialDetail(binding); detail != 0) {
    if (detail < 1 || detail > maximumDetail) return binding.Refuse(Args::SpatialDetail, E_INVALIDARG);
    m_settings.spatialRadius = maximumDetail + 2 - detail;
  }
  if (!(spectralRadius > 0)) return binding.Refuse(Args::SpectralRadius, E_INVALIDARG);
  // Below this range all colours are different, and above it all are similar.
  m_settings.spectralRadius = static_cast<float>(std::clamp(spectralRadius, 1e-6, 1e6));
  if (m_settings.spatialRadius < 1) return binding.Refuse(Args::SpatialRadius, E_INVALIDARG);

  m_settings.minimumPixels = Args::MinNumPixelsPerSegment(binding);
  m_maximumPixels = Args::MaxNumPixelsPerSegment(binding);
  if (m_maximumPixels >= 2 && m_maximumPixels < m_settings.minimumPixels)
    return binding.Refuse(
        Args::MaxNumPixelsPerSegment, E_INVALIDARG,
        FormatString(u"It must not be below MinNumPixelsPerSegment, which is %ld.", m_settings.minimumPixels));
  m_frameWidth = Args::AddedFrameWidth(binding);
  if (m_frameWidth < 0) return binding.Refuse(Args::AddedFrameWidth, E_INVALIDARG);
  m_threads = Args::NumThreadsToUse(binding);
  m_onlyBoundaries = Args::BoundariesOnly(binding);

  if (!m_onlyBoundaries) binding.KeepColours(m_input);
  return binding.Describe(
      m_input,
      {.values = ResultValues::Codes, .cells = Cells::OfReaderOnAnyMap, .pixelType = Only(rstU8), .noData = 0});
}

// Returns the frame around a block, as far as the input reaches.
Border SegmentMeanShiftFunction::FrameAround(const Request& request, const PixelBlock& out) const {
  const Grid& grid = request.grid;
  const bool hasOtherReference = NeedProjecting(grid.reference, m_inputGrid.reference);
  const auto frame = [&](double distance, double cell) {
    return hasOtherReference
               ? m_frameWidth
               : static_cast<std::int32_t>(std::clamp(std::ceil(distance / cell), 0.0, 1.0 * m_frameWidth));
  };
  const WKSEnvelope block = request.Extent(out), &input = m_inputGrid.extent;
  return {frame(block.xmin - input.xmin, grid.CellWidth()), frame(input.ymax - block.ymax, grid.CellHeight()),
          frame(input.xmax - block.xmax, grid.CellWidth()), frame(block.ymin - input.ymin, grid.CellHeight())};
}

HRESULT SegmentMeanShiftFunction::Read(const Request& request, PixelBlock& out) const {
  if (out.Type() != rstU8) return E_NOTIMPL;
  if (out.Bands() != m_input.BandCount()) {
    out.Clear();
    return S_FALSE;
  }
  const ThreadLimit limit(m_threads < 1 ? GetDefaultThreadCount() : m_threads);
  // Sizes of segments are in pixels of the input, of which a coarser pixel covers several.
  double cellsPerPixel = 0;
  RETURN_IF_FAILED(CompareCellAreas(request.grid, m_inputGrid, cellsPerPixel));
  cellsPerPixel = std::max(cellsPerPixel, 1.0);
  MeanShiftSettings settings = m_settings;
  settings.minimumPixels = static_cast<std::int32_t>(m_settings.minimumPixels / cellsPerPixel + 0.5);
  const Border frame = FrameAround(request, out);
  ComPtr<PixelBlock> image;
  RETURN_IF_FAILED(m_input.ReadNewBlock(request, out, out.Bands(), rstU8, image, frame));

  const auto segments = PixelBlock::Create(image->Width(), image->Height(), image->Bands(), rstU8);
  const HRESULT result = SegmentByMeanShift(*image, settings, *segments);
  RETURN_IF_FAILED(result);
  CopyWindow(*segments, frame.left, frame.above, out, /*column=*/0, /*row=*/0, out.Width(), out.Height());
  if (m_maximumPixels > 1) RETURN_IF_FAILED(SplitLargeSegments(m_maximumPixels / cellsPerPixel, *image, frame, out));
  if (m_onlyBoundaries) {
    // The frame shows whether the outermost pixels of the block are boundaries.
    CopyWindow(out, 0, 0, *segments, frame.left, frame.above, out.Width(), out.Height());
    KeepBoundaries(*segments);
    CopyWindow(*segments, frame.left, frame.above, out, /*column=*/0, /*row=*/0, out.Width(), out.Height());
  }
  return result;
}

constexpr ConstantKeyProperty isSegmented[] = {{c_name_Segmented}};

constexpr FunctionClass about{
    .clsid = "3BCA1D34-7516-4CFD-A021-64D1CA7F34AA"_guid,
    .name = u"SegmentMeanShiftFunction",
    .description = u"Applies mean shift segmentation.",
    .help = u"Segments an image into regions, each in one colour (mean shift).",
    .firstDocumentVersion = 6,
    .dataTypeProperty = c_value_Thematic,
    .keyProperties = isSegmented,
    .pixelType = rstU8,
    .workingBlockSize = {tileSide, tileSide},
    .worksByBlock = true,
    .reads = Reads::StoredValues,
};

const FunctionEntry<about, Args, SegmentMeanShiftFunction> entry({.clsid = "15154021-9D77-4C16-875F-BCBA6B9341D9"_guid,
                                                                  .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
