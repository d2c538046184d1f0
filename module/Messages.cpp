/*
 * Maps message numbers to string literals, which callers must not free.
 */
#include "module/Messages.h"

namespace tovi {

const char16_t* LoadMessage(std::uint32_t identifier) noexcept {
  switch (identifier) {
    case 2706: return u"Missing raster: [%s]";
    default: return nullptr;
  }
}

}  // namespace tovi
