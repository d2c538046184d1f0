// Iterates over the items of a raster set.
#pragma once

#include "platform/host/tables/Attachments.h"
#include "platform/host/tables/BasicTable.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {

// The inputs of a raster set: one of the first three members is set.
struct RastersetSource {
  ComPtr<BasicRasterDataset> singleRaster;
  ComPtr<BasicTable> catalog;
  std::optional<std::vector<String>> paths;

  ComPtr<IRasterFunction> processingTemplate;  // applied to each item
  ComPtr<IUnknown> arguments;                  // the template's variables take their values from here
  std::int16_t imageSpace = 0;      // 0: on the map; else in pixel coordinates, and passed on to the template
  double groundSampleDistance = 1;  // stated for every item; Bind sets it to 0.1 metres, in units of the map

  // Only for catalogs.
  ComPtr<IQueryFilter> filter;
  ComPtr<IPropertySet> pathProperties;  // "imagePathPrefix" and "imagePathSuffix"
  ComPtr<IAttachmentManager> attachments;
  String catalogAddress;  // the URL of the catalog, from which the URLs of its rasters are derived
  String attributeName;   // the field whose value accompanies each raster
  std::int32_t rasterField = -1, attributeField = -1;
  bool rasterFieldHasPaths = false;
};

// E_FAIL if the function is not a template.
HRESULT ApplyProcessingFunction(const RastersetSource& source, BasicRasterDataset& item,
                                ComPtr<BasicRasterDataset>& out);

class RastersetIterator {
 public:
  explicit RastersetIterator(RastersetSource source)
      : m_source(std::move(source)), m_address(m_source.catalogAddress) {}

  HRESULT Reset();
  // Applies the processing function if `isProcessed`. S_FALSE after the last item. `properties` may be null. After a
  // failure, the next call returns the next item.
  HRESULT Next(bool isProcessed, IPropertySet** properties, ComPtr<BasicRasterDataset>& out);

  const RastersetSource& Source() const { return m_source; }
  void PutGroundSampleDistance(double distance) { m_source.groundSampleDistance = distance; }

 private:
  struct Item {
    ComPtr<BasicRasterDataset> dataset;
    String name, uriHash, attachment;
    std::int64_t attachmentId = -1;
  };
  HRESULT NextOfCatalog(Item& item);
  HRESULT OpenRow(Row& row, Item& item);
  HRESULT OpenPath(Row& row, const String& path, Item& item);
  HRESULT NextAttachment(Item& item);
  HRESULT OpenAttachment(IAttachment& attachment, Item& item) const;
  String AddressOf(const Item& item) const;
  ComPtr<IPropertySet> Describe(const Item& item) const;

  RastersetSource m_source;
  ComPtr<ICursor> m_rows;
  ComPtr<IEnumAttachment> m_attachments;  // of the current row
  std::int32_t m_rowIdentifier = -1;      // of the current row
  ComPtr<IGeometry> m_shape;
  Variant m_attribute;
  String m_address;             // the path in the current row, or the URL of the catalog
  std::size_t m_nextIndex = 0;  // index in the list of paths; 1 after a single raster was returned
};

}  // namespace tovi
