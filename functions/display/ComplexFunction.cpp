// Returns the amplitude, intensity or phase of complex pixels, or the complex pixels themselves. They may be given as
// two rasters, with the real and the imaginary part.
#include "module/ObjectMap.h"
#include "platform/radar/RadarUtil.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

constexpr const char16_t* complexValueTypes[] = {u"Amplitude", u"Intensity", u"Phase", u"Complex"};

constexpr KindOfInput rastersOfRealParts{u"rasters of real parts",
                                         [](const Raster& input) { return IsReal(input.view.pixelType); }};

struct IComplexFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "0B69EAB6-2F4A-47C0-903C-C2E9A1915C26"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A complex raster, or the real parts.")
  ARGUMENT(IUnknown*, ImaginaryRaster, .alias = u"Raster2", .need = Need::Depends, .onlyFor = &rastersOfRealParts,
           .help = u"The imaginary parts, if Raster has the real parts.")
  ARGUMENT(String, ValueType, .text = u"Amplitude", .texts = complexValueTypes,
           .help = u"The result for each complex number.")
};

using Args = FunctionArguments<IComplexFunctionArguments>;

enum class ValueType { Amplitude, Intensity, Phase, Complex, Unknown };  // in the order of complexValueTypes

ValueType ValueTypeNamed(TextView name) {
  const auto isNamed = [&](const char16_t* known) { return EqualNoCase(known, name); };
  return static_cast<ValueType>(std::ranges::find_if(complexValueTypes, isNamed) - std::begin(complexValueTypes));
}

// Returns the output's pixel type; rstUnknown if the input is not supported.
rstPixelType OutputTypeFor(rstPixelType input, bool makesComplex) {
  switch (input) {
    case rstS16: return makesComplex ? rstComplexS16 : rstF32;
    case rstS32: return makesComplex ? rstComplexS32 : rstF64;
    case rstF32: return makesComplex ? rstComplexF32 : rstF32;
    case rstF64: return makesComplex ? rstComplexF64 : rstF64;
    case rstComplexS16:
    case rstComplexF32: return rstF32;
    case rstComplexS32:
    case rstComplexF64: return rstF64;
    default: return rstUnknown;
  }
}

// Complex pixels as two blocks, with the real and the imaginary part.
struct Parts {
  ComPtr<PixelBlock> real, imaginary;
};

ComPtr<PixelBlock> MakePart(const PixelBlock& complex) {
  return PixelBlock::Create(complex.Width(), complex.Height(), complex.Bands(), RealPixelType(complex.Type()));
}

Parts SplitPixels(const PixelBlock& complex) {
  const Parts parts{MakePart(complex), MakePart(complex)};
  for (std::int32_t band = 0; band < complex.Bands(); ++band) {
    VisitPixelType(parts.real->Type(), [&]<class T>(T) {
      const T* const pairs = complex.Pixels<T>(band);
      T *const real = parts.real->Pixels<T>(band), *const imaginary = parts.imaginary->Pixels<T>(band);
      for (std::int64_t i = 0, count = complex.Count(); i < count; ++i) {
        real[i] = pairs[2 * i];
        imaginary[i] = pairs[2 * i + 1];
      }
    });
    parts.real->Mask(band).Intersect(complex.Mask(band));
  }
  return parts;
}

// Writes the parts into the complex block. Their type must be that of its real and imaginary parts.
void JoinPixels(const Parts& parts, PixelBlock& complex) {
  for (std::int32_t band = 0; band < complex.Bands(); ++band) {
    VisitPixelType(parts.real->Type(), [&]<class T>(T) {
      const T *const real = parts.real->Pixels<T>(band), *const imaginary = parts.imaginary->Pixels<T>(band);
      T* const pairs = complex.Pixels<T>(band);
      for (std::int64_t i = 0, count = complex.Count(); i < count; ++i) {
        pairs[2 * i] = real[i];
        pairs[2 * i + 1] = imaginary[i];
      }
    });
    const BandOfBlock both[] = {{*parts.real, band}, {*parts.imaginary, band}};
    IntersectMasks(both, complex, band);
  }
}

class ComplexFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    if (IsReal(m_input.PixelType())) RETURN_IF_FAILED(OpenImaginaryParts(binding));
    const String name = Args::ValueType(binding);
    m_valueType = ValueTypeNamed(name);
    const rstPixelType type = OutputTypeFor(m_input.PixelType(), m_valueType == ValueType::Complex);
    if (type == rstUnknown) return binding.Refuse(Args::Raster, E_NOTIMPL);

    const bool isAngle = m_valueType == ValueType::Phase;  // the mean of -3.1 and 3.1 is not 0
    BasicRasterDataset* const dataset = m_input.raster->view.Dataset();
    const bool isOfRadar = dataset && RadarUtil::HasRadarProperties(*dataset);
    binding.DefineKeyProperty(c_name_Unit, name);  // radar functions look for "Intensity" in the unit
    return binding.Describe(m_input, {.values = isAngle ? ResultValues::Codes : ResultValues::NewQuantity,
                                      .pixelType = type,
                                      .noData = isOfRadar ? Variant(RadarUtil::RadarNoDataValue(type)) : Variant(),
                                      .onlyRequestedBands = true,
                                      .readOptions = ReadGrid});  // the reader's resampling method does not apply
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (m_valueType == ValueType::Unknown) return ChainError(E_NOTIMPL, {}, Args::ValueType);
    if (out.SeriesLength() != 1) return E_NOTIMPL;
    Parts parts;
    RETURN_IF_FAILED(ReadParts(request, out, parts));
    if (!IsComplex(out.Type())) return Compute(parts, request, out);

    const Parts results{MakePart(out), MakePart(out)};
    if (m_valueType == ValueType::Complex && m_imaginary.raster) {
      const auto unchanged = [](double part) { return part; };
      RETURN_IF_FAILED(MapValues(*parts.real, request, *results.real, Store::TruncateWrap, unchanged));
      RETURN_IF_FAILED(MapValues(*parts.imaginary, request, *results.imaginary, Store::TruncateWrap, unchanged));
    } else {
      RETURN_IF_FAILED(Compute(parts, request, *results.real));
    }
    JoinPixels(results, out);
    return S_OK;
  }

 private:
  // The parts are combined pixel by pixel, regardless of the second raster's geodata transform.
  HRESULT OpenImaginaryParts(Binding& binding) {
    RETURN_IF_FAILED(binding.Open(Args::ImaginaryRaster, m_imaginary));
    if (m_imaginary.BandCount() < m_input.BandCount()) return binding.Refuse(Args::ImaginaryRaster, E_BAND_COUNT);
    RadarUtil::RemoveGeodataXform(m_imaginary.raster->view);
    RETURN_IF_FAILED(binding.ShareSlices({&m_input, &m_imaginary}));
    return SharePacking(binding, {&m_input, &m_imaginary});
  }

  HRESULT ReadParts(const Request& request, const PixelBlock& out, Parts& parts) const {
    const rstPixelType type = m_input.PixelType();
    RETURN_IF_FAILED(m_input.ReadNewBlock(request, out, out.Bands(), type, parts.real));
    if (m_imaginary.raster) return m_imaginary.ReadNewBlock(request, out, out.Bands(), type, parts.imaginary);
    parts = SplitPixels(*parts.real);
    return S_OK;
  }

  // ValueType::Complex only joins two rasters. If Raster itself is complex, the result is the amplitude.
  HRESULT Compute(const Parts& parts, const Request& request, PixelBlock& out) const {
    const auto map = [&](const auto& formula) {
      return MapValues({*parts.real, *parts.imaginary}, request, out, Store::TruncateWrap, formula);
    };
    switch (m_valueType) {
      case ValueType::Intensity: return map([](double re, double im) { return re * re + im * im; });
      case ValueType::Phase: return map([](double re, double im) { return std::atan2(im, re); });
      default: return map([](double re, double im) { return std::sqrt(re * re + im * im); });
    }
  }

  Input m_input, m_imaginary;  // m_imaginary has no raster if m_input is complex
  ValueType m_valueType = ValueType::Amplitude;
};

constexpr FunctionClass about{
    .clsid = "7F9B9795-6D98-4F8B-AEB8-71FC8FE92E49"_guid,
    .name = u"ComplexFunction",
    .description = u"Computes magnitude of complex values.",
    .help = u"Amplitude, intensity or phase of complex rasters, like radar images.",
    .acceptsRasterAsArguments = true,
    .readsJsonAsRasters = true,
};

const FunctionEntry<about, Args, ComplexFunction> entry({.clsid = "9BDB943E-2167-42B5-9DA6-A9CC46EE1A94"_guid,
                                                         .firstDocumentVersion = 11});

}  // namespace
}  // namespace tovi
