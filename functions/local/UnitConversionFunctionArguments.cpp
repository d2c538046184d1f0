#include "functions/local/UnitConversionFunctionArguments.h"

#include "module/ObjectMap.h"
#include "platform/host/geometry/Units.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster},
    {.name = u"FromUnit", .kind = ArgumentKind::Long, .fallback = toviMeters, .acceptsNames = true},
    {.name = u"ToUnit", .kind = ArgumentKind::Long, .fallback = toviFeet, .acceptsNames = true},
};

constexpr ArgumentsClass about{
    .clsid = "3FB9834A-A8D3-4B65-8622-CB5C7FD3415D"_guid,
    .name = u"UnitConversionFunctionArguments",
    .function = "AA017EB7-1EB3-40EE-BD92-303FFBBC3A30"_guid,
    .rows = rows,
    .documentVersion = 6,
};

class UnitConversionFunctionArguments final
    : public Extended<BasicFunctionArguments, IUnitConversionFunctionArguments> {
 public:
  UnitConversionFunctionArguments() : Extended(about) {}

  HRESULT get_Raster(IUnknown** out) override { return GetObject(u"Raster", out); }
  HRESULT put_Raster(IUnknown* raster) override { return Put(u"Raster", raster); }
  HRESULT get_FromUnit(std::int32_t* out) override { return GetUnit(u"FromUnit", out); }
  HRESULT put_FromUnit(std::int32_t unit) override { return Put(u"FromUnit", unit); }
  HRESULT get_ToUnit(std::int32_t* out) override { return GetUnit(u"ToUnit", out); }
  HRESULT put_ToUnit(std::int32_t unit) override { return Put(u"ToUnit", unit); }

 private:
  HRESULT GetUnit(const char16_t* name, std::int32_t* out) const {
    if (!out) return E_POINTER;
    const Variant value = Value(name);
    if (Get(name, out) != S_OK && value.vt == VT_BSTR) *out = StringToToviUnits(View(value.bstrVal));
    return S_OK;
  }
};

const ObjectMapEntry entry(ArgumentsRow<UnitConversionFunctionArguments, about>);

}  // namespace
}  // namespace tovi
