// Units of measurement: their codes and names.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

enum toviUnits : std::int32_t {
  toviUnknownUnits = 0,
  toviMillimeters = 1,
  toviMeters = 3,
  toviCentimeters = 4,
  toviDecimeters = 5,
  toviKilometers = 6,
  toviInches = 7,
  toviYards = 8,
  toviMiles = 9,
  toviFeet = 10,
  toviNauticalMiles = 12,
  toviUSSurveyFeet = 13,
  toviUSSurveyMiles = 14,
  toviUSSurveyYards = 15,
  toviChains = 16,
  toviLinks = 17,
  toviMetersPerSecond = 100,
  toviKilometersPerHour = 101,
  toviKnots = 102,
  toviFeetPerSecond = 103,
  toviMilesPerHour = 104,
  toviCelsius = 200,
  toviFahrenheit = 201,
  toviKelvin = 202,
  toviAmplitude = 300,
  toviIntensity = 301,    // the square of the amplitude
  toviAmplitudeDB = 302,  // 10 · log10 of the amplitude, which is half the usual number
  toviIntensityDB = 303,  // 10 · log10 of the intensity
  toviComplex = 304,
  toviRadians = 1000,
  toviDisplacement = 1001,
};

// A unit as files and users write it: "metre", "inch", "km hr-1". Rain in "mm/day" is a length per time; speeds that
// have a code, like "m s-1", use that.
struct StatedUnit {
  std::int32_t code = toviUnknownUnits;
  String perTime;  // as written, "/day" or " day-1"; only for lengths
};
StatedUnit ReadUnit(TextView text);
// False for an empty text, and for words like "none".
bool NamesUnit(TextView text);
// Whether two units have the same dimension and size: "m s**-1" and "m/s", "hPa" and "mbar", "mg/l" and "g m-3", "kg
// m-2" and "mm" of water. An unknown word equals only itself.
bool AreSameUnits(TextView a, TextView b);
// Whether both texts name a unit, and the units differ.
bool NameDifferentUnits(TextView a, TextView b);
// Whether the unit is a rate: "mm/day", "kg m-2 s-1", "W".
bool IsPerTime(TextView unit);
// Returns the size of a unit in another one: 100 for "hPa" in "Pa". 0 if they differ in dimension or zero point.
double SizeInUnit(TextView unit, TextView other);

// Returns only the code; 0 for an unknown name, and for lengths per time that have no code.
std::int32_t StringToToviUnits(TextView name);
// Null for an unknown code.
const char16_t* ToviUnitsToString(std::int32_t unit) noexcept;
// Returns the symbol for files: "m", "K".
const char16_t* SymbolOfUnit(std::int32_t unit) noexcept;
// Converts a name that hosts get, like "Meters", to that symbol; any other text is returned unchanged.
String UnitInFiles(const String& name);

// Returns the size of a length in metres, or of a speed in metres per second; 0 for other units.
double SizeOfUnit(std::int32_t unit) noexcept;
constexpr bool IsLength(std::int32_t unit) { return unit > toviUnknownUnits && unit <= toviLinks; }
constexpr bool IsSpeed(std::int32_t unit) { return unit >= toviMetersPerSecond && unit <= toviMilesPerHour; }
constexpr bool IsTemperature(std::int32_t unit) { return unit >= toviCelsius && unit <= toviKelvin; }
// Returns the first length unit of this size, as exactly as heights need it: all kinds of feet are the same. 0 if there
// is none.
std::int32_t LengthOfSize(double metres) noexcept;

}  // namespace tovi
