// The texts that GDAL keeps with datasets and bands.
#pragma once

#include <gdal_priv.h>

#include <string>

namespace tovi {

// Empty where there is none.
inline std::string TextOfItem(GDALMajorObject& object, const char* name, const char* domain = nullptr) {
  const char* const text = object.GetMetadataItem(name, domain);
  return text ? text : "";
}

}  // namespace tovi
