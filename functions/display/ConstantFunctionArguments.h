// Arguments of the constant function.
#pragma once

#include "platform/toolkit/arguments/RasterInfoValues.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

enum toviConstantMethod : std::int32_t { toviConstantFill = 0, toviConstantCheckerboard = 1 };
inline constexpr Choice constantMethods[] = {{u"Fill", toviConstantFill}, {u"Checkerboard", toviConstantCheckerboard}};

struct IConstantFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "0346AD7C-02DA-48D1-BA9A-CE8CDB31E2AB"_guid;
  ARGUMENT_WITHOUT_ACCESSORS(Variant, RasterInfo, .kind = ArgumentKind::RasterInfo, .need = Need::Always,
                             .help = u"The extent, cell size and bands of the output, or a raster that has them.")
  ARGUMENT_GET(IRasterInfo*, get_RasterInfo, RasterInfo)
  ARGUMENT_PUT(IUnknown*, put_RasterInfo, RasterInfo)
  ARGUMENT(Variant, Constant, .kind = ArgumentKind::DoubleArray, .need = Need::Depends,
           .onlyWith = {u"Method", {toviConstantFill}},
           .help = u"The value of all pixels, or a value per band. The last one applies to all further bands.")
  // Uses the cells and bands of the raster, but not its pixel type and NoData value.
  virtual HRESULT InitializeFromRaster(IRaster* raster, const VARIANT& constant) = 0;
};

struct IConstantFunctionArguments2 : Interface<IConstantFunctionArguments> {
  static constexpr GUID iid = "4738FA2C-1E23-4920-9859-6A86808350DB"_guid;
  static constexpr bool onlyRastersAcceptCatalogFields = true;
  ARGUMENT(Variant, MinColor, .kind = ArgumentKind::DoubleArray, .onlyWith = {u"Method", {toviConstantCheckerboard}},
           .help = u"The value of one half of the checkerboard squares, or a value per band.")
  ARGUMENT(Variant, MaxColor, .kind = ArgumentKind::DoubleArray, .onlyWith = {u"Method", {toviConstantCheckerboard}},
           .help = u"The value of the other half of the checkerboard squares, or a value per band.")
  ARGUMENT(toviConstantMethod, Method, .choices = constantMethods, .codeIfAbsent = S_OK,
           .help = u"Whether all pixels have the same value, or form a checkerboard.")
};

class ConstantFunctionArguments final : public FunctionArguments<IConstantFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  // Null and S_OK if there is none.
  HRESULT get_RasterInfo(IRasterInfo** out) override {
    if (!out) return E_POINTER;
    const auto object = ObjectOf<IUnknown>(RasterInfo.Value(*this));
    RETURN_IF_FAILED(CopyToOut(object.Query<IRasterInfo>(), out));
    return object && !*out ? E_NOINTERFACE : S_OK;
  }
  // If Constant is not given, returns the value of "Raster".
  HRESULT get_Constant(VARIANT* out) override {
    return Constant.IsGiven(*this) ? FunctionArguments::get_Constant(out) : GetValue(u"Raster", out);
  }
  HRESULT InitializeFromRaster(IRaster* raster, const VARIANT& constant) override {
    return Guard([&]() -> HRESULT {
      ComPtr<IRasterInfo> info;
      RETURN_IF_FAILED(DescribeCells(raster, info));
      RETURN_IF_FAILED(put_RasterInfo(info));
      return put_Constant(constant);
    });
  }
  // Stores numbers as floating-point, because the output's pixel type should not depend on whether JSON has 5 or 5.0.
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override {
    RETURN_IF_FAILED(FunctionArguments::FromJSON(json, mapper));
    double number = 0;
    return TryGet(json, Constant, number) ? put_Constant(Variant(number)) : S_OK;
  }
};

}  // namespace tovi
