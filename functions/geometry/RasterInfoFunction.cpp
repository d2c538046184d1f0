// Overrides the declared properties of a raster: pixel type, NoData, georeferencing, cell size. A checkerboard replaces
// a missing input. With "AllowQuickOpen", the input is opened only when its pixels are read, unless it has a transform.
#include "functions/geometry/RasterInfoFunctionArguments.h"
#include "functions/geometry/RasterInfoObject.h"
#include "functions/geometry/StatedProperties.h"
#include "module/ObjectMap.h"
#include "platform/host/gdal/CloudAccess.h"
#include "platform/host/gdal/RasterOpenOptions.h"
#include "platform/host/geometry/Transforms.h"
#include "platform/host/rasters/AxisAlignedGrid.h"
#include "platform/parallel/Lazy.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/ServerLogger.h"
#include "platform/runtime/Settings.h"
#include "platform/toolkit/arguments/Opening.h"

namespace tovi {
namespace {

using Args = RasterInfoFunctionArguments;

// The host's setting overrides the argument.
bool AllowsQuickOpen(const BasicFunctionArguments& arguments) {
  const auto settings = Create<IEnvironmentSettings>(CLSID_EnvironmentSettings);
  Variant value;
  if (!settings || settings->Get(allowQuickOpen, &value) != S_OK) value = arguments.Value(allowQuickOpen);
  bool allows = false;
  return !IsEmpty(value) && To(value, allows) && allows;
}

bool MapsToStatedExtent(const BasicFunctionArguments& arguments) {
  const Variant value = Args::Overwrite.Value(arguments);
  return (IsInteger(value) || value.vt == VT_BOOL) && To<bool>(value);
}

// The input, before it is opened.
class Source {
 public:
  Source() = default;
  explicit Source(const BasicFunctionArguments& arguments) : m_value(Args::Raster.Value(arguments)) {
    for (const char16_t* name : {u"GDAL_NETCDF_UNPACK_PIXELS", u"ExcludeBadBands"})
      if (const Variant text = arguments.Value(name); text.vt == VT_BSTR) m_options.Put(name, text);
  }

  HRESULT Open(ComPtr<Raster>& out) const {
    RasterOpenOptions options;  // they apply to all rasters that this thread opens before the end of this function
    for (const auto& [name, text] : m_options) options.SetOption(name, View(text.bstrVal));
    return OpenRaster(m_value, out);
  }

  // Returns the message for an input that cannot be opened. The secret signature of its path is not shown.
  String MissingText() const {
    const BString name = CallGetter(ObjectOf<IName>(m_value), &IName::get_NameString);
    return FormatString(u"Missing raster: [%s]",
                        StripAndStoreSignature(m_value.vt == VT_BSTR ? View(m_value.bstrVal) : name.Text()));
  }
  // Logs the message, and returns it.
  String ReportMissing() const {
    constexpr std::int32_t logCode = 80020;
    const String text = MissingText();
    ServerLogger::LogMessage(ServerLogger::levelError, u"RasterInfoFunction", logCode, text);
    return text;
  }

 private:
  Variant m_value;
  NamedValues m_options;
};

// Returns whether the view's grid is nearly the default grid of a dataset with the view's transform.
bool HasDefaultCells(const RasterView& view) {
  BasicRasterDataset::Description about = view.bands.front().dataset->About();
  about.transform = view.transform;
  about.extent = about.native.extent;
  const bool isTransformed = MovesPixels(view.transform);
  if (isTransformed && Failed(TransformExtent(*view.transform, toviNativeToMap, about.extent))) return false;
  const Grid defaultGrid = AxisAlignedGrid(about), &grid = view.grid;
  const double tolerance = isTransformed ? grid.CellWidth() : 0;
  const auto isNear = [&](double a, double b) { return std::fabs(a - b) <= tolerance; };
  return IsSameSpatialReference(grid.reference,
                                isTransformed ? MapReferenceOf(view.transform) : about.native.reference) &&
         grid.columns == defaultGrid.columns && grid.rows == defaultGrid.rows &&
         isNear(grid.extent.xmin, defaultGrid.extent.xmin) && isNear(grid.extent.ymin, defaultGrid.extent.ymin) &&
         isNear(grid.extent.xmax, defaultGrid.extent.xmax) && isNear(grid.extent.ymax, defaultGrid.extent.ymax);
}

// Whether later functions use the native pixels and the transform, for example to rectify an image over a DEM. Such an
// image cannot have a placeholder, because an info does not contain the native cells.
bool DescribesImage(IRasterInfo3* info) {
  const ComPtr<IGeodataXform> transform = CallGetter(info, &IRasterInfo::get_GeodataXform);
  return MovesPixels(transform) && !transform.Query<IAxisAlignedTransform>();
}

void CopyPyramidAndStatistics(IRasterInfo3& from, IRasterInfo3& to) {
  std::int32_t number = 0;
  if (Succeeded(from.get_FirstPyramidLevel(&number))) to.put_FirstPyramidLevel(number);
  if (Succeeded(from.get_MaximumPyramidLevel(&number))) to.put_MaximumPyramidLevel(number);
  const std::int32_t bands = CallGetter(&to, &IRasterInfo::get_BandCount);
  for (std::int32_t band = 0; band < bands; ++band) {
    ComPtr<IRasterStatistics> statistics;
    ComPtr<IRasterHistogram> histogram;
    if (Succeeded(from.get_Statistics(band, &statistics)) && statistics) to.put_Statistics(band, statistics);
    if (Succeeded(from.get_Histogram(band, &histogram)) && histogram) to.put_Histogram(band, histogram);
  }
}

// Writes the properties into the info, with cells on the map, because a missing input has no known native cells.
void PutOnMap(const StatedProperties& properties, IRasterInfo3& info) {
  const ComPtr<IEnvelope> extent = MakeEnvelope(properties.extent, properties.reference);
  info.put_GeodataXform(MakeIdentityTransform(properties.reference));
  info.put_NativeSpatialReference(properties.reference);
  info.put_NativeExtent(extent);
  info.put_Extent(extent);
  info.put_CellSize(Make<Pnt>(properties.cell.x, properties.cell.y));
  info.put_PixelType(properties.pixelType);
  info.put_BandCount(properties.bands);
}

class RasterInfoFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT BindInput(Binding& binding, const ComPtr<Raster>& raster);
  HRESULT BindPlaceholder(Binding& binding, IRasterInfo3* given);
  void SetPixelConverter() const;
  void OverrideDescription(IRasterInfo3& info) const;
  HRESULT OpenOnDemand(Input& out) const;

  Input m_input;  // the raster of the argument, or the placeholder
  bool m_hasPlaceholder = false;
  Source m_source;
  std::optional<StatedProperties> m_stated;  // by the argument RasterInfo
  bool m_mapsToStatedExtent = false, m_opensAtFirstRead = false;
  Lazy<Input> m_inputOpenedByRead;
};

HRESULT RasterInfoFunction::BindInput(Binding& binding, const ComPtr<Raster>& raster) {
  RasterInfoObject& owner = binding.FunctionAs<RasterInfoObject>();
  RETURN_IF_FAILED(binding.Check(Args::Raster, owner.StoreDescription(raster)));
  RETURN_IF_FAILED(binding.Open(Args::Raster, Variant(static_cast<IRaster*>(raster)), m_input));
  if (m_input.BandCount() == 0) return binding.Refuse(Args::Raster, E_FAIL);
  if (!m_stated) return binding.Describe(m_input, {.values = ResultValues::AllFromInput, .onlyRequestedBands = true});

  RasterView& view = m_input.raster->view;
  if (!DescribesInfo(Args::RasterInfo.Value(binding))) {  // a raster in RasterInfo only states its cells
    m_stated->transform = nullptr;
    m_stated->pixelType = view.pixelType;
    m_stated->noData = view.noData;
  }
  RETURN_IF_FAILED(binding.Check(Args::RasterInfo, m_stated->ApplyTo(view, m_mapsToStatedExtent)));
  owner.put_InvalidDatasetProperties(owner.IsNewTransform(m_stated->transform) ? InvalidTransform : 0);
  // An image keeps its native pixels and passes its transform on. Pixels on the map are necessary if other cells are
  // stated, or if the transform only shifts and scales.
  const bool keepsPixels = HasDefaultCells(view) && !view.transform.Query<IAxisAlignedTransform>();
  if (keepsPixels) return binding.Describe(m_input, {.values = ResultValues::AllFromInput, .onlyRequestedBands = true});
  return binding.Describe(m_input, {.values = ResultValues::SomeFromInput,
                                    .cells = m_input.ComputesOnAnyGrid() ? Cells::OfReaderOnAnyMap : Cells::OfReader,
                                    .grid = view.grid,
                                    .onlyRequestedBands = true});
}

HRESULT RasterInfoFunction::BindPlaceholder(Binding& binding, IRasterInfo3* given) {
  RasterInfoObject& owner = binding.FunctionAs<RasterInfoObject>();
  IRasterInfo3* const cached = owner.CachedInfo();
  IRasterInfo3* const model = given ? given : cached ? cached : owner.OutdatedInfo();
  if (!model)
    return binding.Refuse(Args::RasterInfo, E_INVALIDARG,
                          u"The raster is not open, and RasterInfo does not describe it.");
  ComPtr<IRasterInfo3> info;
  RETURN_IF_FAILED(CloneAs<IRasterInfo3>(model, &info));
  StatedProperties properties(*info);
  if (given && cached) properties.FillGaps(StatedProperties(*cached));
  PutOnMap(properties, *info);
  if (given && cached) CopyPyramidAndStatistics(*cached, *info);
  if (m_mapsToStatedExtent && !cached) owner.PutCachedInfo(info);

  const auto [dark, light] = CheckerboardValues(properties.pixelType);
  constexpr std::int32_t checkerboard = 1;  // value of the constant function's Method
  RETURN_IF_FAILED(binding.OpenResult(
      Args::RasterInfo,
      {u"ConstantFunction",
       {{u"RasterInfo", info}, {u"MinColor", dark}, {u"MaxColor", light}, {u"Method", checkerboard}}},
      m_input));
  m_hasPlaceholder = true;
  if (!m_opensAtFirstRead) owner.PutMissingText(m_source.MissingText());
  m_input.raster->view.noData = properties.noData;
  const VARIANT_BOOL onAnyGrid = CallGetter(info, &IRasterInfo::get_ComputesOnAnyGrid);
  RETURN_IF_FAILED(binding.Describe(m_input, {.values = ResultValues::SomeFromInput,
                                              .cells = onAnyGrid ? Cells::OfReaderOnAnyMap : Cells::OfReader,
                                              .grid = m_input.raster->view.grid,
                                              .onlyRequestedBands = true}));
  CopyPyramidAndStatistics(*info, *binding.info);
  // Sets the error information for hosts, but Bind succeeds.
  if (!m_opensAtFirstRead) binding.Refuse(Args::Raster, E_MISSING_RASTER, m_source.ReportMissing());
  return S_OK;
}

void RasterInfoFunction::SetPixelConverter() const {
  if (const auto conversion = Query<IPixelConversion>(m_input.raster->view.Dataset()))
    conversion->putref_PixelConverter(Create<IPixelConverter>(CLSID_PixelConverter));
}

// The stated extent is not changed, even if it is not a whole number of the stated cells.
void RasterInfoFunction::OverrideDescription(IRasterInfo3& info) const {
  info.put_NoData(m_stated->noData);
  if (m_stated->HasCell()) info.put_CellSize(Make<Pnt>(m_stated->cell.x, m_stated->cell.y));
  if (m_stated->extent.IsEmpty()) return;
  const ComPtr<ISpatialReference> reference = CallGetter(&info, &IRasterInfo::get_SpatialReference);
  const ComPtr<IGeodataXform> transform = CallGetter(&info, &IRasterInfo::get_GeodataXform);
  const ComPtr<IEnvelope> extent = MakeEnvelope(m_stated->extent, reference);
  info.put_Extent(extent);
  if (!MovesPixels(transform)) info.put_NativeExtent(extent);
}

HRESULT RasterInfoFunction::Bind(Binding& binding) {
  RasterInfoObject& owner = binding.FunctionAs<RasterInfoObject>();
  m_source = Source(binding);
  owner.PutMissingText({});
  m_opensAtFirstRead = AllowsQuickOpen(binding);
  m_mapsToStatedExtent = MapsToStatedExtent(binding);
  ComPtr<IRasterInfo3> given;
  if (Args::RasterInfo.IsGiven(binding)) {
    RETURN_IF_FAILED(binding.Check(Args::RasterInfo, CopyOfRasterInfo(Args::RasterInfo.Value(binding), given)));
    m_stated.emplace(*given);
  }

  ComPtr<Raster> raster;
  const bool isImage =
      DescribesImage(given) || DescribesImage(owner.CachedInfo()) || DescribesImage(owner.OutdatedInfo());
  const HRESULT opened = m_opensAtFirstRead && !isImage ? S_FALSE : m_source.Open(raster);
  if (opened == E_CANCELLED) return opened;
  if (opened == S_OK || (m_opensAtFirstRead && Failed(opened)))
    ClearErrors();  // after a quick open, the reads report errors
  if (raster) m_opensAtFirstRead = false;
  RETURN_IF_FAILED(raster ? BindInput(binding, raster) : BindPlaceholder(binding, given));
  // By "Overview", hosts request that pixels are rounded and clamped to their type.
  if (IsInteger(binding.arguments.Value(u"Overview"))) SetPixelConverter();
  if (m_stated) {
    OverrideDescription(*binding.info);
    RETURN_IF_FAILED(owner.RememberTransform(m_stated->transform));
  }
  if (!Args::Caching(binding)) owner.PutCachedInfo(nullptr);
  return S_OK;
}

// Opens the input at the first read. If that fails, logs it once, and uses the placeholder until the next Bind.
HRESULT RasterInfoFunction::OpenOnDemand(Input& out) const {
  out = m_input;
  ComPtr<Raster> raster;
  const HRESULT result = m_source.Open(raster);
  if (result == E_CANCELLED || result == E_OUTOFMEMORY) return result;
  if (Failed(result) || raster->BandCount() == 0) {
    m_source.ReportMissing();
    return S_OK;
  }
  out.raster = raster->Copy();
  out.argument = Args::Raster;
  RasterView& view = out.raster->view;
  // ApplyTo changes the properties, so each call gets a copy.
  if (m_stated) RETURN_IF_FAILED(StatedProperties(*m_stated).ApplyTo(view, m_mapsToStatedExtent));
  out.UseOwnSettings({.onlyRequestedBands = true});
  return S_OK;
}

HRESULT RasterInfoFunction::Read(const Request& request, PixelBlock& out) const {
  const Input* input = &m_input;
  if (m_opensAtFirstRead)
    RETURN_IF_FAILED(m_inputOpenedByRead.Get(input, [this](Input& newInput) { return OpenOnDemand(newInput); }));
  // A placeholder is only for display, and must not be written into a file. Writers set `request`.
  const bool isPlaceholder = m_hasPlaceholder && input->raster == m_input.raster;
  if (isPlaceholder && request.reader && request.reader->view.request)
    return ChainError(E_MISSING_RASTER, {}, Args::Raster, m_source.MissingText());
  return input->Read(request, out);
}

constexpr FunctionClass about{
    .clsid = "D44242BF-18E8-4670-9F0A-132F0AA58B17"_guid,
    .name = u"RasterInfoFunction",
    .title = u"RasterInfo Function",
    .description = u"Modifies properties of the raster, such as bit depth.",
    .help = u"Sets the pixel type, NoData value, extent or cell size of a raster.",
    .make = MakeFunction<RasterInfoFunction>,
};

const FunctionEntry<about, Args, RasterInfoObject> entry({.clsid = "877BD868-EE05-4493-B586-BB71681F0665"_guid});

}  // namespace
}  // namespace tovi
