// Smooths the phase of interferograms (Goldstein-Werner). The image is filtered in overlapping squares, of which only
// the centres are used.
#include <bit>

#include "functions/radar/PhaseFilter.h"
#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

constexpr Choice complexDataFilters[] = {{u"Goldstein", 0}};

struct IComplexDataFilterFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "3952CF61-5D40-4E7F-BE30-28959D9AEB61"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help = u"A complex interferogram. Only its phase is useful: amplitudes become many times as large.")
  ARGUMENT(std::int32_t, Method, .choices = complexDataFilters, .settersAcceptAnyNumber = true,
           .help = u"The filter of Goldstein and Werner, the only one.")
  ARGUMENT(double, SmoothAlpha, .fallback = 0.5, .low = 0, .high = 1,
           .help = u"The strength of the filter, from 0 for none to 1.")
  ARGUMENT(std::int32_t, InnerBlockWidth, .fallback = 8, .low = 1,
           .help = u"The width of the part of each block that is kept, in pixels. It must be even.")
  ARGUMENT(std::int32_t, OuterBlockWidth, .fallback = 64, .low = 1,
           .help = u"The width of the blocks that are filtered, in pixels: a power of two, up to 1024.")
};

using Args = FunctionArguments<IComplexDataFilterFunctionArguments>;

constexpr double noData = -9999;

// The pixels along one axis of a block that one square provides. All positions are relative to the block.
struct Piece {
  std::int32_t centreStart;  // of the part of the square that is kept
  std::int32_t first, end;
};

// Splits an axis of a block into the parts that squares provide. The centres of squares follow each other from the
// image's edge on. The last one ends at the opposite edge, and replaces a part of the previous one. The block begins at
// pixel `begin` of the image, which has `cells` pixels.
std::vector<Piece> CutIntoPieces(std::int64_t begin, std::int32_t length, std::int64_t cells, std::int32_t width) {
  std::vector<Piece> pieces;
  const std::int64_t last = std::max<std::int64_t>(cells - width, 0);
  for (std::int64_t cell = begin; cell < begin + length;) {
    std::int64_t centre = cell - (cell % width + width) % width, end = centre + width;
    if (cell < last) {
      end = std::min(end, last);
    } else if (cell < cells) {
      centre = last;
      end = cells;
    }
    end = std::min(end, begin + length);
    pieces.push_back({static_cast<std::int32_t>(centre - begin), static_cast<std::int32_t>(cell - begin),
                      static_cast<std::int32_t>(end - begin)});
    cell = end;
  }
  return pieces;
}

// Stores the magnitude if the block has real pixels. A complex sample equal to the NoData value is changed slightly; a
// magnitude is never negative, so it cannot be that value.
template <class T>
void StoreSample(const std::complex<double>& sample, double scale, bool isComplex, std::int64_t pixel, T* values) {
  constexpr bool isFloating = std::is_floating_point_v<T>;
  constexpr double nudge = isFloating ? 0.1 : 1;
  const auto fit = [&](double part) {
    if constexpr (isFloating) return part * scale;
    else return static_cast<double>(StoreValue<T>(part * scale, Store::RoundClamp.With(Store::NaN::High)));
  };
  double real = fit(sample.real()), imaginary = fit(sample.imag());
  if (!isComplex) {
    values[pixel] = StoreValue<T>(std::sqrt(real * real + imaginary * imaginary), Store::TruncateClamp);
    return;
  }
  if (real == noData && imaginary == noData) real = imaginary = noData + nudge;
  values[2 * pixel] = static_cast<T>(real);
  values[2 * pixel + 1] = static_cast<T>(imaginary);
}

class ComplexDataFilterFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  std::int32_t m_innerWidth = 8, m_outerWidth = 64;  // of the part of each square that is kept, and of the whole square
  double m_alpha = 0.5;
};

HRESULT ComplexDataFilterFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
  const rstPixelType type = m_image.PixelType();
  if (!IsComplex(type) || !IsSupportedSampleType(type)) return binding.Refuse(Args::Raster, E_PIXEL_TYPE);
  if (Args::Method(binding) != 0) return binding.Refuse(Args::Method, E_INVALIDARG);
  m_innerWidth = Args::InnerBlockWidth(binding) / 2 * 2;
  m_outerWidth = Args::OuterBlockWidth(binding);
  constexpr std::int32_t maximumWidth = 1 << 10;  // each thread needs 70 MB for such squares
  if (m_outerWidth < 1 || m_outerWidth > maximumWidth || !std::has_single_bit(static_cast<std::uint32_t>(m_outerWidth)))
    return binding.Refuse(Args::OuterBlockWidth, E_INVALIDARG,
                          u"It must be a power of two, like 32 or 64, up to 1024.");
  if (m_innerWidth < 2 || m_innerWidth > m_outerWidth)
    return binding.Refuse(Args::InnerBlockWidth, E_INVALIDARG, u"It must be between 2 and OuterBlockWidth.");
  const double alpha = Args::SmoothAlpha(binding);
  m_alpha = alpha < 1 ? std::max(alpha, 0.0) : 1;

  Variant noDataValue;
  RETURN_IF_FAILED(binding.Check(/*argument=*/nullptr, RadarUtil::GetVariantForNoDataValue(noData, type, noDataValue)));
  RETURN_IF_FAILED(DescribeRadar(binding, m_image, {.noData = noDataValue, .onlyRequestedBands = true}));
  binding.DefineProcessingHistory(m_image, u"ComplexDataFilter",
                                  MakePropertySet({{u"FilterType", u"GOLDSTEIN_PHASE_FILTER"},
                                                   {u"Alpha", m_alpha},
                                                   {u"InnerWindowSize", m_innerWidth},
                                                   {u"OuterWindowSize", m_outerWidth}}));
  return S_OK;
}

// Filtered samples are multiplied by the number of samples in a square, which does not affect the phase. Integers are
// divided by it, because they would overflow.
HRESULT ComplexDataFilterFunction::Read(const Request& request, PixelBlock& out) const {
  if (!IsSupportedSampleType(out.Type())) return E_NOTIMPL;
  const std::int32_t width = out.Width(), height = out.Height(), margin = (m_outerWidth - m_innerWidth) / 2;
  const Border border = margin + m_innerWidth;  // squares may begin before the block, and end after it
  ComPtr<PixelBlock> in;
  RETURN_IF_FAILED(m_image.ReadNewBlock(request, out, out.Bands(), m_image.PixelType(), in, border));

  const std::vector<Piece> across = CutIntoPieces(request.column, width, request.grid.columns, m_innerWidth);
  const std::vector<Piece> down = CutIntoPieces(request.row, height, request.grid.rows, m_innerWidth);
  const rstPixelType part = RealPixelType(out.Type());
  const bool isInteger = part == rstS16 || part == rstS32;
  const double scale = isInteger ? 1.0 / m_outerWidth / m_outerWidth : 1;
  MaskInfinite(*in);  // a single one would make every square around it invalid
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    out.Mask(band).Copy(in->Mask(band), /*column=*/0, /*row=*/0, border.left, border.above, width, height);
    const BitMask mask = out.Mask(band);
    RETURN_IF_FAILED(ParallelWork(std::ssize(down), [&](std::int64_t first, std::int64_t end) -> HRESULT {
      SquaresInRow squares(m_outerWidth, m_innerWidth, m_alpha);
      for (auto i = static_cast<std::size_t>(first); i < static_cast<std::size_t>(end); ++i) {
        const Piece& rows = down[i];
        std::int32_t strip = 0, endOfStrip = std::numeric_limits<std::int32_t>::min();  // the loaded columns
        for (const Piece& columns : across) {
          if (IsCancelled()) return E_CANCELLED;
          if (columns.centreStart + m_outerWidth > endOfStrip) {
            strip = columns.centreStart;
            endOfStrip = std::min(strip + 2 * m_outerWidth, across.back().centreStart + m_outerWidth);
            // Whole squares begin `margin` before their centres, and `in` begins `border` before the block.
            squares.Load(*in, band, strip + m_innerWidth, rows.centreStart + m_innerWidth, endOfStrip - strip);
          }
          squares.Filter(columns.centreStart - strip);
          VisitPixelType(RealPixelType(out.Type()), [&]<class T>(T) {
            for (std::int32_t y = rows.first; y < rows.end; ++y)
              for (std::int32_t x = columns.first; x < columns.end; ++x)
                if (const std::int64_t pixel = std::int64_t{y} * width + x; mask.IsValid(pixel))
                  StoreSample(squares.At(x - columns.centreStart, y - rows.centreStart), scale, IsComplex(out.Type()),
                              pixel, out.Pixels<T>(band));
          });
        }
      }
      return S_OK;
    }));
  }
  return S_OK;
}

constexpr FunctionClass about{
    .clsid = "023FD734-B6F0-4FAA-B539-FCAD4A358635"_guid,
    .name = u"ComplexDataFilterFunction",
    .description = u"Filters or smoothes complex valued images.",
    .help = u"Filters the phase of a radar interferogram (Goldstein's filter).",
    .firstDocumentVersion = 11,
};

const FunctionEntry<about, Args, RadarObject<ComplexDataFilterFunction>> entry(
    {.clsid = "F0E7ED5C-CC10-49C7-BB94-4C5062381385"_guid});

}  // namespace
}  // namespace tovi
