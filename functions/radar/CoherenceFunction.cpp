// Coherence of two complex images of the same place. In a window around each pixel, it sums up the first image's
// samples times the conjugate samples of the second, and divides by the square root of the product of both powers. 1
// means that the ground has not changed.
#include "functions/radar/RadarFunction.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/Threads.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

struct ICoherenceFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "3C8C4017-DCB5-439D-ACDF-3BAAD2C4622A"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The first complex image.")
  ARGUMENT(IUnknown*, SecondaryRaster, .help = u"The second complex image, coregistered to the first one.")
  ARGUMENT(Variant, WindowSize, .kind = ArgumentKind::DoubleArray,
           .help = u"The columns and rows of the window around each pixel, or one number for both. Default: 10 and 2.")
};

using Args = FunctionArguments<ICoherenceFunctionArguments>;

// The sums over a window. Each has its own row of values.
enum Sum { Real, Imaginary, FirstPower, SecondPower, sumCount };

template <class T>
void Multiply(const T* a, const T* b, std::size_t count, double* out) {
  using Product = std::conditional_t<std::is_same_v<T, float>, float, double>;
  const auto sum = [](Product x, Product y) { return static_cast<double>(x) + static_cast<double>(y); };
  for (std::size_t i = 0; i < count; ++i) {
    const Product ar = static_cast<Product>(a[2 * i]), ai = static_cast<Product>(a[2 * i + 1]);
    const Product br = static_cast<Product>(b[2 * i]), bi = static_cast<Product>(b[2 * i + 1]);
    out[Real * count + i] = sum(ar * br, ai * bi);
    out[Imaginary * count + i] = sum(ai * br, -(ar * bi));
    out[FirstPower * count + i] = sum(ar * ar, ai * ai);
    out[SecondPower * count + i] = sum(br * br, bi * bi);
  }
}

ALSO_FOR_AVX2 void Add(const double* values, std::size_t count, double* sums) {
  for (std::size_t i = 0; i < count; ++i) sums[i] += values[i];
}

// Returns the type in which both images are read. Different types are read as floating-point numbers, because most
// samples of a calibrated image are below 1.
rstPixelType TypeForReading(rstPixelType a, rstPixelType b) {
  if (a == b) return a;
  const auto isLong = [](rstPixelType type) { return RealPixelType(type) == rstS32 || RealPixelType(type) == rstF64; };
  return isLong(a) || isLong(b) ? rstComplexF64 : rstComplexF32;
}

class CoherenceFunction final : public RadarFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT ReadWindowSize(const Binding& binding);
  // A part of the output's columns and rows.
  struct Part {
    std::int32_t column, endColumn, row, endRow;
  };
  void Estimate(const PixelBlock& first, const PixelBlock& second, PixelBlock& out, std::int32_t band,
                const Part& part) const;

  Input m_secondary;
  // An even window has one column or row more after the pixel than before it.
  std::int32_t m_windowColumns = 10, m_windowRows = 2;
};

HRESULT CoherenceFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
  RETURN_IF_FAILED(binding.Open(Args::SecondaryRaster, m_secondary));
  if (m_secondary.BandCount() < m_image.BandCount()) return binding.Refuse(Args::SecondaryRaster, E_BAND_COUNT);
  RETURN_IF_FAILED(ReadWindowSize(binding));
  const rstPixelType requestedType = binding.RequestedType();
  const bool keepsPhases = requestedType == rstComplexF32 || requestedType == rstComplexF64;
  RETURN_IF_FAILED(DescribeRadar(binding, m_image,
                                 {.values = ResultValues::NewQuantity,
                                  // replaces any other type that the host has requested
                                  .pixelType = Always(keepsPhases ? requestedType : rstF32),
                                  .onlyRequestedBands = true}));
  RadarUtil::RemoveGeodataXform(m_secondary.raster->view);  // pixels are paired by their columns and rows

  binding.DefineKeyProperty(c_name_Unit, u"Coherence");
  binding.DefineProcessingHistory(
      m_image, u"Coherence",
      MakePropertySet({{u"RangeWindowSize", m_windowColumns}, {u"AzimuthWindowSize", m_windowRows}}));
  return S_OK;
}

HRESULT CoherenceFunction::ReadWindowSize(const Binding& binding) {
  const Variant value = Args::WindowSize.Value(binding);
  std::vector<double> sizes = NumbersOf(value);
  if (const auto point = ObjectOf<IMapPoint>(value)) {
    sizes.resize(2);
    point->get_X(&sizes[0]);
    point->get_Y(&sizes[1]);
  }
  if (sizes.empty()) return S_OK;
  constexpr double maximumSize = 1 << 10;  // each thread keeps 50 MB for such a window
  const double columns = std::trunc(sizes[0]), rows = std::trunc(sizes[sizes.size() == 1 ? 0 : 1]);
  if (!(columns >= 1 && columns <= maximumSize && rows >= 1 && rows <= maximumSize))
    return binding.Refuse(Args::WindowSize, E_INVALIDARG);
  m_windowColumns = static_cast<std::int32_t>(columns);
  m_windowRows = static_cast<std::int32_t>(rows);
  return S_OK;
}

HRESULT CoherenceFunction::Read(const Request& request, PixelBlock& out) const {
  if (out.Type() != rstF32 && out.Type() != rstComplexF32 && out.Type() != rstComplexF64) return E_NOTIMPL;
  if (!IsComplex(m_image.PixelType()) || !IsSupportedSampleType(m_image.PixelType()))
    return ChainError(E_NOTIMPL, {}, Args::Raster, u"The image must be complex.");
  const Border border(m_windowColumns / 2, m_windowRows / 2);
  ComPtr<PixelBlock> first, second;
  const rstPixelType type = TypeForReading(m_image.PixelType(), m_secondary.PixelType());
  RETURN_IF_FAILED(m_image.ReadNewBlock(request, out, out.Bands(), type, first, border));
  RETURN_IF_FAILED(m_secondary.ReadNewBlock(request, out, out.Bands(), type, second, border));
  constexpr std::int32_t columnsAtOnce = 512;  // so that the products of a window's rows stay in the cache
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    out.Mask(band).SetAllValid();
    first->Mask(band).Intersect(second->Mask(band));
    RETURN_IF_FAILED(ParallelRows(out, [&](std::int32_t row, std::int32_t endRow) -> HRESULT {
      for (std::int32_t column = 0; column < out.Width(); column += columnsAtOnce) {
        if (IsCancelled()) return E_CANCELLED;
        const std::int32_t endColumn = std::min(column + columnsAtOnce, out.Width());
        Estimate(*first, *second, out, band, {column, endColumn, row, endRow});
      }
      return S_OK;
    }));
  }
  return S_OK;
}

// Rows of products are cached as long as windows need them. Sums are always computed in the same order, so that a pixel
// does not depend on its block.
void CoherenceFunction::Estimate(const PixelBlock& first, const PixelBlock& second, PixelBlock& out, std::int32_t band,
                                 const Part& part) const {
  // Where the first pixel's window begins; the blocks begin half a window before the pixel.
  const std::int32_t left = part.column + m_windowColumns / 2 - (m_windowColumns - 1) / 2,
                     top = m_windowRows / 2 - (m_windowRows - 1) / 2;
  const auto width = static_cast<std::size_t>(part.endColumn - part.column);
  const std::size_t count = width + static_cast<std::size_t>(m_windowColumns) - 1, rowSize = count * sumCount;
  std::vector<double> products(rowSize * static_cast<std::size_t>(m_windowRows)), columnSums(rowSize),
      sums(width * sumCount);
  const auto productsOf = [&](std::int32_t row) {
    return products.data() + rowSize * static_cast<std::size_t>(row % m_windowRows);
  };
  const BitMask mask = first.Mask(band);
  const auto multiply = [&](std::int32_t row) {
    double* const values = productsOf(row);
    const std::int64_t start = std::int64_t{row} * first.Width() + left;
    VisitPixelType(RealPixelType(first.Type()), [&]<class T>(T) {
      Multiply(first.Pixels<T>(band) + 2 * start, second.Pixels<T>(band) + 2 * start, count, values);
    });
    if (mask.AllValid(start, static_cast<std::int64_t>(count))) return;
    for (std::size_t i = 0; i < count; ++i)
      if (!mask.IsValid(start + static_cast<std::int64_t>(i)))
        for (std::size_t sum = 0; sum < sumCount; ++sum) values[sum * count + i] = 0;
  };

  BitMask validity = out.Mask(band);
  for (std::int32_t row = part.row; row < part.endRow; ++row) {
    const std::int32_t begin = row + top, end = begin + m_windowRows;
    for (std::int32_t productRow = row == part.row ? begin : end - 1; productRow < end; ++productRow)
      multiply(productRow);
    std::ranges::fill(columnSums, 0);
    for (std::int32_t productRow = begin; productRow < end; ++productRow)
      Add(productsOf(productRow), rowSize, columnSums.data());
    std::ranges::fill(sums, 0);
    for (std::size_t sum = 0; sum < sumCount; ++sum)
      for (std::size_t column = 0; column < static_cast<std::size_t>(m_windowColumns); ++column)
        Add(columnSums.data() + sum * count + column, width, sums.data() + sum * width);

    std::int64_t pixel = std::int64_t{row} * out.Width() + part.column;
    std::int64_t centre = std::int64_t{row + m_windowRows / 2} * first.Width() + part.column + m_windowColumns / 2;
    for (std::size_t i = 0; i < width; ++i, ++pixel, ++centre) {
      const auto sum = [&](Sum which) { return sums[which * width + i]; };
      const double maximum = std::sqrt(sum(FirstPower) * sum(SecondPower));
      if (!(maximum > 0 && std::isfinite(maximum)) || !mask.IsValid(centre)) {
        validity.SetInvalid(pixel);
        continue;
      }
      const double real = sum(Real) / maximum, imaginary = sum(Imaginary) / maximum;
      const auto storePair = [&]<class T>(T* values) {
        values[2 * pixel] = static_cast<T>(real);
        values[2 * pixel + 1] = static_cast<T>(imaginary);
      };
      if (out.Type() == rstF32)
        out.Pixels<float>(band)[pixel] = static_cast<float>(std::sqrt(real * real + imaginary * imaginary));
      else if (out.Type() == rstComplexF32) storePair(out.Pixels<float>(band));
      else storePair(out.Pixels<double>(band));
    }
  }
}

constexpr FunctionClass about{
    .clsid = "F410F094-C099-435A-A05F-FBEAEA311876"_guid,
    .name = u"CoherenceFunction",
    .description = u"Compute Coherence of 2 SAR images.",
    .help = u"Coherence of two radar images (InSAR), from 0 to 1 (stable phase).",
    .firstDocumentVersion = 11,
};

const FunctionEntry<about, Args, RadarObject<CoherenceFunction>> entry(
    {.clsid = "F8E9BC82-AB5C-41CC-BF14-498758C12B7A"_guid});

}  // namespace
}  // namespace tovi
