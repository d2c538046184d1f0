#include "apps/render/PixelTypes.h"

#include "platform/pelmora/arguments/Chain.h"
#include "platform/pelmora/arguments/FunctionDataset.h"
#include "platform/pelmora/binding/RasterFunction.h"
#include "platform/pelmora/texts/Complaints.h"
#include "platform/runtime/Similar.h"

namespace tovi::render {

using namespace texts;

namespace {

struct OutputType {
  rstPixelType type;
  const char16_t* gdalName = nullptr;
  const char16_t* numpyName = nullptr;  // where it is another one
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

// Functions do not state the types that they compute, so one pixel is asked for.
bool Computes(const Raster& raster, rstPixelType type) {
  FunctionParts chain;
  ComPtr<IRasterFunction> asked;
  ComPtr<BasicRasterDataset> dataset;
  if (!raster.view.Dataset() || !GetFunctionParts(raster.view.Dataset()->Identity(), chain)) return false;
  return Succeeded(Guard([&]() -> HRESULT {
    RETURN_IF_FAILED(CopyFunction(chain.function, asked));
    RETURN_IF_FAILED(asked->put_PixelType(type));
    RETURN_IF_FAILED(MakeFunctionDataset(asked, chain.arguments, dataset));
    return dataset->FullRaster()->Read(0, 0, *PixelBlock::Create(1, 1, dataset->About().bandCount, type));
  }));
}

}  // namespace

rstPixelType OutputTypeNamed(const std::string& name) {
  const String wanted = FromUtf8(name);
  std::vector<std::string> known;
  std::vector<String> names;
  for (const auto& [type, gdalName, numpyName] : outputTypes) {
    for (const char16_t* own : {PixelTypeName(type), gdalName, numpyName})
      if (own && EqualNoCase(wanted, own)) return type;
    names.emplace_back(gdalName ? gdalName : PixelTypeName(type));
    known.push_back(NameOf(type) + (gdalName ? " (" + ToUtf8(gdalName) + ")" : ""));
  }
  const String meant = MostSimilar(wanted, names);
  Complain("--type: There is no pixel type " + name + ". " +
           (meant.empty() ? "" : "Did you mean " + ToUtf8(meant) + "? ") + "There are " + Listed(known) + ".");
}

std::string ExplainRefusedType(const Raster& raster) {
  if (Computes(raster, raster.view.pixelType)) return {};
  std::vector<std::string> computed;
  for (const OutputType& other : outputTypes)
    if (Computes(raster, other.type)) computed.push_back(NameOf(other.type));
  if (computed.empty()) return {};
  return "The function computes no pixels of type " + NameOf(raster.view.pixelType) +
         " from this input. --type can be " + Listed(computed) + ".";
}

}  // namespace tovi::render
