// Maps, aggregates and processes the rasters of a collection. Each slice of the output is a chain of up to three
// templates: one for the collection, one for the list of rasters that a slice joins, and one for the result.
#include <algorithm>
#include <list>

#include "functions/mosaic/AppliedTemplate.h"
#include "functions/mosaic/CollectionSlices.h"
#include "module/ObjectMap.h"
#include "platform/host/rasters/GeometryClipFilter.h"
#include "platform/pelmora/catalogs/SimpleCollectionFunction.h"
#include "platform/pelmora/function/AggregationFunction.h"
#include "platform/pelmora/function/FunctionCall.h"
#include "platform/pelmora/function/Parts.h"
#include "platform/pelmora/function/RasterLog.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

using Args = RasterCollectionFunctionArguments;

// Turns a raster collection into one output raster whose slices are built on demand. Bind opens
// the collection, selects the items of a catalog, works out the output's slices or groups, and
// builds the chain of the first slice, from which the output is described. Read finds the slice
// that a request asks for, takes its chain from a small cache or builds it with the same
// MakeSlice, and reads the block through it. What Bind stores stays unchanged during reads, except
// the cache, which a mutex guards. The object at the end keeps the templates between binds and
// saves them.
Variant ValueOf(const ComPtr<Raster>& raster) { return Variant(static_cast<IRaster*>(raster)); }

// The raster that stands for one slice, whichever its reader asks for.
ComPtr<Raster> FixSlice(const Raster& raster, const CubeInfo& cube, const Slice& slice) {
  const ComPtr<Raster> fixed = raster.Copy();
  // Set on a copy, since the raster passed in is shared by the other slices and must keep its own
  // view.
  fixed->view.slices = {.entries = cube.DefinitionOf(slice).entries};
  fixed->view.slicesAreFixed = true;
  return fixed;
}

// Each of the three may be null, and MakeSlice then skips that step. The order of application is
// item, aggregation, processing.
struct CollectionTemplates {
  ComPtr<IRasterFunction> item, aggregation, processing;
};

// What the host puts on the function, and what is saved with it.
struct CollectionMemory {
  // Bind reaches this part of the object through `binding.Owner`. Its templates only fill in for
  // those that the arguments lack.
  virtual ~CollectionMemory() = default;
  CollectionTemplates templates;
  String definition;  // a where clause
  Variant mosaicOperation;
};

// The bound state of the function. Bind fills the members and Read is const, so a new template or
// definition takes effect with the next Bind.
class RasterCollectionFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

  const CollectionTemplates& Templates() const { return m_templates; }
  const CollectionSource& Source() const { return m_source; }
  std::int32_t RasterCount() const { return m_rasterCount; }

 private:
  // Has three uses: MakeSlice takes it for the whole collection, FindSlice returns it when nothing
  // matches, and Apply, given a negative slice, resolves no slice references.
  static constexpr std::int32_t noSlice = -1;
  using Chains = std::list<std::pair<std::int32_t, ComPtr<Raster>>>;

  HRESULT TakeTemplates(const Binding& binding);
  void DescribeByTemplates(Binding& binding) const;
  HRESULT FindSlices(const Binding& binding, const CollectionGrouping& grouping);
  HRESULT MakeGroups(const Binding& binding, const String& field, const CubeInfo* ofItems);
  HRESULT PlaceOutput(Binding& binding) const;

  // The raster that shows a slice of the output, or with noSlice the whole collection.
  HRESULT MakeSlice(std::int32_t slice, IUnknown* arguments, ComPtr<Raster>& out, std::int32_t& rasterCount) const;
  HRESULT SliceAt(std::int32_t slice, ComPtr<Raster>& out) const;
  HRESULT ListRasters(std::int32_t slice, IUnknown* arguments, const Raster& shown, ComPtr<IArray>& out) const;
  HRESULT Apply(IRasterFunction* function, const char16_t* argument, const Variant& value, std::int32_t slice,
                IUnknown* arguments, ComPtr<Raster>& out) const;
  HRESULT ResolveReference(std::int32_t slice, Variant& text) const;
  ComPtr<Raster> ShowSlice(std::int32_t slice) const;
  std::int32_t FindSlice(const SliceDefinition& asked) const;
  HRESULT ReadTiles(const Input& input, const Request& request, PixelBlock& out) const;

  CollectionTemplates m_templates;
  CollectionSource m_source;
  // Kept apart from `m_full` because a grouped output picks its rasters from here by item
  // identifier, not by slice. Stays null when the collection is not a catalog.
  ComPtr<BasicRasterDataset> m_items;        // the mosaic of a catalog's selected items
  // Every chain of an ungrouped output starts from a copy of this raster, after any clipping with
  // the query geometry.
  ComPtr<Raster> m_full;                     // the same, or another collection, with its slices
  std::shared_ptr<const CubeInfo> m_output;  // null for an output without slices
  // A slice number is a position in this list; the cache, ShowSlice and Read all use it in that
  // sense.
  std::vector<Slice> m_slices;               // of the output
  // Indexed with the same slice number as `m_slices`, so both must keep the same order. Being
  // empty is also the sign that items are not grouped.
  std::vector<ItemGroup> m_groups;           // a slice each, when items are grouped
  // Stays 0 without an aggregation function. Read uses it as the measure for all slices when it
  // decides whether to split a block.
  std::int32_t m_rasterCount = 0;            // that the first slice joins

  // Chains that were built last, since a reader asks for many blocks of one slice.
  static constexpr std::size_t mostChains = 16;
  // Mutable, as is the list, because SliceAt is called from the const Read and still reorders and
  // extends the cache.
  mutable std::mutex m_mutex;
  mutable Chains m_chains;
};

// ---- Bind

// Those of the arguments count. The arguments get what they lack, so that whoever asks them knows all.
HRESULT RasterCollectionFunction::TakeTemplates(const Binding& binding) {
  const auto typed = binding.Typed<IRasterCollectionFunctionArguments>();
  const CollectionTemplates& own = binding.Owner<CollectionMemory>().templates;
  const auto check = [&](const Argument<Variant>& argument, HRESULT result, const ComPtr<IRasterFunction>& function) {
    // A getter that succeeds with a null function is fine for an omitted argument, but an argument
    // that was given and yields no function is refused.
    if (Succeeded(result) && !function && argument.IsGiven(binding.arguments)) result = E_INVALIDARG;
    return Failed(result) ? binding.Refuse(argument, result) : S_OK;
  };
  RasterLogMessage("RasterCollectionFunction::Bind - read collection arguments");
  const HRESULT item = typed->get_ItemFunction(&m_templates.item);
  RETURN_IF_FAILED(check(Args::ItemFunction, item, m_templates.item));
  RasterLogMessage(m_templates.item ? "RasterCollectionFunction::Bind - Got item function from arguments"
                                    : "RasterCollectionFunction::Bind - No item function from arguments");
  const HRESULT aggregation = typed->get_AggregationFunction(&m_templates.aggregation);
  RETURN_IF_FAILED(check(Args::AggregationFunction, aggregation, m_templates.aggregation));
  const HRESULT processing = typed->get_ProcessingFunction(&m_templates.processing);
  RETURN_IF_FAILED(check(Args::ProcessingFunction, processing, m_templates.processing));
  // The assignment inside the call fills both places at once: `m_templates` for this bind, and the
  // arguments for whoever asks them later.
  if (!m_templates.item && own.item) typed->put_ItemFunction(m_templates.item = own.item);
  if (!m_templates.aggregation && own.aggregation)
    typed->put_AggregationFunction(m_templates.aggregation = own.aggregation);
  if (!m_templates.processing && own.processing) typed->put_ProcessingFunction(m_templates.processing = own.processing);
  RasterLogMessage("RasterCollectionFunction::Bind - done (read collection arguments)");
  return S_OK;
}

// A host shows what is known of a collection that does not open: the type and the bands of its templates' output.
void RasterCollectionFunction::DescribeByTemplates(Binding& binding) const {
  ComPtr<IErrorInfo> reasons;  // of the collection's failure
  // Takes the error off the thread, since the calls below may set errors of their own. It is put
  // back at the end, so the caller still sees why the collection did not open.
  GetErrorInfo(&reasons);
  rstPixelType type = rstUnknown;
  std::int32_t bands = 0;
  // The qualified call runs the base version and not the override of RasterCollectionObject, which
  // would ask the processing function. That one has its turn in the loop.
  binding.Owner<BasicFunction>().BasicFunction::get_PixelType(&type);
  binding.infoAfterFailure = Create<IRasterInfo3>(CLSID_RasterInfo);
  // The order decides: the first function that knows a pixel type or a band count other than 0
  // settles it. The processing function comes last, but its whole info replaces the blank one.
  for (const ComPtr<IRasterFunction>& given : {m_templates.aggregation, m_templates.item, m_templates.processing}) {
    ComPtr<IRasterFunction> function;
    ComPtr<IRasterInfo3> info;
    // Binds a copy, so that the template itself is not bound to the arguments of a collection that
    // failed to open.
    if (!given || Failed(CopyFunction(given, function))) continue;
    // The result is not checked, because a function that fails to bind may still tell its type or
    // its info.
    function->Bind(binding.Typed<IRasterFunctionArguments>());
    if (type == rstUnknown) function->get_PixelType(&type);
    if (Failed(function->get_RasterInfo(&info)) || !info) continue;
    if (bands == 0) info->get_BandCount(&bands);
    if (given == m_templates.processing) binding.infoAfterFailure = info;
  }
  binding.infoAfterFailure->put_PixelType(type);
  binding.infoAfterFailure->put_BandCount(bands);
  SetErrorInfo(reasons);
}

// The order matters: the templates come first, as both the grouping and the description after a
// failure need them. The slices must be known before the first chain is built, and the chain
// before the output is described.
HRESULT RasterCollectionFunction::Bind(Binding& binding) {
  const BasicFunctionArguments& arguments = binding.arguments;
  RETURN_IF_FAILED(TakeTemplates(binding));
  if (const HRESULT result = OpenCollection(Args::RasterCollection.Value(arguments), m_source); Failed(result)) {
    DescribeByTemplates(binding);
    return binding.Refuse(Args::RasterCollection, result);
  }
  RasterLogMessage("RasterCollectionFunction::Bind - has dataset");
  CollectionGrouping grouping;
  RETURN_IF_FAILED(FindGrouping(binding, m_templates.aggregation, grouping));

  const auto givenSlices = ObjectOf<IMultidimensionalInfo>(Args::MultidimensionalInfo.Value(arguments));
  const bool hasSlices = m_source.dataset->About().slices || givenSlices;
  if (hasSlices) RasterLogMessage("RasterCollectionFunction::Bind - has multidimensional info");
  const Variant given = Args::IsMultidimensional.Value(arguments);
  // An explicit argument wins. Otherwise only a catalog counts as multidimensional, and only with
  // slices, an aggregation or an item function. A raster with slices but without the argument
  // therefore gives an output without slices.
  m_source.isMultidimensional = !IsEmpty(given)
                                    ? To<bool>(given)
                                    : m_source.catalog && (hasSlices || m_templates.aggregation || m_templates.item);
  if (m_source.catalog) {
    m_source.variable = Args::Variable(arguments);
    m_source.dimensions = Args::Dimensions(arguments);
    // The query has to be set up before SelectItems, which works on the source that it leaves
    // behind.
    RETURN_IF_FAILED(QueryCollection(binding, binding.Owner<CollectionMemory>().definition, m_source));
    if (const HRESULT result = SelectItems(binding.Owner<CollectionMemory>().mosaicOperation, m_source); Failed(result))
      return binding.Refuse(Args::RasterCollection, result);
    // Taken before slices are put on the source below, so that grouped items are picked from the
    // plain mosaic.
    m_items = m_source.dataset;
  }
  // Slices from the arguments do not replace those that the dataset brings along, and are not put
  // on a source with a filter.
  if (givenSlices && !m_source.dataset->About().slices && !m_source.filter)
    RETURN_IF_FAILED(PutSlices(binding, givenSlices, m_source));
  if (m_source.catalog) {
    if (m_source.isMultidimensional && (m_source.filter || !m_source.dataset->About().slices))
      RETURN_IF_FAILED(MakeMultidimensional(binding, grouping, m_source));
  }

  // A copy, because views are changed per slice and the dataset's own raster should not be.
  m_full = m_source.dataset->FullRaster()->Copy();
  RasterLogMessage("RasterCollectionFunction::Bind - created full raster");
  RasterLogMessage(m_full->Slices() ? "RCF::Bind - Have slices" : "RCF::Bind - No slices");
  if (m_source.isClipped) {
    RasterLogMessage("RCF::Bind - apply clipping with query geometry");
    // Done before FindSlices, so the item function already sees the clipped raster. The result
    // takes the place of `m_full`, which is input and output of this call.
    if (const HRESULT result = ApplyFunction({u"ClipFunction",
                                              {{u"Raster", m_full},
                                               {u"ClippingGeometry", Variant(m_source.queryGeometry)},
                                               {u"ClippingType", toviClippingOutside}}},
                                             m_full);
        Failed(result))
      return binding.Refuse(Args::QueryGeometry, result);
    RasterLogMessage("RCF::Bind - done (apply clipping with query geometry)");
  }
  if (m_source.isMultidimensional) RETURN_IF_FAILED(FindSlices(binding, grouping));
  // Without groups or slices ListRasters would have nothing to list. Refusing here names the
  // argument at fault and gives a reason.
  if (m_templates.aggregation && m_groups.empty() && !m_full->Slices())
    return binding.Refuse(Args::AggregationFunction, E_INVALIDARG, u"The collection has no slices to aggregate.");

  ComPtr<Raster> first;
  const std::int32_t firstSlice = m_output ? 0 : noSlice;
  // Passing arguments tells MakeSlice that it runs within Bind. The count it returns is that of
  // the first slice.
  RETURN_IF_FAILED(MakeSlice(firstSlice, binding.Typed<IRasterFunctionArguments>(), first, m_rasterCount));
  // Cached under the key that Read will use, 0 or noSlice, so the first block of this slice needs
  // no second chain.
  m_chains.emplace_front(firstSlice, first);
  Input shown;
  // The output is described by the first slice alone; the pixel type, bands and cells found here
  // hold for the other slices too.
  RETURN_IF_FAILED(binding.Open(Args::RasterCollection, ValueOf(first), shown));
  RETURN_IF_FAILED(binding.Describe(shown, {.computesOnAnyGrid = true, .picksBands = true}));
  // Describes the slices of the output, which may differ from those of the collection after
  // grouping or aggregation. Null when the output has none.
  RETURN_IF_FAILED(binding.info->put_MdInfo(m_output ? Make<MultidimensionalInfo>(*m_output)->Identity() : nullptr));
  if (!Args::CopyAttributeTable(arguments)) RETURN_IF_FAILED(binding.info->put_AttributeTable(nullptr));
  RETURN_IF_FAILED(PlaceOutput(binding));
  RasterLogMessage("RCF::Bind - successful");
  return S_OK;
}

// The cells stay those of the result; the extent is that of the selected items.
HRESULT RasterCollectionFunction::PlaceOutput(Binding& binding) const {
  WKSEnvelope extent = m_source.extent;
  if (extent.IsEmpty()) return S_OK;
  ComPtr<IPnt> size;
  RETURN_IF_FAILED(binding.info->get_CellSize(&size));
  const PointPair cell = CoordsOf(size);
  // Adding 0.8 before truncating rounds up unless the last cell is covered by less than a fifth:
  // 10.1 cells give 10, 10.3 give 11.
  const double columns = std::trunc(extent.Width() / cell.x + 0.8), rows = std::trunc(extent.Height() / cell.y + 0.8);
  // Written as a negation so that NaN, as from 0 / 0, is refused as well.
  if (!(columns >= 2 && rows >= 2))
    return binding.Refuse(Args::RasterCollection, E_FAIL, u"The selected items cover less than two cells.");
  ComPtr<ISpatialReference> reference;
  binding.info->get_SpatialReference(&reference);
  // The upper left corner stays, and the right and bottom edges move to whole cells. With cells of
  // 10 and a width of 103, 11 columns result and the extent becomes 110 wide.
  extent = {extent.xmin, extent.ymax - rows * cell.y, extent.xmin + columns * cell.x, extent.ymax};
  return binding.info->put_Extent(MakeEnvelope(extent, reference));
}

// Fills `m_groups` and `m_output` together. `ofItems` is null when the mapped raster has no
// slices, and the variable is then the one from the arguments; otherwise it must hold at least one
// variable.
HRESULT RasterCollectionFunction::MakeGroups(const Binding& binding, const String& field, const CubeInfo* ofItems) {
  if (const HRESULT result = GroupItems(*m_source.catalog, m_source.filter, field, m_groups); Failed(result))
    return binding.Refuse(Args::AggregationFunction, result, u"Invalid group field name: " + field);
  const String variable = ofItems ? ofItems->variables.front().name : m_source.variable;
  m_output = std::make_shared<const CubeInfo>(DescribeGroups(m_groups, variable, field));
  return S_OK;
}

HRESULT RasterCollectionFunction::FindSlices(const Binding& binding, const CollectionGrouping& grouping) {
  // Used here just to learn the slices after the item function, which may change them. The chains
  // apply that function again for themselves.
  ComPtr<Raster> mapped = m_full;
  if (m_templates.item) {
    RasterLogMessage("RCF::Bind - apply item function...");
    // Slice 0 stands in for all, so that slice references in the template can be resolved.
    if (const HRESULT result =
            Apply(m_templates.item, u"Raster", ValueOf(m_full), 0, binding.Typed<IRasterFunctionArguments>(), mapped);
        Failed(result)) {
      RasterLogMessage("RCF::Bind - Failed to apply item function");
      return binding.Refuse(Args::ItemFunction, result);
    }
    RasterLogMessage("RCF::Bind - done (apply item function...), output dataset band count: " +
                     std::to_string(mapped->BandCount()));
  }
  const ComPtr<MultidimensionalInfo> info = mapped->Slices();
  // A group field goes before an aggregation definition, but only a catalog can be grouped by it.
  // The cases below need slices in the mapped raster.
  if (!grouping.field.empty() && m_source.catalog) {
    RETURN_IF_FAILED(MakeGroups(binding, grouping.field, info ? &info->cube : nullptr));
  } else if (!info) {
    // Leaves `m_output` null, which makes Bind and Read work with the whole collection as a single
    // raster.
    return S_OK;
  } else if (grouping.definition) {
    Aggregation how = ValuesOf(grouping.definition);
    // Settled before Aggregate, because the definition need not name the dimension in the form
    // that the cube uses.
    how.dimension = AggregatedDimension(info->cube, how, m_source.dimensionNames);
    CubeInfo aggregated;
    if (const HRESULT result = Aggregate(info->cube, how, aggregated); Failed(result))
      return binding.Refuse(Args::AggregationDefinition, result);
    m_output = std::make_shared<const CubeInfo>(std::move(aggregated));
  } else {
    m_output = std::make_shared<const CubeInfo>(info->cube);
  }
  // The empty definition restricts nothing, so this lists all slices of the output. An empty list
  // is refused, since Bind goes on to build slice 0.
  m_slices = MatchSlices(*m_output, {}).Slices();
  return m_slices.empty() ? binding.Refuse(Args::RasterCollection, E_INVALIDARG, u"The collection has no slices.")
                          : S_OK;
}

// ---- the chain of one slice

ComPtr<Raster> RasterCollectionFunction::ShowSlice(std::int32_t slice) const {
  const ComPtr<Raster> shown = m_full->Copy();
  // Grouped items are chosen later by identifier, so their collection is left whole. Otherwise the
  // view is narrowed to the output slice, and what remains in it is what ListRasters lists for the
  // aggregation.
  if (slice != noSlice && m_groups.empty())
    shown->view.slices = {.entries = m_output->DefinitionOf(m_slices[static_cast<std::size_t>(slice)]).entries};
  return shown;
}

// "@-1" is the slice before the current one. The ends stand for what lies beyond them.
HRESULT RasterCollectionFunction::ResolveReference(std::int32_t slice, Variant& text) const {
  const std::optional<std::int32_t> offset = ParseSliceReference(View(text.bstrVal));
  // Any other text is no reference, and S_FALSE reports that it was left as it is.
  if (!offset) return S_FALSE;
  const ComPtr<MultidimensionalInfo> info = m_full->Slices();
  // Counted in the slices of the collection, before any template is applied.
  const std::vector<Slice> slices = info ? MatchSlices(info->cube, {}).Slices() : std::vector<Slice>();
  if (slice < 0 || slices.empty()) return E_UNEXPECTED;
  // Clamped to the list: at slice 0 an offset of -1 gives slice 0 again, and among 12 slices an
  // offset of 3 from slice 10 gives 11. The 64-bit sum cannot overflow.
  const std::int64_t wanted = std::clamp<std::int64_t>(std::int64_t{slice} + *offset, 0, std::ssize(slices) - 1);
  text = ValueOf(FixSlice(*m_full, info->cube, slices[static_cast<std::size_t>(wanted)]));
  return S_OK;
}

HRESULT RasterCollectionFunction::Apply(IRasterFunction* function, const char16_t* argument, const Variant& value,
                                        std::int32_t slice, IUnknown* arguments, ComPtr<Raster>& out) const {
  RasterLogMessage("RCF::ApplyFunction - num of slices: " + std::to_string(slice));
  ComPtr<BasicRasterDataset> dataset;
  SliceReferences references;
  // Left empty for noSlice, so a template applied to a list or to a finished result gets no
  // resolver.
  if (slice >= 0) references = [this, slice](Variant& text) { return ResolveReference(slice, text); };
  RETURN_IF_FAILED(ApplyTemplate(
      {.function = function, .argument = argument, .value = value, .arguments = arguments, .references = references},
      dataset));
  // Set only after success. Callers pass the same raster as value and as `out`, and on failure
  // they still have the old one.
  out = dataset->FullRaster();
  return S_OK;
}

// The rasters that the slice joins. Of a group each item is one, and the item function is applied to each.
HRESULT RasterCollectionFunction::ListRasters(std::int32_t slice, IUnknown* arguments, const Raster& shown,
                                              ComPtr<IArray>& out) const {
  out = MakeObjectArray();
  if (m_groups.empty()) {
    const ComPtr<MultidimensionalInfo> info = shown.Slices();
    if (!info) return E_INVALIDARG;
    // One raster per slice left in the view, each fixed to its slice so that the aggregation sees
    // them as separate inputs.
    for (const Slice& each : MatchSlices(info->cube, {}).Slices())
      RETURN_IF_FAILED(out->Add(FixSlice(shown, info->cube, each)->Identity()));
    return S_OK;
  }
  ComPtr<IFields> fields;
  RETURN_IF_FAILED(m_source.catalog->get_Fields(&fields));
  const auto table = fields.Query<Fields>();
  const std::int32_t identifier = table ? table->IndexOf(toviFieldOID) : -1;
  // The name of the identifier field differs between catalogs; the usual one serves when the table
  // does not tell.
  const String name = identifier < 0 ? String(u"OBJECTID") : (*table)[identifier].name;
  for (const std::int32_t item : m_groups[static_cast<std::size_t>(slice)].identifiers) {
    ComPtr<Raster> raster = m_items->FullRaster()->Copy();
    // Selects one item by a range with equal ends: item 7 becomes 7 to 7. A double holds any
    // 32-bit identifier exactly.
    raster->view.slices = {.entries = {{.variable = {}, .dimension = name, .values = {{1.0 * item, 1.0 * item}}}}};
    raster->view.slicesAreFixed = true;
    // MakeSlice skips the item function for groups, so this is where it is applied, once for each
    // item.
    if (m_templates.item)
      RETURN_IF_FAILED(Apply(m_templates.item, u"Raster", ValueOf(raster), slice, arguments, raster));
    RETURN_IF_FAILED(out->Add(raster->Identity()));
  }
  return S_OK;
}

// Builds the chain by replacing `out` step by step, each template taking the result of the one
// before. `arguments` is null when called for a read, which also selects the log messages.
HRESULT RasterCollectionFunction::MakeSlice(std::int32_t slice, IUnknown* arguments, ComPtr<Raster>& out,
                                            std::int32_t& rasterCount) const {
  // Names the argument whose template failed, since a bare result would not tell which step of the
  // chain it came from.
  const auto chain = [](HRESULT result, const char16_t* argument) {
    return Failed(result) ? ChainError(result, u"RasterCollectionFunction", argument) : result;
  };
  const auto log = [&](const char* function, const char* when) {
    if (arguments)
      RasterLogMessage(std::string("RCF::Bind - has ") + function + " - " + when + " applying the function");
  };
  rasterCount = 0;
  out = ShowSlice(slice);
  if (m_templates.item && m_groups.empty()) {
    if (!arguments) RasterLogMessage("RCF::Read - apply item function...");
    // With noSlice, 0 is passed instead, so references in the item function are resolved from the
    // first slice even for the whole collection.
    RETURN_IF_FAILED(chain(Apply(m_templates.item, u"Raster", ValueOf(out), std::max(slice, 0), arguments, out),
                           Args::ItemFunction));
    if (!arguments)
      RasterLogMessage("RCF::Read - done (apply item function...), band count = " + std::to_string(out->BandCount()));
  }
  if (m_templates.aggregation) {
    ComPtr<IArray> rasters;
    log("aggregation function", "before");
    RETURN_IF_FAILED(ListRasters(slice, arguments, *out, rasters));
    RETURN_IF_FAILED(rasters->get_Count(&rasterCount));
    if (!arguments)
      RasterLogMessage("RCF::Read - numRasters = " + std::to_string(out->SliceCount()) +
                       ", numEnumRasters = " + std::to_string(rasterCount));
    // The list takes the place of the raster as input, under the argument `Rasters`; the other two
    // templates get `Raster`.
    RETURN_IF_FAILED(chain(Apply(m_templates.aggregation, u"Rasters", Variant(rasters), noSlice, arguments, out),
                           Args::AggregationFunction));
    log("aggregation function", "after");
  }
  if (m_templates.processing) {
    log("processing function", "before");
    RETURN_IF_FAILED(chain(Apply(m_templates.processing, u"Raster", ValueOf(out), noSlice, arguments, out),
                           Args::ProcessingFunction));
    log("processing function", "after");
  }
  return S_OK;
}

HRESULT RasterCollectionFunction::SliceAt(std::int32_t slice, ComPtr<Raster>& out) const {
  // Held also while a chain is built, so two readers of one slice do not both build it. Readers of
  // other slices wait meanwhile.
  const std::lock_guard lock(m_mutex);
  const auto found = std::ranges::find(m_chains, slice, &Chains::value_type::first);
  if (found != m_chains.end()) {
    // Moves the entry to the front without copying it and leaves `found` valid, so the list stays
    // ordered by last use.
    m_chains.splice(m_chains.begin(), m_chains, found);
    out = found->second;
    return S_OK;
  }
  std::int32_t count = 0;
  // A chain that fails is not stored, so the next read of the slice tries again.
  RETURN_IF_FAILED(MakeSlice(slice, nullptr, out, count));
  m_chains.emplace_front(slice, out);
  // Drops the chain that was unused for longest. A reader still working with it holds its own
  // reference.
  if (m_chains.size() > mostChains) m_chains.pop_back();
  return S_OK;
}

// ---- Read

// The first slice that the reader asks for; noSlice when there is none.
std::int32_t RasterCollectionFunction::FindSlice(const SliceDefinition& asked) const {
  const std::vector<Slice> selected = MatchSlices(*m_output, asked).Slices(1);
  if (selected.empty()) return noSlice;
  // Compared by variable and index, as the match is a new object. Both lists come from `m_output`,
  // so the slice is found in `m_slices`.
  const auto isSame = [&](const Slice& slice) {
    return slice.variable == selected[0].variable && slice.index == selected[0].index;
  };
  return static_cast<std::int32_t>(std::ranges::find_if(m_slices, isSame) - m_slices.begin());
}

HRESULT RasterCollectionFunction::Read(const Request& request, PixelBlock& out) const {
  std::int32_t slice = noSlice;
  if (m_output) {
    slice = FindSlice(request.output ? request.output->view.slices : SliceDefinition());
    if (slice == noSlice) {
      // A request for a slice that does not exist succeeds with a cleared block instead of
      // failing.
      out.Clear();
      return S_OK;
    }
  }
  Input input;
  RETURN_IF_FAILED(SliceAt(slice, input.raster));
  input.argument = Args::RasterCollection;
  input.UseOwnSettings({.options = usualReadOptions | ReadPixelType, .picksBands = true});
  return m_rasterCount > 200 ? ReadTiles(input, request, out) : input.Read(request, out);
}

// Functions over long lists of rasters read all of them for a block, so it must not be large.
HRESULT RasterCollectionFunction::ReadTiles(const Input& input, const Request& request, PixelBlock& out) const {
  constexpr std::int64_t most = std::numeric_limits<std::int32_t>::max();
  // Bytes per pixel position over all rasters, halved. For 3 bands of 2 bytes and 400 rasters that
  // is 1200.
  const std::int64_t demand = std::int64_t{out.Bands()} * out.BytesPerPixel() * m_rasterCount / 2;
  // Divides the limit instead of multiplying the demand, which could overflow. With a demand of
  // 1200, a block of 2048 by 2048 allows 511 and is split. The first test keeps an empty block
  // from causing a division by zero.
  if (out.Count() < 1 || demand <= most / out.Width() / out.Height()) return input.Read(request, out);
  std::int32_t width = std::min(out.Width(), 512), height = std::min(out.Height(), 512);
  // Halves both sides until the demand fits, at most four times, so from 512 down to 32. A demand
  // of 40000 exceeds the 8191 allowed at 512 and the 32767 at 256, and ends at 128.
  for (int i = 0; i < 4 && most / width / height < demand && width > 1 && height > 1; ++i) {
    width /= 2;
    height /= 2;
  }
  return ReadInParts(request, out, {width, height},
                     [&](const Request& part, PixelBlock& tile) { return input.Read(part, tile); });
}

// ---- the object

class RasterCollectionObject final : public FunctionObject<RasterCollectionFunction, IRasterCollectionFunction,
                                                           IRasterAggregationFunction, ISimpleCollectionFunction>,
                                     public CollectionMemory {
 public:
  using FunctionObject::FunctionObject;

  // Carries over what CollectionMemory holds, the name and the description. The template pointers
  // are copied, so both objects refer to the same template functions.
  HRESULT Copy(ComPtr<BasicFunction>& out) override {
    return Guard([&] {
      const auto copy = Make<RasterCollectionObject>(About());
      copy->templates = templates;
      copy->definition = definition;
      copy->mosaicOperation = mosaicOperation;
      copy->m_name = m_name;
      copy->m_description = m_description;
      out = copy;
      return S_OK;
    });
  }

  HRESULT get_ItemFunction(IRasterFunction** out) override { return GetTemplate(&CollectionTemplates::item, out); }
  HRESULT put_ItemFunction(IRasterFunction* function) override {
    templates.item = function;
    return S_OK;
  }
  HRESULT get_AggregationFunction(IRasterFunction** out) override {
    return GetTemplate(&CollectionTemplates::aggregation, out);
  }
  HRESULT put_AggregationFunction(IRasterFunction* function) override {
    templates.aggregation = function;
    return S_OK;
  }
  HRESULT get_ProcessingFunction(IRasterFunction** out) override {
    // Unlike the other two getters, this one reports S_OK with a null function when there is none,
    // so callers must check the pointer.
    const HRESULT result = GetTemplate(&CollectionTemplates::processing, out);
    return result == S_FALSE ? S_OK : result;
  }
  HRESULT put_ProcessingFunction(IRasterFunction* function) override {
    templates.processing = function;
    return S_OK;
  }
  HRESULT get_MosaicOperation(VARIANT* out) override { return VariantCopy(out, mosaicOperation); }
  HRESULT put_MosaicOperation(const VARIANT& value) override {
    return Guard([&] {
      mosaicOperation = Variant(value);
      return S_OK;
    });
  }
  HRESULT get_Definition(BSTR* out) override {
    const HRESULT result = HandOut(definition, out);
    // An empty clause is still handed out, and S_FALSE marks that none is set.
    return Succeeded(result) && definition.empty() ? S_FALSE : result;
  }
  HRESULT put_Definition(const char16_t* clause) override {
    return Guard([&] {
      definition = View(clause);
      return S_OK;
    });
  }
  HRESULT get_AggregationDefinition(IAggregationDefinition** out) override {
    // The definition lives in the arguments and not in this object, so before Bind there is
    // nothing to ask and the answer is E_PENDING.
    const auto typed = Bound() ? Query<IRasterCollectionFunctionArguments>(Arguments()) : nullptr;
    return typed ? typed->get_AggregationDefinition(out) : E_PENDING;
  }

  HRESULT get_SliceCount(std::int32_t* out) override {
    // The number of rasters that the first output slice joins, not the number of output slices.
    return WhenBound([&](const RasterCollectionFunction& bound) { return Answer(bound.RasterCount(), out); });
  }

  HRESULT get_Catalog(IImageCatalog** out) override {
    if (!out) return E_POINTER;
    // Null before Bind and for a collection that is not a catalog; both are answered with S_FALSE.
    const ComPtr<IImageCatalog> catalog = Bound() ? Bound()->Source().catalog : nullptr;
    return catalog ? HandOut(catalog, out) : S_FALSE;
  }
  HRESULT get_QueryFilter(IQueryFilter** out) override {
    return HandOut(Bound() ? Bound()->Source().filter : nullptr, out);
  }

  // The result is the processing function's, so its pixel type is asked for there.
  HRESULT get_PixelType(rstPixelType* out) override {
    const HRESULT result = FunctionObject::get_PixelType(out);
    ComPtr<IRasterFunction> processing;
    // Asked only while this object's own type is unknown. The result of the inner call is ignored,
    // so the type may stay unknown.
    if (result == S_OK && *out == rstUnknown && get_ProcessingFunction(&processing) == S_OK && processing)
      processing->get_PixelType(out);
    return result;
  }
  HRESULT put_PixelType(rstPixelType type) override {
    // The template is set first, so if it refuses the type, this object keeps its old one.
    // rstUnknown is not passed on.
    if (type != rstUnknown && templates.processing) RETURN_IF_FAILED(templates.processing->put_PixelType(type));
    return FunctionObject::put_PixelType(type);
  }

 protected:
  // Runs for saving as well as loading. The names are those in saved documents, so changing one
  // would keep older documents from being read fully.
  void PersistOwnFields(Archive& archive) override {
    archive.Optional(u"Definition", definition);
    archive(u"MosaicOperation", mosaicOperation);
    PersistTemplate(archive, u"ItemFunction", templates.item);
    PersistTemplate(archive, u"AggregationFunction", templates.aggregation);
    PersistTemplate(archive, u"ProcessingFunction", templates.processing);
  }

 private:
  // People write a template into JSON also by its name.
  static void PersistTemplate(Archive& archive, const char16_t* name, ComPtr<IRasterFunction>& function) {
    Variant value;
    VARIANT_BOOL isThere = VARIANT_FALSE;
    // Looks at the raw JSON value first, and clears the function so that none from before survives
    // a document without one.
    if (archive.reads && archive.json) {
      archive.json->TryGetValue(name, &value, &isThere);
      function = nullptr;
    }
    // Text is loaded as a template name. An object, a missing value and everything that is not
    // read from JSON take the usual way, and other kinds such as a number are noted as invalid.
    if (value.vt == VT_BSTR) archive.Note(LoadTemplate(View(value.bstrVal), function));
    else if (!isThere || value.vt == VT_UNKNOWN) archive(name, function);
    else archive.Note(E_INVALIDARG);
  }

  // The one of the last Bind, which may have come with the arguments.
  HRESULT GetTemplate(ComPtr<IRasterFunction> CollectionTemplates::*which, IRasterFunction** out) const {
    // A template set on this object goes first. That of the bound function is used where this
    // object has none, as when it came with the arguments.
    if (!out) return E_POINTER;
    const ComPtr<IRasterFunction> function =
        templates.*which || !Bound() ? templates.*which : Bound()->Templates().*which;
    HandOut(function, out);
    return function ? S_OK : S_FALSE;
  }
};

// Saved documents and clients find the function by its class identifier, so this must not change.
constexpr FunctionClass about{
    .clsid = "DA0E2525-8B77-4E97-B439-08FC30AF00B4"_guid,
    .name = u"RasterCollectionFunction",
    .title = u"Raster Collection Function",
    .description = u"Map, Aggregate, Reduce, and Process a raster collection.",
    .make = MakeFunction<RasterCollectionFunction>,
    .arguments = IRasterCollectionFunctionArguments::iid,
    .documentVersion = 10,
};

const ObjectMapEntry entry(FunctionRow<about, RasterCollectionObject>);
// The arguments are an object of their own with a separate class identifier, so they can be made
// without the function.
const ObjectMapEntry argumentsEntry(ArgumentsOf<about, Args>({.clsid = "BB899398-FB52-4CB9-8396-454C5DD662E3"_guid,
                                                              .documentVersion = 10}));

}  // namespace
}  // namespace tovi
