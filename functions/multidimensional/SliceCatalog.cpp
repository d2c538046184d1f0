#include "functions/multidimensional/SliceCatalog.h"

#include <algorithm>

#include "functions/multidimensional/SwathFunctionArguments.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/stored/CubeFile.h"
#include "platform/host/tables/MemoryTable.h"
#include "platform/pelmora/chains/FunctionDataset.h"
#include "platform/pelmora/function/FunctionCall.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/Path.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

String EndFieldOf(const String& dimension) { return dimension + u"_Max"; }

// The swath function over one slice. It is bound when its pixels are wanted.
HRESULT NameSwath(const String& slice, const String& variable, const CatalogSources& sources,
                  ComPtr<IFunctionRasterDatasetName>& out) {
  GUID function;
  RETURN_IF_FAILED(CLSIDFromProgID(u"toviDataSourcesRaster.SwathFunction", &function));
  const ComPtr<IRasterFunctionArguments> arguments = NewArgumentsOf(u"SwathFunction");
  const auto swath = Create<IRasterFunction>(function);
  out = Create<IFunctionRasterDatasetName>(CLSID_FunctionRasterDatasetName);
  if (!arguments || !swath || !out) return REGDB_E_CLASSNOTREG;
  const auto info = Create<IRasterInfo3>(CLSID_RasterInfo);
  RETURN_IF_FAILED(info->put_CellSize(Make<Pnt>(sources.cellSize, sources.cellSize)));
  const std::pair<const char16_t*, Variant> values[] = {
      {u"Raster", Variant(slice)},    {u"InterpolationMethod", Variant(sources.method)},
      {u"RasterInfo", Variant(info)}, {u"VariableName", Variant(variable)},
      {u"Reopen", Variant(false)},
  };
  for (const auto& [name, value] : values) RETURN_IF_FAILED(arguments->PutValue(name, value));
  RETURN_IF_FAILED(out->putref_Function(swath));
  return out->putref_Arguments(arguments);
}

}  // namespace

Packing SliceCatalog::PackingOf(const String& variable) const {
  const auto found = m_packings.find(variable);
  return found == m_packings.end() ? Packing() : found->second;
}

String SliceCatalog::FirstPathOf(const String& variable) const {
  const auto found = std::ranges::find(m_items, variable, &Item::variable);
  return found == m_items.end() || found->raster ? String() : found->path;
}

HRESULT SliceCatalog::AddVariable(const CubeFile& file, std::size_t variable, const CatalogSources& sources) {
  const CubeVariable& about = file.Info().variables[variable];
  const CubeArray& array = file.Array(variable);
  const std::vector<Slice> slices = MatchSlices(file.Info(), {{{about.name}}}).Slices();
  const bool isSwath = !array.isRegular;
  rstPixelType type = array.IsPacked() ? std::max(array.type, rstF32) : array.type;
  WKSEnvelope extent = array.grid.extent;
  ComPtr<ISpatialReference> reference = array.grid.reference;
  if (isSwath && !slices.empty()) {  // all variables with the same coordinates lie in the same place
    const auto [place, isNew] = m_places.try_emplace(file.Path() + FromUtf8(array.longitudes));
    if (isNew) {
      ComPtr<IFunctionRasterDatasetName> name;
      ComPtr<IUnknown> opened;
      RETURN_IF_FAILED(NameSwath(ToText(PathOf(file, slices[0])), about.name, sources, name));
      place->second.result = name.Query<IName>()->Open(&opened);
      if (const auto dataset = opened.Query<BasicRasterDataset>())
        place->second = {S_OK, dataset->About().extent, dataset->About().reference};
    }
    RETURN_IF_FAILED(place->second.result);
    extent = place->second.extent;
    reference = place->second.reference;
    if (array.scale != 1) type = rstF64;
  }
  if (!m_reference) m_reference = reference;
  RETURN_IF_FAILED(Project(extent, reference, m_reference));
  const ComPtr<IGeometry> footprint = MakePolygon(extent, m_reference);

  const String path = FromUtf8(array.path);
  const std::size_t end = path.rfind(u'/');
  for (const Slice& slice : slices) {
    Item item{.variable = about.name,
              .group = end == String::npos || end == 0 ? String(u"/") : path.substr(0, end),
              .path = ToText(PathOf(file, slice)),
              .footprint = footprint};
    for (std::size_t i = 0; i < about.dimensions.size(); ++i)
      item.dimensions.emplace_back(about.dimensions[i].name, about.dimensions[i].values[slice.values[i]]);
    if (isSwath) {
      ComPtr<IFunctionRasterDatasetName> name;
      RETURN_IF_FAILED(NameSwath(item.path, about.name, sources, name));
      item.raster = name.Query<IUnknown>();
    }
    m_items.push_back(std::move(item));
  }
  m_hasUnevenGrids = m_hasUnevenGrids || isSwath;
  m_type = std::max(m_type, type);
  if (!isSwath && array.IsPacked()) m_packings.try_emplace(about.name, Packing{array.scale, array.offset});
  return S_OK;
}

// Variables that cannot be placed on a map are left out, unless they were asked for or nothing else is there.
HRESULT SliceCatalog::AddFile(const String& path, const CatalogSources& sources) {
  std::shared_ptr<const CubeFile> file;
  RETURN_IF_FAILED(
      CubeFile::Open(path, {.variables = sources.variables, .spatialReference = sources.spatialReference}, file));
  CubeInfo shown{.properties = file->Info().properties};
  HRESULT failure = S_OK;
  for (std::size_t i = 0; i < file->Info().variables.size(); ++i) {
    const HRESULT result = AddVariable(*file, i, sources);
    if (Succeeded(result)) shown.variables.push_back(file->Info().variables[i]);
    else if (!sources.variables.empty() || result == E_CANCELLED) return result;
    else failure = result;
  }
  if (shown.variables.empty()) return failure;
  ClearErrors();
  m_cube.Add(shown);
  return S_OK;
}

HRESULT SliceCatalog::Build(const CatalogSources& sources, std::shared_ptr<const SliceCatalog>& out) {
  const auto catalog = std::make_shared<SliceCatalog>();
  if (sources.files.empty()) return E_INVALIDARG;
  catalog->m_name = String(BaseNameOf(sources.files[0])) + GetFormattedTime();
  for (const String& file : sources.files) RETURN_IF_FAILED(catalog->AddFile(file, sources));
  out = catalog;
  return S_OK;
}

ComPtr<BasicTable> SliceCatalog::MakeTable() const {
  const auto fields = MakeFields({{.name = c_name_ObjectIdField, .type = toviFieldOID},
                                  {.name = c_name_ShapeField,
                                   .type = toviFieldGeometry,
                                   .geometryType = toviGeometryPolygon,
                                   .reference = m_reference ? m_reference : MakeSpatialReference("EPSG:4326")},
                                  {.name = c_name_GroupField, .length = 100},
                                  {.name = u"Path", .length = 500},
                                  {.name = c_name_Variable, .length = 500}});
  if (m_hasUnevenGrids) fields->Add({.name = c_name_RasterField, .type = toviFieldRaster});
  for (const CubeVariable& variable : m_cube.variables)
    for (const CubeDimension& dimension : variable.dimensions) {
      if (fields->IndexOf(dimension.name) < 0) fields->Add({.name = dimension.name, .type = toviFieldDouble});
      if (dimension.HasRanges() && fields->IndexOf(EndFieldOf(dimension.name)) < 0)
        fields->Add({.name = EndFieldOf(dimension.name), .type = toviFieldDouble});
    }

  RowMap rows;
  for (const Item& item : m_items) {
    RowValues values(static_cast<std::size_t>(fields->Count()));
    const auto put = [&](const String& name, Variant value) {
      if (const std::int32_t field = fields->IndexOf(name); field >= 0)
        values[static_cast<std::size_t>(field)] = std::move(value);
    };
    put(c_name_ShapeField, Variant(item.footprint));
    put(c_name_GroupField, Variant(item.group));
    put(c_name_Variable, Variant(item.variable));
    if (!item.raster) put(u"Path", Variant(item.path));
    if (m_hasUnevenGrids)
      put(c_name_RasterField, Variant(MakeRasterFieldValue(
                                  item.raster ? item.raster : MakeRasterDatasetName(item.path).Query<IUnknown>())));
    for (const auto& [name, value] : item.dimensions) {
      put(name, Variant(value.start));
      put(EndFieldOf(name), Variant(value.end));
    }
    rows.emplace(std::ssize(rows) + 1, std::make_shared<const RowValues>(std::move(values)));
  }
  return MakeMemoryTable(fields, m_name, std::move(rows));
}

}  // namespace tovi
