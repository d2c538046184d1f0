// Values derived from whole rasters when a read first needs them: one for each slice, and for each extent that a writer
// requests.
#pragma once

#include "platform/host/multidimensional/MultidimensionalDefinition.h"
#include "platform/host/rasters/Raster.h"
#include "platform/parallel/LastUsed.h"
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
    const auto* const value = m_values.Find(u"");
    return value ? std::shared_ptr<const T>(*value, (*value)->IfBuilt()) : nullptr;
  }

 private:
  std::shared_ptr<const Lazy<T>> Find(const String& key) const {
    const std::lock_guard lock(m_mutex);
    const auto* const known = m_values.Find(key);
    return known ? *known : m_values.Put(key, std::make_shared<Lazy<T>>());
  }

  mutable std::mutex m_mutex;
  // Writers of cubes go through all slices for each part of the map, so the cache has room for a long series.
  mutable LastUsed<String, std::shared_ptr<const Lazy<T>>> m_values{4096};
};

}  // namespace tovi
