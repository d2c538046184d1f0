// GDAL's metadata items and file lists as C++ types.
#pragma once

#include <gdal_priv.h>

#include <string>
#include <vector>

namespace tovi {

// Returns an empty text if there is no such item.
inline std::string TextOfItem(GDALMajorObject& object, const char* name, const char* domain = nullptr) {
  const char* const text = object.GetMetadataItem(name, domain);
  return text ? text : "";
}

// Returns the files that the dataset is read from, the main one first.
inline std::vector<std::string> FilesOf(GDALDataset& dataset) {
  const CPLStringList files(dataset.GetFileList());
  return {files.List(), files.List() + files.size()};
}

}  // namespace tovi
