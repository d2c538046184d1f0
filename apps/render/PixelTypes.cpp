#include "apps/render/PixelTypes.h"

#include "platform/host/rasters/VariableRasters.h"
#include "platform/runtime/Similar.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/binding/RasterFunction.h"
#include "platform/toolkit/texts/UserErrors.h"

namespace tovi::render {

using namespace texts;

namespace {

struct OutputType {
  rstPixelType type;
  const char16_t* gdalName = nullptr;
  const char16_t* numpyName = nullptr;  // if it differs
};
constexpr OutputType outputTypes[] = {
    {rstU1},
    {rstU2},
    {rstU4},
    {rstU8, u"Byte", u"UInt8"},
    {rstS8, u"Int8"},
    {rstU16, u"UInt16"},
    {rstS16, u"Int16"},
    {rstU32, u"UInt32"},
    {rstS32, u"Int32"},
    {rstF32, u"Float32"},
    {rstF64, u"Float64"},
    {rstComplexS16, u"CInt16"},
    {rstComplexS32, u"CInt32"},
    {rstComplexF32, u"CFloat32", u"complex64"},
    {rstComplexF64, u"CFloat64", u"complex128"},
};

std::string NameOf(rstPixelType type) { return ToUtf8(PixelTypeName(type)); }

// Applies the function that computes the raster again, with a requested pixel type.
HRESULT RequestPixelType(const Raster& raster, rstPixelType type, ComPtr<BasicRasterDataset>& out) {
  FunctionParts chain;
  ComPtr<IRasterFunction> copy;
  if (!raster.view.Dataset() || !GetFunctionParts(raster.view.Dataset()->Identity(), chain)) return E_FAIL;
  RETURN_IF_FAILED(CopyFunction(chain.function, copy));
  RETURN_IF_FAILED(copy->put_PixelType(type));
  return MakeFunctionDataset(copy, chain.arguments, out);
}

}  // namespace

rstPixelType OutputTypeNamed(const std::string& name) {
  const String requestedName = FromUtf8(name);
  std::vector<std::string> descriptions;
  std::vector<String> names;
  for (const auto& [type, gdalName, numpyName] : outputTypes) {
    for (const char16_t* known : {PixelTypeName(type), gdalName, numpyName})
      if (known && EqualNoCase(requestedName, known)) return type;
    names.emplace_back(gdalName ? gdalName : PixelTypeName(type));
    descriptions.push_back(NameOf(type) + (gdalName ? " (" + ToUtf8(gdalName) + ")" : ""));
  }
  const String similar = MostSimilar(requestedName, names);
  ThrowError("--type: There is no pixel type " + name + ". " +
             (similar.empty() ? "" : "Did you mean " + ToUtf8(similar) + "? ") + "There are " +
             JoinNames(descriptions) + ".");
}

void KeepFractions(Raster& raster, bool hasChosenType) {
  rstPixelType& type = raster.view.pixelType;
  // Several variables are written in the types of their file, unless the raster has been given another type, like F64.
  const ComPtr<MultidimensionalInfo> slices = raster.Slices();
  const bool haveOwnTypes = slices && slices->cube.variables.size() > 1;
  if (!IsInteger(type) && !haveOwnTypes) return;
  const rstPixelType typeWithFractions = haveOwnTypes || !Holds(rstF32, type) ? rstF64 : rstF32;
  ComPtr<BasicRasterDataset> exact;
  if (!haveOwnTypes && Succeeded(RequestPixelType(raster, typeWithFractions, exact)))
    for (BandOf& band : raster.view.bands) band.dataset = exact;
  if (!hasChosenType) type = typeWithFractions;
}

}  // namespace tovi::render
