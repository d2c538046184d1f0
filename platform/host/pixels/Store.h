// How the result of a formula is stored in a pixel.
#pragma once

#include "platform/host/pixels/PixelType.h"

namespace tovi {

// A value is first limited, then NaN is replaced, and then the value is rounded and converted to the integer type.
// Floating-point pixels are not rounded, except that F32 gets the nearest float. Most functions use one of the
// constants, perhaps with changes:
//   Store::RoundClamp.Within({0, 255}).With(Store::NaN::Invalid)
struct Store {
  enum class Rounding {
    Nearest,       // floor(v + 0.5)
    Truncate,      // towards zero
    HalfTruncate,  // v + 0.5 towards zero: like Nearest, except for negative values
  };
  enum class Overflow {
    // Keeps the low bits of a 32-bit integer (64-bit for U32). Values beyond the range of that integer become its
    // minimum.
    Wrap,
    Clamp,        // limits integers to the range of their storage; floating-point pixels may become infinite
    ClampToType,  // limits every pixel to the range of its type: U4 to 15, F32 to the largest float
  };
  enum class NaN {
    Keep,              // in floating-point pixels; integers become 0 if clamped, and count as too large if wrapped
    Zero,              // like the next three, also for floating-point pixels
    Low,               // the lowest value that the pixel type and the limits allow
    High,              // the highest
    Invalid,           // the pixel becomes invalid
    InvalidInInteger,  // an integer pixel becomes invalid, a floating-point pixel stays NaN
  };
  static constexpr double infinity = std::numeric_limits<double>::infinity();

  Rounding rounding;
  Overflow overflow;
  NaN nan = NaN::Keep;
  PixelRange limits = {-infinity, infinity};

  constexpr Store With(NaN other) const { return {rounding, overflow, other, limits}; }
  constexpr Store Within(PixelRange range) const { return {rounding, overflow, nan, range}; }

  static const Store RoundClamp, RoundClampToType, RoundWrap, TruncateClamp, TruncateWrap, HalfTruncateWrap;
};
inline constexpr Store Store::RoundClamp{Rounding::Nearest, Overflow::Clamp};
inline constexpr Store Store::RoundClampToType{Rounding::Nearest, Overflow::ClampToType};
inline constexpr Store Store::RoundWrap{Rounding::Nearest, Overflow::Wrap};
inline constexpr Store Store::TruncateClamp{Rounding::Truncate, Overflow::Clamp};
inline constexpr Store Store::TruncateWrap{Rounding::Truncate, Overflow::Wrap};
inline constexpr Store Store::HalfTruncateWrap{Rounding::HalfTruncate, Overflow::Wrap};

namespace detail {

// The first two steps of a rule, limits and NaN, for pixels of one type.
struct Limiter {
  Limiter(const Store& rule, PixelRange ofType) : range(rule.limits) {
    const PixelRange both{std::max(range.low, ofType.low), std::min(range.high, ofType.high)};
    if (rule.overflow == Store::Overflow::ClampToType) range = both;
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

// The last two steps, rounding and conversion. If the rule is constant, they need no branch or call, so that loops
// vectorise.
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

// Converts one value to a T. There is no mask, so the rules that make pixels invalid keep NaN.
template <class T>
T StoreValue(double v, const Store& rule) {
  const detail::Limiter limit(rule, {std::numeric_limits<T>::lowest(), std::numeric_limits<T>::max()});
  return detail::RoundAndFit<T>(limit(v), rule.rounding, rule.overflow == Store::Overflow::Wrap);
}

}  // namespace tovi
