// Raster products: files or folders that hold several rasters, or one that is shown through a processing template.
#pragma once

#include "platform/pelmora/arguments/FunctionDataset.h"

namespace tovi {

// A source that holds this word refers to an item of a STAC catalog. What GDAL opens follows it, after "=".
inline constexpr TextView stacItemMark = u"StacItemHref";

struct IProductArguments : Interface<> {
  static constexpr GUID iid = "4BF06473-9ABB-4B1F-8656-30950277279F"_guid;
  virtual HRESULT put_Source(const char16_t* path) = 0;
  virtual HRESULT get_Source(BSTR* out) = 0;
  // A raster inside the source, else a template that is registered under this name. Empty: the source as a whole.
  virtual HRESULT put_Item(const char16_t* name) = 0;
  virtual HRESULT get_Item(BSTR* out) = 0;
};
inline constexpr GUID CLSID_ProductArguments = "98AB60AA-951A-4835-94CA-2C45561B4C57"_guid;

struct IProductBuilder : Interface<> {
  static constexpr GUID iid = "CA1D1AB9-63CC-40E6-AC24-5A69D2BBDE4D"_guid;
  // E_INVALIDARG for an unknown item. The result of a template has its name as the key property "ParentTemplate".
  virtual HRESULT Build(IProductArguments* arguments, IFunctionRasterDataset** out) = 0;
};

// Products travel in streams: any persisted object that leads to data.
struct IProductStore : Interface<> {
  static constexpr GUID iid = "3ECA95BB-3DD3-4F8B-8BB0-CB47071C456B"_guid;
  virtual HRESULT ReadProduct(IStream* stream, IUnknown** out) = 0;    // may be null
  virtual HRESULT WriteProduct(IUnknown* product, IStream** out) = 0;  // a new stream, at its start
};
inline constexpr GUID CLSID_ProductBuilder = "D7083778-3135-4BF9-A727-B37E5DDC3FE7"_guid;

}  // namespace tovi
