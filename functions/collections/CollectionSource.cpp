/*
 * Turns what a caller gives as a collection (a raster, a table, a name, a pattern or a service
 * address) into a dataset and, if it has one, a catalog, and then narrows these to the items of a
 * query. All results travel in one CollectionSource, which the steps fill in turn. Opening comes
 * first and sets the dataset and the catalog; querying needs both and derives the filter and the
 * extents; selecting comes last and writes that filter into a copy of the dataset's function
 * chain. Opening makes several attempts, so expected failures clear the error info before the next
 * attempt starts.
 */
#include "functions/collections/CollectionSource.h"

#include "functions/collections/DatedImages.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/rasters/RasterCatalog.h"
#include "platform/query/WhereClause.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/Opening.h"
#include "platform/toolkit/binding/RasterFunction.h"
#include "platform/toolkit/catalogs/MosaicFunction.h"
#include "platform/toolkit/catalogs/MultidimensionalRasterFunction.h"
#include "platform/toolkit/catalogs/Outlines.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {
namespace {

using Args = RasterCollectionFunctionArguments;

// A string is returned unchanged; the path of any other value is the NameString of its IName.
String PathOf(const Variant& value) {
  if (value.vt == VT_BSTR) return String(View(value.bstrVal));
  return String(CallGetter(ObjectOf<IName>(value), &IName::get_NameString).Text());
}

// Opens a name like NETCDF:"a.nc":rain under the library's name a.nc\rain, which gives slices; GDAL would open them as
// bands. Null for other names.
ComPtr<Raster> OpenSlicesOfVariable(TextView name) {
  const TextView file = FilePathIn(name);
  // The view `file` points into `name`, so the pointer difference is the offset just behind the
  // file. In NETCDF:"a.nc":rain this is 12, the closing quote. The search for a colon from there
  // skips the one behind NETCDF, finds the one at 13, and the variable starts at 14.
  const auto end = static_cast<std::size_t>(file.data() + file.size() - name.data());
  const std::size_t colon = name.find(u':', end);
  if (colon == TextView::npos) return nullptr;
  // Leading slashes of a variable's path are dropped. If nothing else follows the colon, the
  // search gives npos, and the minimum keeps substr within the name, so that it returns an empty
  // text instead of throwing.
  const TextView variable = name.substr(std::min(name.find_first_not_of(u'/', colon + 1), name.size()));
  ComPtr<Raster> raster;
  const bool opens = Succeeded(OpenRaster(Variant(String(file) + u"\\" + String(variable)), raster));
  // A failure is an ordinary answer here, so it must not leave a message for the caller's later
  // errors.
  ClearErrors();
  return opens && raster->Slices() ? raster : nullptr;
}

// Opens the mosaic of a table's rasters.
HRESULT OpenCatalog(const ComPtr<ITable>& table, ComPtr<Raster>& out, String& tableName) {
  auto items = table.Query<BasicTable>();
  if (!items) return E_INVALIDARG;
  // Checked before the outlines are added, so that a table without rasters fails with a message of
  // its own.
  if (FindRasterField(*items->TableFields()) < 0) return ChainError(E_INVALIDARG, {}, {}, noRasterField);
  RETURN_IF_FAILED(AddOutlines(items));
  // The caller's name is replaced only if the table states one.
  if (BString name; items->get_Name(&name) == S_OK) tableName = name.Text();
  return ApplyFunction({u"MosaicFunction", {{u"Catalog", Variant(items->Identity())}}}, out);
}

toviGeometryType TypeOf(IGeometry* geometry) { return CallGetter(geometry, &IGeometry::get_GeometryType); }

// Returns a part of a geometry bag in a form that can be united with others; null if it is empty.
ComPtr<IGeometry> SimplePart(const ComPtr<IGeometry>& part, std::size_t index) {
  const std::string at = "at index = " + std::to_string(index);
  VARIANT_BOOL isEmpty = VARIANT_TRUE;
  // `isEmpty` starts as true and a failing call counts as empty, so a part that cannot be examined
  // is left out rather than united.
  if (!part || part->get_IsEmpty(&isEmpty) != S_OK || isEmpty) {
    RasterLogMessage("RCF::Bind - geometry is empty " + at);
    return nullptr;
  }
  RasterLogMessage("RCF::Bind - geometry " + at + ", type = " + std::to_string(TypeOf(part)));
  // Only polygons are united with themselves, which resolves overlapping rings; other types pass
  // through. Getting the same object back counts as being simple already, and null means that the
  // part is dropped by UniteParts.
  const ComPtr<IGeometry> simple = TypeOf(part) == toviGeometryPolygon ? UniteAreas(part) : part;
  if (simple == part) RasterLogMessage("RCF::Bind - geometry is simple");
  else RasterLogMessage("RCF::Bind - geometry is NOT simple");
  if (!simple) RasterLogMessage("RCF::Bind - geometry can't be simplified");
  else if (simple != part) RasterLogMessage("RCF::Bind - geometry " + at + " simplified");
  return simple;
}

// Unites all parts that are not empty.
ComPtr<IGeometry> UniteParts(IGeometry* bag) {
  const std::vector<ComPtr<IGeometry>> parts = PartsOf(bag);
  RasterLogMessage("RCF::Bind - is geometry bag, count = " + std::to_string(parts.size()));
  ComPtr<IGeometry> all;
  // The first usable part starts the union and later ones are added to it. With the parts empty,
  // A, B, the result is first A, then A with B. If no part is usable, it stays null.
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const ComPtr<IGeometry> part = SimplePart(parts[i], i);
    if (!part) continue;
    ComPtr<IGeometry> both = all ? UniteShapes(all, part) : part;
    if (!both) {
      RasterLogMessage("RCF::Bind - union failed, hr = " + std::to_string(E_FAIL));
      // A bag is no area for IsArea, so PutSelection then selects by item numbers instead of
      // setting a clip geometry.
      both = MakeBag({{all, part}});  // selects the same items
    }
    all = both;
    RasterLogMessage("RCF::Bind - has union result");
  }
  return all;
}

HRESULT ReadQueryGeometry(const Binding& binding, ComPtr<IGeometry>& out) {
  RETURN_IF_FAILED(
      binding.Check(Args::QueryGeometry, binding.Typed<IRasterCollectionFunctionArguments>()->get_QueryGeometry(&out)));
  RasterLogMessage(out ? "RCF::Bind - got query geometry" : "RCF::Bind - no query geometry");
  // A bag whose parts are all empty becomes null here, and the query continues as if no geometry
  // had been given.
  if (TypeOf(out) == toviGeometryBag) out = UniteParts(out);
  return S_OK;
}

void LogQueryGeometry(IGeometry* geometry, bool isClipped) {
  // Type and envelope are only needed for the messages, so nothing is computed when the log is
  // off. Failures are logged, and do not stop the query.
  if (!RasterLogIsEnabled()) return;
  if (!geometry) return RasterLogMessage("RCF::Bind - ipGeometry is null");
  ComPtr<IEnvelope> box;
  RasterLogMessage("RCF::Bind - query geometry type = " + std::to_string(TypeOf(geometry)) +
                   ", clip with geometry = " + std::to_string(isClipped));
  if (Failed(geometry->get_Envelope(&box)))
    return RasterLogMessage("RCF::Bind - failed to get extent from current query geometry");
  const WKSEnvelope bounds = CoordsOf(box);
  RasterLogMessage("RCF::Bind - envelope: " +
                   ToUtf8(FormatString(u"%f, %f, %f, %f", bounds.xmin, bounds.ymin, bounds.xmax, bounds.ymax)));
}

// Lines and points select items, but contain no pixels.
bool IsArea(IGeometry* geometry) {
  return TypeOf(geometry) == toviGeometryPolygon || TypeOf(geometry) == toviGeometryEnvelope;
}

// Selects by item numbers instead of by shape. The catalog evaluates the whole filter, and the
// result is intersected with the set that the mosaic already has: {1, 2, 5} and a query result of
// {2, 5, 9} leave {2, 5}. Without an earlier set, the whole query result is used.
HRESULT RestrictToItems(IMosaicFunction& mosaic, const CollectionSource& source) {
  ComPtr<IIdentifierSet> given;
  ComPtr<ILongArray> selected;
  RETURN_IF_FAILED(mosaic.get_ExtraFilterDefinition(&given));
  RETURN_IF_FAILED(source.catalog->GetItemIDs(source.filter, &selected));
  const auto earlier = given.Query<IdentifierSet>();
  const auto items = Make<IdentifierSet>();
  for (const std::int32_t item : ElementsOf(selected))
    if (!earlier || earlier->values.contains(item)) items->values.insert(item);
  return mosaic.putref_ExtraFilterDefinition(items);
}

// Changes the mosaic in place, so callers pass one that belongs to their copy. `arguments` are
// those of the mosaic function, or null if there are none to adjust.
HRESULT PutSelection(IMosaicFunction& mosaic, IRasterFunctionArguments* arguments, const CollectionSource& source,
                     const Variant& operation) {
  if (source.filter) {
    BString clause;
    // The mosaic's own extra clause is kept and combined with that of the filter; overwriting it
    // would bring back items that were excluded before.
    RETURN_IF_FAILED(mosaic.get_ExtraWhereClause(&clause));
    RETURN_IF_FAILED(
        mosaic.put_ExtraWhereClause(CombineQueryExpression(clause, source.filter->terms.whereClause).c_str()));
  }
  // An area can both select and clip, so the mosaic gets it directly. Other geometries would clip
  // everything away, and are turned into item numbers.
  if (IsArea(source.queryGeometry)) RETURN_IF_FAILED(mosaic.putref_ClipGeometry(source.queryGeometry));
  else if (source.queryGeometry) RETURN_IF_FAILED(RestrictToItems(mosaic, source));
  const auto object = ObjectOf<IMosaicOperator>(operation);
  // Neither a code nor an operator object means that the mosaic keeps its operator.
  if (operation.vt != VT_I4 && !object) return S_OK;
  if (arguments) arguments->Remove(u"MosaicOperator");  // because this argument would take precedence
  return object ? mosaic.putref_CustomMosaicOperator(object)
                : mosaic.put_MosaicOperator(static_cast<rstMosaicOperatorType>(operation.lVal));
}

// Copies the dataset, and applies the selection to its mosaic, which may be the input of further functions.
HRESULT CopySelected(BasicRasterDataset& dataset, const CollectionSource& source, const Variant& operation,
                     ComPtr<BasicRasterDataset>& out) {
  // Works down the chain recursively and copies the function and arguments of each level on the
  // way, so that the original chain stays as it was. A dataset without a function chain has no
  // mosaic to restrict, and makes the whole selection fail.
  const auto chain = Query<IFunctionRasterDataset>(dataset.Identity());
  ComPtr<IRasterFunction> function, copy;
  ComPtr<IUnknown> arguments;
  if (!chain) return E_FAIL;
  RETURN_IF_FAILED(chain->get_Function(&function));
  RETURN_IF_FAILED(chain->get_Arguments(&arguments));
  RETURN_IF_FAILED(CopyFunction(function, copy));
  // Arguments of another class cannot be copied or changed here; `values` is then null, and the
  // new dataset gets the original object.
  ComPtr<BasicFunctionArguments> values = arguments.Query<BasicFunctionArguments>();
  if (values) values = values->Copy();
  if (const auto mosaic = copy.Query<IMosaicFunction>()) {
    RETURN_IF_FAILED(PutSelection(*mosaic, values, source, operation));
  } else if (values && !copy.Query<IMultidimensionalRasterFunctionImpl>()) {  // that function reads a file with slices
    // The mosaic may lie below either input. A name that is absent or does not open to a raster
    // with a dataset is skipped; each other input is replaced by its restricted copy.
    for (const char16_t* name : {u"Raster", u"RasterCollection"}) {
      ComPtr<Raster> input;
      ComPtr<BasicRasterDataset> selected;
      if (!values->Has(name) || Failed(OpenRaster(values->Value(name), input)) || !input->view.Dataset()) continue;
      RETURN_IF_FAILED(CopySelected(*input->view.Dataset(), source, operation, selected));
      RETURN_IF_FAILED(values->PutValue(name, Variant(selected->Identity())));
    }
  }
  // This must follow the loop, because the dataset is built from the arguments with the replaced
  // inputs.
  RETURN_IF_FAILED(MakeFunctionDataset(copy, values ? values->Identity() : arguments.Get(), out));
  ComPtr<IUnknown> inner;  // a mosaic that the function has created itself
  if (const auto variables = copy.Query<IMultidimensionalRasterFunctionImpl>()) variables->get_MosaicFunction(&inner);
  const auto mosaic = inner.Query<IMosaicFunction>();
  // No arguments are passed, because the ones at hand belong to the outer function and not to this
  // inner mosaic.
  return mosaic ? PutSelection(*mosaic, /*arguments=*/nullptr, source, operation) : S_OK;
}

}  // namespace

HRESULT SelectItems(const Variant& operation, CollectionSource& source) {
  // With nothing to select and no operator to set, the dataset stays the shared one and no chain
  // is copied.
  if (!source.filter && IsEmpty(operation)) return S_OK;
  ComPtr<BasicRasterDataset> selected;
  RETURN_IF_FAILED(CopySelected(*source.dataset, source, operation, selected));
  // Replaced only after success. `source.catalog` is not replaced and still lists all items, so
  // later queries of it must pass `source.filter`.
  source.dataset = selected;
  return S_OK;
}

// `server` keeps the scheme and all folders; `service` is the last part of the path.
struct ImageServiceAddress {
  String server, service;  // without credentials
};
// Parses "https://host/path/Service?token=…".
static std::optional<ImageServiceAddress> ParseImageServiceURL(TextView url) {
  const std::size_t scheme = url.find(u"://");
  if (scheme == TextView::npos) return std::nullopt;
  TextView address = url.substr(scheme + 3);  // behind "://"
  // The query goes first, so that a slash or an @ within it is not mistaken for a part of the
  // address.
  address = address.substr(0, address.find_first_of(u"?#"));
  // Only the text before the first slash can name a user, so an @ in the path is kept.
  if (const std::size_t user = address.substr(0, address.find(u'/')).rfind(u'@'); user != TextView::npos)
    address.remove_prefix(user + 1);
  while (address.ends_with(u'/')) address.remove_suffix(1);
  const std::size_t slash = address.rfind(u'/');
  // A bare host names no service.
  if (slash == TextView::npos) return std::nullopt;
  return ImageServiceAddress{String(url.substr(0, scheme + 3)).append(address.substr(0, slash)),
                             String(address.substr(slash + 1))};
}

// Tries the value as a raster, then as a pattern of images, then as a table. On failure, the
// message is the one from the first attempt unless a later step has a more specific one.
HRESULT OpenCollection(const Variant& value, CollectionSource& out) {
  RasterLogMessage("RasterCollectionFunction::Bind - trying to open object as dataset");
  // Lists are refused before PathOf, which expects a string or an object with a name.
  if (IsEmpty(value) || ObjectOf<IArray>(value) || ObjectOf<IStringArray>(value) || ObjectOf<IVariantArray>(value))
    return ChainError(E_FAIL, {}, {}, u"It needs one pattern, like \"ndvi_*.tif\", or a table of images, not a list.");
  const String path = PathOf(value);
  if (StartsNoCase(path, u"http://") || StartsNoCase(path, u"https://"))
    if (const auto address = ParseImageServiceURL(path)) {
      // The raster is still opened by the full value; the service name is recorded because
      // QueryCollection clips only collections from services.
      out.serviceName = address->service;
      RasterLogMessage("RCF::Open - service name = " + ToUtf8(address->service) +
                       ", server URL = " + ToUtf8(address->server));
    }
  ComPtr<Raster> raster;
  const HRESULT result = ObjectOf<ITable>(value) ? E_INVALIDARG : OpenRaster(value, raster);
  // The text must be taken now, since the next attempts clear the error info. `refuse` raises it
  // again if they fail too.
  const String reasons = Failed(result) ? ErrorText() : String();
  const auto refuse = [&] { return reasons.empty() ? result : ChainError(result, {}, {}, reasons); };
  // The path must have failed to open and must not exist as a file, so an existing file a[1].tif
  // is not treated as a pattern.
  const bool isPattern = Failed(result) && !FileExists(path) && path.find_first_of(u"*?[") != String::npos;
  const bool mayBeDated = out.isMultidimensional && raster && !raster->Slices() && FileExists(path) &&
                          raster->BandCount() == 1 &&  // several bands may be dates themselves
                          !Query<IImageCatalog>(raster->view.Dataset()->Identity());
  // A pattern without a match is returned as it is.
  const std::vector<String> images = isPattern ? FindRasters(path) : std::vector{path};
  // A pattern that matched nothing has itself as its first image, and goes on to the attempt as a
  // table.
  if (mayBeDated || images[0] != path) {
    ClearErrors();
    ComPtr<BasicTable> table;
    const HRESULT listed = MakeTableOfImages(images, out.variable, table);
    if (listed == S_FALSE) return refuse();  // one of the images is a series itself
    // A single raster that cannot be dated is no error: it stays open as a plain raster, without a
    // table. For a pattern, the message about the offending image is returned.
    if (Failed(listed) && !mayBeDated) return listed;
    ClearErrors();
    if (table) RETURN_IF_FAILED(OpenCatalog(table, raster, out.name));
    // The table holds its dates in this column, which makes it the dimension of the slices.
    if (table) out.dimensions = c_name_StdTime;
  } else if (Failed(result)) {
    ClearErrors();
    if (Failed(OpenTable(value, out.table))) {
      ClearErrors();
      // Reports why the value is no raster, not why it is no table.
      return refuse();
    }
    RETURN_IF_FAILED(OpenCatalog(out.table, raster, out.name));
  }
  if (!raster->Slices())
    if (const ComPtr<Raster> slices = OpenSlicesOfVariable(path)) raster = slices;
  out.dataset = raster->view.Dataset();
  out.catalog = Query<IImageCatalog>(out.dataset ? out.dataset->Identity() : nullptr);
  // A name taken from the mosaic's table is kept.
  if (BString name; out.dataset && out.name.empty() && out.dataset->get_Name(&name) == S_OK) out.name = name.Text();
  return out.dataset ? S_OK : E_FAIL;
}

// Returns "( a ) AND ( b )". A clause that starts with "objectid" comes first, because it selects the fewest rows.
static String CombineCollectionClauses(TextView catalogClause, TextView givenClause) {
  constexpr TextView identifier = u"objectid";
  // With the catalog clause "year = 2020" and the given clause "OBJECTID < 9", the given one comes
  // first. If both or neither start with objectid, the catalog's does.
  const bool isGivenFirst = !StartsNoCase(catalogClause, identifier) && StartsNoCase(givenClause, identifier);
  return isGivenFirst ? CombineQueryExpression(givenClause, catalogClause)
                      : CombineQueryExpression(catalogClause, givenClause);
}

// Needs an opened source with both catalog and dataset. It only describes the selection; the
// dataset is restricted later by SelectItems.
HRESULT QueryCollection(const Binding& binding, const String& assignedClause, CollectionSource& source) {
  RasterLogMessage("RasterCollectionFunction::Bind - has image catalog");
  RasterLogMessage("RasterCollectionFunction::Bind - variable = " + ToUtf8(source.variable) +
                   ", dimensionNames = " + ToUtf8(source.dimensions));
  const auto log = [](const char* what, TextView text) {
    if (!text.empty()) RasterLogMessage("RasterCollectionFunction::Bind - " + std::string(what) + ToUtf8(text));
  };
  const String givenClause = assignedClause.empty() ? Args::WhereClause(binding) : assignedClause;
  log("where clause = ", givenClause);
  BString catalogClause;
  source.catalog->get_WhereClause(&catalogClause);
  log("where clause from input MD or image service = ", catalogClause);
  const String clause = CombineCollectionClauses(catalogClause, givenClause);
  log("combined where clause = ", clause);

  ComPtr<IPropertySet> options;
  // The options may come as a property set or within an object that holds one.
  const Variant given = Args::FilterOptions(binding);
  if (const auto holder = ObjectOf<IFilterOptions>(given)) holder->get_Options(&options);
  else options = ObjectOf<IPropertySet>(given);

  RETURN_IF_FAILED(ReadQueryGeometry(binding, source.queryGeometry));
  source.clipsToQueryGeometry = TypeOf(source.queryGeometry) == toviGeometryPolygon && !source.serviceName.empty();
  LogQueryGeometry(source.queryGeometry, source.clipsToQueryGeometry);
  // With nothing to select by, the filter stays null and the extents stay empty, by which
  // SelectItems and the function's output extent recognize that all items are used.
  if (clause.empty() && !source.queryGeometry && !options) return S_OK;

  RasterLogMessage("RasterCollectionFunction::Bind - set up query filter");
  source.filter = MakeQueryFilter({.whereClause = clause, .geometry = source.queryGeometry, .options = options});
  ComPtr<IEnvelope> extent;
  RETURN_IF_FAILED(binding.Check(Args::RasterCollection, source.catalog->GetExtent(source.filter, &extent)));
  RasterLogMessage("RasterCollectionFunction::Bind - done computing extent");
  source.extentOfItems = CoordsOf(extent);
  // An empty extent is taken as a selection without items, and refused before a mosaic is built
  // from it.
  if (source.extentOfItems.IsEmpty())
    return binding.Refuse(Args::RasterCollection, E_FAIL, u"The query selects no item of the catalog.");
  const ComPtr<ISpatialReference> reference = source.dataset->About().reference;
  // Both extents must be in the dataset's reference before they are intersected, and the filter's
  // extent may come in another one.
  RETURN_IF_FAILED(Project(source.extentOfItems, ReferenceOf(extent), reference));
  // For lines and points `queriedExtent` stays empty, so the output covers the selected items
  // entirely.
  if (!IsArea(source.queryGeometry)) return S_OK;
  ComPtr<IEnvelope> box;
  RETURN_IF_FAILED(source.queryGeometry->get_Envelope(&box));
  WKSEnvelope queried = CoordsOf(box);
  RETURN_IF_FAILED(Project(queried, ReferenceOf(source.queryGeometry), reference));
  // Items from x = 0 to 10 and a query from 6 to 14 leave 6 to 10.
  source.queriedExtent = Intersection(source.extentOfItems, queried);
  return source.queriedExtent.IsEmpty()
             ? binding.Refuse(Args::QueryGeometry, E_FAIL, u"It does not overlap any raster.")
             : S_OK;
}

}  // namespace tovi
