// The library's messages by number. Titles and descriptions of functions stand with the functions.
#pragma once

#include <cstdint>

namespace tovi {

const char16_t* LoadMessage(std::uint32_t identifier) noexcept;  // null when there is none

}  // namespace tovi
