// A GDAL handle serves one thread at a time. Readers borrow one; there are as many as ever read at once.
#pragma once

#include <gdal_priv.h>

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

class HandlePool {
 public:
  explicit HandlePool(std::string path) : m_path(std::move(path)) {}

  Handle Borrow() const {
    {
      const std::lock_guard lock(m_mutex);
      if (!m_free.empty()) {
        Handle handle = std::move(m_free.back());
        m_free.pop_back();
        return handle;
      }
    }
    return OpenHandle(m_path);
  }
  void Return(Handle handle) const {
    const std::lock_guard lock(m_mutex);
    m_free.push_back(std::move(handle));
  }
  // What is read from now on comes from the files as they are now.
  void Forget() const {
    const std::lock_guard lock(m_mutex);
    m_free.clear();
  }

 private:
  std::string m_path;
  mutable std::mutex m_mutex;
  mutable std::vector<Handle> m_free;
};

}  // namespace tovi
