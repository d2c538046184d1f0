#include "platform/runtime/Text.h"

#include <charconv>
#include <clocale>
#include <cstdlib>
#include <cstring>
#include <cwctype>
#include <memory>

namespace tovi {

// ---- BSTR

// Eight bytes precede the text. The last four of them are its length in bytes.
BSTR SysAllocStringLen(const char16_t* text, std::size_t length) noexcept {
  if (length > std::numeric_limits<std::uint32_t>::max() / sizeof(char16_t) - 8) return nullptr;
  const auto bytes = static_cast<std::uint32_t>(length * sizeof(char16_t));
  auto* memory = static_cast<char*>(std::malloc(sizeof(std::uint64_t) + bytes + sizeof(char16_t)));
  if (!memory) return nullptr;
  std::memcpy(memory + sizeof(std::uint32_t), &bytes, sizeof bytes);
  auto* characters = reinterpret_cast<char16_t*>(memory + sizeof(std::uint64_t));
  if (text) std::memcpy(characters, text, bytes);
  else std::memset(characters, 0, bytes);
  characters[length] = 0;
  return characters;
}

BSTR SysAllocString(const char16_t* text) noexcept {
  return text ? SysAllocStringLen(text, TextView(text).size()) : nullptr;
}

std::size_t SysStringLen(const char16_t* text) noexcept {
  if (!text) return 0;
  std::uint32_t bytes;
  std::memcpy(&bytes, reinterpret_cast<const char*>(text) - sizeof bytes, sizeof bytes);
  return bytes / sizeof(char16_t);
}

void SysFreeString(BSTR text) noexcept {
  if (text) std::free(reinterpret_cast<char*>(text) - sizeof(std::uint64_t));
}

BString::BString(TextView text) : m_text(SysAllocStringLen(text.data(), text.size())) {
  if (!m_text) throw std::bad_alloc();
}
BString::BString(const BString& other) {
  if (other.m_text) *this = BString(other.Text());
}

HRESULT CopyToOut(TextView text, BSTR* out) noexcept {
  if (!out) return E_POINTER;
  *out = SysAllocStringLen(text.data(), text.size());
  return *out ? S_OK : E_OUTOFMEMORY;
}

// ---- letter case

namespace {

struct CaseTable {
  std::unique_ptr<char16_t[]> upper = std::make_unique<char16_t[]>(0x10000);
  std::unique_ptr<char16_t[]> lower = std::make_unique<char16_t[]>(0x10000);

  CaseTable() {
    const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    const auto map = [&](auto convert, char16_t c) {
      const auto mapped = locale ? convert(static_cast<wint_t>(c), locale) : static_cast<wint_t>(c);
      return mapped < 0x10000 ? static_cast<char16_t>(mapped) : c;
    };
    for (int i = 0; i < 0x10000; ++i) {
      const auto c = static_cast<char16_t>(i);
      upper[i] = map(towupper_l, c);
      lower[i] = map(towlower_l, c);
    }
    if (locale) freelocale(locale);
  }
};

const CaseTable& Cases() {
  static const CaseTable table;
  return table;
}

}  // namespace

char16_t UpperCase(char16_t c) noexcept {
  if (c < 0x80) return c >= u'a' && c <= u'z' ? static_cast<char16_t>(c - 0x20) : c;
  return Cases().upper[c];
}
char16_t LowerCase(char16_t c) noexcept {
  if (c < 0x80) return c >= u'A' && c <= u'Z' ? static_cast<char16_t>(c + 0x20) : c;
  return Cases().lower[c];
}

int CompareNoCase(TextView a, TextView b) noexcept {
  const std::size_t shared = std::min(a.size(), b.size());
  for (std::size_t i = 0; i < shared; ++i) {
    if (a[i] == b[i]) continue;
    if (const int difference = UpperCase(a[i]) - UpperCase(b[i])) return difference;
  }
  return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

String MakeLower(TextView text) {
  String lower(text);
  for (char16_t& c : lower) c = LowerCase(c);
  return lower;
}

std::ptrdiff_t FindNoCase(TextView text, TextView part, std::size_t from) noexcept {
  for (std::size_t i = from; i + part.size() <= text.size(); ++i)
    if (EqualNoCase(text.substr(i, part.size()), part)) return static_cast<std::ptrdiff_t>(i);
  return -1;
}

String ReplaceNoCase(TextView text, TextView from, TextView to) {
  if (from.empty()) return String(text);
  String result;
  std::size_t done = 0;
  for (std::ptrdiff_t at; (at = FindNoCase(text, from, done)) >= 0; done = static_cast<std::size_t>(at) + from.size()) {
    result += text.substr(done, static_cast<std::size_t>(at) - done);
    result += to;
  }
  return result += text.substr(done);
}

TextView Trim(TextView text) noexcept {
  constexpr TextView blanks = u" \t\r\n\v\f";
  const std::size_t first = text.find_first_not_of(blanks);
  if (first == TextView::npos) return {};
  return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

std::vector<String> Split(TextView text, TextView delimiters) {
  std::vector<String> items;
  while (!text.empty()) {
    const std::size_t end = std::min(text.find_first_of(delimiters), text.size());
    if (const TextView item = Trim(text.substr(0, end)); !item.empty()) items.emplace_back(item);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return items;
}

// ---- UTF-8

std::string ToUtf8(TextView text) {
  std::string out;
  out.reserve(text.size());
  for (std::size_t i = 0; i < text.size(); ++i) {
    char32_t c = text[i];
    if (c >= 0xD800 && c < 0xE000) {
      const bool pair = c < 0xDC00 && i + 1 < text.size() && text[i + 1] >= 0xDC00 && text[i + 1] < 0xE000;
      c = pair ? 0x10000 + ((c - 0xD800) << 10) + (text[++i] - 0xDC00) : 0xFFFD;
    }
    if (c < 0x80) {
      out += static_cast<char>(c);
    } else if (c < 0x800) {
      out += static_cast<char>(0xC0 | c >> 6);
      out += static_cast<char>(0x80 | (c & 0x3F));
    } else {
      if (c < 0x10000) {
        out += static_cast<char>(0xE0 | c >> 12);
      } else {
        out += static_cast<char>(0xF0 | c >> 18);
        out += static_cast<char>(0x80 | (c >> 12 & 0x3F));
      }
      out += static_cast<char>(0x80 | (c >> 6 & 0x3F));
      out += static_cast<char>(0x80 | (c & 0x3F));
    }
  }
  return out;
}

String FromUtf8(std::string_view text) {
  String out;
  out.reserve(text.size());
  for (std::size_t i = 0; i < text.size();) {
    const auto lead = static_cast<unsigned char>(text[i++]);
    const int more = lead < 0x80                   ? 0
                     : lead >= 0xC2 && lead < 0xE0 ? 1
                     : lead >= 0xE0 && lead < 0xF0 ? 2
                     : lead >= 0xF0 && lead < 0xF5 ? 3
                                                   : -1;
    char32_t c = more <= 0 ? lead : lead & (0x3F >> more);
    int read = 0;
    while (read < more && i < text.size() && (static_cast<unsigned char>(text[i]) & 0xC0) == 0x80) {
      c = c << 6 | (static_cast<unsigned char>(text[i++]) & 0x3F);
      ++read;
    }
    constexpr char32_t smallest[] = {0, 0x80, 0x800, 0x10000};
    if (more < 0 || read < more || c < smallest[more] || c > 0x10FFFF || (c >= 0xD800 && c < 0xE000)) c = 0xFFFD;
    if (c < 0x10000) {
      out += static_cast<char16_t>(c);
    } else {
      out += static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10));
      out += static_cast<char16_t>(0xDC00 + ((c - 0x10000) & 0x3FF));
    }
  }
  return out;
}

// ---- numbers

constexpr std::size_t longestNumber = 400;  // characters; enough for any double without an exponent

static String Widen(std::string_view ascii) { return String(ascii.begin(), ascii.end()); }

template <class T>
static String RealToText(T value) {
  if (!std::isfinite(value)) return {};
  const T size = std::fabs(value);
  const bool plain = value == 0 || (size >= T(1e-5) && size < T(1e15));
  char buffer[64];
  const auto end =
      std::to_chars(buffer, std::end(buffer), value, plain ? std::chars_format::fixed : std::chars_format::scientific);
  return Widen({buffer, end.ptr});
}

String NumberToText(float value) { return RealToText(value); }
String NumberToText(double value) { return RealToText(value); }
String NumberToText(std::int64_t value) { return Widen(std::to_string(value)); }
String NumberToText(std::uint64_t value) { return Widen(std::to_string(value)); }

bool ParseNumber(TextView text, double& out) noexcept {
  text = Trim(text);
  if (text.size() > longestNumber) return false;
  if (text.starts_with(u'+')) text.remove_prefix(1);
  char narrow[longestNumber + 1];
  for (std::size_t i = 0; i < text.size(); ++i) narrow[i] = text[i] < 0x80 ? static_cast<char>(text[i]) : '?';
  double value = 0;
  const auto [end, error] = std::from_chars(narrow, narrow + text.size(), value);
  if (error != std::errc() || end != narrow + text.size() || !std::isfinite(value)) return false;
  out = value;
  return true;
}

bool ParseReal(TextView text, double& out) noexcept {
  const TextView word = Trim(text);
  const bool isNegative = word.starts_with(u'-'), hasSign = isNegative || word.starts_with(u'+');
  const TextView name = word.substr(hasSign ? 1 : 0);
  if (EqualNoCase(name, u"inf") || EqualNoCase(name, u"infinity")) {
    out = (isNegative ? -1 : 1) * std::numeric_limits<double>::infinity();
    return true;
  }
  if (EqualNoCase(word, u"nan")) {
    out = std::numeric_limits<double>::quiet_NaN();
    return true;
  }
  return ParseNumber(text, out);
}

double ToDouble(TextView text) noexcept {
  text = Trim(text);
  if (text.starts_with(u'+')) text.remove_prefix(1);
  char narrow[longestNumber + 1];
  std::size_t length = 0;
  for (; length < text.size() && length < longestNumber && text[length] < 0x80; ++length)
    narrow[length] = static_cast<char>(text[length]);
  double value = 0;
  const auto [end, error] = std::from_chars(narrow, narrow + length, value);
  const bool digits = std::any_of<const char*>(narrow, end, [](char c) { return c >= '0' && c <= '9'; });
  return error == std::errc() && digits ? value : std::numeric_limits<double>::quiet_NaN();
}

std::int32_t ToLong(TextView text) noexcept {
  text = Trim(text);
  const bool negative = text.starts_with(u'-');
  if (negative || text.starts_with(u'+')) text.remove_prefix(1);
  std::int64_t value = 0;
  for (const char16_t c : text) {
    if (c < u'0' || c > u'9') break;
    value = std::min<std::int64_t>(value * 10 + (c - u'0'), std::int64_t{1} << 40);
  }
  if (negative) value = -value;
  return static_cast<std::int32_t>(std::clamp<std::int64_t>(value, INT32_MIN, INT32_MAX));
}

// ---- formats

namespace detail {
namespace {

struct Directive {
  bool left = false, plus = false, zero = false;
  std::size_t width = 0;
  int precision = -1;
  char16_t conversion = 0;
};

// Reads the directive after a '%' and moves `at` behind it.
Directive ReadDirective(TextView format, std::size_t& at) {
  Directive directive;
  const auto next = [&] { return at < format.size() ? format[at] : char16_t{0}; };
  const auto number = [&] {
    int value = 0;
    for (; next() >= u'0' && next() <= u'9'; ++at) value = std::min(value * 10 + (next() - u'0'), 1000);
    return value;
  };
  for (;; ++at) {
    if (next() == u'-') directive.left = true;
    else if (next() == u'+') directive.plus = true;
    else if (next() == u'0') directive.zero = true;
    else break;
  }
  directive.width = static_cast<std::size_t>(number());
  if (next() == u'.') {
    ++at;
    directive.precision = number();
  }
  while (next() == u'l' || next() == u'h' || next() == u'z') ++at;
  directive.conversion = next();
  if (at < format.size()) ++at;
  return directive;
}

std::string RealText(double value, const Directive& directive) {
  if (std::isnan(value)) return "nan";
  if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
  const int precision = directive.precision < 0 ? 6 : directive.precision;
  const auto form = directive.conversion == u'f'   ? std::chars_format::fixed
                    : directive.conversion == u'e' ? std::chars_format::scientific
                                                   : std::chars_format::general;
  std::string buffer(longestNumber + static_cast<std::size_t>(precision), 0);
  const auto end = std::to_chars(buffer.data(), buffer.data() + buffer.size(), value, form, precision);
  buffer.resize(static_cast<std::size_t>(end.ptr - buffer.data()));
  return buffer;
}

std::string IntegerText(const FormatArgument& argument, const Directive& directive) {
  char buffer[32];
  char* end;
  if (directive.conversion == u'x' || directive.conversion == u'X') {
    end = std::to_chars(buffer, std::end(buffer), static_cast<std::uint64_t>(argument.integer), 16).ptr;
    if (directive.conversion == u'X')
      std::transform(buffer, end, buffer, [](char c) { return c >= 'a' ? static_cast<char>(c - 0x20) : c; });
  } else if (argument.kind == FormatArgument::Unsigned) {
    end = std::to_chars(buffer, std::end(buffer), static_cast<std::uint64_t>(argument.integer)).ptr;
  } else {
    end = std::to_chars(buffer, std::end(buffer), argument.integer).ptr;
  }
  std::string digits(buffer, end);
  const std::size_t sign = digits.starts_with('-') ? 1 : 0;
  while (static_cast<int>(digits.size() - sign) < directive.precision) digits.insert(sign, "0");
  return digits;
}

}  // namespace

String Format(TextView format, const FormatArgument* arguments, std::size_t count) {
  String out;
  std::size_t used = 0;
  for (std::size_t at = 0; at < format.size();) {
    if (format[at] != u'%') {
      out += format[at++];
      continue;
    }
    const Directive directive = ReadDirective(format, ++at);
    if (directive.conversion == u'%') {
      out += u'%';
      continue;
    }
    if (used == count) continue;
    const FormatArgument& argument = arguments[used++];
    String text;
    if (argument.kind == FormatArgument::Text) {
      text = argument.text.substr(
          0, directive.precision < 0 ? TextView::npos : static_cast<std::size_t>(directive.precision));
    } else {
      text = Widen(argument.kind == FormatArgument::Real ? RealText(argument.real, directive)
                                                         : IntegerText(argument, directive));
      if (directive.plus && !text.starts_with(u'-')) text.insert(0, 1, u'+');
    }
    if (text.size() < directive.width) {
      const std::size_t missing = directive.width - text.size();
      const bool zeros = directive.zero && !directive.left && argument.kind != FormatArgument::Text;
      const std::size_t sign = zeros && (text.starts_with(u'-') || text.starts_with(u'+')) ? 1 : 0;
      text.insert(directive.left ? text.size() : sign, missing, zeros ? u'0' : u' ');
    }
    out += text;
  }
  return out;
}

}  // namespace detail
}  // namespace tovi
