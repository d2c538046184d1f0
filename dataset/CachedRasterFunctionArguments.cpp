#include "dataset/CachedRasterFunctionArguments.h"

#include <cstdlib>

#include "module/ObjectMap.h"
#include "platform/runtime/Files.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster},
    {.name = u"CompressionType", .kind = ArgumentKind::Long, .fallback = 1},
    {.name = u"CompressionQuality", .kind = ArgumentKind::Long, .fallback = 80},
    {.name = u"MaxAllowedInputCols", .kind = ArgumentKind::Long, .fallback = 200000},
    {.name = u"MaxAllowedInputRows", .kind = ArgumentKind::Long, .fallback = 200000},
    {.name = u"ClippingGeometry", .kind = ArgumentKind::Geometry},
    {.name = u"CacheLocation", .kind = ArgumentKind::Object},
    {.name = u"RequestSizeType", .kind = ArgumentKind::Long, .fallback = toviRequestTimesCellSize},
    {.name = u"RequestSize", .kind = ArgumentKind::Double, .fallback = 1},
    {.name = u"CacheBaseName", .kind = ArgumentKind::Text},
};

constexpr ArgumentsClass about{
    .clsid = "4D463957-3B81-46BA-AA8C-4654DE7D94E5"_guid,
    .name = u"CachedRasterFunctionArguments",
    .function = CLSID_CachedRasterFunction,
    .rows = rows,
    .documentVersion = 5,
};

class CachedRasterFunctionArguments final
    : public Extended<BasicFunctionArguments, ICachedRasterFunctionArguments, IRasterCacheArguments> {
 public:
  // A new cache lies in a folder of its own.
  CachedRasterFunctionArguments() : Extended(about) {
    const char* folder = std::getenv("PRYLTMPDIR");
    const String parent = folder && *folder ? FromUtf8(folder) : TempFolder();
    Put(u"CacheLocation", MakeWorkspaceName(GenerateFileName(parent, u"cache.", {})));
  }

  HRESULT get_Raster(IUnknown** out) override { return GetObject(u"Raster", out); }
  HRESULT put_Raster(IUnknown* raster) override { return Put(u"Raster", raster); }
  HRESULT put_CompressionType(std::int32_t type) override { return Put(u"CompressionType", type); }
  HRESULT get_CompressionType(std::int32_t* out) override { return Get(u"CompressionType", out), S_OK; }
  HRESULT put_CompressionQuality(std::int32_t quality) override { return Put(u"CompressionQuality", quality); }
  HRESULT get_CompressionQuality(std::int32_t* out) override { return Get(u"CompressionQuality", out); }
  HRESULT get_MaxAllowedInputCols(std::int32_t* out) override { return Get(u"MaxAllowedInputCols", out); }
  HRESULT put_MaxAllowedInputCols(std::int32_t columns) override { return Put(u"MaxAllowedInputCols", columns); }
  HRESULT get_MaxAllowedInputRows(std::int32_t* out) override { return Get(u"MaxAllowedInputRows", out); }
  HRESULT put_MaxAllowedInputRows(std::int32_t rowCount) override { return Put(u"MaxAllowedInputRows", rowCount); }
  HRESULT get_CacheBaseName(BSTR* out) override {
    String name;
    const HRESULT result = Get(u"CacheBaseName", &name);
    RETURN_IF_FAILED(HandOut(name, out));
    return result;
  }
  HRESULT put_CacheBaseName(const char16_t* name) override { return Put(u"CacheBaseName", name); }
  HRESULT get_ClippingGeometry(IGeometry** out) override {
    if (!out) return E_POINTER;
    const auto geometry = ObjectOf<IGeometry>(Value(u"ClippingGeometry"));
    HandOut(geometry, out);
    return geometry ? S_OK : S_FALSE;
  }
  HRESULT put_ClippingGeometry(IGeometry* geometry) override { return Put(u"ClippingGeometry", geometry); }
  HRESULT get_RequestSize(double* out) override { return Get(u"RequestSize", out); }
  HRESULT put_RequestSize(double size) override { return Put(u"RequestSize", size); }
  HRESULT get_RequestSizeType(std::int32_t* out) override { return Get(u"RequestSizeType", out), S_OK; }
  HRESULT put_RequestSizeType(std::int32_t type) override { return Put(u"RequestSizeType", type); }

  HRESULT get_CacheLocation(IName** out) override {
    if (!out) return E_POINTER;
    const auto location = ObjectOf<IName>(Value(u"CacheLocation"));
    HandOut(location, out);
    return location ? S_OK : E_FAIL;
  }
  HRESULT put_CacheLocation(IUnknown* location) override { return Put(u"CacheLocation", location); }
};

const ObjectMapEntry entry(ArgumentsRow<CachedRasterFunctionArguments, about>);

}  // namespace
}  // namespace tovi
