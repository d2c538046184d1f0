// Cursors over the features that a function finds.
#include "framework/RasterFunctionTable.h"
#include "platform/host/geometry/Projecting.h"
#include "platform/parallel/Threads.h"
#include "platform/toolkit/arguments/Opening.h"

namespace tovi {
namespace {

// Borrows a bound function from the table.
class FunctionCursor : public BasicCursor {
 public:
  FunctionCursor(ComPtr<RasterFunctionTable> table, ComPtr<IRasterFunction> function, IQueryFilter* filter,
                 bool recycles)
      : BasicCursor(table, filter, recycles), m_owner(std::move(table)), m_function(std::move(function)) {}
  ~FunctionCursor() override { m_owner->ReleaseFunction(m_function); }

 protected:
  ComPtr<RasterFunctionTable> m_owner;
  ComPtr<IRasterFunction> m_function;
};

// The function runs the query itself and fills one row after the other.
class QueryCursor final : public FunctionCursor {
 public:
  using FunctionCursor::FunctionCursor;
  ~QueryCursor() override { m_query->EndQuery(); }

  HRESULT Prepare(IQueryFilter* filter) { return m_query->BeginQuery(filter, /*properties=*/nullptr); }

 private:
  HRESULT FindNext(Row& row) override {
    if (IsCancelled()) return E_CANCELLED;
    row.Clear();
    return m_query->NextRow(&row);
  }

  const ComPtr<IVectorizationFunction2> m_query = m_function.Query<IVectorizationFunction2>();
};

// The function processes the raster in tiles, and the cursor applies the filter to their features. So only the features
// of one tile are in memory, however large the raster is.
class TileCursor final : public FunctionCursor {
 public:
  using FunctionCursor::FunctionCursor;

  HRESULT Prepare(IQueryFilter* filter);

 private:
  HRESULT FindNext(Row& row) override;
  HRESULT OpenNextTile();

  const ComPtr<IVectorizationFunction> m_vectorizer = m_function.Query<IVectorizationFunction>();
  RowFilter m_rowFilter;
  ComPtr<Raster> m_raster;  // a constant, which only tells the function the grid and the slices
  std::int32_t m_tileWidth = 0, m_tileHeight = 0;
  std::int32_t m_nextTileColumn = 0, m_nextTileRow = 0;  // of its first pixel
  ComPtr<ICursor> m_featuresOfTile;
};

std::int32_t TileSide(IPropertySet* properties, const char16_t* name) {
  std::int32_t size = 0;
  return To(PropertyOf(properties, name), size) && size > 0 ? size : 512;  // the default
}

// Returns the part of a grid that covers an area, in whole cells; without columns if they do not overlap. The
// border between two cells belongs to the right and the lower one.
Grid CutGrid(const Grid& grid, const WKSEnvelope& area) {
  const WKSEnvelope box = PartOf(grid.extent, grid.reference, area);
  if (box.IsEmpty()) return {};
  const double width = grid.CellWidth(), height = grid.CellHeight();
  const double left = std::floor((box.xmin - grid.extent.xmin) / width) * width + grid.extent.xmin;
  const double top = grid.extent.ymax - std::floor((grid.extent.ymax - box.ymax) / height) * height;
  const auto columns = static_cast<std::int32_t>(std::max(std::ceil((box.xmax - left) / width), 1.0));
  const auto rows = static_cast<std::int32_t>(std::max(std::ceil((top - box.ymin) / height), 1.0));
  return {{left, top - rows * height, left + columns * width, top}, columns, rows, grid.reference};
}

HRESULT TileCursor::Prepare(IQueryFilter* filter) {
  ComPtr<IRasterInfo3> info;
  ComPtr<IPropertySet> properties;
  RasterShape shape;
  RETURN_IF_FAILED(m_rowFilter.Prepare(*m_owner, filter));
  RETURN_IF_FAILED(m_function->get_RasterInfo(&info));
  m_vectorizer->GetVectorizationProperties(&properties);  // a function may have none
  if (!ShapeOf(Variant(info), shape)) return E_FAIL;
  RETURN_IF_FAILED(OpenRaster(Variant(1), {shape.grid, /*bands=*/1}, m_raster));
  if (const ComPtr<IGeometry> area = TermsOf(filter).geometry) {
    ComPtr<IEnvelope> envelope;
    RETURN_IF_FAILED(area->get_Envelope(&envelope));
    RETURN_IF_FAILED(envelope->Project(shape.grid.reference));
    m_raster->view.grid = CutGrid(shape.grid, CoordsOf(envelope));
  }
  const ComPtr<IPropertySet> settings = CallGetter(m_owner, &RasterFunctionTable::get_Properties);
  if (const auto shown = ObjectOf<Raster>(PropertyOf(settings, slicesOfFeatures)))
    m_raster->view.slices = shown->view.slices;
  m_raster->view.request = m_raster->view.grid.extent;  // the features of all tiles belong to one request
  m_raster->view.readsAllMosaicItems = m_raster->view.hasDefaultResampling = true;
  m_tileWidth = TileSide(properties, u"tx");
  m_tileHeight = TileSide(properties, u"ty");
  return S_OK;
}

// Opens tiles from left to right, then down. S_FALSE after the last one.
HRESULT TileCursor::OpenNextTile() {
  const Grid& grid = m_raster->view.grid;
  if (grid.columns < 1 || m_nextTileRow >= grid.rows) return S_FALSE;
  const std::int32_t endColumn = m_nextTileColumn + std::min(m_tileWidth, grid.columns - m_nextTileColumn);
  const std::int32_t endRow = m_nextTileRow + std::min(m_tileHeight, grid.rows - m_nextTileRow);
  const PixelRectangle window{static_cast<double>(m_nextTileColumn), static_cast<double>(m_nextTileRow),
                              static_cast<double>(endColumn), static_cast<double>(endRow)};
  const bool isLastInRow = endColumn == grid.columns;
  m_nextTileColumn = isLastInRow ? 0 : endColumn;
  if (isLastInRow) m_nextTileRow = endRow;
  ComPtr<IRecordSet> records;
  RETURN_IF_FAILED(m_vectorizer->Vectorize(window, m_raster, &records));
  return records ? records->get_Cursor(/*recycling=*/VARIANT_TRUE, &m_featuresOfTile) : S_OK;
}

HRESULT TileCursor::FindNext(Row& row) {
  while (true) {
    if (IsCancelled()) return E_CANCELLED;
    ComPtr<IRow> feature;
    const HRESULT result = m_featuresOfTile ? m_featuresOfTile->Next(&feature) : S_FALSE;
    if (Failed(result)) return result;
    if (result != S_OK) {
      m_featuresOfTile = nullptr;
      if (const HRESULT opened = OpenNextTile(); opened != S_OK) return opened;
      continue;
    }
    RETURN_IF_FAILED(row.CopyValuesOf(*feature.Query<Row>()));
    if (m_rowFilter.Accepts(row)) return S_OK;
  }
}

template <class Cursor>
HRESULT Open(const ComPtr<Cursor>& cursor, IQueryFilter* filter, ICursor** out) {
  RETURN_IF_FAILED(cursor->Prepare(filter));
  return CopyToOut(cursor, out);
}

}  // namespace

HRESULT OpenFunctionCursor(const ComPtr<RasterFunctionTable>& table, IQueryFilter* filter, bool recycles,
                           ICursor** out) {
  ComPtr<IRasterFunction> function;
  RETURN_IF_FAILED(table->AcquireFunction(&function));
  if (function.Query<IVectorizationFunction2>())
    return Open(Make<QueryCursor>(table, function, filter, recycles), filter, out);
  return Open(Make<TileCursor>(table, function, filter, recycles), filter, out);
}

}  // namespace tovi
