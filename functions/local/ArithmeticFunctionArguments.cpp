#include "functions/local/ArithmeticFunctionArguments.h"

#include "module/ObjectMap.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster, .acceptsNumbers = true},
    {.name = u"Raster2", .kind = ArgumentKind::Raster, .acceptsNumbers = true},
    {.name = u"Operation", .kind = ArgumentKind::Long, .fallback = toviArithmeticSum, .acceptsNames = true},
    {.name = u"ExtentType", .kind = ArgumentKind::Long},
    {.name = u"CellsizeType", .kind = ArgumentKind::Long, .fallback = 1},
    {.name = u"ToleranceType", .kind = ArgumentKind::Short, .resolves = false, .inJson = false},
    {.name = u"ToleranceSize", .kind = ArgumentKind::Double, .resolves = false, .inJson = false},
    {.name = u"RasterToGenerate", .kind = ArgumentKind::Long, .fallback = -1},
    {.name = u"AdjustPixelType", .kind = ArgumentKind::Boolean, .resolves = false, .inJson = false},
};

constexpr ArgumentsClass about{
    .clsid = "073C8688-949B-4483-9F34-8289ED1D1072"_guid,
    .name = u"ArithmeticFunctionArguments",
    .function = "04E0F604-76F5-4A7A-A1C4-57F54B9CC4AF"_guid,
    .rows = rows,
};

constexpr const char16_t* operationNames[] = {u"Sum",   u"Difference", u"Product",           u"Quotient",
                                              u"Power", u"Remainder",  u"FractionDifference"};

// 0, which no read accepts, for an unknown text.
std::int32_t OperationFromText(TextView text) {
  for (std::int32_t i = 0; i < 7; ++i)
    if (EqualNoCase(Trim(text), operationNames[i])) return i + 1;
  return ToLong(text);
}

class ArithmeticFunctionArguments final
    : public Extended<BasicFunctionArguments, IArithmeticFunctionArguments, IFractionDifferenceArguments> {
 public:
  ArithmeticFunctionArguments() : Extended(about) {}

  HRESULT get_Raster(IUnknown** out) override { return GetObject(u"Raster", out); }
  HRESULT put_Raster(IUnknown* raster) override { return Put(u"Raster", raster); }
  HRESULT get_Raster2(IUnknown** out) override {
    const Variant value = Value(u"Raster2");
    if (IsEmpty(value) || value.vt == VT_UNKNOWN) return GetObject(u"Raster2", out);
    return Guard([&] { return HandOut(AsObject(value), out); });
  }
  HRESULT put_Raster2(IUnknown* raster) override { return Put(u"Raster2", raster); }
  HRESULT put_Operation(std::int32_t operation) override { return Put(u"Operation", operation); }
  HRESULT get_Operation(std::int32_t* out) override {
    const Variant value = Value(u"Operation");
    if (value.vt == VT_BSTR) *out = OperationFromText(View(value.bstrVal));
    else Get(u"Operation", out);
    return S_OK;
  }
  HRESULT get_ExtentType(std::int32_t* out) override { return Get(u"ExtentType", out), S_OK; }
  HRESULT put_ExtentType(std::int32_t type) override { return Put(u"ExtentType", type); }
  HRESULT get_CellsizeType(std::int32_t* out) override { return Get(u"CellsizeType", out), S_OK; }
  HRESULT put_CellsizeType(std::int32_t type) override { return Put(u"CellsizeType", type); }
  HRESULT get_ToleranceType(std::int16_t* out) override { return Get(u"ToleranceType", out), S_OK; }
  HRESULT put_ToleranceType(std::int16_t type) override { return Put(u"ToleranceType", type); }
  HRESULT get_ToleranceSize(double* out) override { return Get(u"ToleranceSize", out), S_OK; }
  HRESULT put_ToleranceSize(double size) override { return Put(u"ToleranceSize", size); }
};

const ObjectMapEntry entry(ArgumentsRow<ArithmeticFunctionArguments, about>);

}  // namespace
}  // namespace tovi
