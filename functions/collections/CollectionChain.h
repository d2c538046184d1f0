// What computes one slice of a raster collection's output: a chain of up to three templates, for the collection, for
// the list of rasters that the slice joins, and for the result.
#pragma once

#include "functions/collections/CollectionSlices.h"
#include "functions/collections/StackedImages.h"

namespace tovi {

struct CollectionTemplates {
  ComPtr<IRasterFunction> item, aggregation, processing;

  const ComPtr<IRasterFunction>& Last() const { return processing ? processing : aggregation ? aggregation : item; }
};

// What the chains of all slices are made from.
struct CollectionPlan {
  CollectionTemplates templates;
  ComPtr<Raster> collection;
  ComPtr<MultidimensionalInfo> sources;    // the collection's own slices; null when it has none
  ComPtr<Raster> mapped;                   // as the template for its items makes all of it; null: slice by slice
  std::shared_ptr<const CubeInfo> output;  // null for an output without slices
  std::vector<Slice> slices;               // of the output
  rstPixelType pixelType = rstUnknown;     // that a host has asked for

  StackedImages stacks;           // among the items of the slices
  std::vector<ItemGroup> groups;  // a slice each, when the items of a catalog are grouped
  ComPtr<IImageCatalog> catalog;
  ComPtr<BasicRasterDataset> items;  // the mosaic of those that are selected
};

constexpr std::int32_t noSlice = -1;  // stands for the whole collection

// The slice that joins the most rasters; noSlice for an output without slices.
std::int32_t FullestSlice(const CollectionPlan& plan);

// The raster that shows a slice of the output, and how many rasters were joined for it. The variables of the templates
// take their values from the arguments, which are given while the function is bound.
HRESULT MakeSlice(const CollectionPlan& plan, std::int32_t slice, IUnknown* arguments, ComPtr<Raster>& out,
                  std::int32_t& rasterCount);

// The collection as the template for its items makes it, and the largest distance by which that names slices, like
// "@-1"; nothing for one that names none.
HRESULT MapCollection(const CollectionPlan& plan, IUnknown* arguments, ComPtr<Raster>& out,
                      std::optional<std::int64_t>& reach);

}  // namespace tovi
