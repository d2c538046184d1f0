/*
 * Keeps the three arguments of a function as values stored under the names in the table of rows,
 * and offers them through the properties of a COM interface. The strings in the properties must be
 * spelled like the names in the table.
 */
#include "functions/bandarithmetic/BandArithmeticFunctionArguments.h"

#include "module/ObjectMap.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster},
    {.name = u"BandIndexes", .kind = ArgumentKind::Text},
    {.name = u"Method", .kind = ArgumentKind::Long, .fallback = 1},
};

constexpr ArgumentsClass about{
    .clsid = "6F19D624-24FE-4EAC-BF1F-A117928DE308"_guid,
    .name = u"BandArithmeticFunctionArguments",
    .function = "D2455FD9-9A43-4630-B928-5CC89E52BF4C"_guid,
    .rows = rows,
    .documentVersion = 5,
};

class BandArithmeticFunctionArguments final
    : public Extended<BasicFunctionArguments, IBandArithmeticFunctionArguments> {
 public:
  BandArithmeticFunctionArguments() : Extended(about) {}

  HRESULT get_Raster(IUnknown** out) override { return GetObject(u"Raster", out); }
  HRESULT put_Raster(IUnknown* raster) override { return Put(u"Raster", raster); }
  // The comma drops the result of Get, so the caller receives S_OK whatever it was.
  HRESULT get_Method(std::int32_t* out) override { return Get(u"Method", out), S_OK; }
  HRESULT put_Method(std::int32_t method) override { return Put(u"Method", method); }
  HRESULT get_BandIndexes(BSTR* out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    String text;
    const HRESULT result = Get(u"BandIndexes", &text);
    // An empty text leaves null in out and passes on the result of Get, so callers must expect
    // S_OK together with null.
    return text.empty() ? result : HandOut(text, out);
  }
  HRESULT put_BandIndexes(const char16_t* text) override { return Put(u"BandIndexes", text); }
};

const ObjectMapEntry entry(ArgumentsRow<BandArithmeticFunctionArguments, about>);

}  // namespace
}  // namespace tovi
