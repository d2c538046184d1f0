/*
 * Binds a collection to a plan of output slices, and builds the raster of each slice when it is
 * read. Binding reads the templates, opens and restricts the source, finds the output slices and
 * finally describes the output by the slice that joins the most rasters. Reading picks the
 * requested slice, takes its chain from a cache or builds it, and reads the block whole or in
 * tiles. `m_source` is used while binding; `m_plan`, `m_chains` and `m_mostRastersInSlice` carry
 * the result over to reading, so a successful Bind must come first.
 */
#include "functions/collections/RasterCollectionFunction.h"

#include "platform/host/multidimensional/SliceNames.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/binding/PackedValues.h"
#include "platform/toolkit/catalogs/Composition.h"
#include "platform/toolkit/inputs/Parts.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {
namespace {

using Args = RasterCollectionFunctionArguments;

// Extends `queriedExtent` to the cells of the items, so that pixels are not resampled. Sides less than a tenth of a
// cell before a cell border are moved to the border, because coordinates in texts are rounded.
WKSEnvelope AlignToCells(const WKSEnvelope& items, const WKSEnvelope& queriedExtent, NumberPair cell) {
  // With items from x = 0 and cells of 10, a left side of 29.5 gives floor(2.95 + 0.1) = 3 and
  // moves to 30, while 25 gives floor(2.6) = 2 and moves to 20. Rows are counted down from the
  // top. Right and bottom pass unchanged, since PutExtentOfItems rounds the size to whole cells.
  const double left = std::floor((queriedExtent.xmin - items.xmin) / cell.x + 0.1);
  const double top = std::floor((items.ymax - queriedExtent.ymax) / cell.y + 0.1);
  return {items.xmin + left * cell.x, queriedExtent.ymin, queriedExtent.xmax, items.ymax - top * cell.y};
}

// Returns the statistic by which slices are joined, in the terms of the CF conventions; empty if it is unknown.
TextView StatisticOf(const ComPtr<IRasterFunction>& chain) {
  FunctionParts parts;
  Variant type;
  if (GetFunctionParts(chain, parts))
    if (const auto arguments = parts.arguments.Query<IRasterFunctionArguments>())
      arguments->GetValue(u"MosaicType", &type);
  type = Dereference(type);
  // The operator may be given by its name or its code. Operators other than these four give an
  // empty text, for which StateCellMethods removes the old attribute and writes none.
  switch (type.vt == VT_BSTR ? StringToMosaicOperatorType(View(type.bstrVal)) : To<std::int32_t>(type)) {
    case rstMosaicMin: return u"minimum";
    case rstMosaicMax: return u"maximum";
    case rstMosaicMean: return u"mean";
    case rstMosaicSum: return u"sum";
    default: return {};
  }
}

// Replaces the attribute cell_methods of variables whose slices join several slices of the collection.
void StateCellMethods(const CubeInfo& collection, TextView statistic, std::span<CubeVariable> variables) {
  constexpr const char16_t* attribute = u"cell_methods";
  for (CubeVariable& variable : variables) {
    const CubeVariable* const source = collection.Find(variable.name);
    // A variable that the collection does not have gives no dimensions here, and keeps its
    // attribute.
    for (const CubeDimension& dimension : source ? source->dimensions : std::vector<CubeDimension>()) {
      const CubeDimension* const joined = variable.Find(dimension.name);
      // A dimension with as many values as before was not joined. If 365 days become 12 months, or
      // the dimension is gone, its values were combined.
      if (joined && joined->values.size() == dimension.values.size()) continue;
      // Removed even if the statistic is unknown, because the old text described the slices before
      // they were joined.
      variable.properties.Set()->RemoveProperty(attribute);
      const String alias = dimension.properties.Text(c_name_MdInfo_Dimension_Alias);
      const String method = (alias.empty() ? dimension.name : alias) + u": " + String(statistic);
      const bool isRecurring = joined && joined->IsRecurring();
      // Recurring times need two steps. A mean of each month over all years gives "time: mean
      // within years time: mean over years"; for hours of the day, both spans are days. Plain
      // aggregation gives only "time: mean".
      const String span =
          isRecurring && UnitOfSeason(joined->values.front().start) == toviTimeHours ? u"days" : u"years";
      if (!statistic.empty())
        variable.properties.Put(
            attribute, Variant(isRecurring ? method + u" within " + span + u" " + method + u" over " + span : method));
    }
  }
}

}  // namespace

// ---- Bind

// Templates in the arguments take precedence over those that the host has assigned to the function. Assigned templates
// that are used are copied into the arguments, so that hosts can read them there.
HRESULT RasterCollectionFunction::ReadTemplates(const Binding& binding) {
  const auto typed = binding.Typed<IRasterCollectionFunctionArguments>();
  const CollectionTemplates& assigned = binding.FunctionAs<CollectionMemory>().templates;
  const auto check = [&](const Argument<Variant>& argument, HRESULT result, const ComPtr<IRasterFunction>& function) {
    // A getter may succeed without a function. If the argument was given all the same, its value
    // is no usable template, and the argument is refused instead of being ignored.
    if (Succeeded(result) && !function && argument.IsGiven(binding)) result = E_INVALIDARG;
    return Failed(result) ? binding.Refuse(argument, result) : S_OK;
  };
  RasterLogMessage("RasterCollectionFunction::Bind - read collection arguments");
  const HRESULT item = typed->get_ItemFunction(&m_plan.templates.item);
  RETURN_IF_FAILED(check(Args::ItemFunction, item, m_plan.templates.item));
  RasterLogMessage(m_plan.templates.item ? "RasterCollectionFunction::Bind - Got item function from arguments"
                                         : "RasterCollectionFunction::Bind - No item function from arguments");
  const HRESULT aggregation = typed->get_AggregationFunction(&m_plan.templates.aggregation);
  RETURN_IF_FAILED(check(Args::AggregationFunction, aggregation, m_plan.templates.aggregation));
  const HRESULT processing = typed->get_ProcessingFunction(&m_plan.templates.processing);
  RETURN_IF_FAILED(check(Args::ProcessingFunction, processing, m_plan.templates.processing));
  // The plan and the arguments get the same object. This comes after all three checks, so assigned
  // templates never hide an invalid argument.
  if (!m_plan.templates.item && assigned.item) typed->put_ItemFunction(m_plan.templates.item = assigned.item);
  if (!m_plan.templates.aggregation && assigned.aggregation)
    typed->put_AggregationFunction(m_plan.templates.aggregation = assigned.aggregation);
  if (!m_plan.templates.processing && assigned.processing)
    typed->put_ProcessingFunction(m_plan.templates.processing = assigned.processing);
  RasterLogMessage("RasterCollectionFunction::Bind - done (read collection arguments)");
  return S_OK;
}

// If the collection cannot be opened, hosts still get the pixel type and the bands that its templates determine.
void RasterCollectionFunction::DescribeByTemplates(Binding& binding) const {
  // Binding the templates below can replace the error info, so that of the collection is kept
  // aside and restored at the end.
  ComPtr<IErrorInfo> reasons;  // of the collection's failure
  GetErrorInfo(&reasons);
  rstPixelType type = rstUnknown;
  std::int32_t bands = 0;
  binding.FunctionAs<BasicFunction>().BasicFunction::get_PixelType(&type);  // not that of a template
  binding.infoAfterFailure = Create<IRasterInfo3>(CLSID_RasterInfo);
  // The order sets the precedence: the first template with a known pixel type decides the type,
  // and the first with a band count decides the bands.
  for (const ComPtr<IRasterFunction>& given :
       {m_plan.templates.aggregation, m_plan.templates.item, m_plan.templates.processing}) {
    ComPtr<IRasterFunction> function;
    ComPtr<IRasterInfo3> info;
    // A copy is bound, so that the template itself stays as the caller gave it.
    if (!given || Failed(CopyFunction(given, function))) continue;
    // The result is ignored on purpose: binding without a usable collection may fail, and the
    // function is still asked for what it knows.
    function->Bind(binding.Typed<IRasterFunctionArguments>());
    if (type == rstUnknown) function->get_PixelType(&type);
    if (Failed(function->get_RasterInfo(&info)) || !info) continue;
    if (bands == 0) info->get_BandCount(&bands);
    // The processing template comes last in the chain, so its info serves as the base; type and
    // bands are overwritten after the loop.
    if (given == m_plan.templates.processing) binding.infoAfterFailure = info;
  }
  binding.infoAfterFailure->put_PixelType(type);
  binding.infoAfterFailure->put_BandCount(bands);
  SetErrorInfo(reasons);
}

HRESULT RasterCollectionFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(ReadTemplates(binding));
  // A definition only says which slices to combine, so it needs a template that combines them.
  if (Args::AggregationDefinition.IsGiven(binding) && !m_plan.templates.aggregation)
    return binding.Refuse(Args::AggregationFunction, E_INVALIDARG);
  const Variant given = Args::IsMultidimensional.Value(binding);
  // A first guess that must be made before opening, because it decides whether a single dated
  // image is opened as a series. If the argument is not given, it is decided again below, when the
  // slices and the catalog are known.
  m_source.isMultidimensional =
      IsEmpty(given) ? m_plan.templates.aggregation || Args::Variable.IsGiven(binding) : To<bool>(given);
  m_source.variable = Args::Variable(binding);
  if (const HRESULT result = OpenCollection(Args::RasterCollection.Value(binding), m_source); Failed(result)) {
    // The call is still refused afterwards; this only fills in `infoAfterFailure`.
    DescribeByTemplates(binding);
    return binding.Refuse(Args::RasterCollection, result);
  }
  RasterLogMessage("RasterCollectionFunction::Bind - has dataset");
  CollectionGrouping grouping;
  RETURN_IF_FAILED(FindGrouping(binding, m_plan.templates.aggregation, grouping));

  const auto givenSlices = ObjectOf<IMultidimensionalInfo>(Args::MultidimensionalInfo.Value(binding));
  const bool hasSlices = m_source.dataset->About().slices || givenSlices;
  if (hasSlices) RasterLogMessage("RasterCollectionFunction::Bind - has multidimensional info");
  // A catalog without slices becomes multidimensional only if something calls for it: a template
  // for items or aggregation, or a dimension that was given or found on opening.
  if (IsEmpty(given))
    m_source.isMultidimensional =
        hasSlices || (m_source.catalog && (m_plan.templates.aggregation || m_plan.templates.item ||
                                           Args::Dimensions.IsGiven(binding) || !m_source.dimensions.empty()));
  if (m_source.catalog) RETURN_IF_FAILED(SelectFromCatalog(binding));
  else RETURN_IF_FAILED(SelectVariable(binding));
  // Given slices fill a gap only: those of the dataset take precedence, and a filter rules them
  // out because they may describe items that it removes.
  if (givenSlices && !m_source.dataset->About().slices && !m_source.filter)
    RETURN_IF_FAILED(PutSlices(binding, givenSlices, m_source));
  // Comes after the selection, since the slices must follow from the items that are left. A
  // filtered catalog gets new slices even if the dataset has some.
  if (m_source.catalog && m_source.isMultidimensional && (m_source.filter || !m_source.dataset->About().slices))
    RETURN_IF_FAILED(MakeMultidimensional(binding, grouping, m_source));

  m_plan.pixelType = binding.PixelType();
  // A copy, so that the plan has a raster of its own that clipping can replace.
  m_plan.collection = m_source.dataset->FullRaster()->Copy();
  RasterLogMessage("RasterCollectionFunction::Bind - created full raster");
  RasterLogMessage(m_plan.collection->Slices() ? "RCF::Bind - Have slices" : "RCF::Bind - No slices");
  // Clipping replaces `m_plan.collection`, so the slices are read from it only afterwards.
  if (m_source.clipsToQueryGeometry) RETURN_IF_FAILED(ClipToQuery(binding));
  m_plan.inputSlices = m_plan.collection->Slices();
  if (m_source.isMultidimensional) RETURN_IF_FAILED(FindSlices(binding, grouping));
  if (m_source.catalog && !m_plan.outputCube) binding.WarnIfGiven(Args::Variable, u"the output has no slices.");
  // Items are joined if they are grouped by a field, or if a multidimensional catalog is
  // aggregated.
  if (m_source.catalog && m_plan.groups.empty() && !(m_source.isMultidimensional && m_plan.templates.aggregation))
    binding.WarnIfGiven(Args::FilterOptions, u"it only orders the items of a catalog that are joined into groups.");
  // With neither groups nor slices, the aggregation would have a single input. The two reasons
  // tell the user how to add dates in either case.
  if (m_plan.templates.aggregation && m_plan.groups.empty() && !m_plan.inputSlices)
    return binding.Refuse(
        Args::AggregationFunction, E_INVALIDARG,
        m_source.catalog
            ? u"The collection has no slices to aggregate. Set Dimensions to a column with their dates or numbers."
            : u"Its bands have no dates. Write each band to a file with its date in the name.");
  // Must be last, because it builds a real slice from the finished plan.
  RETURN_IF_FAILED(DescribeFullestSlice(binding));
  RasterLogMessage("RCF::Bind - successful");
  return S_OK;
}

HRESULT RasterCollectionFunction::SelectFromCatalog(const Binding& binding) {
  const CollectionMemory& memory = binding.FunctionAs<CollectionMemory>();
  // A given argument replaces the dimension that opening has found, like StdTime for dated images.
  if (Args::Dimensions.IsGiven(binding)) m_source.dimensions = Args::Dimensions(binding);
  // The query sets the filter that SelectItems then writes into the mosaic, so the two cannot
  // change places.
  RETURN_IF_FAILED(QueryCollection(binding, memory.whereClause, m_source));
  RETURN_IF_FAILED(binding.Check(Args::RasterCollection, SelectItems(memory.mosaicOperation, m_source)));
  if (m_source.isMultidimensional) {  // scale and offset are applied to files with slices, too
    ComPtr<Raster> values = m_source.dataset->FullRaster();
    RETURN_IF_FAILED(binding.Check(Args::RasterCollection, UnpackRaster(values)));
    m_source.dataset = values->view.Dataset();
  }
  // The catalog still lists all items, while the mosaic shows only the selected ones. Whoever
  // queries the catalog later must pass the filter.
  m_plan.catalog = m_source.catalog;
  m_plan.itemMosaic = m_source.dataset;
  return S_OK;
}

// A file with slices has no items to select, but may have several variables.
HRESULT RasterCollectionFunction::SelectVariable(const Binding& binding) {
  const ArgumentRow* const catalogArguments[] = {&Args::WhereClause, &Args::QueryGeometry, &Args::Dimensions,
                                                 &Args::FilterOptions};
  // These arguments have no effect on a file, so they cause warnings and not a failure.
  for (const ArgumentRow* argument : catalogArguments) binding.WarnIfGiven(*argument, u"it is only for catalogs.");
  const String name = Args::Variable(binding);
  // Without a name, all variables are kept. Without slices, there is nothing to choose from.
  if (name.empty() || !m_source.dataset->About().slices) return S_OK;
  const CubeInfo& cube = m_source.dataset->About().slices->cube;
  // Checked before the filter is built, so that the message can list the names that exist.
  if (!cube.Find(name))
    return binding.Refuse(
        Args::Variable, E_INVALIDARG,
        FormatString(u"There is no variable %s, but %s.", name, Join(cube.variables, u", ", &CubeVariable::name)));
  const String filter = FormatString(uR"([{"variable": "%s"}])", name);
  ComPtr<Raster> selected;
  RETURN_IF_FAILED(binding.Check(
      Args::Variable, ApplyFunction({u"MultidimensionalFilterFunction",
                                     {{u"Raster", m_source.dataset->FullRaster()}, {u"Filter", Variant(filter)}}},
                                    selected)));
  m_source.dataset = selected->view.Dataset();
  return S_OK;
}

HRESULT RasterCollectionFunction::ClipToQuery(const Binding& binding) {
  RasterLogMessage("RCF::Bind - apply clipping with query geometry");
  const FunctionCall clip{u"ClipFunction",
                          {{u"Raster", m_plan.collection},
                           {u"ClippingGeometry", Variant(m_source.queryGeometry)},
                           {u"ClippingType", toviClippingOutside}}};
  // The call already holds the input, so the same member can receive the clipped raster.
  RETURN_IF_FAILED(binding.Check(Args::QueryGeometry, ApplyFunction(clip, m_plan.collection)));
  RasterLogMessage("RCF::Bind - done (apply clipping with query geometry)");
  return S_OK;
}

// All slices get the bands and the pixel type of the slice that joins the most rasters, because its sums are the
// largest.
HRESULT RasterCollectionFunction::DescribeFullestSlice(Binding& binding) {
  ComPtr<Raster> fullest;
  const std::int32_t slice = SliceWithMostRasters(m_plan);
  // Also sets `m_mostRastersInSlice`, on which the size of the cache and the tiling in Read
  // depend.
  RETURN_IF_FAILED(MakeSlice(m_plan, slice, binding.Typed<IRasterFunctionArguments>(), fullest, m_mostRastersInSlice));
  constexpr std::int32_t mostRasters = 10000, fewestChains = 16;  // limits for all cached chains together
  // Chains that join many rasters cost more, so fewer are kept: with 50 rasters in the fullest
  // slice 10000 / 50 = 200 chains, with 5000 not 2 but the minimum of 16. The inner maximum avoids
  // a division by zero.
  m_chains = Chains(static_cast<std::size_t>(std::max(mostRasters / std::max(m_mostRastersInSlice, 1), fewestChains)));
  // The cache was just replaced, so the slice goes in afterwards; its first read then needs no
  // second build.
  m_chains.Put(slice, fullest);
  Input input;
  RETURN_IF_FAILED(binding.Open(Args::RasterCollection, Variant(static_cast<IRaster*>(fullest)), input));
  const auto slices = m_plan.outputCube ? Make<MultidimensionalInfo>(*m_plan.outputCube) : nullptr;
  // Only aggregation joins slices. Without it, the attributes still hold.
  if (slices && m_plan.inputSlices && m_plan.templates.aggregation)
    StateCellMethods(m_plan.inputSlices->cube, StatisticOf(m_plan.templates.Last()), slices->cube.variables);
  RETURN_IF_FAILED(binding.Describe(input, {.values = ResultValues::SomeFromInput,
                                            .cells = Cells::OfReaderOnAnyMap,
                                            .slices = slices,
                                            .onlyRequestedBands = true}));
  binding.CopyVariableAttributes(input);
  for (std::size_t i = 0; i < binding.Variables().size(); ++i) {
    OwnProperties& properties = binding.Variables()[i].properties;
    // A unit that is already stated is kept, and saves building a slice.
    if (!properties.Text(c_name_MdInfo_Variable_Unit).empty()) continue;
    // The templates may have changed the variable's unit, which is read from one of its slices.
    const auto firstSlice = std::ranges::find(m_plan.outputSlices, i, &Slice::variable);
    // The first test guards the second: without output slices the search gives the end, and
    // `slice` is not used as an index.
    const bool isInFullest =
        firstSlice == m_plan.outputSlices.end() || m_plan.outputSlices[static_cast<std::size_t>(slice)].variable == i;
    ComPtr<Raster> raster = fullest;
    std::int32_t count = 0;
    // A variable outside the fullest slice needs a slice of its own to be built. If that fails,
    // its unit stays unknown, which is no reason to refuse the collection.
    if (!isInFullest && Failed(MakeSlice(m_plan, static_cast<std::int32_t>(firstSlice - m_plan.outputSlices.begin()),
                                         binding.Typed<IRasterFunctionArguments>(), raster, count)))
      ClearErrors();
    else if (const String unit = raster->FactsOf(0).unit; !unit.empty())
      properties.Put(c_name_MdInfo_Variable_Unit, Variant(unit));
  }
  if (!Args::CopyAttributeTable(binding)) RETURN_IF_FAILED(binding.info->put_AttributeTable(nullptr));
  return PutExtentOfItems(binding);
}

// The output keeps the result's cell size, but has the extent of the selected items.
HRESULT RasterCollectionFunction::PutExtentOfItems(Binding& binding) const {
  WKSEnvelope extent = m_source.extentOfItems;
  // Without a filter there is no extent of items, and the output keeps the one it was described
  // with.
  if (extent.IsEmpty()) return S_OK;
  ComPtr<IPnt> size;
  RETURN_IF_FAILED(binding.info->get_CellSize(&size));
  const NumberPair cell = CoordsOf(size);
  if (!m_source.queriedExtent.IsEmpty()) extent = AlignToCells(extent, m_source.queriedExtent, cell);
  constexpr double rounding = 0.8;  // a remainder of a fifth of a cell adds a column or row
  // A width of 10.3 cells gives trunc(11.1) = 11 columns, and 10.1 cells give trunc(10.9) = 10, so
  // small rounding errors add no column.
  const double columns = std::trunc(extent.Width() / cell.x + rounding),
               rows = std::trunc(extent.Height() / cell.y + rounding);
  // Written as a negation so that NaN, for which every comparison is false, is refused, too.
  if (!(columns >= 2 && rows >= 2))
    return binding.Refuse(Args::RasterCollection, E_FAIL, u"The selected items cover less than two cells.");
  ComPtr<ISpatialReference> reference;
  binding.info->get_SpatialReference(&reference);
  // The upper left corner is fixed, and right and bottom are derived from the counts, so that the
  // extent is a whole number of cells.
  extent = {extent.xmin, extent.ymax - rows * cell.y, extent.xmin + columns * cell.x, extent.ymax};
  return binding.info->put_Extent(MakeEnvelope(extent, reference));
}

HRESULT RasterCollectionFunction::MakeGroups(const Binding& binding, const String& field, const CubeInfo* itemSlices) {
  // The filter is passed because the catalog itself is not restricted. A failure is reported as a
  // wrong field name.
  if (const HRESULT result = GroupItems(*m_source.catalog, m_source.filter, field, m_plan.groups); Failed(result))
    return binding.Refuse(Args::AggregationFunction, result, u"Invalid group field name: " + field);
  // The groups have one variable: the first one of the item slices or, without slices, the one
  // that was asked for.
  const String variable = itemSlices ? itemSlices->variables.front().name : m_source.variable;
  m_plan.outputCube = std::make_shared<const CubeInfo>(DescribeGroups(m_plan.groups, variable, field));
  return S_OK;
}

// Fills in `outputCube` and `outputSlices`. Grouping by a field comes first, then aggregation by a
// definition; otherwise the slices that the item template gives are passed on. Without any slices,
// both stay empty and the output is a plain raster.
HRESULT RasterCollectionFunction::FindSlices(const Binding& binding, const CollectionGrouping& grouping) {
  ComPtr<Raster> mapped = m_plan.collection;
  std::optional<std::int64_t> farthestReference;  // 1 if the item template refers to "@-1", the slice before
  if (m_plan.templates.item) {
    RasterLogMessage("RCF::Bind - apply item function...");
    if (const HRESULT result =
            ApplyItemTemplateToAll(m_plan, binding.Typed<IRasterFunctionArguments>(), mapped, farthestReference);
        Failed(result)) {
      RasterLogMessage("RCF::Bind - Failed to apply item function");
      return binding.Refuse(Args::ItemFunction, result);
    }
    RasterLogMessage("RCF::Bind - done (apply item function...), output dataset band count: " +
                     std::to_string(mapped->BandCount()));
  }
  const ComPtr<MultidimensionalInfo>& sources = m_plan.inputSlices;
  ComPtr<MultidimensionalInfo> info = mapped->Slices();
  // An item template that joins its inputs, like a search for the maximum, is applied slice by slice.
  const bool isJoined =
      farthestReference && sources && (!info || info->cube.SliceCount() != sources->cube.SliceCount());
  // The output then has the slices of the collection, and `afterItemTemplate` stays unset, since
  // the template's result for all slices at once is of no use.
  if (isJoined) info = sources;
  else m_plan.afterItemTemplate = mapped;
  if (isJoined && m_plan.templates.aggregation)
    return binding.Refuse(
        Args::ItemFunction, E_INVALIDARG,
        u"It names slices by their distance, like \"@-1\", but AggregationFunction combines several slices. Apply it "
        u"in a RasterCollection of its own first, and use that as the RasterCollection here.");
  // A positive distance needs an order of slices. Groups by a field have none, so only "@0" has a
  // meaning there.
  if (farthestReference.value_or(0) > 0 && m_source.catalog && !grouping.field.empty())
    return binding.Refuse(Args::ItemFunction, E_INVALIDARG,
                          u"Items that are grouped by a field have none before or after them. \"@0\" is the item.");
  const auto hasOneSlice = [](const CubeVariable& variable) { return variable.SliceCount() < 2; };
  if (farthestReference.value_or(0) > 0 && sources && std::ranges::all_of(sources->cube.variables, hasOneSlice))
    binding.Warn(u"No variable has several slices, so \"@-1\" and \"@1\" are the slice itself.");
  // Looks for items that share a slice. A mosaic exists only for catalogs, which makes the access
  // to the catalog valid; one that has slices itself is left out, as are groups by a field.
  if (info && sources && grouping.field.empty() && m_plan.itemMosaic && !m_plan.itemMosaic->About().slices)
    RETURN_IF_FAILED(m_plan.overlappingImages.Find(*m_source.catalog, m_source.filter, sources->cube));
  const std::int64_t hidden = m_plan.overlappingImages.CountHiddenImages();
  // Tested before the absence of slices, because groups need only items and a field.
  if (!grouping.field.empty() && m_source.catalog) {
    RETURN_IF_FAILED(MakeGroups(binding, grouping.field, info ? &info->cube : nullptr));
  } else if (!info) {
    return S_OK;
  } else if (grouping.definition) {
    Aggregation settings = ValuesOf(grouping.definition);
    // The user may name a dimension by its old name, so the renamed ones are passed along.
    settings.dimension = AggregatedDimension(info->cube, settings, m_source.newDimensionNames);
    settings.isSum = StatisticOf(m_plan.templates.aggregation) == u"sum";
    CubeInfo aggregated;
    String warning;
    if (const HRESULT result = Aggregate(info->cube, settings, aggregated, &warning); Failed(result)) {
      // The more specific explanation wins: first a dimension that does not exist, then the rule
      // for recurring times.
      String reason = NoSuchDimension(info->cube, settings.dimension);
      if (reason.empty() && MakesSeasons(settings))
        reason =
            u"\"maximum\": 0 without a minimum combines recurring times: hours of the day, days or months of the year. "
            u"For values up to 0, set \"minimum\", too.";
      return binding.Refuse(Args::AggregationDefinition, result, reason);
    }
    // A minimum of 5 with a maximum of 0 lands here: 0 asks for recurring times, which leaves no
    // room for a lower limit.
    if (settings.interval > 0 && settings.minimum > settings.maximum)
      return binding.Refuse(Args::AggregationDefinition, E_INVALIDARG,
                            u"The maximum lies before the minimum. \"maximum\": 0 combines recurring times, like "
                            u"months of all years, and allows no minimum.");
    binding.Warn(warning);
    m_plan.outputCube = std::make_shared<const CubeInfo>(std::move(aggregated));
  } else {
    m_plan.outputCube = std::make_shared<const CubeInfo>(info->cube);
    // Only this branch warns, because here nothing combines the images that lie in one slice.
    if (hidden > 0)
      binding.Warn(FormatString(
          u"%lld images lie under others of the same slice, and are hidden. Combine them with AggregationFunction.",
          hidden));
  }
  // The empty request matches every slice. The position in this list is the slice number that
  // FindSlice returns and GetChain uses as its key.
  m_plan.outputSlices = MatchSlices(*m_plan.outputCube, {}).Slices();
  return m_plan.outputSlices.empty()
             ? binding.Refuse(Args::RasterCollection, E_INVALIDARG, u"The collection has no slices.")
             : S_OK;
}

// ---- Read

// Returns the first slice that the reader requests; noSlice if there is none.
std::int32_t RasterCollectionFunction::FindSlice(const SliceDefinition& requested) const {
  // One match is enough, since a read returns one slice even if the request fits several.
  const std::vector<Slice> selected = MatchSlices(*m_plan.outputCube, requested).Slices(/*limit=*/1);
  if (selected.empty()) return noSlice;
  const auto isSame = [&](const Slice& slice) {
    return slice.variable == selected[0].variable && slice.index == selected[0].index;
  };
  // The match is looked up again by variable and index, because the caller needs its position
  // among all output slices.
  return static_cast<std::int32_t>(std::ranges::find_if(m_plan.outputSlices, isSame) - m_plan.outputSlices.begin());
}

HRESULT RasterCollectionFunction::GetChain(std::int32_t slice, ComPtr<Raster>& out) const {
  // Held while a slice is built, too, so that threads that ask for the same slice do not build it
  // twice. Others wait meanwhile.
  const std::lock_guard lock(m_mutex);
  if (const ComPtr<Raster>* const known = m_chains.Find(slice)) {
    // The pointer leads into the cache, where a later Put may displace the entry, so the reference
    // is taken under the lock.
    out = *known;
    return S_OK;
  }
  std::int32_t count = 0;
  // A failed slice is not cached, and the next read tries again.
  RETURN_IF_FAILED(MakeSlice(m_plan, slice, /*arguments=*/nullptr, out, count));
  m_chains.Put(slice, out);
  return S_OK;
}

HRESULT RasterCollectionFunction::Read(const Request& request, PixelBlock& out) const {
  std::int32_t slice = noSlice;
  if (m_plan.outputCube) {
    slice = FindSlice(request.reader ? request.reader->view.slices : SliceDefinition());
    // A request outside the collection is no error: the reader gets a cleared block. Without an
    // output cube, noSlice is instead the key of the only chain.
    if (slice == noSlice) {
      out.Clear();
      return S_OK;
    }
  }
  Input input;
  RETURN_IF_FAILED(GetChain(slice, input.raster));
  input.argument = Args::RasterCollection;
  input.UseOwnSettings({.options = usualReadOptions | ReadPixelType, .onlyRequestedBands = true});
  constexpr std::int32_t manyRasters = 200;
  // Few rasters are read at once; beyond the limit, ReadTiles weighs the size of the block.
  return m_mostRastersInSlice > manyRasters ? ReadTiles(input, request, out) : input.Read(request, out);
}

// Splits large blocks, because all rasters of the slice are read for each block.
HRESULT RasterCollectionFunction::ReadTiles(const Input& input, const Request& request, PixelBlock& out) const {
  constexpr std::int64_t most = std::numeric_limits<std::int32_t>::max();
  // Estimates the bytes per output pixel as if half of the fullest slice's rasters contributed: 3
  // bands of 4 bytes and 1000 rasters give 6000. The first factor is widened so that the product
  // is computed in 64 bits.
  const std::int64_t costPerPixel = std::int64_t{out.Bands()} * out.BytesPerPixel() * m_mostRastersInSlice / 2;
  // An empty block is sorted out first, because the width and height are divisors. Dividing the
  // limit instead of multiplying the cost avoids an overflow.
  if (out.Count() < 1 || costPerPixel <= most / out.Width() / out.Height()) return input.Read(request, out);
  constexpr std::int32_t largestSide = 512, mostHalvings = 4;
  std::int32_t width = std::min(out.Width(), largestSide), height = std::min(out.Height(), largestSide);
  // Starts at 512 by 512, where the limit allows 8191 bytes per pixel. A cost of 6000 needs no
  // halving; 24000 needs one, since 256 by 256 allows 32767. After four halvings, at 32, the tiles
  // are used even if they exceed the limit, because ever smaller ones would mean too many reads.
  for (int i = 0; i < mostHalvings && most / width / height < costPerPixel && width > 1 && height > 1; ++i) {
    width /= 2;
    height /= 2;
  }
  return ReadInParts(request, out, {width, height},
                     [&](const Request& part, PixelBlock& tile) { return input.Read(part, tile); });
}

}  // namespace tovi
