// Keeps the pixels of a raster where a second one is valid and not zero.
#include "module/ObjectMap.h"
#include "platform/toolkit/arguments/CommonChoices.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

struct IApplyMaskFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "F858A838-1519-4636-A1CF-172C13EA60B0"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The raster that is masked.")
  ARGUMENT(IUnknown*, MaskRaster, .getsValueOfVariable = true,
           .help = u"The mask: pixels become NoData where it is 0 or NoData.")
  ARGUMENT(toviExtentType, ExtentType, .choices = extentTypes, .codeIfAbsent = S_OK)
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = toviCellsizeSmallest, .choices = cellsizeTypes,
           .codeIfAbsent = S_OK)
};

using Args = FunctionArguments<IApplyMaskFunctionArguments>;

class ApplyMaskFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    RETURN_IF_FAILED(binding.Open(Args::MaskRaster, m_mask, {.isMask = true}));
    RETURN_IF_FAILED(binding.ShareGrid({&m_input, &m_mask}));
    binding.WarnOfSpreadCounts(m_input);
    for (const Input* input : {&m_input, &m_mask})
      if (!IsReal(input->PixelType())) return binding.Refuse(input->argument, E_NOTIMPL);
    // A host can request another pixel type, which later Binds remember.
    RETURN_IF_FAILED(binding.Describe(m_input, {.values = ResultValues::SomeFromInput,
                                                .pixelType = Remembered(m_input.PixelType()),
                                                .onlyRequestedBands = true}));
    m_range = QueryMinMax(binding.PixelType());
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    const Store rule = Store::RoundClamp.Within(m_range).With(Store::NaN::InvalidInInteger);
    return MapValues({m_input, FirstBandOf(m_mask)}, request, out, rule,
                     [](double value, double mask) { return ValidIf(mask != 0, value); });
  }

 private:
  Input m_input, m_mask;
  PixelRange m_range{};  // of the output's pixel type, to which values are clamped
};

constexpr FunctionClass about{
    .clsid = "6A0F3B9F-4B95-45E3-9FDD-4C40178277DA"_guid,
    .name = u"ApplyMaskFunction",
    .title = u"Apply Mask",
    .description = u"Applies the second raster as a mask on the first raster",
    .help = u"Masks a raster: pixels become NoData where a mask is 0 or NoData.",
};

const FunctionEntry<about, Args, ApplyMaskFunction> entry({.clsid = "D936EFE8-5491-4D0A-A431-B24047877AAB"_guid});

}  // namespace
}  // namespace tovi
