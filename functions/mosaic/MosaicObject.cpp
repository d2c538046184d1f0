#include "functions/mosaic/MosaicObject.h"

#include "functions/mosaic/MosaicFunctionArguments.h"
#include "platform/host/geometry/DatumTransform.h"
#include "platform/host/rasters/FootprintFilter.h"
#include "platform/host/rasters/RasterCatalog.h"
#include "platform/runtime/Digest.h"
#include "platform/toolkit/arguments/Opening.h"

namespace tovi {

HRESULT MosaicObject::Update() {
  if (!Arguments()) return E_UNEXPECTED;
  reopensCatalog = true;
  return BasicFunction::Update();
}

HRESULT MosaicObject::Copy(ComPtr<BasicFunction>& out) {
  return Guard([&] {
    const auto copy = Make<MosaicObject>(About());
    const MosaicSettings own = settings->HostSettings();
    copy->settings->Change([&](MosaicSettings& ofCopy) { ofCopy = own; });
    copy->boundaryOfHost = boundaryOfHost;
    copy->m_name = m_name;
    copy->m_description = m_description;
    out = copy;
  });
}

std::vector<ComPtr<BasicRasterDataset>> MosaicObject::ListedChains() const {
  std::vector<ComPtr<BasicRasterDataset>> datasets;
  if (const auto bound = Bound())
    for (const ComPtr<Raster>& item : bound->Source().layout.samples) {
      BasicRasterDataset* const dataset = item->view.Dataset();  // null if its bands come from several datasets
      const bool isKnown = std::ranges::count(datasets, dataset, &ComPtr<BasicRasterDataset>::Get) > 0;
      if (dataset && !isKnown) datasets.emplace_back(dataset);
    }
  return datasets;
}

void MosaicObject::PersistOwnFields(Archive& archive) {
  ComPtr<IRasterInfo3> info = loadedInfo;
  const auto bound = Bound();
  if (!archive.reads && bound) get_RasterInfo(&info);
  archive(u"RasterInfo", info);
  MosaicSettings own = settings->HostSettings();
  if (!archive.reads && bound) own.itemsShareReference = bound->Source().layout.itemsShareReference;
  own.Persist(archive);
  if (!archive.reads) return;
  loadedInfo = info;
  settings->Change([&](MosaicSettings& current) { current = own; });
}

void MosaicObject::UpdateArguments() const {
  if (const auto arguments = Arguments().Query<BasicFunctionArguments>())
    tovi::UpdateArguments(*arguments, *settings->Current());
}

// ---- settings with side effects

HRESULT MosaicObject::get_MaxCellSize(IPnt** out) {
  constexpr double defaultFactor = 4;  // the mosaic is shown up to this multiple of its own cell size
  const SharedSettings::Values now = settings->Current();
  NumberPair size{now->maxCellSizeX, now->maxCellSizeY};
  if (const auto bound = Bound(); bound && (size.x < 0 || size.y < 0)) {
    const Grid& grid = bound->Source().layout.grid;
    size = {defaultFactor * grid.CellWidth(), defaultFactor * grid.CellHeight()};
  }
  return Guard([&] { return CopyToOut(Make<Pnt>(size.x, size.y), out); });
}
HRESULT MosaicObject::put_MaxCellSize(IPnt* size) {
  return Put([&](MosaicSettings& changed) {
    const NumberPair most = CoordsOf(size);
    changed.maxCellSizeX = most.x;
    changed.maxCellSizeY = most.y;
  });
}

HRESULT MosaicObject::putref_FootprintSymbol(IUnknown* symbol) {
  return Put([&](MosaicSettings& changed) { changed.footprintSymbol = Query<IFillStyle>(symbol); });
}

HRESULT MosaicObject::put_MosaicMethod(toviMosaicMethod method) {
  const toviMosaicMethod current = Current().method;
  if (method == current) return S_OK;
  const auto bound = Bound();
  if (method == toviMosaicSeamline || current == toviMosaicSeamline)
    if (!bound || bound->Catalog()->TableFields()->IndexOf(u"SOrder") < 0) return S_FALSE;
  return Put([&](MosaicSettings& changed) { changed.method = method; });
}

HRESULT MosaicObject::put_OrderBaseValue(const VARIANT& value) {
  return Put([&](MosaicSettings& changed) { changed.orderBaseValue = Variant(value); });
}
HRESULT MosaicObject::put_LockRasterIDs(const char16_t* text) {
  return Put([&](MosaicSettings& changed) { changed.PutLockRasterIds(View(text)); });
}

HRESULT MosaicObject::put_MosaicOperator(rstMosaicOperatorType type) {
  if (type == Current().operatorType) return S_OK;
  return Put([&](MosaicSettings& changed) {
    changed.customOperator = MakeMosaicOperator(type);
    changed.operatorType = type;
  });
}
HRESULT MosaicObject::putref_CustomMosaicOperator(IMosaicOperator* object) {
  return Put([&](MosaicSettings& changed) {
    changed.customOperator = object;
    changed.operatorType = rstMosaicCustom;
  });
}

HRESULT MosaicObject::put_MaxPSLimit(double cellSize) {
  return Put([&](MosaicSettings& changed) { changed.maxPSLimit = cellSize; });
}

HRESULT MosaicObject::putref_FallbackRaster(IRaster* raster) {
  const auto fallback = Query<Raster>(raster);
  if (raster && !fallback) return E_INVALIDARG;
  return Put([&](MosaicSettings& changed) { changed.fallbackRaster = fallback; });
}

// ---- the catalog

HRESULT MosaicObject::get_Catalog(ITable** out) {
  const auto bound = Bound();
  return bound ? CopyToOut(bound->Catalog(), out) : SetOut(nullptr, out);
}

HRESULT MosaicObject::GetFieldIndex(std::int32_t ItemFields::*field, std::int32_t* out) const {
  const auto bound = Bound();
  if (!bound) return SetOut(-1, out, S_FALSE);
  return SetOut(ItemFields(*bound->Catalog()->TableFields(), *settings->Current()).*field, out);
}

HRESULT MosaicObject::IsBeyondMaxCellSize(double x, double y, VARIANT_BOOL* out) {
  ComPtr<IPnt> size;
  RETURN_IF_FAILED(get_MaxCellSize(&size));
  const NumberPair most = CoordsOf(size);
  const bool isBeyond = most.x >= 0 && most.y >= 0 && x > most.x && y > most.y;
  if (out) *out = ToVariantBool(isBeyond);
  return isBeyond ? S_OK : S_FALSE;
}

NumberPair MosaicObject::CellSizeIn(IMapPoint* cellSize) const {
  NumberPair size{-1, -1};
  if (!cellSize) return size;
  cellSize->get_X(&size.x);
  cellSize->get_Y(&size.y);
  ProjectCellSize(ReferenceOf(cellSize), Bound()->CatalogReference(), size.x, size.y);
  return size;
}

HRESULT MosaicObject::GetWhereClause(IMapPoint* cellSize, BSTR* out) {
  if (!out) return E_POINTER;
  return WhenBound([&](const MosaicFunction& bound) -> HRESULT {
    const SharedSettings::Values now = settings->Current();
    const NumberPair size = CellSizeIn(cellSize);
    String clause;
    RETURN_IF_FAILED(bound.SearchFor(*now).MakeClause((size.x + size.y) * 0.5, clause));
    return CopyToOut(clause, out);
  });
}

HRESULT MosaicObject::Search(IQueryFilter* filter, IMapPoint* cellSize, ICursor** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  if (!filter) return E_INVALIDARG;
  return WhenBound([&](const MosaicFunction& bound) -> HRESULT {
    const SharedSettings::Values now = settings->Current();
    ComPtr<IEnvelope> area;
    if (const ComPtr<IGeometry> shape = TermsOf(filter).geometry) {
      RETURN_IF_FAILED(shape->get_Envelope(&area));
      RETURN_IF_FAILED(area->Project(bound.CatalogReference()));
    }
    return bound.SearchFor(*now).Run(
        {.filter = filter, .cellSize = CellSizeIn(cellSize), .area = CoordsOf(area), .operatorType = now->Operator()},
        out);
  });
}

HRESULT MosaicObject::ProjectCellSizeToCatalog(ISpatialReference* from, double* x, double* y) {
  if (!x || !y) return E_POINTER;
  return WhenBound([&](const MosaicFunction& bound) {
    ProjectCellSize(from, bound.CatalogReference(), *x, *y);
    return S_OK;
  });
}

HRESULT MosaicObject::get_Boundary(IGeometry** out) {
  const auto bound = Bound();
  return bound ? CopyToOut(bound->Source().layout.boundary, out) : SetOut(nullptr, out);
}
// The output's extent depends on the boundary, so the function is bound again.
HRESULT MosaicObject::putref_Boundary(IUnknown* geometryOrTable) {
  boundaryOfHost = geometryOrTable;
  if (const auto arguments = Arguments().Query<BasicFunctionArguments>())
    RETURN_IF_FAILED(arguments->PutValue(MosaicFunctionArguments::Boundary, Variant(geometryOrTable)));
  return Bound() ? BasicFunction::Update() : S_OK;
}

HRESULT MosaicObject::CreateGeoTransformationHelper(IUnknown** out) {
  if (!out) return E_POINTER;
  const auto helper = Create<IDatumTransformHelper>(CLSID_DatumTransformHelper);
  RETURN_IF_FAILED(helper->Init(Current().geoTransformation, /*geographic=*/nullptr));
  return CopyToOut(helper, out);
}

// ---- single items

HRESULT MosaicObject::FindRow(const char16_t* whereClause, ComPtr<Row>& out) const {
  return WhenBound([&](const MosaicFunction& bound) -> HRESULT {
    ComPtr<ICursor> rows;
    ComPtr<IRow> first;
    RETURN_IF_FAILED(
        bound.Catalog()->Search(MakeQueryFilter({.whereClause = whereClause}), /*recycling=*/VARIANT_FALSE, &rows));
    const HRESULT found = rows->Next(&first);
    out = first.Query<Row>();
    return found == S_OK ? S_OK : Failed(found) ? found : E_FAIL;
  });
}

HRESULT MosaicObject::GetItemRaster(const char16_t* whereClause, IRaster** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  if (!whereClause) return E_INVALIDARG;
  ComPtr<Row> row;
  RETURN_IF_FAILED(FindRow(whereClause, row));
  return WhenBound([&](const MosaicFunction& bound) -> HRESULT {
    const Variant source = ItemSource(*bound.Catalog(), *row, ItemFields(*row->TableFields(), Current()).raster);
    const HostOptions host(bound.Source().items->OptionsOfHost());
    ComPtr<Raster> item;
    if (Failed(OpenRaster(source, item))) return bound.Source().items->ReportFailure(row->identifier);
    item = item->Copy();
    ComPtr<IGeometry> footprint;
    if (Current().clipsToFootprint) RETURN_IF_FAILED(row->get_ShapeCopy(&footprint));
    if (footprint) item->view.filter = std::make_shared<FootprintFilter>(footprint);
    return CopyToOut(item, out);
  });
}

HRESULT MosaicObject::GetRasterDataset(const char16_t* whereClause, IRasterDataset** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  if (!whereClause) return E_INVALIDARG;
  const auto bound = Bound();
  ComPtr<Row> row;
  RETURN_IF_FAILED(FindRow(whereClause, row));
  if (const auto item = row.Query<ICatalogItem>()) return item->get_RasterDataset(out);
  return Guard([&]() -> HRESULT {  // a plain table contains the raster's location
    ComPtr<Raster> raster;
    const BasicTable& catalog = *bound->Catalog();
    RETURN_IF_FAILED(OpenRaster(ItemSource(catalog, *row, FindRasterField(*catalog.TableFields())), raster));
    return CopyToOut(ComPtr<BasicRasterDataset>(raster->view.Dataset()), out);
  });
}

// ---- footprints as pixels

HRESULT MosaicObject::RasterizeFootprints(IPnt* origin, IUnknown* symbol, IPixelBlock* block) {
  const auto pixels = Query<PixelBlock>(block);
  if (!origin || !pixels) return E_INVALIDARG;
  auto style = Query<IFillStyle>(symbol);
  if (!style) style = Query<IFillStyle>(Current().footprintSymbol.Get());
  if (pixels->Type() != rstU8 || !style) return S_FALSE;
  return WhenBound([&](const MosaicFunction& bound) -> HRESULT {
    const Grid& grid = bound.Source().layout.grid;
    const NumberPair at = CoordsOf(origin);
    const auto column = static_cast<std::int64_t>(at.x), row = static_cast<std::int64_t>(at.y);
    const WKSEnvelope extent = Request{column, row, /*reader=*/nullptr, grid}.Extent(*pixels);
    std::uint32_t colour = 0;
    RETURN_IF_FAILED(style->get_Color(&colour));
    const auto filter = MakeQueryFilter({.whereClause = Current().whereClause,
                                         .geometry = MakeEnvelope(extent, grid.reference),
                                         .outputReference = grid.reference});
    pixels->Clear();
    return ForEachRow(*bound.Catalog(), filter, [&](IRow& next) -> HRESULT {
      ComPtr<IGeometry> shape;
      RETURN_IF_FAILED(Query<Row>(&next)->get_ShapeCopy(&shape));
      PolygonRasterizer(shape).ForEachRun(
          grid, column, row, pixels->Width(), pixels->Height(),
          [&](std::int32_t line, std::int32_t first, std::int32_t end) {
            for (std::int32_t band = 0; band < pixels->Bands(); ++band) {
              const int shift = 8 * (pixels->Bands() - 1 - band);  // the last band is the lowest byte
              const std::uint32_t argb = 0xFF000000 | colour;
              std::uint8_t* const start = pixels->Pixels(band) + std::int64_t{line} * pixels->Width();
              std::fill(start + first, start + end, shift < 32 ? static_cast<std::uint8_t>(argb >> shift) : 0);
              pixels->Mask(band).SetValid(first, line, end - first, /*height=*/1);
            }
          });
      return S_OK;
    });
  });
}

// ---- the settings as a text

HRESULT MosaicObject::GetSettingsDigest(BSTR* out) {
  return GuardOut(out, [&]() -> HRESULT {
    const MosaicSettings current = *settings->Current();
    const bool dependsOnPlace = current.method == toviMosaicCenter || current.method == toviMosaicNadir ||
                                current.method == toviMosaicViewpoint || current.method == toviMosaicLockRaster;
    if (current.itemFunction || current.filterDefinition || current.viewpoint || !current.lockRasterIds.empty() ||
        dependsOnPlace)
      return S_FALSE;
    const ComPtr<IStream> stream = CreateMemoryStream();
    RETURN_IF_FAILED(Write(stream, ToVariantBool(current.isAscending)));
    RETURN_IF_FAILED(Write(stream, TextView(current.whereClause)));
    RETURN_IF_FAILED(Write(stream, current.method));
    RETURN_IF_FAILED(WriteVariant(stream, current.orderBaseValue));
    RETURN_IF_FAILED(Write(stream, TextView(current.orderFieldName)));
    RETURN_IF_FAILED(Write(stream, current.operatorType));
    RETURN_IF_FAILED(Write(stream, ToVariantBool(current.clipsToFootprint)));
    RETURN_IF_FAILED(Write(stream, current.maxRastersPerMosaic));
    RETURN_IF_FAILED(Write(stream, ToVariantBool(current.isDodgingEnabled)));
    return CopyToOut(GetDigest(stream), out);
  });
}

}  // namespace tovi
