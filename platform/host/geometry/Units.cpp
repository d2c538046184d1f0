#include "platform/host/geometry/Units.h"

namespace tovi {
namespace {

struct Unit {
  std::int32_t code;
  double size;
  // All are read. Hosts get the first one, and files the second, which UDUNITS knows.
  const char16_t* names[10];
};
constexpr Unit units[] = {
    {toviMillimeters, 0.001, {u"Millimeters", u"mm"}},
    {toviMeters, 1, {u"Meters", u"m", u"Metres", u"Meter", u"Metre"}},
    {toviCentimeters, 0.01, {u"Centimeters", u"cm"}},
    {toviDecimeters, 0.1, {u"Decimeters", u"dm"}},
    {toviKilometers, 1000, {u"Kilometers", u"km"}},
    {toviInches, 0.0254, {u"Inches", u"in"}},
    {toviYards, 0.9144, {u"Yards", u"yd"}},
    {toviMiles, 1609.344, {u"Miles", u"mi"}},
    {toviFeet, 0.3048, {u"Feet", u"ft", u"Foot"}},
    {toviNauticalMiles, 1852, {u"Nautical Miles", u"nautical_mile"}},
    {toviUSSurveyFeet, 1200 / 3937.0, {u"US Survey Feet", u"US_survey_foot", u"US survey foot", u"ftUS", u"us-ft"}},
    {toviUSSurveyMiles, 5280 * 1200 / 3937.0, {u"US Survey Miles"}},
    {toviUSSurveyYards, 3 * 1200 / 3937.0, {u"US Survey Yards"}},
    {toviChains, 20.1168, {u"Chains"}},
    {toviLinks, 0.201168, {u"Links"}},
    {toviMetersPerSecond, 1, {u"Meters per Second", u"m/s", u"m s-1", u"m s^-1", u"m s**-1", u"m.s-1"}},
    {toviKilometersPerHour, 0.277778, {u"Kilometers per Hour", u"km/h", u"km h-1"}},
    {toviKnots, 0.514444, {u"Knots", u"knot", u"kt", u"kn"}},
    {toviFeetPerSecond, 0.3048, {u"Feet per Second", u"ft/s"}},
    {toviMilesPerHour, 0.44704, {u"Miles per Hour", u"mph"}},
    {toviCelsius, 0, {u"Celsius", u"degree_Celsius", u"degree_C", u"degrees_C", u"degC", u"deg_C", u"\u00B0C", u"C"}},
    {toviFahrenheit,
     0,
     {u"Fahrenheit", u"degree_Fahrenheit", u"degree_F", u"degrees_F", u"degF", u"deg_F", u"\u00B0F", u"F"}},
    {toviKelvin, 0, {u"Kelvin", u"K", u"Kelvins", u"degree_K", u"degK"}},
    {toviAmplitude, 0, {u"Amplitude"}},
    {toviIntensity, 0, {u"Intensity"}},
    {toviAmplitudeDB, 0, {u"Amplitude DB"}},
    {toviIntensityDB, 0, {u"Intensity DB"}},
    {toviComplex, 0, {u"Complex"}},
    {toviRadians, 0, {u"Radians", u"radian", u"rad"}},
    {toviDisplacement, 0, {u"Displacement"}},
};

const Unit* Find(std::int32_t code) noexcept {
  for (const Unit& unit : units)
    if (unit.code == code) return &unit;
  return nullptr;
}

}  // namespace

std::int32_t StringToToviUnits(TextView name) noexcept {
  for (const Unit& unit : units)
    for (const char16_t* known : unit.names)
      if (known && EqualNoCase(known, Trim(name))) return unit.code;
  return 0;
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

}  // namespace tovi
