// Spreads a range of each band's values over the range of the output, for display. The range comes from statistics or
// histograms: given ones, the input's own, an estimate from a sample, or those of the block in hand.
#include "functions/display/InputSample.h"
#include "functions/display/StretchFunctionArguments.h"
#include "functions/display/StretchedStatistics.h"
#include "module/ObjectMap.h"
#include "platform/host/rasters/StatisticsLists.h"
#include "platform/host/stored/BandMeaning.h"
#include "platform/pelmora/function/InputSummary.h"
#include "platform/pelmora/function/Maps.h"
#include "platform/pelmora/function/ObjectLists.h"
#include "platform/pelmora/function/OutputRange.h"
#include "platform/pelmora/function/RememberingObject.h"
#include "platform/pelmora/kernels/StretchCurves.h"

namespace tovi {
namespace {

using Args = StretchFunctionArguments;
using Summaries = std::vector<BandSummary>;  // one for each band; either half of one may be missing
using Curves = std::vector<LinearStretch>;
using Holders = std::vector<ComPtr<IUnknown>>;  // the summaries of an estimate, as they are stored

constexpr std::int64_t wholeRaster = std::numeric_limits<std::int64_t>::max();  // as a count of pixels

bool HasStatistics(const BandSummary& band) { return band.statistics.isValid; }
bool HasHistogram(const BandSummary& band) { return !band.histogram.counts.empty(); }
bool Contains(PixelRange range, double value) { return value >= range.low && value <= range.high; }

// The first type from the input's on that holds the range.
rstPixelType TypeHolding(PixelRange range, rstPixelType input) {
  for (std::int32_t code = input; code <= rstF64; ++code) {
    const PixelRange held = QueryMinMax(static_cast<rstPixelType>(code));
    if (Contains(held, range.low) && Contains(held, range.high)) return static_cast<rstPixelType>(code);
  }
  return input;
}

// Histograms count only when all bands have one.
Summaries StoredSummaries(const Raster& raster) {
  Summaries stored(static_cast<std::size_t>(raster.BandCount()));
  for (std::int32_t band = 0; band < raster.BandCount(); ++band) {
    BandSummary& summary = stored[static_cast<std::size_t>(band)];
    GetStoredStatistics(raster, band, summary.statistics);
    GetStoredHistogram(raster, band, summary.histogram);
  }
  if (!std::ranges::all_of(stored, HasHistogram))
    for (BandSummary& summary : stored) summary.histogram = {};
  return stored;
}

// None when no band has statistics.
std::vector<double> ComputeGammas(const Summaries& summaries) {
  std::vector<double> gammas;
  if (std::ranges::any_of(summaries, HasStatistics))
    for (const BandSummary& band : summaries) gammas.push_back(ComputeGamma(band.statistics));
  return gammas;
}

// Puts what an argument lists, if anything, in place of one half of the summaries.
template <class List, class Record>
HRESULT TakeGiven(const Binding& binding, const char16_t* name, Record BandSummary::*half, Summaries& summaries) {
  const auto given = ListedObjects<List>(binding.arguments.Value(name));
  if (!given) return binding.Refuse(name, E_INVALIDARG);
  if (given->empty()) return S_OK;
  for (std::size_t band = 0; band < summaries.size(); ++band)
    summaries[band].*half = band < given->size() ? RecordOf((*given)[band].Get()) : Record();
  return S_OK;
}

class StretchFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;
  bool IsActive() const override { return m_type != toviStretchNone || m_usesGamma || m_mayEstimate; }

  // The estimate, made now unless a read has made it. Null when the stretch needs none.
  HRESULT GetEstimate(const Summaries*& out) const;

 private:
  void TakeSettings(const Binding& binding);
  HRESULT GatherSummaries(Binding& binding);
  HRESULT TakeLoadedEstimate(const Binding& binding, bool& isTaken);
  void PlanEstimate(const Binding& binding);
  HRESULT PrepareOutput(Binding& binding);
  void DescribeValues(Binding& binding) const;
  void DropNoDataInRange(Binding& binding) const;

  bool ChangesPixels() const;
  PixelRange RangeOf(const BandSummary& band, PixelRange otherwise) const;
  Curves MakeCurves(const Summaries& summaries, std::vector<double> gammas, std::int64_t pixels) const;
  Curves MakeCurvesOfSample(const Summaries& sample, std::int64_t pixels) const;
  HRESULT GetCurves(const Curves*& out) const;
  void Apply(const LinearStretch& curve, const double* values, std::int64_t count, PixelRange output,
             double* results) const;

  Input m_input;
  toviStretchType m_type = toviStretchNone;
  PixelRange m_output{};
  double m_deviations = 0, m_lowPercent = 0, m_highPercent = 0;
  bool m_usesGamma = false, m_computesGamma = false, m_mayEstimate = false, m_adaptsToBlocks = false;
  std::vector<double> m_gammas;
  std::optional<LookupTable> m_sigmoid;

  Summaries m_known;                    // at Bind
  std::optional<InputSample> m_sample;  // when these do not suffice
  Lazy<Summaries> m_estimate;
  Lazy<Curves> m_curves;
};

// An estimate is stored with the function, so that a dataset looks the same whenever it is opened.
class StretchObject final : public RememberingObject<StretchFunction, Holders> {
 public:
  using RememberingObject::RememberingObject;

  HRESULT get_IsActive(VARIANT_BOOL* out) override {
    return Bound() || !out ? BasicFunction::get_IsActive(out) : Answer(VARIANT_FALSE, out);
  }

 protected:
  void PersistOwnFields(Archive& archive) override {
    if (archive.reads) memory.clear();
    if (archive.form != Archive::Stream || archive.version < 2) return;
    Holders holders = memory;
    if (const Summaries* estimate = nullptr; Bound() && Succeeded(Bound()->GetEstimate(estimate)) && estimate) {
      holders.clear();
      for (const auto& [statistics, histogram] : *estimate)
        holders.push_back(MakeBandStatisticsHolder(MakeStatistics(statistics), MakeHistogram(histogram)));
    }
    archive.List(u"Estimate", u"BandStatisticsHolder", holders);
    if (archive.reads) memory = std::move(holders);
  }
};

// ---- binding

HRESULT StretchFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  TakeSettings(binding);
  RETURN_IF_FAILED(binding.Describe(m_input, {.samePixels = true, .picksBands = true}));
  if (m_type != toviStretchNone || m_usesGamma) RETURN_IF_FAILED(GatherSummaries(binding));
  if (ChangesPixels()) RETURN_IF_FAILED(PrepareOutput(binding));
  DropNoDataInRange(binding);
  return S_OK;
}

HRESULT StretchFunction::PrepareOutput(Binding& binding) {
  if (!IsReal(m_input.PixelType())) return binding.Refuse(Args::Raster, E_PIXEL_TYPE);
  if (m_type == toviStretchSigmoid) {
    const std::int32_t strength = Args::SigmoidStrengthLevel(binding.arguments);
    m_sigmoid = ComputeSigmoidLUT(strength, std::trunc(m_output.low), std::trunc(m_output.high));
    if (!m_sigmoid) return binding.Refuse(Args::Max, E_INVALIDARG);
  }
  DescribeValues(binding);
  return S_OK;
}

void StretchFunction::TakeSettings(const Binding& binding) {
  const BasicFunctionArguments& arguments = binding.arguments;
  m_type = Args::StretchType(arguments);
  if (m_type == toviStretchHistogram) m_type = toviStretchPercentClip;
  m_output = {Args::Min(arguments), Args::Max(arguments)};
  binding.Typed<IStretchFunctionArguments>()->get_NumberOfStandardDeviations(&m_deviations);
  m_lowPercent = Args::MinPercent(arguments);
  m_highPercent = Args::MaxPercent(arguments);
  m_usesGamma = Args::UseGamma(arguments);
  m_computesGamma = Args::ComputeGamma(arguments);
  m_gammas = Args::Gamma(arguments);
  m_mayEstimate = Args::EstimateStatsHistogram(arguments);
  m_adaptsToBlocks = Args::DRA(arguments) && m_type != toviStretchNone;
}

HRESULT StretchFunction::GatherSummaries(Binding& binding) {
  const Summaries stored = StoredSummaries(*m_input.raster);
  const bool stretches = m_type != toviStretchNone, clips = m_type == toviStretchPercentClip;
  m_known.resize(stored.size());
  for (std::size_t band = 0; band < stored.size(); ++band) {
    if (stretches) m_known[band].statistics = stored[band].statistics;
    if (clips) m_known[band].histogram = stored[band].histogram;
  }
  RETURN_IF_FAILED(TakeGiven<IRasterStatisticsArray>(binding, Args::Statistics, &BandSummary::statistics, m_known));
  RETURN_IF_FAILED(TakeGiven<IRasterHistogramArray>(binding, Args::Histograms, &BandSummary::histogram, m_known));

  bool usesLoaded = false;
  if (stretches && !std::ranges::all_of(m_known, clips ? HasHistogram : HasStatistics))
    RETURN_IF_FAILED(TakeLoadedEstimate(binding, usesLoaded));
  if (m_adaptsToBlocks) return S_OK;

  // Computed gammas go into the arguments, and so into every document that holds these.
  const std::vector<double> computed = ComputeGammas(usesLoaded ? m_known : stored);
  if (m_computesGamma && !computed.empty() && computed != m_gammas) {
    m_gammas = computed;
    RETURN_IF_FAILED(binding.Typed<IStretchFunctionArguments>()->put_Gamma(MakeDoubleArray(m_gammas)));
  }

  if (stretches && m_type != toviStretchSigmoid && !usesLoaded) PlanEstimate(binding);
  return S_OK;
}

// An estimate that was asked for is the cheapest one. Without it integers are stretched over the range of their type;
// over that of a floating type all pixels would get the same grey, so those are sampled unasked.
void StretchFunction::PlanEstimate(const Binding& binding) {
  const bool clips = m_type == toviStretchPercentClip;
  const bool hasStatistics = std::ranges::any_of(m_known, HasStatistics);
  const bool hasHistograms = clips && std::ranges::any_of(m_known, HasHistogram);
  if (m_mayEstimate) {
    if (!hasStatistics || (clips && !hasHistograms)) m_sample.emplace(m_input, binding);
  } else if (IsFloating(m_input.PixelType()) && !hasStatistics && !hasHistograms) {
    m_sample.emplace(m_input, binding, InputSample::Reach::WholeExtent);
  }
}

HRESULT StretchFunction::TakeLoadedEstimate(const Binding& binding, bool& isTaken) {
  const auto& holders = binding.Owner<StretchObject>().memory;
  isTaken = holders.size() == m_known.size();  // otherwise it is of another raster
  for (std::size_t band = 0; isTaken && band < holders.size(); ++band) {
    const auto holder = holders[band].Query<IBandStatisticsResult>();
    if (!holder) return E_FAIL;
    ComPtr<IRasterStatistics> statistics;
    ComPtr<IRasterHistogram> histogram;
    holder->get_Statistics(&statistics);
    if (m_type == toviStretchPercentClip) holder->get_Histogram(&histogram);
    m_known[band] = {RecordOf(statistics.Get()), RecordOf(histogram.Get())};
  }
  return S_OK;
}

// Readers mask the number that stands for NoData, so no stretched value may be that number. A dataset that converts to
// another type takes that type's default for it.
void StretchFunction::DropNoDataInRange(Binding& binding) const {
  rstPixelType described = rstUnknown;
  Variant noData;
  binding.info->get_PixelType(&described);
  binding.info->get_NoData(&noData);
  if (binding.PixelType() != described) noData = GetNoDataValue(binding.PixelType());
  const PixelRange range{std::min(m_output.low, m_output.high), std::max(m_output.low, m_output.high)};
  for (std::int32_t band = 0; band < m_input.BandCount(); ++band)
    if (double value = 0; NoDataOfBand(noData, band, value) && Contains(range, value))
      binding.info->put_NoData(Variant());
}

// The type, and the statistics of the output: its range, and more where the input's histograms tell it.
void StretchFunction::DescribeValues(Binding& binding) const {
  const rstPixelType input = m_input.PixelType(), asked = binding.PixelType();
  if (m_type != toviStretchNone) binding.info->put_PixelType(TypeHolding(m_output, input));
  RemoveColormapStatsHistograms(binding.info);
  binding.Withhold(meaningOfValues);
  if (m_adaptsToBlocks || m_sample || !std::ranges::all_of(m_known, HasHistogram))
    return PutMinimumMaximum(binding.info, m_output.low, m_output.high);

  const bool mayExceedByte = input >= rstU16 || (asked > input && asked >= rstU8);
  const std::size_t bins = mayExceedByte ? 2048 : 256;
  const Curves curves = MakeCurves(m_known, m_gammas, 0);
  for (std::size_t band = 0; band < curves.size(); ++band) {
    const BandHistogram& histogram = m_known[band].histogram;
    std::vector<double> values = BinCentres(histogram);
    Apply(curves[band], values.data(), std::ssize(values), m_output, values.data());
    const BandSummary stretched = SummarizeStretched(values, histogram.counts, m_output, bins);
    binding.info->put_Statistics(static_cast<std::int32_t>(band), MakeStatistics(stretched.statistics));
    binding.info->put_Histogram(static_cast<std::int32_t>(band), MakeHistogram(stretched.histogram));
  }
}

// ---- curves

// Without a stretch, gammas count only when none of them is 1.
bool StretchFunction::ChangesPixels() const {
  return m_type != toviStretchNone || (m_usesGamma && !m_gammas.empty() && std::ranges::count(m_gammas, 1.0) == 0);
}

PixelRange StretchFunction::RangeOf(const BandSummary& band, PixelRange otherwise) const {
  if (m_type == toviStretchPercentClip)
    if (const auto clipped = PercentClip(band.histogram, m_lowPercent, m_highPercent)) return *clipped;
  const BandStatistics& statistics = band.statistics;
  if (!statistics.isValid) return otherwise;
  const PixelRange whole{statistics.minimum, statistics.maximum};
  if (m_type != toviStretchStandardDeviation || !Contains(whole, statistics.mean) ||
      !(statistics.standardDeviation > 0))
    return whole;
  const double reach = statistics.standardDeviation * m_deviations;
  return {std::max(whole.low, statistics.mean - reach), std::min(whole.high, statistics.mean + reach)};
}

// A band about which nothing is known repeats the range of the band before it, and the last gamma serves further bands.
Curves StretchFunction::MakeCurves(const Summaries& summaries, std::vector<double> gammas, std::int64_t pixels) const {
  if (!m_usesGamma || gammas.empty()) gammas = {1.0};
  Curves curves;
  PixelRange range = QueryMinMax(m_input.PixelType());
  for (std::size_t band = 0; band < summaries.size(); ++band) {
    range = RangeOf(summaries[band], range);
    curves.emplace_back(range, gammas[std::min(band, gammas.size() - 1)]);
    if (IsInteger(m_input.PixelType())) curves.back().PrepareForWholeNumbers(pixels);
  }
  return curves;
}

Curves StretchFunction::MakeCurvesOfSample(const Summaries& sample, std::int64_t pixels) const {
  return MakeCurves(sample, m_computesGamma ? ComputeGammas(sample) : m_gammas, pixels);
}

HRESULT StretchFunction::GetEstimate(const Summaries*& out) const {
  out = nullptr;
  if (!m_sample) return S_OK;
  return m_estimate.Get(out, [&](Summaries& fresh) {
    if (m_type == toviStretchPercentClip) return m_sample->SummarizeForClip(m_lowPercent, m_highPercent, fresh);
    return m_sample->Summarize(fresh);
  });
}

HRESULT StretchFunction::GetCurves(const Curves*& out) const {
  return m_curves.Get(out, [&](Curves& fresh) -> HRESULT {
    const Summaries* estimate = nullptr;
    RETURN_IF_FAILED(GetEstimate(estimate));
    fresh = estimate ? MakeCurvesOfSample(*estimate, wholeRaster) : MakeCurves(m_known, m_gammas, wholeRaster);
    return S_OK;
  });
}

void StretchFunction::Apply(const LinearStretch& curve, const double* values, std::int64_t count, PixelRange output,
                            double* results) const {
  if (m_sigmoid) m_sigmoid->Apply(values, count, results);
  else curve.Apply(values, count, output, results);
}

// ---- reading

HRESULT StretchFunction::Read(const Request& request, PixelBlock& out) const {
  if (!ChangesPixels()) return m_input.Read(request, out);
  ComPtr<PixelBlock> in;
  RETURN_IF_FAILED(m_input.Read(request, out, out.Bands(), m_input.PixelType(), in));

  Curves ofBlock;
  const Curves* curves = &ofBlock;
  if (m_adaptsToBlocks) {
    const Summaries read = ComputeSummaries(*in, m_type == toviStretchPercentClip);
    Summaries byBand(m_known.size());
    for (std::int32_t band = 0; band < out.Bands(); ++band)
      if (const auto place = static_cast<std::size_t>(request.Band(band)); place < byBand.size())
        byBand[place] = read[static_cast<std::size_t>(band)];
    ofBlock = MakeCurvesOfSample(byBand, in->Count());
  } else {
    RETURN_IF_FAILED(GetCurves(curves));
  }

  // A range that was meant for 16 bits shrinks to the 8 bits of the block.
  const bool shrinks = m_input.PixelType() == rstU16 && out.Type() == rstU8 && 2 * m_output.high > 65535;
  const double factor = shrinks ? 1.0 / 257 : 1;
  const PixelRange output{factor * m_output.low, factor * m_output.high};
  const Store rule = Store::RoundSaturate.With(Store::NaN::InvalidInInteger);
  return MapRuns(*in, request, out, rule, [&](const Run<double>& run) {
    const auto band = std::min(static_cast<std::size_t>(request.Band(run.band)), curves->size() - 1);
    Apply((*curves)[band], run.In(0), run.count, output, run.Out());
  });
}

constexpr FunctionClass about{
    .clsid = "E0C3A6D6-8892-4076-B614-255717A5CFDF"_guid,
    .name = u"StretchFunction",
    .title = u"Stretch Function",
    .description =
        u"Enhances an image by changing properties such as brightness, contrast and gamma through multiple stretch "
        u"types.",
    .make = MakeFunction<StretchFunction>,
    .arguments = IStretchFunctionArguments2::iid,
    .streamVersions = {{4, 1}, {5, 2}},
};

const ObjectMapEntry entry(FunctionRow<about, StretchObject>, CATID_RasterFunction);
const ObjectMapEntry argumentsEntry(ArgumentsOf<about, Args>({.clsid = "D8261E56-178A-4A52-915B-788F9393951C"_guid}));

}  // namespace
}  // namespace tovi
