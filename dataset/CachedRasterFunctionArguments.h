// Arguments of the cached raster function.
#pragma once

#include "platform/pelmora/function/Arguments.h"

namespace tovi {

// How RequestSize changes the cells of what is cached. Other codes, and sizes below 0, change nothing.
enum toviCacheRequestSize : std::int32_t { toviRequestTimesCellSize = 2, toviRequestAsCellSize = 3 };

struct ICachedRasterFunctionArguments : Interface<> {
  static constexpr GUID iid = "3CCF7E76-79C5-4F18-B2E3-4B5E25D89912"_guid;
  virtual HRESULT get_Raster(IUnknown** out) = 0;
  virtual HRESULT put_Raster(IUnknown* raster) = 0;
  virtual HRESULT put_CompressionType(std::int32_t type) = 0;  // 0 none, 2 JPEG where it can be, else without loss
  virtual HRESULT get_CompressionType(std::int32_t* out) = 0;
  virtual HRESULT put_CompressionQuality(std::int32_t quality) = 0;
  virtual HRESULT get_CompressionQuality(std::int32_t* out) = 0;
  virtual HRESULT get_MaxAllowedInputCols(std::int32_t* out) = 0;
  virtual HRESULT put_MaxAllowedInputCols(std::int32_t columns) = 0;
  virtual HRESULT get_MaxAllowedInputRows(std::int32_t* out) = 0;
  virtual HRESULT put_MaxAllowedInputRows(std::int32_t rows) = 0;
  virtual HRESULT get_CacheBaseName(BSTR* out) = 0;
  virtual HRESULT put_CacheBaseName(const char16_t* name) = 0;
  virtual HRESULT get_ClippingGeometry(IGeometry** out) = 0;
  virtual HRESULT put_ClippingGeometry(IGeometry* geometry) = 0;
  virtual HRESULT get_RequestSize(double* out) = 0;
  virtual HRESULT put_RequestSize(double size) = 0;
  virtual HRESULT get_RequestSizeType(std::int32_t* out) = 0;
  virtual HRESULT put_RequestSizeType(std::int32_t type) = 0;
};

struct IRasterCacheArguments : Interface<> {
  static constexpr GUID iid = "454319D6-468A-4143-9BBC-571F0E51E656"_guid;
  virtual HRESULT get_CacheLocation(IName** out) = 0;  // of a folder; E_FAIL without one
  virtual HRESULT put_CacheLocation(IUnknown* location) = 0;
};

// Answered by the function.
struct ICachedRasterFunction : Interface<> {
  static constexpr GUID iid = "D19975B1-D6D1-46C2-9BD4-F27F2D1E23AD"_guid;
  virtual HRESULT get_CacheName(BSTR* out) = 0;  // in its location, with extension; empty while nothing is bound
};

inline constexpr GUID CLSID_CachedRasterFunction = "ACA03769-2D4E-484D-8E14-1BC4ACB17A59"_guid;

}  // namespace tovi
