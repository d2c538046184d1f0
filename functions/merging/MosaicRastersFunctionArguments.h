// Arguments of the mosaic rasters function, and its interface for hosts.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/catalogs/MosaicOperators.h"

namespace tovi {

struct IMosaicRastersFunctionImpl : Interface<> {
  static constexpr GUID iid = "A2F3A6FE-38A0-49D7-8640-5131604F06C7"_guid;
  virtual HRESULT get_Catalog(IUnknown** out) = 0;  // the ITable with a row for each raster
  // Shows only one row of the catalog, and returns its raster if `out` is not null; 0 shows all again.
  virtual HRESULT LockRaster(std::int32_t row, IRasterDataset** out) = 0;
};

struct IMosaicRastersFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C67E338B-BDC7-4F41-9CAA-854871C2BE85"_guid;
  ARGUMENT(
      IUnknown*, Rasters, .kind = ArgumentKind::Rasters,
      .help = u"The rasters to merge, in this order. A single multidimensional raster is merged over all its slices.")
  ARGUMENT(rstMosaicOperatorType, MosaicType, .fallback = rstMosaicFirst, .choices = mosaicOperators,
           .acceptsUnknownNames = true, .help = helpOfMosaicOperators)
  ARGUMENT_WITHOUT_ACCESSORS(
      IRasterInfo*, RasterInfo,
      .help =
          u"The extent and cell size of the mosaic, or a raster that has them. Default: the cell size of the "
          u"finest raster.")
  // Hosts set these by name.
  ARGUMENT_WITHOUT_ACCESSORS(
      String, CacheFile, .name = u"_cachefile", .kind = ArgumentKind::OutputPath,
      .help = u"A file that caches properties of the rasters, so that later runs need not open all of them.")
  ARGUMENT_WITHOUT_ACCESSORS(std::int32_t, MaxMosaicImageCount, .name = u"_MaxMosaicImageCount",
                             .help = u"The maximum number of rasters that one read merges. 0 is no limit.")
  ARGUMENT_WITHOUT_ACCESSORS(
      std::int32_t, LockRasterID, .name = u"_LockRasterID",
      .help =
          u"The number of the only raster that is visible, counted from 1 in the order of Rasters. 0 shows "
          u"all rasters.")
  ARGUMENT_WITHOUT_ACCESSORS(bool, MosaicMethodNone, .name = u"_MosaicMethodNone",
                             .help = u"Whether _LockRasterID is ignored.")
};

}  // namespace tovi
