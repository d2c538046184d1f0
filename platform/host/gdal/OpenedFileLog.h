// Records which files were really opened, so that an output does not overwrite an input. The arguments of the functions
// do not tell all: features are read into memory at once, and a GDAL name like NETCDF:"a.nc":wind is not a path.
#pragma once

#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Path.h"

class GDALDataset;

namespace tovi {

// During its lifetime, collects the files that this thread opens for rasters or features. Only the innermost log does.
class OpenedFileLog : NotCopied {
 public:
  OpenedFileLog();
  ~OpenedFileLog();

  static void Note(GDALDataset& dataset);  // including its side files
  static void Note(const std::string& file);
  const std::vector<String>& Datasets() const { return m_datasets; }  // names by which they were opened
  const std::vector<String>& Files() const { return m_files; }        // also with side files

 private:
  OpenedFileLog* m_outer;
  std::vector<String> m_datasets, m_files;
};

}  // namespace tovi
