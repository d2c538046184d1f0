/*
 * Builds the function chain for one output slice. Make opens the slice, applies the item template
 * unless that is already done, joins the listed rasters with the aggregation template, and passes
 * the result to the processing template; each step replaces `out` with its own raster. For grouped
 * items, the slice number selects a group, and the item template runs on each item while the
 * rasters are listed. ApplyItemTemplateToAll uses the same code for the whole collection and also
 * reports how far the slice references reach, while SliceWithMostRasters counts the rasters
 * without building chains.
 */
#include "functions/collections/CollectionChain.h"

#include "functions/collections/AppliedTemplate.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/binding/SteppedSeries.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {
namespace {

using Args = RasterCollectionFunctionArguments;

Variant ValueOf(const ComPtr<Raster>& raster) { return Variant(static_cast<IRaster*>(raster)); }

// Returns a raster that always shows this slice, even if its reader requests another one.
ComPtr<Raster> FixSlice(const Raster& raster, SliceDefinition slice) {
  // The view is changed on a copy, so other users of the raster keep their own slices.
  const ComPtr<Raster> fixed = raster.Copy();
  fixed->view.slices = std::move(slice);
  fixed->view.slicesAreFixed = true;
  return fixed;
}

// Builds the chain for one slice of the plan, or for the whole collection with noSlice. It keeps a
// reference to the plan and a plain pointer to the arguments, so both must outlive it; the
// functions below create one for a single call.
class SliceChain {
 public:
  SliceChain(const CollectionPlan& plan, std::int32_t slice, IUnknown* arguments)
      : m_plan(plan), m_slice(slice), m_arguments(arguments) {}

  HRESULT Make(ComPtr<Raster>& out, std::int32_t& rasterCount) const;
  // The item template may refer to slices by their distance from the current one. If m_slice is noSlice, the references
  // are replaced for all slices at once. If only some images of a slice are shown, "@0" means these images.
  HRESULT ApplyToItems(const ComPtr<Raster>& raster, const SliceDefinition* sliceOfImages, ComPtr<Raster>& out) const;
  const std::optional<std::int64_t>& FarthestReference() const { return m_farthestReference; }

 private:
  HRESULT Apply(IRasterFunction* function, const char16_t* argument, const Variant& value, ComPtr<Raster>& out,
                const SliceReferenceResolver& resolveReference = {}) const;
  ComPtr<Raster> OpenSlice() const;
  HRESULT OpenItems(const StackedImages::Identifiers& items, ComPtr<Raster>& out) const;
  HRESULT OpenImages(const StackedImages::Identifiers& images, const SliceDefinition& slice, ComPtr<Raster>& out) const;
  HRESULT ListRasters(const Raster& raster, ComPtr<IArray>& out) const;

  const CollectionPlan& m_plan;
  // An index into outputSlices or, if the plan has groups, into groups.
  const std::int32_t m_slice;
  IUnknown* const m_arguments;                              // null during Read
  // Mutable, because the resolver records it while the const method ApplyToItems runs.
  mutable std::optional<std::int64_t> m_farthestReference;  // the largest distance in a slice reference so far
};

ComPtr<Raster> SliceChain::OpenSlice() const {
  // Starts from the collection with the item template already applied, if there is one. Make tests
  // the same member, so the template is not applied twice.
  const ComPtr<Raster> raster = (m_plan.afterItemTemplate ? m_plan.afterItemTemplate : m_plan.collection)->Copy();
  // For groups, the view stays whole, because ListRasters opens the items from the catalog
  // instead.
  if (m_slice != noSlice && m_plan.groups.empty())
    raster->view.slices = {
        .entries = m_plan.outputCube->DefinitionOf(m_plan.outputSlices[static_cast<std::size_t>(m_slice)]).entries};
  return raster;
}

HRESULT SliceChain::ApplyToItems(const ComPtr<Raster>& raster, const SliceDefinition* sliceOfImages,
                                 ComPtr<Raster>& out) const {
  // Callers pass the same variable as `raster` and `out`, so the resolver holds its own pointer to
  // the input raster.
  const auto resolve = [&, raster](Variant& text) -> HRESULT {
    const std::optional<std::int32_t> offset = ParseSliceReference(View(text.bstrVal));
    if (!offset) return S_FALSE;
    // A distance has no meaning in a collection without slices.
    if (!m_plan.inputSlices) return E_UNEXPECTED;
    // "@-2" and "@1" together give 2. The offset is widened first, because the absolute value of
    // the smallest 32-bit number does not fit in 32 bits.
    m_farthestReference = std::max(m_farthestReference.value_or(0), std::abs(std::int64_t{*offset}));
    ComPtr<Raster> referenced = raster;
    // The whole collection is shifted along its series, while a single slice is replaced by a
    // fixed neighbour. For "@0" with images of a slice, neither branch runs, and the reference
    // gets the input raster itself.
    if (m_slice == noSlice) {
      RETURN_IF_FAILED(StepAlongSeries(m_plan.collection, *offset, referenced));
    } else if (!sliceOfImages || *offset != 0) {
      const CubeInfo& cube = m_plan.inputSlices->cube;
      const Slice current = sliceOfImages ? MatchSlices(cube, *sliceOfImages).Slices(/*limit=*/1).at(0)
                                          : m_plan.outputSlices[static_cast<std::size_t>(m_slice)];
      referenced = FixSlice(*m_plan.collection, StepFrom(cube, current, *offset));
    }
    text = ValueOf(referenced);
    return S_OK;
  };
  return Apply(m_plan.templates.item, u"Raster", ValueOf(raster), out, resolve);
}

// The function must not be null: ApplyTemplate would then return S_FALSE without a dataset, which
// RETURN_IF_FAILED lets pass.
HRESULT SliceChain::Apply(IRasterFunction* function, const char16_t* argument, const Variant& value,
                          ComPtr<Raster>& out, const SliceReferenceResolver& resolveReference) const {
  // Only the item template comes with a resolver. It logs the slice index, or 0 for the whole
  // collection; the other templates log -1.
  RasterLogMessage("RCF::ApplyFunction - num of slices: " +
                   std::to_string(resolveReference ? std::max(m_slice, 0) : noSlice));
  ComPtr<BasicRasterDataset> dataset;
  // Only the last template gets the requested pixel type. With an item and a processing template,
  // the item template gets rstUnknown, so the values between them are not forced into the output
  // type.
  RETURN_IF_FAILED(ApplyTemplate({.function = function,
                                  .argument = argument,
                                  .value = value,
                                  .arguments = m_arguments,
                                  .resolveReference = resolveReference,
                                  .pixelType = function == m_plan.templates.Last() ? m_plan.pixelType : rstUnknown},
                                 dataset));
  out = dataset->FullRaster();
  return S_OK;
}

// Returns the mosaic of these items of the catalog. They are selected like slices, with the column of their identifiers
// as the dimension.
HRESULT SliceChain::OpenItems(const StackedImages::Identifiers& items, ComPtr<Raster>& out) const {
  ComPtr<IFields> fields;
  RETURN_IF_FAILED(m_plan.catalog->get_Fields(&fields));
  const auto table = fields.Query<Fields>();
  // Without a table or an identifier column, the dimension keeps the name "OBJECTID".
  const std::int32_t identifier = table ? table->IndexOf(toviFieldOID) : -1;
  SliceDefinition::Entry entry{.variable = {}, .dimension = u"OBJECTID"};
  if (identifier >= 0) entry.dimension = (*table)[identifier].name;
  // Each identifier becomes a range of one value: items 7 and 9 give the ranges 7 to 7 and 9 to 9.
  for (const double item : items) entry.values.push_back({item, item});
  out = FixSlice(*m_plan.itemMosaic->FullRaster(), {.entries = {std::move(entry)}});
  return S_OK;
}

// Applies the item template to some images of a slice, with the slice's values on all dimensions.
HRESULT SliceChain::OpenImages(const StackedImages::Identifiers& images, const SliceDefinition& slice,
                               ComPtr<Raster>& out) const {
  // The images are selected by identifier, so the raster is given a description of this one slice.
  // Otherwise the item template would not find the slice's dimension values.
  const auto sliceInfo = tovi::Make<MultidimensionalInfo>(Subset(m_plan.inputSlices->cube, slice));
  ComPtr<Raster> raster;
  RETURN_IF_FAILED(OpenItems(images, raster));
  RETURN_IF_FAILED(ApplyFunction(
      {u"IdentityFunction", {{u"Raster", ValueOf(raster)}, {u"MultidimensionalInfo", Variant(sliceInfo->Identity())}}},
      out));
  if (m_plan.templates.item) RETURN_IF_FAILED(ApplyToItems(out, &slice, out));
  // Fixed after the item template, so that the raster in the list shows this slice whatever the
  // aggregation function requests.
  out = FixSlice(*out, slice);
  return S_OK;
}

// Lists the rasters that the slice joins: one for each source slice, or several if its images overlap. For a group,
// each item is one raster, and the item template is applied to each.
HRESULT SliceChain::ListRasters(const Raster& raster, ComPtr<IArray>& out) const {
  out = MakeObjectArray();
  if (m_plan.groups.empty()) {
    const ComPtr<MultidimensionalInfo> info = raster.Slices();
    if (!info) return E_INVALIDARG;
    // The empty definition sets no condition, so no source slice is left out.
    for (const Slice& source : MatchSlices(info->cube, {}).Slices()) {
      const ComPtr<Raster> whole = FixSlice(raster, {.entries = info->cube.DefinitionOf(source).entries});
      // If there are no sets, the whole slice is added as one raster; with two sets, two rasters
      // take its place. These are opened from the catalog's mosaic and not from `raster`, so
      // OpenImages applies the item template itself.
      const std::vector<StackedImages::Identifiers> sets =
          m_plan.overlappingImages.SetsWithoutOverlap(info->cube, source);
      if (sets.empty()) RETURN_IF_FAILED(out->Add(whole->Identity()));
      for (const StackedImages::Identifiers& images : sets) {
        ComPtr<Raster> part;
        RETURN_IF_FAILED(OpenImages(images, whole->view.slices, part));
        RETURN_IF_FAILED(out->Add(part->Identity()));
      }
    }
    return S_OK;
  }
  // Groups need a real slice index here, never noSlice.
  for (const std::int32_t item : m_plan.groups[static_cast<std::size_t>(m_slice)].identifiers) {
    ComPtr<Raster> itemRaster;
    RETURN_IF_FAILED(OpenItems({item}, itemRaster));
    // What counts is that the pointer is not null: "@0" then means this item's raster, and no
    // output slice is looked up.
    const SliceDefinition any;  // Bind has refused templates that refer to other slices
    if (m_plan.templates.item) RETURN_IF_FAILED(ApplyToItems(itemRaster, &any, itemRaster));
    RETURN_IF_FAILED(out->Add(itemRaster->Identity()));
  }
  return S_OK;
}

HRESULT SliceChain::Make(ComPtr<Raster>& out, std::int32_t& rasterCount) const {
  // Adds the name of the template's argument to an error, so that the user sees which template
  // failed. Successful results pass unchanged.
  const auto chain = [](HRESULT result, const char16_t* argument) {
    return Failed(result) ? ChainError(result, u"RasterCollectionFunction", argument) : result;
  };
  const auto log = [&](const char* function, const char* when) {
    if (m_arguments)
      RasterLogMessage(std::string("RCF::Bind - has ") + function + " - " + when + " applying the function");
  };
  rasterCount = 0;
  out = OpenSlice();
  // Skipped for groups too, because ListRasters applies the template to each item.
  if (m_plan.templates.item && !m_plan.afterItemTemplate && m_plan.groups.empty()) {
    if (!m_arguments) RasterLogMessage("RCF::Read - apply item function...");
    RETURN_IF_FAILED(chain(ApplyToItems(out, /*sliceOfImages=*/nullptr, out), Args::ItemFunction));
    if (!m_arguments)
      RasterLogMessage("RCF::Read - done (apply item function...), band count = " + std::to_string(out->BandCount()));
  }
  if (m_plan.templates.aggregation) {
    ComPtr<IArray> rasters;
    log("aggregation function", "before");
    // The list is made from the raster of the previous step, before the aggregation replaces
    // `out`. Without an aggregation template, rasterCount stays 0.
    RETURN_IF_FAILED(ListRasters(*out, rasters));
    RETURN_IF_FAILED(rasters->get_Count(&rasterCount));
    if (!m_arguments)
      RasterLogMessage("RCF::Read - numRasters = " + std::to_string(out->SliceCount()) +
                       ", numEnumRasters = " + std::to_string(rasterCount));
    RETURN_IF_FAILED(
        chain(Apply(m_plan.templates.aggregation, u"Rasters", Variant(rasters), out), Args::AggregationFunction));
    log("aggregation function", "after");
  }
  if (m_plan.templates.processing) {
    log("processing function", "before");
    RETURN_IF_FAILED(chain(Apply(m_plan.templates.processing, u"Raster", ValueOf(out), out), Args::ProcessingFunction));
    log("processing function", "after");
  }
  return S_OK;
}

}  // namespace

std::int32_t SliceWithMostRasters(const CollectionPlan& plan) {
  if (!plan.outputCube) return noSlice;
  if (!plan.templates.aggregation) return 0;  // each slice is one raster
  // The same choice as in OpenSlice, so that the counts belong to the slices that Make really
  // joins.
  const ComPtr<MultidimensionalInfo> sources =
      (plan.afterItemTemplate ? plan.afterItemTemplate : plan.collection)->Slices();
  std::size_t fullest = 0, most = 0;
  const auto compare = [&](std::size_t slice, std::size_t rasters) {
    // A tie keeps the earlier slice: counts of 3, 5 and 5 give slice 1. If nothing is counted, the
    // result is slice 0.
    if (rasters <= most) return;
    fullest = slice;
    most = rasters;
  };
  // `group` is a reference into the vector, so its distance from the first element is its index. A
  // copy would break this.
  for (const ItemGroup& group : plan.groups)
    compare(static_cast<std::size_t>(&group - plan.groups.data()), group.identifiers.size());
  // Counting searches the whole series each time, so long series are sampled.
  constexpr std::size_t mostSamples = 200;
  // Up to 199 slices, the step is 1 and each is counted. For 1000 slices it is 6, so 167 are
  // counted, and the result may miss the true maximum.
  const std::size_t step = 1 + plan.outputSlices.size() / mostSamples;
  for (std::size_t slice = 0; sources && plan.groups.empty() && slice < plan.outputSlices.size(); slice += step) {
    const SliceSelection joined = MatchSlices(sources->cube, plan.outputCube->DefinitionOf(plan.outputSlices[slice]));
    auto rasters = static_cast<std::size_t>(joined.RasterCount());
    // A source slice with 3 sets adds 2, since one is already counted. The minimum of 1 keeps the
    // unsigned subtraction from wrapping when there are no sets.
    if (plan.overlappingImages.CountHiddenImages() > 0)
      for (const Slice& source : joined.Slices())  // each is already counted as one raster
        rasters +=
            std::max<std::size_t>(plan.overlappingImages.SetsWithoutOverlap(sources->cube, source).size(), 1) - 1;
    compare(slice, rasters);
  }
  return static_cast<std::int32_t>(fullest);
}

HRESULT MakeSlice(const CollectionPlan& plan, std::int32_t slice, IUnknown* arguments, ComPtr<Raster>& out,
                  std::int32_t& rasterCount) {
  return SliceChain(plan, slice, arguments).Make(out, rasterCount);
}

// Needs an item template in the plan. The distance is read after the template is applied, because
// the resolver finds the references only then; on failure it is not set.
HRESULT ApplyItemTemplateToAll(const CollectionPlan& plan, IUnknown* arguments, ComPtr<Raster>& out,
                               std::optional<std::int64_t>& farthestReference) {
  const SliceChain chain(plan, noSlice, arguments);
  RETURN_IF_FAILED(chain.ApplyToItems(plan.collection, /*sliceOfImages=*/nullptr, out));
  farthestReference = chain.FarthestReference();
  return S_OK;
}

}  // namespace tovi
