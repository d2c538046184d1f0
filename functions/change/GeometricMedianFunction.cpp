// Composites many rasters: each pixel is the geometric median of its band vectors in all rasters. This removes clouds
// and shadows, because they are far from most other values.
#include <cstdlib>

#include "functions/change/GeometricMedian.h"
#include "module/ObjectMap.h"
#include "platform/host/geometry/Shape.h"
#include "platform/parallel/LastUsed.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/CommonChoices.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/binding/BandDescriptions.h"
#include "platform/toolkit/binding/MainVariable.h"
#include "platform/toolkit/catalogs/ImageCatalog.h"
#include "platform/toolkit/inputs/Parts.h"
#include "platform/toolkit/kernels/Wavelengths.h"
#include "platform/toolkit/log/RasterLog.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

// The extent or the cell size of the first raster or, if the items of a mosaic are composited, of the mosaic.
constexpr std::int32_t ofFirstRaster = -1;

struct IGeometricMedianFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "B4803290-E619-4775-9212-8A601EA39F56"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters, .alias = u"Raster")
  ARGUMENT(
      toviExtentType, ExtentType, .fallback = ofFirstRaster, .choices = extentTypes, .settersAcceptAnyNumber = true,
      .codeIfAbsent = S_OK, .helpOmitsDefault = true,
      .help =
          u"The extent of the output if the extents of the rasters differ. Default: the extent of the first raster.")
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = ofFirstRaster, .choices = cellsizeTypes,
           .settersAcceptAnyNumber = true, .codeIfAbsent = S_OK, .helpOmitsDefault = true,
           .help =
               u"The cell size of the output if the cell sizes of the rasters differ. Default: the cells of the first "
               u"raster.")
  ARGUMENT(std::int32_t, MaxIteration, .fallback = 10,
           .help =
               u"The maximum number of iterations. If the rasters differ much, 10 may stop before the median is "
               u"reached; 500 reaches it.")
  ARGUMENT(double, Epsilon, .fallback = 0.001,
           .help = u"The iteration ends if the median moves by less than this, in the unit of the pixels.")
};

using Args = FunctionArguments<IGeometricMedianFunctionArguments>;

// Finds the items of a mosaic that intersect an area, and keeps them open for the next blocks. Thread-safe.
class CatalogItems {
 public:
  // All items are read with the scale and offset of `pattern`.
  CatalogItems(ComPtr<IImageCatalog> catalog, ComPtr<Raster> pattern)
      : m_catalog(std::move(catalog)), m_pattern(std::move(pattern)) {}

  // Returns the items in the catalog's order. Failures are reported for `argument`.
  HRESULT Find(const WKSEnvelope& extent, ISpatialReference* reference, const char16_t* argument,
               std::vector<Input>& out) const {
    ComPtr<ILongArray> identifiers;
    const ComPtr<QueryFilter> filter = MakeQueryFilter({.geometry = MakePolygon(extent, reference)});
    HRESULT result = m_catalog->GetItemIDs(filter, &identifiers);
    if (Failed(result)) return ChainError(result, {}, argument, u"The items cannot be searched.");
    for (const std::int32_t identifier : ElementsOf(identifiers)) {
      Input& item = out.emplace_back();
      item.argument = argument;
      result = Open(identifier, item.raster);
      if (Failed(result))
        return ChainError(result, {}, argument, FormatString(u"The item %d cannot be opened.", identifier));
    }
    return S_OK;
  }

 private:
  HRESULT Open(std::int32_t identifier, ComPtr<Raster>& out) const {
    {
      const std::lock_guard lock(m_mutex);
      if (const ComPtr<Raster>* const known = m_openItems.Find(identifier)) {
        out = *known;
        return S_OK;
      }
    }
    Variant value;
    RETURN_IF_FAILED(m_catalog->GetItemRaster(identifier, &value));
    RETURN_IF_FAILED(OpenRaster(value, out));
    out = out->Copy();
    RETURN_IF_FAILED(ConvertToPackingOf(*m_pattern, *out));
    const std::lock_guard lock(m_mutex);
    m_openItems.Put(identifier, out);
    return S_OK;
  }

  ComPtr<IImageCatalog> m_catalog;
  ComPtr<Raster> m_pattern;
  mutable std::mutex m_mutex;
  mutable LastUsed<std::int32_t, ComPtr<Raster>> m_openItems;
};

constexpr const char16_t* incompleteVectors =
    u"The number of bands of all rasters must be a multiple of the number of bands of the first.";

// Hosted services have more memory.
bool IsHosted() { return std::getenv("_ZUQ_ENVIRONMENT_") || std::getenv("ZUQ_IMAGE_NAME"); }

void LogTypeOfInputs(const ComPtr<IUnknown>& rasters) {
  std::int32_t count = 0;
  if (const auto list = rasters.Query<IArray>()) {
    list->get_Count(&count);
    RasterLogMessage("GeometricMedianFunction::Bind: raster array, count = " + std::to_string(count));
  } else if (rasters.Query<IRasterEnumeration>()) {
    RasterLogMessage("GeometricMedianFunction::Bind: is EnumRaster");
    return;
  }
  if (count > 1) return;
  RasterLogMessage("GeometricMedianFunction::bind: no ipRasters or ipRaster");
  if (!rasters.Query<IVariantArray>()) RasterLogMessage("GeometricMedianFunction::bind: open ipObject");
}

class GeometricMedianFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

 private:
  HRESULT BindSingle(Binding& binding, Input single);
  HRESULT BindItems(Binding& binding, Input& mosaic, const ComPtr<IImageCatalog>& catalog);
  HRESULT BindList(Binding& binding);
  HRESULT Describe(Binding& binding, Input& pattern);
  HRESULT Compute(const std::vector<Input>& inputs, const Request& request, PixelBlock& out) const;
  TileSize PartSizeFor(const std::vector<Input>& inputs, const PixelBlock& out) const;

  std::vector<Input> m_inputs;
  std::unique_ptr<CatalogItems> m_itemsOfMosaic;  // instead of m_inputs: only items that intersect the block are read
  std::int32_t m_bands = 0, m_mostIterations = 0;
  std::vector<double> m_scalesOfBands;  // for distances: the scale of packed values; 0 if the band is bad somewhere
  double m_epsilon = 0;
  const bool m_isHosted = IsHosted();
};

HRESULT GeometricMedianFunction::Bind(Binding& binding) {
  if (m_isHosted) RasterLogMessage("GeometricMedianFunction - running in KELQ");
  m_mostIterations = Args::MaxIteration(binding);
  m_epsilon = Args::Epsilon(binding);
  if (m_mostIterations < 1) return binding.Refuse(Args::MaxIteration, E_INVALIDARG);
  if (!(m_epsilon > 0)) return binding.Refuse(Args::Epsilon, E_INVALIDARG);
  LogTypeOfInputs(ObjectOf<IUnknown>(Args::Rasters.Value(binding)));
  RETURN_IF_FAILED(binding.OpenList(Args::Rasters, m_inputs));
  const auto hasSeveralSlices = [](const Input& input) {
    const ComPtr<MultidimensionalInfo> slices = input.raster->Slices();
    return slices && input.raster->view.slices.entries.empty() &&
           std::ranges::any_of(slices->cube.variables, [](const auto& variable) { return variable.SliceCount() > 1; });
  };
  if (m_inputs.size() > 1 && std::ranges::any_of(m_inputs, hasSeveralSlices))
    binding.Warn(u"Only the first slice of each raster is used. Write Rasters='a.nc;b.nc' to join their slices.");
  RETURN_IF_FAILED(m_inputs.size() > 1 ? BindList(binding) : BindSingle(binding, m_inputs.front()));
  if (!m_itemsOfMosaic)
    RasterLogMessage("GeometricMedianFunction::Read - numRasters = " + std::to_string(m_inputs.size()));
  return S_OK;
}

// A single raster is replaced by its slices, or by the items of its mosaic.
HRESULT GeometricMedianFunction::BindSingle(Binding& binding, Input single) {
  RasterLogMessage("GeometricMedianFunction::bind: check for mdim raster");
  if (const ComPtr<MultidimensionalInfo> slices = single.raster->Slices()) {
    if (slices->cube.variables.size() > 1)  // variables like temperature and pressure have no common median
      return binding.Refuse(Args::Rasters, E_INVALIDARG, u"The slices belong to several variables. Choose one.");
    WarnOfJoinedDimensions(binding, slices->cube);
    single.raster->view.slicesAreFixed = true;  // the output has no slices
    RETURN_IF_FAILED(Describe(binding, single));
    m_inputs.clear();
    for (const Slice& slice : MatchSlices(slices->cube, {}).Slices())
      m_inputs.push_back(single.FixedTo(slices->cube.DefinitionOf(slice)));
    return S_OK;
  }
  BasicRasterDataset* const dataset = single.raster->view.Dataset();
  const auto catalog = dataset ? Query<IImageCatalog>(dataset->Identity()) : nullptr;
  RasterLogMessage(catalog ? "GeometricMedianFunction::bind: not mdim raster, ipCatalog is not empty"
                           : "GeometricMedianFunction::bind: not mdim raster, ipCatalog is emtpy");
  if (!catalog) return binding.Refuse(Args::Rasters, E_INVALIDARG, u"A median needs several rasters, slices or items.");
  return BindItems(binding, single, catalog);
}

// By default, the output has the grid of the mosaic. Otherwise, it depends on the first item, or on all items.
HRESULT GeometricMedianFunction::BindItems(Binding& binding, Input& mosaic, const ComPtr<IImageCatalog>& catalog) {
  const std::int32_t extent = Args::ExtentType(binding), cellsize = Args::CellsizeType(binding);
  // The extent of the mosaic is the union of those of its items.
  const bool takesMosaic = cellsize == ofFirstRaster && (extent == ofFirstRaster || extent == toviExtentUnion);
  const bool takesFirst = cellsize <= toviCellsizeFirst && extent <= toviExtentFirst;
  const BString clause = CallGetter(catalog, &IImageCatalog::get_WhereClause);
  RasterLogMessage("GeometricMedianFunction::bind: where clause - " + WideToNarrow(String(clause.Text()).c_str()));
  if (!takesMosaic) {
    constexpr std::int32_t defaultLimit = 4000;
    std::int32_t limit = 1;
    if (!takesFirst) {
      RETURN_IF_FAILED(catalog->GetItemCount(/*filter=*/nullptr, &limit));
      limit = std::max(limit, defaultLimit);
    }
    RasterLogMessage("GeometricMedianFunction::bind: query catalog, maxCount = " + std::to_string(limit));
    ComPtr<IVariantArray> values;
    RETURN_IF_FAILED(
        binding.Check(Args::Rasters, catalog->GetFieldValues(/*filter=*/nullptr, u"Raster", limit, &values)));
    const std::vector<Variant> items = ElementsOf(values);
    if (items.empty()) return binding.Refuse(Args::Rasters, E_INVALIDARG, u"The mosaic has no items.");
    m_inputs.assign(items.size(), {});
    for (std::size_t i = 0; i < items.size(); ++i) RETURN_IF_FAILED(binding.Open(Args::Rasters, items[i], m_inputs[i]));
    if (!takesFirst) return BindList(binding);
  }
  Input& pattern = takesMosaic ? mosaic : m_inputs.front();
  RETURN_IF_FAILED(Describe(binding, pattern));
  m_itemsOfMosaic = std::make_unique<CatalogItems>(catalog, pattern.raster);
  m_inputs.clear();
  return S_OK;
}

HRESULT GeometricMedianFunction::BindList(Binding& binding) {
  RasterLogMessage("GeometricMedianFunction::bind: got ipRasters: " + std::to_string(m_inputs.size()));
  std::int64_t bands = 0;
  for (Input& input : m_inputs) {
    input.raster->view.slicesAreFixed = true;  // the output has no slices; each raster contributes its first one
    bands += input.BandCount();
  }
  constexpr double rounding = 0.8;  // a remainder of a fifth of a cell adds a column or row
  RETURN_IF_FAILED(binding.ShareGrid(m_inputs, {.rounding = rounding}));
  if (bands % m_inputs.front().BandCount() != 0) return binding.Refuse(Args::Rasters, E_FAIL, incompleteVectors);
  RETURN_IF_FAILED(SharePacking(binding, m_inputs));
  RETURN_IF_FAILED(Describe(binding, m_inputs.front()));
  binding.KeepCommonFacts(m_inputs);
  return S_OK;
}

HRESULT GeometricMedianFunction::Describe(Binding& binding, Input& pattern) {
  m_bands = pattern.BandCount();
  RasterLogMessage("GeometricMedianFunction::bind: before ipFunctionHelper");
  binding.DefineKeyProperty(u"Reducer", Variant(binding.FunctionName()));
  m_scalesOfBands.clear();
  for (std::int32_t band = 0; band < m_bands; ++band)
    m_scalesOfBands.push_back(PackingToUndo(*pattern.raster, band).value_or(Packing()).scale);
  std::size_t first = 0;  // number of the input's first band among all bands
  for (const Input& input : m_inputs) {
    for (const std::int32_t band : BadBandsOf(*input.raster))
      m_scalesOfBands[(first + static_cast<std::size_t>(band)) % m_scalesOfBands.size()] = 0;
    first += static_cast<std::size_t>(input.BandCount());
  }
  if (std::ranges::count(m_scalesOfBands, 0) == m_bands)
    return binding.Refuse(Args::Rasters, E_INVALIDARG, allBandsAreBad);
  // The bands keep their names, since a median of red values is red.
  for (std::int32_t band = 0; band < m_bands; ++band) {
    if (const String name = pattern.raster->FactsOf(band).name; !name.empty())
      binding.State(band, &BandFacts::name, name);
    if (m_scalesOfBands[static_cast<std::size_t>(band)] == 0) binding.State(band, &BandFacts::isBad, true);
  }
  return binding.Describe(pattern,
                          {.givesFractions = true, .roundsSilently = true, .slices = ComPtr<MultidimensionalInfo>()});
}

HRESULT GeometricMedianFunction::Read(const Request& request, PixelBlock& out) const {
  if (out.Bands() != m_bands) return E_FAIL;
  std::vector<Input> items;
  if (m_itemsOfMosaic) {
    RETURN_IF_FAILED(m_itemsOfMosaic->Find(request.Extent(out), request.grid.reference, Args::Rasters, items));
    for (Input& item : items) {
      item.raster = item.raster->Copy();
      item.raster->view.grid = request.grid;
    }
  }
  const std::vector<Input>& inputs = m_itemsOfMosaic ? items : m_inputs;
  if (inputs.empty()) {
    out.Clear();
    return S_FALSE;
  }
  return ReadInParts(request, out, PartSizeFor(inputs, out),
                     [&](const Request& part, PixelBlock& block) { return Compute(inputs, part, block); });
}

TileSize GeometricMedianFunction::PartSizeFor(const std::vector<Input>& inputs, const PixelBlock& out) const {
  constexpr std::int64_t defaultBytes = std::int64_t{1} << 29, hostedBytes = std::int64_t{1} << 33;
  constexpr double smallestSide = 64, largestSide = 512;
  std::int64_t bytesOfPixel = 0;
  for (const Input& input : inputs)
    bytesOfPixel += input.BandCount() * static_cast<std::int64_t>(PixelSize(input.PixelType()));
  const std::int64_t bytes = bytesOfPixel * out.Count();
  const bool isSplit = bytes > (m_isHosted ? hostedBytes : defaultBytes);
  const double exactSide = isSplit ? std::ceil(std::sqrt(defaultBytes / bytesOfPixel)) : 0;
  const auto side = isSplit ? static_cast<std::int32_t>(std::clamp(exactSide, smallestSide, largestSide)) : 0;
  RasterLogLazyMessage([&] {
    const std::string size = std::to_string(side);
    return "GeometricMedianFunction::Read - estimated memory: " + std::to_string(bytes) + "; nx = " + size +
           ", ny = " + size;
  });
  return isSplit ? TileSize{side, side} : TileSize{out.Width(), out.Height()};
}

// The bands of all inputs are concatenated and split into vectors of the output's band count. Vectors with a missing
// value are skipped.
HRESULT GeometricMedianFunction::Compute(const std::vector<Input>& inputs, const Request& request,
                                         PixelBlock& out) const {
  const Operands all(ListOf(inputs, [](const Input& input) { return InvalidAsNaN(input); }));
  if (all.BandCount() % m_bands != 0) return ChainError(E_FAIL, {}, Args::Rasters, incompleteVectors);
  const auto length = static_cast<std::size_t>(m_bands);
  const auto isKnown = [](double value) { return std::isfinite(value); };
  return MapSpectra(all, request, out, Store::RoundClampToType,
                    [=, median = GeometricMedian(m_scalesOfBands, m_mostIterations, m_epsilon)](
                        std::span<const double> values, std::span<double> results) mutable {
                      median.RemovePoints();
                      for (; !values.empty(); values = values.subspan(length))
                        if (std::ranges::all_of(values.first(length), isKnown)) median.Add(values.data());
                      return median.Compute(results.data()) && std::ranges::all_of(results, isKnown);
                    });
}

constexpr FunctionClass about{
    .clsid = "B1CAFA34-E6A6-4DA4-B773-3F212C3F4F33"_guid,
    .name = u"GeometricMedianFunction",
    .description = u"Geometric median valued images.",
    .help = u"Cloud-free composite: the geometric median of many images.",
    .firstDocumentVersion = 11,
    .streamVersions = {{.sinceDocumentVersion = 12}},
    .inputPropertiesNotPassedOn = bandDescriptions,
    .workingBlockSize = {2048, 512},
};

const FunctionEntry<about, Args, GeometricMedianFunction> entry({.clsid = "58B1FB81-03ED-4A07-AF66-5305EC21DD30"_guid,
                                                                 .supportsErrorInfo = false,
                                                                 .firstDocumentVersion = 10});

}  // namespace
}  // namespace tovi
