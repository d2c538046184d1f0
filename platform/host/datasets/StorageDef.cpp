/*
 * Keeps the settings for the storage of a raster's pixels in an object that checks numbers when
 * they are put. The numeric setters go through PutWithin, so a member holds either its default or
 * a value within its range, and the getters need no check. The settings are independent of each
 * other: a quality can be put while the compression is not JPEG. MakeStorageDef and the class
 * registration create the same class, with the same defaults.
 */
#include "platform/host/datasets/StorageDef.h"

namespace tovi {
namespace {

constexpr std::int32_t lastResampling = 4;  // of rstResamplingTypes

// Both bounds are allowed. T may also be an unscoped enumeration, as for the compression: it is
// compared as an integer but stored in its own type.
template <class T>
HRESULT PutWithin(T value, std::int32_t low, std::int32_t high, T& setting) {
  if (value < low || value > high) return E_INVALIDARG;
  setting = value;
  return S_OK;
}

class RasterStorageDef final : public Object<IRasterStorageDef2> {
 public:
  HRESULT put_TileWidth(std::int32_t value) override { return PutWithin(value, 1, INT32_MAX, m_tileWidth); }
  HRESULT get_TileWidth(std::int32_t* out) override { return SetOut(m_tileWidth, out); }
  HRESULT put_TileHeight(std::int32_t value) override { return PutWithin(value, 1, INT32_MAX, m_tileHeight); }
  HRESULT get_TileHeight(std::int32_t* out) override { return SetOut(m_tileHeight, out); }
  HRESULT put_PyramidLevel(std::int32_t value) override { return PutWithin(value, -1, INT32_MAX, m_levels); }
  HRESULT get_PyramidLevel(std::int32_t* out) override { return SetOut(m_levels, out); }
  HRESULT put_PyramidResampleType(std::int32_t value) override {
    return PutWithin(value, 0, lastResampling, m_resampling);
  }
  HRESULT get_PyramidResampleType(std::int32_t* out) override { return SetOut(m_resampling, out); }
  HRESULT put_CompressionType(toviStorageCompression value) override {
    return PutWithin(value, toviStoreUncompressed, toviStoreJPEG, m_compression);
  }
  HRESULT get_CompressionType(toviStorageCompression* out) override { return SetOut(m_compression, out); }
  HRESULT put_CompressionQuality(std::int32_t value) override { return PutWithin(value, 1, 100, m_quality); }
  HRESULT get_CompressionQuality(std::int32_t* out) override { return SetOut(m_quality, out); }
  // Any value except VARIANT_FALSE counts as true, so a host that passes 1 instead of VARIANT_TRUE
  // also gets tiles.
  HRESULT put_Tiled(VARIANT_BOOL value) override { return SetMember(m_isTiled, value != VARIANT_FALSE); }
  HRESULT get_Tiled(VARIANT_BOOL* out) override { return SetOut(ToVariantBool(m_isTiled), out); }

  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_RasterStorageDef, out); }

 private:
  std::int32_t m_tileWidth = 256, m_tileHeight = 256, m_levels = 0, m_resampling = 0, m_quality = 80;
  toviStorageCompression m_compression = toviStoreUncompressed;
  bool m_isTiled = true;
};

}  // namespace

ComPtr<IRasterStorageDef2> MakeStorageDef() { return Make<RasterStorageDef>(); }

const ClassRegistration RasterStorageDefClass{CLSID_RasterStorageDef, u"RasterStorageDef",
                                              CreateObject<RasterStorageDef>};

}  // namespace tovi
