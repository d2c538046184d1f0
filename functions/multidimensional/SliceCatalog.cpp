#include "functions/multidimensional/SliceCatalog.h"

#include "functions/multidimensional/SwathFunctionArguments.h"
#include "platform/host/documents/KeyedStore.h"
#include "platform/host/geometry/CommonCells.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/geometry/Units.h"
#include "platform/host/multidimensional/Aggregation.h"
#include "platform/host/multidimensional/CatalogClauses.h"
#include "platform/host/stored/CubeDataset.h"
#include "platform/runtime/Digest.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/FunctionCall.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/RasterFieldValue.h"

namespace tovi {

// Names a dataset that applies the swath function to one slice. It is bound only when its pixels are read.
static HRESULT MakeSwathName(const String& slice, const String& variable, const CatalogSources& sources,
                             ComPtr<IFunctionRasterDatasetName>& out) {
  using Args = ISwathFunctionArguments;
  const ComPtr<IRasterFunctionArguments> arguments = NewArgumentsOf(u"SwathFunction");
  const auto swath = CreateNamed<IRasterFunction>(u"SwathFunction");
  out = Create<IFunctionRasterDatasetName>(CLSID_FunctionRasterDatasetName);
  if (!arguments || !swath || !out) return REGDB_E_CLASSNOTREG;
  if (sources.cellSize > 0) {
    const auto info = Create<IRasterInfo3>(CLSID_RasterInfo);
    RETURN_IF_FAILED(info->put_CellSize(Make<Pnt>(sources.cellSize, sources.cellSize)));
    RETURN_IF_FAILED(arguments->PutValue(Args::RasterInfo, Variant(info)));
  }
  const std::pair<const char16_t*, Variant> values[] = {
      {Args::Raster, Variant(slice)},
      {Args::InterpolationMethod, Variant(sources.method)},
      {Args::VariableName, Variant(variable)},
      {Args::Reopen, Variant(false)},
  };
  for (const auto& [name, value] : values) RETURN_IF_FAILED(arguments->PutValue(name, value));
  RETURN_IF_FAILED(out->putref_Function(swath));
  return out->putref_Arguments(arguments);
}

// Collects the slices of all files.
class CatalogBuilder {
 public:
  explicit CatalogBuilder(const CatalogSources& sources) : m_sources(sources) {}

  HRESULT AddFile(const String& path);
  // Joins files although some of them lack a dimension, because archives change their layout.
  HRESULT AlignDimensions();
  // Makes a time series of files with one date each, although none has a time dimension.
  HRESULT AddTimeDimensions();
  // Refuses files of which all slices are hidden by other files, and warns of hidden slices.
  HRESULT FindHiddenSlices();
  void Finish(SliceCatalog& out);

 private:
  using Item = SliceCatalog::Item;
  struct Location {
    HRESULT result = E_SWATH_OPEN;
    WKSEnvelope extent = {};
    ComPtr<ISpatialReference> reference = {};
  };

  // Facts about a variable in all files. The output has the unit and the cells of the first file.
  struct VariableFacts {
    String firstFile, firstUnit;
    String warningOfOtherUnit = {};              // empty if all files have the same unit
    std::vector<VariablePacking> packings = {};  // of each file in which the variable is on a regular grid
    Grid firstGrid = {};                         // of the first of these files
    std::vector<String> filesWithOtherCells = {};
    bool isIrregular = false;
  };

  bool IsRequested(const String& variable) const;
  HRESULT AddVariable(const CubeFile& file, std::size_t variable);
  std::vector<Item*> ItemsOf(const String& variable);
  static void AddTimeDimension(Item& item);
  String AlignDimension(CubeVariable& variable, const String& dimension);
  HRESULT LocateSwath(const CubeFile& file, const CubeArray& array, const String& slice, const String& variable,
                      Location& out);
  ComPtr<Fields> MakeCatalogFields() const;
  RowValues ValuesOf(const Item& item, const Fields& fields) const;
  void WarnOfSums(std::vector<String>& warnings) const;

  const CatalogSources& m_sources;
  std::map<String, Location> m_swaths;  // by their file and the name of its array of longitudes
  CubeInfo m_cube;
  std::vector<Item> m_items;
  std::map<String, VariableFacts> m_variables;  // by their names
  std::vector<String> m_filesWithoutVariables;  // without any requested variable
  std::vector<String> m_warnings;
  ComPtr<ISpatialReference> m_reference;  // of the footprints
  rstPixelType m_type = rstUnknown;
  bool m_hasIrregularGrids = false;
};

// Variables with the same coordinates have the same extent.
HRESULT CatalogBuilder::LocateSwath(const CubeFile& file, const CubeArray& array, const String& slice,
                                    const String& variable, Location& out) {
  const auto [found, isNew] = m_swaths.try_emplace(file.Path() + FromUtf8(array.longitudes));
  if (isNew) {
    ComPtr<IFunctionRasterDatasetName> name;
    ComPtr<IUnknown> opened;
    RETURN_IF_FAILED(MakeSwathName(slice, variable, m_sources, name));
    found->second.result = name.Query<IName>()->Open(&opened);
    if (const auto dataset = opened.Query<BasicRasterDataset>())
      found->second = {S_OK, dataset->About().extent, dataset->About().reference};
  }
  out = found->second;
  return out.result;
}

HRESULT CatalogBuilder::AddVariable(const CubeFile& file, std::size_t variable) {
  const CubeVariable& about = file.Info().variables[variable];
  const CubeArray& array = file.Array(variable);
  const std::vector<Slice> slices = MatchSlices(file.Info(), {.entries = {{.variable = about.name}}}).Slices();
  const bool isSwath = !array.isRegular;
  rstPixelType type = array.packing.NeedsUnpacking() ? std::max(array.type, rstF32) : array.type;  // at least F32
  Location place{S_OK, array.grid.extent, array.grid.reference};
  if (isSwath && !slices.empty()) {
    RETURN_IF_FAILED(LocateSwath(file, array, ToText(PathOf(file, slices[0])), about.name, place));
    if (array.packing.NeedsUnpacking()) type = rstF64;
  }
  const String unitText = about.properties.Text(c_name_MdInfo_Variable_Unit);
  VariableFacts& facts = m_variables.try_emplace(about.name, VariableFacts{file.Path(), unitText}).first->second;
  if (facts.warningOfOtherUnit.empty() && !AreSameUnits(facts.firstUnit, unitText))
    facts.warningOfOtherUnit =
        FormatString(u"%s: The unit of %s is %s there, but %s in %s. The joined values have no unit.", file.Path(),
                     about.name, unitText.empty() ? String(u"unknown") : unitText,
                     facts.firstUnit.empty() ? String(u"unknown") : facts.firstUnit, facts.firstFile);
  if (!m_reference) m_reference = place.reference;
  RETURN_IF_FAILED(Project(place.extent, place.reference, m_reference));
  const ComPtr<IGeometry> footprint = MakePolygon(place.extent, m_reference);

  const String path = FromUtf8(array.path);
  const std::size_t end = path.rfind(u'/');
  for (const Slice& slice : slices) {
    Item item{.variable = about.name,
              .group = end == String::npos || end == 0 ? String(u"/") : path.substr(0, end),
              .path = PathOf(file, slice),
              .extent = place.extent,
              .footprint = footprint,
              .isGeoreferenced = isSwath || array.isGeoreferenced,
              .time = array.time,
              .isValidAtAnyTime = array.isValidAtAnyTime};
    for (std::size_t i = 0; i < about.dimensions.size(); ++i)
      item.dimensions.emplace_back(about.dimensions[i].name, about.dimensions[i].values[slice.values[i]]);
    if (isSwath) {
      ComPtr<IFunctionRasterDatasetName> name;
      RETURN_IF_FAILED(MakeSwathName(ToText(item.path), about.name, m_sources, name));
      item.raster = name.Query<IUnknown>();
    }
    m_items.push_back(std::move(item));
  }
  m_hasIrregularGrids = m_hasIrregularGrids || isSwath;
  facts.isIrregular = facts.isIrregular || isSwath;
  m_type = m_type == rstUnknown ? type : CommonPixelType(m_type, type);
  if (isSwath) return S_OK;
  if (facts.packings.empty()) facts.firstGrid = array.grid;
  facts.packings.push_back({array.packing, array.fillValues.empty() ? std::nan("") : array.fillValues[0]});
  if (!HaveCommonCells(facts.firstGrid, array.grid)) facts.filesWithOtherCells.push_back(file.Path());
  return S_OK;
}

bool CatalogBuilder::IsRequested(const String& variable) const {
  return m_sources.variables.empty() || ContainsNoCase(m_sources.variables, variable);
}

// Leaves out variables that cannot be placed on a map, unless they were requested or nothing else is there. Not every
// file needs to have all requested variables.
HRESULT CatalogBuilder::AddFile(const String& path) {
  std::shared_ptr<const CubeFile> file;
  CubeOptions options{.variables = m_sources.variables, .spatialReference = m_sources.spatialReference};
  if (const HRESULT opened = CubeFile::Open(path, options, file); Failed(opened)) {
    options.variables = {};
    if (m_sources.variables.empty() || m_sources.files.size() == 1 || Failed(CubeFile::Open(path, options, file)))
      return opened;
    ClearErrors();
  }
  CubeInfo shown{.properties = file->Info().properties};
  HRESULT failure = S_OK;
  for (std::size_t i = 0; i < file->Info().variables.size(); ++i) {
    if (!IsRequested(file->Info().variables[i].name)) continue;
    const HRESULT result = AddVariable(*file, i);
    if (Succeeded(result)) shown.variables.push_back(file->Info().variables[i]);
    else if (!m_sources.variables.empty() || result == E_CANCELLED) return result;
    else failure = result;
  }
  if (shown.variables.empty()) {
    if (Succeeded(failure)) m_filesWithoutVariables.push_back(file->Path());
    return failure;
  }
  ClearErrors();
  m_cube.Add(shown);
  return S_OK;
}

constexpr const char16_t* howToJoinFiles =
    u"Functions with lists of rasters accept such files, each as one raster. For their mean, use MosaicRasters with "
    u"MosaicType=Mean.";

std::vector<CatalogBuilder::Item*> CatalogBuilder::ItemsOf(const String& variable) {
  std::vector<Item*> items;
  for (Item& item : m_items)
    if (item.variable == variable) items.push_back(&item);
  return items;
}

void CatalogBuilder::AddTimeDimension(Item& item) {
  item.dimensions.insert(item.dimensions.begin(), {c_name_StdTime, {item.time, item.time}});
}

// Joins files although some of them lack the dimension. Returns the reason if that is impossible.
String CatalogBuilder::AlignDimension(CubeVariable& variable, const String& dimension) {
  const std::vector<Item*> items = ItemsOf(variable.name);
  const auto valueOf = [&](const Item* item) { return item->Find(dimension); };
  const auto itemWithout = std::ranges::find(items, nullptr, valueOf), itemWith = std::ranges::find_if(items, valueOf);
  if (itemWithout == items.end() || itemWith == items.end()) return {};
  const String &fileWith = (*itemWith)->path.file, &fileWithout = (*itemWithout)->path.file;
  const CubeDimension original = *variable.Find(dimension);
  if (dimension == c_name_StdTime) {
    std::vector<DimensionValue> times = original.values;
    for (Item* const item : items) {
      if (valueOf(item) || item->isValidAtAnyTime) continue;
      if (std::isnan(item->time)) return FormatString(u"%s has a date, %s does not.", fileWith, item->path.file);
      AddTimeDimension(*item);
      times.push_back({item->time, item->time});
    }
    SortValues(times);
    variable.Find(dimension)->PutValues(std::move(times));
    return {};
  }
  if (original.values.size() > 1)
    return FormatString(
        u"In %s, it has the dimension %s, but not in %s. To select one value, type Identity Raster=%s --slice %s=%s -o "
        u"one.nc.",
        fileWith, dimension, fileWithout, fileWith, dimension,
        NumberToText(PositionOf(PlaceFunctionOf(original)(*valueOf(*itemWith)))));
  // A dimension with a single value, which some files lack, is removed from the others.
  for (Item* const item : items)
    std::erase_if(item->dimensions, [&](const auto& own) { return own.first == dimension; });
  variable.Remove(dimension);
  return {};
}

// Leaves out variables that cannot be joined, unless they were requested or nothing else is there.
HRESULT CatalogBuilder::AlignDimensions() {
  for (std::size_t i = 0; i < m_cube.variables.size();) {
    CubeVariable& variable = m_cube.variables[i];
    String reason;
    for (const CubeDimension& dimension : std::vector(variable.dimensions))
      if (reason.empty()) reason = AlignDimension(variable, dimension.name);
    if (reason.empty()) {
      ++i;
      continue;
    }
    if (!m_sources.variables.empty() || m_cube.variables.size() == 1)
      return ChainError(E_INVALIDARG, variable.name, {}, reason);
    const String name = variable.name;
    m_warnings.push_back(name + u" is left out: " + reason);
    std::erase_if(m_items, [&](const Item& item) { return item.variable == name; });
    m_variables.erase(name);
    m_cube.variables.erase(m_cube.variables.begin() + static_cast<std::ptrdiff_t>(i));
  }
  return S_OK;
}

HRESULT CatalogBuilder::AddTimeDimensions() {
  for (CubeVariable& variable : m_cube.variables) {
    if (variable.Find(c_name_StdTime)) continue;
    const std::vector<Item*> items = ItemsOf(variable.name);
    if (std::ranges::any_of(items, &Item::isValidAtAnyTime)) continue;
    const Item* above = nullptr;  // hides `below`
    const Item* below = nullptr;
    for (std::size_t i = 0; i < items.size() && !above; ++i)
      for (std::size_t k = i + 1; k < items.size() && !above; ++k)
        if (items[i]->path.file != items[k]->path.file && ShowSamePlace(items[i]->extent, items[k]->extent)) {
          above = items[i];
          below = items[k];
        }
    if (!above) continue;
    std::vector<DimensionValue> times;
    for (const Item* item : items) times.push_back({item->time, item->time});
    const bool areDated = std::ranges::none_of(items, [](const Item* item) { return std::isnan(item->time); });
    if (!areDated || above->time == below->time)
      return ChainError(
          E_INVALIDARG, {}, {},
          FormatString(u"%s and %s show %s at the same place, and %s. ", above->path.file, below->path.file,
                       variable.name, areDated ? u"at the same time" : u"not all files say when") +
              howToJoinFiles);
    SortValues(times);
    CubeDimension time{c_name_StdTime};
    time.PutValues(std::move(times));
    variable.Add(std::move(time));
    std::ranges::for_each(items, [](Item* item) { AddTimeDimension(*item); });
  }
  return S_OK;
}

HRESULT CatalogBuilder::FindHiddenSlices() {
  struct FileSlices {
    std::int32_t count = 0, hidden = 0;
    const Item *above = nullptr, *below = nullptr;  // the first slice that another file hides
  };
  // The visible slices, by their variables and dimension values.
  std::map<std::pair<String, std::vector<double>>, std::vector<const Item*>> visible;
  std::map<String, FileSlices> files;
  for (const Item& item : m_items) {
    FileSlices& file = files[item.path.file];
    ++file.count;
    std::vector<double> values;
    bool hasTime = false;
    for (const auto& [name, value] : item.dimensions) {
      values.insert(values.end(), {value.start, value.end, 1.0 * value.twin});
      hasTime = hasTime || name == c_name_StdTime;
    }
    if (!hasTime) continue;  // constant fields are the same in each file
    std::vector<const Item*>& visibleSlices = visible[{item.variable, std::move(values)}];
    const auto above = std::ranges::find_if(visibleSlices, [&](const Item* other) {
      // Swaths fill little of their extent, so only those with the very same extent are considered equal.
      const bool isSamePlace = item.raster ? other->extent == item.extent : ShowSamePlace(other->extent, item.extent);
      return other->path.file != item.path.file && isSamePlace;
    });
    if (above == visibleSlices.end()) {
      visibleSlices.push_back(&item);
      continue;
    }
    ++file.hidden;
    if (file.hidden == 1) file.above = *above;
    if (file.hidden == 1) file.below = &item;
  }
  for (const auto& [path, file] : files) {
    if (file.hidden == 0) continue;
    const String places = FormatString(u"%s and %s show %s at the same place, and at the same time",
                                       file.above->path.file, path, file.below->variable);
    const bool isSmaller = file.count < files.at(file.above->path.file).count;
    const String advice = isSmaller ? u"Write the file first that shall be visible." : howToJoinFiles;
    if (file.hidden == file.count) return ChainError(E_INVALIDARG, {}, {}, places + u". " + advice);
    m_warnings.push_back(places + FormatString(u". Slices of the second file that do not show: %d.", file.hidden));
  }
  return S_OK;
}

// "a.nc and 2 other files"
static String SummarizeFiles(const std::vector<String>& files) {
  const auto more = static_cast<std::int32_t>(files.size()) - 1;
  return files[0] + FormatString(more == 0 ? u"" : more == 1 ? u" and %d other file" : u" and %d other files", more);
}

ComPtr<Fields> CatalogBuilder::MakeCatalogFields() const {
  const auto fields = MakeFields({{.name = c_name_ObjectIdField, .type = toviFieldOID},
                                  {.name = c_name_ShapeField,
                                   .type = toviFieldGeometry,
                                   .geometryType = toviGeometryPolygon,
                                   .reference = m_reference ? m_reference : MakeSpatialReference("EPSG:4326")},
                                  {.name = c_name_GroupField, .length = 100},
                                  {.name = u"Path", .length = 500},
                                  {.name = c_name_Variable, .length = 500}});
  if (m_hasIrregularGrids) fields->Add({.name = c_name_RasterField, .type = toviFieldRaster});
  for (const CubeVariable& variable : m_cube.variables)
    for (const CubeDimension& dimension : variable.dimensions) {
      if (fields->IndexOf(dimension.name) < 0) fields->Add({.name = dimension.name, .type = toviFieldDouble});
      if (dimension.HasRanges() && fields->IndexOf(EndFieldOf(dimension.name)) < 0)
        fields->Add({.name = EndFieldOf(dimension.name), .type = toviFieldDouble});
      // Twins are slices at the same position.
      const bool hasTwins = std::ranges::any_of(dimension.values, [](const auto& value) { return value.twin != 0; });
      if (hasTwins && fields->IndexOf(TwinFieldOf(dimension.name)) < 0)
        fields->Add({.name = TwinFieldOf(dimension.name), .type = toviFieldDouble});
    }
  return fields;
}

RowValues CatalogBuilder::ValuesOf(const Item& item, const Fields& fields) const {
  RowValues values(static_cast<std::size_t>(fields.Count()));
  const auto put = [&](const String& name, Variant value) {
    if (const std::int32_t field = fields.IndexOf(name); field >= 0)
      values[static_cast<std::size_t>(field)] = std::move(value);
  };
  if (item.isGeoreferenced || !m_reference) put(c_name_ShapeField, Variant(item.footprint));
  put(c_name_GroupField, Variant(item.group));
  put(c_name_Variable, Variant(item.variable));
  if (!item.raster) put(u"Path", Variant(ToText(item.path)));
  if (m_hasIrregularGrids)
    put(c_name_RasterField,
        Variant(MakeRasterFieldValue(item.raster ? item.raster
                                                 : MakeRasterDatasetName(ToText(item.path)).Query<IUnknown>())));
  for (const auto& [name, value] : item.dimensions) {
    put(name, Variant(value.start));
    put(EndFieldOf(name), Variant(value.end));
    put(TwinFieldOf(name), Variant(static_cast<double>(value.twin)));
  }
  return values;
}

// Warns of sums in GRIB files, which are named by their hours, like APCP03 and APCP06. In a single file they would be a
// series.
void CatalogBuilder::WarnOfSums(std::vector<String>& warnings) const {
  std::map<String, std::vector<String>> sums;  // by the quantity that is summed
  for (const CubeVariable& variable : m_cube.variables) {
    const String name = variable.properties.Text(u"name"), level = variable.properties.Text(u"first_level");
    const std::size_t hours = name.find_last_not_of(u"0123456789") + 1;
    if (variable.dimensions.empty() && !level.empty() && hours < name.size())
      sums[name.substr(0, hours) + level].push_back(variable.name);
  }
  for (const auto& [subject, names] : sums)
    if (names.size() > 1)
      warnings.push_back(
          FormatString(u"%s to %s are sums of one forecast. Join them to a series: cat *.grib2 > all.grib2",
                       names.front(), names.back()));
}

void CatalogBuilder::Finish(SliceCatalog& out) {
  for (const auto& [variable, facts] : m_variables) {
    if (facts.packings.empty()) continue;
    const bool haveSamePacking =
        !facts.isIrregular && std::ranges::count(facts.packings, facts.packings[0]) == std::ssize(facts.packings);
    if (haveSamePacking && facts.packings[0].NeedsUnpacking()) out.m_packings[variable] = facts.packings[0];
    if (haveSamePacking) continue;
    // All slices are unpacked when they are read, because no common scale and offset applies to them.
    for (Item& item : m_items) item.path.isUnpacked = item.path.isUnpacked || item.variable == variable;
  }
  out.m_fields = MakeCatalogFields();
  out.m_warnings = std::move(m_warnings);
  if (!m_filesWithoutVariables.empty())
    out.m_warnings.push_back(SummarizeFiles(m_filesWithoutVariables) + u": None of the chosen variables is there.");
  for (const Item& item : m_items)
    out.m_rows.emplace(std::ssize(out.m_rows) + 1, std::make_shared<const RowValues>(ValuesOf(item, *out.m_fields)));
  for (const auto& [variable, facts] : m_variables) {
    if (!facts.filesWithOtherCells.empty())
      out.m_warnings.push_back(SummarizeFiles(facts.filesWithOtherCells) + u": Cells of " + variable +
                               u" are brought to those of " + facts.firstFile + u".");
    const CubeVariable* const joined = m_cube.Find(variable);
    if (facts.warningOfOtherUnit.empty() || !joined) continue;
    out.m_warnings.push_back(facts.warningOfOtherUnit);
    for (const AttributeGroup& names : unitOfVariable)
      for (const char16_t* name : names) joined->properties.Set()->RemoveProperty(name);
  }
  WarnOfSums(out.m_warnings);
  out.m_items = std::move(m_items);
  out.m_cube = std::move(m_cube);
  out.m_type = m_type;
}

HRESULT SliceCatalog::Build(const CatalogSources& sources, std::shared_ptr<const SliceCatalog>& out) {
  const auto catalog = std::make_shared<SliceCatalog>();
  if (sources.files.empty()) return E_INVALIDARG;
  CatalogBuilder builder(sources);
  for (const String& file : sources.files) RETURN_IF_FAILED(builder.AddFile(file));
  RETURN_IF_FAILED(builder.AlignDimensions());
  RETURN_IF_FAILED(builder.AddTimeDimensions());
  RETURN_IF_FAILED(builder.FindHiddenSlices());
  builder.Finish(*catalog);
  catalog->m_sources = sources;
  out = catalog;
  return S_OK;
}

HRESULT SliceCatalog::OpenStack(const String& path, const String& variable, ComPtr<Raster>& out) const {
  const CubeOptions options{.variables = {variable}, .spatialReference = m_sources.spatialReference};
  std::shared_ptr<const CubeFile> file;
  RETURN_IF_FAILED(CubeFile::Open(path, options, file));
  ComPtr<BasicRasterDataset> dataset;
  if (file->Array(0).isRegular) {
    RETURN_IF_FAILED(OpenCubeDataset(path, options, dataset));
  } else {
    ComPtr<IFunctionRasterDatasetName> name;
    ComPtr<IUnknown> opened;
    const SlicePath whole{file->Path(), file->Array(0).path, {}};
    RETURN_IF_FAILED(MakeSwathName(ToText(whole), variable, m_sources, name));
    RETURN_IF_FAILED(name.Query<IName>()->Open(&opened));
    dataset = opened.Query<BasicRasterDataset>();
  }
  if (!dataset) return E_FAIL;
  out = dataset->FullRaster();
  return S_OK;
}

ComPtr<BasicTable> SliceCatalog::MakeTable() const {
  return MakeMemoryTable(m_fields, String(BaseNameOf(m_sources.files[0])) + GetFormattedTime(), m_rows);
}

VariablePacking SliceCatalog::PackingOf(const String& variable) const {
  const auto found = m_packings.find(variable);
  return found == m_packings.end() ? VariablePacking() : found->second;
}

String SliceCatalog::FirstPathOf(const String& variable) const {
  const auto first = std::ranges::find(m_items, variable, &Item::variable);
  if (first == m_items.end() || first->raster) return {};
  SlicePath path = first->path;
  path.isUnpacked = false;
  return ToText(path);
}

std::vector<String> SliceCatalog::FilesOf(const String& variable) const {
  std::vector<String> files;
  for (const Item& item : m_items) {
    const String& file = item.path.file;
    if (item.variable == variable && (files.empty() || files.back() != file) && std::ranges::count(files, file) == 0)
      files.push_back(file);
  }
  return files;
}

// ---- the cache of a thread

namespace {

struct ICachedCatalog : Interface<> {
  static constexpr GUID iid = "6E0F1D52-94C7-4B39-8A6B-2F3D70C1E5A8"_guid;
  virtual const std::shared_ptr<const SliceCatalog>& Catalog() const = 0;
};

class CachedCatalog final : public Object<ICachedCatalog> {
 public:
  explicit CachedCatalog(std::shared_ptr<const SliceCatalog> catalog) : m_catalog(std::move(catalog)) {}
  const std::shared_ptr<const SliceCatalog>& Catalog() const override { return m_catalog; }

 private:
  std::shared_ptr<const SliceCatalog> m_catalog;
};

String DigestOf(const CatalogSources& sources) {
  String key;
  for (const String& file : sources.files) {
    String version;  // empty if the file is missing
    GetFileVersion(file, version);
    key += file + u"\n" + version + u"\n";
  }
  for (const String& variable : sources.variables) key += u"\t" + variable;
  key += u"\n" + sources.spatialReference + u"\n" + NumberToText(std::int64_t{sources.method}) + u"\n" +
         NumberToText(sources.cellSize);
  return GetDigest(ToUtf8(key));
}

}  // namespace

HRESULT SliceCatalog::BuildOnce(const CatalogSources& sources, bool refresh, std::shared_ptr<const SliceCatalog>& out) {
  const auto cache = Create<IKeyedStore>(CLSID_MultidimensionalFunctionMemoizer);
  const Variant digest(DigestOf(sources));
  ComPtr<IUnknown> found;
  if (cache && !refresh) cache->Get(digest, &found);
  if (const auto cached = found.Query<ICachedCatalog>()) {
    out = cached->Catalog();
    return S_OK;
  }
  RETURN_IF_FAILED(Build(sources, out));
  if (cache) cache->Put(digest, Make<CachedCatalog>(out)->Identity());
  return S_OK;
}

}  // namespace tovi
