// Measures how long operations take. If profiling is on, each scope writes a line to the raster log.
#pragma once

#include <chrono>

#include "platform/host/geometry/Geometry.h"

namespace tovi {

// For the whole process; off until a host sets it.
struct RasterProfileManager {
  static bool isProfiling() noexcept;
  static void SetProfiling(bool isOn) noexcept;
};

// Create this object at the start of an operation. Its destructor writes the line.
class RasterProfile : NotCopied {
 public:
  using Formatter = std::function<String()>;

  // `level`, `name` and `line` only identify the scope in the log; `line` distinguishes scopes with the same name. If
  // profiling is on, the formatter is called at the scope's end.
  RasterProfile(std::int32_t level, const char16_t* name, std::int32_t line, Formatter describe = {});
  ~RasterProfile();

  // Formats copies of the arguments as they are now. The format of an envelope is "%s".
  template <class... Arguments>
  static Formatter make_formater(const char16_t* format, const Arguments&... arguments) {
    return [format, ... held = Hold(arguments)] { return FormatString(format, held...); };
  }

 private:
  template <class T>
  static auto Hold(const T& argument) {
    if constexpr (std::is_same_v<T, WKSEnvelope>) return Describe(argument);
    else if constexpr (std::is_convertible_v<const T&, IEnvelope*>) return Describe(CoordsOf(argument));
    else if constexpr (std::is_convertible_v<const T&, TextView>) return String(TextView(argument));
    else return argument;
  }
  static String Describe(const WKSEnvelope& envelope);

  const std::int32_t m_level, m_line;
  const char16_t* const m_name;
  const Formatter m_describe;
  std::chrono::steady_clock::time_point m_start;
};

}  // namespace tovi
