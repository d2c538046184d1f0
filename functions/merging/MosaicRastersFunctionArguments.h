// Arguments of the mosaic rasters function, and its interface for hosts.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/pelmora/catalogs/MosaicOperators.h"

namespace tovi {

struct IMosaicRastersFunctionImpl : Interface<> {
  static constexpr GUID iid = "A2F3A6FE-38A0-49D7-8640-5131604F06C7"_guid;
  virtual HRESULT get_Catalog(IUnknown** out) = 0;
  // Shows only one row of the catalog, and returns its raster if `out` is not null; 0 shows all again.
  virtual HRESULT LockRaster(std::int32_t row, IRasterDataset** out) = 0;
};

struct IMosaicRastersFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C67E338B-BDC7-4F41-9CAA-854871C2BE85"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters,
           .help = u"The rasters to join, in their order; a cube alone stands for all of its slices.")
  ARGUMENT(rstMosaicOperatorType, MosaicType, .fallback = rstMosaicFirst, .choices = mosaicOperators,
           .acceptsNames = true, .help = helpOfMosaicOperators)
  ARGUMENT_ROW(IRasterInfo*, RasterInfo,
               .help =
                   u"The cells and the extent of the mosaic, or a raster that has them; missing: the finest raster "
                   u"gives the cells.")
  // Hosts set these by name.
  ARGUMENT_ROW(
      String, CacheFile, .name = u"_cachefile", .kind = ArgumentKind::Place,
      .help = u"File that keeps what is known about the rasters, so that they need not all be opened the next time.")
  ARGUMENT_ROW(std::int32_t, MaxMosaicImageCount, .name = u"_MaxMosaicImageCount",
               .help = u"How many rasters one read joins at the most; 0: all of them.")
  ARGUMENT_ROW(std::int32_t, LockRasterID, .name = u"_LockRasterID",
               .help = u"Number of the only raster that shows, counted from 1 in the order of Rasters; 0: all show.")
  ARGUMENT_ROW(bool, MosaicMethodNone, .name = u"_MosaicMethodNone",
               .help = u"Joins the rasters without ordering them, and ignores a locked one.")
};

}  // namespace tovi
