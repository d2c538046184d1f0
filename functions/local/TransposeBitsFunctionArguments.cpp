#include "functions/local/TransposeBitsFunctionArguments.h"

#include "module/ObjectMap.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster},
    {.name = u"QualityClass", .kind = ArgumentKind::Text, .resolves = false},  // a note for people
    {.name = u"InputBitPositions", .kind = ArgumentKind::LongArray},
    {.name = u"OutputBitPositions", .kind = ArgumentKind::LongArray},
    {.name = u"FillRaster", .kind = ArgumentKind::Raster},
    {.name = u"ConstantFillValue", .kind = ArgumentKind::Long},
    {.name = u"ConstantFillCheck", .kind = ArgumentKind::Boolean, .fallback = 1},
    {.name = u"Invert", .kind = ArgumentKind::Boolean, .resolves = false, .inJson = false},
};

constexpr ArgumentsClass about{
    .clsid = "3B8A338C-FE86-4212-A155-AB25ADCFFFBF"_guid,
    .name = u"TransposeBitsFunctionArguments",
    .function = "0CD4717F-484E-4D83-90A8-6BE234954B8B"_guid,
    .rows = rows,
    .namesErrorSource = false,
    .documentVersion = 6,
};

class TransposeBitsFunctionArguments final : public Extended<BasicFunctionArguments, ITransposeBitsFunctionArguments> {
 public:
  TransposeBitsFunctionArguments() : Extended(about) {}

  HRESULT get_Raster(IUnknown** out) override { return GetObject(u"Raster", out); }
  HRESULT put_Raster(IUnknown* raster) override { return Put(u"Raster", raster); }
  HRESULT get_InputBitPositions(ILongArray** out) override { return GetArray(u"InputBitPositions", out); }
  HRESULT put_InputBitPositions(ILongArray* positions) override { return Put(u"InputBitPositions", positions); }
  HRESULT get_OutputBitPositions(ILongArray** out) override { return GetArray(u"OutputBitPositions", out); }
  HRESULT put_OutputBitPositions(ILongArray* positions) override { return Put(u"OutputBitPositions", positions); }
  HRESULT get_ConstantFillCheck(VARIANT_BOOL* out) override {
    bool value = false;
    const HRESULT result = out ? Get(u"ConstantFillCheck", &value) : E_POINTER;
    if (out) *out = ToVariantBool(value);
    return result;
  }
  HRESULT put_ConstantFillCheck(VARIANT_BOOL value) override { return Put(u"ConstantFillCheck", value != 0); }
  HRESULT get_ConstantFillValue(std::int32_t* out) override {
    return out ? Get(u"ConstantFillValue", out), S_OK : E_POINTER;
  }
  HRESULT put_ConstantFillValue(std::int32_t value) override { return Put(u"ConstantFillValue", value); }
  HRESULT get_FillRaster(IUnknown** out) override { return GetObject(u"FillRaster", out); }
  HRESULT put_FillRaster(IUnknown* raster) override { return Put(u"FillRaster", raster); }
};

const ObjectMapEntry entry(ArgumentsRow<TransposeBitsFunctionArguments, about>);

}  // namespace
}  // namespace tovi
