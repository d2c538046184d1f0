#include "platform/host/products/SARTexts.h"

#include <charconv>
#include <chrono>

namespace tovi {

using namespace std::chrono;

constexpr sys_days firstDay{year{1858} / 11 / 17};  // on which times are 0, as in modified Julian dates
constexpr std::int64_t microsecondsOfDay = 86400'000'000;

// Reads the decimals of a second, rounded to microseconds.
static bool ReadDecimals(TextView digits, std::int64_t& microseconds) noexcept {
  constexpr std::size_t most = 9;
  if (digits.size() > most) return false;
  std::int64_t billionths = 0;
  for (std::size_t i = 0; i < most; ++i) {
    const char16_t c = i < digits.size() ? digits[i] : u'0';
    if (!IsDigit(c)) return false;
    billionths = billionths * 10 + (c - u'0');
  }
  microseconds = (billionths + 500) / 1000;
  return true;
}

static std::string_view TrimBlanks(std::string_view text) {
  constexpr const char* blanks = " \t\r\n";
  const std::size_t first = text.find_first_not_of(blanks);
  return first == std::string_view::npos ? std::string_view()
                                         : text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

template <class T>
static bool ParseWholeText(std::string_view text, T& out) noexcept {
  text = TrimBlanks(text);
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);  // from_chars accepts no plus
  T value{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) return false;
  out = value;
  return true;
}

bool ParseTime(TextView text, std::int64_t& microseconds) noexcept {
  constexpr TextView shape = u"0000-00-00T00:00:00";
  if (text.ends_with(u'Z')) text.remove_suffix(1);
  if (text.size() < shape.size()) return false;
  for (std::size_t i = 0; i < shape.size(); ++i) {
    const bool fits =
        shape[i] == u'0' ? IsDigit(text[i]) : text[i] == shape[i] || (shape[i] == u'T' && text[i] == u' ');
    if (!fits) return false;
  }
  const auto numberAt = [&](std::size_t place, std::size_t digits) {
    unsigned number = 0;
    for (const char16_t c : text.substr(place, digits)) number = number * 10 + (c - u'0');
    return number;
  };
  const year_month_day date{year{static_cast<int>(numberAt(0, 4))}, month{numberAt(5, 2)}, day{numberAt(8, 2)}};
  const unsigned hour = numberAt(11, 2), minute = numberAt(14, 2), second = numberAt(17, 2);
  if (!date.ok() || hour > 23 || minute > 59 || second > 59) return false;
  std::int64_t fraction = 0;
  const TextView rest = text.substr(shape.size());
  if (!rest.empty() && (rest.front() != u'.' || !ReadDecimals(rest.substr(1), fraction))) return false;
  microseconds = (sys_days(date) - firstDay).count() * microsecondsOfDay +
                 (hour * 3600 + minute * 60 + second) * std::int64_t{1'000'000} + fraction;
  return true;
}

String TimeToText(std::int64_t microseconds) {
  const std::int64_t inDay = (microseconds % microsecondsOfDay + microsecondsOfDay) % microsecondsOfDay;
  const year_month_day date(firstDay + days((microseconds - inDay) / microsecondsOfDay));
  const std::int64_t second = inDay / 1'000'000;
  return FormatString(u"%04d-%02d-%02dT%02d:%02d:%02d.%06d", static_cast<int>(date.year()),
                      static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()), second / 3600,
                      second / 60 % 60, second % 60, inDay % 1'000'000);
}

HRESULT RadarUtil::VariantToTime(const VARIANT& value, double& seconds) noexcept {
  if (std::int64_t microseconds = 0; value.vt == VT_BSTR && ParseTime(View(value.bstrVal), microseconds)) {
    seconds = SecondsOf(microseconds);
    return S_OK;
  }
  double number = 0;
  RETURN_IF_FAILED(VariantToValue(value, number));
  seconds = number * secondsOfDay;
  return S_OK;
}

HRESULT RadarUtil::VariantToValue(const VARIANT& value, double& number) noexcept {
  double found = 0;
  const bool isNumber =
      value.vt == VT_BSTR ? ParseNumber(Trim(View(value.bstrVal)), found) : IsNumeric(value) && To(value, found);
  if (!isNumber || !std::isfinite(found)) return E_INVALIDARG;
  number = found;
  return S_OK;
}

HRESULT RadarUtil::AddDaysToTime(TextView text, double days, String& out) {
  std::int64_t microseconds = 0;
  const double moved = std::round(days * static_cast<double>(microsecondsOfDay));
  constexpr double most = 1e17;  // three thousand years
  if (!ParseTime(text, microseconds) || !(std::abs(moved) < most)) return E_INVALIDARG;
  out = TimeToText(microseconds + static_cast<std::int64_t>(moved));
  return S_OK;
}

std::string SARUtilString::ToString(TextView text) { return ToUtf8(text); }
std::string SARUtilString::ToString(std::int64_t value) { return std::to_string(value); }
std::string SARUtilString::ToString(double value, bool isScientific, int decimals) {
  char text[400];  // the largest numbers have 309 digits
  const auto format = isScientific ? std::chars_format::scientific : std::chars_format::fixed;
  const auto [end, error] = std::to_chars(text, text + sizeof text, value, format, std::clamp(decimals, 0, 60));
  return error == std::errc() ? std::string(text, end) : std::string();
}

bool SARUtilString::ToDouble(std::string_view text, double& out) noexcept {
  double value = 0;
  if (!ParseWholeText(text, value) || !std::isfinite(value)) return false;
  out = value;
  return true;
}
bool SARUtilString::ToInt64(std::string_view text, std::int64_t& out) noexcept { return ParseWholeText(text, out); }

bool SARUtilString::Tokenize(std::string_view delimiters, std::string_view text,
                             std::vector<std::string_view>& tokens) {
  tokens.clear();
  for (std::size_t end = 0;;) {
    const std::size_t begin = text.find_first_not_of(delimiters, end);
    if (begin == std::string_view::npos) return !tokens.empty();
    end = std::min(text.find_first_of(delimiters, begin), text.size());
    tokens.push_back(text.substr(begin, end - begin));
  }
}

std::vector<double> SplitNumbers(std::string_view text) {
  std::vector<std::string_view> tokens;
  std::vector<double> numbers;
  SARUtilString::Tokenize(" \t\r\n", text, tokens);
  for (const std::string_view token : tokens)
    if (!SARUtilString::ToDouble(token, numbers.emplace_back())) return {};
  return numbers;
}

const char16_t* RadarUtil::CalibrationToString(std::int32_t calibration) {
  switch (calibration) {
    case toviBetaNought: return u"Beta nought";
    case toviSigmaNought: return u"Sigma nought";
    case toviGammaNought: return u"Gamma nought";
    default: return nullptr;
  }
}

}  // namespace tovi
