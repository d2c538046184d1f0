// A raster without an input: a constant for each band, or a checkerboard as a placeholder for missing pixels.
#include "functions/display/ConstantFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/binding/RasterizingFunction.h"

namespace tovi {
namespace {

using Args = ConstantFunctionArguments;

constexpr std::int64_t squareSide = 32;  // of the checkerboard, in pixels

// One value for each band.
class BandValues {
 public:
  HRESULT ReadArgument(const Binding& binding, const char16_t* name, const VARIANT& given) {
    const Variant value = Dereference(given);
    m_values = NumbersOf(value);
    const bool isArray = value.vt & VT_ARRAY;
    for (std::size_t i = 0; isArray && i < m_values.size(); ++i)
      if (!IsNumeric(ArrayElement(value, i))) m_values.clear();
    m_type = PixelTypeOfKind(value.vt & ~VT_ARRAY);
    if (m_type == rstUnknown) m_type = rstF64;
    return m_values.empty() ? binding.Refuse(name, E_INVALIDARG) : S_OK;
  }

  double operator[](std::int32_t band) const {
    return m_values[std::min(static_cast<std::size_t>(band), m_values.size() - 1)];
  }
  rstPixelType Type() const { return m_type; }  // the type of the given numbers

  bool CanBeStoredAs(rstPixelType type) const {
    if (!IsInteger(type)) return true;
    const PixelRange range = QueryMinMax(type);
    return std::ranges::all_of(m_values, [&](double value) {
      return value >= range.low && value <= range.high && value == std::trunc(value);
    });
  }

  // Whether one of the values, as a pixel of that type, equals the type's default NoData value.
  bool HasDefaultNoData(rstPixelType type) const {
    bool has = false;
    VisitPixelType(type, [&]<class T>(T) {
      for (const double value : m_values)
        has = has || static_cast<double>(StoreValue<T>(value, Store::TruncateWrap)) == To<double>(GetNoDataValue(type));
    });
    return has;
  }

 private:
  std::vector<double> m_values;
  rstPixelType m_type = rstUnknown;
};

// Adds an identity transform if the info has no transform, and the extent's spatial reference if the info has none.
HRESULT CompleteGeoreferencing(IRasterInfo3& info) {
  ComPtr<IGeodataXform> given, transform;
  const ComPtr<IEnvelope> extent = CallGetter(&info, &IRasterInfo::get_Extent);
  const ComPtr<IPnt> cellSize = CallGetter(&info, &IRasterInfo::get_CellSize);
  info.get_GeodataXform(&given);
  ComPtr<ISpatialReference> reference = CallGetter(&info, &IRasterInfo::get_SpatialReference);
  if (CoordsOf(extent).IsEmpty() || !(CoordsOf(cellSize).x > 0 && CoordsOf(cellSize).y > 0)) return E_INVALIDARG;
  if (!IsValidSpatialReference(reference)) reference = ReferenceOf(extent);
  if (!MovesPixels(given)) {
    RETURN_IF_FAILED(info.put_GeodataXform(MakeIdentityTransform(reference)));
    return info.put_NativeExtent(extent);
  }
  if (IsValidSpatialReference(CallGetter(given, &IGeodataXform::get_SpatialReference))) return S_OK;
  RETURN_IF_FAILED(CloneAs<IGeodataXform>(given.Get(), &transform));
  RETURN_IF_FAILED(transform->put_SpatialReference(reference));
  return info.put_GeodataXform(transform);
}

// Returns the extent in the coordinates in which blocks are requested.
ComPtr<IEnvelope> ComputedExtent(IRasterInfo3& info) {
  ComPtr<ISpatialReference> reference;
  ComPtr<IEnvelope> extent = CallGetter(&info, &IRasterInfo::get_NativeExtent);
  if (CoordsOf(extent).IsEmpty()) info.get_Extent(&extent);
  const ComPtr<IGeodataXform> transform = CallGetter(&info, &IRasterInfo::get_GeodataXform);
  if (!MovesPixels(transform)) info.get_SpatialReference(&reference);
  return MakeEnvelope(CoordsOf(extent), reference);
}

class ConstantFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT ReadValues(const Binding& binding);
  void WidenPixelType(const Binding& binding, IRasterInfo3& info) const;
  void CompleteStorage(IRasterInfo3& info, rstPixelType requestedType) const;
  void DescribeConstants(IRasterInfo3* info) const;
  template <class T>
  void FillBand(PixelBlock& out, std::int32_t band, std::int32_t outputBand) const;

  toviConstantMethod m_method = toviConstantFill;
  BandValues m_even, m_odd;  // values of the even and of the odd squares; equal for a constant
  std::optional<GeometryClipFilter> m_extentFilter;
};

HRESULT ConstantFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(ReadValues(binding));
  ComPtr<IRasterInfo3> info;
  HRESULT result = CopyOfRasterInfo(Args::RasterInfo(binding), info);
  if (Succeeded(result)) result = CompleteGeoreferencing(*info);
  if (Failed(result)) return binding.Refuse(Args::RasterInfo, result);
  if (binding.PixelType() == rstUnknown) WidenPixelType(binding, *info);
  CompleteStorage(*info, binding.PixelType());
  if (m_method == toviConstantFill) DescribeConstants(info);
  m_extentFilter.emplace(ComputedExtent(*info), toviClippingOutside);

  RETURN_IF_FAILED(binding.Describe(info, /*bounds=*/nullptr));
  binding.info = info;  // because Describe leaves out the transform and the statistics

  // Stores the completed description in the arguments, unless it would overwrite a template's variable.
  ComPtr<IUnknown> stored;
  binding.arguments.GetObject(Args::RasterInfo, &stored);
  if (m_method != toviConstantFill || stored.Query<IRasterFunctionVariable>()) return S_OK;
  return binding.Typed<IConstantFunctionArguments>()->put_RasterInfo(info);
}

HRESULT ConstantFunction::ReadValues(const Binding& binding) {
  m_method = Args::Method(binding);
  if (m_method == toviConstantCheckerboard) {
    RETURN_IF_FAILED(m_odd.ReadArgument(binding, Args::MinColor, Args::MinColor(binding)));
    return m_even.ReadArgument(binding, Args::MaxColor, Args::MaxColor(binding));
  }
  Variant constant;
  RETURN_IF_FAILED(binding.Typed<IConstantFunctionArguments>()->get_Constant(&constant));
  RETURN_IF_FAILED(m_even.ReadArgument(binding, Args::Constant, constant));
  m_odd = m_even;
  return S_OK;
}

// RasterInfo may be a raster that only defines the cells. Replaces the pixel type of this raster if it cannot hold the
// values. Keeps a type that the user has chosen.
void ConstantFunction::WidenPixelType(const Binding& binding, IRasterInfo3& info) const {
  rstPixelType type = rstUnknown;
  info.get_PixelType(&type);
  if ((m_even.CanBeStoredAs(type) && m_odd.CanBeStoredAs(type)) || DescribesInfo(Args::RasterInfo.Value(binding)))
    return;
  info.put_PixelType(CommonPixelType(m_even.Type(), m_odd.Type()));
  info.put_NoData(Variant());
}

// Adds a missing pixel type, number of bands and NoData value. Pixels with the NoData value are masked, so the default
// is only used if no pixel has it. A dataset that converts to the requested type uses the default of that type.
void ConstantFunction::CompleteStorage(IRasterInfo3& info, rstPixelType requestedType) const {
  rstPixelType type = rstUnknown;
  info.get_PixelType(&type);
  const Variant noData = CallGetter(&info, &IRasterInfo::get_NoData);
  const std::int32_t bands = CallGetter(&info, &IRasterInfo::get_BandCount);
  if (type == rstUnknown) type = m_even.Type();
  const rstPixelType outputType = requestedType == rstUnknown ? type : requestedType;
  if (IsEmpty(noData) || outputType != type) {
    const bool isUsed = m_even.HasDefaultNoData(outputType) || m_odd.HasDefaultNoData(outputType);
    info.put_NoData(isUsed ? Variant() : GetNoDataValue(type));
  }
  info.put_PixelType(type);
  info.put_BandCount(std::max(bands, 1));
}

void ConstantFunction::DescribeConstants(IRasterInfo3* info) const {
  const std::int32_t bands = CallGetter(info, &IRasterInfo::get_BandCount);
  RemoveColormapStatsHistograms(info);
  for (std::int32_t band = 0; band < bands; ++band) {
    const double value = m_even[band];
    info->put_Statistics(
        band,
        MakeStatistics({.isValid = true, .minimum = value, .maximum = value, .mean = value, .standardDeviation = 0}));
  }
}

// The pattern starts again in every block.
template <class T>
void ConstantFunction::FillBand(PixelBlock& out, std::int32_t band, std::int32_t outputBand) const {
  const T even = StoreValue<T>(m_even[outputBand], Store::TruncateWrap);
  const T odd = StoreValue<T>(m_odd[outputBand], Store::TruncateWrap);
  const std::int64_t series = out.SeriesLength();
  T* next = out.Pixels<T>(band);
  if (m_method == toviConstantFill) {
    std::fill_n(next, out.Count() * series, even);
    return;
  }
  for (std::int64_t row = 0; row < out.Height(); ++row)
    for (std::int64_t column = 0; column < out.Width(); column += squareSide) {
      const bool isEven = (row / squareSide + column / squareSide) % 2 == 0;
      next = std::fill_n(next, std::min(squareSide, out.Width() - column) * series, isEven ? even : odd);
    }
}

HRESULT ConstantFunction::Read(const Request& request, PixelBlock& out) const {
  if (m_method != toviConstantFill && m_method != toviConstantCheckerboard) return E_INVALIDARG;
  if (!IsReal(out.Type())) return E_NOTIMPL;
  for (std::int32_t band = 0; band < out.Bands(); ++band)
    VisitPixelType(out.Type(), [&]<class T>(T) { FillBand<T>(out, band, request.OutputBand(band)); });
  out.SetAllValid();
  // A reader's grid may be larger, like the union with another raster. Pixels outside this raster are NoData.
  return m_extentFilter->Transform(out, {request.grid, request.column, request.row});
}

class ConstantObject final : public FunctionObject<ConstantFunction, IRasterizingRasterFunction> {
 public:
  using FunctionObject::FunctionObject;

  HRESULT get_SourceTable(ITable**) override { return S_FALSE; }
  HRESULT get_RasterInfo(IRasterInfo3** out) override {
    return Bound() ? BasicFunction::get_RasterInfo(out) : SetOut(nullptr, out);
  }
  HRESULT Read(IPnt* topLeft, IRaster* output, IPixelBlock* block) override {
    return Bound() ? BasicFunction::Read(topLeft, output, block) : E_INVALIDARG;
  }
};

constexpr FunctionClass about{
    .clsid = "1423A723-2865-4B58-98AD-01928DAF4CE8"_guid,
    .name = u"ConstantFunction",
    .description = u"Creates a virtual raster with one fixed value for all its pixels.",
    .help = u"Creates a raster with the same value everywhere.",
    .inputPropertiesNotPassedOn = imageDescriptions,
};

const FunctionEntry<about, Args, ConstantObject> entry({.clsid = "4036254E-3CC0-460E-98BE-8E9FB309F0A3"_guid});

}  // namespace
}  // namespace tovi
