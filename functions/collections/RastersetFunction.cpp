// A set of rasters that a host iterates over. The output has the pixels of the first item.
#include "functions/collections/RastersetFunction.h"
#include "functions/collections/RastersetFunctionArguments.h"
#include "functions/collections/RastersetItems.h"
#include "module/ObjectMap.h"
#include "platform/host/rasters/RasterCatalog.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/catalogs/ImageCatalog.h"
#include "platform/toolkit/catalogs/Vectorization.h"

namespace tovi {
namespace {

using Args = RastersetFunctionArguments;

// The part of the function object that Bind sets. The host controls the iteration through the object.
struct RastersetMemory {
  virtual ~RastersetMemory() = default;
  // Null until a Bind succeeds. RastersetObject::Bind clears it before binding starts and
  // RastersetFunction::Bind sets it near its end, so the host methods test it to see whether there
  // is a set.
  std::unique_ptr<RastersetIterator> iterator;
  // Filled by the first GetFields call and cleared by Bind, because the fields depend on the
  // reference, the catalog and the template of one binding.
  ComPtr<IFields> vectorFields;
};

// Returns 0.1 metres in the units of the spatial reference; 1 if it has none.
double TenCentimetresIn(ISpatialReference* reference) {
  double metresPerUnit = 1;
  // With a unit of 0.3048 metres the result is 0.1 / 0.3048, about 0.328. If the unit cannot be
  // read or is not positive, it counts as one metre and the result is 0.1.
  if (IsProjected(reference))
    return reference->get_MetersPerUnit(&metresPerUnit) == S_OK && metresPerUnit > 0 ? 0.1 / metresPerUnit : 0.1;
  // One degree of the equator is about 111,319.49 metres, so 0.1 metres are about 8.98e-07
  // degrees.
  return IsGeographic(reference) ? 8.983152841195215e-07 : 1;
}

// Collects the identifiers of the selected rows first and then asks for the attachments of all
// these rows in one call. Three rows with 2, 0 and 1 attachments give 3. The count is added to
// `out`, so the caller must set it to 0 before.
HRESULT CountAttachments(const RastersetSource& source, std::int64_t& out) {
  ComPtr<ICursor> cursor;
  const auto rows = Make<IdentifierSet>();
  HRESULT result = S_OK;
  // Only the identifier is taken from each row, so the cursor may reuse one row object.
  RETURN_IF_FAILED(source.catalog->Search(source.filter, /*recycling=*/VARIANT_TRUE, &cursor));
  // The loop ends at the first result other than S_OK. S_FALSE, the normal end, passes the check
  // below; a failure of the cursor is returned there.
  for (ComPtr<IRow> row; (result = cursor->Next(&row)) == S_OK;) rows->values.insert(row.Query<Row>()->identifier);
  RETURN_IF_FAILED(result);
  ComPtr<IEnumAttachment> attachments;
  RETURN_IF_FAILED(source.attachments->GetAttachments(rows, /*informationOnly=*/VARIANT_TRUE, &attachments));
  for (ComPtr<IAttachment> attachment; attachments->Next(&attachment) == S_OK;) ++out;
  return S_OK;
}

// Attachments take precedence over rows: if the catalog has an attachment manager, the attachments
// of the selected rows are counted instead of the rows themselves.
HRESULT CountRasters(const RastersetSource& source, std::int64_t& out) {
  out = source.paths ? std::ssize(*source.paths) : 0;
  if (source.attachments) return CountAttachments(source, out);
  return source.catalog ? source.catalog->RowCount(source.filter, &out) : S_OK;
}

// Opens the set while binding, shows its first raster as the output and leaves the iterator in the
// RastersetMemory of the function object. Pixel requests use only m_first, so they do not depend
// on how far the host has iterated.
class RastersetFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RastersetSource source;
    RETURN_IF_FAILED(ReadArguments(binding, source));
    ComPtr<BasicRasterDataset> first;
    // For a list or a single raster this also sets `first`. For a catalog it stays null, and the
    // iterator delivers it below.
    RETURN_IF_FAILED(binding.Check(Args::Rasterset, OpenSet(Args::Rasterset.Value(binding), source, first)));
    // This needs the attribute name from ReadArguments, and it must run before the source is moved
    // into the iterator.
    if (source.catalog) DescribeCatalog(source);

    auto iterator = std::make_unique<RastersetIterator>(std::move(source));
    // Reset runs the search with the query filter, which is why a failure is reported for that
    // argument.
    RETURN_IF_FAILED(binding.Check(Args::QueryFilter, iterator->Reset()));
    // The unprocessed raster is needed because ProcessFirst reads its spatial reference before it
    // applies the template. Rasters from a list or a single path arrive unprocessed as well, so
    // all kinds of sets take the same route.
    constexpr bool isProcessed = false;  // ProcessFirst follows
    if (iterator->Source().catalog)
      RETURN_IF_FAILED(binding.Check(Args::Rasterset, iterator->Next(isProcessed, /*properties=*/nullptr, first)));
    // A catalog with neither a raster field nor attachments has no place for rasters and gets its
    // own message. The general message covers the rest, such as a filter that selects no rows.
    if (!first)
      return binding.Refuse(
          Args::Rasterset, E_INVALIDARG,
          iterator->Source().catalog && !iterator->Source().attachments && iterator->Source().rasterField < 0
              ? noRasterField
              : u"The set has no raster.");
    RETURN_IF_FAILED(ProcessFirst(binding, *iterator, first));
    RETURN_IF_FAILED(binding.Open(Args::Rasterset, Variant(first->Identity()), m_first));
    RETURN_IF_FAILED(binding.Describe(m_first, {.values = ResultValues::AllFromInput}));
    // The iterator is handed over only after every step that can fail. After a failed Bind the
    // object therefore has no iterator, rather than one for a set that could not be shown.
    auto& memory = binding.FunctionAs<RastersetMemory>();
    memory.iterator = std::move(iterator);
    memory.vectorFields = nullptr;
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_first.Read(request, out); }

  const ComPtr<IVectorizationFunction>& VectorSource() const { return m_vectorSource; }
  const ComPtr<ISpatialReference>& Reference() const { return m_reference; }

 private:
  static HRESULT ReadArguments(const Binding& binding, RastersetSource& source) {
    const auto typed = binding.Typed<IRastersetFunctionArguments>();
    // An empty argument gives S_FALSE, which is no failure, and leaves the template null. Later
    // code takes null to mean that items are returned unprocessed.
    RETURN_IF_FAILED(
        binding.Check(Args::ProcessingFunction, typed->get_ProcessingFunction(&source.processingTemplate)));
    RETURN_IF_FAILED(binding.Check(Args::QueryFilter, typed->get_QueryFilter(&source.filter)));
    source.imageSpace = Args::ImageSpace(binding);
    source.catalogAddress = Args::ImageURI(binding);
    source.attributeName = Args::AttributeName(binding);
    source.arguments = binding.Typed<IRasterFunctionArguments>();
    return S_OK;
  }

  // Returns a string as it is and the name string of a name object. Other values give an empty
  // path, which contains no wildcard.
  static String PathOf(const Variant& value) {
    BString path;
    if (value.vt == VT_BSTR) return String(View(value.bstrVal));
    if (const auto name = ObjectOf<IName>(value)) name->get_NameString(&path);
    return String(path.Text());
  }

  // Returns the paths of a list, or those that match a pattern; empty for anything else, like a URL with "?".
  static std::vector<String> PathsIn(const Variant& value) {
    std::vector<String> paths;
    const bool isList = ObjectOf<IStringArray>(value) || ObjectOf<IArray>(value);
    // A single value without wildcards leaves here with no paths, so that OpenSet tries it as a
    // raster, a table or an object.
    if (!isList && PathOf(value).find_first_of(u"*?[") == String::npos) return paths;
    for (const Variant& listed : ListedRasters(value))
      std::ranges::copy(FindRasters(PathOf(Dereference(listed))), std::back_inserter(paths));
    // If the search for "a?b" returns just "a?b", the value is one path and not a pattern. The
    // empty result makes OpenSet open it as a single raster or table.
    if (!isList && paths == std::vector{PathOf(value)}) paths.clear();
    return paths;
  }

  // If the set is the path of one raster, `first` is this raster, but the host's iteration finds no items.
  static HRESULT OpenSet(const Variant& value, RastersetSource& source, ComPtr<BasicRasterDataset>& first) {
    // Lists and patterns are handled first. Only the first path is opened here; the iterator opens
    // the others when it reaches them, so a bad path further down does not make Bind fail.
    if (std::vector<String> paths = PathsIn(value); !paths.empty()) {
      source.paths = std::move(paths);
      return OpenRasterDataset(source.paths->front(), first);
    }
    if (value.vt == VT_BSTR) {
      // The value is tried as a raster before it is tried as a table, and the error of this first
      // attempt is kept for the case that both fail.
      const HRESULT result = OpenRasterDataset(String(View(value.bstrVal)), first);
      return Succeeded(result) ? result : OpenAsTable(value, result, source);
    }
    ComPtr<IUnknown> object = ObjectOf<IUnknown>(value), opened;
    // A name object only refers to the data, so it is opened and replaced by the object behind it
    // before the interfaces are queried.
    if (const auto name = object.Query<IName>()) {
      if (const HRESULT result = name->Open(&opened); Failed(result)) return OpenAsTable(value, result, source);
      object = opened;
    }
    source.catalog = object.Query<BasicTable>();
    source.singleRaster = object.Query<BasicRasterDataset>();
    if (const auto raster = object.Query<Raster>()) source.singleRaster = raster->view.Dataset();
    // A mosaic is replaced by its catalog, so that the iteration returns its items and not the
    // whole mosaic as one raster. An object that is already a table keeps its own rows.
    if (const auto mosaic = source.singleRaster.Query<IMosaicDataset>(); mosaic && !source.catalog) {
      ComPtr<IFeatureClass> catalog;
      RETURN_IF_FAILED(mosaic->get_Catalog(&catalog));
      source.catalog = catalog.Query<BasicTable>();
      source.singleRaster = nullptr;
    }
    // Null if only a catalog was found, which tells Bind to fetch the first item from the
    // iterator.
    first = source.singleRaster;
    return source.catalog || source.singleRaster ? S_OK : E_INVALIDARG;
  }

  // Opens a value that is not a raster as a table. `result` is the error if it is not a table either.
  static HRESULT OpenAsTable(const Variant& value, HRESULT result, RastersetSource& source) {
    // The reasons are saved before the table is tried, because that attempt can leave its own
    // error text. If it fails too, ClearErrors drops its text and the caller gets the result and
    // reasons of the first attempt.
    const String reasons = ErrorText();
    ComPtr<ITable> table;
    const bool isTable = Succeeded(OpenTable(value, table));
    source.catalog = table.Query<BasicTable>();
    ClearErrors();
    return isTable && source.catalog ? S_OK : ChainError(result, {}, {}, reasons);
  }

  // Finds out where the rows keep their rasters: in a field of raster type, in a field with paths,
  // or in attachments. The positions stay -1 for fields that are not found.
  static void DescribeCatalog(RastersetSource& source) {
    const Fields& fields = *source.catalog->TableFields();
    for (std::int32_t i = 0; i < fields.Count(); ++i) {
      // A field of raster type is not considered as the attribute, even if its name matches.
      if (fields[i].type == toviFieldRaster) source.rasterField = i;
      else if (!source.attributeName.empty() && EqualNoCase(fields[i].name, source.attributeName))
        source.attributeField = i;
    }
    // Only without a field of raster type is a field with paths looked for. rasterFieldHasPaths
    // then tells OpenRow to open its text values as files, and AddressOf to state them as the
    // address.
    if (source.rasterField < 0) {
      source.rasterField = FindRasterField(fields);
      source.rasterFieldHasPaths = source.rasterField >= 0;
      source.catalog->get_ExtensionProperties(&source.pathProperties);
    }
    VARIANT_BOOL hasAttachments = VARIANT_FALSE;
    // The manager is fetched only if the table reports attachments, so elsewhere a non-null
    // `attachments` is the test for them. A table that fails to answer counts as having none.
    if (const auto attached = source.catalog.Query<IAttachmentTable>();
        attached && Succeeded(attached->get_HasAttachments(&hasAttachments)) && hasAttachments)
      attached->get_AttachmentManager(&source.attachments);
  }

  // Fixes the spatial reference and the sample distance of the set, then replaces `first` by its
  // processed form. Without a template `first` is left as it is.
  HRESULT ProcessFirst(const Binding& binding, RastersetIterator& iterator, ComPtr<BasicRasterDataset>& first) {
    // This copy still has the earlier sample distance, because the iterator gets the new one
    // below. ApplyProcessingFunction does not read it.
    RastersetSource source = iterator.Source();
    const std::int32_t shape = source.catalog ? source.catalog->TableFields()->IndexOf(toviFieldGeometry) : -1;
    // The shape field of a catalog decides the reference for the whole set; the first raster's own
    // reference is used only if there is no such field.
    m_reference = shape >= 0 ? (*source.catalog->TableFields())[shape].reference : first->About().reference;
    iterator.PutGroundSampleDistance(TenCentimetresIn(m_reference));
    // This exit must stay below the two steps above, since sets without a template need the
    // reference and the distance too.
    if (!source.processingTemplate) return S_OK;
    ComPtr<BasicRasterDataset> processed;
    RETURN_IF_FAILED(binding.Check(Args::ProcessingFunction, ApplyProcessingFunction(source, *first, processed)));
    first = processed;
    ComPtr<IRasterFunction> function;
    // The template can itself contain templates. The loop below descends until it reaches a
    // function that is not one.
    first.Query<IFunctionRasterDataset>()->get_Function(&function);
    while (const auto chain = function.Query<IRasterFunctionTemplate>()) chain->get_Function(&function);
    // Null if the innermost function does not create features; the vector methods of the object
    // then return E_NOTIMPL.
    m_vectorSource = function.Query<IVectorizationFunction>();
    return S_OK;
  }

  Input m_first;
  ComPtr<IVectorizationFunction> m_vectorSource;
  // MakeVectorFields gives this reference to the shape field of the features.
  ComPtr<ISpatialReference> m_reference;
};

// Offers the bound set to the host: the iteration goes to the iterator, and the vector methods go
// to the function inside the template. Without an iterator, the count and the image space are 0,
// Reset does nothing and Next returns E_PENDING.
class RastersetObject final : public FunctionObject<RastersetFunction, IRastersetFunction, IVectorizationFunction>,
                              public RastersetMemory {
 public:
  using FunctionObject::FunctionObject;

  HRESULT Bind(IUnknown* arguments) override {
    // The old iterator goes first, so that a failed Bind cannot leave the host iterating over the
    // previous set.
    iterator = nullptr;
    return FunctionObject::Bind(arguments);
  }

  // Runs its own query for a catalog, so the position of the iteration does not change.
  HRESULT get_Count(std::int32_t* out) override {
    if (!out) return E_POINTER;
    *out = 0;
    return Guard([&]() -> HRESULT {
      if (!iterator) return S_OK;
      std::int64_t count = 0;
      RETURN_IF_FAILED(CountRasters(iterator->Source(), count));
      // The count is kept in 64 bits. From 2,147,483,648 on it does not fit the host's type, and
      // the call fails instead of returning a wrapped number.
      return std::in_range<std::int32_t>(count) ? SetOut(static_cast<std::int32_t>(count), out) : E_VALUE_32BIT;
    });
  }
  HRESULT get_ImageSpace(std::int16_t* out) override {
    return SetOut(iterator ? iterator->Source().imageSpace : std::int16_t{0}, out);
  }
  HRESULT Reset() override {
    return iterator ? Guard([&] { return iterator->Reset(); }) : S_OK;
  }
  HRESULT Next(IPropertySet** properties, IRasterDataset** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      if (!iterator) return E_PENDING;
      ComPtr<BasicRasterDataset> item;
      constexpr bool isProcessed = true;
      const HRESULT result = iterator->Next(isProcessed, properties, item);
      // S_FALSE after the last item and failures go to the host unchanged, without a raster.
      return result == S_OK ? CopyToOut(item, out) : result;
    });
  }

  HRESULT GetFields(IFields** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      const auto source = VectorSource();
      if (!source) return E_NOTIMPL;
      // Built at the first call and then reused until the next Bind.
      if (!vectorFields) RETURN_IF_FAILED(MakeVectorFields(*source));
      return CopyToOut(vectorFields, out);
    });
  }
  HRESULT GetVectorizationProperties(IPropertySet** out) override {
    const auto source = VectorSource();
    return source ? source->GetVectorizationProperties(out) : E_NOTIMPL;
  }
  HRESULT Vectorize(const PixelRectangle& window, IRaster* raster, IRecordSet** out) override {
    const auto source = VectorSource();
    return source ? source->Vectorize(window, raster, out) : E_NOTIMPL;
  }

 private:
  ComPtr<IVectorizationFunction> VectorSource() const {
    const auto bound = Bound();
    return bound ? bound->VectorSource() : nullptr;
  }

  // Creates the fields of the features, and further fields that identify the item of each feature.
  HRESULT MakeVectorFields(IVectorizationFunction& source) {
    ComPtr<IFields> given, copy;
    const auto bound = Bound();
    if (!bound) return E_PENDING;
    RETURN_IF_FAILED(source.GetFields(&given));
    // The fields are changed below, so this works on a clone and leaves those of the vectorizing
    // function untouched.
    RETURN_IF_FAILED(CloneAs(given.Get(), &copy));
    const auto fields = copy.Query<Fields>();
    if (!fields) return E_FAIL;
    // The geometry type and the Z flag are kept, and only the reference is replaced by that of the
    // set.
    if (const std::int32_t shape = fields->IndexOf(toviFieldGeometry); shape >= 0)
      fields->DefineShape((*fields)[shape].geometryType, bound->Reference(), (*fields)[shape].hasZ);
    fields->Add({.name = u"ImageURI", .type = toviFieldText, .length = 2048});
    const RastersetSource& set = iterator->Source();
    // The definition is copied from the catalog, so the attribute has the same name and type in
    // the features as in the rows.
    if (set.attributeField >= 0) fields->Add((*set.catalog->TableFields())[set.attributeField]);
    if (set.imageSpace != 0) fields->Add({.name = u"IShape", .type = toviFieldBlob});
    // Stored only when complete. After a failure it stays null, and the next GetFields tries
    // again.
    vectorFields = fields;
    return S_OK;
  }
};

constexpr FunctionClass about{
    .clsid = "BDA0C6A5-4D0D-4F5C-9E54-0C2B6C0E7A31"_guid,
    .name = u"RastersetFunction",
    .description = u"Manage a set of rasters",
    .help = u"A set of rasters that a program reads one by one.",
    .firstDocumentVersion = 11,
    .streamVersions = {{.sinceDocumentVersion = 10}},
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, RastersetObject> entry({.clsid = "3F0B7C52-7C6E-4E0C-8A5B-64D0B1F5A9E2"_guid,
                                                         .firstDocumentVersion = 10});

}  // namespace
}  // namespace tovi
