// A GDAL handle serves one thread at a time. Readers borrow one; there are as many as ever read at once. A mosaic opens
// thousands of files, so only so many handles wait in all pools together: those that were used last.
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

// All of its files are open then, and from the same delivery.
Handle OpenHandle(const std::string& path);

// As many as a series of images has, while the process has room for as many open files of other kinds.
std::size_t MostWaitingHandles();

// The file behind several handles. Pixels of two files, or from before and after a change, would not fit together.
class WatchedFile {
 public:
  explicit WatchedFile(const std::string& path) : m_path(path), m_state(StateOfFile(path)) {}
  // False, with an error of GDAL's: for a handle that was opened now, and for what an older one has read.
  bool TakesHandle() const;
  bool IsUnchanged() const;
  void Forget() const;  // what it was like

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
  // After reading: whether all pixels are from one state of the file. Otherwise there is an error of GDAL's.
  bool IsUnchanged() const { return m_file.IsUnchanged(); }
  void Return(T handle) const {
    std::list<Waiting> closed;  // without the lock: closing a file takes time
    const std::lock_guard lock(All().mutex);
    std::list<Waiting>& waiting = All().waiting;
    waiting.push_back({std::move(handle), this});
    m_free.push_back(std::prev(waiting.end()));
    if (waiting.size() <= MostWaitingHandles()) return;
    std::erase(waiting.front().pool->m_free, waiting.begin());
    closed.splice(closed.begin(), waiting, waiting.begin());
  }
  // What is read from now on comes from the files as they are now.
  void Forget() const {
    const GdalUse gdal{GdalUse::IfThere()};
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
    std::list<Waiting> waiting;  // the last used at the end
  };
  // Never destroyed: datasets may outlive everything else in the process.
  static Shared& All() {
    static Shared& all = *new Shared;
    // A forked process would read on where this one has left off in a file, and the other way round.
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
  // Virtual rasters and some satellites' products read their files through handles that GDAL shares among all that one
  // thread opens, while ours go from thread to thread. So each borrower counts as a thread that never was before.
  Handle Borrow() const;
  void Return(Handle handle) const;
};

}  // namespace tovi
