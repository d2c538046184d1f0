// Which files were really opened. A chain does not tell all: features are read into memory at once, and a name of
// GDAL's own, like NETCDF:"a.nc":wind, is no path. Who must not write over an input asks a log.
#pragma once

#include "platform/runtime/NotCopied.h"
#include "platform/runtime/Path.h"

class GDALDataset;

namespace tovi {

// While it lives, it collects the files that this thread opens for rasters or features. The innermost one counts.
class OpenedFileLog : NotCopied {
 public:
  OpenedFileLog();
  ~OpenedFileLog();

  static void Note(GDALDataset& dataset);  // with its side files
  static void Note(const std::string& file);
  const std::vector<String>& Datasets() const { return m_datasets; }
  const std::vector<String>& Files() const { return m_files; }

 private:
  OpenedFileLog* m_outer;
  std::vector<String> m_datasets, m_files;
};

}  // namespace tovi
