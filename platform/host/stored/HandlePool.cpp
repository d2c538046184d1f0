#include "platform/host/stored/HandlePool.h"

#include <cpl_multiproc.h>
#include <sys/resource.h>

#include "platform/host/gdal/DatasetFiles.h"
#include "platform/host/gdal/StagingFolder.h"
#include "platform/host/gdal/WritingFormats.h"

namespace tovi {

// Returns the number by which GDAL tells threads apart.
static GIntBig& ThreadNumber() {
  auto* number = static_cast<GIntBig*>(CPLGetTLS(CTLS_RESPONSIBLEPID));
  if (!number) {
    number = static_cast<GIntBig*>(CPLMalloc(sizeof *number));
    *number = CPLGetPID();
    CPLSetTLS(CTLS_RESPONSIBLEPID, number, TRUE);
  }
  return *number;
}

static GIntBig NewThreadNumber() {
  static std::atomic<GIntBig> last{0};
  return --last;  // negative, because those of real threads are positive
}

static thread_local GIntBig realNumber = 0;  // the thread's own number, for when it has returned its handle

static Handle Open(const std::string& path) {
  // Reads windows of uncompressed tiles directly instead of through GDAL's block cache, which is ten times as fast. The
  // option is read when a file is opened.
  const CPLConfigOptionSetter direct("GTIFF_DIRECT_IO", "YES", /*bSetOnlyIfUndefined=*/true);
  // Allows formats that make GDAL write files, because the user has named this file.
  const DatasetNamedByUser named(path);
  const GIntBig before = std::exchange(ThreadNumber(), NewThreadNumber());
  Handle handle(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER | GDAL_OF_READONLY));
  // GDAL opens the parts of some datasets only when it reads the first pixel.
  std::uint8_t pixel = 0;
  if (handle && handle->GetRasterCount() > 0 && HasUnlistedParts(path) &&
      handle->GetRasterBand(1)->RasterIO(GF_Read, 0, 0, 1, 1, &pixel, 1, 1, GDT_Byte, 0, 0, nullptr) != CE_None)
    ForgetGdalError();  // the caller that needs this pixel gets the error
  ThreadNumber() = before;
  // GDAL does not report the system's errors. Names that only GDAL understands are no files.
  if (const HRESULT result = handle || HasGdalError() ? S_OK : TryReading(path);
      Failed(result) && result != E_FILE_NOT_FOUND)
    NoteGdalError(ToUtf8(View(RasterErrorMessage(result))).c_str());
  return handle;
}

Handle OpenHandle(const std::string& path) {
  constexpr int mostTries = 5;
  for (int i = 1;; ++i) {
    if (!StagingFolder::AwaitDelivery(path)) return nullptr;
    const std::uint64_t number = StateOfFile(path).number;
    Handle handle = Open(path);
    const bool isDone =
        i == mostTries || (StateOfFile(path).number == number && !StagingFolder::IsBeingDelivered(path));
    if (handle || !isDone) ForgetGdalError();  // errors that did not prevent opening are no reason for a later failure
    if (isDone) return handle;
  }
}

std::size_t MostIdleHandles() {
  static const std::size_t most = [] {
    constexpr rlim_t fewest = 64, enough = 1000;
    rlimit files{};
    return getrlimit(RLIMIT_NOFILE, &files) == 0 ? std::clamp(files.rlim_cur / 2, fewest, enough) : fewest;
  }();
  return most;
}

bool WatchedFile::WasNotReplaced() const {
  const FileState now = StateOfFile(m_path);
  const std::lock_guard lock(m_mutex);
  if (m_state.number == 0) m_state = now;
  if (m_state.number == now.number) return true;
  CPLError(CE_Failure, CPLE_FileIO, "It was replaced while it was read.");
  return false;
}

bool WatchedFile::IsUnchanged() const {
  const FileState now = StateOfFile(m_path);
  const std::lock_guard lock(m_mutex);
  // If the file was replaced, the handles still read the old one.
  if (m_state.number != now.number || m_state == now) return true;
  CPLError(CE_Failure, CPLE_FileIO, "It was changed while it was read.");
  return false;
}

void WatchedFile::AcceptAnyState() const {
  const std::lock_guard lock(m_mutex);
  m_state = {};
}

Handle HandlePool::Borrow() const {
  GIntBig& number = ThreadNumber();
  if (number > 0) realNumber = number;
  number = NewThreadNumber();
  return Pool::Borrow();
}

void HandlePool::Return(Handle handle) const {
  if (realNumber > 0) ThreadNumber() = realNumber;
  Pool::Return(std::move(handle));
}

}  // namespace tovi
