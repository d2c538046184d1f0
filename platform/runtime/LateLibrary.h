// Loads shared objects on demand. Few functions need Python, OpenCV or neural networks, and loading these takes as long
// as a typical command. So the code that uses them is in separate shared objects, in the same folder as this library.
// Each is loaded at first use and stays until the process ends.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

enum class Symbols { Own, Shared };  // whether libraries that are loaded later can use the library's symbols

// Returns the address of a symbol. Null, with the reason in the error chain, if the library cannot be loaded or lacks
// the symbol.
void* LoadSymbol(TextView library, const char* symbol, Symbols symbols = Symbols::Own);
template <class T>
T* LoadSymbol(TextView library, const char* symbol, Symbols symbols = Symbols::Own) {
  return reinterpret_cast<T*>(LoadSymbol(library, symbol, symbols));
}

}  // namespace tovi
