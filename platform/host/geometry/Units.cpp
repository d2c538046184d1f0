#include "platform/host/geometry/Units.h"

namespace tovi {
namespace {

struct Unit {
  std::int32_t code;
  double size;
  const char16_t* names[3];  // the first one is written, all are read
};
constexpr Unit units[] = {
    {toviMillimeters, 0.001, {u"Millimeters", u"mm"}},
    {toviMeters, 1, {u"Meters", u"Metres", u"m"}},
    {toviCentimeters, 0.01, {u"Centimeters", u"cm"}},
    {toviDecimeters, 0.1, {u"Decimeters", u"dm"}},
    {toviKilometers, 1000, {u"Kilometers", u"km"}},
    {toviInches, 0.0254, {u"Inches", u"in"}},
    {toviYards, 0.9144, {u"Yards", u"yd"}},
    {toviMiles, 1609.344, {u"Miles", u"mi"}},
    {toviFeet, 0.3048, {u"Feet", u"ft"}},
    {toviNauticalMiles, 1852, {u"Nautical Miles"}},
    {toviUSSurveyFeet, 1200 / 3937.0, {u"US Survey Feet"}},
    {toviUSSurveyMiles, 5280 * 1200 / 3937.0, {u"US Survey Miles"}},
    {toviUSSurveyYards, 3 * 1200 / 3937.0, {u"US Survey Yards"}},
    {toviChains, 20.1168, {u"Chains"}},
    {toviLinks, 0.201168, {u"Links"}},
    {toviMetersPerSecond, 1, {u"Meters per Second", u"m/s"}},
    {toviKilometersPerHour, 0.277778, {u"Kilometers per Hour", u"km/h"}},
    {toviKnots, 0.514444, {u"Knots"}},
    {toviFeetPerSecond, 0.3048, {u"Feet per Second", u"ft/s"}},
    {toviMilesPerHour, 0.44704, {u"Miles per Hour", u"mph"}},
    {toviCelsius, 0, {u"Celsius"}},
    {toviFahrenheit, 0, {u"Fahrenheit"}},
    {toviKelvin, 0, {u"Kelvin"}},
    {toviAmplitude, 0, {u"Amplitude"}},
    {toviIntensity, 0, {u"Intensity"}},
    {toviAmplitudeDB, 0, {u"Amplitude DB"}},
    {toviIntensityDB, 0, {u"Intensity DB"}},
    {toviComplex, 0, {u"Complex"}},
    {toviRadians, 0, {u"Radians"}},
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

double SizeOfUnit(std::int32_t code) noexcept {
  const Unit* unit = Find(code);
  return unit ? unit->size : 0;
}

}  // namespace tovi
