// Keeps the pixels of a raster where a second one is valid and not zero.
#include <algorithm>

#include "functions/local/ApplyMaskFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/pelmora/function/RasterFunction.h"

namespace tovi {
namespace {

class ApplyMaskFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(u"Raster", m_input));
    RETURN_IF_FAILED(binding.Open(u"MaskRaster", m_mask));
    RETURN_IF_FAILED(binding.ShareGrid({&m_input, &m_mask}));
    for (const Input* input : {&m_input, &m_mask})
      if (!IsReal(input->PixelType())) return binding.Refuse(input->argument, E_NOTIMPL);
    RETURN_IF_FAILED(binding.Describe(m_input));
    binding.picksBands = false;  // the mask's first band counts for all
    binding.readOptions &= ~ReadResampling;
    binding.Join(m_mask);
    m_mask.raster->view.resampling = rstNearest;  // between 0 and 1 there is nothing
    RemoveColormapStatsHistograms(binding.info);
    RETURN_IF_FAILED(binding.DescribePixelType(m_input.PixelType()));
    m_range = QueryMinMax(binding.pixelType);
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (!IsReal(out.Type())) return E_NOTIMPL;
    ComPtr<PixelBlock> in, mask;
    RETURN_IF_FAILED(m_input.Read(request, out, out.Bands(), m_input.PixelType(), in));
    RETURN_IF_FAILED(m_mask.Read(request, out, 1, m_mask.PixelType(), mask));
    MaskValue(*mask, 0, 0, true, false);
    for (std::int32_t band = 0; band < out.Bands(); ++band) {
      if (IsInteger(out.Type())) MaskValue(*in, band, 0, false, true);  // no integer stands for NaN
      const BandOfBlock inputs[] = {{*in, band}, {*mask, 0}};
      IntersectMasks(inputs, out, band);
      MapPixels({{*in, band}}, out, band, Store::RoundClamp,
                [this](const double(&values)[1][runLength], std::int64_t, std::int64_t count, double* results) {
                  for (std::int64_t i = 0; i < count; ++i)
                    results[i] = std::clamp(values[0][i], m_range.low, m_range.high);
                });
    }
    return S_OK;
  }

 private:
  Input m_input, m_mask;
  PixelRange m_range{};  // of the output's type; values are limited to it
};

constexpr FunctionClass about{
    .clsid = "6A0F3B9F-4B95-45E3-9FDD-4C40178277DA"_guid,
    .name = u"ApplyMaskFunction",
    .title = u"Apply Mask",
    .description = u"Applies the second raster as a mask on the first raster",
    .make = MakeFunction<ApplyMaskFunction>,
    .arguments = IApplyMaskFunctionArguments::iid,
};

const ObjectMapEntry entry(FunctionRow<about>, CATID_RasterFunction);

}  // namespace
}  // namespace tovi
