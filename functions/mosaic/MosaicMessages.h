// What the mosaic function tells developers about its work.
#pragma once

#include <optional>

#include "platform/pelmora/function/RasterProfile.h"

namespace tovi {

// Describes a profiled scope. Nobody asks for the text unless somebody profiles.
template <class... Arguments>
RasterProfile::Formatter WhenProfiling(const char16_t* format, const Arguments&... arguments) {
  if (!RasterProfileManager::isProfiling()) return {};
  return RasterProfile::make_formater(format, arguments...);
}

// A profiled scope about one number, like the identifier of an item. Its message is only made while somebody profiles.
RasterProfile& MakeProfileScope(std::optional<RasterProfile>& storage, const char16_t* name, std::int32_t line,
                                const char16_t* format, std::int32_t number);

// The line of one read in the raster log, for RasterLogLazyMessage.
struct MosaicReadMessage {
  double column, row;  // of the block's first pixel
  std::int32_t columns, rows;
  PointPair cellSize;

  std::string operator()() const;
};

}  // namespace tovi
