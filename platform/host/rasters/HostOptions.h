// What the host does with the results of functions.
#pragma once

#include <cstdint>

#include "platform/runtime/NotCopied.h"

namespace tovi {

// While this object exists, functions that this thread binds follow these options, also when they are bound again
// later.
class HostOptions : NotCopied {
 public:
  enum Option : std::uint8_t {
    ShowsClasses = 1,  // mosaics have the common classes of their images, instead of red, green and blue bands
    ChoosesTypes = 2,  // if the host requests no pixel type, functions choose one that suits their results
    SavesChains = 4,   // no warnings about pixel types, because the program that opens the chain gets them
  };
  explicit HostOptions(int options) noexcept;
  ~HostOptions();

  static int Current() noexcept;
  static bool Include(Option option) noexcept { return (Current() & option) != 0; }

 private:
  const int m_before;
};

}  // namespace tovi
