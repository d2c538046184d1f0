// Makes a multidimensional raster whose pixels hold the values of all slices side by side.
#include "module/ObjectMap.h"

namespace tovi {
namespace {

struct ITransposeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "1CC6134F-4EE6-4E1E-9D64-76CD42556767"_guid;
  ARGUMENT(IUnknown*, Rasters, .alias = u"Raster",
           .help = u"A multidimensional raster. The output stores the values of all slices of a pixel together.")
};
using Args = FunctionArguments<ITransposeFunctionArguments>;

class TransposeFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Rasters, Args::Rasters(binding), m_input));
    RETURN_IF_FAILED(binding.Describe(m_input, {.values = ResultValues::AllFromInput}));
    ComPtr<IUnknown> info;
    binding.info->get_MdInfo(&info);
    const auto slices = info.Query<IMultidimensionalInfo3>();
    if (!slices) return binding.Refuse(Args::Rasters, E_NOT_MULTIDIMENSIONAL);
    const std::int32_t count = CallGetter(slices, &IMultidimensionalInfo3::get_SliceCount);
    // Only adds a message to the errors. The function works with a single slice, too.
    if (count < 2) binding.Refuse(Args::Rasters, E_INVALIDARG, u"Building Transpose on a single slice raster");
    return slices->put_Layout(LayoutSeries);
  }

  // The input fails if a series block has no room for all slices of its request.
  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }

 private:
  Input m_input;
};

constexpr FunctionClass about{
    .clsid = "321DD21D-C671-49EA-9B6E-5AA86317BC1D"_guid,
    .name = u"TransposeFunction",
    .title = u"Transpose Raster Function",
    .description = u"Transpose a multidimensional raster into a dimension-optimized raster.",
    .help = u"Stores all times of each pixel together, to read time series faster.",
    .acceptsRasterAsArguments = true,
    .firstDocumentVersion = 10,
    .streamVersions = {{.sinceDocumentVersion = 11}},
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, TransposeFunction> entry({.clsid = "F435A96E-AA08-4E8B-B765-4D1AC8A00BB5"_guid,
                                                           .supportsErrorInfo = false});

}  // namespace
}  // namespace tovi
