// How the result of a formula becomes a pixel.
#pragma once

#include "platform/host/pixels/PixelType.h"

namespace tovi {

// A value is first limited, then a NaN is replaced, then it is rounded and fitted into the integer. Floating pixels are
// not rounded, F32 only to the nearest float. Most functions name a constant and perhaps add to it:
//   Store::RoundClamp.Within({0, 255}).With(Store::NaN::Invalid)
struct Store {
  enum class Rounding {
    Nearest,       // floor(v + 0.5)
    Truncate,      // towards zero
    HalfTruncate,  // v + 0.5 towards zero: like Nearest but for negative values
  };
  enum class Overflow {
    // The low bits of a 32-bit integer (64-bit for U32), which takes its most negative value where it has no room.
    Wrap,
    Clamp,     // integers end where their storage ends; floating pixels may become infinite
    Saturate,  // every pixel ends where its type ends: U4 at 15, F32 at the largest float
  };
  enum class NaN {
    Keep,              // in floating pixels; a clamped integer becomes 0, and a wrapped one has no room for it
    Zero,              // this and the next three hold for floating pixels too
    Low,               // the lowest value that the pixel's type and the limits allow
    High,              // the highest
    Invalid,           // the pixel becomes invalid
    InvalidInInteger,  // an integer pixel becomes invalid, a floating one keeps it
  };
  static constexpr double infinity = std::numeric_limits<double>::infinity();

  Rounding rounding;
  Overflow overflow;
  NaN nan = NaN::Keep;
  PixelRange limits = {-infinity, infinity};

  constexpr Store With(NaN other) const { return {rounding, overflow, other, limits}; }
  constexpr Store Within(PixelRange range) const { return {rounding, overflow, nan, range}; }

  static const Store RoundClamp, RoundSaturate, RoundWrap, TruncateClamp, TruncateWrap, HalfTruncateWrap;
};
inline constexpr Store Store::RoundClamp{Rounding::Nearest, Overflow::Clamp};
inline constexpr Store Store::RoundSaturate{Rounding::Nearest, Overflow::Saturate};
inline constexpr Store Store::RoundWrap{Rounding::Nearest, Overflow::Wrap};
inline constexpr Store Store::TruncateClamp{Rounding::Truncate, Overflow::Clamp};
inline constexpr Store Store::TruncateWrap{Rounding::Truncate, Overflow::Wrap};
inline constexpr Store Store::HalfTruncateWrap{Rounding::HalfTruncate, Overflow::Wrap};

namespace detail {

// The first two steps of a rule, for pixels of one type.
struct Limiter {
  Limiter(const Store& rule, PixelRange ofType) : range(rule.limits) {
    const PixelRange both{std::max(range.low, ofType.low), std::min(range.high, ofType.high)};
    if (rule.overflow == Store::Overflow::Saturate) range = both;
    if (rule.nan == Store::NaN::Zero) forNaN = 0;
    if (rule.nan == Store::NaN::Low) forNaN = both.low;
    if (rule.nan == Store::NaN::High) forNaN = both.high;
  }
  bool ChangesValues() const {
    return range.low > -Store::infinity || range.high < Store::infinity || forNaN == forNaN;
  }
  double operator()(double v) const {
    v = range.low > v ? range.low : v;
    v = range.high < v ? range.high : v;
    return v == v ? v : forNaN;
  }

  PixelRange range;
  double forNaN = std::numeric_limits<double>::quiet_NaN();
};

// The last two steps, without a branch or a call when the rule is a constant, so that loops vectorise.
template <class T>
T RoundAndFit(double v, Store::Rounding rounding, bool wraps) {
  if constexpr (std::is_floating_point_v<T>) {
    return static_cast<T>(v);
  } else {
    using Wide = std::conditional_t<std::is_same_v<T, std::uint32_t>, std::int64_t, std::int32_t>;
    if (rounding != Store::Rounding::Truncate) v += 0.5;
    if (wraps) {
      constexpr double least = static_cast<double>(std::numeric_limits<Wide>::min());
      v = ((v >= least) & (v < -least)) ? v : least;
    } else {
      constexpr double low = std::numeric_limits<T>::min(), high = std::numeric_limits<T>::max();
      v = v == v ? v : 0;
      v = v > low ? v : low;
      v = v < high ? v : high;
    }
    Wide whole = static_cast<Wide>(v);
    if (rounding == Store::Rounding::Nearest) whole -= v < static_cast<double>(whole);  // towards minus infinity
    return static_cast<T>(whole);
  }
}

}  // namespace detail

// One value as a T. It has no validity, so the rules that would take it away keep the NaN.
template <class T>
T StoreValue(double v, const Store& rule) {
  const detail::Limiter limit(rule, {std::numeric_limits<T>::lowest(), std::numeric_limits<T>::max()});
  return detail::RoundAndFit<T>(limit(v), rule.rounding, rule.overflow == Store::Overflow::Wrap);
}

}  // namespace tovi
