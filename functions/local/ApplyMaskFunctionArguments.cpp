#include "functions/local/ApplyMaskFunctionArguments.h"

#include "module/ObjectMap.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster, .acceptsNumbers = true},
    {.name = u"MaskRaster", .kind = ArgumentKind::Raster, .acceptsNumbers = true},
    {.name = u"ExtentType", .kind = ArgumentKind::Long},
    {.name = u"CellsizeType", .kind = ArgumentKind::Long, .fallback = 1},
};

constexpr ArgumentsClass about{
    .clsid = "D936EFE8-5491-4D0A-A431-B24047877AAB"_guid,
    .name = u"ApplyMaskFunctionArguments",
    .function = "6A0F3B9F-4B95-45E3-9FDD-4C40178277DA"_guid,
    .rows = rows,
};

class ApplyMaskFunctionArguments final : public Extended<BasicFunctionArguments, IApplyMaskFunctionArguments> {
 public:
  ApplyMaskFunctionArguments() : Extended(about) {}

  HRESULT get_Raster(IUnknown** out) override { return GetObject(u"Raster", out); }
  HRESULT put_Raster(IUnknown* raster) override { return Put(u"Raster", raster); }
  HRESULT get_MaskRaster(IUnknown** out) override {  // of a variable the raster that it holds
    if (!out) return E_POINTER;
    *out = nullptr;
    const Variant value = Value(u"MaskRaster");
    return value.vt == VT_UNKNOWN ? HandOut(value.punkVal, out) : S_FALSE;
  }
  HRESULT put_MaskRaster(IUnknown* raster) override { return Put(u"MaskRaster", raster); }
  HRESULT get_ExtentType(std::int32_t* out) override { return Get(u"ExtentType", out), S_OK; }
  HRESULT put_ExtentType(std::int32_t type) override { return Put(u"ExtentType", type); }
  HRESULT get_CellsizeType(std::int32_t* out) override { return Get(u"CellsizeType", out), S_OK; }
  HRESULT put_CellsizeType(std::int32_t type) override { return Put(u"CellsizeType", type); }
};

const ObjectMapEntry entry(ArgumentsRow<ApplyMaskFunctionArguments, about>);

}  // namespace
}  // namespace tovi
