/*
 * Answers questions about a radar dataset that the calibration and other radar functions share:
 * its NoData value, the keys of its acquisition, its names, the processing steps it has been
 * through, and where its pixels lie in the whole image. Keys are read through SARProperties, and
 * past steps from a property set that HistoryOf gets from the dataset. GetAcquisitionProperties
 * follows a chain of functions back to its source with InputOf. The functions keep no state
 * between calls.
 */
#include "platform/radar/RadarUtil.h"

#include "platform/toolkit/arguments/Arguments.h"
#include "platform/toolkit/arguments/Chain.h"

namespace tovi {

constexpr double negativeNoData = -9999;

// Returns the input of a function that reads a radar image. Null if the dataset is no such function, or if its input
// cannot be found.
static ComPtr<BasicRasterDataset> InputOf(BasicRasterDataset& dataset) {
  FunctionParts chain;
  if (!GetFunctionParts(dataset.Identity(), chain)) return nullptr;
  ComPtr<IRadarAdapter> adapter;
  // The function's own adapter is asked first. An adapter that names this same dataset is passed
  // over, because GetAcquisitionProperties would otherwise loop forever.
  if (const auto radar = chain.function.Query<IRadarRasterFunction>();
      radar && radar->GetRadarProperties(&adapter) == S_OK)
    if (ComPtr<BasicRasterDataset> input = SARProperties(adapter).Dataset(); input && input != &dataset) return input;
  Variant value;
  if (const auto named = chain.arguments.Query<IRasterFunctionArguments>()) named->GetValue(u"Raster", &value);
  // The argument may hold a raster or a dataset, so both are tried.
  if (const auto raster = ObjectOf<Raster>(value)) return raster->view.Dataset();
  return ObjectOf<BasicRasterDataset>(value);
}

static ComPtr<IPropertySet> HistoryOf(BasicRasterDataset& dataset) {
  Variant history;
  dataset.GetProperty(c_name_ProcessingHistory, &history);
  return ObjectOf<IPropertySet>(history);
}

bool RadarUtil::HasRadarProperties(BasicRasterDataset& dataset) { return static_cast<bool>(SARProperties(dataset)); }

void RadarUtil::RemoveGeodataXform(RasterView& view, ComPtr<IGeodataXform>* transform) {
  if (transform) *transform = nullptr;
  // The output transform is already null here, so callers can tell that nothing was removed.
  if (view.bands.empty() || !MovesPixels(view.transform)) return;
  // Must be copied before the view lets go of it below. The grid then becomes the native one of
  // the first band, since without the transform the pixels lie where the dataset has them.
  if (transform) CloneAs(view.transform.Get(), &*transform);
  view.grid = view.bands.front().dataset->About().native;
  view.transform = nullptr;
}

double RadarUtil::RadarNoDataValue(rstPixelType type) {
  // Unsigned types and rstS8 cannot hold -9999, so they use 0, as do complex types.
  return type == rstS16 || type == rstS32 || type == rstF32 || type == rstF64 ? negativeNoData : 0;
}

void RadarUtil::SetRadarNoDataValue(IRasterInfo3* info) {
  info->put_NoData(Variant(RadarNoDataValue(CallGetter(info, &IRasterInfo::get_PixelType))));
}

HRESULT RadarUtil::GetVariantForNoDataValue(double value, rstPixelType type, Variant& out) {
  const auto as = [&]<class T>(T, VARTYPE kind) -> HRESULT {
    constexpr double low = std::numeric_limits<T>::lowest(), high = std::numeric_limits<T>::max();
    // Written so that NaN fails as well. For rstU8, 300, -1 and 1.5 are all rejected, while rstF32
    // accepts 1.5. `out` is only changed on success.
    if (!(value >= low && value <= high) || (std::is_integral_v<T> && value != std::trunc(value))) return E_INVALIDARG;
    Variant found(value);
    RETURN_IF_FAILED(found.ChangeType(kind));
    out = std::move(found);
    return S_OK;
  };
  switch (type) {
    case rstU8: return as(std::uint8_t(), VT_UI1);
    case rstS8: return as(std::int8_t(), VT_I1);
    case rstU16: return as(std::uint16_t(), VT_UI2);
    case rstS16:
    // Complex types take the value of one part, so they share the case of their real type.
    case rstComplexS16: return as(std::int16_t(), VT_I2);
    case rstU32: return as(std::uint32_t(), VT_UI4);
    case rstS32:
    case rstComplexS32: return as(std::int32_t(), VT_I4);
    case rstF32:
    case rstComplexF32: return as(float(), VT_R4);
    case rstF64:
    case rstComplexF64: return as(double(), VT_R8);
    default: return E_INVALIDARG;
  }
}

SARProperties RadarUtil::GetAcquisitionProperties(BasicRasterDataset& dataset) {
  ComPtr<BasicRasterDataset> source(&dataset);
  while (source && source->About().isComputed) source = InputOf(*source);
  // The chain ended at a function whose input could not be found.
  if (!source) return {};
  const SARProperties own(*source);
  // Files that were saved from a function chain have the keys of the acquisition here.
  const ComPtr<IJSONObject> acquisition = own.Object(acquisitionKey);
  if (!acquisition) return own;
  // These keys are given to the adapter as its input, which it asks before the dataset. Keys of
  // the acquisition thus win, and the dataset's own fill the gaps.
  const ComPtr<IPropertySet> keys = MakePropertySet();
  for (const auto& [name, value] : MembersOf(acquisition)) keys->SetProperty(name.c_str(), value);
  const auto adapter = Create<IRadarAdapter>(CLSID_RadarAdapter);
  // The adapter returns S_FALSE if it finds no product keys, which still counts as success here.
  return adapter && Succeeded(adapter->InitializeWithInput(source, keys)) ? SARProperties(adapter) : SARProperties();
}

// ---- names

HRESULT RadarUtil::GetProductID(const Raster& raster, String& out) {
  BasicRasterDataset* const dataset = raster.view.Dataset();
  if (!dataset) return E_FAIL;
  const String document = SARProperties(*dataset).Text(u"SAR_SourceMetadata").value_or(String());
  if (!document.empty()) {
    // The metadata file of a SAFE product is always called manifest.safe, so only its folder tells
    // products apart.
    const bool standsForFolder = EqualNoCase(FileOf(document), u"manifest.safe");
    out = BaseNameOf(standsForFolder ? FolderOf(document) : TextView(document));
    return S_OK;
  }
  // Without a metadata path, the name of the dataset has to do.
  BString name;
  RETURN_IF_FAILED(dataset->get_BrowseName(&name));
  out = name.Text();
  return S_OK;
}

HRESULT RadarUtil::GetProductType(const SARProperties& keys, String& out) {
  const std::optional<String> type = keys.Text(u"SAR_Product_ProductType");
  if (!type) return E_FAIL;
  out = *type;
  return S_OK;
}

const char16_t* RadarUtil::SARIndexToString(std::int32_t index) {
  switch (index) {
    case toviRadarVegetationIndex: return u"Radar Vegetation Index";
    case toviRadarForestDegradationIndex: return u"Radar Forest Degradation Index";
    case toviCopolarisedNormalisedDifference: return u"Copolarised Normalised Difference";
    default: return u"";
  }
}

// ---- history

HRESULT RadarUtil::IsFunctionInHistory(BasicRasterDataset& dataset, TextView step, bool& found,
                                       ComPtr<IPropertySet>& settings) {
  // A missing history or step is no error: the result is S_OK with `found` false. `settings` can
  // be null even if the step is found, when its value is no property set.
  found = false;
  settings = nullptr;
  const ComPtr<IPropertySet> history = HistoryOf(dataset);
  Variant value;
  if (!history || history->GetProperty(String(step).c_str(), &value) != S_OK) return S_OK;
  found = true;
  settings = ObjectOf<IPropertySet>(value);
  return S_OK;
}

std::int32_t RadarUtil::CalibrationInHistory(BasicRasterDataset& dataset) {
  bool found = false;
  ComPtr<IPropertySet> settings;
  IsFunctionInHistory(dataset, u"RadiometricCalibration", found, settings);
  Variant name;
  if (settings) settings->GetProperty(u"CalibrationType", &name);
  // Compares with the names from CalibrationToString, ignoring case. A missing step or an unknown
  // name ends in toviNoCalibration.
  for (const std::int32_t type : {toviBetaNought, toviSigmaNought, toviGammaNought})
    if (EqualNoCase(To<String>(name), CalibrationToString(type))) return type;
  return toviNoCalibration;
}

HRESULT RadarUtil::GetFunctionName(ProcessingHistoryNames step, String& out) {
  switch (step) {
    case ProcessingHistoryNames::GenerateInterferogram: out = u"GenerateInterferogram"; return S_OK;
    case ProcessingHistoryNames::RampAndModulate: out = u"RampAndModulate"; return S_OK;
    case ProcessingHistoryNames::RemoveTopographicPhase: out = u"RemoveTopographicPhase"; return S_OK;
    case ProcessingHistoryNames::SubtractFlatEarthPhase: out = u"SubtractFlatEarthPhase"; return S_OK;
  }
  return E_INVALIDARG;
}

HRESULT RadarUtil::GenerateUniqueName(BasicRasterDataset& dataset, ProcessingHistoryNames step, String& out) {
  String name;
  RETURN_IF_FAILED(GetFunctionName(step, name));
  out = name;
  bool found = false;
  ComPtr<IPropertySet> settings;
  // Tests the plain name first, then "_2", "_3" and so on. If the history has RampAndModulate and
  // RampAndModulate_2, the result is RampAndModulate_3. The first free name is taken, even if
  // higher numbers exist.
  for (std::int32_t number = 2;; ++number) {
    RETURN_IF_FAILED(IsFunctionInHistory(dataset, out, found, settings));
    if (!found) return S_OK;
    out = name + FormatString(u"_%d", number);
  }
}

ComPtr<IPropertySet> RadarUtil::GetDespeckleProcessingHistory(std::int32_t filterType, std::int32_t sizeCode,
                                                              std::int32_t looks, double dampFactor,
                                                              double noiseVariance, double additiveMean,
                                                              double multiplicativeMean, std::int32_t noiseModel) {
  // `filterType` is an index into this list, so the order must not change. Types outside it are
  // recorded with an empty name.
  constexpr const char16_t* filters[] = {u"Enhanced Lee", u"Frost", u"Gamma MAP", u"Kuan", u"Lee", u"Refined Lee"};
  const bool isKnown = filterType >= 0 && filterType < static_cast<std::int32_t>(std::size(filters));
  // The code counts odd window sizes from 3: 0 gives 3x3 and 2 gives 7x7.
  const std::int32_t size = 3 + 2 * sizeCode;
  const ComPtr<IPropertySet> set = MakePropertySet();
  set->SetProperty(u"FilterType", Variant(isKnown ? filters[filterType] : u""));
  set->SetProperty(u"FilterSize", Variant(FormatString(u"%dx%d", size, size)));
  set->SetProperty(u"NLooks", Variant(looks));
  set->SetProperty(u"DampFactor", Variant(dampFactor));
  set->SetProperty(u"NoiseVar", Variant(noiseVariance));
  set->SetProperty(u"AdditiveNoiseMean", Variant(additiveMean));
  set->SetProperty(u"MultiplicativeNoiseMean", Variant(multiplicativeMean));
  set->SetProperty(u"NoiseModel", Variant(noiseModel));
  return set;
}

// ---- places

bool RadarUtil::HasPixelsOfProduct(BasicRasterDataset& dataset) {
  const SARProperties keys(dataset);
  const Grid& image = dataset.About().native;
  // A key that is missing counts as a match, so only a stated size that differs returns false.
  return keys.Integer(u"SAR_Product_Cols").value_or(image.columns) == image.columns &&
         keys.Integer(u"SAR_Product_Rows").value_or(image.rows) == image.rows;
}

WKSPoint RadarUtil::CornerInWholeImage(const BasicRasterDataset& dataset) {
  const WKSEnvelope& extent = dataset.About().native.extent;
  return {extent.xmin, extent.ymax};
}

WKSPoint RadarUtil::AdjustTLC(WKSPoint topLeft, const Raster& output, WKSPoint corner) {
  const Grid& grid = output.view.grid;
  const BasicRasterDataset* const dataset = output.view.Dataset();
  // Without a dataset, the output's own grid serves as the native one.
  const Grid& native = dataset ? dataset->About().native : grid;
  // Goes from output pixels to map coordinates and on to native pixels. With xmin 100, output
  // cells of 20, corner.x 0 and native cells of 10, column 3 becomes (100 + 60 - 0) / 10 = 16.
  const double column = (grid.extent.xmin + topLeft.x * grid.CellWidth() - corner.x) / native.CellWidth();
  // Rows count downwards but y grows upwards, so the difference from the corner is reversed. With
  // corner.y 1000, ymax 900 and the same cells, row 2 becomes (1000 - 900 + 40) / 10 = 14.
  const double row = (corner.y - grid.extent.ymax + topLeft.y * grid.CellHeight()) / native.CellHeight();
  // Rounds to the nearest pixel, because the divisions can give 15.9999 for 16. Halves go up, also
  // below zero.
  return {std::floor(column + 0.5), std::floor(row + 0.5)};
}

RadarUtil::ImagePlace RadarUtil::AdjustTLC(const Request& request, WKSPoint corner) {
  // Without a reader there is no grid to convert from, so the request's own pixels are returned
  // and `corner` is not used.
  if (!request.reader) return {request.column, request.row};
  const WKSPoint topLeft{static_cast<double>(request.column), static_cast<double>(request.row)};
  const WKSPoint place = AdjustTLC(topLeft, *request.reader, corner);
  return {static_cast<std::int64_t>(place.x), static_cast<std::int64_t>(place.y)};
}

}  // namespace tovi
