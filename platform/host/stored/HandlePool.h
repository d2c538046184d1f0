// Only one thread at a time can use a GDAL handle. Readers borrow one, so there are as many as are used at once. A
// mosaic opens thousands of files, so the number of idle handles in all pools is limited; the last ones used are kept.
#pragma once

#include <gdal_priv.h>
#include <pthread.h>

#include <list>
#include <memory>
#include <mutex>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/runtime/FileEntries.h"

namespace tovi {

using Handle = GDALDatasetUniquePtr;

// Opens a raster with all of its files, and makes sure that they were delivered together.
Handle OpenHandle(const std::string& path);

// Returns how many idle handles are kept: enough for a series of images, if the process may open twice as many files.
std::size_t MostWaitingHandles();

// Watches the file behind several handles, because pixels of two files, or from before and after a change, do not fit
// together.
class WatchedFile {
 public:
  explicit WatchedFile(const std::string& path) : m_path(path), m_state(StateOfFile(path)) {}
  // Both return false, with a GDAL error: the first for a handle that was just opened, the second after reading.
  bool TakesHandle() const;
  bool IsUnchanged() const;
  void Forget() const;  // accepts any state of the file again

 private:
  const std::string m_path;
  mutable std::mutex m_mutex;
  mutable FileState m_state;
};

template <class T>
class Pool {
 public:
  Pool(const std::string& path, std::function<T()> open) : m_open(std::move(open)), m_file(path) {}
  ~Pool() { Forget(); }
  Pool(const Pool&) = delete;
  Pool& operator=(const Pool&) = delete;

  T Borrow() const {
    {
      const std::lock_guard lock(All().mutex);
      if (!m_free.empty()) {
        const auto last = m_free.back();
        T handle = std::move(last->handle);
        m_free.pop_back();
        All().waiting.erase(last);
        return handle;
      }
    }
    T handle = m_open();
    return !handle || m_file.TakesHandle() ? std::move(handle) : T();
  }
  // Call this after reading. Whether all pixels are from the same state of the file; otherwise there is a GDAL error.
  bool IsUnchanged() const { return m_file.IsUnchanged(); }
  void Return(T handle) const {
    std::list<Waiting> closed;  // destroyed after the lock, because closing a file takes time
    const std::lock_guard lock(All().mutex);
    std::list<Waiting>& waiting = All().waiting;
    waiting.push_back({std::move(handle), this});
    m_free.push_back(std::prev(waiting.end()));
    if (waiting.size() <= MostWaitingHandles()) return;
    std::erase(waiting.front().pool->m_free, waiting.begin());
    closed.splice(closed.begin(), waiting, waiting.begin());
  }
  // Later reads use the current state of the files.
  void Forget() const {
    const GdalUse gdal{GdalUse::IfStillRunning()};
    auto closed = std::make_unique<std::list<Waiting>>();
    m_file.Forget();
    const std::lock_guard lock(All().mutex);
    for (const auto own : m_free) closed->splice(closed->begin(), All().waiting, own);
    m_free.clear();
    if (!gdal) (void)closed.release();  // the end of the process closes them
  }

 private:
  struct Waiting {
    T handle;
    const Pool* pool;
  };
  struct Shared {
    std::mutex mutex;
    std::list<Waiting> waiting;  // the last ones used are at the end
  };
  // Never destroyed: datasets may outlive everything else in the process.
  static Shared& All() {
    static Shared& all = *new Shared;
    // A forked process would share the file positions of this one, so idle handles are closed before a fork.
    static const int sharesNothing = pthread_atfork(CloseAll, Unlock, Unlock);
    (void)sharesNothing;
    return all;
  }

  static void CloseAll() {
    const GdalUse gdal;
    All().mutex.lock();
    for (const Waiting& each : All().waiting) each.pool->m_free.clear();
    All().waiting.clear();
  }
  static void Unlock() { All().mutex.unlock(); }

  const std::function<T()> m_open;
  const WatchedFile m_file;
  mutable std::vector<typename std::list<Waiting>::iterator> m_free;
};

class HandlePool : public Pool<Handle> {
 public:
  explicit HandlePool(const std::string& path) : Pool(path, [path] { return OpenHandle(path); }) {}
  // Virtual rasters and some satellites' products read their files through handles that GDAL shares within a thread,
  // while handles of this pool go from thread to thread. So each borrower gets a new thread number.
  Handle Borrow() const;
  void Return(Handle handle) const;
};

}  // namespace tovi
