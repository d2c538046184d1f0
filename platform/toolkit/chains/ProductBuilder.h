// Raster products: files or folders with several rasters, or with one that is shown through a processing template.
#pragma once

#include "platform/toolkit/arguments/FunctionDataset.h"

namespace tovi {

// A source with this word refers to an item of a STAC catalog. It is followed by "=" and the path for GDAL.
inline constexpr TextView stacItemMark = u"StacItemHref";

struct IProductArguments : Interface<> {
  static constexpr GUID iid = "4BF06473-9ABB-4B1F-8656-30950277279F"_guid;
  virtual HRESULT put_Source(const char16_t* path) = 0;
  virtual HRESULT get_Source(BSTR* out) = 0;
  // The name of a raster in the source, or else of a registered template. Empty for the whole source.
  virtual HRESULT put_Item(const char16_t* name) = 0;
  virtual HRESULT get_Item(BSTR* out) = 0;
};
inline constexpr GUID CLSID_ProductArguments = "98AB60AA-951A-4835-94CA-2C45561B4C57"_guid;

struct IProductBuilder : Interface<> {
  static constexpr GUID iid = "CA1D1AB9-63CC-40E6-AC24-5A69D2BBDE4D"_guid;
  // E_INVALIDARG for an unknown item. If a template was applied, its name is in the key property "ParentTemplate".
  virtual HRESULT Build(IProductArguments* arguments, IFunctionRasterDataset** out) = 0;
};

// Reads and writes products as streams. A product is any persistable object that refers to data.
struct IProductStore : Interface<> {
  static constexpr GUID iid = "3ECA95BB-3DD3-4F8B-8BB0-CB47071C456B"_guid;
  virtual HRESULT ReadProduct(IStream* stream, IUnknown** out) = 0;    // may be null
  virtual HRESULT WriteProduct(IUnknown* product, IStream** out) = 0;  // a new stream, positioned at its start
};
inline constexpr GUID CLSID_ProductBuilder = "D7083778-3135-4BF9-A727-B37E5DDC3FE7"_guid;

}  // namespace tovi
