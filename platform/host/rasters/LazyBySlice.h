// Values derived from whole rasters when a read first needs them: one for each slice, and for each extent that a writer
// requests.
#pragma once

#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/host/rasters/Raster.h"
#include "platform/parallel/Lazy.h"

namespace tovi {

// A Lazy for each slice that is read. Rasters without slices have one value.
//   const Input slice = m_input.SliceOf(request);
//   std::shared_ptr<const Range> range;
//   RETURN_IF_FAILED(m_ranges.Get({slice.raster}, range, [&](Range& out) { return FindRange(slice, out); }));
template <class T>
class LazyBySlice {
 public:
  // `slices` are the rasters that the value is derived from, each restricted to the slice that is read.
  HRESULT Get(std::initializer_list<const Raster*> slices, std::shared_ptr<const T>& out,
              FunctionRef<HRESULT(T&)> build) const {
    String key;
    for (const Raster* slice : slices) {
      if (!slice->view.slices.entries.empty()) key += ToText(slice->view.slices);
      if (const std::optional<WKSEnvelope>& part = slice->view.request)
        for (const double edge : {part->xmin, part->ymin, part->xmax, part->ymax}) key += u' ' + NumberToText(edge);
    }
    const std::shared_ptr<const Lazy<T>> value = Find(key);
    const T* built = nullptr;
    RETURN_IF_FAILED(value->Get(built, build));
    out = {value, built};
    return S_OK;
  }
  // Returns the value for rasters without slices; null if it has not been built yet.
  std::shared_ptr<const T> WithoutSlices() const {
    const std::lock_guard lock(m_mutex);
    const auto found = m_values.find(u"");
    if (found == m_values.end()) return nullptr;
    return {found->second.value, found->second.value->IfBuilt()};
  }

 private:
  // Writers of cubes go through all slices for each part of the map, so the cache has room for a long series.
  static constexpr std::size_t mostSlices = 4096;
  struct CachedValue {
    std::shared_ptr<const Lazy<T>> value;
    std::uint64_t lastUse;
  };

  std::shared_ptr<const Lazy<T>> Find(const String& key) const {
    const std::lock_guard lock(m_mutex);
    auto found = m_values.find(key);
    if (found == m_values.end()) {
      if (m_values.size() == mostSlices)
        m_values.erase(std::ranges::min_element(m_values, {}, [](const auto& entry) { return entry.second.lastUse; }));
      found = m_values.emplace(key, CachedValue{std::make_shared<Lazy<T>>(), 0}).first;
    }
    found->second.lastUse = ++m_uses;
    return found->second.value;
  }

  mutable std::mutex m_mutex;
  mutable std::map<String, CachedValue> m_values;
  mutable std::uint64_t m_uses = 0;
};

}  // namespace tovi
