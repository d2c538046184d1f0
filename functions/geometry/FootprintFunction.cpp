// Returns 1 where any band of a raster has a value in its range. All other pixels are NoData.
#include "module/ObjectMap.h"
#include "platform/toolkit/binding/BandNumbers.h"
#include "platform/toolkit/binding/PackedValues.h"
#include "platform/toolkit/binding/PixelPrecision.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

struct IFootprintFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8CECE0C4-30F2-479B-97F0-3C0AFB10FBE5"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(IDoubleArray*, IncludedRanges, .need = Need::Always,
           .help =
               u"The lowest and the highest valid value of each band, in pairs. The last pair applies to all further "
               u"bands. A single band can have several pairs.")
};

using Args = FunctionArguments<IFootprintFunctionArguments>;

class FootprintFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    if (!Args::IncludedRanges.IsGiven(binding)) return binding.Refuse(Args::IncludedRanges, E_INVALIDARG);
    m_precision = PixelPrecision(*m_input.raster);
    const std::vector<double> ends = m_precision(RangesFor(binding, *m_input.raster, Args::IncludedRanges));
    for (std::size_t i = 0; i + 1 < ends.size(); i += 2) m_ranges.push_back({ends[i], ends[i + 1]});
    if (m_input.BandCount() > 1)
      RETURN_IF_FAILED(RefuseSurplus(binding, Args::IncludedRanges, m_input.BandCount(), ends, /*perBand=*/2));
    binding.PassKeyProperties(Input());  // an input without properties, so that the output has none
    Variant noData(0);
    RETURN_IF_FAILED(noData.ChangeType(VT_UI1));
    return binding.Describe(m_input, {.values = ResultValues::Codes,
                                      .pixelType = Only(rstU8),
                                      .bands = 1,
                                      .noData = noData,
                                      .pixelDecision = PixelDecision::Validity,
                                      .readOptions = ReadGrid});  // the reader's resampling method does not apply
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override {
    if (out.Bands() != 1 || out.Type() > rstU8) return E_FAIL;
    if (m_ranges.empty() || !IsReal(m_input.PixelType())) {
      out.Clear();
      return S_OK;
    }
    const auto mark = [this](const Run<double>& run) { MarkIncluded(run); };
    RETURN_IF_FAILED(
        MapRunsAcrossBands(InvalidAsNaN(m_input), request, out, /*outputs=*/1, Store::TruncateClamp, mark));
    constexpr std::int32_t band = 0;
    constexpr bool hasValue = true, nanToo = false;
    MaskValue(out, band, /*value=*/0, hasValue, nanToo);
    return S_OK;
  }

 private:
  // Invalid pixels arrive as NaN, which is in no range.
  void MarkIncluded(const Run<double>& run) const {
    const PixelPrecision precision = m_precision;
    double* const marks = run.Out();
    std::fill_n(marks, run.count, 0.0);
    // If there is a single band, all ranges apply to it.
    const std::size_t tests = run.inputs == 1 ? m_ranges.size() : static_cast<std::size_t>(run.inputs);
    for (std::size_t test = 0; test < tests; ++test) {
      const PixelRange range = m_ranges[std::min(test, m_ranges.size() - 1)];
      const double* const values = run.In(run.inputs == 1 ? 0 : static_cast<std::int32_t>(test));
      for (std::int64_t i = 0; i < run.count; ++i) {
        const double value = precision(values[i]);
        marks[i] = value >= range.low && value <= range.high ? 1 : marks[i];
      }
    }
  }

  Input m_input;
  std::vector<PixelRange> m_ranges;
  PixelPrecision m_precision;
};

constexpr FunctionClass about{
    .clsid = "4861CC7D-5D08-4AF2-B69B-49C8E90CA84B"_guid,
    .name = u"FootprintFunction",
    .description = u"Generates a raster footprint.",
    .help = u"Footprint of a raster: 1 if values lie in a range, otherwise NoData.",
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, FootprintFunction> entry({.clsid = "80FF48A6-E886-4F70-8022-ABF1B9275D31"_guid});

}  // namespace
}  // namespace tovi
