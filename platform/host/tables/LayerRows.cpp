#include "platform/host/tables/LayerRows.h"

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/geometry/LayerShapes.h"

namespace tovi {
namespace {

class LayerRows final : public RowSource {
 public:
  LayerRows(const LayerReader& reader, std::string layer, GDALDatasetUniquePtr file,
            std::function<GDALDatasetUniquePtr()> reopen)
      : reader(reader), m_name(std::move(layer)), m_waiting(std::move(file)), m_reopen(std::move(reopen)) {}

  HRESULT Count(std::int64_t& out) override {
    return WithLayer([&](OGRLayer& layer) {
      out = layer.GetFeatureCount(TRUE);
      return S_OK;
    });
  }
  HRESULT FindExtent(WKSEnvelope& out) override {
    return WithLayer([&](OGRLayer& layer) { return tovi::FindExtent(layer, out); });
  }
  HRESULT Search(const RowFilter& filter, Walk& out) override;

  GDALDatasetUniquePtr Borrow() {
    const GdalUse gdal;
    const std::lock_guard lock(m_mutex);
    return m_waiting ? std::move(m_waiting) : m_reopen();
  }
  void Return(GDALDatasetUniquePtr file) {
    const std::lock_guard lock(m_mutex);
    m_waiting = std::move(file);
  }
  OGRLayer* LayerOf(GDALDataset* file) const { return file ? file->GetLayerByName(m_name.c_str()) : nullptr; }
  HRESULT Fail(HRESULT fallback = E_FAIL) const { return ChainGdalError(FromUtf8(m_name), fallback); }

  const LayerReader reader;

 private:
  template <class Use>
  HRESULT WithLayer(Use&& use) {
    const GdalUse gdal;
    GDALDatasetUniquePtr file = Borrow();
    OGRLayer* const layer = LayerOf(file.get());
    const HRESULT result = layer ? use(*layer) : Fail(E_FILE_NOT_FOUND);
    Return(std::move(file));
    return result;
  }

  const std::string m_name;
  std::mutex m_mutex;
  GDALDatasetUniquePtr m_waiting;
  const std::function<GDALDatasetUniquePtr()> m_reopen;
};

// Rows of a place come from the index in any order, and so are read first; a walk through the whole table reads on as
// long as somebody wants more.
class LayerWalk {
 public:
  explicit LayerWalk(LayerRows& rows) : m_rows(rows), m_file(rows.Borrow()), m_layer(rows.LayerOf(m_file.get())) {}
  ~LayerWalk() {
    if (m_layer) m_layer->SetSpatialFilter(nullptr);
    m_rows.Return(std::move(m_file));
  }

  HRESULT Prepare(const RowFilter& filter) {
    const GdalUse gdal;
    if (!m_layer) return m_rows.Fail(E_FILE_NOT_FOUND);
    m_layer->ResetReading();
    if (const IdentifierSet* identifiers = filter.Identifiers()) {
      for (const std::int64_t identifier : identifiers->values)
        if (const OGRFeatureUniquePtr feature{m_layer->GetFeature(identifier)})
          m_found.emplace(identifier, m_rows.reader.Read(*feature));
    } else if (filter.HasPlace()) {
      for (const WKSEnvelope& place : filter.PlaceEnvelopes()) {
        if (place.IsEmpty()) continue;
        m_layer->SetSpatialFilterRect(place.xmin, place.ymin, place.xmax, place.ymax);
        RETURN_IF_FAILED(m_rows.reader.ReadAll(*m_layer, m_found));
      }
    } else {
      m_readsOn = true;
    }
    return S_OK;
  }

  HRESULT Next(std::int64_t& identifier, std::shared_ptr<const RowValues>& values) {
    if (m_readsOn) {
      const GdalUse gdal;
      CPLErrorReset();
      const OGRFeatureUniquePtr feature{m_layer->GetNextFeature()};
      if (!feature) return CPLGetLastErrorType() >= CE_Failure ? m_rows.Fail() : S_FALSE;
      identifier = feature->GetFID();
      values = m_rows.reader.Read(*feature);
      return S_OK;
    }
    if (m_found.empty()) return S_FALSE;
    const auto next = m_found.extract(m_found.begin());
    identifier = next.key();
    values = next.mapped();
    return S_OK;
  }

 private:
  LayerRows& m_rows;
  GDALDatasetUniquePtr m_file;
  OGRLayer* m_layer;
  RowMap m_found;
  bool m_readsOn = false;
};

HRESULT LayerRows::Search(const RowFilter& filter, Walk& out) {
  const auto walk = std::make_shared<LayerWalk>(*this);
  RETURN_IF_FAILED(walk->Prepare(filter));
  out = [walk](std::int64_t& identifier, auto& values) { return walk->Next(identifier, values); };
  return S_OK;
}

}  // namespace

bool HasManyRows(OGRLayer& layer) {
  return layer.TestCapability(OLCFastSpatialFilter) && layer.TestCapability(OLCRandomRead) &&
         layer.GetFeatureCount(TRUE) > mostRowsReadAtOnce;
}

std::unique_ptr<RowSource> MakeLayerRows(const LayerReader& reader, std::string layer, GDALDatasetUniquePtr file,
                                         std::function<GDALDatasetUniquePtr()> reopen) {
  return std::make_unique<LayerRows>(reader, std::move(layer), std::move(file), std::move(reopen));
}

}  // namespace tovi
