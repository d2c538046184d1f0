// What a raster collection is made of: a multidimensional raster, or the items that a query selects from a catalog.
#pragma once

#include "functions/collections/RasterCollectionFunctionArguments.h"
#include "platform/pelmora/binding/Binding.h"
#include "platform/pelmora/catalogs/ImageCatalog.h"

namespace tovi {

struct CollectionSource {
  ComPtr<BasicRasterDataset> dataset;
  ComPtr<IImageCatalog> catalog;  // null for a collection that is no catalog
  ComPtr<ITable> table;           // that lists its images, else null
  String name;                    // of the dataset, or of the table whose mosaic it is
  String serviceName;             // of an image service, else empty

  // What is selected from the catalog; null filter: all items. The dataset shows only these.
  ComPtr<QueryFilter> filter;
  ComPtr<IGeometry> queryGeometry;
  bool isClipped = false;  // to the query geometry
  WKSEnvelope extent;      // of the selected items, in the dataset's reference; empty without a filter
  WKSEnvelope cutOut;      // the part of it around an area of the query; empty without one

  String variable, dimensions;          // of the catalog's slices
  ComPtr<IPropertySet> dimensionNames;  // new ones by old ones, when the catalog renames its dimensions
  bool isMultidimensional = false;      // before the collection is opened: asked to be
};

// A raster, a table of rasters, or whatever leads to either. One dated image is a series where that is asked for.
HRESULT OpenCollection(const Variant& value, CollectionSource& out);
// Combines the clauses of the function, or of its arguments, and of the catalog. `definition` is the function's.
HRESULT QueryCollection(const Binding& binding, const String& definition, CollectionSource& source);
// The collection's catalog serves others too, so the collection reads its own copy of the mosaic, which shows what the
// query selects. `operation` is the code of a mosaic operator or its object, or empty.
HRESULT SelectItems(const Variant& operation, CollectionSource& source);

}  // namespace tovi
