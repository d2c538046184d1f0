// Returns 1 for pixels that reach the threshold of their band, else 0. Computes missing thresholds from histograms.
#include <numeric>

#include "functions/display/StretchedStatistics.h"
#include "functions/display/ThresholdFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/binding/BandNumbers.h"
#include "platform/toolkit/binding/OutputRange.h"
#include "platform/toolkit/binding/PackedValues.h"
#include "platform/toolkit/binding/PixelPrecision.h"
#include "platform/toolkit/binding/RememberingObject.h"
#include "platform/toolkit/inputs/InputSample.h"
#include "platform/toolkit/loops/Maps.h"

namespace tovi {
namespace {

using Args = ThresholdFunctionArguments;
using Thresholds = std::vector<double>;

constexpr double noThreshold = std::numeric_limits<double>::max();  // no pixel reaches it

// Otsu's method ("A threshold selection method from gray-level histograms", 1979): returns the centre of the last bin
// of the lower class, for the split with the largest variance between the two classes.
double OtsuThreshold(const BandHistogram& histogram) {
  const std::vector<double>& counts = histogram.counts;
  const std::vector<double> centres = BinCentres(histogram);
  const double count = std::accumulate(counts.begin(), counts.end(), 0.0);
  const double sum = std::inner_product(counts.begin(), counts.end(), centres.begin(), 0.0);
  // Example: counts {4, 0, 0, 4} with centres 0 to 3 have count 8 and sum 12. The split after bin
  // 0 has the distance 0 - 12 / 4 = -3 and the variance 4 * 4 * 9 = 144. The splits after bins 1
  // and 2 only equal it, so the threshold stays 0.
  double threshold = noThreshold, best = 0, lowerCount = 0, lowerSum = 0;
  for (std::size_t bin = 0; bin < counts.size(); ++bin) {
    lowerCount += counts[bin];
    // Skips leading empty bins, as the mean of an empty class would divide by zero.
    if (lowerCount <= 0) continue;
    const double upperCount = count - lowerCount;
    // All pixels are in the lower class from here on. If one bin holds all pixels, the loop ends
    // here before any split was rated, and noThreshold is returned.
    if (upperCount <= 0) break;
    lowerSum += centres[bin] * counts[bin];
    const double distance = lowerSum / lowerCount - (sum - lowerSum) / upperCount;
    const double variance = lowerCount * upperCount * (distance * distance);
    // Strictly greater, so the lowest of several equal splits wins.
    if (variance > best) {
      best = variance;
      threshold = centres[bin];
    }
  }
  return threshold;
}

// Bind settles whether constant thresholds apply. If there are none, Read derives them from
// histograms when a slice is first needed, and m_derived keeps them for later reads.
class ThresholdFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override;

  toviThresholdType Type() const { return m_type; }
  // Null for a multidimensional raster, because each slice has its own thresholds.
  std::shared_ptr<const Thresholds> DerivedThresholds() const { return m_derived.WithoutSlices(); }

 private:
  HRESULT ReadHistograms(const Binding& binding);
  HRESULT FindHistograms(const Input& slice, std::vector<BandHistogram>& out) const;
  HRESULT Derive(const Input& slice, Thresholds& out) const;

  Input m_input;
  toviThresholdType m_type = toviThresholdOtsu;
  Thresholds m_constants;
  PixelPrecision m_precision;               // rounds pixels and thresholds to single precision if the input has it
  std::vector<BandHistogram> m_histograms;  // from the arguments, unless there are constants
  LazyBySlice<Thresholds> m_derived;
};

// Keeps thresholds that were assigned or loaded, which apply to all slices, and saves the current ones.
class ThresholdObject final : public RememberingObject<ThresholdFunction, Thresholds, IThresholdFunction> {
 public:
  using RememberingObject::RememberingObject;

  HRESULT ComputeThreshold(IRasterHistogram* histogram, double* out) override {
    if (!histogram) return E_INVALIDARG;
    const auto bound = Bound();
    // Only Otsu's method computes anything from a histogram. An object that is not bound yet is
    // treated as if it used that method.
    if (bound && bound->Type() != toviThresholdOtsu) return SetOut(noThreshold, out);
    return Guard([&] { return SetOut(OtsuThreshold(RecordOf(histogram)), out); });
  }

 protected:
  void PersistOwnFields(Archive& archive) override {
    // Cleared before the check of the form, so that thresholds from before the load do not survive
    // when the archive has none.
    if (archive.reads) memory.clear();
    if (archive.form != Archive::Stream) return;
    const auto bound = Bound();
    // Derived thresholds take precedence over the memory when saving. After loading they are in
    // the memory, where Bind finds them and uses them as constants, so the histograms are not
    // needed again.
    const std::shared_ptr<const Thresholds> derived = bound ? bound->DerivedThresholds() : nullptr;
    const Thresholds& inUse = derived ? *derived : memory;
    ComPtr<IDoubleArray> stored = inUse.empty() ? nullptr : MakeDoubleArray(inUse);
    archive(u"Thresholds", stored);
    if (archive.reads) memory = ElementsOf(stored.Get());
  }
};

HRESULT ThresholdFunction::Bind(Binding& binding) {
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  RETURN_IF_FAILED(binding.Describe(m_input, {.values = ResultValues::Codes,
                                              .pixelType = rstU8,
                                              .pixelDecision = PixelDecision::Results,
                                              .onlyRequestedBands = true}));
  PutMinimumMaximum(binding.info, 0, 1);
  binding.DeclareBlackToWhite({0, 1});
  m_type = Args::ThresholdType(binding);

  // A reference into the object, not a copy: assigned thresholds replace the remembered ones
  // there, and without an assignment the remembered ones stay in use.
  Thresholds& current = binding.Memory<ThresholdObject>();
  if (Thresholds given = Args::Thresholds(binding); !given.empty()) current = std::move(given);
  m_precision = PixelPrecision(*m_input.raster);
  // Pixels and constants must be rounded alike. The single-precision pixel 0.7 is about 0.69999999
  // as a double, so it would miss an unrounded threshold of 0.7.
  m_constants = m_precision(current);
  // Comes before the checks of the type, because constants make the type irrelevant, even an
  // unknown one.
  if (!m_constants.empty()) {
    WarnOfFractions(binding, *m_input.raster, m_constants);
    return RefuseSurplus(binding, Args::Thresholds, m_input.BandCount(), m_constants);
  }
  // The constant type has nothing to fall back on when no thresholds are given or remembered.
  if (m_type == toviThresholdConstant) return binding.Refuse(Args::Thresholds, E_INVALIDARG);
  if (m_type != toviThresholdOtsu) return binding.Refuse(Args::ThresholdType, E_INVALIDARG);
  return ReadHistograms(binding);
}

HRESULT ThresholdFunction::ReadHistograms(const Binding& binding) {
  const auto given = ListedObjects<IRasterHistogramArray>(Args::Histograms.Value(binding));
  if (!given) return binding.Refuse(Args::Histograms, E_INVALIDARG);
  for (const auto& histogram : *given) {
    // One null entry refuses the whole list, since leaving it out would shift the later histograms
    // to the wrong bands.
    if (!histogram) return binding.Refuse(Args::Histograms, E_INVALIDARG);
    m_histograms.push_back(RecordOf(histogram.Get()));
  }
  return S_OK;
}

// Returns the given histograms. If there are none, returns the stored ones if all bands have one, else those of a
// sample.
HRESULT ThresholdFunction::FindHistograms(const Input& slice, std::vector<BandHistogram>& out) const {
  out = m_histograms;
  if (!out.empty()) return S_OK;
  BandHistogram stored;
  // Ends at the first band without a stored histogram. The size then differs from the band count,
  // and the sample replaces the incomplete list, so stored and sampled histograms are never mixed.
  for (std::int32_t band = 0; band < slice.BandCount() && GetStoredHistogram(*slice.raster, band, stored); ++band)
    out.push_back(std::move(stored));
  if (std::ssize(out) == slice.BandCount()) return S_OK;
  std::vector<BandSummary> sampled;
  RETURN_IF_FAILED(SummarizeSample(slice, /*tails=*/{}, sampled));
  out.clear();
  for (BandSummary& band : sampled) out.push_back(std::move(band.histogram));
  return S_OK;
}

// Adds half a bin to Otsu's threshold, because the whole last bin belongs to the lower class.
HRESULT ThresholdFunction::Derive(const Input& slice, Thresholds& out) const {
  std::vector<BandHistogram> histograms;
  RETURN_IF_FAILED(FindHistograms(slice, histograms));
  // In the example of OtsuThreshold, bins of width 1 turn the threshold 0 into 0.5. The largest
  // double is too large to be changed by half of an ordinary bin, so noThreshold keeps its
  // meaning.
  for (const BandHistogram& histogram : histograms)
    out.push_back(OtsuThreshold(histogram) +
                  (histogram.high - histogram.low) / (2 * static_cast<double>(histogram.counts.size())));
  return S_OK;
}

HRESULT ThresholdFunction::Read(const Request& request, PixelBlock& out) const {
  // Both the input and the output block must have a supported type. The check comes first, so that
  // no histogram is computed for a request that fails anyway.
  for (const rstPixelType type : {m_input.PixelType(), out.Type()})
    if (!IsReal(type) || type == rstS8)
      return ChainError(E_NOTIMPL, {}, m_input.argument, RasterErrorMessage(E_PIXEL_TYPE));
  std::shared_ptr<const Thresholds> derived;
  if (m_constants.empty()) {
    // Derives from the slice that is requested, since the pixels of another slice would give other
    // thresholds.
    const Input slice = m_input.SliceOf(request);
    RETURN_IF_FAILED(m_derived.Get({slice.raster}, derived,
                                   [&](Thresholds& newThresholds) { return Derive(slice, newThresholds); }));
  }
  const Thresholds& thresholds = derived ? *derived : m_constants;

  // The block may have only some of the bands, so its bands are translated to output bands first.
  // With thresholds {10, 20}, a block of the output bands 0 and 2 gets {10, 20}: band 2 is beyond
  // the list and takes the last one.
  std::vector<double> blockThresholds;
  for (std::int32_t band = 0; band < out.Bands(); ++band)
    blockThresholds.push_back(
        thresholds[std::min(static_cast<std::size_t>(request.OutputBand(band)), thresholds.size() - 1)]);
  // The lambda holds a bare pointer into blockThresholds, which therefore has to live until
  // MapValues returns.
  return MapValues(m_input, request, out, Store::TruncateWrap,
                   [round = m_precision, limits = blockThresholds.data()](double value, At at) {
                     // A NaN pixel compares as false and becomes 0.
                     return round(value) >= limits[at.band] ? 1.0 : 0.0;
                   });
}

constexpr FunctionClass about{
    .clsid = "2F5F4C61-4C87-4A13-9249-017914A6BB57"_guid,
    .name = u"ThresholdFunction",
    .title = u"Binary Thresholding Function",
    .description =
        u"Performs a binary thresholding using constant threshold values or one of auto thresholding methods.",
    .help = u"Binary raster: 1 for values from a threshold on, 0 for lower values.",
    .firstDocumentVersion = 6,
};

const FunctionEntry<about, Args, ThresholdObject> entry({.clsid = "8D5B16DA-C8E0-4F6A-808A-208AB336D8E5"_guid});

}  // namespace
}  // namespace tovi
