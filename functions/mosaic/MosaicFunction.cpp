// Mosaics a catalog of overlapping rasters.
#include "functions/mosaic/MosaicFunctionArguments.h"
#include "functions/mosaic/MosaicMessages.h"
#include "functions/mosaic/MosaicObject.h"
#include "functions/mosaic/MosaicSort.h"
#include "module/ObjectMap.h"
#include "platform/host/multidimensional/CatalogClauses.h"
#include "platform/toolkit/arguments/IdleArguments.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/binding/AssumedBands.h"
#include "platform/toolkit/binding/WholeNumbers.h"
#include "platform/toolkit/catalogs/Outlines.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {

using Args = MosaicFunctionArguments;

// Calls `use` for each argument that a host can also set on the function.
template <class Use>
static void ForEachSetting(Use&& use) {
  use(Args::MosaicMethod, &MosaicSettings::method);
  use(Args::MosaicOperator, &MosaicSettings::operatorType);
  use(Args::WhereClause, &MosaicSettings::whereClause);
  use(Args::OrderField, &MosaicSettings::orderFieldName);
  use(Args::OrderBaseValue, &MosaicSettings::orderBaseValue);
  use(Args::LockRasterIDs, &MosaicSettings::lockRasterIds);
  use(Args::Viewpoint, &MosaicSettings::viewpoint);
  use(Args::Ascending, &MosaicSettings::isAscending);
  use(Args::BlendWidth, &MosaicSettings::blendWidth);
  use(Args::ClipToFootprint, &MosaicSettings::clipsToFootprint);
  use(Args::MaxRastersPerMosaic, &MosaicSettings::maxRastersPerMosaic);
}

template <class T>
static Variant AsArgument(const T& setting) {
  if constexpr (std::is_enum_v<T>) return Variant(static_cast<std::int32_t>(setting));
  else return Variant(setting);
}

void CopyArguments(const BasicFunctionArguments& arguments, MosaicSettings& settings) {
  settings.cellSizeTolerance = Args::CellSizeTolerance(arguments);
  settings.minimumPixelContribution = std::max(1, Args::MinimumPixelContribution(arguments));
  ForEachSetting([&](const auto& argument, auto setting) {
    if (const auto given = argument.IfGiven(arguments)) settings.*setting = *given;
  });
  settings.PutLockRasterIds(String(settings.lockRasterIds));  // replaces semicolons by commas
  if (Args::DodgingTable.IsGiven(arguments)) settings.isDodgingEnabled = true;
  settings.limitsAllReaders = DiffersFromDefault(arguments, Args::MaxRastersPerMosaic);
}

void UpdateArguments(BasicFunctionArguments& arguments, const MosaicSettings& settings) {
  ForEachSetting([&](const auto& argument, auto setting) {
    const Variant value = AsArgument(settings.*setting);
    if (argument.IsGiven(arguments) && !IsEqual(AsArgument(argument(arguments)), value))
      arguments.PutValue(argument, value);
  });
}

// A host may pass a feature class instead of arguments.
HRESULT MosaicFunction::OpenCatalog(const Binding& binding, bool reopens, ComPtr<BasicTable>& out) const {
  const bool isTableOnly = !Args::Catalog.IsGiven(binding) && binding.arguments.Has(u"Raster");
  const Variant value = isTableOnly ? binding.arguments.Value(u"Raster") : Args::Catalog.Value(binding);
  ComPtr<ITable> table;
  RETURN_IF_FAILED(binding.Check(Args::Catalog, OpenTable(value, table)));
  ComPtr<IName> name;  // a table in memory has no name, and is always up to date
  if (reopens && table.Query<IDataset>() && Succeeded(table.Query<IDataset>()->get_FullName(&name)))
    RETURN_IF_FAILED(binding.Check(Args::Catalog, OpenTable(Variant(name), table)));
  out = table.Query<BasicTable>();
  return binding.Check(Args::Catalog, out ? AddOutlines(out) : E_INVALIDARG);
}

HRESULT MosaicFunction::CheckSettings(const Binding& binding, const MosaicSettings& settings) const {
  const Fields& fields = *m_source.items->Catalog()->TableFields();
  const ItemFields positions(fields, settings);
  if (settings.method == toviMosaicSeamline && positions.sOrder < 0)
    return binding.Refuse(Args::MosaicMethod, E_INVALIDARG, u"Seamlines need a catalog with a field SOrder.");
  if (settings.method == toviMosaicAttribute && positions.order < 0)
    return binding.Refuse(Args::OrderField, E_INVALIDARG, u"The catalog has no such field.");
  if (const Variant base = Args::OrderBaseValue.Value(binding); settings.method == toviMosaicAttribute &&
                                                                base.vt == VT_BSTR && std::isnan(NumberOf(base)) &&
                                                                std::isnan(DateOf(base)))
    return binding.Refuse(Args::OrderBaseValue, E_INVALIDARG, u"It is neither a number nor a date like 2030-01-31.");
  String clause;
  if (Failed(ItemSearch(m_source.items->Catalog(), settings, /*cellSize=*/{}, /*corner=*/{})
                 .MakeClause(/*cellSize=*/-1, clause)))
    return binding.Refuse(Args::LockRasterIDs, E_INVALIDARG, u"Identifiers are whole numbers, separated by commas.");
  return S_OK;
}

HRESULT MosaicFunction::Bind(Binding& binding) {
  MosaicMemory& memory = binding.FunctionAs<MosaicMemory>();
  m_settings = memory.settings;
  const ComPtr<BasicFunctionArguments> arguments = binding.arguments.Copy();  // gets the host's settings below
  m_settings->PutArguments([&](MosaicSettings& changed) { CopyArguments(*arguments, changed); });
  const SharedSettings::Values settings = m_settings->Current();

  ComPtr<BasicTable> catalog;
  RETURN_IF_FAILED(OpenCatalog(binding, std::exchange(memory.reopensCatalog, false), catalog));
  m_source.items = std::make_shared<MosaicItems>(catalog, arguments);
  RETURN_IF_FAILED(binding.Check(Args::Seamline, m_source.items->OpenSeamlines()));
  RETURN_IF_FAILED(binding.Check(Args::DodgingTable, m_source.items->OpenDodgingTable()));
  RETURN_IF_FAILED(CheckSettings(binding, *settings));
  ForEachSetting(
      [&](const auto& argument, auto setting) { arguments->PutValue(argument, AsArgument((*settings).*setting)); });
  arguments->PutValue(Args::MosaicOperator, AsArgument(settings->Operator()));
  binding.PutSettings(arguments);
  if (settings->checksHoles)
    binding.WarnIfGiven(Args::MinimumPixelContribution, u"it needs CheckHoles=false, which only programs can set.");

  // The info that was saved with the function describes the output, or else the arguments do.
  ComPtr<IRasterInfo3> info = std::exchange(memory.loadedInfo, nullptr);
  if (!info) info = Args::RasterInfo(binding).Query<IRasterInfo3>();
  if (!info) info = Create<IRasterInfo3>(CLSID_RasterInfo);
  MosaicLayout& layout = m_source.layout;
  LayoutProblem problem;
  if (const HRESULT result = PrepareLayout(*info, *m_source.items, *settings, layout, problem); Failed(result))
    return binding.Refuse(problem.isClauseWrong ? Args::WhereClause : Args::Catalog, result, problem.text);
  if (!layout.IsComplete())
    return binding.Refuse(Args::Catalog, E_ITEM_OPEN, u"None of the first items can be opened.");
  const auto needsProjection = [&](const ComPtr<Raster>& item) {
    return NeedProjecting(item->view.grid.reference, layout.grid.reference);
  };
  if (!IsValidSpatialReference(CatalogReference()) && std::ranges::any_of(layout.samples, needsProjection))
    binding.Warn(
        u"Its rasters have several spatial references, but its footprints none, so some may be missing. To place "
        u"all, create the index with gdaltindex -t_srs EPSG:4326.");
  const bool isBoundaryGiven = Args::Boundary.IsGiven(binding);
  const Variant boundary = isBoundaryGiven ? Args::Boundary.Value(binding) : Variant(memory.boundaryOfHost);
  RETURN_IF_FAILED(binding.Check(Args::Boundary, PutBoundary(boundary, *settings, layout)));
  if (layout.boundary) m_source.boundary = std::make_shared<GeometryClipFilter>(layout.boundary, toviClippingOutside);
  m_source.items->PutBandCount(layout.bandCount);
  if (!layout.isTypeInRasterInfo) m_source.items->PutPixelType(layout.pixelType);
  WKSEnvelope extent = layout.grid.extent;
  m_source.cellSizeInCatalogUnits = {layout.grid.CellWidth(), layout.grid.CellHeight()};
  ProjectCellSize(layout.grid.reference, CatalogReference(), m_source.cellSizeInCatalogUnits.x,
                  m_source.cellSizeInCatalogUnits.y);
  if (Succeeded(Project(extent, layout.grid.reference, CatalogReference())))
    m_source.upperLeftCorner = {extent.xmin, extent.ymax};
  // Pixels of an item may lie outside its footprint, whose edges are straight.
  if (layout.firstSample)
    m_source.overhang = OverhangBeyondFootprint(layout.firstSample->view.grid, CatalogReference());
  ReportMissingOrder(*m_source.items->Catalog(), *settings);

  Input sample;
  sample.raster = layout.firstSample;
  if (sample.raster) binding.PassBandProperties(sample);
  ComPtr<IUnknown> slices = CallGetter(info, &IRasterInfo3::get_MdInfo);
  layout.slices = InformationOf(slices);
  const auto outputSlices = layout.slices ? Make<MultidimensionalInfo>(layout.slices->cube) : nullptr;
  const bool joinsSeveral = settings->maxRastersPerMosaic != 1;
  const bool givesMeans = joinsSeveral && settings->Operator() == rstMosaicMean;
  RETURN_IF_FAILED(
      binding.Describe({.values = ResultValuesOf(settings->Operator(), layout.kinds),
                        .cells = Cells::OfReaderOnAnyMap,
                        .pixelType = layout.pixelType,
                        .givesFractions = givesMeans && !(layout.firstSample && IsImage(*layout.firstSample)),
                        .bands = layout.bandCount,
                        .grid = layout.grid,
                        .slices = outputSlices,
                        .kinds = layout.kinds,
                        .noData = layout.noData,
                        .pixelDecision = PixelDecisionOf(settings->Operator(),
                                                         layout.joinsBeforeResampling && !settings->clipsToFootprint),
                        // Opacity is computed from the other bands: an item is opaque only where these have pixels.
                        .onlyRequestedBands = m_source.items->Opacity().band == noBand}));
  if (layout.firstSample && givesMeans) binding.WarnOfMeans(*layout.firstSample);
  if (layout.bandCount == 1 && AreOfInput(ResultValuesOf(settings->Operator()))) binding.SetClasses(layout.classes);
  if (joinsSeveral) binding.SetJoinedFacts(layout.commonFacts.Facts());
  if (joinsSeveral && settings->Operator() == rstMosaicSum) WarnOfLimitedSums(binding, layout.pixelType);
  if (const NumberPair& finer = layout.finerCell; finer.x > 0 && !layout.slices) {
    binding.Warn(
        FormatString(u"The first raster sets the cell size, but others have smaller cells. RasterInfo='{\"dx\": %g, "
                     u"\"dy\": %g}' keeps them.",
                     finer.x, finer.y));
  }
  for (const String& warning : m_source.items->TakeWarnings()) binding.Warn(warning);
  const MosaicItems& items = *m_source.items;
  if (const std::int32_t most = items.BandsOfLargerItem(); !layout.isBandCountInRasterInfo)
    WarnOfFewerBands(binding, most, items.BandsWithoutOpacity(),
                     items.Opacity().band == noBand
                         ? FormatString(u"RasterInfo='{\"BandCount\": %d}' keeps them.", most)
                         : String(u"Opacity is ignored."));
  return S_OK;
}

// Returns the ranges of all items, with which a requested slice is compared. They come from the raster info, or else
// from pairs of fields like "Depth" and "Depth_Max". Null if the items have single values.
HRESULT MosaicFunction::FindRanges(const SliceDefinition& slices, const CubeInfo*& out) const {
  if (m_source.layout.slices) {
    out = &m_source.layout.slices->cube;
    return S_OK;
  }
  const Fields& fields = *Catalog()->TableFields();
  String names;
  for (const Field& field : fields.List())
    if (fields.IndexOf(field.name + u"_Max") >= 0) names += (names.empty() ? u"" : u",") + field.name;
  const auto isRange = [&](const SliceDefinition::Entry& entry) {
    return entry.dimension.empty() || fields.IndexOf(entry.dimension + u"_Max") >= 0;
  };
  if (names.empty() || !std::ranges::all_of(slices.entries, isRange)) return S_OK;
  return m_ranges.Get(out, [&](CubeInfo& newRanges) {
    return ComputeMultidimensionalInfo(Catalog(), /*filter=*/nullptr, /*variable=*/u"Items", names, newRanges);
  });
}

// Selects the catalog's items that belong to the requested slices.
HRESULT MosaicFunction::SelectSlices(const SliceDefinition& slices, MosaicSettings& settings) const {
  const CubeInfo* ranges = nullptr;
  RETURN_IF_FAILED(FindRanges(slices, ranges));
  const ComPtr<Fields>& fields = Catalog()->TableFields();
  const String clause =
      ConstructQueryExpression(slices, ranges, fields, {.hasVariableField = fields->IndexOf(c_name_Variable) >= 0});
  settings.extraWhereClause = CombineQueryExpression(settings.extraWhereClause, clause);
  return S_OK;
}

HRESULT MosaicFunction::Read(const Request& request, PixelBlock& out) const try {
  const SharedSettings::Values settings = m_settings->Current();
  const Raster* const reader = request.reader;
  if (!reader || reader->view.slices.entries.empty()) return MosaicReader(m_source, *settings, request, out).Fill();
  MosaicSettings settingsOfSlices = *settings;
  RETURN_IF_FAILED(SelectSlices(reader->view.slices, settingsOfSlices));
  return MosaicReader(m_source, settingsOfSlices, request, out).Fill();
} catch (const ResultError& error) {
  RasterLogMessage("MosaicFunction: caught error = " + std::to_string(error.Code()));
  throw;
}

constexpr FunctionClass about{
    .clsid = CLSID_MosaicFunction,
    .name = u"MosaicFunction",
    .description = u"Performs on-the-fly mosaic on a raster catalog.",
    .help = u"Mosaic of an index of rasters: ordered, blended or cut by seamlines.",
    .acceptsRasterAsArguments = true,
    // No document requests the last version, but some streams have it.
    .streamVersions = {{.sinceDocumentVersion = 4, .version = 6},
                       {.sinceDocumentVersion = 5, .version = 9},
                       {.sinceDocumentVersion = std::numeric_limits<std::int32_t>::max(), .version = 10}},
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, MosaicObject> entry({.clsid = "62C333ED-A776-4A2E-8062-1959C70D2704"_guid});

}  // namespace tovi
