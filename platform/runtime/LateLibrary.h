// Few functions need Python, OpenCV or networks, and loading these takes as long as many a command. So what stands on
// them lies in shared objects of its own, beside the layer. Each is loaded for the first who asks for something in it,
// and stays until the process ends.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

enum class Symbols { Own, Shared };  // whether libraries that are loaded later see the library's symbols

// Null, with the reason in the error chain, when the library cannot be loaded or has no such symbol.
void* FindLate(TextView library, const char* symbol, Symbols symbols = Symbols::Own);
template <class T>
T* FindLate(TextView library, const char* symbol, Symbols symbols = Symbols::Own) {
  return reinterpret_cast<T*>(FindLate(library, symbol, symbols));
}

}  // namespace tovi
