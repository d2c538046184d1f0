// Joins the bursts of an image, which are stacked vertically and overlap on the ground. The output has one line for
// each azimuth time, from one of the bursts.

#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/radar/S1Bursts.h"
#include "platform/radar/SensorModelXform.h"

namespace tovi {
namespace {

// The header DeburstFunctionArguments.h declares an interface with the same iid, so a change to
// the arguments has to be made in both.
struct IDeburstFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C167FAFA-9088-4112-B3EC-FC2D5B6FA89B"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A Sentinel-1 image whose bursts are stacked vertically.")
};

using Args = FunctionArguments<IDeburstFunctionArguments>;

// The place of an output line in the stacked image: its row, and the columns that have samples.
struct Source {
  std::int64_t row = -1;  // none
  // The last column is inclusive. The default range from 0 to -1 is therefore empty, and Read
  // marks nothing valid for it.
  std::int32_t firstColumn = 0, lastColumn = -1;
};

// Bind fills m_bursts and describes an output with continuous lines. Read then asks SourceOf which
// stacked row holds each output line and copies those rows. The burst tables stay unchanged after
// Bind, which is why Read and SourceOf can be const.
class DeburstFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT DescribeLines(Binding& binding);
  Source SourceOf(std::int64_t line) const;

  RadarUtil::S1Bursts m_bursts;
};

HRESULT DeburstFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
  m_image.UseOwnSettings({.options = IgnoreReaderSettings});  // its rows are not those of the reader
  BasicRasterDataset* const dataset = m_image.raster->view.Dataset();
  // SourceOf computes rows as burst number times lines per burst, counted from the top of the
  // whole stack. In a clipped image these numbers would point at other rows.
  RETURN_IF_FAILED(RefuseClippedImage(binding, m_image));
  if (!dataset || Failed(m_bursts.Initialize(*dataset)) || m_bursts.linesPerBurst == 0 || m_bursts.burstCount < 2)
    return binding.Refuse(Args::Raster, E_FAIL, u"The raster is no image of several bursts.");
  RETURN_IF_FAILED(DescribeLines(binding));
  // The output has no stacked bursts any more, so the keys that describe them are emptied.
  binding.DefineKeyProperty(u"SAR_Product_Burst_Cols", 0);
  binding.DefineKeyProperty(u"SAR_Product_Burst_Rows", 0);
  binding.DefineKeyProperty(u"SAR_Product_Bursts", Variant(MakeJSONArray()));
  binding.DefineProcessingHistory(m_image, u"Deburst", /*settings=*/MakePropertySet());
  return S_OK;
}

HRESULT DeburstFunction::DescribeLines(Binding& binding) {
  ComPtr<IGeodataXform> imageTransform, transform;
  // This transform counts the rows of the stack. It is taken off the view here and comes back
  // further down, once its rows have been converted to continuous lines.
  RadarUtil::RemoveGeodataXform(m_image.raster->view, std::addressof(imageTransform));
  Grid grid = m_image.raster->view.grid;
  // Number of line intervals between the first and the last azimuth time. The overlaps count once
  // here, whereas the stacked image holds them twice.
  const double span = (m_bursts.lastLineTime - m_bursts.firstLineTime) / m_bursts.azimuthTimeInterval;
  // Written as a negation so that NaN, which 0 / 0 gives for a zero interval, is refused as well.
  // The upper limit also refuses infinity and keeps the cast to an integer below in range.
  if (!(span >= 0 && span < grid.rows + 0.5))
    return binding.Refuse(Args::Raster, E_FAIL, u"The raster is no image of several bursts.");
  const double cell = grid.CellHeight();
  // For example, 3001 lines have a span of 3000, which may come out as 2999.99. Adding 1.02 gives
  // 3001.01 and so 3001 lines, while adding 1 would give 3000 and lose the last line.
  grid.rows = static_cast<std::int32_t>(std::floor(span + 1.02));  // 1 for the first line, 0.02 for rounding errors
  // The upper edge and the cell height stay as they were and the lower edge moves up, so the lines
  // keep their size.
  grid.extent.ymin = grid.extent.ymax - grid.rows * cell;
  RETURN_IF_FAILED(DescribeRadar(binding, m_image, {.values = ResultValues::SomeFromInput, .grid = grid}));
  binding.DefineKeyProperty(u"SAR_Product_Rows", grid.rows);

  // Moves control points from the rows of bursts to continuous lines. A sensor model uses the keys of the new image.
  RETURN_IF_FAILED(binding.Check(Args::Raster, CopyTransform(WithoutTolerance(imageTransform), transform)));
  if (const auto fitted = transform.Query<IControlPointXform>()) {
    // Only the image side of the control points changes, from stacked rows to continuous lines.
    // The map side and the order of the polynomial are handed back as they were read.
    std::vector<WKSPoint> native, map;
    std::int32_t order = 0;
    HRESULT result = fitted->GetControlPoints(native, map, order);
    if (Succeeded(result)) result = m_bursts.Transform(native);
    if (Succeeded(result)) result = fitted->DefineFromControlPoints(std::move(native), std::move(map), order);
    if (Failed(result)) return binding.Refuse(Args::Raster, result);
  } else if (!transform.Query<ISensorModelXform>()) {
    // Other kinds of transform are not passed on, because their rows would still be those of the
    // stack.
    return S_OK;
  }
  return PlaceOnMap(binding, *transform, grid);
}

Source DeburstFunction::SourceOf(std::int64_t line) const {
  const double time = m_bursts.firstLineTime + static_cast<double>(line) * m_bursts.azimuthTimeInterval;
  const auto lineOf = [&](std::int32_t burst) {
    return m_bursts.Line(time, m_bursts.burstStartTimes[static_cast<std::size_t>(burst)]);
  };
  std::int32_t burst = 0;
  double endOfBurst = 0;
  if (line < 0 || Failed(m_bursts.FindBurst(/*from=*/0, time, burst)) || burst >= m_bursts.burstCount ||
      lineOf(burst) < 0 || Failed(m_bursts.BurstTime(burst, endOfBurst)))
    return {};
  if (time > endOfBurst && ++burst >= m_bursts.burstCount) return {};  // the next burst has the line
  // Computed anew, since the step above may have moved on to the next burst, where the same time
  // has another line number.
  const std::int64_t lineInBurst = lineOf(burst);
  if (lineInBurst < 0 || lineInBurst >= m_bursts.linesPerBurst) return {};
  const auto i = static_cast<std::size_t>(burst), k = static_cast<std::size_t>(lineInBurst);
  const std::int32_t first = m_bursts.firstValidSamples[i][k];
  // A negative first sample marks a line of the burst without valid samples.
  if (first < 0) return {};
  return {std::int64_t{burst} * m_bursts.linesPerBurst + lineInBurst, first, m_bursts.lastValidSamples[i][k]};
}

// Copies the valid pixels of `in` to `out`, beginning at `row`. Values are truncated, and wrap around if they do not
// fit the type. If `out` is real, it gets the magnitudes of complex samples.
void CopyRows(const PixelBlock& in, std::int32_t band, std::int32_t row, PixelBlock& out) {
  // Both blocks must have the same width, for pixel i of `in` goes to pixel first + i of `out`.
  // The mask of `out` is left to the caller. Complex samples are two numbers side by side, hence
  // the doubled offsets, while masks count pixels.
  const bool isPair = IsComplex(in.Type()), makesPairs = IsComplex(out.Type());
  const std::int64_t first = std::int64_t{row} * out.Width();
  const BitMask mask = in.Mask(band);
  VisitPixelType(RealPixelType(in.Type()), [&]<class From>(From) {
    VisitPixelType(RealPixelType(out.Type()), [&]<class To>(To) {
      const From* const source = in.Pixels<From>(band);
      To* const target = out.Pixels<To>(band) + (makesPairs ? 2 : 1) * first;
      const auto store = [](double value) { return StoreValue<To>(value, Store::TruncateWrap); };
      for (std::int64_t i = 0; i < mask.Count(); ++i) {
        if (!mask.IsValid(i)) continue;
        if (!isPair) {
          target[i] = store(static_cast<double>(source[i]));
          continue;
        }
        const auto real = static_cast<double>(source[2 * i]), imaginary = static_cast<double>(source[2 * i + 1]);
        if (makesPairs) {
          target[2 * i] = store(real);
          target[2 * i + 1] = store(imaginary);
        } else {
          target[i] = store(std::sqrt(real * real + imaginary * imaginary));
        }
      }
    });
  });
}

// Reads consecutive lines of a burst together.
HRESULT DeburstFunction::Read(const Request& request, PixelBlock& out) const {
  const rstPixelType type = m_image.PixelType();
  // A complex output needs a complex image: CopyRows has no way to make pairs from real samples.
  if (!IsSupportedSampleType(type) || !IsSupportedSampleType(out.Type()) || (IsComplex(out.Type()) && !IsComplex(type)))
    return E_NOTIMPL;
  // Everything starts invalid, so lines without a source need no further work. Valid ranges are
  // switched on piece by piece below.
  for (std::int32_t band = 0; band < out.Bands(); ++band) out.Mask(band).SetAllInvalid();
  const auto sources = ListOf(out.Height(), [&](std::int32_t row) { return SourceOf(request.row + row); });
  for (std::int32_t row = 0, end = 0; row < out.Height(); row = end) {
    const auto sourceOf = [&](std::int32_t outputRow) -> const Source& {
      return sources[static_cast<std::size_t>(outputRow)];
    };
    const std::int64_t first = sourceOf(row).row;
    // Extends the run while the source rows are consecutive. Sources 10, 11, 12, 3000 give one
    // read of three lines and then another one. A line without a source forms a run of its own,
    // which is skipped.
    for (end = row + 1; end < out.Height() && first >= 0 && sourceOf(end).row == first + end - row;) ++end;
    if (first < 0) continue;
    const auto lines = PixelBlock::Create(out.Width(), end - row, out.Bands(), type);
    RETURN_IF_FAILED(m_image.Read({request.column, first, request.reader, request.grid}, *lines));
    for (std::int32_t band = 0; band < out.Bands(); ++band) {
      CopyRows(*lines, band, row, out);
      for (std::int32_t outputRow = row; outputRow < end; ++outputRow) {
        // Converts a column of the image to one of the block, limited to the block. For a request
        // at column 100 with width 50, valid samples 120 to 139 give the range from 20 up to, but
        // not including, 40.
        const auto columnOf = [&](std::int64_t ofImage) {
          return static_cast<std::int32_t>(std::clamp<std::int64_t>(ofImage - request.column, 0, out.Width()));
        };
        const std::int32_t from = columnOf(sourceOf(outputRow).firstColumn);
        const std::int32_t to = columnOf(std::int64_t{sourceOf(outputRow).lastColumn} + 1);
        // Limits each line to the valid samples of its burst. CopyRows may have written pixels
        // outside this range, but they stay invalid.
        if (from < to) out.Mask(band).Copy(lines->Mask(band), from, outputRow, from, outputRow - row, to - from, 1);
      }
    }
  }
  return S_OK;
}

constexpr FunctionClass about{
    .clsid = "E8AD7A31-D26E-4886-B491-CD7253A230EF"_guid,
    .name = u"DeburstFunction",
    .description = u"Deburst a RADAR raster dataset.",
    .help = u"Merges the bursts of a Sentinel-1 image without seams (debursting).",
    .firstDocumentVersion = 11,
};

const FunctionEntry<about, Args, RadarObject<DeburstFunction>> entry(
    {.clsid = "9D3F4E74-DC72-4FCA-BB45-5D205E4A2795"_guid});

}  // namespace
}  // namespace tovi
