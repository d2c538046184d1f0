// Keeps the bands that a text lists by index, wavelength or name. Each is included once, in the order of the input.
#include "functions/bands/BandLists.h"
#include "module/ObjectMap.h"
#include "platform/toolkit/binding/AssumedBands.h"

namespace tovi {
namespace {

// SelectBands tests the method as a range from the first to the last number, so the numbers must
// stay contiguous.
enum toviSubsetBandsMethod : std::int32_t {
  toviSubsetByID = 0,  // by indices, which count from 0
  toviSubsetByWavelength = 1,
  toviSubsetByName = 2,
};
constexpr Choice subsetBandsMethods[] = {
    {u"BandIDs", toviSubsetByID}, {u"BandWavelengths", toviSubsetByWavelength}, {u"BandNames", toviSubsetByName}};

struct ISubsetBandsFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "6A5891BA-988D-4441-9FAE-282110CE42C7"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"An image with several bands.")
  ARGUMENT(toviSubsetBandsMethod, Method, .choices = subsetBandsMethods, .codeIfAbsent = S_OK,
           .help = u"Whether Bands contains band numbers, wavelengths or names.")
  ARGUMENT(String, Bands, .codeIfAbsent = S_OK, .need = Need::Depends,
           .help =
               u"The bands of the output: numbers and ranges like \"0; 5-7\", counted from 0, wavelengths in the unit "
               u"that the image states, or names.")
  ARGUMENT(toviMissingBandAction, MissingBandAction, .choices = missingBandActions, .codeIfAbsent = S_OK,
           .help =
               u"What happens if a band does not exist: it is left out, the band with the nearest wavelength replaces "
               u"it, or the function fails.")
};

// Adds its argument under an iid of its own, so that the first interface stays as its clients know
// it.
struct ISubsetBandsFunctionArguments2 : Interface<ISubsetBandsFunctionArguments> {
  static constexpr GUID iid = "3869231F-6DE0-4FED-9BDD-19B6D57EF2B6"_guid;
  ARGUMENT(bool, ExcludeBadBands, .codeIfAbsent = S_OK, .storesBooleanAsShort = true,
           .help = u"Whether bands that are marked as bad are left out. Bands is then optional.")
};

using Args = BandListArguments<ISubsetBandsFunctionArguments2>;

// Rounds to 0.001 nm, so that the middle of a range equals the number that users type, also in micrometres.
double Rounded(double wavelength) { return std::round(wavelength * 1e3) / 1e3; }

// Returns the mean distance between neighbouring bands.
double SpacingOf(const std::vector<BandWithWavelength>& bands) {
  constexpr double spacingOfSingleBand = 10000;  // so large that the band is near any requested wavelength
  // For 450, 550 and 750 this is (100 + 200) / 2 = 150. The list must not be empty, or the
  // unsigned size - 1 would wrap around.
  double sum = 0;
  for (std::size_t i = 1; i < bands.size(); ++i) sum += std::fabs(bands[i - 1].wavelength - bands[i].wavelength);
  return bands.size() == 1 ? spacingOfSingleBand : sum / static_cast<double>(bands.size() - 1);
}

// Collects the bands that match the items of the list.
class Selection {
 public:
  // Keeps references to the binding and the raster, which must both outlive the selection.
  Selection(const Binding& binding, const Raster& raster, bool mustMatch)
      : m_binding(binding), m_raster(raster), m_mustMatch(mustMatch) {}

  HRESULT AddByIndex(const std::vector<String>& items);
  HRESULT AddByWavelength(const std::vector<String>& items);
  HRESULT AddByName(const std::vector<String>& items);
  // Ignores indices that the raster does not have.
  void AddIndices(double low, double high) {
    // Both ends are included after their fractions are cut off: 1.5 to 3.9 selects 1, 2 and 3. The
    // loop runs over the existing bands, so a huge upper end costs nothing.
    for (std::int32_t band = 0; band < m_raster.BandCount(); ++band)
      if (band >= std::trunc(low) && band <= std::trunc(high)) bands.insert(band);
  }

  // A set, so that a band listed twice is included once and the result ascends whatever the order
  // of the items.
  std::set<std::int32_t> bands;

 private:
  HRESULT Refuse(HRESULT code) const { return m_binding.Refuse(Args::Bands, code); }
  // A missing band stops the selection only if bands must match. Otherwise it leaves a warning,
  // and the caller goes on with the next item.
  HRESULT ReportMissing(const String& item, HRESULT code) const {
    if (m_mustMatch) return Refuse(code);
    m_binding.Warn(FormatString(u"There is no band %s. There are %d, counted from 0.", item, m_raster.BandCount()));
    return S_OK;
  }
  // The two lists grow together, so that entry i of one belongs to entry i of the other. Two
  // requests that find the same band leave two entries there, but one in the set.
  void AddNearest(std::int32_t band, double requested) {
    bands.insert(band);
    m_nearestBands.push_back(band);
    m_requestedWavelengths.push_back(requested);
  }
  HRESULT AddByCentre(const std::vector<BandWithWavelength>& centres, double requested);
  HRESULT AddByCentreRange(const std::vector<BandWithWavelength>& centres, double low, double high);
  HRESULT AddByMiddle(const std::vector<BandWithWavelength>& middles, double requested);
  void AddByMiddleRange(const std::vector<BandWithWavelength>& middles, double low, double high);

  const Binding& m_binding;
  const Raster& m_raster;
  const bool m_mustMatch;                      // a missing band is an error, and is not replaced by the nearest one
  std::vector<double> m_requestedWavelengths;  // without ranges
  std::vector<std::int32_t> m_nearestBands;    // the band that was found for each
};

// Handles the items one by one. Unless bands must match, an item outside the raster costs only
// itself.
HRESULT Selection::AddByIndex(const std::vector<String>& items) {
  for (const String& text : items) {
    if (text.starts_with(u'-')) {  // a negative index, or a range that begins with one
      if (m_mustMatch) return Refuse(E_BANDS_INDEX);
      // The search starts behind the leading minus sign. In \"-2-5\" it finds the second dash and
      // selects 0 to 5, while \"-2\" has no second dash and selects nothing.
      if (const std::size_t dash = text.find(u'-', 1); dash != String::npos)
        AddIndices(/*low=*/0, ToDouble(TextView(text).substr(dash + 1)));
      continue;
    }
    BandItem item;
    RETURN_IF_FAILED(ParseBandItem(m_binding, Args::Bands, text, item));
    // Warns about the whole item even if part of it exists. With 5 bands, \"2-9\" is reported, and
    // then bands 2 to 4 are still added below.
    if (item.High() >= m_raster.BandCount()) RETURN_IF_FAILED(ReportMissing(text, E_BANDS_INDEX));
    AddIndices(item.Low(), item.High());
  }
  return S_OK;
}

// Searches the bands with a centre wavelength. Only if there are none, searches those with a range, by its middle.
HRESULT Selection::AddByWavelength(const std::vector<String>& items) {
  std::vector<BandWithWavelength> centres, middles;
  std::int32_t band = 0;
  // The spectra are in the order of the bands. The counter therefore also advances for a band
  // without a wavelength, or the later ones would get wrong indices.
  for (const BandSpectrum& spectrum : SpectraOfBands(m_raster)) {
    if (const std::optional<double> wavelength = spectrum.Middle())
      (spectrum.centre ? centres : middles).push_back({band, Rounded(*wavelength)});
    ++band;
  }
  // AddByCentre and AddByCentreRange need ascending wavelengths. The stable sort keeps bands of
  // equal wavelength in the order of the input, so the first of them is found.
  std::ranges::stable_sort(centres, {}, &BandWithWavelength::wavelength);
  for (const String& text : items) {
    // Refused whatever the action for missing bands is, unlike a negative index.
    if (text.starts_with(u'-')) return Refuse(E_BANDS_MINUS);
    BandItem item;
    RETURN_IF_FAILED(ParseBandItem(m_binding, Args::Bands, text, item));
    // Rounded in the same way as the wavelengths of the bands, because these numbers are compared
    // for equality below.
    item.first = Rounded(InNanometres(item.first));
    item.last = Rounded(InNanometres(item.last));
    // Low and High put the ends of a range in order, so 800-400 works here like 400-800. If no
    // band has a wavelength at all, nothing is added, and SelectBands refuses the empty selection.
    if (!centres.empty())
      RETURN_IF_FAILED(item.isRange ? AddByCentreRange(centres, item.Low(), item.High())
                                    : AddByCentre(centres, item.first));
    else if (item.isRange) AddByMiddleRange(middles, item.first, item.last);
    else if (!middles.empty()) RETURN_IF_FAILED(AddByMiddle(middles, item.first));
  }
  // One warning for all single wavelengths together, after the loop. Ranges are not in these
  // lists.
  if (!m_nearestBands.empty())
    WarnOfNearestBands(m_binding, m_raster, {.wavelengths = m_requestedWavelengths}, m_nearestBands);
  return S_OK;
}

// `centres` must be ascending. A wavelength outside their range finds the nearest band if it is within their spacing.
HRESULT Selection::AddByCentre(const std::vector<BandWithWavelength>& centres, double requested) {
  const auto add = [&](const BandWithWavelength& found) {
    if (m_mustMatch && found.wavelength != requested) return Refuse(E_NO_BANDS_SELECTED);
    AddNearest(found.band, requested);
    return S_OK;
  };
  const BandWithWavelength &first = centres.front(), &last = centres.back();
  // With 450, 550 and 650 the spacing is 100. A request for 700 is 50 away from the last band and
  // finds it, but 800 is 150 away and is refused, even if the nearest band would be accepted. A
  // single band always takes this path, because it has no neighbour for the loop below.
  if (requested < first.wavelength || requested > last.wavelength || centres.size() == 1) {
    const BandWithWavelength& end = requested < first.wavelength ? first : last;
    return std::fabs(end.wavelength - requested) > SpacingOf(centres) ? Refuse(E_NO_BANDS_SELECTED) : add(end);
  }
  // Finds the two neighbours around the request. An exact match is tested first. Halfway between
  // them the upper one wins: 550 between 500 and 600 gives 600.
  for (std::size_t i = 1; i < centres.size(); ++i) {
    const BandWithWavelength &below = centres[i - 1], &above = centres[i];
    if (below.wavelength == requested) return add(below);
    if (above.wavelength == requested) return add(above);
    if (below.wavelength < requested && requested < above.wavelength)
      return add(above.wavelength - requested > requested - below.wavelength ? below : above);
  }
  return S_OK;
}

HRESULT Selection::AddByCentreRange(const std::vector<BandWithWavelength>& centres, double low, double high) {
  // Only a range that lies wholly below or above all bands is an error. A range that falls in a
  // gap, like 460-540 between 450 and 550, adds nothing and is not refused here.
  if (m_mustMatch && (centres.front().wavelength > high || low > centres.back().wavelength))
    return Refuse(E_BANDS_WAVELENGTH);
  for (const auto& [band, wavelength] : centres) {
    // All later wavelengths are at least as large, because the list ascends.
    if (wavelength > high) break;
    if (wavelength >= low) bands.insert(band);
  }
  return S_OK;
}

// Compares all middles, because this list is in the order of the bands and not sorted. Unlike
// AddByCentre it has no limit for the distance, so any request finds a band if one has a middle of
// at least 0.
HRESULT Selection::AddByMiddle(const std::vector<BandWithWavelength>& middles, double requested) {
  const BandWithWavelength* nearest = nullptr;
  for (const BandWithWavelength& middle : middles) {
    if (middle.wavelength < 0) continue;
    // Only a smaller distance replaces the candidate, so the first band wins a tie: 550 between
    // middles of 500 and 600 gives the one that comes first in the image.
    if (!nearest || std::fabs(middle.wavelength - requested) < std::fabs(nearest->wavelength - requested))
      nearest = &middle;
  }
  if (m_mustMatch && (!nearest || nearest->wavelength != requested)) return Refuse(E_WAVELENGTH_NOT_FOUND);
  if (nearest) AddNearest(nearest->band, requested);
  return S_OK;
}

// Unlike with centre wavelengths, a descending range like 800-400 selects nothing.
void Selection::AddByMiddleRange(const std::vector<BandWithWavelength>& middles, double low, double high) {
  for (const auto& [band, wavelength] : middles)
    if (low <= wavelength && wavelength <= high) bands.insert(band);
}

// Looks up all names in one call, which returns one index per name, or noBand.
HRESULT Selection::AddByName(const std::vector<String>& items) {
  if (m_raster.BandCount() == 0) return m_binding.Refuse(Args::Raster, E_NO_BAND_NAMES);
  std::vector<std::int32_t> found;
  RETURN_IF_FAILED(ComputeBandIndexes(m_raster, {.names = items}, found));
  BandQuery matched;
  for (std::size_t i = 0; i < items.size(); ++i) {
    // Collects only the names that were found, so that they still pair with the indices after
    // noBand is erased from those below.
    if (found[i] != noBand) matched.names.push_back(items[i]);
    else RETURN_IF_FAILED(ReportMissing(items[i], E_BANDS_NAME));
  }
  std::erase(found, noBand);
  bands.insert(found.begin(), found.end());
  if (!found.empty()) WarnOfNearestBands(m_binding, m_raster, matched, found);
  return S_OK;
}

// Checks the arguments before it looks at any band, then lets one method of Selection collect the
// bands, and finally removes the bad ones. Appends the result to `out` in ascending order.
HRESULT SelectBands(const Binding& binding, const Raster& raster, std::vector<std::int32_t>& out) {
  std::vector<String> items;
  RETURN_IF_FAILED(SplitBandList(binding, Args::Bands, items));
  const toviSubsetBandsMethod method = Args::Method(binding);
  if (method < toviSubsetByID || method > toviSubsetByName) return binding.Refuse(Args::Method, E_BANDS_METHOD);
  const toviMissingBandAction action = Args::MissingBandAction(binding);
  if (action != toviMissingBandBestMatch && action != toviMissingBandFail)
    return binding.Refuse(Args::MissingBandAction, E_MISSING_BAND_ACTION);
  const bool excludesBad = Args::ExcludeBadBands(binding);
  // An empty list is accepted only together with ExcludeBadBands, and then means all bands.
  if (items.empty() && !excludesBad) return binding.Refuse(Args::Bands, E_NO_BANDS_GIVEN);

  Selection selection(binding, raster, action == toviMissingBandFail);
  // For a raster without bands the upper end is -1, which selects nothing and leads to the refusal
  // at the end.
  if (items.empty()) selection.AddIndices(/*low=*/0, raster.BandCount() - 1);
  else if (method == toviSubsetByID) RETURN_IF_FAILED(selection.AddByIndex(items));
  else if (method == toviSubsetByWavelength) RETURN_IF_FAILED(selection.AddByWavelength(items));
  else RETURN_IF_FAILED(selection.AddByName(items));

  // The bad bands are removed last, so even a band that the list names is left out. If no other
  // band remains, the function fails.
  for (const std::int32_t band : selection.bands)
    if (!excludesBad || !IsBadBand(raster, band)) out.push_back(band);
  return out.empty() ? binding.Refuse(Args::Bands, E_NO_BANDS_SELECTED) : S_OK;
}

// Does no work on pixels itself: Bind turns the list into indices and opens the result of
// ExtractBandFunction with them, and Read passes each request on to that raster.
class SubsetBandsFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    Input all;
    RETURN_IF_FAILED(binding.Open(Args::Raster, all));
    std::vector<std::int32_t> bands;
    RETURN_IF_FAILED(SelectBands(binding, *all.raster, bands));
    // The indices ascend and are unique, which gives the output the band order of the input.
    const FunctionCall extract{u"ExtractBandFunction", {{u"Raster", all}, {u"BandIDs", MakeLongArray(bands)}}};
    RETURN_IF_FAILED(binding.OpenResult(Args::Raster, extract, m_subset));
    // Describes the output by the extracted raster and not by the whole input, so that it has only
    // the selected bands.
    return binding.Describe(m_subset, {.values = ResultValues::AllFromInput, .onlyRequestedBands = true});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_subset.Read(request, out); }

 private:
  Input m_subset;
};

constexpr FunctionClass about{
    .clsid = "7E58A9F0-4B2D-4997-975B-56992410A573"_guid,
    .name = u"SubsetBandsFunction",
    .description = u"Extract bands from a raster by ranges or/and lists.",
    .help = u"Selects bands by numbers, ranges of wavelengths or names.",
    .streamVersions = {{.sinceDocumentVersion = 12}},
};

const FunctionEntry<about, Args, SubsetBandsFunction> entry({.clsid = "BEE126DC-10A1-4B08-B3AC-4D72CE37F585"_guid,
                                                             .supportsErrorInfo = false,
                                                             .firstDocumentVersion = 320});

}  // namespace
}  // namespace tovi
