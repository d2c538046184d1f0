/*
 * Keeps a per-thread chain of logs: construction makes a log the innermost, destruction reinstates
 * the one before, so logs must end in reverse order, on the thread that created them.
 */
#include "platform/host/gdal/OpenedFileLog.h"

#include "platform/host/gdal/Items.h"
#include "platform/runtime/FileNames.h"

namespace tovi {

static thread_local OpenedFileLog* innermost = nullptr;

OpenedFileLog::OpenedFileLog() : m_outer(std::exchange(innermost, this)) {}
OpenedFileLog::~OpenedFileLog() { innermost = m_outer; }

void OpenedFileLog::Note(const std::string& file) {
  // Without a log on this thread, nothing is recorded.
  if (!innermost) return;
  innermost->m_datasets.push_back(FromFileName(file));
  innermost->m_files.push_back(innermost->m_datasets.back());
}

void OpenedFileLog::Note(GDALDataset& dataset) {
  if (!innermost) return;
  Note(dataset.GetDescription());
  for (const std::string& file : FilesOf(dataset)) innermost->m_files.push_back(FromFileName(file));
}

}  // namespace tovi
