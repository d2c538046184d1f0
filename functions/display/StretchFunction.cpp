// Maps a range of each band's values to the output range, for display. The range comes from statistics or histograms,
// which are given, stored with the input, estimated from a sample, or computed from the requested block.
#include "functions/display/StretchFunctionArguments.h"
#include "functions/display/StretchedStatistics.h"
#include "module/ObjectMap.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/binding/OutputRange.h"
#include "platform/toolkit/binding/RememberingObject.h"
#include "platform/toolkit/inputs/InputSample.h"
#include "platform/toolkit/kernels/BandMatching.h"
#include "platform/toolkit/kernels/StretchCurves.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

using Args = StretchFunctionArguments;
using Summaries = std::vector<BandSummary>;  // one per band; its statistics or its histogram may be missing
using Curves = std::vector<StretchCurve>;
using Holders = std::vector<ComPtr<IUnknown>>;  // the objects that save the estimated summaries, one per band

constexpr std::int64_t manyPixels = std::numeric_limits<std::int64_t>::max();  // enough to make a lookup table useful

// A skip factor of 0 means that no pixels were read, so the range is that of all possible values.
bool HasRange(const BandSummary& band) { return band.statistics.isValid && band.statistics.skipFactorX != 0; }
bool HasMoments(const BandSummary& band) { return band.statistics.HasMoments(); }
bool HasMean(const BandSummary& band) { return band.statistics.isValid && !std::isnan(band.statistics.mean); }
bool HasHistogram(const BandSummary& band) { return !band.histogram.counts.empty(); }
bool Contains(PixelRange range, double value) { return value >= range.low && value <= range.high; }

// Returns the first type that can hold the range, beginning with the input's.
rstPixelType TypeHolding(PixelRange range, rstPixelType input) {
  for (std::int32_t code = input; code <= rstF64; ++code) {
    const PixelRange held = QueryMinMax(static_cast<rstPixelType>(code));
    if (Contains(held, range.low) && Contains(held, range.high)) return static_cast<rstPixelType>(code);
  }
  return input;
}

// Returns one record per band; none if the argument lists nothing.
template <class List, class Record>
HRESULT ReadRecords(const Binding& binding, const char16_t* name, std::int32_t bands, std::vector<Record>& out) {
  const auto given = ListedObjects<List>(binding.arguments.Value(name));
  if (!given) return binding.Refuse(name, E_INVALIDARG);
  for (const auto& object : *given) out.push_back(RecordOf(object.Get()));
  if (!out.empty()) out.resize(static_cast<std::size_t>(bands));
  return S_OK;
}

class StretchFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;
  bool IsActive() const override { return m_type != toviStretchNone || m_usesGamma || m_mayEstimate; }

  // Returns the estimate, and computes it unless a read already has. Null if the stretch needs none, and for a
  // multidimensional raster, because each of its slices has its own estimate, which is not saved.
  HRESULT GetEstimate(const Summaries*& out) const;

 private:
  void ReadSettings(const Binding& binding);
  HRESULT GatherSummaries(Binding& binding);
  void UseStatedScales();
  HRESULT UseSavedEstimate(const Binding& binding);
  Summaries StoredSummaries(const Raster& slice) const;
  Summaries ReplaceByGiven(Summaries pixels) const;
  bool NeedsSample(const Summaries& stored) const;
  HRESULT Sample(const Input& slice, Summaries& out) const { return SummarizeSample(slice, WantedTails(), out); }
  HRESULT PrepareOutput(Binding& binding);
  void DescribeValues(Binding& binding) const;

  bool ChangesPixels() const;
  // The sigmoid is applied directly to bytes. For wider types, PercentClip selects its range, because their values
  // would cover only a small part of the curve.
  bool AppliesSigmoidToBytes() const { return m_type == toviStretchSigmoid && m_input.PixelType() <= rstS8; }
  bool Clips() const {
    return m_type == toviStretchPercentClip || (m_type == toviStretchSigmoid && !AppliesSigmoidToBytes());
  }
  std::optional<Tails> WantedTails() const {
    return Clips() ? std::optional(Tails{m_lowPercent, m_highPercent}) : std::nullopt;
  }
  PixelRange RangeOf(const BandSummary& band, PixelRange otherwise) const;
  std::vector<PixelRange> RangesOf(const Summaries& pixels) const;
  std::vector<double> GammasOf(const Summaries& pixels, const std::vector<PixelRange>& ranges) const;
  // `count` is the number of pixels to which the curves will be applied. A table is computed if there are many.
  Curves MakeCurves(const Summaries& pixels, std::int64_t count) const;
  HRESULT ComputeCurves(const Input& slice, Curves& out) const;
  Input RequestedSlice(const Request& request) const;
  void PrepareCurves(Curves& curves, std::int64_t count) const;

  Input m_input;
  toviStretchType m_type = toviStretchNone;
  PixelRange m_outputRange{};
  std::vector<bool> m_isOpacity;  // per band; opacity is not stretched
  double m_opaqueOutput = 0;      // for full opacity
  double m_deviations = 0, m_lowPercent = 0, m_highPercent = 0;
  bool m_usesGamma = false, m_computesGamma = false, m_mayEstimate = false, m_adaptsToBlocks = false;
  std::vector<double> m_gammas;
  std::int32_t m_sigmoidStrength = 0;

  std::vector<BandStatistics> m_givenStatistics;  // these two apply to all slices
  std::vector<BandHistogram> m_givenHistograms;
  bool m_hasSlices = false;  // if so, each slice is stretched by its own summary

  Summaries m_storedSummaries;  // these two are only for an input without slices
  Lazy<Summaries> m_estimate;

  LazyBySlice<Curves> m_curves;
};

// The estimate for a raster without slices is saved with the function, so that a dataset always looks the same.
class StretchObject final : public RememberingObject<StretchFunction, Holders> {
 public:
  using RememberingObject::RememberingObject;

  HRESULT get_IsActive(VARIANT_BOOL* out) override {
    return Bound() || !out ? BasicFunction::get_IsActive(out) : SetOut(VARIANT_FALSE, out);
  }

 protected:
  void PersistOwnFields(Archive& archive) override {
    if (archive.reads) memory.clear();
    if (archive.form != Archive::Stream || archive.version < 2) return;  // version 1 has no estimate
    Holders holders = memory;
    const auto bound = Bound();
    if (const Summaries* estimate = nullptr; bound && Succeeded(bound->GetEstimate(estimate)) && estimate) {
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
  ReadSettings(binding);
  const ResultValues values = ChangesPixels() ? ResultValues::NewQuantity : ResultValues::AllFromInput;
  constexpr double fewestShades = 100;  // an output with fewer values, like 0 to 1, is not a picture
  const bool isPicture = m_outputRange.high - m_outputRange.low >= fewestShades;
  RETURN_IF_FAILED(binding.Describe(m_input, {.values = values,
                                              .givesFractions = ChangesPixels() && !isPicture,
                                              .roundsSilently = true,
                                              .onlyRequestedBands = true}));
  if (m_type != toviStretchNone || m_usesGamma) RETURN_IF_FAILED(GatherSummaries(binding));
  if (!ChangesPixels()) {
    binding.Warn(u"The pixels do not change. Set StretchType=PercentClip or another one.");
    return S_OK;
  }
  for (std::int32_t band = 0; band < m_input.BandCount(); ++band)
    m_isOpacity.push_back(IsOpacity(*m_input.raster, band));
  binding.KeepColours(m_input);
  return PrepareOutput(binding);
}

HRESULT StretchFunction::PrepareOutput(Binding& binding) {
  if (!IsReal(m_input.PixelType())) return binding.Refuse(Args::Raster, E_PIXEL_TYPE);
  if (m_type == toviStretchSigmoid && !(m_outputRange.low <= m_outputRange.high))
    return binding.Refuse(Args::Max, E_INVALIDARG);
  DescribeValues(binding);
  m_opaqueOutput = IsUnsigned(binding.PixelType()) ? QueryMinMax(binding.PixelType()).high : m_outputRange.high;
  return S_OK;
}

void StretchFunction::ReadSettings(const Binding& binding) {
  m_type = Args::StretchType(binding);
  if (m_type == toviStretchHistogram) m_type = toviStretchPercentClip;  // another name for it
  m_outputRange = {Args::Min(binding), Args::Max(binding)};
  binding.Typed<IStretchFunctionArguments>()->get_NumberOfStandardDeviations(&m_deviations);
  m_lowPercent = Args::MinPercent(binding);
  m_highPercent = Args::MaxPercent(binding);
  m_usesGamma = Args::UseGamma(binding);
  m_computesGamma = Args::ComputeGamma(binding);
  m_gammas = Args::Gamma(binding);
  m_sigmoidStrength = Args::SigmoidStrengthLevel(binding);
  m_mayEstimate = Args::EstimateStatsHistogram(binding);
  m_adaptsToBlocks = Args::DRA(binding) && m_type != toviStretchNone;  // DRA: dynamic range adjustment
}

// Returns the stored summaries of a raster or of one slice, without reading pixels. Statistics are only used if all
// bands have them; the same holds for histograms.
Summaries StretchFunction::StoredSummaries(const Raster& slice) const {
  Summaries stored(static_cast<std::size_t>(slice.BandCount()));
  bool haveStatistics = true, haveHistograms = Clips();
  for (std::int32_t band = 0; band < slice.BandCount(); ++band) {
    auto& [statistics, histogram] = stored[static_cast<std::size_t>(band)];
    haveStatistics = haveStatistics && GetStoredStatistics(slice, band, statistics);
    haveHistograms = haveHistograms && GetStoredHistogram(slice, band, *WantedTails(), histogram);
  }
  for (auto& [statistics, histogram] : stored) {
    if (!haveStatistics) statistics = {};
    if (!haveHistograms) histogram = {};
  }
  return stored;
}

// Replaces the summaries of the pixels by those in the arguments, which apply to all slices.
Summaries StretchFunction::ReplaceByGiven(Summaries pixels) const {
  for (std::size_t band = 0; band < pixels.size(); ++band) {
    if (!m_givenStatistics.empty()) pixels[band].statistics = m_givenStatistics[band];
    if (!m_givenHistograms.empty()) pixels[band].histogram = m_givenHistograms[band];
  }
  return pixels;
}

// Uses the values for black and white, which files store separately from the statistics of their pixels.
void StretchFunction::UseStatedScales() {
  for (std::int32_t band = 0; band < m_input.BandCount(); ++band) {
    const std::optional<PixelRange> scale = DeclaredBlackToWhite(*m_input.raster, band);
    // The whole range of bytes says nothing about the pixels.
    if (!scale || *scale == QueryMinMax(rstU8)) return m_givenStatistics.clear();
    m_givenStatistics.push_back({.isValid = true, .minimum = scale->low, .maximum = scale->high});
  }
}

HRESULT StretchFunction::GatherSummaries(Binding& binding) {
  const std::int32_t bands = m_input.BandCount();
  RETURN_IF_FAILED(ReadRecords<IRasterStatisticsArray>(binding, Args::Statistics, bands, m_givenStatistics));
  RETURN_IF_FAILED(ReadRecords<IRasterHistogramArray>(binding, Args::Histograms, bands, m_givenHistograms));
  if (m_givenStatistics.empty() && m_type == toviStretchMinimumMaximum && !m_adaptsToBlocks) UseStatedScales();
  m_hasSlices = m_input.raster->Slices() != nullptr;
  if (m_hasSlices) return S_OK;
  m_storedSummaries = StoredSummaries(*m_input.raster);
  if (NeedsSample(m_storedSummaries)) RETURN_IF_FAILED(UseSavedEstimate(binding));
  if (!m_computesGamma || m_adaptsToBlocks || !std::ranges::any_of(m_storedSummaries, HasMean)) return S_OK;
  // Computed gammas are stored in the arguments, and so in documents.
  m_gammas = GammasOf(m_storedSummaries, RangesOf(m_storedSummaries));
  return binding.Typed<IStretchFunctionArguments>()->put_Gamma(MakeDoubleArray(m_gammas));
}

// Whether a sample of pixels is needed. Without statistics, the range of the pixel type would apply, and the image
// would have few greys or not change at all. A percent clip needs histograms, unless statistics are given.
bool StretchFunction::NeedsSample(const Summaries& stored) const {
  if (m_adaptsToBlocks || m_type == toviStretchNone || AppliesSigmoidToBytes()) return false;
  if (m_usesGamma && m_computesGamma && !std::ranges::all_of(stored, HasMean)) return true;
  const bool isRangeGiven = std::ranges::any_of(m_givenStatistics, &BandStatistics::isValid);
  if (Clips()) return !std::ranges::any_of(ReplaceByGiven(stored), HasHistogram) && (m_mayEstimate || !isRangeGiven);
  const auto isKnown = m_type == toviStretchStandardDeviation ? HasMoments : HasRange;
  return !isRangeGiven && !std::ranges::all_of(stored, isKnown);
}

// Uses the saved estimate. It does not replace m_storedSummaries, because saving must not change the output's
// description.
HRESULT StretchFunction::UseSavedEstimate(const Binding& binding) {
  const auto& holders = binding.Memory<StretchObject>();
  if (holders.size() != m_storedSummaries.size()) return S_OK;  // the estimate belongs to another raster
  const Summaries* estimate = nullptr;
  return m_estimate.Get(estimate, [&](Summaries& loaded) -> HRESULT {
    for (const auto& element : holders) {
      const auto holder = element.Query<IBandStatisticsResult>();
      if (!holder) return E_FAIL;
      const ComPtr<IRasterStatistics> statistics = CallGetter(holder, &IBandStatisticsResult::get_Statistics);
      const ComPtr<IRasterHistogram> histogram = CallGetter(holder, &IBandStatisticsResult::get_Histogram);
      loaded.push_back({RecordOf(statistics.Get()), RecordOf(histogram.Get())});
    }
    return S_OK;
  });
}

// Describes the output's pixel type and statistics: its range, and more if the input's histograms are known.
void StretchFunction::DescribeValues(Binding& binding) const {
  const rstPixelType input = m_input.PixelType(), requested = binding.PixelType();
  const bool isPictureInFile = binding.MayChooseType() && m_outputRange == QueryMinMax(rstU8);
  if (m_type != toviStretchNone)
    binding.info->put_PixelType(TypeHolding(m_outputRange, isPictureInFile ? rstU8 : input));
  binding.info->put_NoData(m_input.raster->view.noData);
  binding.DeclareBlackToWhite(m_outputRange);
  const Summaries known = ReplaceByGiven(m_storedSummaries);
  if (m_adaptsToBlocks || m_hasSlices || NeedsSample(m_storedSummaries) || !std::ranges::all_of(known, HasHistogram))
    return PutMinimumMaximum(binding.info, m_outputRange.low, m_outputRange.high);

  const bool mayExceedByte = input >= rstU16 || (requested > input && requested >= rstU8);
  const std::size_t bins = mayExceedByte ? 2048 : 256;
  const Curves curves = MakeCurves(m_storedSummaries, /*count=*/0);
  for (std::size_t band = 0; band < curves.size(); ++band) {
    const BandHistogram& histogram = known[band].histogram;
    std::vector<double> values = BinCentres(histogram);
    curves[band].Apply(values.data(), std::ssize(values), m_outputRange, values.data());
    const BandSummary stretched = SummarizeStretched(values, histogram.counts, m_outputRange, bins);
    binding.info->put_Statistics(static_cast<std::int32_t>(band), MakeStatistics(stretched.statistics));
    binding.info->put_Histogram(static_cast<std::int32_t>(band), MakeHistogram(stretched.histogram));
  }
}

// ---- curves

// Without a stretch, gammas are only applied if none of them is 1.
bool StretchFunction::ChangesPixels() const {
  return m_type != toviStretchNone || (m_usesGamma && !m_gammas.empty() && std::ranges::count(m_gammas, 1.0) == 0);
}

// Whether nearly all pixels have the same value, like the sea around an island. A clip would hide the island.
static bool HoldsOneValue(const PixelRange& clipped, const BandHistogram& histogram) {
  const double bin = (histogram.high - histogram.low) / static_cast<double>(histogram.counts.size());
  return clipped.high - clipped.low <= (bin == 1 ? 0 : bin);  // a bin of width 1 contains one whole number
}

PixelRange StretchFunction::RangeOf(const BandSummary& band, PixelRange otherwise) const {
  if (Clips())
    if (const auto clipped = PercentClip(band.histogram, m_lowPercent, m_highPercent);
        clipped && !HoldsOneValue(*clipped, band.histogram))
      return *clipped;
  const BandStatistics& statistics = band.statistics;
  if (!statistics.isValid) return otherwise;
  const PixelRange whole{statistics.minimum, statistics.maximum};
  if (m_type != toviStretchStandardDeviation || !Contains(whole, statistics.mean) ||
      !(statistics.standardDeviation > 0))
    return whole;
  const double reach = statistics.standardDeviation * m_deviations;
  return {std::max(whole.low, statistics.mean - reach), std::min(whole.high, statistics.mean + reach)};
}

// A band without statistics gets the range of the previous band.
std::vector<PixelRange> StretchFunction::RangesOf(const Summaries& pixels) const {
  const PixelRange rangeOfType = QueryMinMax(m_input.PixelType());
  if (m_type == toviStretchNone) return std::vector(pixels.size(), rangeOfType);
  if (AppliesSigmoidToBytes()) return std::vector(pixels.size(), m_outputRange);
  std::vector<PixelRange> ranges;
  for (const BandSummary& band : ReplaceByGiven(pixels))
    ranges.push_back(RangeOf(band, ranges.empty() ? rangeOfType : ranges.back()));
  return ranges;
}

// Returns computed gammas for bands with a known mean, else the given ones. The last one applies to all further bands.
std::vector<double> StretchFunction::GammasOf(const Summaries& pixels, const std::vector<PixelRange>& ranges) const {
  std::vector<double> gammas = m_gammas;
  gammas.resize(pixels.size(), gammas.empty() ? Args::Gamma.fallback : gammas.back());
  for (std::size_t band = 0; band < pixels.size() && m_computesGamma; ++band)
    if (HasMean(pixels[band])) gammas[band] = ComputeGamma(pixels[band].statistics.mean, ranges[band]);
  return gammas;
}

Curves StretchFunction::MakeCurves(const Summaries& pixels, std::int64_t count) const {
  const std::vector<PixelRange> ranges = RangesOf(pixels);
  const std::vector<double> gammas = GammasOf(pixels, ranges);
  Curves curves;
  for (std::size_t band = 0; band < ranges.size(); ++band)
    curves.push_back(m_type == toviStretchSigmoid
                         ? StretchCurve::OfSigmoid(ranges[band], m_sigmoidStrength)
                         : StretchCurve::OfGamma(ranges[band], m_usesGamma ? gammas[band] : 1));
  PrepareCurves(curves, count);
  return curves;
}

void StretchFunction::PrepareCurves(Curves& curves, std::int64_t count) const {
  if (IsInteger(m_input.PixelType()))
    for (StretchCurve& curve : curves) curve.PrepareForWholeNumbers(count);
}

HRESULT StretchFunction::GetEstimate(const Summaries*& out) const {
  out = nullptr;
  if (m_hasSlices || !NeedsSample(m_storedSummaries)) return S_OK;
  return m_estimate.Get(out, [&](Summaries& estimate) { return Sample(m_input, estimate); });
}

HRESULT StretchFunction::ComputeCurves(const Input& slice, Curves& out) const {
  const std::int64_t count = m_hasSlices ? 0 : manyPixels;
  if (!m_hasSlices && !m_adaptsToBlocks) {
    const Summaries* estimate = nullptr;
    RETURN_IF_FAILED(GetEstimate(estimate));
    out = MakeCurves(estimate ? *estimate : m_storedSummaries, count);
    return S_OK;
  }
  Summaries pixels;
  if (!m_adaptsToBlocks) pixels = StoredSummaries(*slice.raster);
  if (m_adaptsToBlocks || NeedsSample(pixels)) RETURN_IF_FAILED(Sample(slice, pixels));
  out = MakeCurves(pixels, count);
  return S_OK;
}

// ---- reading

// Returns the slice to read. If the stretch adapts to the requested area, returns only the part of the slice that will
// be written to a file.
Input StretchFunction::RequestedSlice(const Request& request) const {
  Input requested = m_input.SliceOf(request);
  if (!m_adaptsToBlocks) return requested;
  const Grid& grid = request.grid;
  const WKSEnvelope part = Intersection(*request.reader->view.request, requested.raster->view.grid.extent);
  requested.raster = requested.raster->Copy();
  requested.raster->view.request = part;
  constexpr double toNearest = 0.5;
  if (!part.IsEmpty())
    requested.raster->view.grid = SnapGrid(part, grid.CellWidth(), grid.CellHeight(), grid.reference, toNearest);
  return requested;
}

HRESULT StretchFunction::Read(const Request& request, PixelBlock& out) const {
  if (!ChangesPixels()) return m_input.Read(request, out);
  ComPtr<PixelBlock> in;
  RETURN_IF_FAILED(m_input.ReadNewBlock(request, out, out.Bands(), in));

  Curves blockCurves;
  std::shared_ptr<const Curves> sharedCurves;
  if (m_adaptsToBlocks && !(request.reader && request.reader->view.request)) {
    const Summaries ofBlock = SummarizeBlock(*in, WantedTails());
    Summaries byBand(static_cast<std::size_t>(m_input.BandCount()));
    for (std::int32_t band = 0; band < out.Bands(); ++band)
      if (const auto inputBand = static_cast<std::size_t>(request.OutputBand(band)); inputBand < byBand.size())
        byBand[inputBand] = ofBlock[static_cast<std::size_t>(band)];
    blockCurves = MakeCurves(byBand, in->Count());
  } else {
    const Input slice = RequestedSlice(request);
    RETURN_IF_FAILED(
        m_curves.Get({slice.raster}, sharedCurves, [&](Curves& curves) { return ComputeCurves(slice, curves); }));
    if (m_hasSlices) {  // there are too many slices to keep a table for each
      blockCurves = *sharedCurves;
      PrepareCurves(blockCurves, in->Count());
    }
  }
  const Curves& curves = blockCurves.empty() ? *sharedCurves : blockCurves;

  // For a block of 8 bits, an output range for 16 bits is divided by 257 = 65535 / 255.
  const bool shrinks = m_input.PixelType() == rstU16 && out.Type() == rstU8 && 2 * m_outputRange.high > 65535;
  const double factor = shrinks ? 1.0 / 257 : 1;
  const PixelRange output{factor * m_outputRange.low, factor * m_outputRange.high};
  const Store rule = Store::RoundClampToType.With(Store::NaN::InvalidInInteger);
  const rstPixelType inputType = m_input.PixelType();
  // The block may have fewer bits than the output.
  const double opaque = std::min(m_opaqueOutput, QueryMinMax(out.Type()).high);
  const double opacityFactor = IsUnsigned(inputType) ? opaque / QueryMinMax(inputType).high : 1;
  return MapRuns(*in, request, out, rule, [&](const Run<double>& run) {
    const auto band = std::min(static_cast<std::size_t>(request.OutputBand(run.band)), curves.size() - 1);
    if (!m_isOpacity[band]) return curves[band].Apply(run.In(0), run.count, output, run.Out());
    for (std::int64_t i = 0; i < run.count; ++i) run.Out()[i] = opacityFactor * run.In(0)[i];
  });
}

constexpr FunctionClass about{
    .clsid = "E0C3A6D6-8892-4076-B614-255717A5CFDF"_guid,
    .name = u"StretchFunction",
    .description =
        u"Enhances an image by changing properties such as brightness, contrast and gamma through multiple stretch "
        u"types.",
    .help = u"Stretches the contrast of an image for display.",
    .streamVersions = {{.sinceDocumentVersion = 4}, {.sinceDocumentVersion = 5, .version = 2}},
};

const FunctionEntry<about, Args, StretchObject> entry({.clsid = "D8261E56-178A-4A52-915B-788F9393951C"_guid});

}  // namespace
}  // namespace tovi
