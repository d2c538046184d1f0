// Features are read into memory at once and keep no tie to their files. Who must not write over these asks a log.
#pragma once

#include <vector>

#include "platform/runtime/Path.h"

class GDALDataset;

namespace tovi {

// While it lives, it collects the files from which this thread reads features. The innermost one counts.
class FeatureFileLog {
 public:
  FeatureFileLog();
  ~FeatureFileLog();
  FeatureFileLog(const FeatureFileLog&) = delete;
  FeatureFileLog& operator=(const FeatureFileLog&) = delete;

  static void Note(GDALDataset& dataset);  // with its side files
  const std::vector<String>& Files() const { return m_files; }

 private:
  FeatureFileLog* m_outer;
  std::vector<String> m_files;
};

}  // namespace tovi
