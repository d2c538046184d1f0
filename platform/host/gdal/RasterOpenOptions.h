// Options for the rasters that this thread opens during the lifetime of the object: those of GDAL, and "Variables" and
// "ND_SRS" for files with variables (CubeOptions).
#pragma once

#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Text.h"

namespace tovi {

class RasterOpenOptions : NotCopied {
 public:
  ~RasterOpenOptions();

  // Never pass a name from a document: some of GDAL's options run code.
  void SetOption(TextView name, TextView text);
  static String GetCurrent(const char* name);  // on this thread; "" if it is not set

 private:
  struct Replaced {
    std::string name;
    std::optional<std::string> text;
  };
  std::vector<Replaced> m_replaced;  // newest first
};

}  // namespace tovi
