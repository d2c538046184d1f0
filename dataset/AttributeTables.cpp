// The attribute table of a function dataset: that of the chain, or one that was built from the pixels and is stored
// with the properties.

#include "dataset/FunctionRasterDataset.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/tables/MemoryTable.h"

namespace tovi {

using ValueCounts = std::map<double, double>;

// A raster with more values than this has measurements, not classes.
constexpr std::size_t maximumClasses = 65536;

// Counts the pixels of each value, tile by tile, in the raster's own pixel type. NaN stands for
// pixels without data, which are not counted. The map keeps the values in ascending order.
static HRESULT CountValues(const Raster& raster, ValueCounts& counts) {
  constexpr TileSize tile{1024, 1024};
  constexpr PixelWindow whole;
  return ReadTiles(raster, whole, raster.view.pixelType, tile, [&](std::int32_t, std::int32_t, PixelBlock& block) {
    double values[pixelsPerRun];
    for (std::int64_t first = 0; first < block.Count(); first += pixelsPerRun) {
      const std::int64_t count = std::min(pixelsPerRun, block.Count() - first);
      LoadPixelsOrNaN(block, /*band=*/0, first, count, values);
      for (std::int64_t i = 0; i < count; ++i)
        if (!std::isnan(values[i])) ++counts[values[i]];
      // Checked after each run of pixels, so that reading a raster of measurements ends early.
      // Exactly 65536 values still pass, which is enough for any 16-bit raster.
      if (counts.size() > maximumClasses) return E_INVALIDARG;
    }
    return S_OK;
  });
}

// Values that do not fit into signed 32-bit integers need a field of doubles.
static ComPtr<BasicTable> MakeAttributeTable(const ValueCounts& counts, rstPixelType type, TextView name) {
  const bool isWide = type == rstU32;
  const auto fields = MakeFields({{.name = u"OID", .type = toviFieldOID},
                                  {.name = u"Value", .type = isWide ? toviFieldDouble : toviFieldInteger},
                                  {.name = u"Count", .type = toviFieldDouble}});
  RowMap rows;
  for (const auto& [value, count] : counts) {
    RowValues row{Variant(), isWide ? Variant(value) : Variant(static_cast<std::int32_t>(value)), Variant(count)};
    // Row numbers start at 1 and follow the ascending values: counts of {3: 10, 7: 5} give row 1
    // with 3 and 10, and row 2 with 7 and 5. Keys only grow, so the hint at the end avoids a
    // search.
    rows.emplace_hint(rows.end(), rows.size() + 1, std::make_shared<const RowValues>(std::move(row)));
  }
  return MakeMemoryTable(fields, name, std::move(rows));
}

// Only a single band of integers can have classes. The test for no bands comes first, to tell an
// unbound dataset from one with a wrong number of bands.
static HRESULT CheckHasClasses(const BasicRasterDataset::Description& about) {
  if (about.bandCount < 1) return E_PENDING;  // not bound
  if (about.bandCount > 1) return E_BAND_COUNT;
  return IsInteger(about.pixelType) ? S_OK : E_PIXEL_TYPE;
}

// Without a table, out is null and the result is S_FALSE, which is not an error.
HRESULT DatasetTools::get_AttributeTable(ITable** out) {
  RETURN_IF_FAILED(CopyToOut(m_dataset.AttributeTable().Query<ITable>(), out));
  return *out ? S_OK : S_FALSE;
}

// BuildAttributeTableFromUVCM gives its table this name, too.
HRESULT DatasetTools::CreateAttributeTableName(BSTR* out) {
  return Guard([&] { return CopyToOut(u"VAT_" + String(BaseNameOf(m_dataset.NameAndWorkspace().Path())), out); });
}

// Checks the dataset before reading any pixels, then hands over two parallel arrays, so that
// counted and supplied values are checked and stored by the same code.
HRESULT DatasetTools::BuildAttributeTable() {
  RETURN_IF_FAILED(CheckHasClasses(m_dataset.About()));
  return Guard([&]() -> HRESULT {
    ValueCounts found;
    RETURN_IF_FAILED(CountValues(*m_dataset.FullRaster(), found));
    const ComPtr<IDoubleArray> values = MakeDoubleArray(), counts = MakeDoubleArray();
    for (const auto& [value, count] : found) {
      values->Add(value);
      counts->Add(count);
    }
    return BuildAttributeTableFromUVCM(values, counts);
  });
}

// Builds the table from the distinct values of the pixels, and the number of pixels with each.
HRESULT DatasetTools::BuildAttributeTableFromUVCM(IDoubleArray* values, IDoubleArray* counts) {
  RETURN_IF_FAILED(CheckHasClasses(m_dataset.About()));
  return Guard([&]() -> HRESULT {
    const std::vector<double> listed = ElementsOf(values), counted = ElementsOf(counts);
    // Value and count belong together by index, hence the equal lengths.
    if (!values || listed.size() != counted.size()) return E_INVALIDARG;
    const PixelRange range = QueryMinMax(m_dataset.About().pixelType);
    ValueCounts all;
    for (std::size_t i = 0; i < listed.size(); ++i) {
      // For 8-bit unsigned pixels, 3.5 and 256 are both refused. NaN is refused as well, since it
      // differs from its own truncation.
      if (listed[i] != std::trunc(listed[i]) || listed[i] < range.low || listed[i] > range.high) return E_INVALIDARG;
      // A value listed twice gets one row with the sum: 5 with 2 pixels and again 5 with 3 make
      // one row with 5.
      all[listed[i]] += counted[i];
    }
    BString name;
    RETURN_IF_FAILED(CreateAttributeTableName(&name));
    m_dataset.InfoInPropertiesOrNew()->put_AttributeTable(
        MakeAttributeTable(all, m_dataset.About().pixelType, name.Text())->Identity());
    // Must follow the change of the properties, which hold the new table.
    return m_dataset.RefreshAfterPropertyChange();
  });
}

}  // namespace tovi
