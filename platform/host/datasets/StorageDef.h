// How the pixels of a raster are or will be stored.
#pragma once

#include "platform/runtime/Class.h"
#include "platform/runtime/Variant.h"

namespace tovi {

enum toviStorageCompression : std::int32_t { toviStoreUncompressed = 0, toviStoreLossless = 1, toviStoreJPEG = 2 };

// For a value that is out of range, put methods return E_INVALIDARG and change nothing.
struct IRasterStorageDef : Interface<> {
  static constexpr GUID iid = "5AA61692-EB96-4DCD-9FB9-310869D5620D"_guid;
  virtual HRESULT put_TileWidth(std::int32_t value) = 0;
  virtual HRESULT get_TileWidth(std::int32_t* out) = 0;
  virtual HRESULT put_TileHeight(std::int32_t value) = 0;
  virtual HRESULT get_TileHeight(std::int32_t* out) = 0;
  // The number of overviews (pyramid levels), -1 for all, and their resampling method (rstResamplingTypes).
  virtual HRESULT put_PyramidLevel(std::int32_t value) = 0;
  virtual HRESULT get_PyramidLevel(std::int32_t* out) = 0;
  virtual HRESULT put_PyramidResampleType(std::int32_t value) = 0;
  virtual HRESULT get_PyramidResampleType(std::int32_t* out) = 0;
  virtual HRESULT put_CompressionType(toviStorageCompression value) = 0;
  virtual HRESULT get_CompressionType(toviStorageCompression* out) = 0;
  // For JPEG, 1 to 100.
  virtual HRESULT put_CompressionQuality(std::int32_t value) = 0;
  virtual HRESULT get_CompressionQuality(std::int32_t* out) = 0;
};
struct IRasterStorageDef2 : Interface<IRasterStorageDef> {
  static constexpr GUID iid = "30B9828A-85A6-4228-A7A4-7AFB8A9842CC"_guid;
  // If false, the pixels are stored in strips of the whole width.
  virtual HRESULT put_Tiled(VARIANT_BOOL value) = 0;
  virtual HRESULT get_Tiled(VARIANT_BOOL* out) = 0;
};

inline constexpr GUID CLSID_RasterStorageDef = "82ABC602-67F9-4042-BEE1-645B0139FD70"_guid;
ComPtr<IRasterStorageDef2> MakeStorageDef();  // uncompressed tiles of 256 × 256, no pyramid

}  // namespace tovi
