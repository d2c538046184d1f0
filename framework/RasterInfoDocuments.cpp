// Stores raster infos as streams, XML and JSON. Each form has its own order and its own selection of properties.
#include "framework/RasterInfo.h"
#include "platform/host/documents/JsonTexts.h"
#include "platform/host/pixels/PixelRows.h"

namespace tovi {

constexpr std::int32_t maximumBands = 1 << 20;  // a document with more is damaged

// Returns one value for all bands, or an array with one for each. The array has the type of the last value if that can
// hold them all, and otherwise has doubles. A band without NoData has an empty element.
static Variant MakeNoData(std::vector<Variant> values) {
  for (Variant& value : values) {
    if (double number = 0; value.vt == VT_BSTR && JSONTo(value, number)) value = number;  // JSON has NaN as a text
    if (!IsNumeric(value)) value = Variant();
  }
  if (values.size() == 1) return values[0];
  VARTYPE kind = values.back().vt;
  const auto isHeld = [&](Variant value) {
    const double number = To<double>(value);
    return Succeeded(value.ChangeType(kind)) && To<double>(value) == number;
  };
  if (!std::all_of(values.begin(), values.end(), isHeld)) kind = VT_R8;
  if (!std::all_of(values.begin(), values.end(), [](const Variant& value) { return IsNumeric(value); }))
    kind = VT_VARIANT;
  Variant array = MakeArray(kind, values.size());
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (kind == VT_VARIANT) {
      ArrayElements<VARIANT>(array, kind)[i] = values[i].Detach();
      continue;
    }
    const std::size_t size = ElementSize(kind);
    values[i].ChangeType(kind);
    std::memcpy(static_cast<char*>(array.parray->data) + i * size, &values[i].llVal, size);
  }
  return array;
}

// Returns one value for each band. If the number of bands is not stated, it is that of the values.
static std::vector<Variant> ListNoData(const Variant& noData, std::int32_t bands) {
  if (bands < 1) bands = noData.vt & VT_ARRAY && noData.parray ? static_cast<std::int32_t>(noData.parray->Count()) : 1;
  return ListOf(bands, [&](std::int32_t band) { return NoDataElement(noData, band); });
}

void RasterInfo::Persist(Archive& archive) {
  if (archive.form == Archive::Stream) PersistStream(archive);
  else if (archive.form == Archive::Xml) PersistXml(archive);
  else PersistJSON(archive);
  if (!archive.reads) return;
  if (m_bandCount > maximumBands || m_pixelType < rstUnknown || m_pixelType > rstRecord22) archive.Note(E_FAIL);
}

void RasterInfo::PersistStream(Archive& archive) {
  archive(c_xml_element_GeodataXform, m_transform);
  archive(c_xml_element_Extent, m_extent);
  archive(u"NativeSpatialReference", m_nativeReference);
  archive(c_xml_element_NativeExtent, m_nativeExtent);
  archive(u"PixelSizeX", m_cellSize.x);
  archive(u"PixelSizeY", m_cellSize.y);
  archive(u"BandCount", m_bandCount);
  archive(c_xml_element_PixelType, m_pixelType);
  archive(u"NoData", m_noData);
  archive(u"BlockWidth", m_blockWidth);
  archive(u"BlockHeight", m_blockHeight);
  archive(u"FirstPyramidLevel", m_firstPyramidLevel);
  archive(u"MaximumPyramidLevel", m_maximumPyramidLevel);
  archive(u"Flag1", m_computesOnAnyGrid);
  if (archive.version >= 2) archive(u"Origin", m_origin);
  if (archive.version >= 3) archive(u"Format", m_format);
  if (archive.version >= 4) {
    archive.List(u"Statistics", c_xml_type_RasterStatistics, m_statistics);
    archive.List(u"Histograms", c_xml_type_RasterHistogram, m_histograms);
  }
  if (archive.version >= 5) archive(u"Colormap", m_colormap);
  if (archive.version >= 6) {
    ComPtr<IPnt> pair;  // two numbers for hosts
    get_ValuePair(&pair);
    archive(u"ValuePair", pair);
    put_ValuePair(pair);
  }
  if (archive.version >= 7) archive(u"PyramidResamplingType", m_pyramidResamplingType);
  if (archive.version >= 8) {
    std::int32_t rows = 0;
    get_AttributeTableRowCount(&rows);
    archive(u"AttributeTableRowCount", rows);
    archive(u"AttributeTableRowLimit", m_attributeTableRowLimit);
    if (rows >= 1 && m_attributeTableRowLimit >= 1) {
      ComPtr<IRecordSet> records = m_tableInDocument;
      if (m_attributeTable && !archive.reads) {
        constexpr std::int32_t firstRows = 200;  // number of rows that are stored if the table exceeds the limit
        const auto fill = Create<IRecordSetFill>(CLSID_RecordSet);
        fill->put_RowLimit(rows > m_attributeTableRowLimit ? firstRows : rows);
        archive.Note(fill->Init(m_attributeTable.Query<ITable>(), /*filter=*/nullptr));
        records = fill.Query<IRecordSet>();
      }
      archive(u"AttributeTable", records);
      if (archive.reads) m_tableInDocument = records;
    }
    if (archive.reads) m_rowCountInDocument = rows;
  }
}

void RasterInfo::PersistXml(Archive& archive) {
  archive(u"Origin", m_origin, c_xml_type_Point);
  archive(u"BlockWidth", m_blockWidth);
  archive(u"BlockHeight", m_blockHeight);
  archive(u"PixelSizeX", m_cellSize.x);
  archive(u"PixelSizeY", m_cellSize.y);
  archive(c_xml_element_GeodataXform, m_transform, u"GeodataXform");
  archive(c_xml_element_Extent, m_extent, c_xml_type_Envelope);
  archive(u"NativeSpatialReference", m_nativeReference, c_xml_type_SpatialReference);
  archive(c_xml_element_NativeExtent, m_nativeExtent, c_xml_type_Envelope);
  archive(u"BandCount", m_bandCount);
  String type = PixelTypeName(m_pixelType);
  archive(c_xml_element_PixelType, type);
  m_pixelType = PixelTypeFromName(type);

  ComPtr<IVariantArray> noData;
  if (!archive.reads && !IsEmpty(m_noData)) {
    noData = MakeVariantArray();
    for (const Variant& value : ListNoData(m_noData, m_noData.vt & VT_ARRAY ? m_bandCount : 1)) noData->Add(value);
  }
  archive(u"NoData", noData, u"ArrayOfVariant");
  if (const std::vector<Variant> values = ElementsOf(noData); archive.reads && !values.empty())
    m_noData = MakeNoData(values);

  archive(u"FirstPyramidLevel", m_firstPyramidLevel);
  archive(u"MaximumPyramidLevel", m_maximumPyramidLevel);
  archive(u"Format", m_format);
  archive.List(u"Statistics", c_xml_type_RasterStatistics, m_statistics);
  archive.List(u"Histograms", c_xml_type_RasterHistogram, m_histograms);
  archive(u"Colormap", m_colormap, c_xml_type_RasterColormap);
  archive(u"MdInfo", m_mdInfo, c_xml_type_MultidimensionalInfo);
}

void RasterInfo::PersistJSON(Archive& archive) {
  const bool reads = archive.reads;
  if (reads) {  // fields that the document lacks become null
    m_origin = nullptr;
    m_extent = nullptr;
    m_transform = nullptr;
    m_properties = nullptr;
    m_colormap = m_mdInfo = nullptr;
    m_lodInfos = nullptr;
  }
  archive(u"Origin", m_origin, c_xml_type_Point);
  archive(c_xml_element_Extent, m_extent, c_xml_type_Envelope);
  archive(c_xml_element_GeodataXform, m_transform);
  const bool isAlwaysNorthUp = m_format.starts_with(u"CACHE") || m_format.starts_with(u"ZRF");
  if (reads || (MovesPixels(m_transform) && !isAlwaysNorthUp)) archive(c_xml_element_NativeExtent, m_nativeExtent);
  // Levels that a function makes up during reads cannot be stored.
  if (reads || m_lodInfos.Query<IJSONObjectSerialize>()) archive(u"LODInfos", m_lodInfos);
  archive(u"BlockWidth", m_blockWidth);
  archive(u"BlockHeight", m_blockHeight);
  archive(u"BandCount", m_bandCount);

  bool asText = false;
  GetBoolProperty(archive.options, u"pixelTypeXMLString", asText);
  if (reads) {
    archive.Note(GetPixelType(archive.json, c_xml_element_PixelType, m_pixelType));
  } else if (String typeName = PixelTypeName(m_pixelType); asText) {
    archive(c_xml_element_PixelType, typeName);
  } else {
    archive(c_xml_element_PixelType, m_pixelType);
  }
  PersistNoData(archive);

  if (reads || (m_cellSize.x > 0 && m_cellSize.y > 0)) {
    if (reads) {  // other names of PixelSizeX and PixelSizeY
      archive(u"dx", m_cellSize.x);
      archive(u"dy", m_cellSize.y);
    }
    archive(u"PixelSizeX", m_cellSize.x);
    archive(u"PixelSizeY", m_cellSize.y);
  }
  archive(u"Format", m_format);
  archive(u"CompressionType", m_compressionType);
  archive(u"FirstPyramidLevel", m_firstPyramidLevel);
  archive(u"MaximumPyramidLevel", m_maximumPyramidLevel);
  archive(u"PacketSize", m_packetSize);
  archive(u"CompressionQuality", m_compressionQuality);
  archive(u"PyramidResamplingType", m_pyramidResamplingType);
  if (!reads && FindNoCase(m_format, u"LERC") >= 0)  // the quality of LERC is the largest error, in millionths
    archive.Note(archive.json->AddValue(u"LERCError", Variant(m_compressionQuality / 1000000.0)));
  archive(u"Properties", m_properties, c_xml_type_PropertySet);
  archive.List(u"Statistics", c_xml_type_RasterStatistics, m_statistics);
  archive.List(u"Histograms", c_xml_type_RasterHistogram, m_histograms);
  archive(u"Colormap", m_colormap, c_xml_type_RasterColormap);
  archive(u"MdInfo", m_mdInfo, c_xml_type_MultidimensionalInfo);
}

// One number for one band, otherwise an array with one for each.
void RasterInfo::PersistNoData(Archive& archive) {
  constexpr const char16_t* name = u"noData";
  if (!archive.reads) {
    if (IsEmpty(m_noData)) return;
    const ComPtr<IJSONArrayEx> array = MakeJSONArray();
    const std::vector<Variant> values = ListNoData(m_noData, m_bandCount);
    for (const Variant& value : values) archive.Note(array->AddValue(value));
    archive.Note(archive.json->AddValue(name, values.size() == 1 ? values[0] : Variant(array)));
    return;
  }
  Variant member;
  if (m_bandCount < 0 || (!TryGet(archive.json, name, member) && !TryGet(archive.json, u"NoData", member))) return;
  const auto array = ObjectOf<IJSONArray>(member);
  std::vector<Variant> values = array ? ElementsOf(array) : std::vector<Variant>{member};
  if (m_bandCount > 0 && std::ssize(values) > m_bandCount) values.resize(static_cast<std::size_t>(m_bandCount));
  if (!values.empty()) m_noData = MakeNoData(std::move(values));
}

}  // namespace tovi
