#include "functions/mosaic/MosaicMessages.h"

namespace tovi {

RasterProfile& MakeProfileScope(std::optional<RasterProfile>& storage, const char16_t* name, std::int32_t line,
                                const char16_t* format, std::int32_t number) {
  return storage.emplace(1, name, line, WhenProfiling(format, number));
}

std::string MosaicReadMessage::operator()() const {
  return ToUtf8(FormatString(u"MosaicFunction::Read (TLC=[%.1f, %.1f], Block=[%d, %d], CellSize=[%.1f, %.1f])", column,
                             row, columns, rows, cellSize.x, cellSize.y));
}

}  // namespace tovi
