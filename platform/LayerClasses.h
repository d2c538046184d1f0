// The layer's own creatable classes.
#pragma once

#include <span>

namespace tovi {

struct Class;
std::span<const Class* const> LayerClasses();

}  // namespace tovi
