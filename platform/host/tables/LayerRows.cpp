#include "platform/host/tables/LayerRows.h"

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/geometry/LayerShapes.h"

namespace tovi {
namespace {

class LayerRows final : public RowSource {
 public:
  LayerRows(const LayerReader& reader, std::string layer, GDALDatasetUniquePtr file,
            std::function<GDALDatasetUniquePtr()> reopen)
      : RowSource(reader.TableFields()),
        m_reader(reader),
        m_name(std::move(layer)),
        m_idleFile(std::move(file)),
        m_reopen(std::move(reopen)) {}

  HRESULT Count(std::int64_t& out) override;
  HRESULT FindExtent(WKSEnvelope& out) override;
  HRESULT Search(const RowFilter& filter, ReadNext& out) override;

 private:
  friend class LayerSearch;
  HRESULT Fail(HRESULT fallback = E_FAIL) const { return ChainGdalError(FromUtf8(m_name), fallback); }

  const LayerReader m_reader;
  const std::string m_name;
  std::mutex m_mutex;
  GDALDatasetUniquePtr m_idleFile;
  const std::function<GDALDatasetUniquePtr()> m_reopen;
};

// A search in the layer, which borrows the open file. The index returns the rows in an extent in any order, so they are
// read in advance. A search without conditions reads the rows one by one.
class LayerSearch : NotCopied {
 public:
  explicit LayerSearch(LayerRows& rows) : m_rows(rows) {
    const GdalUse gdal;
    const std::lock_guard lock(rows.m_mutex);
    m_file = rows.m_idleFile ? std::move(rows.m_idleFile) : rows.m_reopen();
    if (m_file) m_layer = m_file->GetLayerByName(rows.m_name.c_str());
  }
  ~LayerSearch() {
    if (m_layer) m_layer->SetSpatialFilter(nullptr);
    const std::lock_guard lock(m_rows.m_mutex);
    m_rows.m_idleFile = std::move(m_file);
  }

  template <class Use>
  HRESULT WithLayer(const Use& use) const {
    const GdalUse gdal;
    return m_layer ? use(*m_layer) : m_rows.Fail(E_FILE_NOT_FOUND);
  }
  HRESULT Prepare(const RowFilter& filter) {
    const GdalUse gdal;
    if (!m_layer) return m_rows.Fail(E_FILE_NOT_FOUND);
    m_layer->ResetReading();
    if (const IdentifierSet* identifiers = filter.Identifiers()) {
      for (const std::int64_t identifier : identifiers->values)
        if (const OGRFeatureUniquePtr feature{m_layer->GetFeature(identifier)})
          m_found.emplace(identifier, m_rows.m_reader.Read(*feature));
    } else if (filter.HasGeometry()) {
      for (const WKSEnvelope& extent : filter.GeometryEnvelopes()) {
        if (extent.IsEmpty()) continue;
        m_layer->SetSpatialFilterRect(extent.xmin, extent.ymin, extent.xmax, extent.ymax);
        RETURN_IF_FAILED(m_rows.m_reader.ReadAll(*m_layer, m_found));
      }
    } else {
      m_readsOneByOne = true;
    }
    return S_OK;
  }

  HRESULT Next(std::int64_t& identifier, std::shared_ptr<const RowValues>& values) {
    if (m_readsOneByOne) {
      const GdalUse gdal;
      CPLErrorReset();
      const OGRFeatureUniquePtr feature{m_layer->GetNextFeature()};
      if (!feature) return CPLGetLastErrorType() >= CE_Failure ? m_rows.Fail() : S_FALSE;
      identifier = feature->GetFID();
      values = m_rows.m_reader.Read(*feature);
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
  OGRLayer* m_layer = nullptr;
  RowMap m_found;
  bool m_readsOneByOne = false;
};

HRESULT LayerRows::Count(std::int64_t& out) {
  return LayerSearch(*this).WithLayer(
      [&](OGRLayer& layer) { return SetOut(std::int64_t{layer.GetFeatureCount(TRUE)}, &out); });
}
HRESULT LayerRows::FindExtent(WKSEnvelope& out) {
  return LayerSearch(*this).WithLayer([&](OGRLayer& layer) { return tovi::FindExtent(layer, out); });
}
HRESULT LayerRows::Search(const RowFilter& filter, ReadNext& out) {
  const auto search = std::make_shared<LayerSearch>(*this);
  RETURN_IF_FAILED(search->Prepare(filter));
  out = [search](std::int64_t& identifier, auto& values) { return search->Next(identifier, values); };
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
