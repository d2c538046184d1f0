/*
 * Decides whether two unit texts mean the same by reducing each to a number times powers of base
 * names and comparing the results. AreSameUnits tidies a text with PlainText and hands it to Read,
 * which first looks for a unit with a code and otherwise splits the text into factors. MeaningOf
 * resolves each name and may call Read again for a meaning from `definitions`, until base names
 * are left. A word that no table knows becomes a base name itself.
 */
#include "platform/host/geometry/SameUnits.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "platform/host/geometry/Units.h"

namespace tovi {
namespace {

// A size times powers of metres, seconds, grams and whatever else is named.
struct Measure {
  double size = 1;
  // Holds no name with power 0, because AreSameUnits compares the maps entry by entry: "m s-1 s"
  // must equal "m".
  std::map<String, int> powers;

  // A negative power divides: "mg/l" is 0.001 g times (0.001 m3) to the power -1, so 1 g m-3.
  void Multiply(const Measure& other, int power) {
    size *= std::pow(other.size, power);
    for (const auto& [name, own] : other.powers)
      if ((powers[name] += own * power) == 0) powers.erase(name);
  }
};

struct Definition {
  const char16_t* names[4];  // the first as it is usually written
  const char16_t* meaning;   // null for what is made of nothing else
};
// Meanings are parsed by Read, so they may use other entries, as "Wh" does with "3600 J". Such a
// chain must end at entries with a null meaning; a circle would recurse forever.
constexpr Definition definitions[] = {
    {{u"s", u"sec", u"second"}, nullptr},
    {{u"min", u"minute"}, u"60 s"},
    {{u"h", u"hr", u"hour", u"hrs"}, u"3600 s"},
    {{u"d", u"day"}, u"86400 s"},
    {{u"week"}, u"7 day"},
    {{u"mon", u"month"}, nullptr},
    {{u"yr", u"year", u"a", u"yrs"}, nullptr},
    {{u"m", u"meter", u"metre"}, nullptr},
    {{u"micron"}, u"1e-6 m"},
    {{u"g", u"gram"}, nullptr},
    {{u"t", u"ton", u"tonne"}, u"1e6 g"},
    {{u"l", u"liter", u"litre"}, u"0.001 m3"},
    {{u"ha", u"hectare"}, u"10000 m2"},
    {{u"N", u"newton"}, u"1000 g m s-2"},
    {{u"Pa", u"pascal"}, u"1000 g m-1 s-2"},
    {{u"bar"}, u"1e5 Pa"},
    {{u"mb"}, u"100 Pa"},
    {{u"J", u"joule"}, u"1000 g m2 s-2"},
    {{u"W", u"watt"}, u"1000 g m2 s-3"},
    {{u"Wh"}, u"3600 J"},
    {{u"Hz", u"hertz"}, u"s-1"},
    {{u"mol", u"mole"}, nullptr},
    {{u"degree", u"deg", u"\u00B0"}, nullptr},
    {{u"%", u"percent", u"pct"}, u"0.01"},
    {{u"ppm"}, u"1e-6"},
    {{u"ppb"}, u"1e-9"},
    {{u"psu"}, u"0.001"},
    {{u"dimensionless", u"unitless", u"fraction", u"ratio"}, u"1"},
};

struct Prefix {
  TextView name;
  double size;
};
constexpr Prefix prefixes[] = {{u"kilo", 1e3},  {u"hecto", 1e2}, {u"centi", 1e-2}, {u"milli", 1e-3}, {u"micro", 1e-6},
                               {u"nano", 1e-9}, {u"mega", 1e6},  {u"giga", 1e9},   {u"k", 1e3},      {u"h", 1e2},
                               {u"d", 1e-1},    {u"c", 1e-2},    {u"m", 1e-3},     {u"u", 1e-6},     {u"n", 1e-9},
                               {u"G", 1e9},     {u"T", 1e12}};

// Drops a plural s from names longer than three letters, so "hours" finds "hour", while "hrs"
// needs an entry of its own.
const Definition* Find(TextView name, bool isExact = false) {
  if (name.size() > 3 && LowerCase(name.back()) == u's') name.remove_suffix(1);
  for (const Definition& definition : definitions)
    for (const char16_t* const known : definition.names)
      if (known && (isExact ? name == known : EqualNoCase(name, known))) return &definition;
  return nullptr;
}

Measure Read(TextView text);

Measure MeaningOf(const Definition& definition) {
  // A base unit goes by its first name, so "sec" and "second" both become "s".
  return definition.meaning ? Read(definition.meaning) : Measure{1, {{definition.names[0], 1}}};
}

// Of one of the units that have a code.
Measure MeaningOf(std::int32_t code) {
  const double size = SizeOfUnit(code);
  if (IsLength(code)) return {size, {{u"m", 1}}};
  // A positive size on a code that is no length is read as metres per second; another kind of
  // sized unit would need its own case before this.
  if (size > 0) return {size, {{u"m", 1}, {u"s", -1}}};
  return {1, {{SymbolOfUnit(code), 1}}};
}

Measure MeaningOf(TextView name) {
  // The whole name is tried before prefixes: "ha" must be a hectare, not a hundred years, although
  // "h" and "a" are both known.
  if (const Definition* const known = Find(name)) return MeaningOf(*known);
  if (const std::int32_t code = StringToToviUnits(name)) return MeaningOf(code);
  // Letters may be of any case, but a megawatt is no milliwatt.
  if (name.starts_with(u'M'))
    if (const Definition* const known = Find(name.substr(1), true)) {
      Measure mega = MeaningOf(*known);
      mega.size *= 1e6;
      return mega;
    }
  // A prefix counts only if a known unit follows, as in "kg"; otherwise the next one is tried.
  for (const Prefix& prefix : prefixes)
    if (EqualNoCase(name.substr(0, prefix.name.size()), prefix.name))
      if (const Definition* const known = Find(name.substr(prefix.name.size()))) {
        Measure part = MeaningOf(*known);
        part.size *= prefix.size;
        return part;
      }
  // In lower case, so that the spelling of an unknown word may differ in case.
  return {1, {{MakeLower(name), 1}}};
}

constexpr bool IsDigit(char16_t c) { return c >= u'0' && c <= u'9'; }

// Takes "2", "-2", "^2" or "**-2" from the front of a text; 1 where none stands there.
int TakePower(TextView& text) {
  std::size_t start = text.starts_with(u"**") ? 2 : text.starts_with(u'^') ? 1 : 0;
  const std::size_t sign = start;
  if (start < text.size() && (text[start] == u'-' || text[start] == u'+')) ++start;
  std::size_t end = start;
  while (end < text.size() && IsDigit(text[end])) ++end;
  // Nothing is taken then; ReadFactors skips a lone "^" or "-" as a separator.
  if (end == start) return 1;
  const std::int32_t power = ToLong(text.substr(sign, end - sign));
  text.remove_prefix(end);
  return power;
}

double TakeNumber(TextView& text) {
  std::size_t end = 0;
  const auto skipDigits = [&] {
    while (end < text.size() && (IsDigit(text[end]) || text[end] == u'.')) ++end;
  };
  skipDigits();
  // An exponent needs a digit after the "e" or "e-", so that a name beginning with e can follow a
  // number directly. In "1e-6 m", `end` is 1 and `digit` is 3.
  const std::size_t digit = end + 2;
  if (digit < text.size() && LowerCase(text[end]) == u'e' && text[end + 1] == u'-' && IsDigit(text[digit])) end = digit;
  else if (end + 1 < text.size() && LowerCase(text[end]) == u'e' && IsDigit(text[end + 1])) ++end;
  skipDigits();
  const double number = ToDouble(text.substr(0, end));
  text.remove_prefix(end);
  // Keeps the size above zero, because AreSameUnits divides by it.
  return number > 0 ? number : 1;
}

// Factors like "kg m-2 s-1", "W/(m2 sr)" or "mm per day".
Measure ReadFactors(TextView text) {
  constexpr TextView ends = u" ./*()^+";
  Measure all;
  // `next` is -1 for the one factor after a slash or "per"; `ofBracket` is -1 for everything in a
  // bracket after one.
  int next = 1, ofBracket = 1;
  while (!text.empty()) {
    const char16_t first = text.front();
    if (IsDigit(first)) {
      const double number = TakeNumber(text);
      all.size *= std::pow(number, TakePower(text) * next * ofBracket);
      next = 1;
      continue;
    }
    if (ends.find(first) != TextView::npos || first == u'-') {
      if (first == u'/') next = -1;
      // The bracket takes over the pending division: in "W/(m2 sr)", m gets the power 2 * 1 * -1 =
      // -2 and sr gets -1.
      if (first == u'(') ofBracket = std::exchange(next, 1);
      if (first == u')') ofBracket = 1;
      text.remove_prefix(1);
      continue;
    }
    std::size_t end = 1;
    // A hyphen ends the name only before a digit, so "m-2" splits into "m" and "-2", but
    // hyphenated words stay whole.
    while (end < text.size() && ends.find(text[end]) == TextView::npos && !IsDigit(text[end]) &&
           !(text[end] == u'-' && end + 1 < text.size() && IsDigit(text[end + 1])))
      ++end;
    const TextView name = text.substr(0, end);
    text.remove_prefix(end);
    if (EqualNoCase(name, u"per")) {
      next = -1;
      continue;
    }
    all.Multiply(MeaningOf(name), TakePower(text) * next * ofBracket);
    next = 1;
  }
  return all;
}

// What is measured may precede, as in "rain [mm/day]", or a remark follow, as in "hPa (surface)".
TextView WithoutRemark(TextView text) {
  if (const std::size_t start = text.rfind(u'['); text.ends_with(u']') && start != TextView::npos)
    return text.substr(start + 1, text.size() - start - 2);
  const std::size_t start = text.rfind(u" (");
  // After a slash the bracket is a divisor, as in "W/ (m2 sr)", and must stay.
  const bool isRemark = text.ends_with(u')') && start != TextView::npos && start > 0 && text[start - 1] != u'/';
  return isRemark ? text.substr(0, start) : text;
}

Measure Read(TextView text) {
  if (text == u"(0 - 1)" || text == u"0-1") return {};
  const StatedUnit stated = ReadUnit(text);
  if (!stated.code) return ReadFactors(WithoutRemark(text));
  Measure all = MeaningOf(stated.code);
  // Multiplied, not divided: `perTime` must bring its own slash, "per" or negative power.
  all.Multiply(ReadFactors(stated.perTime), 1);
  return all;
}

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

// Files give rain in either way.
Measure WithWaterAsDepth(Measure measure) {
  constexpr double depthOfGram = 1e-6;  // metres, on a square metre
  const auto mass = measure.powers.find(u"g"), length = measure.powers.find(u"m");
  // Other powers may be present: "kg m-2 s-1" is 1000 g m-2 s-1 and becomes 0.001 m s-1, the same
  // as "mm/s".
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

bool AreSameUnits(TextView a, TextView b) {
  constexpr double rounding = 1e-6;  // feet for surveys are longer by twice as much
  // Also makes two empty texts the same; NamesUnit tells whether a text names a unit at all.
  if (a == b) return true;
  const Measure one = WithWaterAsDepth(Read(PlainText(a))), other = WithWaterAsDepth(Read(PlainText(b)));
  // A ratio, so the tolerance is the same for tiny and huge units.
  return one.powers == other.powers && std::fabs(one.size / other.size - 1) < rounding;
}

}  // namespace tovi
