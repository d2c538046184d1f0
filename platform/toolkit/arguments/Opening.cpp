/*
 * Turns argument values into rasters and tables, and checks whether the arguments of a function
 * can be opened. OpenRaster resolves variables and passes the target to OpenPath or OpenObject,
 * which unwraps one layer at a time and calls itself or OpenRaster until it reaches a raster, a
 * dataset or a function. References go through OpenOnce and OpenTableOnce, so inside an
 * OpeningScope repeated uses share one opening. FindUnopened asks for these openings first, so it
 * repeats the least work while the scope of the Bind still exists.
 */
#include "platform/toolkit/arguments/Opening.h"

#include "platform/host/geometry/LayerShapes.h"
#include "platform/host/rasters/RasterBand.h"
#include "platform/host/tables/Attachments.h"
#include "platform/host/tables/RecordSet.h"
#include "platform/host/tables/TableFile.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/Definitions.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/OpenedInputs.h"
#include "platform/toolkit/arguments/TableArguments.h"
#include "platform/toolkit/inputs/ConstantRaster.h"

namespace tovi {

// Every target that is not an object arrives here, so a number without a shape ends as
// E_INVALIDARG.
static HRESULT OpenPath(const VARIANT& path, ComPtr<Raster>& out) {
  if (path.vt != VT_BSTR || View(path.bstrVal).empty()) return E_INVALIDARG;
  ComPtr<BasicRasterDataset> dataset;
  RETURN_IF_FAILED(OpenRasterDataset(String(View(path.bstrVal)), dataset));
  out = dataset->FullRaster();
  return S_OK;
}

// Opens an image that is attached to a row. The property set keeps its table alive, and so the image.
static HRESULT OpenAttachment(IPropertySet& location, ComPtr<Raster>& out) {
  const auto table = ObjectOf<IAttachmentTable>(PropertyOf(&location, u"Catalog"));
  std::int64_t row = 0, wanted = 0;
  if (!table || !To(PropertyOf(&location, u"OID"), row) || !To(PropertyOf(&location, u"AttachmentID"), wanted))
    return E_INVALIDARG;
  ComPtr<IAttachmentManager> manager;
  ComPtr<IEnumAttachment> attachments;
  const auto rows = Make<IdentifierSet>();
  rows->values.insert(row);
  RETURN_IF_FAILED(table->get_AttachmentManager(&manager));
  RETURN_IF_FAILED(manager->GetAttachments(rows, /*informationOnly=*/VARIANT_FALSE, &attachments));
  // The manager was asked for all attachments of the row, so the wanted one is picked by its
  // identifier. One that matches but has no path is passed over, and the search ends with
  // E_INVALIDARG.
  for (ComPtr<IAttachment> each; attachments->Next(&each) == S_OK;) {
    std::int64_t identifier = 0;
    BString path;
    each->get_Identifier(&identifier);
    if (identifier == wanted && each->get_Path(&path) == S_OK) return OpenPath(Variant(path.Text()), out);
  }
  return E_INVALIDARG;
}

// The order of the tests decides for objects with several interfaces: what is already open comes
// first and costs nothing, then references, then functions, and containers come late. An open
// raster is returned itself, not as a copy, so a change to its view is seen by its other holders.
static HRESULT OpenObject(IUnknown* object, ComPtr<Raster>& out) {
  if (!object) return E_INVALIDARG;
  if (const auto raster = Query<Raster>(object)) {
    out = raster;
    return S_OK;
  }
  if (const auto dataset = Query<BasicRasterDataset>(object)) {
    out = dataset->FullRaster();
    return S_OK;
  }
  if (const auto item = Query<IRasterFieldValue>(object)) {
    ComPtr<IRasterDataset> dataset;
    RETURN_IF_FAILED(item->get_RasterDataset(&dataset));
    return OpenObject(Query<IUnknown>(dataset.Get()), out);
  }
  if (const auto band = Query<IRasterBand>(object)) {
    const auto raster = Make<Raster>();
    RETURN_IF_FAILED(raster->AppendBand(band));
    out = raster;
    return S_OK;
  }
  // A name may open to any of the objects handled here, so the result goes through the same tests
  // again.
  if (const auto name = Query<IName>(object)) {
    ComPtr<IUnknown> opened;
    RETURN_IF_FAILED(name->Open(&opened));
    return OpenObject(opened, out);
  }
  if (FunctionParts parts; GetFunctionParts(object, parts)) {
    // A template without a function is bound itself: it then applies the template that is registered under its name.
    if (!parts.function) parts.function = Query<IRasterFunction>(object);
    return OpenFunction(parts, out);
  }
  if (const auto function = Query<ILibraryFunction>(object))
    return OpenFunction({Query<IRasterFunction>(object), function->Arguments(), /*properties=*/{}}, out);
  // Only the first element is opened. ListsSeveral lets FindUnopened reject longer lists where a
  // single raster is expected.
  if (const auto array = Query<IArray>(object)) {
    ComPtr<IUnknown> first;
    RETURN_IF_FAILED(array->get_Element(0, &first));
    return OpenRaster(Variant(first), out);
  }
  if (const auto json = Query<IJSONObject>(object)) {  // if a path was parsed as JSON, the object still has its text
    BString path;
    RETURN_IF_FAILED(json->ToText(/*reserved=*/0, &path));
    return OpenRaster(Variant(path.Text()), out);
  }
  // The first of these arguments that is not empty decides, even if opening it then fails.
  if (const auto arguments = Query<BasicFunctionArguments>(object)) {
    // In templates, "$$RasterValue" is the input of a function without an arguments class.
    for (const char16_t* name : {u"$$RasterValue", u"Raster", u"Rasters"})
      if (const Variant value = arguments->Value(name); !IsEmpty(value)) return OpenRaster(value, out);
  }
  if (const auto set = Query<IPropertySet>(object)) return OpenAttachment(*set, out);
  return E_INVALIDARG;
}

// Whether opening the value creates a new dataset. Other values are datasets, or refer to other values.
static bool NeedsOpening(const VARIANT& value) {
  // Arrays and argument objects are not counted, because OpenObject hands their content back to
  // OpenRaster, where each value is tested on its own.
  return value.vt == VT_BSTR || ObjectOf<IName>(value) || ObjectOf<IRasterFunction>(value);
}

// Returns the numbers of a value that can become a constant raster. Texts are always paths, also in a list.
static std::vector<double> ConstantsOf(const VARIANT& value) {
  if (value.vt == VT_BSTR) return {};
  // One element that is not a number disqualifies the whole list: {1, 2} gives two constants, but
  // {1, "a.tif"} gives none.
  for (const Variant& element : ElementsOf(ObjectOf<IVariantArray>(value).Get()))
    if (!IsNumeric(element)) return {};
  return NumbersOf(value);
}

bool IsConstant(const VARIANT& value) { return !ConstantsOf(Dereference(value)).empty(); }

bool ShapeOf(const VARIANT& value, RasterShape& out) {
  ComPtr<Raster> raster = ObjectOf<Raster>(value);
  // A failure is ignored here on purpose: `raster` stays null, and the value may still describe
  // its shape as a raster info below.
  if (!raster && NeedsOpening(value)) OpenRaster(value, raster);
  if (raster) {
    out = {raster->view.grid, raster->BandCount()};
    return true;
  }
  const auto info = ObjectOf<IRasterInfo3>(value);
  // Width and height are required, while the reference, extent and band count are taken as far as
  // they are available. If the result is false, `out` may already be partly filled.
  if (!info || Failed(info->get_Width(&out.grid.columns)) || Failed(info->get_Height(&out.grid.rows))) return false;
  ComPtr<IEnvelope> extent = CallGetter(info, &IRasterInfo::get_Extent);
  info->get_SpatialReference(&out.grid.reference);
  info->get_BandCount(&out.bands);
  out.grid.extent = CoordsOf(extent);
  return out.grid.columns > 0 && out.grid.rows > 0;
}

HRESULT OpenRaster(const VARIANT& value, ComPtr<Raster>& out) {
  out = nullptr;
  const Variant target = Dereference(value);
  const auto open = [&](ComPtr<Raster>& raster) {
    return target.vt == VT_UNKNOWN ? OpenObject(target.punkVal, raster) : OpenPath(target, raster);
  };
  // Values that are already open skip OpenOnce, which would otherwise record them and return a
  // copy on later calls.
  return NeedsOpening(target) ? OpenOnce(target, open, out) : open(out);
}

HRESULT OpenRaster(const VARIANT& value, const RasterShape& shape, ComPtr<Raster>& out) {
  const Variant constant = Dereference(value);
  std::vector<double> numbers = ConstantsOf(constant);
  if (numbers.empty()) return OpenRaster(value, out);
  // A single number is repeated for each band of the shape: 7 with three bands becomes {7, 7, 7},
  // and a shape without bands still gets one. A list keeps its own length, whatever the shape
  // says.
  if (numbers.size() == 1) numbers.assign(static_cast<std::size_t>(std::max(shape.bands, 1)), numbers[0]);
  // A number in single precision is floating-point, even if it has no fraction.
  const rstPixelType type = constant.vt == VT_R4 ? rstF32 : rstUnknown;
  out = MakeConstantRaster(shape.grid, numbers, type);
  return S_OK;
}

// If an argument accepts rasters, a path in it is saved as the name of a raster, even if it leads to a table.
static HRESULT OpenNamed(IName& name, ComPtr<IUnknown>& out) {
  const HRESULT result = name.Open(&out);
  BString path;
  ComPtr<BasicTable> table;
  if (Succeeded(result) || name.get_NameString(&path) != S_OK) return result;
  ComPtr<IErrorInfo> reasons;
  // GetErrorInfo also clears the error of the thread. It is kept here so that, if the file is no
  // table either, the caller sees why the name did not open and not the error of the second
  // attempt.
  GetErrorInfo(&reasons);
  if (Succeeded(OpenTableFile(path, table))) {
    out = table.Query<IUnknown>();
    return S_OK;
  }
  SetErrorInfo(reasons);
  return result;
}

static HRESULT TryToOpenTable(const Variant& target, ComPtr<ITable>& out) {
  if (target.vt == VT_BSTR && !View(target.bstrVal).empty()) {
    ComPtr<BasicTable> table;
    RETURN_IF_FAILED(OpenTableFile(View(target.bstrVal), table));
    out = table;
    return S_OK;
  }
  ComPtr<IUnknown> object = ObjectOf<IUnknown>(target), opened;
  // The name may lead to a raster dataset, a record set or a table, so the opened object replaces
  // it and passes through the tests below.
  if (const auto name = object.Query<IName>()) {
    RETURN_IF_FAILED(OpenNamed(*name, opened));
    object = opened;
  }
  if (const auto records = object.Query<IRecordSet>()) return records->get_Table(&out);
  // For a raster dataset, its attribute table is meant. Without one, the query below gives null
  // and the result is E_INVALIDARG.
  if (const auto dataset = object.Query<BasicRasterDataset>()) object = dataset->AttributeTable();
  out = object.Query<ITable>();
  return out ? S_OK : E_INVALIDARG;
}

HRESULT OpenTable(const VARIANT& value, ComPtr<ITable>& out) {
  out = nullptr;
  const Variant target = Dereference(value);
  const auto open = [&](ComPtr<ITable>& table) { return TryToOpenTable(target, table); };
  // An object that is already open, such as a table or record set, needs no entry among the opened
  // tables.
  const bool isReference = target.vt == VT_BSTR || ObjectOf<IName>(target);
  const HRESULT result = isReference ? OpenTableOnce(target, open, out) : open(out);
  // Many callers only ask whether there is a table, and would interpret this error as a no.
  if (result == E_OUTOFMEMORY) throw std::bad_alloc();
  return result;
}

std::vector<Variant> ListedRasters(const VARIANT& value) {
  if (IsEmpty(value)) return {};
  if (const auto variants = ObjectOf<IVariantArray>(value)) return ElementsOf(variants.Get());
  if (const auto slices = ObjectOf<IRasterEnumeration>(value)) {
    ComPtr<IArray> all;
    return Succeeded(slices->GetAll(&all)) ? ListedRasters(Variant(all)) : std::vector<Variant>();
  }
  // A JSON array that cannot be read as rasters falls through and is listed as one value.
  if (Variant read; ObjectOf<IJSONArray>(value) &&
                    Succeeded(GetRasterValue(value, /*mapper=*/nullptr, /*acceptsNumbers=*/false, read)))
    return ListedRasters(read);
  std::vector<Variant> listed;
  if (const auto objects = ObjectOf<IArray>(value)) {
    for (const ComPtr<IUnknown>& object : ElementsOf(objects.Get())) listed.emplace_back(object);
  } else if (const auto paths = ObjectOf<IStringArray>(value)) {
    for (const String& path : ElementsOf(paths.Get())) listed.emplace_back(path);
  } else if (const auto nested = ObjectOf<BasicFunctionArguments>(value)) {
    // Arguments with "Rasters" stand for that list, which may be nested again. Without it, the
    // arguments are one raster, which OpenObject can open.
    return nested->Has(u"Rasters") ? ListedRasters(nested->Value(u"Rasters")) : std::vector{Variant(value)};
  } else if (const auto set = ObjectOf<IPropertySet>(value)) {
    // Only members that are objects count; numbers and texts in the set are left out.
    for (const auto& [name, member] : ValuesOf(set))
      if (member.vt == VT_UNKNOWN) listed.push_back(member);
  } else {
    listed.push_back(value);
  }
  return listed;
}

// A list of numbers such as {1, 2, 3} is one constant raster with three bands, so it does not
// count as several.
bool ListsSeveral(const VARIANT& value) {
  const Variant list = Dereference(value);
  const bool isList = ObjectOf<IVariantArray>(list) || ObjectOf<IArray>(list) || ObjectOf<IJSONArray>(list);
  return isList && !IsConstant(list) && ListedRasters(list).size() > 1;
}

static bool IsTable(const VARIANT& value) {
  ComPtr<ITable> table;
  // The cheap tests come first, because opening a table may read a file.
  if (IsOpenedTable(Dereference(value)) || (value.vt == VT_BSTR && HasTable(View(value.bstrVal)))) return true;
  return Succeeded(OpenTable(value, table));
}

static bool HasColumns(const VARIANT& value, std::span<const char16_t* const> columns) {
  ComPtr<ITable> table;
  // A table that cannot be opened passes here, because this function only reports missing columns.
  // FindUnopened tests separately whether the table opens.
  if (columns.empty() || IsEmpty(value) || Failed(OpenTable(value, table))) return true;
  for (const char16_t* name : columns) {
    std::int32_t field = -1;
    // A missing column may be reported by a failure or by a negative index, so both are tested.
    if (Succeeded(table->FindField(name, &field)) && field >= 0) continue;
    ChainError(E_INVALIDARG, {}, {}, u"The table has no column " + String(name) + u".");
    return false;
  }
  return true;
}

// A catalog may be given instead of a raster.
static bool Opens(const Variant& value) {
  // Numbers, empty values and open datasets pass without a test. For the others, the order avoids
  // work: what the current Bind has opened is not opened again, and a table is tried only after
  // the raster failed.
  const Variant target = Dereference(value);
  ComPtr<Raster> raster;
  return !NeedsOpening(target) || IsOpened(target) || Succeeded(OpenRaster(target, raster)) || IsTable(target);
}

const char16_t* FindUnopened(const BasicFunctionArguments& arguments, std::span<const ArgumentRow> rows) {
  // Whether the definition of a deleted file is still stored in the arguments.
  const auto hasDefinition = [&] {
    return arguments.Has(cachedDefinitionName) || std::ranges::any_of(rows, [&](const ArgumentRow& row) {
             return ObjectOf<IJSONObject>(arguments.ValueOf(row)) != nullptr;
           });
  };
  // A single raster has already been read by the function, possibly in a form that only this function supports.
  const bool hasSeveral = std::ranges::count_if(rows, TakesRasters) > 1;
  for (const ArgumentRow& row : rows) {
    const Variant value = arguments.ValueOf(row);
    const bool isFile = value.vt == VT_BSTR && !View(value.bstrVal).empty();
    bool opens = true;
    // Each kind has its own test, and a kind without one counts as opened. A File argument may
    // also hold the JSON itself instead of a path. The stored rows can replace a missing table,
    // but not for the argument that holds them, which would only be tested against itself.
    if (row.kind == ArgumentKind::RasterInfo) opens = Opens(value);
    else if (TakesRasters(row) && hasSeveral) opens = std::ranges::all_of(ListedRasters(value), Opens);
    else if (row.kind == ArgumentKind::File && isFile)
      opens = FileExists(View(value.bstrVal)) || hasDefinition() || ParseJSONObject(View(value.bstrVal));
    else if (row.kind == ArgumentKind::Geometry && isFile)  // without user checks, points and lines are allowed
      opens = HasShapes(String(View(value.bstrVal)), /*needsArea=*/!row.skipsUserChecks);
    else if (row.kind == ArgumentKind::Table && isFile)  // the arguments may still contain the rows of a deleted table
      opens = IsTable(value) ||
              (View(row.name) != detail::storedRowsName && IsTable(arguments.Value(detail::storedRowsName)));
    // OpenObject would take the first element of such a list and ignore the others, so the list is
    // rejected with a message. Rows that skip the user checks may still contain one.
    if (row.kind == ArgumentKind::Raster && !row.skipsUserChecks && ListsSeveral(value)) {
      ChainError(E_INVALIDARG, {}, {}, notForLists);
      opens = false;
    }
    // The columns are checked only if the value opens, so the first problem of the first failing
    // row determines the message.
    if (!opens || !HasColumns(value, row.columns)) return row.name;
  }
  return nullptr;
}

}  // namespace tovi
