// Focal statistics: each pixel becomes a statistic of the rectangle around it.
#include "functions/display/StatisticsFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/host/rasters/GeometryClipFilter.h"

namespace tovi {
namespace {

using Args = FunctionArguments<IStatisticsFunctionArguments2>;

class StatisticsFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    m_filter = {Args::Type(binding), Args::Columns(binding), Args::Rows(binding), Args::FillNoDataOnly(binding)};
    const toviFocalStatistic statistic = m_filter.statistic;
    if (!IsReal(m_input.PixelType())) return binding.Refuse(Args::Raster, E_PIXEL_TYPE);
    if (statistic < toviFocalMinimum || statistic > toviFocalMinority) return binding.Refuse(Args::Type, E_INVALIDARG);
    if (m_filter.columns < 1 || m_filter.columns > largestFocalSide) return binding.Refuse(Args::Columns, E_INVALIDARG);
    if (m_filter.rows < 1 || m_filter.rows > largestFocalSide) return binding.Refuse(Args::Rows, E_INVALIDARG);

    const bool isMean = statistic == toviFocalMean, isDeviation = statistic == toviFocalStandardDeviation;
    // The median of an even number of values is the mean of the two in the middle.
    const bool isMeanOfTwo = statistic == toviFocalMedian && m_filter.columns % 2 * (m_filter.rows % 2) == 0;
    const ResultValues values = isDeviation ? ResultValues::NewQuantity
                                : isMean    ? ResultValues::SameQuantity
                                            : ResultValues::SomeFromInput;  // one of the window's values
    RETURN_IF_FAILED(
        binding.Describe(m_input, {.values = values,
                                   .cells = Cells::OfZoomedOutReader,
                                   .givesFractions = (isMean || isDeviation || isMeanOfTwo) && !m_filter.onlyFillsGaps,
                                   .roundsSilently = isMeanOfTwo,
                                   .onlyRequestedBands = true}));
    if (isDeviation) binding.KeepCommonUnit(UnitOf::Sums, {&m_input});
    const Grid& grid = m_input.raster->view.grid;
    if (m_filter.onlyFillsGaps) m_extentFilter.emplace(MakeEnvelope(grid.extent, grid.reference), toviClippingOutside);
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    const Request withBorder = request.WithBorder(m_filter.Left(), m_filter.Above());
    const Border border(m_filter.Left(), m_filter.Above(), m_filter.columns / 2, m_filter.rows / 2);
    ComPtr<PixelBlock> in;
    RETURN_IF_FAILED(m_input.ReadNewBlock(request, out, out.Bands(), in, border));
    RETURN_IF_FAILED(m_filter.Compute(*in, withBorder.column, withBorder.row, out));
    return m_extentFilter ? m_extentFilter->Transform(out, {request.grid, request.column, request.row}) : S_OK;
  }

 private:
  Input m_input;
  FocalFilter m_filter;
  std::optional<GeometryClipFilter> m_extentFilter;  // pixels outside the raster are not gaps to be filled
};

constexpr FunctionClass about{
    .clsid = "DD760853-675F-4770-B678-AD1600E6DB5E"_guid,
    .name = u"StatisticsFunction",
    .description = u"Calculates focal statistics for each pixel of an image based on a defined focal neighborhood.",
    .help = u"Focal statistics: mean, median, minimum and others of a moving window.",
    .arguments = IStatisticsFunctionArguments::iid,
};

const FunctionEntry<about, Args, StatisticsFunction> entry({.clsid = "C26AAC72-5D86-482E-96D4-D56986EBF09C"_guid});

}  // namespace
}  // namespace tovi
