/*
 * Matches the bands a function wants against what a raster declares, and turns doubtful matches
 * into warnings or refusals on the binding. Lookups yield indexes counted from 0, with noBand for
 * a miss, while messages show labels. CheckFoundBands ends in WarnOfNearestBands and
 * WarnOfOtherBands in WarnOfFewerBands, so callers of the outer function need not call the inner
 * one.
 */
#include "platform/toolkit/binding/AssumedBands.h"

#include "platform/host/gdal/Subdatasets.h"
#include "platform/host/multidimensional/SliceNames.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/binding/CommonPacking.h"
#include "platform/toolkit/binding/JoinedRasters.h"

namespace tovi {

String ListBands(const Raster& raster) { return FormatString(u"The image has %s.", JoinNames(LabelsOfBands(raster))); }

HRESULT FindSpectralBands(const Binding& binding, const Input& image, const UsualBands& usual,
                          std::vector<std::int32_t>& out) {
  const Raster& raster = *image.raster;
  out = FindBands(raster, usual.spectralBands);
  if (!out.empty()) return S_OK;
  const auto describe = [](TextView spectralBand) { return DescribeSpectralBand(SpectralBandOfName(spectralBand)); };
  // A raster that does not declare its spectrum cannot contradict the request, so it goes on to
  // the usual bands below.
  if (usual.failsOnMismatch && HasKnownSpectrum(raster)) {
    std::vector<String> missing;
    for (const String& spectralBand : usual.spectralBands)
      if (FindBands(raster, {spectralBand}).empty()) missing.push_back(describe(spectralBand));
    const std::vector<Subdataset> images = QuerySubdatasets(ContainerOf(FileOfRaster(raster)));
    const String ofFile = JoinNames(ListOf(images, &Subdataset::item));  // like "10m, 20m and 60m"
    return binding.Refuse(
        image.argument, E_BAND_MISSING,
        FormatString(u"No band shows %s. %s %s", JoinNames(missing), ListBands(raster), usual.remedy) +
            (images.size() < 2 ? u"" : u" The file holds " + ofFile + u". CompositeBand joins their bands."));
  }
  // The usual bands need at least as many entries as the spectral ones; for two parts and bands 3,
  // 2, 1, only 3 and 2 are used.
  out.assign(usual.bands.begin(), usual.bands.begin() + std::ssize(usual.spectralBands));
  const std::vector<String> labels = LabelsOfBands(raster);
  const auto label = [&](std::int32_t band) { return labels[static_cast<std::size_t>(band)]; };
  binding.Warn(FormatString(u"Bands %s count as %s. %s", JoinNames(ListOf(out, label)),
                            JoinNames(ListOf(usual.spectralBands, describe)), usual.remedy));
  return S_OK;
}

void WarnOfNearestBands(const Binding& binding, const Raster& raster, BandQuery query,
                        std::span<const std::int32_t> found) {
  // Repeats the search without substitutes: success means that nothing was replaced, and otherwise
  // noBand marks the entries that were.
  query.action = toviMissingBandFail;
  std::vector<std::int32_t> exact;
  if (Succeeded(ComputeBandIndexes(raster, query, exact))) return;
  const std::vector<String> labels = LabelsOfBands(raster);
  std::vector<String> missing, replacements;
  for (std::size_t i = 0; i < exact.size(); ++i) {
    // Both lists follow the order of the query: for Red and NIR with exact 2, noBand and found 2,
    // 3, the message names NIR and the label at index 3.
    if (exact[i] != noBand) continue;
    missing.push_back(query.names.empty() ? FormatString(u"at %g nm", InNanometres(query.wavelengths[i]))
                                          : query.names[i]);
    // If no band was found, the first one is used.
    replacements.push_back(labels[static_cast<std::size_t>(std::max(found[i], 0))]);
  }
  binding.Warn(FormatString(missing.size() == 1 ? u"There is no band %s. Band %s is taken in its place."
                                                : u"There are no bands %s. Bands %s are taken in their place.",
                            JoinNames(missing), JoinNames(replacements)));
}

HRESULT CheckFoundBands(const Binding& binding, const char16_t* argument, const Raster& raster, const BandQuery& query,
                        std::span<const std::int32_t> found) {
  constexpr double tolerance = 0.01;  // nanometres: 0.665 µm are 665 nm
  const std::vector<double>& wanted = query.wavelengths;
  for (std::size_t i = 1; i < wanted.size() && query.names.empty(); ++i)
    for (std::size_t k = 0; k < i; ++k) {
      const double one = InNanometres(wanted[k]), other = InNanometres(wanted[i]);
      // If 665 and 842 nm both yield index 3, the call is refused, but 665 nm requested twice may
      // share a band. Two misses also count as equal, as both are noBand.
      if (found[i] != found[k] || std::fabs(one - other) < tolerance) continue;
      const String nearest = found[i] == noBand
                                 ? String(u"The raster does not know the wavelengths of its bands.")
                                 : FormatString(u"Band %s is the nearest to both.",
                                                LabelsOfBands(raster)[static_cast<std::size_t>(found[i])]);
      return binding.Refuse(argument, E_BAND_MISSING,
                            FormatString(u"No two bands see light of %g and %g nm. %s", one, other, nearest));
    }
  // Runs last, so a refused call gives no warning about substitutes.
  WarnOfNearestBands(binding, raster, query, found);
  return S_OK;
}

void WarnIfNameOfOtherBand(const Binding& binding, const Raster& raster, TextView word) {
  const std::int32_t index = BandOfWord(raster, word);
  const String number = ReadBandNumber(word);
  if (index == noBand || number.empty()) return;
  const std::vector<String> names = NamesOfBands(raster);
  const auto hasNumberInName = [&](std::int32_t band) {
    return ReadBandNumber(names[static_cast<std::size_t>(band)]) == number ||
           ReadBandNumber(raster.FactsOf(band).productBand) == number;
  };
  // With bands B2, B3, B4 and B8, the word B4 means index 3, which is B8, while index 2 carries
  // the number 4, so this warns. If the band at the index has the number itself, the loop never
  // starts.
  for (std::int32_t band = 0; band < raster.BandCount() && !hasNumberInName(index); ++band)
    if (hasNumberInName(band)) return binding.Warn(u"Formulas count bands, whatever their names. " + ListBands(raster));
}

void WarnOfOtherBands(const Binding& binding, const InputList<const Input>& rasters) {
  // The list must not be empty, since its first raster is the reference for the others.
  const Raster& first = *(*rasters.begin())->raster;
  const auto [fewest, most] = std::ranges::minmax(rasters, {}, [](const Input* raster) { return raster->BandCount(); });
  // One raster with a single band turns off this comparison for the whole list. Otherwise only the
  // first difference is reported.
  for (const Input* other : rasters)
    if (String sentence = fewest->BandCount() > 1 ? DescribeSpectralDifference(first, *other->raster) : String();
        !sentence.empty()) {
      binding.Warn(sentence);
      break;
    }
  WarnOfFewerBands(binding, most->BandCount(), fewest->BandCount(), u"Repeat a band with ExtractBand.");
}

// The output count also appears as that of the other raster, so it has to be the smallest count: 4
// and 3 give "another 3: the output has 3".
void WarnOfFewerBands(const Binding& binding, std::int32_t mostBands, std::int32_t outputBands, TextView remedy) {
  if (outputBands < mostBands)
    binding.Warn(FormatString(u"One raster has %d bands, another %d: the output has %d. %s", mostBands, outputBands,
                              outputBands, String(remedy)));
}

}  // namespace tovi
