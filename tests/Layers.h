// Files of shapes.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi::test {

// The dark squares of a board of side × side unit squares above (0, 0), whose lower left one is dark. Another square
// far away was deleted: some formats go on stating its extent.
void WriteBoard(const String& path, const char* format, int side, int epsg = 32632);

}  // namespace tovi::test
