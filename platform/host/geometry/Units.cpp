#include "platform/host/geometry/Units.h"

#include <cmath>

namespace tovi {
namespace {

struct Unit {
  std::int32_t code;
  double size;
  // All are read, in the spellings that PlainName makes equal. Hosts get the first one, and files the second, which
  // UDUNITS knows.
  const char16_t* names[8];
};
constexpr Unit units[] = {
    {toviMillimeters, 0.001, {u"Millimeters", u"mm"}},
    {toviMeters, 1, {u"Meters", u"m"}},
    {toviCentimeters, 0.01, {u"Centimeters", u"cm"}},
    {toviDecimeters, 0.1, {u"Decimeters", u"dm"}},
    {toviKilometers, 1000, {u"Kilometers", u"km"}},
    {toviInches, 0.0254, {u"Inches", u"in", u"Inch"}},
    {toviYards, 0.9144, {u"Yards", u"yd"}},
    {toviMiles, 1609.344, {u"Miles", u"mi"}},
    {toviFeet, 0.3048, {u"Feet", u"ft", u"Foot", u"International Feet", u"International Foot", u"Foot_International"}},
    {toviNauticalMiles, 1852, {u"Nautical Miles", u"nautical_mile", u"nmi"}},
    {toviUSSurveyFeet,
     1200 / 3937.0,
     {u"US Survey Feet", u"US_survey_foot", u"ftUS", u"us-ft", u"Foot_US", u"US_Foot", u"Feet (US Survey)"}},
    {toviUSSurveyMiles, 5280 * 1200 / 3937.0, {u"US Survey Miles"}},
    {toviUSSurveyYards, 3 * 1200 / 3937.0, {u"US Survey Yards"}},
    {toviChains, 20.1168, {u"Chains"}},
    {toviLinks, 0.201168, {u"Links"}},
    {toviMetersPerSecond, 1, {u"Meters per Second", u"m/s", u"ms-1", u"mps"}},
    {toviKilometersPerHour, 0.277778, {u"Kilometers per Hour", u"km/h", u"kmh", u"kph"}},
    {toviKnots, 0.514444, {u"Knots", u"knot", u"kt", u"kts", u"kn"}},
    {toviFeetPerSecond, 0.3048, {u"Feet per Second", u"ft/s"}},
    {toviMilesPerHour, 0.44704, {u"Miles per Hour", u"mph"}},
    {toviCelsius, 0, {u"Celsius", u"degree_Celsius", u"degree_C", u"degC", u"\u00B0C", u"C"}},
    {toviFahrenheit, 0, {u"Fahrenheit", u"degree_Fahrenheit", u"degree_F", u"degF", u"\u00B0F", u"F"}},
    {toviKelvin, 0, {u"Kelvin", u"K", u"degree_K", u"degree_Kelvin", u"degK"}},
    {toviAmplitude, 0, {u"Amplitude"}},
    {toviIntensity, 0, {u"Intensity"}},
    {toviAmplitudeDB, 0, {u"Amplitude DB"}},
    {toviIntensityDB, 0, {u"Intensity DB", u"Intensity DB", u"dB", u"decibel"}},
    {toviComplex, 0, {u"Complex"}},
    {toviRadians, 0, {u"Radians", u"radian", u"rad"}},
    {toviDisplacement, 0, {u"Displacement"}},
};

// Lengths in a time that have a code of their own.
struct Speed {
  std::int32_t length;
  TextView time;
  std::int32_t code;
};
constexpr Speed speeds[] = {{toviMeters, u"s", toviMetersPerSecond},
                            {toviKilometers, u"h", toviKilometersPerHour},
                            {toviFeet, u"s", toviFeetPerSecond},
                            {toviMiles, u"h", toviMilesPerHour}};

constexpr TextView times[][6] = {
    {u"s", u"sec", u"second"}, {u"min", u"minute"},   {u"h", u"hr", u"hour"}, {u"d", u"day"}, {u"week"},
    {u"mon", u"month"},        {u"yr", u"year", u"a"}};

// Without what differs between spellings: "metres" and "Meter", "US survey foot" and "US_survey_foot", "in." and "in".
String PlainName(TextView name) {
  String plain = ReplaceNoCase(ReplaceNoCase(MakeLower(name), u"metre", u"meter"), u"degrees", u"degree");
  plain = ReplaceNoCase(ReplaceNoCase(plain, u"\u2103", u"\u00B0c"), u"\u2109", u"\u00B0f");
  std::erase_if(plain, [](char16_t c) { return c == u' ' || c == u'_'; });
  if (plain.ends_with(u'.')) plain.pop_back();
  if (plain.size() > 3 && plain.ends_with(u's')) plain.pop_back();
  return plain;
}

std::int32_t CodeOf(TextView name) {
  const String plain = PlainName(name);
  for (const Unit& unit : units)
    for (const char16_t* known : unit.names)
      if (known && PlainName(known) == plain) return unit.code;
  return 0;
}

// The time in "/day", " per day", " day-1", " day^-1" or ".day**-1", by its first name; empty for anything else.
TextView TimeIn(TextView rate) {
  TextView name = Trim(rate);
  if (name.starts_with(u'/')) {
    name.remove_prefix(1);
  } else if (name.starts_with(u"per ")) {
    name.remove_prefix(4);
  } else {
    if (!name.ends_with(u"-1") || (name.size() == rate.size() && !name.starts_with(u'.') && !name.starts_with(u'*')))
      return {};
    name.remove_suffix(2);
    while (name.ends_with(u'^') || name.ends_with(u'*')) name.remove_suffix(1);
    while (name.starts_with(u'.') || name.starts_with(u'*')) name.remove_prefix(1);
  }
  const String plain = PlainName(name);
  for (const auto& names : times)
    for (const TextView known : names)
      if (!known.empty() && known == plain) return names[0];
  return {};
}

const Unit* Find(std::int32_t code) noexcept {
  for (const Unit& unit : units)
    if (unit.code == code) return &unit;
  return nullptr;
}

}  // namespace

StatedUnit ReadUnit(TextView text) {
  text = Trim(text);
  if (const std::int32_t code = CodeOf(text)) return {code, {}};
  constexpr TextView ofWater = u" of water equivalent";
  if (text.ends_with(ofWater)) return ReadUnit(text.substr(0, text.size() - ofWater.size()));
  // A remark may follow, as in "ft (NAVD88)", or what is measured precede, as in "sigma0 [dB]".
  if (const std::size_t bracket = text.find_first_of(u"([");
      bracket != TextView::npos && text.find_last_of(u")]") == text.size() - 1) {
    if (const StatedUnit unit = ReadUnit(text.substr(0, bracket)); unit.code) return unit;
    const bool namesUnit = bracket == 0 || text[bracket] == u'[';
    return namesUnit ? ReadUnit(text.substr(bracket + 1, text.size() - bracket - 2)) : StatedUnit();
  }
  for (std::size_t end = 1; end < text.size(); ++end) {
    const TextView time = TimeIn(text.substr(end));
    const std::int32_t length = time.empty() ? 0 : CodeOf(text.substr(0, end));
    if (!IsLength(length)) continue;
    for (const Speed& speed : speeds)
      if (speed.length == length && speed.time == time) return {speed.code, {}};
    return {length, String(text.substr(end))};
  }
  return {};
}

std::int32_t StringToToviUnits(TextView name) {
  const StatedUnit unit = ReadUnit(name);
  return unit.perTime.empty() ? unit.code : 0;
}

const char16_t* ToviUnitsToString(std::int32_t code) noexcept {
  const Unit* unit = Find(code);
  return unit ? unit->names[0] : nullptr;
}

const char16_t* SymbolOfUnit(std::int32_t code) noexcept {
  const Unit* unit = Find(code);
  return unit ? unit->names[unit->names[1] ? 1 : 0] : nullptr;
}

String UnitInFiles(const String& name) {
  const Unit* unit = Find(StringToToviUnits(name));
  return unit && name == unit->names[0] ? SymbolOfUnit(unit->code) : name;
}

double SizeOfUnit(std::int32_t code) noexcept {
  const Unit* unit = Find(code);
  return unit ? unit->size : 0;
}

std::int32_t LengthOfSize(double metres) noexcept {
  constexpr double tolerance = 1e-4;
  for (const Unit& unit : units)
    if (IsLength(unit.code) && std::fabs(metres / unit.size - 1) < tolerance) return unit.code;
  return 0;
}

}  // namespace tovi
