// Multilooking: each pixel is the mean of a window of the input, which reduces the noise of radar images. Real and
// imaginary parts of complex pixels are averaged separately. For classes, the most frequent one is used.

#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"

namespace tovi {
namespace {

struct IComplexMultilookFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "B31A94DB-4A4D-4B76-AD77-5440287C3103"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(std::int32_t, AzimuthFactor, .fallback = 1, .low = 1,
           .help = u"The number of rows that are averaged to one row.")
  ARGUMENT(std::int32_t, RangeFactor, .fallback = 1, .low = 1,
           .help = u"The number of columns that are averaged to one column.")
};

using Args = FunctionArguments<IComplexMultilookFunctionArguments>;

// Relies on the order of the enumeration: real types numbered below rstU8 are refused, while
// complex types pass whatever their number.
bool IsSupported(rstPixelType type) { return (IsReal(type) && type >= rstU8) || IsComplex(type); }

// Returns the input's type, or a wider one that can hold the NoData value.
rstPixelType TypeForNoData(rstPixelType type, double noData) {
  if (!IsSupported(type)) return rstF32;
  // Complex types are judged by the range of one part. For example, -9999 is outside the range of
  // rstU8, so such an image becomes rstS16; rstU16 needs rstS32, because rstS16 could not hold
  // means above 32767.
  const PixelRange range = QueryMinMax(RealPixelType(type));
  if (noData >= range.low && noData <= range.high) return type;
  switch (type) {
    case rstU8:
    case rstS8: return rstS16;
    case rstU16: return rstS32;
    case rstComplexS8: return rstComplexS16;
    default: return rstF32;
  }
}

struct Sum {
  double real = 0, imaginary = 0;
  std::int64_t count = 0;
};

// The sums over one window, for the pixels read so far.
struct Look {
  Sum sum;
  std::vector<std::pair<std::int64_t, std::int64_t>> classes;  // with their counts, in ascending order

  // Clearing keeps the memory of the vector, so the same looks can be used for row after row of
  // the output without allocating again.
  void Reset() {
    sum = {};
    classes.clear();
  }
  // Fractions are cut off toward zero, so 3.7 counts as 3. NaN fails the comparison and counts as
  // class 0, as do magnitudes from 2^62 on.
  void CountClass(double value) {
    const std::int64_t code = std::abs(value) < 0x1p62 ? static_cast<std::int64_t>(value) : 0;  // avoids overflow
    const auto found = std::ranges::lower_bound(classes, code, {}, [](const auto& entry) { return entry.first; });
    if (found != classes.end() && found->first == code) ++found->second;
    else classes.insert(found, {code, 1});
  }
  // Returns the lowest of equally frequent classes.
  double MostFrequentClass() const {
    // max_element returns the first of equal maxima, and the entries ascend by class: if classes 2
    // and 5 are both counted three times, 2 wins. The list must not be empty; StoreLooks calls
    // this only for windows with at least one valid pixel.
    const auto most = std::ranges::max_element(classes, {}, [](const auto& entry) { return entry.second; });
    return static_cast<double>(most->first);
  }
};

// Bind fixes the window, the NoData value and the output grid; Read then works from these members
// without changing them, because several threads may run ReadRows at once. For a row of the
// output, ReadRows passes input rows to Add, which collects them in looks, and StoreLooks turns
// the looks into pixels.
class ComplexMultilookFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT DescribeWindows(Binding& binding);
  HRESULT ReadRows(const Request& request, PixelBlock& out, std::int32_t firstRow, std::int32_t endRow) const;
  void Add(const PixelBlock& in, std::int32_t band, std::int64_t firstPixel, std::span<Look> looks) const;
  void StoreLooks(std::span<const Look> looks, PixelBlock& out, std::int32_t band, std::int64_t firstPixel) const;

  std::int32_t m_windowRows = 1, m_windowColumns = 1;
  bool m_hasClasses = false;
  double m_noData = 0;
  Grid m_outputGrid;
};

HRESULT ComplexMultilookFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
  // Both factors must be set before DescribeWindows, which checks them and divides by them.
  m_windowRows = Args::AzimuthFactor(binding);
  m_windowColumns = Args::RangeFactor(binding);
  // Real images whose view has no means are treated as classes. They get 0 as NoData and the
  // others -9999, which also influences the pixel type chosen below.
  m_hasClasses = !m_image.raster->view.HasMeans() && IsReal(m_image.PixelType());
  m_noData = m_hasClasses ? 0 : -9999;
  RETURN_IF_FAILED(DescribeWindows(binding));

  if (m_image.raster->view.Dataset() && m_image.raster->view.Dataset()->About().isThematic)
    binding.DefineKeyProperty(c_name_DataType, c_value_Thematic);
  const rstPixelType type = TypeForNoData(m_image.PixelType(), m_noData);
  Variant noData;
  RETURN_IF_FAILED(binding.Check(/*argument=*/nullptr, RadarUtil::GetVariantForNoDataValue(m_noData, type, noData)));
  RETURN_IF_FAILED(binding.Check(/*argument=*/nullptr, binding.info->put_PixelType(type)));
  RETURN_IF_FAILED(binding.Check(/*argument=*/nullptr, binding.info->put_NoData(noData)));

  binding.DefineProcessingHistory(
      m_image, u"ComplexMultilook",
      MakePropertySet({{u"RangeFactor", m_windowColumns}, {u"AzimuthFactor", m_windowRows}}));
  return S_OK;
}

// On the map, the output has larger cells. In native coordinates, the cells keep their size and the extent shrinks,
// because these coordinates count columns and rows.
HRESULT ComplexMultilookFunction::DescribeWindows(Binding& binding) {
  RasterView& view = m_image.raster->view;
  ComPtr<IGeodataXform> transform;
  RadarUtil::RemoveGeodataXform(view, std::addressof(transform));
  const Grid& own = view.grid;
  // A window has to fit into the image at least once. This keeps the divisors below from being 0
  // and gives the output at least one row and column.
  if (m_windowRows < 1 || m_windowRows > own.rows) return binding.Refuse(Args::AzimuthFactor, E_INVALIDARG);
  if (m_windowColumns < 1 || m_windowColumns > own.columns) return binding.Refuse(Args::RangeFactor, E_INVALIDARG);

  // Integer division drops the pixels at the right and lower edges that do not fill a window: 1000
  // columns with a factor of 3 give 333, and the last input column is unused.
  m_outputGrid = {own.extent, own.columns / m_windowColumns, own.rows / m_windowRows, own.reference};
  const bool isOnMap = transform || IsValidSpatialReference(own.reference);
  const NumberPair cell{own.CellWidth() * (isOnMap ? m_windowColumns : 1),
                        own.CellHeight() * (isOnMap ? m_windowRows : 1)};
  // The upper left corner stays in place. With 1000 columns of 10 units and a factor of 3, the
  // width on the map becomes 333 * 30 = 9990.
  m_outputGrid.extent.xmax = m_outputGrid.extent.xmin + m_outputGrid.columns * cell.x;
  m_outputGrid.extent.ymin = m_outputGrid.extent.ymax - m_outputGrid.rows * cell.y;
  // The reader's grid and resampling are those of the output, and do not apply to the smaller cells of the input.
  m_image.UseOwnSettings({.options = IgnoreReaderSettings, .onlyRequestedBands = true});
  RETURN_IF_FAILED(
      binding.Describe(m_image, {.values = m_hasClasses ? ResultValues::SomeFromInput : ResultValues::SameQuantity,
                                 .cells = Cells::Own,
                                 .grid = m_outputGrid,
                                 .onlyRequestedBands = true}));
  return binding.Check(Args::Raster, transform ? PlaceOnMap(binding, *transform, m_outputGrid) : S_OK);
}

HRESULT ComplexMultilookFunction::Read(const Request& request, PixelBlock& out) const {
  if (!IsSupported(out.Type()) || !IsSupported(m_image.PixelType()) || out.SeriesLength() != 1) return E_NOTIMPL;
  if (IsComplex(out.Type()) && !IsComplex(m_image.PixelType())) return E_INVALIDARG;
  if (!IsSameSpatialReference(request.grid.reference, m_outputGrid.reference)) return E_INVALIDARG;
  // The request may begin outside the output, so the column and row can be negative or past its
  // end; ReadRows clips them.
  const auto place = RadarUtil::AdjustTLC(request, {m_outputGrid.extent.xmin, m_outputGrid.extent.ymax});
  const Request inOutput{place.column, place.row, request.reader, request.grid};
  return ParallelRows(
      out, [&](std::int32_t firstRow, std::int32_t endRow) { return ReadRows(inOutput, out, firstRow, endRow); });
}

// Reads the input in strips, because a few pixels may cover a whole image.
HRESULT ComplexMultilookFunction::ReadRows(const Request& request, PixelBlock& out, std::int32_t firstRow,
                                           std::int32_t endRow) const {
  // The columns of the block that lie in the output.
  const std::int64_t left = std::clamp<std::int64_t>(-request.column, 0, out.Width());
  const std::int64_t right = std::clamp<std::int64_t>(m_outputGrid.columns - request.column, left, out.Width());
  const std::int64_t width = (right - left) * m_windowColumns;
  if (!std::in_range<std::int32_t>(width)) return E_OUTOFMEMORY;

  constexpr std::int64_t pixelsOfStrip = std::int64_t{1} << 20;
  ComPtr<PixelBlock> strip;
  std::int64_t stripRow = 0;
  std::vector<Look> looks(static_cast<std::size_t>((right - left) * out.Bands()));
  const auto ofBand = [&](std::int32_t band) { return std::span(looks).subspan((right - left) * band, right - left); };
  const std::int64_t end = std::min<std::int64_t>(request.row + endRow, m_outputGrid.rows) * m_windowRows;
  for (std::int32_t row = firstRow; row < endRow; ++row) {
    for (Look& look : looks) look.Reset();
    const std::int64_t first = (request.row + row) * m_windowRows;
    // For rows of the block above or below the output, this loop does not run and their looks stay
    // empty, which makes them invalid. The test of width also protects the division below from 0.
    for (std::int64_t from = std::max<std::int64_t>(first, 0); width > 0 && from < std::min(first + m_windowRows, end);
         ++from) {
      // The input row only grows, from one output row to the next too, so a strip serves until its
      // last row is used up. A window may straddle two strips, because its sums are kept in looks.
      if (!strip || from >= stripRow + strip->Height()) {
        if (IsCancelled()) return E_CANCELLED;
        // A strip has about a million pixels over all bands, but at least one row: 4096 columns
        // and one band give 256 rows.
        const std::int64_t rows = std::clamp<std::int64_t>(pixelsOfStrip / (width * out.Bands()), 1, end - from);
        stripRow = from;
        strip = PixelBlock::Create(static_cast<std::int32_t>(width), static_cast<std::int32_t>(rows), out.Bands(),
                                   m_image.PixelType());
        const Request part{(request.column + left) * m_windowColumns, from, request.reader, request.grid};
        RETURN_IF_FAILED(m_image.Read(part, *strip));
      }
      for (std::int32_t band = 0; band < out.Bands(); ++band)
        Add(*strip, band, (from - stripRow) * width, ofBand(band));
    }
    for (std::int32_t band = 0; band < out.Bands(); ++band) {
      const std::int64_t start = std::int64_t{row} * out.Width();
      // The whole row starts as invalid, so that pixels left and right of the output stay so;
      // StoreLooks marks the good ones.
      for (std::int64_t i = 0; i < out.Width(); ++i) out.Mask(band).SetInvalid(start + i);
      StoreLooks(ofBand(band), out, band, start + left);
    }
  }
  return S_OK;
}

// Adds a row of the input, from this pixel on, to the windows that it crosses.
void ComplexMultilookFunction::Add(const PixelBlock& in, std::int32_t band, std::int64_t firstPixel,
                                   std::span<Look> looks) const {
  const BitMask mask = in.Mask(band);
  const bool allValid = mask.AllValid(firstPixel, std::ssize(looks) * m_windowColumns);
  const auto addToLooks = [&](const auto& add) {
    std::int64_t pixel = firstPixel;
    for (Look& look : looks) {
      Sum sum = look.sum;  // a copy, which can stay in registers
      // The pixel index is not reset between looks: a window begins where the one before ended, so
      // the row must hold m_windowColumns pixels for each look.
      for (const std::int64_t end = pixel + m_windowColumns; pixel < end; ++pixel)
        if (allValid || mask.IsValid(pixel)) add(pixel, sum, look);
      look.sum = sum;
    }
  };
  VisitPixelType(RealPixelType(in.Type()), [&]<class T>(T) {
    const T* const values = in.Pixels<T>(band);
    if (IsComplex(in.Type()))
      addToLooks([values](std::int64_t pixel, Sum& sum, Look&) {
        sum.real += static_cast<double>(values[2 * pixel]);
        sum.imaginary += static_cast<double>(values[2 * pixel + 1]);
        ++sum.count;
      });
    else if (m_hasClasses)
      addToLooks([values](std::int64_t pixel, Sum& sum, Look& look) {
        look.CountClass(static_cast<double>(values[pixel]));
        ++sum.count;
      });
    else
      addToLooks([values](std::int64_t pixel, Sum& sum, Look&) {
        sum.real += static_cast<double>(values[pixel]);
        ++sum.count;
      });
  });
}

// A window with fewer than half of its pixels becomes invalid. A mean equal to the NoData value is changed slightly.
void ComplexMultilookFunction::StoreLooks(std::span<const Look> looks, PixelBlock& out, std::int32_t band,
                                          std::int64_t firstPixel) const {
  // Integer division: a window of 3 by 3 needs 9 / 2 = 4 valid pixels. The minimum of 1 matters
  // for a window of a single pixel, and keeps empty windows from dividing by 0 or looking for a
  // class.
  const std::int64_t minimumCount = std::max<std::int64_t>(std::int64_t{m_windowRows} * m_windowColumns / 2, 1);
  BitMask mask = out.Mask(band);
  VisitPixelType(RealPixelType(out.Type()), [&]<class T>(T) {
    constexpr bool isFloating = std::is_floating_point_v<T>;
    constexpr Store rule = isFloating ? Store::RoundClamp : Store::RoundClamp.With(Store::NaN::High);
    // A mean of -9999 becomes -9998 in integers and -9998.9 in floating point. Near that value,
    // 32-bit floating point numbers are about 0.001 apart, so adding 0.000001 would be lost.
    const double nudge = !isFloating ? 1 : m_noData == 0 ? 0.000001 : 0.1;
    // Compares after conversion to the stored type, because in integers a mean of -9999.2 also
    // rounds to the NoData value.
    const auto isNoData = [&](double value) { return static_cast<double>(StoreValue<T>(value, rule)) == m_noData; };
    const auto store = [&](double value, bool avoidsNoData) {
      return StoreValue<T>(avoidsNoData ? m_noData + nudge : value, rule);
    };

    T* const values = out.Pixels<T>(band);
    std::int64_t pixel = firstPixel;
    for (const Look& look : looks) {
      const Sum& sum = look.sum;
      const auto count = static_cast<double>(sum.count);
      const bool isValid = sum.count >= minimumCount;
      if (isValid) mask.SetValid(pixel);
      if (IsComplex(out.Type())) {
        const double real = isValid ? sum.real / count : m_noData,
                     imaginary = isValid ? sum.imaginary / count : m_noData;
        // A complex pixel counts as NoData if both parts have that value; a single part may keep
        // it.
        const bool avoidsNoData = isValid && isNoData(real) && isNoData(imaginary);
        values[2 * pixel] = store(real, avoidsNoData);
        values[2 * pixel + 1] = store(imaginary, avoidsNoData);
      } else if (!isValid) {
        values[pixel] = store(m_noData, /*avoidsNoData=*/false);
      } else if (m_hasClasses) {
        values[pixel] = StoreValue<T>(look.MostFrequentClass(), Store::TruncateWrap);
      } else {
        const bool isComplexInput = IsComplex(m_image.PixelType());
        // For real output from complex input, this gives the magnitude of the mean, not the mean
        // of magnitudes: the pixels (3, 4) and (-3, -4) give 0, although both have magnitude 5.
        const double total = isComplexInput ? std::sqrt(sum.real * sum.real + sum.imaginary * sum.imaginary) : sum.real;
        values[pixel] = store(total / count, isNoData(total / count));
      }
      ++pixel;
    }
  });
}

constexpr FunctionClass about{
    .clsid = "11978B43-C8FF-414E-9445-2E1A59097678"_guid,
    .name = u"ComplexMultilookFunction",
    .description = u"Multilooks or downsamples complex valued images.",
    .help = u"Multilooking: averages a complex radar image to larger pixels.",
    .firstDocumentVersion = 11,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, RadarObject<ComplexMultilookFunction>> entry(
    {.clsid = "0FC75664-FA69-4E3C-BD54-249022E53C06"_guid});

}  // namespace
}  // namespace tovi
