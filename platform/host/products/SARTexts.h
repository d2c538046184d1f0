// Times, numbers and constants as radar products have them. A time is UTC, written "2018-04-16T05:45:31.123456". It is
// counted from 1858-11-17, day 0 of the Modified Julian Date: in seconds where it is compared, in whole microseconds
// where it is moved.
#pragma once

#include "platform/runtime/Variant.h"

namespace tovi {

// A blank may stand for the T, a Z behind, and there are up to nine decimals. False, and `out` untouched, for any other
// text.
bool ParseTime(TextView text, std::int64_t& microseconds) noexcept;
String TimeToText(std::int64_t microseconds);
// Those of a text with blanks between them; none where one is damaged.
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
inline constexpr const char16_t* SAR_SENSOR_MODEL_RGZERO = u"RGZERO";
inline constexpr const char16_t* KEY_SWATH_CODE = u"SwathCode";
inline constexpr const char16_t* KEY_DEFAULT_SWATH_CODE = u"DEFAULT";
inline constexpr const char16_t* STR_INCIDENCE_ANGLE = u"incidence_angle";
inline constexpr const char16_t* STR_DEGREES = u"deg";
inline constexpr double DOUBLE_NAN = std::numeric_limits<double>::quiet_NaN();
}  // namespace SARSysCnst

namespace RadarUtil {

constexpr double secondsOfDay = 86400;

// Seconds from a time's text, or from a number of days, which may be a text too. E_INVALIDARG for anything else.
HRESULT VariantToTime(const VARIANT& value, double& seconds) noexcept;
HRESULT VariantToValue(const VARIANT& value, double& number) noexcept;  // a number or its text
HRESULT AddDaysToTime(TextView text, double days, String& out);         // E_INVALIDARG when the text is no time
const char16_t* CalibrationToString(std::int32_t calibration);          // toviRadarCalibration; null for none

}  // namespace RadarUtil

// Texts inside lists of numbers are UTF-8.
namespace SARUtilString {

std::string ToString(TextView text);
std::string ToString(std::int64_t value);
std::string ToString(double value, bool isScientific, int decimals);
// True when the whole text, blanks around it aside, is a finite number, or an integer in range.
bool ToDouble(std::string_view text, double& out) noexcept;
bool ToInt64(std::string_view text, std::int64_t& out) noexcept;
// The parts of the text that are not empty; false when there are none.
bool Tokenize(std::string_view delimiters, std::string_view text, std::vector<std::string_view>& tokens);

}  // namespace SARUtilString

namespace SARUtil {
constexpr bool IsValidNumberOfLines(std::int64_t count) { return count >= 1; }
constexpr bool IsValidNumberOfSamples(std::int64_t count) { return count >= 1; }
}  // namespace SARUtil

}  // namespace tovi
