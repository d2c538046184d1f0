#include "platform/host/tables/LargeTable.h"

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/geometry/LayerShapes.h"
#include "platform/host/tables/RowFilter.h"

namespace tovi {
namespace {

constexpr GIntBig mostRowsReadAtOnce = 2000;
constexpr int mostSearchesOfFile = 8;

class LargeTable final : public BasicTable {
 public:
  using Save = std::function<HRESULT(const Fields&, const RowMap&)>;
  LargeTable(const LayerReader& reader, GDALDatasetUniquePtr file, std::function<GDALDatasetUniquePtr()> reopen,
             TextView name, Save save)
      : BasicTable(reader.TableFields(), name),
        m_reader(reader),
        m_waiting(std::move(file)),
        m_reopen(std::move(reopen)),
        m_save(std::move(save)) {}

  HRESULT StoreRow(Row& row) override {
    return WithAll([&](BasicTable& all) { return all.StoreRow(row); });
  }
  HRESULT CreateRow(IRow** out) override {
    return WithAll([&](BasicTable& all) { return all.CreateRow(out); });
  }
  HRESULT CreateRowBuffer(IRowValues** out) override {
    return WithAll([&](BasicTable& all) { return all.CreateRowBuffer(out); });
  }
  HRESULT GetRow(std::int64_t identifier, IRow** out) override {
    const HRESULT result = BasicTable::GetRow(identifier, out);
    return result == S_FALSE ? E_FAIL : result;
  }
  HRESULT RowCount(IQueryFilter* filter, std::int64_t* out) override {
    if (!filter && !m_hasAll) return CountRows(out);
    return WithAll([&](BasicTable& all) { return all.RowCount(filter, out); });
  }
  HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override {
    return WithAll([&](BasicTable& all) { return all.Update(filter, recycling, out); });
  }
  HRESULT Insert(VARIANT_BOOL buffering, ICursor** out) override {
    return WithAll([&](BasicTable& all) { return all.Insert(buffering, out); });
  }
  HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override;
  using BasicTable::Search;
  HRESULT QueryExtent(WKSEnvelope& out) override;

  GDALDatasetUniquePtr Borrow() {
    const std::lock_guard lock(m_mutex);
    return m_waiting ? std::move(m_waiting) : m_reopen();
  }
  void Return(GDALDatasetUniquePtr file) {
    const std::lock_guard lock(m_mutex);
    m_waiting = std::move(file);
  }
  OGRLayer* LayerOf(GDALDataset* file) const { return file ? file->GetLayerByName(ToUtf8(m_name).c_str()) : nullptr; }
  const LayerReader& Reader() const { return m_reader; }

 private:
  HRESULT ReadAll();
  HRESULT CountRows(std::int64_t* out);
  template <class Use>
  HRESULT WithAll(Use&& use) {
    RETURN_IF_FAILED(ReadAll());
    return use(*m_all);
  }

  const LayerReader m_reader;
  std::mutex m_mutex;
  GDALDatasetUniquePtr m_waiting;
  const std::function<GDALDatasetUniquePtr()> m_reopen;
  const Save m_save;
  std::atomic<int> m_searches{0};
  std::mutex m_readingMutex;
  std::atomic<bool> m_hasAll{false};
  ComPtr<BasicTable> m_all;
};

// Rows from the file. Those of a place come from its index in any order, and so are read first; a search of the whole
// table reads on as long as somebody wants more.
class FileCursor final : public BasicCursor {
 public:
  FileCursor(ComPtr<LargeTable> table, IQueryFilter* filter, bool recycles)
      : BasicCursor(table, filter, recycles), m_owner(std::move(table)), m_file(m_owner->Borrow()) {}
  ~FileCursor() override {
    if (OGRLayer* const layer = m_owner->LayerOf(m_file.get())) layer->SetSpatialFilter(nullptr);
    m_owner->Return(std::move(m_file));
  }

  HRESULT Prepare(IQueryFilter* filter) {
    m_layer = m_owner->LayerOf(m_file.get());
    if (!m_layer) return ChainGdalError(m_owner->Name(), E_FILE_NOT_FOUND);
    RETURN_IF_FAILED(m_rowFilter.Prepare(*m_owner, filter));
    m_layer->ResetReading();
    if (const IdentifierSet* identifiers = m_rowFilter.Identifiers()) {
      for (const std::int64_t identifier : identifiers->values)
        if (const OGRFeatureUniquePtr feature{m_layer->GetFeature(identifier)})
          m_found.emplace(identifier, m_owner->Reader().Read(*feature));
    } else if (m_rowFilter.HasPlace()) {
      for (const WKSEnvelope& place : m_rowFilter.PlaceEnvelopes()) {
        if (place.IsEmpty()) continue;
        m_layer->SetSpatialFilterRect(place.xmin, place.ymin, place.xmax, place.ymax);
        RETURN_IF_FAILED(m_owner->Reader().ReadAll(*m_layer, m_found));
      }
    } else {
      m_readsOn = true;
    }
    return S_OK;
  }

  HRESULT Next(IRow** out) override {
    *out = nullptr;
    return Guard([&]() -> HRESULT {
      while (true) {
        if (m_readsOn) {
          CPLErrorReset();
          const OGRFeatureUniquePtr feature{m_layer->GetNextFeature()};
          if (!feature) return CPLGetLastErrorType() >= CE_Failure ? ChainGdalError(m_owner->Name()) : S_FALSE;
          m_found.emplace(feature->GetFID(), m_owner->Reader().Read(*feature));
        }
        if (m_found.empty()) return S_FALSE;
        const auto next = m_found.extract(m_found.begin());
        if (!m_rowFilter.Accepts(next.key(), *next.mapped())) continue;
        const ComPtr<Row> row = NewRow();
        row->Show(next.key(), next.mapped());
        return HandOut(row, out);
      }
    });
  }
  using BasicCursor::Next;

 private:
  ComPtr<LargeTable> m_owner;
  GDALDatasetUniquePtr m_file;
  OGRLayer* m_layer = nullptr;
  RowFilter m_rowFilter;
  RowMap m_found;
  bool m_readsOn = false;
};

HRESULT LargeTable::ReadAll() {
  const std::lock_guard lock(m_readingMutex);
  if (m_hasAll) return S_OK;
  return Guard([&]() -> HRESULT {
    GDALDatasetUniquePtr file = Borrow();
    OGRLayer* const layer = LayerOf(file.get());
    if (!layer) return ChainGdalError(m_name, E_FILE_NOT_FOUND);
    RowMap rows;
    RETURN_IF_FAILED(m_reader.ReadAll(*layer, rows));
    m_all = MakeMemoryTable(m_fields, m_name, std::move(rows), m_save);
    m_hasAll = true;
    return S_OK;
  });
}

HRESULT LargeTable::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (m_hasAll || ++m_searches > mostSearchesOfFile)
    return WithAll([&](BasicTable& all) { return all.Search(filter, recycling, out); });
  return Guard([&]() -> HRESULT {
    const auto cursor = Make<FileCursor>(this, filter, recycling != VARIANT_FALSE);
    RETURN_IF_FAILED(cursor->Prepare(filter));
    return HandOut(cursor, out);
  });
}

HRESULT LargeTable::CountRows(std::int64_t* out) {
  if (!out) return E_POINTER;
  GDALDatasetUniquePtr file = Borrow();
  OGRLayer* const layer = LayerOf(file.get());
  *out = layer ? layer->GetFeatureCount(TRUE) : 0;
  const HRESULT result = layer ? S_OK : ChainGdalError(m_name, E_FILE_NOT_FOUND);
  Return(std::move(file));
  return result;
}

HRESULT LargeTable::QueryExtent(WKSEnvelope& out) {
  if (m_hasAll) return m_all->QueryExtent(out);
  GDALDatasetUniquePtr file = Borrow();
  OGRLayer* const layer = LayerOf(file.get());
  const HRESULT result = layer ? FindExtent(*layer, out) : ChainGdalError(m_name, E_FILE_NOT_FOUND);
  Return(std::move(file));
  return result;
}

}  // namespace

bool IsLargeTable(OGRLayer& layer) {
  return layer.TestCapability(OLCFastSpatialFilter) && layer.TestCapability(OLCRandomRead) &&
         layer.GetFeatureCount(TRUE) > mostRowsReadAtOnce;
}

ComPtr<BasicTable> MakeLargeTable(const LayerReader& reader, GDALDatasetUniquePtr file,
                                  std::function<GDALDatasetUniquePtr()> reopen, TextView name, LargeTable::Save save) {
  return Make<LargeTable>(reader, std::move(file), std::move(reopen), name, std::move(save));
}

}  // namespace tovi
