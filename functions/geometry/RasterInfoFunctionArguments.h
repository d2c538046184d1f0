// Arguments of the raster info function.
#pragma once

#include "platform/toolkit/arguments/RasterInfoValues.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

struct IRasterInfoFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "43CD7AD2-77FD-4D83-A95B-4F015FCB9E87"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IRasterInfo*, RasterInfo, .codeIfAbsent = S_OK,
           .help =
               u"The new properties of the raster, such as pixel type, NoData value, extent and cell size, or another "
               u"raster that has the extent, cell size and spatial reference. All others stay unchanged.")
  ARGUMENT(bool, Caching, .acceptsCatalogFields = false,
           .help =
               u"Whether a description of the raster is stored, so that a checkerboard can replace the raster if it is "
               u"missing.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, Overwrite, .acceptsCatalogFields = false,
      .help = u"Whether the raster is moved to the native extent in RasterInfo, regardless of its own georeferencing.")
};

// A setting of the host, which is not saved in documents: open the raster only when its pixels are read.
inline constexpr const char16_t* allowQuickOpen = u"AllowQuickOpen";
// The key properties of the raster, which Bind stores in case the raster cannot be opened later.
inline constexpr const char16_t* cachedProperties = u"_CachedProperties";

class RasterInfoFunctionArguments final : public FunctionArguments<IRasterInfoFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // If no raster info is given, stores that of the raster. S_FALSE if there is no raster.
  HRESULT Resolve(IRow* row, IPropertySet* properties) override {
    RETURN_IF_FAILED(FunctionArguments::Resolve(row, properties));
    return Guard([&]() -> HRESULT {
      const Variant raster = Raster.Value(*this), given = RasterInfo.Value(*this);
      if (IsEmpty(raster)) return S_FALSE;
      if (!IsEmpty(given) && !ObjectOf<IJSONObject>(given)) return S_OK;
      ComPtr<IRasterInfo3> info;
      RETURN_IF_FAILED(CopyOfRasterInfo(IsEmpty(given) ? raster : given, info));
      return put_RasterInfo(info);
    });
  }
  HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override {
    return json ? FunctionArguments::SerializeJSONObject(options, json) : E_INVALIDARG;
  }

 protected:
  HRESULT ConvertValues(bool inDocument, NamedValues& out) const override {
    RETURN_IF_FAILED(FunctionArguments::ConvertValues(inDocument, out));
    out.Remove(allowQuickOpen);
    return S_OK;
  }
};

}  // namespace tovi
