/*
 * Converts, copies, compares and releases VARIANT values, including arrays, and translates dates
 * to and from calendar fields and text. Conversions between numbers read the source through
 * VisitNumber and write the target through FromNumber; text is parsed to a number or date first.
 * Copies are deep except for arrays marked VT_BYREF, which share their data. VariantCopy and
 * VariantChangeType build the complete result before they clear the target, so a reported failure
 * leaves the target as it was.
 */
#include "platform/runtime/Variant.h"

#include <charconv>
#include <chrono>
#include <cstdlib>

namespace tovi {
static bool IsArray(const VARIANT& value) { return value.vt & VT_ARRAY; }

// Calls `use` with the number in a value; returns false if its type is not numeric.
template <class Use>
static bool VisitNumber(const VARIANT& value, Use&& use) {
  // The type must match exactly, so an array of numbers is not a number: its VT_ARRAY bit leads to
  // the default case.
  switch (value.vt) {
    case VT_I1: use(value.cVal); return true;
    case VT_UI1: use(value.bVal); return true;
    case VT_I2: use(value.iVal); return true;
    case VT_UI2: use(value.uiVal); return true;
    case VT_I4:
    case VT_INT: use(value.lVal); return true;
    case VT_UI4:
    case VT_UINT: use(value.ulVal); return true;
    case VT_I8: use(value.llVal); return true;
    case VT_UI8: use(value.ullVal); return true;
    case VT_R4: use(value.fltVal); return true;
    case VT_R8:
    case VT_DATE: use(value.dblVal); return true;
    // True is stored as -1, so it also becomes -1 when converted to a signed integer or a double.
    case VT_BOOL: use(value.boolVal); return true;
    default: return false;
  }
}

// Returns the nearest integer of type T; halves are rounded to even.
template <class T, class N>
static HRESULT ToInteger(N number, T& out) {
  if constexpr (std::is_floating_point_v<N>) {
    if (std::isnan(number)) return DISP_E_TYPEMISMATCH;
    // In the default rounding mode, 126.5 becomes 126 and 127.5 becomes 128, which is already too
    // large for a signed byte.
    const double nearest = std::nearbyint(static_cast<double>(number));
    constexpr double low = static_cast<double>(std::numeric_limits<T>::min());
    // The limit is exclusive because the maximum of a 64-bit type has no exact double, while
    // maximum + 1 is a power of two. For an unsigned byte it is 2 * (127 + 1) = 256. Halving first
    // keeps the integer addition from overflowing.
    constexpr double end = std::is_signed_v<T> ? -low : 2.0 * (std::numeric_limits<T>::max() / 2 + 1);  // maximum + 1
    if (nearest < low || nearest >= end) return DISP_E_OVERFLOW;
    out = static_cast<T>(nearest);
  } else {
    // Compares by mathematical value, so -1 is refused for an unsigned type instead of wrapping to
    // its maximum.
    if (!std::in_range<T>(number)) return DISP_E_OVERFLOW;
    out = static_cast<T>(number);
  }
  return S_OK;
}

// Writes only the value field that belongs to `kind`; the caller sets the type.
template <class N>
static HRESULT FromNumber(N number, VARTYPE kind, VARIANT& out) {
  switch (kind) {
    case VT_I1: return ToInteger(number, out.cVal);
    case VT_UI1: return ToInteger(number, out.bVal);
    case VT_I2: return ToInteger(number, out.iVal);
    case VT_UI2: return ToInteger(number, out.uiVal);
    case VT_I4:
    case VT_INT: return ToInteger(number, out.lVal);
    case VT_UI4:
    case VT_UINT: return ToInteger(number, out.ulVal);
    case VT_I8: return ToInteger(number, out.llVal);
    case VT_UI8: return ToInteger(number, out.ullVal);
    case VT_R4:
      // A finite number beyond the float range is an overflow, but infinity and NaN are passed on.
      if (std::fabs(static_cast<double>(number)) > std::numeric_limits<float>::max() &&
          !std::isinf(static_cast<double>(number)))
        return DISP_E_OVERFLOW;
      out.fltVal = static_cast<float>(number);
      return S_OK;
    case VT_R8:
    case VT_DATE: out.dblVal = static_cast<double>(number); return S_OK;
    // Nothing is rounded here, so 0.25 becomes true although it would become the integer 0.
    case VT_BOOL: out.boolVal = ToVariantBool(number != 0); return S_OK;
    default: return DISP_E_TYPEMISMATCH;
  }
}

static HRESULT ToText(const VARIANT& from, String& out) {
  // This must come before VisitNumber, which accepts a date too and would give its day number as
  // text.
  if (from.vt == VT_DATE) {
    out = DateToText(from.date);
    return S_OK;
  }
  const bool isNumber = VisitNumber(from, [&](auto value) {
    if constexpr (std::is_floating_point_v<decltype(value)>) {
      out = NumberToText(value);
    } else if constexpr (std::is_signed_v<decltype(value)>) {
      out = NumberToText(static_cast<std::int64_t>(value));
    } else {
      out = NumberToText(static_cast<std::uint64_t>(value));
    }
  });
  return isNumber && !out.empty() ? S_OK : DISP_E_TYPEMISMATCH;
}

// Parses an integer. A conversion through double would change numbers above 2^53.
template <class T>
static bool ParseWhole(TextView text, T& out) {
  // The longest 64-bit integers have 20 characters with their sign. Longer text is refused before
  // it could overrun the buffer.
  char digits[24];
  text = Trim(text);
  if (text.size() > sizeof(digits)) return false;
  // A plain cast could turn other characters into digits: U+0131 would become 0x31, the digit 1.
  // The question mark makes the parser stop instead.
  std::transform(text.begin(), text.end(), digits, [](char16_t c) { return c < 0x80 ? static_cast<char>(c) : '?'; });
  const auto [end, error] = std::from_chars(digits, digits + text.size(), out);
  // The whole text must be used. "12.5" stops at the point and fails, but `out` may already be 12,
  // so callers must not use it after false.
  return error == std::errc() && end == digits + text.size();
}

static HRESULT FromText(TextView text, VARTYPE kind, VARIANT& out) {
  // Both words are tested before numbers; any other text becomes a boolean by way of its numeric
  // value.
  if (kind == VT_BOOL && (EqualNoCase(Trim(text), u"true") || EqualNoCase(Trim(text), u"false"))) {
    out.boolVal = ToVariantBool(EqualNoCase(Trim(text), u"true"));
    return S_OK;
  }
  // Text that is not a plain integer, such as "12.5", goes on to the conversion through double
  // below.
  if (kind == VT_I8 && ParseWhole(text, out.llVal)) return S_OK;
  if (kind == VT_UI8 && ParseWhole(text, out.ullVal)) return S_OK;
  double number = 0;
  // Text that is no date may still be a number, which is then taken as the day count.
  if (kind == VT_DATE && ParseDate(text, number)) {
    out.date = number;
    return S_OK;
  }
  return ParseNumber(text, number) ? FromNumber(number, kind, out) : DISP_E_TYPEMISMATCH;
}

HRESULT VariantClear(VARIANT* value) noexcept {
  // The array test comes first because the type of an array also contains its element type.
  // Resetting the value afterwards makes a second call harmless.
  if (IsArray(*value)) SafeArrayDestroy(value->parray);
  else if (value->vt == VT_BSTR) SysFreeString(value->bstrVal);
  else if (value->vt == VT_UNKNOWN && value->punkVal) value->punkVal->Release();
  *value = VARIANT();
  return S_OK;
}

HRESULT VariantCopy(VARIANT* to, const VARIANT& from) noexcept {
  if (to == &from) return S_OK;
  // For now this is a bitwise copy that shares pointers with `from`. The branches below replace
  // them or add a reference, and plain numbers need no more work.
  VARIANT copy = from;
  if (IsArray(from)) {
    // The borrowed array has its own descriptor but points to the same elements, so they must
    // outlive the copy. It has one dimension, whatever the source had.
    copy.parray = from.vt & VT_BYREF ? SafeArrayBorrow(from.parray->kind, from.parray->Count(), from.parray->data)
                                     : SafeArrayCopy(from.parray);
    if (from.parray && !copy.parray) return E_OUTOFMEMORY;
  } else if (from.vt == VT_BSTR && from.bstrVal) {
    // The length is passed explicitly, so zero characters inside the text are copied too.
    copy.bstrVal = SysAllocStringLen(from.bstrVal, SysStringLen(from.bstrVal));
    if (!copy.bstrVal) return E_OUTOFMEMORY;
  } else if (from.vt == VT_UNKNOWN && from.punkVal) {
    from.punkVal->AddRef();
  }
  // The target is cleared only now, because `from` may lie inside the array that it owns.
  VariantClear(to);
  *to = copy;
  return S_OK;
}

HRESULT VariantChangeType(VARIANT* to, const VARIANT& from, VARTYPE kind) noexcept {
  return Guard([&]() -> HRESULT {
    if (from.vt == kind) return VariantCopy(to, from);
    VARIANT converted;
    converted.vt = kind;
    // An empty value converts to an empty text, to zero, to false or to the date 0.
    if (from.vt == VT_EMPTY) {
      if (kind == VT_BSTR) converted.bstrVal = BString(u"").Detach();
      else RETURN_IF_FAILED(FromNumber(0, kind, converted));
    } else if (kind == VT_BSTR) {
      String text;
      RETURN_IF_FAILED(ToText(from, text));
      converted.bstrVal = BString(text).Detach();
    } else if (from.vt == VT_BSTR) {
      RETURN_IF_FAILED(FromText(View(from.bstrVal), kind, converted));
    } else {
      // This result remains if VisitNumber finds no number, for example in an object or an array.
      HRESULT result = DISP_E_TYPEMISMATCH;
      VisitNumber(from, [&](auto number) { result = FromNumber(number, kind, converted); });
      RETURN_IF_FAILED(result);
    }
    // `from` may be the same variable as `to`, so it must not be cleared before the conversion has
    // read it. The target then takes over the converted text without another copy.
    VariantClear(to);
    *to = converted;
    return S_OK;
  });
}

Variant::Variant(const VARIANT& other) {
  // A constructor has no result to return, so a failed copy becomes an exception.
  if (const HRESULT result = VariantCopy(this, other); Failed(result)) throw ResultError(result);
}
Variant::Variant(TextView text) {
  bstrVal = BString(text).Detach();
  vt = VT_BSTR;
}

bool IsNumeric(const VARIANT& value) noexcept {
  // A date is excluded although VisitNumber would read it. Therefore IsEqual does not treat a date
  // and a number as equal, and PlainNumbers leaves dates out.
  return value.vt != VT_DATE && VisitNumber(value, [](auto) {});
}
bool IsInteger(const VARIANT& value) noexcept {
  return IsNumeric(value) && value.vt != VT_R4 && value.vt != VT_R8 && value.vt != VT_BOOL;
}

template <class T>
bool To(const VARIANT& value, T& out) {
  // Any type not named here is treated as text, so a new numeric type needs its own entry.
  constexpr VARTYPE kind = std::is_same_v<T, bool>           ? VT_BOOL
                           : std::is_same_v<T, std::int16_t> ? VT_I2
                           : std::is_same_v<T, std::int32_t> ? VT_I4
                           : std::is_same_v<T, std::int64_t> ? VT_I8
                           : std::is_same_v<T, double>       ? VT_R8
                                                             : VT_BSTR;
  if constexpr (kind == VT_R8) {  // the common case, without a temporary
    // This path also takes dates, as their day number. Text and empty values continue below.
    if (VisitNumber(value, [&](auto number) { out = static_cast<double>(number); })) return true;
  }
  VARIANT converted;
  if (Failed(VariantChangeType(&converted, value, kind))) return false;
  if constexpr (kind == VT_BOOL) out = converted.boolVal != 0;
  else if constexpr (kind == VT_I2) out = converted.iVal;
  else if constexpr (kind == VT_I4) out = converted.lVal;
  else if constexpr (kind == VT_I8) out = converted.llVal;
  else if constexpr (kind == VT_R8) out = converted.dblVal;
  else {
    // The text is copied before the BSTR behind the view is freed. The other kinds own no memory
    // and need no clearing.
    out = View(converted.bstrVal);
    VariantClear(&converted);
  }
  return true;
}
// The body of To is only in this source file, so callers elsewhere can link just the types
// instantiated here.
template bool To(const VARIANT&, bool&);
template bool To(const VARIANT&, std::int16_t&);
template bool To(const VARIANT&, std::int32_t&);
template bool To(const VARIANT&, std::int64_t&);
template bool To(const VARIANT&, double&);
template bool To(const VARIANT&, String&);

bool IsEqual(const VARIANT& a, const VARIANT& b, bool ignoreCase) noexcept {
  // Numbers are compared across types: the integer 1 equals the double 1.0, and true equals -1.
  if (IsNumeric(a) && IsNumeric(b)) {
    double x = 0, y = 0;
    VisitNumber(a, [&](auto number) { x = static_cast<double>(number); });
    VisitNumber(b, [&](auto number) { y = static_cast<double>(number); });
    // Two NaN values count as equal here, unlike with the operator ==, so that a number always
    // equals itself.
    return x == y || (x != x && y != y);
  }
  if (a.vt != b.vt) return false;
  if (IsArray(a)) {
    // A null array equals only another null array, not one with zero elements.
    if (!a.parray || !b.parray) return a.parray == b.parray;
    const std::size_t count = a.parray->Count();
    if (a.parray->kind != b.parray->kind || count != b.parray->Count()) return false;
    // ArrayElement wraps each element as a variant, so nested arrays and texts are compared by the
    // same rules.
    for (std::size_t i = 0; i < count; ++i)
      if (!IsEqual(ArrayElement(a, i), ArrayElement(b, i), ignoreCase)) return false;
    return true;
  }
  switch (a.vt) {
    case VT_BSTR:
      return ignoreCase ? EqualNoCase(View(a.bstrVal), View(b.bstrVal)) : View(a.bstrVal) == View(b.bstrVal);
    case VT_UNKNOWN: return IsSameObject(a.punkVal, b.punkVal);
    case VT_DATE: return a.date == b.date;
    // A type without a case here, such as VT_EMPTY, is equal as soon as the types match.
    default: return true;
  }
}

bool operator==(const Variant& a, const Variant& b) noexcept { return IsEqual(a, b); }

// ---- arrays

std::size_t SAFEARRAY::Count() const noexcept {
  // Bounds of 2 and 3 give 6 elements, and a single bound of zero makes the whole array empty.
  std::size_t count = 1;
  for (const SAFEARRAYBOUND& bound : bounds) count *= bound.cElements;
  return count;
}

std::size_t ElementSize(VARTYPE kind) noexcept {
  switch (kind) {
    case VT_I1:
    case VT_UI1: return 1;
    case VT_I2:
    case VT_UI2:
    case VT_BOOL: return 2;
    case VT_I4:
    case VT_UI4:
    case VT_INT:
    case VT_UINT:
    case VT_R4: return 4;
    case VT_I8:
    case VT_UI8:
    case VT_R8:
    case VT_DATE:
    case VT_BSTR:
    case VT_UNKNOWN: return 8;
    case VT_VARIANT: return sizeof(VARIANT);
    // Zero marks a kind that cannot be an array element; SafeArrayCreate refuses it.
    default: return 0;
  }
}

SAFEARRAY* SafeArrayCreate(VARTYPE kind, std::span<const SAFEARRAYBOUND> bounds) noexcept {
  const std::size_t size = ElementSize(kind);
  if (size == 0 || bounds.empty()) return nullptr;
  try {
    auto* array = new SAFEARRAY{kind, /*ownsMemory=*/true, {bounds.begin(), bounds.end()}, nullptr};
    // Zeroed memory makes texts and objects null and variants empty, so the array can be destroyed
    // or filled at any time. At least one element is requested because calloc may return null for
    // zero, which would look like a failure.
    array->data = std::calloc(std::max<std::size_t>(array->Count(), 1), size);
    if (array->data) return array;
    delete array;
  } catch (const std::bad_alloc&) {}
  return nullptr;
}
SAFEARRAY* SafeArrayCreateVector(VARTYPE kind, std::int32_t lower, std::size_t count) noexcept {
  // A bound holds 32 bits, so a larger count would be cut off.
  if (count > std::numeric_limits<std::uint32_t>::max()) return nullptr;
  const SAFEARRAYBOUND bound{static_cast<std::uint32_t>(count), lower};
  return SafeArrayCreate(kind, {&bound, 1});
}
SAFEARRAY* SafeArrayBorrow(VARTYPE kind, std::size_t count, void* data) noexcept {
  try {
    // Without ownership, SafeArrayDestroy deletes the descriptor and leaves the elements alone.
    // The caller must keep `data` alive for as long as the array is used.
    return new SAFEARRAY{kind, /*ownsMemory=*/false, {{static_cast<std::uint32_t>(count), 0}}, data};
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

SAFEARRAY* SafeArrayCopy(const SAFEARRAY* array) noexcept {
  if (!array) return nullptr;
  // The copy owns its elements even if the source only borrows them, and it keeps all dimensions
  // and lower bounds.
  SAFEARRAY* copy = SafeArrayCreate(array->kind, array->bounds);
  if (!copy) return nullptr;
  const std::size_t count = array->Count();
  if (array->kind == VT_VARIANT) {
    for (std::size_t i = 0; i < count; ++i)
      VariantCopy(static_cast<VARIANT*>(copy->data) + i, static_cast<const VARIANT*>(array->data)[i]);
    return copy;
  }
  // After this step, texts and objects are still shared with the source. The loop gives each text
  // its own memory and each object one more reference, which SafeArrayDestroy later releases.
  std::memcpy(copy->data, array->data, count * ElementSize(array->kind));
  for (std::size_t i = 0; i < count; ++i) {
    if (array->kind == VT_BSTR) {
      BSTR& text = static_cast<BSTR*>(copy->data)[i];
      if (text) text = SysAllocStringLen(text, SysStringLen(text));
    } else if (array->kind == VT_UNKNOWN) {
      if (IUnknown* object = static_cast<IUnknown**>(copy->data)[i]) object->AddRef();
    }
  }
  return copy;
}

void SafeArrayDestroy(SAFEARRAY* array) noexcept {
  if (!array) return;
  if (array->ownsMemory) {
    const std::size_t count = array->Count();
    for (std::size_t i = 0; i < count; ++i) {
      // The elements must be released before their memory is freed. For plain numbers the loop
      // ends at the first element, as there is nothing to release.
      if (array->kind == VT_BSTR) SysFreeString(static_cast<BSTR*>(array->data)[i]);
      else if (array->kind == VT_VARIANT) VariantClear(static_cast<VARIANT*>(array->data) + i);
      else if (array->kind != VT_UNKNOWN) break;
      else if (IUnknown* object = static_cast<IUnknown**>(array->data)[i]) object->Release();
    }
    std::free(array->data);
  }
  delete array;
}

Variant MakeArray(VARTYPE kind, std::size_t count) {
  Variant value;
  // The type is set only after the allocation succeeded, so on failure the exception leaves behind
  // a value that is still empty.
  value.parray = SafeArrayCreateVector(kind, /*lower=*/0, count);
  if (!value.parray) throw std::bad_alloc();
  value.vt = VT_ARRAY | kind;
  return value;
}
Variant MakeArray(std::span<const double> values) {
  Variant value = MakeArray(VT_R8, values.size());
  std::copy(values.begin(), values.end(), static_cast<double*>(value.parray->data));
  return value;
}

// Accepts an array or a single number. Elements that are not numeric are skipped, so {1, "a", 3}
// gives {1, 3} and positions may shift. Other values give an empty list.
std::vector<double> PlainNumbers(const VARIANT& value) {
  std::vector<double> numbers;
  const std::size_t count = value.vt & VT_ARRAY && value.parray ? value.parray->Count() : 0;
  for (std::size_t i = 0; i < count; ++i)
    if (const Variant element = ArrayElement(value, i); IsNumeric(element)) numbers.push_back(To<double>(element));
  if (IsNumeric(value)) numbers.push_back(To<double>(value));
  return numbers;
}

Variant ArrayElement(const VARIANT& array, std::size_t index) {
  // The index counts elements in memory order across all dimensions. Beyond the end, the result is
  // an empty value.
  if (!IsArray(array) || !array.parray || index >= array.parray->Count()) return {};
  const VARTYPE kind = array.parray->kind;
  const std::size_t size = ElementSize(kind);
  const char* element = static_cast<const char*>(array.parray->data) + index * size;
  // This is a bitwise view that owns nothing; the Variant returned at the end makes its own copy
  // of a text, object or array.
  VARIANT value;
  if (kind == VT_VARIANT) {
    std::memcpy(&value, element, size);
  } else {
    value.vt = kind;
    // The value fields share their storage, so the bytes land in the field that `kind` selects.
    std::memcpy(&value.llVal, element, size);
  }
  return Variant(value);
}

// ---- dates

constexpr std::int64_t dayZero = -25569;  // 1899-12-30 in days of std::chrono

// Returns days since 1899-12-30, and seconds since midnight, rounded.
static void SplitDate(double date, std::int64_t& day, std::int64_t& second) {
  // The fraction counts forward from midnight even for negative dates: -1.25 is day -1 at 06:00,
  // not 18:00 of the day before.
  const double whole = std::trunc(date);
  day = static_cast<std::int64_t>(whole);
  second = static_cast<std::int64_t>(std::floor(std::fabs(date - whole) * 86400 + 0.5));
  // Rounding can reach midnight: 2.999999 gives 86400 seconds, which becomes day 3 at 00:00:00.
  if (second >= 86400) {
    second -= 86400;
    ++day;
  }
}

static double JoinDate(std::int64_t day, double dayFraction) {
  // This is the inverse of SplitDate: day -1 with the fraction 0.25 gives -1.25, not -0.75.
  return day >= 0 ? static_cast<double>(day) + dayFraction : static_cast<double>(day) - dayFraction;
}

bool DateToFields(double date, DateFields& out) noexcept {
  // Written as a negation so that NaN is refused too. The range also keeps the later casts to
  // integers valid.
  if (!(date > earliestDate && date < latestDate)) return false;
  std::int64_t day, second;
  SplitDate(date, day, second);
  const std::chrono::sys_days days{std::chrono::days(day + dayZero)};
  const std::chrono::year_month_day civil(days);
  // The order must match DateFields, where the weekday (0 is Sunday) stands between month and day.
  // For example, 45296 seconds are 12:34:56.
  out = {static_cast<int>(civil.year()),
         static_cast<int>(static_cast<unsigned>(civil.month())),
         static_cast<int>(std::chrono::weekday(days).c_encoding()),
         static_cast<int>(static_cast<unsigned>(civil.day())),
         static_cast<int>(second / 3600),
         static_cast<int>(second / 60 % 60),
         static_cast<int>(second % 60)};
  return true;
}

double FieldsToDate(const DateFields& fields) noexcept {
  const std::chrono::year_month_day civil{std::chrono::year(fields.year),
                                          std::chrono::month(static_cast<unsigned>(fields.month)),
                                          std::chrono::day(static_cast<unsigned>(fields.day))};
  // Subtracting the negative constant moves the start from 1970 back to 1899: 1970-01-01 is day
  // 25569, and 06:00 on that day gives 25569.25. The weekday is not read.
  const std::int64_t day = std::chrono::sys_days(civil).time_since_epoch().count() - dayZero;
  return JoinDate(day, (fields.hour * 3600 + fields.minute * 60 + fields.second) / 86400.0);
}

String DateToText(double date) {
  DateFields f;
  // A date outside the range still gives visible text, so ToText succeeds for it.
  if (!DateToFields(date, f)) return u"<?>";
  String text = FormatString(u"%04d-%02d-%02d", f.year, f.month, f.day);
  // The time is left out at exactly midnight, so a plain date stays short.
  if (f.hour || f.minute || f.second) text += FormatString(u" %02d:%02d:%02d", f.hour, f.minute, f.second);
  return text;
}

bool ParseDate(TextView text, double& out) noexcept {
  text = Trim(text);
  // Reads at most this many digits and removes them from the text; false if there is none.
  const auto number = [&](std::size_t most, int& value) {
    std::size_t digits = 0;
    value = 0;
    for (; digits < std::min(most, text.size()) && text[digits] >= u'0' && text[digits] <= u'9'; ++digits)
      value = value * 10 + (text[digits] - u'0');
    text.remove_prefix(digits);
    return digits > 0;
  };
  // Removes one character if it is among the given ones, otherwise leaves the text unchanged.
  const auto skip = [&](TextView any) {
    if (text.empty() || any.find(text[0]) == TextView::npos) return false;
    text.remove_prefix(1);
    return true;
  };
  int year, month, day;
  // With points, this first number may be the day; the swap below corrects that.
  if (!number(4, year)) return false;
  const bool hasPoints = skip(u".");  // as in "31.12.2020"
  if ((!hasPoints && !skip(u"-/")) || !number(2, month) || !skip(hasPoints ? u"." : u"-/")) return false;
  if (!number(hasPoints ? 4 : 2, day)) return false;
  // "31.12.2020" is first read as year 31 and day 2020, then swapped. "2020.12.31" already has the
  // right order.
  if (hasPoints && day > 31) std::swap(day, year);
  if (hasPoints && year < 1000) return false;  // "1.2.3" is a chapter number
  const std::chrono::year_month_day civil{std::chrono::year(year), std::chrono::month(static_cast<unsigned>(month)),
                                          std::chrono::day(static_cast<unsigned>(day))};
  // Refuses days that do not exist, such as 2021-02-30.
  if (!civil.ok()) return false;
  double seconds = 0;
  if (skip(u"T ")) {
    int hour, minute, second = 0;
    // Hour 24 is accepted, and so is second 60 below; what exceeds the day is carried over at the
    // end.
    if (!number(2, hour) || !skip(u":") || !number(2, minute) || hour > 24 || minute > 59) return false;
    if (skip(u":") && (!number(2, second) || second > 60)) return false;
    seconds = hour * 3600 + minute * 60 + second;
    if (skip(u".")) {
      double unit = 0.1;
      // Each further digit counts a tenth of the one before: ".25" adds 0.2 and 0.05 seconds.
      for (int digit; number(1, digit); unit /= 10) seconds += digit * unit;
    }
    if (!skip(u"Z") && !text.empty()) {
      // A zone ahead of UTC is subtracted: 01:00+02:00 gives 3600 - 7200 = -3600 seconds.
      const int sign = text[0] == u'-' ? 1 : -1;  // the time is converted to UTC
      int zoneHour, zoneMinute = 0;
      if (!skip(u"+-") || !number(2, zoneHour)) return false;
      // The colon and the minutes are optional, so "+02:00", "+0200" and "+02" mean the same.
      skip(u":");
      if (!text.empty() && !number(2, zoneMinute)) return false;
      seconds += sign * (zoneHour * 3600 + zoneMinute * 60);
    }
  }
  if (!text.empty()) return false;
  // Rounding down also works for negative times: -3600 seconds give -1 day and the fraction
  // 0.9583, which is 23:00 on the day before. JoinDate needs such a fraction from 0 up to 1.
  const double extraDays = std::floor(seconds / 86400);
  const std::int64_t days = std::chrono::sys_days(civil).time_since_epoch().count() - dayZero;
  // `out` is written only here, so it stays unchanged for text that is refused.
  out = JoinDate(days + static_cast<std::int64_t>(extraDays), seconds / 86400 - extraDays);
  return true;
}

double NowUtc() noexcept {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  // The double keeps fractions of a millisecond that an integer duration would cut off.
  return DateFromMilliseconds(std::chrono::duration<double, std::milli>(now).count());
}

}  // namespace tovi
