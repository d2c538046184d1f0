#include "apps/render/PixelTypes.h"

#include "platform/host/rasters/SomePixels.h"
#include "platform/host/rasters/VariableRasters.h"
#include "platform/pelmora/arguments/Chain.h"
#include "platform/pelmora/arguments/FunctionDataset.h"
#include "platform/pelmora/binding/RasterFunction.h"
#include "platform/pelmora/kernels/BandUnits.h"
#include "platform/pelmora/texts/Complaints.h"
#include "platform/runtime/Similar.h"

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

// Applies the function behind the raster again, with a requested pixel type.
HRESULT RequestPixelType(const Raster& raster, rstPixelType type, ComPtr<BasicRasterDataset>& out) {
  FunctionParts chain;
  ComPtr<IRasterFunction> asked;
  if (!raster.view.Dataset() || !GetFunctionParts(raster.view.Dataset()->Identity(), chain)) return E_FAIL;
  RETURN_IF_FAILED(CopyFunction(chain.function, asked));
  RETURN_IF_FAILED(asked->put_PixelType(type));
  return MakeFunctionDataset(asked, chain.arguments, out);
}

// Functions do not state which types they can compute, so this reads one pixel.
bool Computes(const Raster& raster, rstPixelType type) {
  return Succeeded(Guard([&]() -> HRESULT {
    ComPtr<BasicRasterDataset> dataset;
    RETURN_IF_FAILED(RequestPixelType(raster, type, dataset));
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
  return "The function returns no pixels of type " + NameOf(raster.view.pixelType) +
         " from this input. --type can be " + Listed(computed) + ".";
}

std::string DescribeLoss(const Raster& raster) {
  const rstPixelType type = raster.view.pixelType;
  ComPtr<BasicRasterDataset> own;
  if (!IsInteger(type) || !IsReal(type) || Failed(RequestPixelType(raster, rstUnknown, own))) return {};
  const ComPtr<Raster> exact = own->FullRaster();
  if (PackingToUndo(*exact, 0) != PackingToUndo(raster, 0)) return {};  // the type has made it other numbers
  const std::vector<double> values = ReadSomePixels(*exact);
  const double low = QueryMinMax(type).low, high = QueryMinMax(type).high;
  const auto exceeds = [&](double share, const auto& isSuch) {
    return static_cast<double>(std::ranges::count_if(values, isSuch)) > share * static_cast<double>(values.size());
  };
  if (exceeds(0.9, [](double value) { return value != 0 && std::fabs(value) < 1; }))
    return "Most results lie between -1 and 1, and are rounded. --type F32 keeps them.";
  const auto becomes = [](const char* side, double limit) {
    const std::string number = std::to_string(std::llround(limit));
    return side + number + " became " + number;
  };
  std::vector<std::string> losses;
  if (exceeds(0.01, [&](double value) { return value < low - 0.5; })) losses.push_back(becomes("below ", low));
  if (exceeds(0.01, [&](double value) { return value > high; })) losses.push_back(becomes("above ", high));
  if (losses.empty()) return {};
  return "Numbers " + losses.front() + (losses.size() > 1 ? ", and those " + losses.back() : "") +
         ". Without --type the file keeps them.";
}

void KeepFractions(Raster& raster, bool hasChosenType) {
  rstPixelType& type = raster.view.pixelType;
  // Several variables are written in their own types, unless the raster's type is none of these.
  const ComPtr<MultidimensionalInfo> slices = raster.Slices();
  const bool haveOwnTypes = slices && slices->cube.variables.size() > 1;
  if (!IsInteger(type) && !haveOwnTypes) return;
  const rstPixelType fractions = haveOwnTypes || !Holds(rstF32, type) ? rstF64 : rstF32;
  ComPtr<BasicRasterDataset> exact;
  if (!haveOwnTypes && Succeeded(RequestPixelType(raster, fractions, exact)))
    for (BandOf& band : raster.view.bands) band.dataset = exact;
  if (!hasChosenType) type = fractions;
}

}  // namespace tovi::render
