#include "platform/host/geometry/Units.h"

#include <map>

namespace tovi {
namespace {

struct Unit {
  std::int32_t code;  // 0 if hosts have no code for it
  // All spellings that are read; PlainName ignores small differences. Hosts get the first one, and files the second,
  // which UDUNITS knows.
  const char16_t* names[8];
  double size = 1;
  const char16_t* definedIn = nullptr;  // the unit is `size` times this one; null for a base unit
  double zero = 0;                      // of temperatures: how many of their degrees 0 is above absolute zero
};
constexpr Unit units[] = {
    {toviMillimeters, {u"Millimeters", u"mm"}, 0.001, u"m"},
    {toviMeters, {u"Meters", u"m"}},
    {toviCentimeters, {u"Centimeters", u"cm"}, 0.01, u"m"},
    {toviDecimeters, {u"Decimeters", u"dm"}, 0.1, u"m"},
    {toviKilometers, {u"Kilometers", u"km"}, 1000, u"m"},
    {toviInches, {u"Inches", u"in", u"Inch"}, 0.0254, u"m"},
    {toviYards, {u"Yards", u"yd"}, 0.9144, u"m"},
    {toviMiles, {u"Miles", u"mi"}, 1609.344, u"m"},
    {toviFeet,
     {u"Feet", u"ft", u"Foot", u"International Feet", u"International Foot", u"Foot_International"},
     0.3048,
     u"m"},
    {toviNauticalMiles, {u"Nautical Miles", u"nautical_mile", u"nmi"}, 1852, u"m"},
    {toviUSSurveyFeet,
     {u"US Survey Feet", u"US_survey_foot", u"ftUS", u"us-ft", u"Foot_US", u"US_Foot", u"Feet (US Survey)"},
     1200 / 3937.0,
     u"m"},
    {toviUSSurveyMiles, {u"US Survey Miles"}, 5280 * 1200 / 3937.0, u"m"},
    {toviUSSurveyYards, {u"US Survey Yards"}, 3 * 1200 / 3937.0, u"m"},
    {toviChains, {u"Chains"}, 20.1168, u"m"},
    {toviLinks, {u"Links"}, 0.201168, u"m"},
    {toviMetersPerSecond, {u"Meters per Second", u"m/s", u"ms-1", u"mps"}, 1, u"m s-1"},
    {toviKilometersPerHour, {u"Kilometers per Hour", u"km/h", u"kmh", u"kph"}, 0.277778, u"m s-1"},
    {toviKnots, {u"Knots", u"knot", u"kt", u"kts", u"kn"}, 0.514444, u"m s-1"},
    {toviFeetPerSecond, {u"Feet per Second", u"ft/s"}, 0.3048, u"m s-1"},
    {toviMilesPerHour, {u"Miles per Hour", u"mph"}, 0.44704, u"m s-1"},
    {toviCelsius, {u"Celsius", u"degree_Celsius", u"degree_C", u"degC", u"\u00B0C", u"C"}, 1, u"K", 273.15},
    {toviFahrenheit,
     {u"Fahrenheit", u"degree_Fahrenheit", u"degree_F", u"degF", u"\u00B0F", u"F"},
     5 / 9.0,
     u"K",
     459.67},
    {toviKelvin, {u"Kelvin", u"K", u"degree_K", u"degree_Kelvin", u"degK"}},
    {toviAmplitude, {u"Amplitude"}},
    {toviIntensity, {u"Intensity"}},
    {toviAmplitudeDB, {u"Amplitude DB"}},
    {toviIntensityDB, {u"Intensity DB", u"Intensity DB", u"dB", u"decibel"}},  // files get the same name as hosts
    {toviComplex, {u"Complex"}},
    {toviRadians, {u"Radians", u"radian", u"rad"}},
    {toviDisplacement, {u"Displacement"}},
    {0, {u"second", u"s", u"sec"}},
    {0, {u"minute", u"min"}, 60, u"s"},
    {0, {u"hour", u"h", u"hr", u"hrs"}, 3600, u"s"},
    {0, {u"day", u"d"}, 86400, u"s"},
    {0, {u"week"}, 604800, u"s"},
    {0, {u"month", u"mon"}},
    {0, {u"year", u"yr", u"a", u"yrs"}},
    {0, {u"micron"}, 1e-6, u"m"},
    {0, {u"hectare", u"ha"}, 1e4, u"m2"},
    {0, {u"liter", u"l", u"litre"}, 0.001, u"m3"},
    {0, {u"gram", u"g"}},
    {0, {u"ton", u"t", u"tonne"}, 1e6, u"g"},
    {0, {u"newton", u"N"}, 1000, u"g m s-2"},
    {0, {u"pascal", u"Pa"}, 1000, u"g m-1 s-2"},
    {0, {u"bar"}, 1e5, u"Pa"},
    {0, {u"mb"}, 100, u"Pa"},
    {0, {u"joule", u"J"}, 1000, u"g m2 s-2"},
    {0, {u"watt", u"W"}, 1000, u"g m2 s-3"},
    {0, {u"Wh"}, 3600, u"J"},
    {0, {u"hertz", u"Hz"}, 1, u"s-1"},
    {0, {u"mole", u"mol"}},
    {0, {u"degree", u"deg", u"\u00B0"}},
    {0, {u"percent", u"%", u"pct"}, 0.01, u"1"},
    {0, {u"ppm"}, 1e-6, u"1"},
    {0, {u"ppb"}, 1e-9, u"1"},
    {0, {u"psu"}, 0.001, u"1"},
    {0, {u"dimensionless", u"unitless", u"fraction", u"ratio"}, 1, u"1"},
    {0, {u"count"}},
    {0, {u"dBZ"}},
    {0, {u"Gal"}, 0.01, u"m s-2"},
    {0, {u"ohm"}},
    {0, {u"ohmm"}, 1, u"ohm m"},
    {0, {u"tesla"}},
    {0, {u"gamma", u"nT"}, 1e-9, u"tesla"},
};

struct Prefix {
  TextView name;
  double size;
};
constexpr Prefix prefixes[] = {{u"kilo", 1e3},  {u"hecto", 1e2}, {u"centi", 1e-2}, {u"milli", 1e-3}, {u"micro", 1e-6},
                               {u"nano", 1e-9}, {u"mega", 1e6},  {u"giga", 1e9},   {u"k", 1e3},      {u"h", 1e2},
                               {u"d", 1e-1},    {u"c", 1e-2},    {u"m", 1e-3},     {u"u", 1e-6},     {u"n", 1e-9},
                               {u"M", 1e6},     {u"G", 1e9},     {u"T", 1e12}};

// Removes differences between spellings: "metres" and "Meter", "US survey foot" and "US_survey_foot", "in." and "in".
String PlainName(TextView name) {
  String plain = ReplaceNoCase(ReplaceNoCase(MakeLower(name), u"metre", u"meter"), u"degrees", u"degree");
  plain = ReplaceNoCase(ReplaceNoCase(plain, u"\u2103", u"\u00B0c"), u"\u2109", u"\u00B0f");
  std::erase_if(plain, [](char16_t c) { return c == u' ' || c == u'_'; });
  if (plain.ends_with(u'.')) plain.pop_back();
  if (plain.size() > 3 && plain.ends_with(u's')) plain.pop_back();  // the plural
  return plain;
}

constexpr double rounding = 1e-6;  // the US survey foot exceeds the foot by two millionths, twice this tolerance

// A factor times powers of metres, seconds, grams and other base units.
struct Measure {
  double size = 1;
  std::map<String, int> powers = {};
  double zero = 0;  // of a temperature; differences and rates have none

  void Multiply(const Measure& other, int power) {
    size *= std::pow(other.size, power);
    for (const auto& [name, exponent] : other.powers)
      if ((powers[name] += exponent * power) == 0) powers.erase(name);
  }
};

const Unit* Find(TextView name) {
  static const auto known = [] {
    std::map<String, const Unit*> unitsByName;
    for (const Unit& unit : units)
      for (const char16_t* const unitName : unit.names)
        if (unitName) unitsByName.emplace(PlainName(unitName), &unit);
    return unitsByName;
  }();
  const auto found = known.find(PlainName(name));
  return found == known.end() ? nullptr : found->second;
}

const Unit* Find(std::int32_t code) noexcept {
  const Unit* const found = std::ranges::find(units, code, &Unit::code);
  return code && found != std::end(units) ? found : nullptr;
}

std::int32_t CodeOf(TextView name) {
  const Unit* const unit = Find(name);
  return unit ? unit->code : 0;
}

const char16_t* SymbolOf(const Unit& unit) { return unit.names[unit.names[1] ? 1 : 0]; }

Measure ReadFactors(TextView text);

Measure MeaningOf(const Unit& unit) {
  Measure measure = unit.definedIn ? ReadFactors(unit.definedIn) : Measure{1, {{SymbolOf(unit), 1}}};
  measure.size *= unit.size;
  measure.zero = unit.zero;
  return measure;
}

Measure MeaningOf(TextView name) {
  if (const Unit* const known = Find(name)) return MeaningOf(*known);
  for (const Prefix& prefix : prefixes) {
    const TextView start = name.substr(0, prefix.name.size());
    const bool isWord = prefix.name.size() > 1;  // the case of letters matters: "MW" and "mW"
    if (isWord ? !EqualNoCase(start, prefix.name) : start != prefix.name) continue;
    const Unit* const known = Find(name.substr(prefix.name.size()));
    if (!known) continue;
    Measure part = MeaningOf(*known);
    part.size *= prefix.size;
    return part;
  }
  return {1, {{MakeLower(name), 1}}};
}

// Removes a power like "2", "-2", "^2" or "**-2" from the front of a text and returns it; 1 if there is none.
int ExtractPower(TextView& text) {
  std::size_t start = text.starts_with(u"**") ? 2 : text.starts_with(u'^') ? 1 : 0;
  const std::size_t sign = start;
  if (start < text.size() && (text[start] == u'-' || text[start] == u'+')) ++start;
  std::size_t end = start;
  while (end < text.size() && IsDigit(text[end])) ++end;
  if (end == start) return 1;
  const std::int32_t power = ToLong(text.substr(sign, end - sign));
  text.remove_prefix(end);
  return power;
}

// The same for a number like "10", "0.5" or "1e-3".
double ExtractNumber(TextView& text) {
  std::size_t end = 0;
  const auto skipDigits = [&] {
    while (end < text.size() && (IsDigit(text[end]) || text[end] == u'.')) ++end;
  };
  skipDigits();
  const std::size_t digit = end + 2;
  if (digit < text.size() && LowerCase(text[end]) == u'e' && text[end + 1] == u'-' && IsDigit(text[digit])) end = digit;
  else if (end + 1 < text.size() && LowerCase(text[end]) == u'e' && IsDigit(text[end + 1])) ++end;
  skipDigits();
  const double number = ToDouble(text.substr(0, end));
  text.remove_prefix(end);
  return number > 0 ? number : 1;
}

// Reads factors like "kg m-2 s-1", "W/(m2 sr)" or "mm per day".
Measure ReadFactors(TextView text) {
  constexpr TextView separators = u" ./*()^+";
  Measure product;
  int next = 1, ofBracket = 1;  // powers of the next factor and of the current bracket: -1 after "/"
  while (!text.empty()) {
    const char16_t first = text.front();
    if (IsDigit(first)) {
      const double number = ExtractNumber(text);
      product.size *= std::pow(number, ExtractPower(text) * next * ofBracket);
      next = 1;
      continue;
    }
    if (separators.find(first) != TextView::npos || first == u'-') {
      if (first == u'/') next = -1;
      if (first == u'(') ofBracket = std::exchange(next, 1);
      if (first == u')') ofBracket = 1;
      text.remove_prefix(1);
      continue;
    }
    std::size_t end = 1;
    while (end < text.size() && separators.find(text[end]) == TextView::npos && !IsDigit(text[end]) &&
           !(text[end] == u'-' && end + 1 < text.size() && IsDigit(text[end + 1])))
      ++end;
    const TextView name = text.substr(0, end);
    text.remove_prefix(end);
    if (EqualNoCase(name, u"per")) {
      next = -1;
      continue;
    }
    product.Multiply(MeaningOf(name), ExtractPower(text) * next * ofBracket);
    next = 1;
  }
  return product;
}

// Returns the unit without the quantity, as in "rain [mm/day]", or a remark, as in "hPa (surface)".
TextView WithoutRemark(TextView text) {
  if (const std::size_t start = text.rfind(u'['); text.ends_with(u']') && start != TextView::npos)
    return text.substr(start + 1, text.size() - start - 2);
  const std::size_t start = text.rfind(u" (");
  const bool isRemark = text.ends_with(u')') && start != TextView::npos && start > 0 && text[start - 1] != u'/';
  return isRemark ? text.substr(0, start) : text;
}

// Whether the text after a length, like " a.s.l.", " NAVD88" or " \u00FC. NHN", names the zero level.
bool NamesZeroLevel(TextView text) {
  String plain = MakeLower(text);
  std::erase_if(plain, [](char16_t c) { return TextView(u" .+_").find(c) != TextView::npos; });
  constexpr TextView references[] = {u"above", u"below", u"asl", u"amsl", u"msl", u"bsl", u"agl",  u"bgl",  u"\u00FC",
                                     u"nhn",   u"nn",    u"slm", u"snm",  u"npm", u"nap", u"navd", u"ngvd", u"ahd"};
  return std::ranges::any_of(references, [&](TextView known) { return plain.starts_with(known); });
}

bool IsTime(const String& baseUnit) { return baseUnit == u"s" || baseUnit == u"mon" || baseUnit == u"yr"; }

// Whether the text after a length, like "/day", " per day" or ".day**-1", makes it a rate.
bool IsRate(TextView text, const Measure& rate) {
  return rate.powers.size() == 1 && IsTime(rate.powers.begin()->first) && rate.powers.begin()->second == -1 &&
         TextView(u" /.*").find(text.front()) != TextView::npos;
}

Measure Read(TextView text) {
  const StatedUnit stated = ReadUnit(text);
  if (!stated.code) return ReadFactors(WithoutRemark(text));
  Measure measure = MeaningOf(*Find(stated.code));
  if (!stated.perTime.empty()) measure.Multiply(ReadFactors(stated.perTime), 1);
  return measure;
}

// Replaces raised digits, minus signs, dots and mu by the characters of a keyboard.
String PlainText(TextView text) {
  String plain(Trim(text));
  for (const auto& [from, to] : {std::pair(u'\u00B9', u'1'),
                                 {u'\u00B2', u'2'},
                                 {u'\u00B3', u'3'},
                                 {u'\u207B', u'-'},
                                 {u'\u2212', u'-'},
                                 {u'\u00B7', u' '},
                                 {u'\u22C5', u' '},
                                 {u'\u00B5', u'u'},
                                 {u'\u03BC', u'u'}})
    std::ranges::replace(plain, from, to);
  return plain;
}

// Files state rain as mass per area or as depth. Converts the former to the latter.
Measure WithWaterAsDepth(Measure measure) {
  constexpr double depthOfGram = 1e-6;  // metres, for a gram on a square metre
  const auto mass = measure.powers.find(u"g"), length = measure.powers.find(u"m");
  if (mass == measure.powers.end() || length == measure.powers.end() || mass->second != 1 || length->second != -2)
    return measure;
  length->second = 1;
  measure.powers.erase(mass);
  measure.size *= depthOfGram;
  return measure;
}

}  // namespace

bool NamesUnit(TextView text) {
  const TextView name = Trim(text);
  for (const TextView none : {u"", u"-", u"none", u"unknown", u"undefined", u"null", u"n/a", u"na"})
    if (EqualNoCase(name, none)) return false;
  return true;
}

StatedUnit ReadUnit(TextView text) {
  text = Trim(text);
  if (const std::int32_t code = CodeOf(text)) return {code, {}};
  for (const TextView ofWater : {u" of water equivalent", u" water equivalent", u" w.eq.", u" w.e.", u" w.e"})
    if (const std::ptrdiff_t start = FindNoCase(text, ofWater); start > 0)
      return ReadUnit(String(text).erase(static_cast<std::size_t>(start), ofWater.size()));
  double divisor = 0;  // "Meters / 1000" are millimetres
  if (const std::size_t slash = text.rfind(u'/');
      slash != TextView::npos && ParseNumber(String(text.substr(slash + 1)), divisor) && divisor > 0) {
    const StatedUnit unit = ReadUnit(text.substr(0, slash));
    if (divisor == 1) return unit;
    return {IsLength(unit.code) ? LengthOfSize(SizeOfUnit(unit.code) / divisor) : 0, unit.perTime};
  }
  // A remark may follow, as in "ft (NAVD88)", or the quantity may precede, as in "sigma0 [dB]".
  if (const std::size_t bracket = text.find_first_of(u"([");
      bracket != TextView::npos && text.find_last_of(u")]") == text.size() - 1) {
    if (const StatedUnit unit = ReadUnit(text.substr(0, bracket)); unit.code) return unit;
    const bool namesUnit = bracket == 0 || text[bracket] == u'[';
    return namesUnit ? ReadUnit(text.substr(bracket + 1, text.size() - bracket - 2)) : StatedUnit();
  }
  for (std::size_t end = 1; end < text.size(); ++end) {  // a length with its zero level, or per time
    const std::int32_t length = CodeOf(text.substr(0, end));
    if (!IsLength(length)) continue;
    const String rest(text.substr(end));
    if (NamesZeroLevel(rest)) return {length, {}};
    const Measure rate = ReadFactors(rest);
    if (!IsRate(rest, rate)) continue;
    Measure speed = MeaningOf(*Find(length));
    speed.Multiply(rate, 1);
    for (const Unit& unit : units)
      if (IsSpeed(unit.code) && speed.powers == MeaningOf(unit).powers &&
          std::fabs(speed.size / unit.size - 1) < rounding)
        return {unit.code, {}};
    return {length, rest};
  }
  return {};
}

bool IsPerTime(TextView unit) {
  // Amounts have an even power of time, like the joule (kg m2 s-2).
  return std::ranges::any_of(Read(PlainText(unit)).powers,
                             [](const auto& power) { return IsTime(power.first) && power.second % 2 == -1; });
}

double SizeInUnit(TextView unit, TextView other) {
  if (unit == other) return 1;
  const Measure one = WithWaterAsDepth(Read(PlainText(unit))), next = WithWaterAsDepth(Read(PlainText(other)));
  return one.powers == next.powers && one.zero == next.zero ? one.size / next.size : 0;
}

bool AreSameUnits(TextView a, TextView b) { return std::fabs(SizeInUnit(a, b) - 1) < rounding; }
bool NameDifferentUnits(TextView a, TextView b) { return NamesUnit(a) && NamesUnit(b) && !AreSameUnits(a, b); }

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
  return unit ? SymbolOf(*unit) : nullptr;
}

String UnitInFiles(const String& name) {
  const Unit* unit = Find(StringToToviUnits(name));
  return unit && name == unit->names[0] ? SymbolOfUnit(unit->code) : name;
}

double SizeOfUnit(std::int32_t code) noexcept {
  const Unit* unit = Find(code);
  return unit && (IsLength(code) || IsSpeed(code)) ? unit->size : 0;
}

std::int32_t LengthOfSize(double metres) noexcept {
  constexpr double tolerance = 1e-4;
  for (const Unit& unit : units)
    if (IsLength(unit.code) && std::fabs(metres / unit.size - 1) < tolerance) return unit.code;
  return 0;
}

}  // namespace tovi
