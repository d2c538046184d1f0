// Reorders or extracts bands. Other bands are never read.
#include <numeric>

#include "functions/bands/ExtractBandFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/toolkit/binding/AssumedBands.h"
#include "platform/toolkit/log/RasterLog.h"

namespace tovi {
namespace {

using Args = ExtractBandFunctionArguments;
using Indices = std::vector<std::int32_t>;

void Log(const std::string& line) { RasterLogMessage("ExtractBandFunction::Bind - " + line); }

// Whether a list was given. An empty list counts as given; a null object or an empty text does not.
bool IsListed(const Variant& value) {
  if (value.vt == VT_BSTR) return !View(value.bstrVal).empty();
  return value.vt == VT_UNKNOWN ? value.punkVal != nullptr : !IsEmpty(value);
}

std::optional<Indices> ReadBandIDs(const Binding& binding) {
  ComPtr<ILongArray> array;
  binding.Typed<IExtractBandFunctionArguments>()->get_BandIDs(&array);
  std::string listed = array ? "" : "null";
  for (const std::int32_t index : ElementsOf(array)) listed += std::to_string(index) + " ";
  Log("read band IDs: " + listed);
  return array ? std::optional(ElementsOf(array)) : std::nullopt;
}

// Splits a text like "B4 B3 B2" into three names, unless a band has this name.
std::vector<String> NamesIn(const Raster& raster, const std::vector<String>& listed) {
  std::vector<String> names;
  for (const String& name : listed) {
    const std::vector<String> parts = Split(name, bandDelimiters);
    const bool areNames = FindBands(raster, {name}).empty() && !FindBands(raster, parts).empty();
    if (areNames) names.insert(names.end(), parts.begin(), parts.end());
    else names.push_back(name);
  }
  return names;
}

class ExtractBandFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    m_hasNames = IsListed(Args::BandNames.Value(binding));
    m_hasWavelengths = IsListed(Args::BandWavelengths.Value(binding));
    std::optional<Indices> selected;
    RETURN_IF_FAILED(ChooseBands(binding, selected));
    RETURN_IF_FAILED(ReorderRasterBands(binding, selected));

    RETURN_IF_FAILED(binding.Describe(m_input, {.values = ResultValues::AllFromInput, .onlyRequestedBands = true}));
    binding.ForgetKeyProperty(c_name_BandProperties);  // it is a list in the order of the input's bands
    binding.DefineKeyProperty(u"BAND_COUNT", m_input.BandCount());
    Log("band count = " + std::to_string(m_input.BandCount()));
    return S_OK;
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }
  // Hosts expect false if the bands are selected by index.
  bool IsActive() const override { return m_hasNames || m_hasWavelengths; }

 private:
  HRESULT ChooseBands(const Binding& binding, std::optional<Indices>& selected) const;
  HRESULT ReorderRasterBands(const Binding& binding, const std::optional<Indices>& selected);

  Input m_input;
  bool m_hasNames = false, m_hasWavelengths = false;
};

// Returns the indices of the list that applies, even if the input lacks some of them; nothing if there is no list.
HRESULT ExtractBandFunction::ChooseBands(const Binding& binding, std::optional<Indices>& selected) const {
  const toviExtractBandMethod method = Args::Method(binding);
  const std::string methodText = "method = " + std::to_string(method);
  const bool prefersNames = method <= toviExtractByName;  // also with toviExtractAsGiven
  const bool usesNames = m_hasNames && prefersNames;
  const bool usesWavelengths = m_hasWavelengths && (method <= toviExtractAsGiven || method == toviExtractByWavelength);

  if (prefersNames) Log(methodText);
  if (prefersNames && !usesNames) Log("read bandIDs");
  if (!usesNames && (prefersNames || !usesWavelengths)) selected = ReadBandIDs(binding);
  if (!selected && (usesNames || usesWavelengths)) {
    BandQuery query{.tolerance = Args::WavelengthMatchTolerance(binding), .action = Args::MissingBandAction(binding)};
    if (usesNames) query.names = NamesIn(*m_input.raster, Args::BandNames(binding));
    if (usesWavelengths) query.wavelengths = Args::BandWavelengths(binding);
    RETURN_IF_FAILED(binding.Check(usesNames ? Args::BandNames.name : Args::BandWavelengths.name,
                                   ComputeBandIndexes(*m_input.raster, query, selected.emplace())));
    WarnOfNearestBands(binding, *m_input.raster, query, *selected);
  }
  Log(methodText + (selected ? ", band IDs after computeBandIndexes, count = " + std::to_string(selected->size())
                             : ", band IDs after computeBandIndexes is null"));
  return S_OK;
}

// If no index was selected, all bands are kept.
HRESULT ExtractBandFunction::ReorderRasterBands(const Binding& binding, const std::optional<Indices>& selected) {
  const toviMissingBandAction action = Args::MissingBandAction(binding);
  if (!selected && action == toviMissingBandFail) return binding.Refuse(Args::BandIDs, E_BAND_MISSING);
  if (!selected) Log("create bandIDs array");
  const std::int32_t count = m_input.BandCount();
  if (count == 0) return binding.Refuse(Args::Raster, E_BAND_INDEX);

  Indices bands = selected.value_or(Indices());
  if (bands.empty()) {
    bands.resize(static_cast<std::size_t>(count));
    std::iota(bands.begin(), bands.end(), 0);
  }
  bool hasWarned = false;
  const std::int32_t first = Args::BandIDs.Value(binding).vt == VT_BSTR ? 1 : 0;  // texts count from 1, arrays from 0
  for (std::int32_t& band : bands) {
    if (band >= 0 && band < count) {
      Log("add source index = " + std::to_string(band));
      continue;
    }
    if (action != toviMissingBandBestMatch)
      return binding.Refuse(Args::Raster, E_BAND_INDEX, NoSuchBand(band + first, count, first));
    Log("missing band, add source index = " + std::to_string(std::min(band, count - 1)));
    const std::int32_t nearest = std::clamp(band, 0, count - 1);
    // ChooseBands has already warned of missing names and wavelengths.
    const bool wasReported = band == noBand && (m_hasNames || m_hasWavelengths);
    if (!wasReported && !std::exchange(hasWarned, true))
      binding.Warn(FormatString(u"There is no band %d, so %d is taken. BandIDs%s count from %d to %d.", band + first,
                                nearest + first, first ? u" as a text" : u"", first, count - 1 + first));
    band = nearest;
  }
  m_input.raster = m_input.raster->WithBands(bands);
  Log("result band IDs count = " + std::to_string(bands.size()));
  return S_OK;
}

class ExtractBandObject final : public FunctionObject<ExtractBandFunction> {
 public:
  using FunctionObject::FunctionObject;
  // Fails before Bind, because the result depends on the arguments.
  HRESULT get_IsActive(VARIANT_BOOL* out) override {
    RETURN_IF_FAILED(FunctionObject::get_IsActive(out));
    return Bound() ? S_OK : E_INVALIDARG;
  }
};

constexpr FunctionClass about{
    .clsid = "F9FE7BB2-8910-4B5A-BCB5-FE990BD3E517"_guid,
    .name = u"ExtractBandFunction",
    .description = u"Reorders or extracts bands from a raster.",
    .help = u"Selects bands of an image, in any order.",
};

const FunctionEntry<about, Args, ExtractBandObject> entry({.clsid = "E35F696D-DC8D-4274-B5A6-7A15FB0CF512"_guid});

}  // namespace
}  // namespace tovi
