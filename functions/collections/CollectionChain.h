// Builds the function chain that computes one output slice of a raster collection, from up to three templates: one for
// the collection, one for the list of rasters that the slice joins, and one for the result.
#pragma once

#include "functions/collections/CollectionSlices.h"
#include "functions/collections/StackedImages.h"

namespace tovi {

struct CollectionTemplates {
  ComPtr<IRasterFunction> item, aggregation, processing;

  const ComPtr<IRasterFunction>& Last() const { return processing ? processing : aggregation ? aggregation : item; }
};

// Everything that the chains of all slices are built from.
struct CollectionPlan {
  CollectionTemplates templates;
  ComPtr<Raster> collection;
  ComPtr<MultidimensionalInfo> inputSlices;    // of the collection; null if it has none
  ComPtr<Raster> afterItemTemplate;            // the whole collection; null if the template is applied slice by slice
  std::shared_ptr<const CubeInfo> outputCube;  // null for an output without slices
  std::vector<Slice> outputSlices;
  rstPixelType pixelType = rstUnknown;  // requested by the host

  StackedImages overlappingImages;  // within one slice
  std::vector<ItemGroup> groups;    // one per slice, if the items of a catalog are grouped
  ComPtr<IImageCatalog> catalog;
  ComPtr<BasicRasterDataset> itemMosaic;  // of the selected items
};

constexpr std::int32_t noSlice = -1;  // means the whole collection

// Returns the slice that joins the most rasters; noSlice for an output without slices.
std::int32_t SliceWithMostRasters(const CollectionPlan& plan);

// Returns the raster for an output slice, and the number of rasters that were joined for it. The variables of the
// templates take their values from `arguments`, which is only set during Bind.
HRESULT MakeSlice(const CollectionPlan& plan, std::int32_t slice, IUnknown* arguments, ComPtr<Raster>& out,
                  std::int32_t& rasterCount);

// Applies the item template to the whole collection. `farthestReference` is the largest distance in its slice
// references, like 1 for "@-1"; empty if it has none.
HRESULT ApplyItemTemplateToAll(const CollectionPlan& plan, IUnknown* arguments, ComPtr<Raster>& out,
                               std::optional<std::int64_t>& farthestReference);

}  // namespace tovi
