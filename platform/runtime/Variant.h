// VARIANT: a value of any type, as in arguments, properties and fields. The class Variant owns its value.
#pragma once

#include "platform/runtime/Text.h"
#include "platform/runtime/Unknown.h"

namespace tovi {

using VARTYPE = std::uint16_t;
enum : VARTYPE {
  VT_EMPTY = 0,
  VT_NULL = 1,
  VT_I2 = 2,
  VT_I4 = 3,
  VT_R4 = 4,
  VT_R8 = 5,
  VT_DATE = 7,
  VT_BSTR = 8,
  VT_BOOL = 11,
  VT_VARIANT = 12,
  VT_UNKNOWN = 13,
  VT_I1 = 16,
  VT_UI1 = 17,
  VT_UI2 = 18,
  VT_UI4 = 19,
  VT_I8 = 20,
  VT_UI8 = 21,
  VT_INT = 22,
  VT_UINT = 23,
  VT_ARRAY = 0x2000,
  VT_BYREF = 0x4000,  // only for arrays whose memory belongs to another object
};

using VARIANT_BOOL = std::int16_t;
inline constexpr VARIANT_BOOL VARIANT_TRUE = -1, VARIANT_FALSE = 0;
constexpr VARIANT_BOOL ToVariantBool(bool value) { return value ? VARIANT_TRUE : VARIANT_FALSE; }

struct SAFEARRAY;

struct VARIANT {
  VARTYPE vt = VT_EMPTY;
  std::uint16_t unused[3] = {};
  union {
    std::int64_t llVal = 0;
    std::uint64_t ullVal;
    std::int32_t lVal;
    std::uint32_t ulVal;
    std::int16_t iVal;
    std::uint16_t uiVal;
    std::int8_t cVal;
    std::uint8_t bVal;
    VARIANT_BOOL boolVal;
    float fltVal;
    double dblVal;
    double date;
    BSTR bstrVal;
    IUnknown* punkVal;
    SAFEARRAY* parray;
  };
  std::uint64_t unused2 = 0;
};
static_assert(sizeof(VARIANT) == 24);

HRESULT VariantClear(VARIANT* value) noexcept;
HRESULT VariantCopy(VARIANT* to, const VARIANT& from) noexcept;  // copies texts and arrays, but shares objects
// Converts to another type. `to` may be `from`, and is unchanged after a failure. In texts, numbers have a decimal
// point and dates are in ISO format, whatever the locale.
HRESULT VariantChangeType(VARIANT* to, const VARIANT& from, VARTYPE kind) noexcept;

class Variant : public VARIANT {
 public:
  Variant() noexcept = default;
  Variant(const VARIANT& other);
  Variant(const Variant& other) : Variant(static_cast<const VARIANT&>(other)) {}
  Variant(Variant&& other) noexcept : VARIANT(other) { static_cast<VARIANT&>(other) = VARIANT(); }
  Variant(std::int16_t value) noexcept {
    vt = VT_I2;
    iVal = value;
  }
  Variant(std::int32_t value) noexcept {
    vt = VT_I4;
    lVal = value;
  }
  Variant(std::int64_t value) noexcept {
    vt = VT_I8;
    llVal = value;
  }
  Variant(double value) noexcept {
    vt = VT_R8;
    dblVal = value;
  }
  Variant(float value) noexcept {
    vt = VT_R4;
    fltVal = value;
  }
  template <class T>
  requires std::is_same_v<T, bool>  // prevents conversions from pointers
  Variant(T value)
  noexcept {
    vt = VT_BOOL;
    boolVal = ToVariantBool(value);
  }
  Variant(TextView text);
  Variant(const char16_t* text) : Variant(View(text)) {}
  Variant(const String& text) : Variant(TextView(text)) {}
  Variant(IUnknown* object) noexcept {
    vt = VT_UNKNOWN;
    punkVal = object;
    if (object) object->AddRef();
  }
  template <class T>
  Variant(const ComPtr<T>& object) noexcept : Variant(static_cast<IUnknown*>(object.Get())) {}
  ~Variant() { VariantClear(this); }
  Variant& operator=(Variant other) noexcept {
    std::swap(static_cast<VARIANT&>(*this), static_cast<VARIANT&>(other));
    return *this;
  }

  static Variant Date(double days) noexcept {
    Variant value(days);
    value.vt = VT_DATE;
    return value;
  }
  // Frees the value and returns the address to fill.
  VARIANT* operator&() noexcept {
    VariantClear(this);
    return this;
  }
  VARIANT Detach() noexcept { return std::exchange(static_cast<VARIANT&>(*this), VARIANT()); }

  HRESULT ChangeType(VARTYPE kind) noexcept { return VariantChangeType(this, *this, kind); }

  friend bool operator==(const Variant& a, const Variant& b) noexcept;  // like IsEqual, case-sensitive
};

inline bool IsEmpty(const VARIANT& value) noexcept { return value.vt == VT_EMPTY; }
bool IsNumeric(const VARIANT& value) noexcept;  // true for numbers and booleans, not for texts and dates
bool IsInteger(const VARIANT& value) noexcept;  // true for integers, not for booleans

// Converts the value to T (bool, integers, double, String). Returns false, leaving `out` unchanged, if that fails.
template <class T>
bool To(const VARIANT& value, T& out);
template <class T>
T To(const VARIANT& value) {
  T out{};
  To(value, out);
  return out;
}
// Returns the object in a value as interface T; null for other types.
template <class T>
ComPtr<T> ObjectOf(const VARIANT& value) noexcept {
  return value.vt == VT_UNKNOWN ? Query<T>(value.punkVal) : ComPtr<T>();
}
// Compares numbers by value, texts exactly, and objects by identity.
bool IsEqual(const VARIANT& a, const VARIANT& b, bool ignoreCase = false) noexcept;

// ---- arrays

struct SAFEARRAYBOUND {
  std::uint32_t cElements;
  std::int32_t lLbound;
};

struct SAFEARRAY {
  VARTYPE kind;
  bool ownsMemory;  // false if the memory belongs to another object
  std::vector<SAFEARRAYBOUND> bounds;
  void* data;

  std::size_t Count() const noexcept;
};

std::size_t ElementSize(VARTYPE kind) noexcept;  // 0 if arrays cannot contain the type
SAFEARRAY* SafeArrayCreate(VARTYPE kind, std::span<const SAFEARRAYBOUND> bounds) noexcept;  // all zero
SAFEARRAY* SafeArrayCreateVector(VARTYPE kind, std::int32_t lower, std::size_t count) noexcept;
SAFEARRAY* SafeArrayBorrow(VARTYPE kind, std::size_t count, void* data) noexcept;
SAFEARRAY* SafeArrayCopy(const SAFEARRAY* array) noexcept;
void SafeArrayDestroy(SAFEARRAY* array) noexcept;

// Returns the result of a getter, and takes ownership of objects, texts and variants. Empty or 0 if the object is null
// or the getter fails.
template <class I, class T>
auto CallGetter(std::type_identity_t<I>* object, HRESULT (I::*get)(T* out)) {
  using Object = std::conditional_t<std::is_pointer_v<T>, ComPtr<std::remove_pointer_t<T>>, T>;
  using NoText = std::conditional_t<std::is_same_v<T, VARIANT>, Variant, Object>;
  std::conditional_t<std::is_same_v<T, BSTR>, BString, NoText> answer{};
  if (object) (object->*get)(&answer);
  return answer;
}

// MakeArray returns a value with a new array of `count` zero elements. ArrayElements returns the elements of an array;
// none if they have another type.
Variant MakeArray(VARTYPE kind, std::size_t count);
Variant MakeArray(std::span<const double> values);
template <class T>
std::span<T> ArrayElements(const VARIANT& value, VARTYPE kind) noexcept {
  if (!(value.vt & VT_ARRAY) || !value.parray || value.parray->kind != kind) return {};
  return {static_cast<T*>(value.parray->data), value.parray->Count()};
}
// Returns a number, or the numbers in an array; none for other values.
std::vector<double> PlainNumbers(const VARIANT& value);
// Returns a copy of an element; empty outside the array.
Variant ArrayElement(const VARIANT& array, std::size_t index);

// ---- dates: days since 1899-12-30. In negative dates, the fraction still counts forward from midnight: -1.25 is 6:00.

struct DateFields {
  // Months and days count from 1, and days of the week from 0, which is Sunday.
  int year, month, dayOfWeek, day, hour, minute, second;
};
inline constexpr double earliestDate = -657435.0, latestDate = 2958466.0;  // both excluded: years 100 to 9999
bool DateToFields(double date, DateFields& out) noexcept;
double FieldsToDate(const DateFields& fields) noexcept;
String DateToText(double date);  // "2024-01-01", followed by " 12:00:00" unless it is midnight
bool ParseDate(TextView text, double& out) noexcept;
double NowUtc() noexcept;
inline double DateFromMilliseconds(double sinceUnixEpoch) { return 25569 + sinceUnixEpoch / 86400000; }

}  // namespace tovi
