/*
 * Keeps the logs of a thread as a stack linked through m_outer, where Note adds files only to the
 * innermost log, so logs must be destroyed in the reverse order of their creation.
 */
#include "platform/host/gdal/FeatureFileLog.h"

#include <gdal_priv.h>

#include <utility>

#include "platform/runtime/FileNames.h"

namespace tovi {
namespace {

thread_local FeatureFileLog* innermost = nullptr;

}  // namespace

FeatureFileLog::FeatureFileLog() : m_outer(std::exchange(innermost, this)) {}
FeatureFileLog::~FeatureFileLog() { innermost = m_outer; }

void FeatureFileLog::Note(GDALDataset& dataset) {
  if (!innermost) return;
  innermost->m_files.push_back(FromFileName(dataset.GetDescription()));
  const CPLStringList files(dataset.GetFileList(), TRUE);
  for (int i = 0; i < files.size(); ++i) innermost->m_files.push_back(FromFileName(files[i]));
}

}  // namespace tovi
