// The raster collection function object for hosts, with the templates that they assign to it. By
// ISimpleCollectionFunction, a dataset gets the catalog behind the collection, and the filter on it.
#include "functions/collections/AppliedTemplate.h"
#include "functions/collections/RasterCollectionFunction.h"
#include "module/ObjectMap.h"
#include "platform/toolkit/arguments/AggregationFunction.h"
#include "platform/toolkit/catalogs/SimpleCollectionFunction.h"

namespace tovi {
namespace {

// Joins two kinds of state. The settings in CollectionMemory are assigned by the host, saved and
// copied; the bound function holds what Bind found, such as the source and the slices. Getters for
// the catalog, the filter, the slice count and the aggregation definition need a bound function,
// while template getters prefer the assigned settings and fall back on the bound ones.
class RasterCollectionObject final : public FunctionObject<RasterCollectionFunction, IRasterCollectionFunction,
                                                           IRasterAggregationFunction, ISimpleCollectionFunction>,
                                     public CollectionMemory {
 public:
  using FunctionObject::FunctionObject;

  // Copies the settings, name and description, but no bound function. The templates are shared,
  // not cloned: both objects point to the same functions afterwards. The output is set last, so an
  // exception on the way leaves it as it was.
  HRESULT Copy(ComPtr<BasicFunction>& out) override {
    return Guard([&] {
      const auto copy = Make<RasterCollectionObject>(About());
      copy->templates = templates;
      copy->whereClause = whereClause;
      copy->mosaicOperation = mosaicOperation;
      copy->m_name = m_name;
      copy->m_description = m_description;
      out = copy;
    });
  }

  HRESULT get_ItemFunction(IRasterFunction** out) override { return GetTemplate(&CollectionTemplates::item, out); }
  HRESULT put_ItemFunction(IRasterFunction* function) override { return SetMember(templates.item, function); }
  HRESULT get_AggregationFunction(IRasterFunction** out) override {
    return GetTemplate(&CollectionTemplates::aggregation, out);
  }
  HRESULT put_AggregationFunction(IRasterFunction* function) override {
    return SetMember(templates.aggregation, function);
  }
  HRESULT get_ProcessingFunction(IRasterFunction** out) override {
    const HRESULT result = GetTemplate(&CollectionTemplates::processing, out);
    // A missing template counts as success here, unlike in the other two template getters. Callers
    // must therefore test the pointer, as get_PixelType does.
    return result == S_FALSE ? S_OK : result;
  }
  HRESULT put_ProcessingFunction(IRasterFunction* function) override {
    return SetMember(templates.processing, function);
  }
  // How a mosaic combines its items: an operator or its code; empty for the mosaic's own.
  HRESULT get_MosaicOperation(VARIANT* out) override { return VariantCopy(out, mosaicOperation); }
  HRESULT put_MosaicOperation(const VARIANT& value) override {
    return Guard([&] { mosaicOperation = Variant(value); });
  }
  HRESULT get_Definition(BSTR* out) override {
    const HRESULT result = CopyToOut(whereClause, out);
    // An empty clause is still copied to the output; S_FALSE only adds that no condition is set.
    return Succeeded(result) && whereClause.empty() ? S_FALSE : result;
  }
  HRESULT put_Definition(const char16_t* clause) override {
    return Guard([&] { whereClause = View(clause); });
  }
  // The definition is not among the saved settings; it lives only in the arguments of the last
  // Bind. Before that, the result is E_PENDING.
  HRESULT get_AggregationDefinition(IAggregationDefinition** out) override {
    const auto typed = Bound() ? Arguments().Query<IRasterCollectionFunctionArguments>() : nullptr;
    return typed ? typed->get_AggregationDefinition(out) : E_PENDING;
  }

  // Returns the largest number of rasters that are combined into one pixel.
  HRESULT get_SliceCount(std::int32_t* out) override {
    return WhenBound([&](const RasterCollectionFunction& bound) { return SetOut(bound.MostRastersInSlice(), out); });
  }

  HRESULT get_Catalog(IImageCatalog** out) override {
    if (!out) return E_POINTER;
    const auto bound = Bound();
    const ComPtr<IImageCatalog> catalog = bound ? bound->Source().catalog : nullptr;
    // S_FALSE covers both an object that is not yet bound and a collection whose source has no
    // catalog.
    return catalog ? CopyToOut(catalog, out) : S_FALSE;
  }
  HRESULT get_QueryFilter(IQueryFilter** out) override {
    const auto bound = Bound();
    return CopyToOut(bound ? bound->Source().filter : nullptr, out);
  }

  // The processing function computes the result, so its pixel type applies.
  HRESULT get_PixelType(rstPixelType* out) override {
    const HRESULT result = FunctionObject::get_PixelType(out);
    ComPtr<IRasterFunction> processing;
    // The template is asked only if this object's own type is rstUnknown. A failure of that inner
    // call does not change the result.
    if (result == S_OK && *out == rstUnknown && get_ProcessingFunction(&processing) == S_OK && processing)
      processing->get_PixelType(out);
    return result;
  }
  HRESULT put_PixelType(rstPixelType type) override {
    // The template comes first: if it refuses the type, this object keeps its old one. rstUnknown
    // is not passed on, so resetting the type here leaves the template's type in place. Only an
    // assigned template is changed, not one that came from the arguments.
    if (type != rstUnknown && templates.processing) RETURN_IF_FAILED(templates.processing->put_PixelType(type));
    return FunctionObject::put_PixelType(type);
  }

 protected:
  // Serves both saving and loading, so one list of names defines the stored form. Renaming an
  // entry would make settings saved under the old name unreadable.
  void PersistOwnFields(Archive& archive) override {
    archive.Optional(u"Definition", whereClause);
    archive(u"MosaicOperation", mosaicOperation);
    PersistTemplate(archive, u"ItemFunction", templates.item);
    PersistTemplate(archive, u"AggregationFunction", templates.aggregation);
    PersistTemplate(archive, u"ProcessingFunction", templates.processing);
  }

 private:
  // In JSON, a template may also be given by name.
  static void PersistTemplate(Archive& archive, const char16_t* name, ComPtr<IRasterFunction>& function) {
    // When saving, or when the archive is not JSON, both variables keep these initial values, and
    // the function goes through the plain archive call below.
    Variant value;
    VARIANT_BOOL isFound = VARIANT_FALSE;
    if (archive.reads && archive.json) {
      archive.json->TryGetValue(name, &value, &isFound);
      // Drops the earlier template, so that loading starts from null and a failed load does not
      // start with the old one.
      function = nullptr;
    }
    // Text is loaded as a template, and an object or a missing entry is left to the archive. Any
    // other value, such as the number 5, is noted as E_INVALIDARG.
    if (value.vt == VT_BSTR) archive.Note(LoadTemplate(View(value.bstrVal), function));
    else if (!isFound || value.vt == VT_UNKNOWN) archive(name, function);
    else archive.Note(E_INVALIDARG);
  }

  // Returns the assigned template, or else that of the last Bind, which may come from the arguments.
  HRESULT GetTemplate(ComPtr<IRasterFunction> CollectionTemplates::*member, IRasterFunction** out) const {
    if (!out) return E_POINTER;
    const auto bound = Bound();
    // With an assigned template A and a bound template B, the result is A; without A it is B, and
    // without a bound function it is null. The local variable keeps the function referenced while
    // it is copied out.
    const ComPtr<IRasterFunction> function =
        templates.*member || !bound ? templates.*member : bound->Templates().*member;
    CopyToOut(function, out);
    return function ? S_OK : S_FALSE;
  }
};

constexpr FunctionClass about{
    .clsid = "DA0E2525-8B77-4E97-B439-08FC30AF00B4"_guid,
    .name = u"RasterCollectionFunction",
    .description = u"Map, Aggregate, Reduce, and Process a raster collection.",
    .help = u"Yearly or monthly means, or other statistics, of a time series.",
    .firstDocumentVersion = 10,
    .isListedForUsers = false,
};

// Ties the description, the arguments class and the object class into one entry. The description
// is a template argument, so it must be constexpr and declared above.
const FunctionEntry<about, RasterCollectionFunctionArguments, RasterCollectionObject> entry(
    {.clsid = "BB899398-FB52-4CB9-8396-454C5DD662E3"_guid});

}  // namespace
}  // namespace tovi
