// Only one thread at a time can use a GDAL handle. Each reader borrows one, so a file has as many handles as threads
// that read it at once. A mosaic opens thousands of files, so the number of idle handles in all pools is limited: those
// that were not used for longest are closed.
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

// Opens a raster, and makes sure that all of its files were written together.
Handle OpenHandle(const std::string& path);

// Returns how many idle handles stay open: enough for a series of images, but at most half of the files that the
// process may open.
std::size_t MostIdleHandles();

// Watches the file behind several handles, because pixels of two files, or from before and after a change, do not fit
// together.
class WatchedFile {
 public:
  explicit WatchedFile(const std::string& path) : m_path(path), m_state(StateOfFile(path)) {}
  // Whether a handle that was just opened belongs to the same file as the others. False comes with a GDAL error.
  bool WasNotReplaced() const;
  bool IsUnchanged() const;     // call this after reading; false comes with a GDAL error
  void AcceptAnyState() const;  // the next handle that is opened determines the state to compare with

 private:
  const std::string m_path;
  mutable std::mutex m_mutex;
  mutable FileState m_state;
};

template <class T>
class Pool {
 public:
  Pool(const std::string& path, std::function<T()> open) : m_open(std::move(open)), m_file(path) {}
  ~Pool() { CloseIdle(); }
  Pool(const Pool&) = delete;
  Pool& operator=(const Pool&) = delete;

  T Borrow() const {
    {
      const std::lock_guard lock(All().mutex);
      if (!m_idleHandles.empty()) {
        const auto last = m_idleHandles.back();
        T handle = std::move(last->handle);
        m_idleHandles.pop_back();
        All().idle.erase(last);
        return handle;
      }
    }
    T handle = m_open();
    return !handle || m_file.WasNotReplaced() ? std::move(handle) : T();
  }
  // Call this after reading. Whether all pixels are from the same state of the file; otherwise there is a GDAL error.
  bool IsUnchanged() const { return m_file.IsUnchanged(); }
  void Return(T handle) const {
    std::list<Idle> closed;  // destroyed after the lock, because closing a file takes time
    const std::lock_guard lock(All().mutex);
    std::list<Idle>& idle = All().idle;
    idle.push_back({std::move(handle), this});
    m_idleHandles.push_back(std::prev(idle.end()));
    if (idle.size() <= MostIdleHandles()) return;
    std::erase(idle.front().pool->m_idleHandles, idle.begin());
    closed.splice(closed.begin(), idle, idle.begin());
  }
  // Closes the idle handles, so that later reads use the current state of the file.
  void CloseIdle() const {
    const GdalUse gdal{GdalUse::IfStillRunning()};
    auto closed = std::make_unique<std::list<Idle>>();
    m_file.AcceptAnyState();
    const std::lock_guard lock(All().mutex);
    for (const auto handle : m_idleHandles) closed->splice(closed->begin(), All().idle, handle);
    m_idleHandles.clear();
    if (!gdal) (void)closed.release();  // the end of the process closes them
  }

 private:
  struct Idle {
    T handle;
    const Pool* pool;
  };
  struct Shared {
    std::mutex mutex;
    std::list<Idle> idle;  // the last ones used are at the end
  };
  // Never destroyed: datasets may outlive everything else in the process.
  static Shared& All() {
    static Shared& all = *new Shared;
    // A forked process would share the file positions of this one, so idle handles are closed before a fork.
    static const int registration = pthread_atfork(CloseAll, Unlock, Unlock);
    (void)registration;
    return all;
  }

  static void CloseAll() {
    const GdalUse gdal;
    All().mutex.lock();
    for (const Idle& each : All().idle) each.pool->m_idleHandles.clear();
    All().idle.clear();
  }
  static void Unlock() { All().mutex.unlock(); }

  const std::function<T()> m_open;
  const WatchedFile m_file;
  mutable std::vector<typename std::list<Idle>::iterator> m_idleHandles;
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
