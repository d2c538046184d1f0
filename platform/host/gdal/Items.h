// What GDAL keeps with datasets and bands: texts and names of files.
#pragma once

#include <gdal_priv.h>

#include <string>
#include <vector>

namespace tovi {

// Empty where there is none.
inline std::string TextOfItem(GDALMajorObject& object, const char* name, const char* domain = nullptr) {
  const char* const text = object.GetMetadataItem(name, domain);
  return text ? text : "";
}

// That the dataset is read from, the main one first.
inline std::vector<std::string> FilesOf(GDALDataset& dataset) {
  const CPLStringList files(dataset.GetFileList());
  return {files.List(), files.List() + files.size()};
}

}  // namespace tovi
