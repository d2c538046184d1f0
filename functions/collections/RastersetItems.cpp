/*
 * Steps through a raster set and delivers one dataset per call, on request processed by the
 * template and accompanied by properties. Next asks the catalog, the list of paths or the single
 * raster. In a catalog, a cursor moves along the rows, and each row supplies its raster from a
 * field, a path or its attachments. Facts about the current row stay in members, because Describe
 * and later attachments of the same row need them. A catalog needs Reset before the first Next,
 * since Reset opens the cursor.
 */
#include "functions/collections/RastersetItems.h"

#include "functions/collections/AppliedTemplate.h"
#include "platform/host/geometry/Shape.h"
#include "platform/host/rasters/RasterCatalog.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/Opening.h"

namespace tovi {

// Numbers are converted to text. A field that is absent, null or of another type gives an empty
// string, and Describe then leaves the property out.
static String TextOf(Row& row, TextView field) {
  Variant value;
  const std::int32_t position = row.TableFields()->IndexOf(field);
  const bool isFound = position >= 0 && row.get_Value(position, &value) == S_OK;
  return isFound && (value.vt == VT_BSTR || IsNumeric(value)) ? To<String>(value) : String();
}

static ComPtr<IMapPoint> CenterOf(IGeometry* shape) {
  if (const auto point = Query<IMapPoint>(shape)) return point;
  return shape ? CentroidOf(shape) : nullptr;
}

HRESULT ApplyProcessingFunction(const RastersetSource& source, BasicRasterDataset& item,
                                ComPtr<BasicRasterDataset>& out) {
  const auto prepareCopy = [&](IRasterFunctionTemplate& applied) {
    const auto arguments =
        CallGetter(&applied, &IRasterFunctionTemplate::get_Arguments).Query<IRasterFunctionArguments>();
    // Only a value other than 0 is passed on, so for rasters on the map the template keeps its own
    // setting.
    if (source.imageSpace != 0 && arguments) arguments->PutValue(u"ImageSpace", Variant(source.imageSpace));
  };
  return ApplyTemplate({.function = source.processingTemplate,
                        .argument = u"Raster",
                        .value = Variant(item.Identity()),
                        .arguments = source.arguments,
                        .prepareCopy = prepareCopy},
                       out);
}

// Returns all row state to that of a new iterator and searches again, so the iteration starts over
// at the first item.
HRESULT RastersetIterator::Reset() {
  m_rows = nullptr;
  m_attachments = nullptr;
  m_nextIndex = 0;
  m_rowIdentifier = -1;
  m_attribute = {};
  m_address = m_source.catalogAddress;
  return m_source.catalog ? m_source.catalog->Search(m_source.filter, /*recycling=*/VARIANT_FALSE, &m_rows) : S_OK;
}

HRESULT RastersetIterator::Next(bool isProcessed, IPropertySet** properties, ComPtr<BasicRasterDataset>& out) {
  if (properties) *properties = nullptr;
  out = nullptr;
  Item item;
  // The end of the catalog is not a failure here: the item just has no dataset, and the test below
  // turns this into S_FALSE.
  if (m_source.catalog) RETURN_IF_FAILED(NextOfCatalog(item));
  if (m_source.paths && m_nextIndex < m_source.paths->size()) {
    // The index moves on before the file is opened. If the second of three paths cannot be opened,
    // that call fails and the next one returns the third.
    const String& path = (*m_source.paths)[m_nextIndex++];
    RETURN_IF_FAILED(OpenRasterDataset(path, item.dataset));
    item.name = BaseNameOf(path);
  } else if (!item.dataset && m_nextIndex == 0 && m_source.singleRaster) {
    // Marks the single raster as returned, so the second call ends with S_FALSE.
    ++m_nextIndex;
    item.dataset = m_source.singleRaster;
  }
  if (!item.dataset) return S_FALSE;
  const ComPtr<IPropertySet> described = properties ? Describe(item) : nullptr;
  out = item.dataset;
  if (isProcessed && m_source.processingTemplate)
    RETURN_IF_FAILED(ApplyProcessingFunction(m_source, *item.dataset, out));
  // The properties are handed over only after the processing has succeeded, so a failed call
  // returns none.
  return properties ? CopyToOut(described, properties) : S_OK;
}

// ---- rows

// All attachments of a row come before the next row.
HRESULT RastersetIterator::NextOfCatalog(Item& item) {
  // An open enumerator means that the previous item was an attachment of the current row. If it
  // has another one, the loop below does not run and the row stays current.
  if (m_attachments) RETURN_IF_FAILED(NextAttachment(item));
  // Rows without a raster are skipped. The cursor is already past a row when it fails, so the next
  // call goes on with the following one.
  while (m_rows && !item.dataset) {
    ComPtr<IRow> next;
    const HRESULT fetched = m_rows->Next(&next);
    if (fetched != S_OK) return Failed(fetched) ? fetched : S_OK;
    Row& row = *next.Query<Row>();
    // Cleared first, so that a row refused by the next check does not leave the identifier of the
    // row before it.
    m_rowIdentifier = -1;
    if (!std::in_range<std::int32_t>(row.identifier))
      return ChainError(E_VALUE_32BIT, u"RastersetFunction", NumberToText(row.identifier),
                        u"The identifier does not fit 32 bits.");
    m_rowIdentifier = static_cast<std::int32_t>(row.identifier);
    // Cleared because the result of get_ShapeCopy is not checked; otherwise an item could get the
    // location of an earlier row.
    m_shape = nullptr;
    row.get_ShapeCopy(&m_shape);
    item.name = TextOf(row, u"Name");
    item.uriHash = TextOf(row, u"UriHash");
    RETURN_IF_FAILED(OpenRow(row, item));
    // Attachments are a fallback: if the field already gave a raster, those of the row are not
    // visited.
    if (!item.dataset && m_source.attachments) RETURN_IF_FAILED(NextAttachment(item));
    m_attribute = {};
    // Kept in a member because further attachments of this row skip the loop but need the same
    // value.
    if (item.dataset && m_source.attributeField >= 0) row.get_Value(m_source.attributeField, &m_attribute);
  }
  return S_OK;
}

// Leaves the item without a dataset and returns S_OK if the row has nothing to open, so that the
// caller can try the attachments or go on.
HRESULT RastersetIterator::OpenRow(Row& row, Item& item) {
  if (m_source.rasterField < 0) return S_OK;
  Variant value;
  row.get_Value(m_source.rasterField, &value);
  if (value.vt == VT_BSTR && m_source.rasterFieldHasPaths && !View(value.bstrVal).empty())
    return OpenPath(row, String(View(value.bstrVal)), item);
  if (value.vt != VT_UNKNOWN) return S_OK;
  ComPtr<Raster> raster;
  RETURN_IF_FAILED(OpenRaster(ItemSource(*m_source.catalog, row, m_source.rasterField), raster));
  item.dataset = raster->view.Dataset();
  return item.dataset ? S_OK : E_FAIL;
}

HRESULT RastersetIterator::OpenPath(Row& row, const String& path, Item& item) {
  // The path is kept as written in the row, before the prefix and suffix are added, and becomes
  // the "ImageURI" of the item.
  m_address = path;
  if (EqualNoCase(path, u"FA")) {  // the image is the row's first attachment; other attachments are ignored
    const HRESULT result = NextAttachment(item);
    m_attachments = nullptr;
    // S_FALSE, for a row without attachments, becomes S_OK, so the row is skipped and does not end
    // the iteration.
    return Failed(result) ? result : S_OK;
  }
  String location;
  if (m_source.pathProperties) {
    String prefix, suffix;
    GetPropertyText(m_source.pathProperties, u"imagePathPrefix", prefix);
    GetPropertyText(m_source.pathProperties, u"imagePathSuffix", suffix);
    // The prefix "/data/", the path "a" and the suffix ".tif" give "/data/a.tif".
    location = prefix + path + suffix;
  } else {
    location = To<String>(ItemSource(*m_source.catalog, row, m_source.rasterField));
  }
  // GDAL reads web files through this prefix. The test also matches https.
  if (StartsNoCase(location, u"http")) location.insert(0, u"/vsicurl/");
  return OpenRasterDataset(location, item.dataset);
}

// ---- attachments

HRESULT RastersetIterator::NextAttachment(Item& item) {
  // Fetches the attachments of the current row only if no enumerator is open, so m_rowIdentifier
  // must be set before this call.
  if (!m_attachments && m_source.attachments) {
    const auto row = Make<IdentifierSet>();
    row->values.insert(m_rowIdentifier);
    RETURN_IF_FAILED(m_source.attachments->GetAttachments(row, /*informationOnly=*/VARIANT_FALSE, &m_attachments));
  }
  ComPtr<IAttachment> attachment;
  const HRESULT found = m_attachments ? m_attachments->Next(&attachment) : S_FALSE;
  if (found == S_OK) return OpenAttachment(*attachment, item);
  // At the end or after a failure the enumerator is dropped, which lets NextOfCatalog move on to
  // the next row.
  m_attachments = nullptr;
  return found;
}

// A photo without georeferencing gets the location of its row.
HRESULT RastersetIterator::OpenAttachment(IAttachment& attachment, Item& item) const {
  BString name, contentType;
  attachment.get_Identifier(&item.attachmentId);
  attachment.get_Name(&name);
  attachment.get_ContentType(&contentType);
  // These properties tell where the attachment is: its catalog, row and identifier. The identity
  // function receives them as its raster, together with the extent of the row's shape.
  const ComPtr<IPropertySet> location = MakePropertySet();
  location->SetProperty(u"Catalog", Variant(m_source.catalog->Identity()));
  location->SetProperty(u"OID", Variant(m_rowIdentifier));
  location->SetProperty(u"AttachmentID", Variant(item.attachmentId));
  location->SetProperty(u"Name", Variant(name.Text()));
  location->SetProperty(u"Contenttype", Variant(contentType.Text()));
  const ComPtr<IEnvelope> extent = CallGetter(m_shape, &IGeometry::get_Envelope);
  ComPtr<Raster> raster;
  RETURN_IF_FAILED(
      ApplyFunction({u"IdentityFunction", {{u"Raster", Variant(location)}, {u"Extent", Variant(extent)}}}, raster));
  item.attachment = name.Text();
  item.dataset = raster->view.Dataset();
  return S_OK;
}

// ---- properties of an item

// Returns the path in the row, or an address below the catalog's address, without tokens.
String RastersetIterator::AddressOf(const Item& item) const {
  // Cuts at the token, so "a?token=b" becomes "a" and nothing after it gets into the properties.
  const std::ptrdiff_t token = FindNoCase(m_address, u"?token=");
  String address = token < 0 ? m_address : m_address.substr(0, static_cast<std::size_t>(token));
  // The identifier is still -1 for paths and single rasters, so the complete name of the dataset
  // serves as the address.
  if (m_rowIdentifier < 1) {  // the raster is in no catalog
    BString complete;
    item.dataset->get_CompleteName(&complete);
    address = complete.Text();
  } else if (!m_source.rasterFieldHasPaths && !item.attachment.empty()) {
    // For row 7 and attachment 3, a feature service gets "/7/attachments/3" appended. Other
    // catalogs get the name of the attachment.
    const bool isService = FindNoCase(address, u"FeatureServer") >= 0;
    address +=
        isService ? FormatString(u"/%d/attachments/%lld", m_rowIdentifier, item.attachmentId) : u"/" + item.attachment;
  } else if (!m_source.rasterFieldHasPaths) {
    // Row 7 becomes "/7" below a web address and "/RASTER.OBJECTID=7" below any other.
    const bool isWeb = address.starts_with(u"http://") || address.starts_with(u"https://");
    address += FormatString(isWeb ? u"/%d" : u"/RASTER.OBJECTID=%d", m_rowIdentifier);
  }
  if (!address.starts_with(u"http")) std::ranges::replace(address, u'\\', u'/');
  return address;
}

// Uses the row state as it is now, so it must run before the iterator moves on. "ImageID" is -1
// for items that come from no catalog.
ComPtr<IPropertySet> RastersetIterator::Describe(const Item& item) const {
  const ComPtr<IPropertySet> properties = MakePropertySet();
  if (m_source.attributeField >= 0) properties->SetProperty(m_source.attributeName.c_str(), m_attribute);
  properties->SetProperty(u"ImageURI", Variant(AddressOf(item)));
  properties->SetProperty(u"GSD", Variant(m_source.groundSampleDistance));
  properties->SetProperty(u"ImageID", Variant(m_rowIdentifier));
  if (!item.name.empty()) properties->SetProperty(u"Name", Variant(item.name));
  if (!item.uriHash.empty()) properties->SetProperty(u"UriHash", Variant(item.uriHash));
  if (m_shape)
    if (const auto center = CenterOf(m_shape)) properties->SetProperty(u"Center", Variant(center));
  return properties;
}

}  // namespace tovi
