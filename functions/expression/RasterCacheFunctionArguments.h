// Arguments of the raster cache function, and its interface for hosts that serve tiles.
#pragma once

#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

struct IRasterCacheFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "2A84383A-F56B-4FB3-AA32-65D00A39B1FD"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(String, CacheLocation, .kind = ArgumentKind::OutputPath, .codeIfAbsent = S_OK, .need = Need::Depends,
           .help = u"The folder of the cached tiles.")
  ARGUMENT(String, CacheName, .codeIfAbsent = S_OK,
           .help = u"The name of the cache in that folder. Default: \"cache\". \"None\" disables the cache.")
  ARGUMENT_WITHOUT_ACCESSORS(std::int32_t, CompressionQuality, .hasNoEffect = true)
};

struct IRasterCacheFunction : Interface<> {
  static constexpr GUID iid = "57E7018D-FEAF-46B4-B3D3-DB0A5166F0D4"_guid;
  // Returns the cache in the source's spatial reference. Null if there is none.
  virtual HRESULT get_Cache(IRasterDataset3** out) = 0;
  virtual HRESULT get_CacheInfo(IPropertySet** out) = 0;              // the format and the size of its tiles
  virtual HRESULT get_TileContentProperties(IPropertySet** out) = 0;  // always that the tiles contain rasters
  // Returns a tile as it is stored in the cache. Missing tiles are created first. Level 0 has the cells of the source.
  virtual HRESULT GetTile(std::int32_t level, std::int32_t row, std::int32_t column, std::int32_t slice,
                          VARIANT* out) = 0;
  // Opens the cache with another name (empty: the current one) or for another spatial reference. `out` may be null.
  virtual HRESULT OpenCache(const char16_t* name, ISpatialReference* reference, IRasterDataset3** out) = 0;
  virtual HRESULT get_CacheName(BSTR* out) = 0;  // the current one; null and S_FALSE if there is none
  virtual HRESULT put_CacheName(const char16_t* name) = 0;
};

}  // namespace tovi
