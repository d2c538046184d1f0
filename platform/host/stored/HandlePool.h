// A GDAL handle serves one thread at a time. Readers borrow one; there are as many as ever read at once. A mosaic opens
// thousands of files, so only so many handles wait in all pools together; others are closed when they come back.
#pragma once

#include <gdal_priv.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace tovi {

using Handle = GDALDatasetUniquePtr;

inline Handle OpenHandle(const std::string& path) {
  // Windows of uncompressed tiles go straight into our blocks instead of through GDAL's block cache: ten times as fast.
  // The option is read when a file is opened.
  const CPLConfigOptionSetter direct("GTIFF_DIRECT_IO", "YES", true);
  return Handle(GDALDataset::Open(path.c_str(), GDAL_OF_RASTER | GDAL_OF_READONLY));
}

template <class T>
class Pool {
 public:
  explicit Pool(std::function<T()> open) : m_open(std::move(open)) {}
  ~Pool() { Forget(); }
  Pool(const Pool&) = delete;
  Pool& operator=(const Pool&) = delete;

  T Borrow() const {
    {
      const std::lock_guard lock(m_mutex);
      if (!m_free.empty()) {
        T handle = std::move(m_free.back());
        m_free.pop_back();
        --s_waiting;
        return handle;
      }
    }
    return m_open();
  }
  void Return(T handle) const {
    const std::lock_guard lock(m_mutex);
    if (s_waiting++ < mostWaiting) m_free.push_back(std::move(handle));
    else --s_waiting;
  }
  // What is read from now on comes from the files as they are now.
  void Forget() const {
    const std::lock_guard lock(m_mutex);
    s_waiting -= static_cast<int>(m_free.size());
    m_free.clear();
  }

 private:
  static constexpr int mostWaiting = 128;
  static inline std::atomic<int> s_waiting{0};

  const std::function<T()> m_open;
  mutable std::mutex m_mutex;
  mutable std::vector<T> m_free;
};

class HandlePool : public Pool<Handle> {
 public:
  explicit HandlePool(std::string path) : Pool([path = std::move(path)] { return OpenHandle(path); }) {}
};

}  // namespace tovi
