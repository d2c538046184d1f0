// Vector files for tests.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi::test {

// Writes the dark squares of a chessboard of side × side unit squares, with a dark one at the lower left corner, (0,
// 0). Another square far away was deleted; some formats still include it in the extent.
void WriteBoard(const String& path, const char* format, int side, int epsg = 32632);

}  // namespace tovi::test
