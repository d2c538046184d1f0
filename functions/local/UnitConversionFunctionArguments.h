// Arguments of the unit conversion function.
#pragma once

#include "platform/host/geometry/Units.h"
#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

inline constexpr Choice unitChoices[] = {
    {u"Unknown", toviUnknownUnits},
    {u"Millimeters", toviMillimeters},
    {u"Meters", toviMeters},
    {u"Centimeters", toviCentimeters},
    {u"Decimeters", toviDecimeters},
    {u"Kilometers", toviKilometers},
    {u"Inches", toviInches},
    {u"Yards", toviYards},
    {u"Miles", toviMiles},
    {u"Feet", toviFeet},
    {u"NauticalMiles", toviNauticalMiles},
    {u"USSurveyFeet", toviUSSurveyFeet},
    {u"USSurveyMiles", toviUSSurveyMiles},
    {u"USSurveyYards", toviUSSurveyYards},
    {u"Chains", toviChains},
    {u"Links", toviLinks},
    {u"MetersPerSecond", toviMetersPerSecond},
    {u"KilometersPerHour", toviKilometersPerHour},
    {u"Knots", toviKnots},
    {u"FeetPerSecond", toviFeetPerSecond},
    {u"MilesPerHour", toviMilesPerHour},
    {u"Celsius", toviCelsius},
    {u"Fahrenheit", toviFahrenheit},
    {u"Kelvin", toviKelvin},
    {u"Amplitude", toviAmplitude},
    {u"Intensity", toviIntensity},
    {u"AmplitudeDB", toviAmplitudeDB},
    {u"IntensityDB", toviIntensityDB},
    {u"Complex", toviComplex},
    {u"Radians", toviRadians},
    {u"Displacement", toviDisplacement},
};

struct IUnitConversionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "E13D8443-10D2-41E3-9254-B480D5E632DC"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(toviUnits, FromUnit, .fallback = toviMeters, .choices = unitChoices, .acceptsNames = true, .isUnset = true,
           .help =
               u"The unit of the values that state none, or another of this kind; missing: the one that each band or "
               u"variable states, and metres where none does.")
  ARGUMENT(toviUnits, ToUnit, .fallback = toviFeet, .choices = std::span(unitChoices).subspan(1), .acceptsNames = true,
           .help =
               u"The unit of the output; of lengths in a time, like mm/day, the length. Bands and variables that count "
               u"something else stay as they are. AmplitudeDB is 10 · log10 of the amplitude, half as much as "
               u"IntensityDB.")
};

class UnitConversionFunctionArguments final : public FunctionArguments<IUnitConversionFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_FromUnit(toviUnits* out) override { return Answer(ReadUnit(FromUnit, *this), out); }
  HRESULT get_ToUnit(toviUnits* out) override { return Answer(ReadUnit(ToUnit, *this), out); }

  // A unit is given by its code or by one of its names.
  static toviUnits ReadUnit(const Argument<toviUnits>& unit, const BasicFunctionArguments& arguments) {
    const Variant value = unit.Value(arguments);
    std::int32_t code = 0;
    if (value.vt != VT_BSTR || To(value, code)) return unit(arguments);
    return static_cast<toviUnits>(StringToToviUnits(View(value.bstrVal)));
  }
};

}  // namespace tovi
