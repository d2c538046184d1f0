// Options for the rasters that this thread opens while the object lives. Openers find them in GDAL's configuration.
#pragma once

#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Text.h"

namespace tovi {

class RasterOpenOptions : NotCopied {
 public:
  ~RasterOpenOptions();

  // The name is the caller's own, never one from a document: some of GDAL's options run code.
  void SetOption(TextView name, TextView text);
  static String InForce(const char* name);  // on this thread; "" when nobody has set it

 private:
  struct Replaced {
    std::string name;
    std::optional<std::string> text;
  };
  std::vector<Replaced> m_replaced;  // the latest first
};

}  // namespace tovi
