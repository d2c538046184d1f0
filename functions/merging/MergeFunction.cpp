// Merges the features that the functions of a catalog's items return into one collection.
#include "framework/EnumRecordSet.h"
#include "framework/QueriedFeatures.h"
#include "module/ObjectMap.h"
#include "platform/host/rasters/RasterCatalog.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/catalogs/MosaicFunction.h"

namespace tovi {
namespace {

struct IMergeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "472DB62F-82ED-4EBC-9F2C-AA47ADA12F80"_guid;
  ARGUMENT(IUnknown*, Catalog,
           .help =
               u"A mosaic or table of rasters whose functions return features, such as detected objects. The column "
               u"location, URI, Path or ImagePath has the paths of the rasters.")
  ARGUMENT(
      Variant, Fields, .kind = ArgumentKind::Table,
      .help = u"A table with the fields of the merged features. Default: the fields of the first raster's features.")
  ARGUMENT(IRasterInfo*, RasterInfo, .hasNoEffect = true)
};

class MergeFunctionArguments final : public FunctionArguments<IMergeFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Opens the catalog if it is a path.
  HRESULT get_Catalog(IUnknown** out) override;
  // The arguments do not refer to the row of a catalog.
  HRESULT Resolve(IRow*, IPropertySet*) override { return S_FALSE; }
  HRESULT Update(IRow*, IPropertySet*, IRasterFunctionArguments*) override { return S_FALSE; }

 protected:
  // Hides IRasterFunctionArguments2 from hosts, because its methods resolve references to the row of a catalog.
  void* Find(const GUID& wanted) noexcept override {
    return wanted == IRasterFunctionArguments2::iid ? nullptr : FunctionArguments::Find(wanted);
  }
};

using Args = MergeFunctionArguments;

constexpr std::int64_t noCount = -1;  // the number of features is unknown

class MergeFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }

  const ComPtr<ITable>& Items() const { return m_items; }
  const ComPtr<IFields>& FeatureFields() const { return m_fields; }

 private:
  HRESULT ReadFields(const Binding& binding, IMosaicFunction& mosaic);

  Input m_input;
  ComPtr<ITable> m_items;
  ComPtr<IFields> m_fields;  // null if no item defines them
};

// Allows only one query at a time.
class MergeObject final : public FunctionObject<MergeFunction, IMergeFunction, IVectorizationFunction2> {
 public:
  using FunctionObject::FunctionObject;

  HRESULT GetRecordSets(IQueryFilter* filter, IPropertySet* properties, IEnumRecordSet** out) override;
  HRESULT get_Text(BSTR* out) override { return CopyToOut(m_textOfHost, out); }
  HRESULT put_Text(const char16_t* text) override { return SetMember(m_textOfHost, View(text)); }
  HRESULT get_Object(IUnknown** out) override { return CopyToOut(m_objectOfHost, out); }
  HRESULT putref_Object(IUnknown* object) override { return SetMember(m_objectOfHost, object); }
  HRESULT GetTimeExtent(IUnknown* unused, double* start, double* end) override;
  HRESULT get_FootprintFeatureClass(IFeatureClass** out) override;

  HRESULT GetFields(IFields** out) override;
  HRESULT GetVectorizationProperties(IPropertySet** out) override { return SetOut(nullptr, out); }
  HRESULT Vectorize(const PixelRectangle& window, IRaster* raster, IRecordSet** out) override;
  HRESULT GetRecords(IQueryFilter* filter, IPropertySet* properties, IRecordSet** out) override;
  HRESULT BeginQuery(IQueryFilter* filter, IPropertySet* properties) override;
  HRESULT NextRow(IRowValues* row) override;
  HRESULT get_Count(std::int64_t* out) override;  // also ends the query
  HRESULT get_SelectedIdentifiers(IIdentifierSet** out) override;
  HRESULT EndQuery() override { return CloseQuery(S_OK); }

 protected:
  void PersistOwnFields(Archive& archive) override {
    if (archive.form == Archive::Stream) archive(u"FeatureCount", m_featureCount);
  }

 private:
  HRESULT Merge(IEnumRecordSet* sets, IRecordSet** out) const;
  HRESULT CloseQuery(HRESULT result) {  // returns `result`
    m_recordSets = nullptr;
    m_functionOfItem = nullptr;
    return result;
  }

  String m_textOfHost;  // only stored, like m_objectOfHost
  ComPtr<IUnknown> m_objectOfHost;
  // The number of all features, after the first get_Count without a filter; 0 if the catalog does not state it.
  std::int64_t m_featureCount = noCount;
  ComPtr<IEnumRecordSet2> m_recordSets;              // null if no query is running
  ComPtr<IVectorizationFunction2> m_functionOfItem;  // returns the item's features
  std::int64_t m_itemIdentifier = -1;                // of the item whose features are being read
};

// ---- Bind

// Opens a mosaic, or creates one from a table of rasters.
HRESULT OpenMosaic(const Variant& catalog, ComPtr<BasicRasterDataset>& out) {
  ComPtr<Raster> raster;
  if (const HRESULT opened = OpenRaster(catalog, raster); Failed(opened)) {
    ComPtr<ITable> table;
    if (Failed(OpenTable(catalog, table))) return opened;
    ClearErrors();
    RETURN_IF_FAILED(ApplyFunction({u"MosaicFunction", {{u"Catalog", Variant(table)}}}, raster));
  }
  out = raster->view.Dataset();
  return S_OK;
}

HRESULT MergeFunction::ReadFields(const Binding& binding, IMosaicFunction& mosaic) {
  const Variant fields = Args::Fields.Value(binding);
  m_fields = ObjectOf<IFields>(fields);
  if (ComPtr<ITable> table; !m_fields && !IsEmpty(fields) && Succeeded(OpenTable(fields, table)))
    table->get_Fields(&m_fields);
  if (m_fields) return S_OK;
  ComPtr<IFields> items;
  RETURN_IF_FAILED(m_items->get_Fields(&items));
  const auto known = items.Query<Fields>();
  const bool hasCategories = known && FindCategoryField(*known) >= 0;
  ComPtr<IRasterDataset> first;
  const auto implementation = Query<IMosaicFunctionImpl>(&mosaic);
  // Images have the category 1; overviews have others.
  if (implementation && Succeeded(implementation->GetRasterDataset(hasCategories ? u"Category = 1" : u"", &first)))
    if (const auto dataset = first.Query<BasicRasterDataset>())
      if (const auto features = QueriedFeaturesOf(*dataset)) features->GetFields(&m_fields);
  return S_OK;
}

HRESULT MergeFunction::Bind(Binding& binding) {
  const Variant catalog = Args::Catalog.Value(binding);
  ComPtr<BasicRasterDataset> dataset;
  if (IsEmpty(catalog)) return binding.Refuse(Args::Catalog, E_INVALIDARG);
  RETURN_IF_FAILED(binding.Check(Args::Catalog, OpenMosaic(catalog, dataset)));
  const ComPtr<IRasterFunction> function =
      CallGetter(dataset.Query<IFunctionRasterDataset>(), &IFunctionRasterDataset::get_Function);
  const auto mosaic = function.Query<IMosaicFunction>();
  if (!mosaic) return binding.Refuse(Args::Catalog, E_INVALIDARG, u"This raster has no catalog.");
  RETURN_IF_FAILED(mosaic->get_Catalog(&m_items));
  RETURN_IF_FAILED(ReadFields(binding, *mosaic));
  RETURN_IF_FAILED(binding.Open(Args::Catalog, Variant(static_cast<IRasterDataset*>(dataset)), m_input));
  return binding.Describe(
      m_input, {.values = ResultValues::AllFromInput, .cells = Cells::OfReaderOnAnyMap, .onlyRequestedBands = true});
}

// ---- the catalog

HRESULT MergeObject::GetRecordSets(IQueryFilter* filter, IPropertySet* properties, IEnumRecordSet** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  return WhenBound([&](const MergeFunction& bound) -> HRESULT {
    const auto sets = Create<IEnumRecordSetInit>(CLSID_EnumRecordSet);
    if (!sets) return REGDB_E_CLASSNOTREG;
    RETURN_IF_FAILED(sets->Init(bound.Items(), filter, properties));
    return CopyToOut(sets.Query<IEnumRecordSet>(), out);
  });
}

enum class Extreme { Lowest, Highest };
// Returns the lowest or highest number in a field; 0 if there is none.
double ExtremeOf(ITable& table, const char16_t* name, Extreme which) {
  std::int32_t field = -1;
  std::optional<double> extreme;
  if (Failed(table.FindField(name, &field)) || field < 0) return 0;
  ForEachRow(table, nullptr, [&](IRow& row) {
    Variant value;
    double number = 0;
    if (Failed(row.get_Value(field, &value)) || IsEmpty(value) || !To(value, number)) return;
    if (!extreme || (which == Extreme::Highest ? number > *extreme : number < *extreme)) extreme = number;
  });
  return extreme.value_or(0);
}

HRESULT MergeObject::GetTimeExtent(IUnknown*, double* start, double* end) {
  return WhenBound([&](const MergeFunction& bound) {
    if (start) *start = ExtremeOf(*bound.Items(), u"StartTime", Extreme::Lowest);
    if (end)  // some items, or all, may have no end
      *end = std::max(ExtremeOf(*bound.Items(), u"EndTime", Extreme::Highest),
                      ExtremeOf(*bound.Items(), u"StartTime", Extreme::Highest));
    return S_OK;
  });
}

HRESULT MergeObject::get_FootprintFeatureClass(IFeatureClass** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  const auto bound = Bound();
  if (!bound) return S_FALSE;
  const auto features = bound->Items().Query<IFeatureClass>();
  return features ? CopyToOut(features, out) : E_NOINTERFACE;
}

// ---- merged record sets

HRESULT MergeObject::GetFields(IFields** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  const auto bound = Bound();
  return bound && bound->FeatureFields() ? CopyToOut(bound->FeatureFields(), out) : E_FAIL;
}

// Finds the index of each merged field in another set. Fields at index 0 are not copied, because the first field is the
// set's own identifier.
HRESULT MapFields(IFields& merged, IFields& from, std::vector<std::int32_t>& out) {
  std::int32_t count = 0;
  RETURN_IF_FAILED(merged.get_Count(&count));
  out.assign(static_cast<std::size_t>(count), -1);
  for (std::int32_t i = 0; i < count; ++i) {
    Field field;
    RETURN_IF_FAILED(merged.get_Field(i, &field));
    if (field.isEditable) RETURN_IF_FAILED(from.FindField(field.name.c_str(), &out[static_cast<std::size_t>(i)]));
  }
  return S_OK;
}

HRESULT CopyRecords(IRecordSet& from, IFields& merged, IRecordSetFill& set, ICursor& target) {
  ComPtr<IFields> fields;
  ComPtr<ICursor> rows;
  std::vector<std::int32_t> map;
  RETURN_IF_FAILED(from.get_Fields(&fields));
  RETURN_IF_FAILED(MapFields(merged, *fields, map));
  RETURN_IF_FAILED(from.get_Cursor(/*recycling=*/VARIANT_TRUE, &rows));
  return ForEachRow(*rows, [&](IRow& row) -> HRESULT {
    ComPtr<IRowValues> copy;
    Variant identifier;
    RETURN_IF_FAILED(set.CreateRowBuffer(&copy));
    for (std::size_t i = 0; i < map.size(); ++i) {
      Variant value;
      if (map[i] < 1) continue;
      RETURN_IF_FAILED(row.get_Value(map[i], &value));
      RETURN_IF_FAILED(copy->put_Value(static_cast<std::int32_t>(i), value));
    }
    return target.InsertRow(copy, &identifier);
  });
}

HRESULT MergeObject::Merge(IEnumRecordSet* sets, IRecordSet** out) const {
  *out = nullptr;
  if (!sets) return E_INVALIDARG;
  const auto bound = Bound();
  if (!bound || !bound->FeatureFields()) return E_PENDING;
  return Guard([&]() -> HRESULT {
    const auto merged = Create<IRecordSetFill>(CLSID_RecordSet);
    ComPtr<ICursor> target;
    RETURN_IF_FAILED(merged->Create(bound->FeatureFields()));
    RETURN_IF_FAILED(merged->Insert(/*buffering=*/VARIANT_TRUE, &target));
    ComPtr<IRecordSet> next;
    HRESULT result = S_OK;
    while ((result = sets->Next(&next)) == S_OK)
      if (next) RETURN_IF_FAILED(CopyRecords(*next, *bound->FeatureFields(), *merged, *target));
    RETURN_IF_FAILED(result);
    RETURN_IF_FAILED(target->Flush());
    return CopyToOut(merged.Query<IRecordSet>(), out);
  });
}

HRESULT MergeObject::Vectorize(const PixelRectangle& window, IRaster* raster, IRecordSet** out) {
  if (!raster) return E_INVALIDARG;
  RETURN_IF_FAILED(SetOut(nullptr, out));
  return WhenBound([&](const MergeFunction& bound) -> HRESULT {
    const auto sets = Create<IEnumRecordSetInit>(CLSID_EnumRecordSet);
    if (!sets) return REGDB_E_CLASSNOTREG;
    const HRESULT result = sets->InitTile(bound.Items(), &window, raster, /*properties=*/nullptr);
    return result == S_OK ? Merge(sets.Query<IEnumRecordSet>(), out) : result;
  });
}

HRESULT MergeObject::GetRecords(IQueryFilter* filter, IPropertySet* properties, IRecordSet** out) {
  RETURN_IF_FAILED(SetOut(nullptr, out));
  ComPtr<IEnumRecordSet> sets;
  RETURN_IF_FAILED(GetRecordSets(filter, properties, &sets));
  return Merge(sets, out);
}

// ---- iteration over features

HRESULT MergeObject::BeginQuery(IQueryFilter* filter, IPropertySet* properties) {
  ComPtr<IEnumRecordSet> sets;
  RETURN_IF_FAILED(GetRecordSets(filter, properties, &sets));
  CloseQuery(S_OK);
  m_recordSets = sets.Query<IEnumRecordSet2>();
  return S_OK;
}

HRESULT MergeObject::NextRow(IRowValues* row) {
  if (!m_recordSets) return E_PENDING;
  return Guard([&]() -> HRESULT {
    while (true) {
      if (m_functionOfItem) {
        const HRESULT result = m_functionOfItem->NextRow(row);
        if (Failed(result)) return CloseQuery(result);
        if (result == S_OK) {
          ComPtr<IFields> fields;
          std::int32_t field = -1;  // for the identifier of the item
          if (row && Succeeded(row->get_Fields(&fields))) fields->FindField(u"TrajectoryID", &field);
          if (field >= 0) row->put_Value(field, Variant(m_itemIdentifier));
          return S_OK;
        }
      }
      ComPtr<IRow> item;
      ComPtr<IVectorizationFunction> source;
      m_functionOfItem = nullptr;
      if (const HRESULT result = m_recordSets->NextFunction(&item, &source); result != S_OK) return CloseQuery(result);
      item->get_OID(&m_itemIdentifier);
      m_functionOfItem = source.Query<IVectorizationFunction2>();
    }
  });
}

HRESULT MergeObject::get_Count(std::int64_t* out) {
  if (!out) return E_POINTER;
  if (!m_recordSets) return CloseQuery(E_INVALIDARG);
  const VARIANT_BOOL isFiltered = CallGetter(m_recordSets, &IEnumRecordSet2::get_IsFiltered);
  *out = noCount;
  if (m_featureCount >= 1 && !isFiltered) {
    *out = m_featureCount;
    return CloseQuery(S_OK);
  }
  std::int64_t sum = 0;
  const bool isKnown = m_recordSets->SumField(u"Count", &sum) == S_OK;
  if (isKnown) *out = sum;
  if (!isFiltered) m_featureCount = isKnown ? sum : 0;
  return CloseQuery(S_OK);
}

HRESULT MergeObject::get_SelectedIdentifiers(IIdentifierSet** out) {
  return GuardOut(out, [&]() -> HRESULT {
    if (!m_recordSets) return E_INVALIDARG;
    const auto all = Make<IdentifierSet>();
    ComPtr<IVectorizationFunction> source;
    HRESULT result = S_OK;
    while ((result = m_recordSets->NextFunction(nullptr, &source)) == S_OK) {
      ComPtr<IIdentifierSet> selected;
      const auto features = source.Query<IVectorizationFunction2>();
      if (!features) continue;  // items without features are skipped, as by NextRow
      if (result = features->get_SelectedIdentifiers(&selected); Failed(result)) break;
      if (const auto identifiers = selected.Query<IdentifierSet>())
        all->values.insert(identifiers->values.begin(), identifiers->values.end());
    }
    if (Failed(result)) return CloseQuery(result);
    CloseQuery(S_OK);
    return CopyToOut(all, out);
  });
}

constexpr FunctionClass about{
    .clsid = "8BA0F304-50C7-4DF8-B4B2-328A73DB424B"_guid,
    .name = u"MergeFunction",
    .description = u"Merge a collection of features sets",
    .help = u"Merges the vector features that functions found in many rasters.",
    .firstDocumentVersion = 300,  // the document version after 11
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, MergeObject> entry({.clsid = "AFE8C7F1-0475-4E77-8499-C14C05F9B124"_guid,
                                                     .firstDocumentVersion = 11});

}  // namespace

HRESULT MergeFunctionArguments::get_Catalog(IUnknown** out) {
  return GuardOut(out, [&]() -> HRESULT {
    ComPtr<IUnknown> stored;
    RETURN_IF_FAILED(GetObject(Catalog, &stored));
    const Variant value = Catalog.Value(*this);
    if (stored || value.vt != VT_BSTR) return stored ? CopyToOut(stored, out) : S_FALSE;
    ComPtr<BasicRasterDataset> dataset;
    RETURN_IF_FAILED(OpenMosaic(value, dataset));
    return CopyToOut(ComPtr<IUnknown>(dataset->Identity()), out);
  });
}

}  // namespace tovi
