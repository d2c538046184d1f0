// Numbers the segments of a segmented raster. Each gets the number of its first cell in the computed block and its
// frame, counted from 1, row by row through the raster. So numbers are unique. They do not depend on the blocks that
// are read, because datasets always compute the same blocks (see worksByBlock).
#include "functions/segmentation/SegmentToIndexFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/kernels/SegmentAttributes.h"

namespace tovi {
namespace {

using Args = FunctionArguments<ISegmentToIndexFunctionArguments>;

class SegmentToIndexFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input, {.isNeverInterpolated = true, .resampling = rstNearest}));
    RETURN_IF_FAILED(binding.CheckBandCount(m_input, {1, 3}, E_SEGMENT_BANDS));
    if (m_input.PixelType() != rstU8) return binding.Refuse(Args::Raster, E_SEGMENT_PIXEL_TYPE);
    m_frameWidth = Args::AddedFrameWidth(binding);
    if (m_frameWidth < 0) return binding.Refuse(Args::AddedFrameWidth, E_INVALIDARG);
    const Grid& grid = m_input.raster->view.grid;
    // Keeps the NoData value, unless it may be the number of a segment.
    const Variant& noData = m_input.raster->view.noData;
    const bool mayBeNegative = std::int64_t{grid.columns} * grid.rows > std::numeric_limits<std::int32_t>::max();
    double number = 0;
    const bool isFree = NoDataOfBand(noData, /*band=*/0, number) && (number == 0 || (number < 0 && !mayBeNegative));
    return binding.Describe(
        m_input, {.values = ResultValues::Codes, .pixelType = Only(rstS32), .noData = isFree ? noData : Variant()});
  }

  // The first band contains the numbers. Other bands are 0 in segments, because files have one mask for all bands.
  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (!IsReal(out.Type()) || out.SeriesLength() != 1) return E_NOTIMPL;
    const Border frame = request.BorderInsideGrid(out, m_frameWidth);
    ComPtr<PixelBlock> segments;
    RETURN_IF_FAILED(m_input.ReadNewBlock(request, out, m_input.BandCount(), rstU8, segments, frame));
    const auto indexes = PixelBlock::Create(segments->Width(), segments->Height(), 1, rstS32);
    SegmentIndexes found;
    RETURN_IF_FAILED(CreateIndexBlockFromSegmentBlock(*segments, *indexes, found));
    std::vector<std::int32_t> numbers;
    RETURN_IF_FAILED(NumberSegments(found, request.WithBorder(frame.left, frame.above), segments->Width(), numbers));

    out.Clear();
    for (std::int32_t band = 0; band < out.Bands(); ++band)
      out.Mask(band).Copy(indexes->Mask(0), 0, 0, frame.left, frame.above, out.Width(), out.Height());
    VisitPixelType(out.Type(), [&]<class T>(T) {
      T* number = out.Pixels<T>(0);
      for (std::int32_t row = 0; row < out.Height(); ++row) {
        const std::int32_t* const from =
            indexes->Pixels<std::int32_t>(0) + std::int64_t{frame.above + row} * indexes->Width() + frame.left;
        for (std::int32_t column = 0; column < out.Width(); ++column)
          *number++ = static_cast<T>(numbers[static_cast<std::size_t>(from[column])]);
      }
    });
    return S_OK;
  }

 private:
  static HRESULT NumberSegments(const SegmentIndexes& segments, const Request& request, std::int32_t width,
                                std::vector<std::int32_t>& out);

  Input m_input;
  std::int32_t m_frameWidth = 0;
};

// Finds the numbers of the segments in a block of this width. After the largest integer, numbers continue from the
// lowest negative one.
HRESULT SegmentToIndexFunction::NumberSegments(const SegmentIndexes& segments, const Request& request,
                                               std::int32_t width, std::vector<std::int32_t>& out) {
  const std::int64_t columns = request.grid.columns, rows = request.grid.rows;
  if (columns * rows > std::numeric_limits<std::uint32_t>::max())
    return ChainError(E_INVALIDARG, {}, Args::Raster, u"The raster has more cells than 32-bit numbers can count.");
  for (const std::int64_t first : segments.firstPixels) {
    const std::int64_t cell = (request.row + first / width) * columns + request.column + first % width;
    out.push_back(static_cast<std::int32_t>(static_cast<std::uint32_t>(cell + 1)));
  }
  out[0] = 0;  // pixels without a segment
  return S_OK;
}

constexpr auto inputPropertiesNotPassedOn = BandDescriptionsAnd(c_name_ParentRasterType);

constexpr FunctionClass about{
    .clsid = "82B99C9E-4681-4029-91E6-2B1725D134A0"_guid,
    .name = u"SegmentToIndexFunction",
    .title = u"Segment to Index Function",
    .description = u"Turns RGB or Gray segments into segment indexes.",
    .help = u"Numbers the segments of a segmented image.",
    .firstDocumentVersion = 6,
    .inputPropertiesNotPassedOn = inputPropertiesNotPassedOn,
    .dataTypeProperty = c_value_Thematic,
    .workingBlockSize = {1024, 512},
    .worksByBlock = true,
    .reads = Reads::StoredValues,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, SegmentToIndexFunction> entry({.clsid = "01E71193-1DEC-4DBA-91D3-F873D8184BCB"_guid});

}  // namespace
}  // namespace tovi
