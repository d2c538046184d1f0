/*
 * Converts colour ramps between JSON objects and the blends that ramps are made from.
 * CreateRampFromJSON chooses by "type" and lets ReadBlend or ReadParts fill the blends before it
 * makes the ramp; ReadParts calls ReadBlend for each of its members. Writing mirrors this, with
 * WriteParts calling WriteBlend. Parts have positions in percent in JSON but proportions in
 * memory, so both directions convert between the two.
 */
#include "platform/host/colour/RampJson.h"

#include "platform/host/documents/JsonConverter.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

constexpr double wholeRamp = 100;  // "start" and "stop" are percentages

// Any value other than the two listed is written as the RGB algorithm.
const char16_t* NameOf(toviRampAlgorithm algorithm) {
  switch (algorithm) {
    case toviCIELabAlgorithm: return u"toviCIELabAlgorithm";
    case toviLabLChAlgorithm: return u"toviLabLChAlgorithm";
    default: return u"toviRGBAlgorithm";
  }
}

// Reads [red, green, blue, alpha] if the member is an array. Ignores alpha: the colour is always opaque.
HRESULT ReadColourArray(IJSONObject* json, const char16_t* name, HRESULT wrongCount, std::optional<ColourEntry>& out) {
  ComPtr<IJSONArray> array;
  // A missing array is no error: `out` stays empty, and ReadBlend then looks for colour objects
  // instead.
  if (!TryGet(json, name, array)) return S_OK;
  const std::vector<Variant> elements = ElementsOf(array.Get());
  if (elements.size() != 4) return ChainRampError(wrongCount);
  std::uint32_t parts[3];
  for (std::size_t i = 0; i < std::size(parts); ++i) {
    std::int32_t part = 0;
    if (!JSONTo(elements[i], part)) return ChainRampError(E_RAMP_COLOR);
    // Without the clamp, MakeEntry would keep only the lowest 8 bits, and 300 would become 44
    // instead of 255.
    parts[i] = static_cast<std::uint32_t>(std::clamp(part, 0, 255));
  }
  out = MakeEntry(parts[0], parts[1], parts[2]);
  return S_OK;
}

// Leaves the colour unchanged if the member is not a colour.
void ReadColourObject(IJSONObject* json, const char16_t* name, ColourEntry& out) {
  ComPtr<IJSONObject> member;
  if (!TryGet(json, name, member)) return;
  // EntryOf keeps the transparency, which the array form ignores.
  if (const auto colour = ObjectOf<IColour>(ValueFromJSON(Variant(member)))) out = EntryOf(*colour);
}

HRESULT WriteColourObject(IJSONObject& json, const char16_t* name, ColourEntry colour) {
  Variant member;
  RETURN_IF_FAILED(ValueToJSON(Variant(MakeColour(colour)), member));
  return json.AddValue(name, member);
}

// Keeps the position next to the blend until the parts are sorted, as a RampPart has only a
// proportion. A part without a position counts as the whole ramp.
struct PlacedPart {
  RampPart blend;
  double start = 0, stop = wholeRamp;
};

// "start" and "stop" are only used together.
HRESULT ReadStartAndStop(IJSONObject* json, PlacedPart& part) {
  double start = 0, stop = 0;
  if (!TryGet(json, u"start", start)) return S_OK;
  // Written as a negated range, so that NaN is rejected too: each comparison with it is false.
  if (!(start >= 0 && start <= wholeRamp)) return ChainRampError(E_RAMP_START);
  if (!TryGet(json, u"stop", stop)) return S_OK;
  // A stop equal to the start is accepted and gives a part of length 0.
  if (!(stop >= start && stop <= wholeRamp)) return ChainRampError(E_RAMP_STOP);
  part.start = start;
  part.stop = stop;
  return S_OK;
}

}  // namespace

RampType RampTypeOf(TextView type) {
  if (EqualNoCase(type, u"algorithmic") || EqualNoCase(type, u"algorithmiccolorramp")) return RampType::Algorithmic;
  if (EqualNoCase(type, u"multipart") || EqualNoCase(type, u"multipartcolorramp")) return RampType::Multipart;
  return EqualNoCase(type, u"RandomColorRamp") ? RampType::Random : RampType::Unknown;
}

HRESULT ChainRampError(HRESULT code) { return ChainError(code, u"ColormapFunction", u"ColorRamp"); }

HRESULT CreateRampFromJSON(IJSONObject* json, ComPtr<IColorRamp>& out) {
  out = nullptr;
  String type;
  // The result is not checked, because a type that is still empty ends in the default case, like
  // an unknown one.
  TryGet(json, u"type", type);
  switch (RampTypeOf(type)) {
    case RampType::Algorithmic: {
      RampPart blend;
      RETURN_IF_FAILED(ReadBlend(json, blend));
      out = MakeAlgorithmicRamp(blend);
      return S_OK;
    }
    case RampType::Multipart: {
      std::vector<RampPart> parts;
      RETURN_IF_FAILED(ReadParts(json, parts));
      out = MakeMultipartRamp(std::move(parts));
      return S_OK;
    }
    case RampType::Random: out = MakeRandomRamp(); return S_OK;
    default: return E_INVALIDARG;
  }
}

// Collects everything in a local blend and assigns it at the end, which keeps `out` unchanged on
// failure. The arrays are used only if both are present; with just one of them, both colours come
// from the objects or keep their defaults.
HRESULT ReadBlend(IJSONObject* json, RampPart& out) {
  std::optional<ColourEntry> from, to;
  RETURN_IF_FAILED(ReadColourArray(json, u"fromColor", E_RAMP_FROM_COLOR, from));
  RETURN_IF_FAILED(ReadColourArray(json, u"toColor", E_RAMP_TO_COLOR, to));
  RampPart blend;
  if (from && to) {
    blend = {.from = *from, .to = *to};
  } else {
    ReadColourObject(json, u"FromColor", blend.from);
    ReadColourObject(json, u"ToColor", blend.to);
  }
  String name;
  if (!TryGet(json, u"algorithm", name) || name.empty())
    return ChainError(E_FAIL, u"ColormapFunction", u"ColorRamp", uR"(Add "algorithm": "toviCIELabAlgorithm".)");
  // An unknown algorithm name is no error and leaves the default of RampPart, although a missing
  // or empty name fails above.
  for (const toviRampAlgorithm algorithm : {toviCIELabAlgorithm, toviLabLChAlgorithm})
    if (EqualNoCase(name, NameOf(algorithm))) blend.algorithm = algorithm;
  out = blend;
  return S_OK;
}

HRESULT ReadParts(IJSONObject* json, std::vector<RampPart>& out) {
  ComPtr<IJSONArray> array;
  // The second name is tried only if the first gives no array.
  if (!TryGet(json, u"colorRamps", array)) TryGet(json, u"arrayofcolorRamp", array);
  const std::vector<Variant> elements = ElementsOf(array.Get());
  if (elements.empty()) return ChainRampError(E_RAMP_PARTS);
  std::vector<PlacedPart> placed;
  for (const Variant& element : elements) {
    const auto member = ObjectOf<IJSONObject>(element);
    if (!member) continue;
    PlacedPart& part = placed.emplace_back();
    RETURN_IF_FAILED(ReadBlend(member, part.blend));
    RETURN_IF_FAILED(ReadStartAndStop(member, part));
    // A part from 30 to 100 gets the proportion (100 - 30) / 100 = 0.7. A single part fills the
    // ramp whatever its position says.
    if (elements.size() > 1) part.blend.proportion = (part.stop - part.start) / wholeRamp;  // else it is 1
  }
  // Also true if no element was an object, since none_of holds for an empty list.
  if (std::ranges::none_of(placed, [](const PlacedPart& part) { return part.blend.proportion > 0; }))
    return ChainRampError(E_RAMP_CREATE);
  // Only the order and the lengths of the parts survive, so they must be sorted before the
  // positions are dropped. The sort is stable: parts with the same start keep their order in the
  // array.
  std::ranges::stable_sort(placed, {}, &PlacedPart::start);
  out.clear();
  for (const PlacedPart& part : placed) out.push_back(part.blend);
  return S_OK;
}

// Writes the colours as objects, because arrays would lose their transparency.
HRESULT WriteBlend(const RampPart& blend, IJSONObject& json) {
  RETURN_IF_FAILED(WriteColourObject(json, u"FromColor", blend.from));
  RETURN_IF_FAILED(WriteColourObject(json, u"ToColor", blend.to));
  // Written even for the default algorithm, because ReadBlend fails without this member.
  return json.AddValue(u"algorithm", Variant(NameOf(blend.algorithm)));
}

// Turns proportions into positions by a running sum. Proportions 1 and 3 have the total 4, so the
// parts go from 0 to 25 and from 25 to 100.
HRESULT WriteParts(const std::vector<RampPart>& parts, IJSONObject& json) {
  double total = 0, sum = 0;
  for (const RampPart& part : parts) total += part.proportion;
  // Captures by reference, so the same call gives the start before `sum` grows and the stop after
  // it. A total of 0 gives 0 instead of a division by zero.
  const auto place = [&] { return Variant(total > 0 ? sum / total * wholeRamp : 0); };
  const ComPtr<IJSONArrayEx> array = MakeJSONArray();
  for (const RampPart& part : parts) {
    const ComPtr<IJSONObjectEx> member = MakeJSONObject();
    RETURN_IF_FAILED(WriteBlend(part, *member));
    RETURN_IF_FAILED(member->AddValue(u"start", place()));
    // Adds in the same order as the loop for `total`, so the last stop is exactly 100 and passes
    // the range check in ReadStartAndStop.
    sum += part.proportion;
    RETURN_IF_FAILED(member->AddValue(u"stop", place()));
    RETURN_IF_FAILED(array->AddValue(Variant(member)));
  }
  return json.AddValue(u"colorRamps", Variant(array));
}

}  // namespace tovi
