// Times, numbers and constants in radar products. A time is UTC, written as "2018-04-16T05:45:31.123456". It is counted
// from 1858-11-17, day 0 of the Modified Julian Date: in seconds for comparisons, and in whole microseconds for
// calculations.
#pragma once

#include "platform/runtime/Variant.h"

namespace tovi {

// Accepts a blank instead of the T, a Z at the end, and up to nine decimals. For any other text, returns false and does
// not change `microseconds`.
bool ParseTime(TextView text, std::int64_t& microseconds) noexcept;
String TimeToText(std::int64_t microseconds);
// Returns the numbers in a text, which are separated by blanks; empty if one of them is invalid.
std::vector<double> SplitNumbers(std::string_view text);
constexpr double SecondsOf(std::int64_t microseconds) { return static_cast<double>(microseconds) / 1e6; }

enum toviRadarCalibration : std::int32_t {
  toviBetaNought = 0,
  toviSigmaNought = 1,
  toviGammaNought = 2,
  toviNoCalibration = 3
};

inline constexpr double speedOfLight = 299792458;  // metres a second

namespace SARSysCnst {
// The only sensor model: a pixel stands for the distance of a point, and for the time at which the satellite passed it.
inline constexpr const char16_t* SAR_SENSOR_MODEL_RGZERO = u"RGZERO";
inline constexpr const char16_t* KEY_SWATH_CODE = u"SwathCode";        // the name of a parameter for hosts
inline constexpr const char16_t* KEY_DEFAULT_SWATH_CODE = u"DEFAULT";  // its value if the swath is unknown
inline constexpr const char16_t* STR_INCIDENCE_ANGLE = u"incidence_angle";
inline constexpr const char16_t* STR_DEGREES = u"deg";
inline constexpr double DOUBLE_NAN = std::numeric_limits<double>::quiet_NaN();
}  // namespace SARSysCnst

namespace RadarUtil {

constexpr double secondsOfDay = 86400;

// Converts the text of a time, or a number of days, which may also be a text. E_INVALIDARG for anything else.
HRESULT VariantToTime(const VARIANT& value, double& seconds) noexcept;
HRESULT VariantToValue(const VARIANT& value, double& number) noexcept;  // a number or its text
HRESULT AddDaysToTime(TextView text, double days, String& out);         // E_INVALIDARG when the text is no time
const char16_t* CalibrationToString(std::int32_t calibration);          // toviRadarCalibration; null for none

}  // namespace RadarUtil

// Lists of numbers are UTF-8 texts.
namespace SARUtilString {

std::string ToString(TextView text);
std::string ToString(std::int64_t value);
std::string ToString(double value, bool isScientific, int decimals);
// Returns whether the whole text, except for blanks around it, is a finite number, or an integer in range.
bool ToDouble(std::string_view text, double& out) noexcept;
bool ToInt64(std::string_view text, std::int64_t& out) noexcept;
// Returns the parts of the text that are not empty; false if there are none.
bool Tokenize(std::string_view delimiters, std::string_view text, std::vector<std::string_view>& tokens);

}  // namespace SARUtilString

namespace SARUtil {
constexpr bool IsValidNumberOfLines(std::int64_t count) { return count >= 1; }
constexpr bool IsValidNumberOfSamples(std::int64_t count) { return count >= 1; }
}  // namespace SARUtil

}  // namespace tovi
