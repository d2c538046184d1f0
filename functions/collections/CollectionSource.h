// The input of a raster collection: a multidimensional raster, or the items that a query selects from a catalog.
#pragma once

#include "functions/collections/RasterCollectionFunctionArguments.h"
#include "platform/toolkit/binding/Binding.h"
#include "platform/toolkit/catalogs/ImageCatalog.h"

namespace tovi {

struct CollectionSource {
  ComPtr<BasicRasterDataset> dataset;
  ComPtr<IImageCatalog> catalog;  // null if the collection is not a catalog
  ComPtr<ITable> table;           // the table that lists its images, or null
  String name;                    // of the dataset, or of the table of its mosaic
  String serviceName;             // of the image service, or empty

  // The selection from the catalog; a null filter selects all items. The dataset shows only the selected items.
  ComPtr<QueryFilter> filter;
  ComPtr<IGeometry> queryGeometry;
  bool clipsToQueryGeometry = false;  // makes pixels outside NoData
  WKSEnvelope extentOfItems;          // in the dataset's reference; empty without a filter
  WKSEnvelope queriedExtent;  // the part of `extentOfItems` that the query geometry covers; empty without a geometry

  String variable, dimensions;             // of the catalog's slices; the dimensions are separated by commas
  ComPtr<IPropertySet> newDimensionNames;  // by the old names, if the catalog renames its dimensions
  bool isMultidimensional = false;         // set it before opening to request a multidimensional collection
};

// Opens a raster, a table of rasters, or its name. A single dated image becomes a series if isMultidimensional is set.
HRESULT OpenCollection(const Variant& value, CollectionSource& out);
// Selects items by the arguments and the catalog's where clause. `assignedClause`, which the host has assigned to the
// function, replaces the argument WhereClause.
HRESULT QueryCollection(const Binding& binding, const String& assignedClause, CollectionSource& source);
// Selects items in a copy of the mosaic, because other functions use the catalog, too. `operation` is the code of a
// mosaic operator, the operator object, or empty.
HRESULT SelectItems(const Variant& operation, CollectionSource& source);

}  // namespace tovi
