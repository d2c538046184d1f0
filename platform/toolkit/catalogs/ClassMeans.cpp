/*
 * Averages the pixels of a raster by class and band. The class areas are burnt into a second
 * raster that takes over the grid of the first, so a pixel has the same position in both, and the
 * two are read tile by tile. The tile of class values tells ClassSums to which sums a pixel
 * belongs, and the means are taken after the last tile. The sorted map from ReadClassNames gives
 * names, sums and means their common order.
 */
#include "platform/toolkit/catalogs/ClassMeans.h"

#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/Tiles.h"
#include "platform/host/tables/Numbers.h"
#include "platform/toolkit/arguments/FunctionCall.h"

namespace tovi {
namespace {

constexpr std::int32_t tileSide = 512, pieceSide = 128;  // the pieces of a tile are read in parallel

std::int32_t FindField(ITable& table, const char16_t* name) {
  std::int32_t field = -1;
  return Succeeded(table.FindField(name, &field)) ? field : -1;
}

HRESULT GetRowIntegerValue(IRow& row, std::int32_t field, std::int32_t& out) {
  Variant value;
  RETURN_IF_FAILED(row.get_Value(field, &value));
  const std::optional<double> number = NumberIn(value);
  return number && To(Variant(*number), out) ? S_OK : E_FAIL;
}

class ClassSums {
 public:
  ClassSums(const std::map<std::int32_t, String>& classes, std::int32_t bands)
      : m_bands(static_cast<std::size_t>(bands)), m_entries(classes.size() * m_bands) {
    // The map is sorted, so places count up from 0 in the order of class values. With the classes
    // 3 and 7 and four bands, class 7 gets place 1 and its sums begin at element 4.
    for (const auto& [value, name] : classes) m_places.emplace(value, m_places.size());
  }

  // Adds the pixels of a piece that begins at (column, row) of the tile of class values.
  HRESULT Add(const PixelBlock& classes, std::int32_t column, std::int32_t row, const PixelBlock& piece) {
    const std::int32_t width = piece.Width();
    std::vector<double> values(static_cast<std::size_t>(width));
    std::vector<Entry*> entries(values.size());
    for (std::int32_t y = 0; y < piece.Height(); ++y) {
      const std::int64_t first = std::int64_t{y} * width;
      // The same pixel has another index in the tile than in the piece: in a tile 512 pixels wide,
      // row 2 of a piece at (128, 128) begins at 130 * 512 + 128 = 66688.
      const std::int64_t firstClass = std::int64_t{row + y} * classes.Width() + column;
      bool hasPixels = false;
      for (std::int32_t x = 0; x < width; ++x) {
        Entry*& entry = entries[static_cast<std::size_t>(x)];
        entry = nullptr;
        if (!classes.Mask(0).IsValid(firstClass + x) || !piece.Mask(0).IsValid(first + x)) continue;
        const auto place = m_places.find(classes.Pixels<std::int32_t>(0)[firstClass + x]);
        // A class value that is not in the map has no sums, so the computation fails instead of
        // dropping its pixels.
        if (place == m_places.end()) return E_FAIL;
        entry = &m_entries[place->second * m_bands];
        hasPixels = true;
      }
      for (std::int32_t band = 0; hasPixels && band < piece.Bands(); ++band) {
        // Pixels that are invalid in this band arrive as NaN and are left out below, like infinite
        // values. The bands of a class can therefore have different counts.
        LoadPixelsOrNaN(piece, band, first, width, values.data());
        for (std::size_t x = 0; x < values.size(); ++x)
          if (entries[x] && std::isfinite(values[x])) entries[x][band].Add(values[x]);
      }
    }
    return S_OK;
  }

  std::vector<double> Means() const {
    std::vector<double> means;
    for (const Entry& entry : m_entries)
      means.push_back(entry.count > 0 ? entry.sum / static_cast<double>(entry.count) : std::nan(""));
    return means;
  }

 private:
  struct Entry {
    double sum = 0;
    std::int64_t count = 0;

    void Add(double value) {
      sum += value;
      ++count;
    }
  };
  // Must stay before m_entries, because the constructor computes the size of m_entries from it.
  std::size_t m_bands;
  std::vector<Entry> m_entries;                  // for each class, one element per band
  std::map<std::int32_t, std::size_t> m_places;  // index of each class value
};

}  // namespace

const char16_t* ClassFieldOf(ITable& features) {
  for (const char16_t* name : {u"Classvalue", u"Value"})
    if (FindField(features, name) >= 0) return name;
  return nullptr;
}

HRESULT ReadClassNames(ITable& features, std::map<std::int32_t, String>& out) {
  out.clear();
  const char16_t* const classFieldName = ClassFieldOf(features);
  if (!classFieldName) return E_FAIL;
  const std::int32_t classField = FindField(features, classFieldName);
  const std::int32_t nameField = FindField(features, u"Classname");
  return ForEachRow(features, /*filter=*/nullptr, [&](IRow& row) -> HRESULT {
    std::int32_t classValue = -1;
    RETURN_IF_FAILED(GetRowIntegerValue(row, classField, classValue));
    if (classValue < 0) return E_FAIL;
    if (out.contains(classValue)) return S_OK;
    // Remains the name if there is no name field, so class 5 is called "5".
    Variant name(classValue);
    if (nameField >= 0) {
      RETURN_IF_FAILED(row.get_Value(nameField, &name));
      if (!IsNumeric(name) && (name.vt != VT_BSTR || !name.bstrVal)) return E_FAIL;
    }
    out.emplace(classValue, To<String>(name));
    return S_OK;
  });
}

HRESULT ComputeClassMeanSpectra(const ComPtr<Raster>& raster, ITable* features, std::vector<String>& names,
                                std::vector<double>& means) {
  names.clear();
  means.clear();
  if (!raster || !features) return E_INVALIDARG;
  if (!IsReal(raster->view.pixelType)) return E_NOTIMPL;
  const char16_t* const classField = ClassFieldOf(*features);
  if (!classField) return E_FAIL;

  ComPtr<Raster> classRaster;
  const FunctionCall burn{u"RasterizeFeatureClassFunction",
                          {{u"Raster", raster}, {u"FeatureClass", features}, {u"ClassIndexField", classField}}};
  RETURN_IF_FAILED(ApplyFunction(burn, classRaster));
  const Grid& grid = classRaster->view.grid = raster->view.grid;
  // Class values must not be interpolated: between the classes 2 and 4, a mean would yield class
  // 3.
  classRaster->view.resampling = rstNearest;

  std::map<std::int32_t, String> classes;
  RETURN_IF_FAILED(ReadClassNames(*features, classes));
  ClassSums sums(classes, raster->BandCount());
  for (std::int32_t row = 0; row < grid.rows; row += tileSide)
    for (std::int32_t column = 0; column < grid.columns; column += tileSide) {
      const std::int32_t width = std::min(tileSide, grid.columns - column);
      const std::int32_t height = std::min(tileSide, grid.rows - row);
      const auto tile = PixelBlock::Create(width, height, /*bands=*/1, rstS32);
      RETURN_IF_FAILED(classRaster->Read(column, row, *tile));
      // Without a class value in the tile there is nothing to add, which saves reading all bands
      // of the raster here.
      if (!tile->Mask(0).AnyValid()) continue;
      RETURN_IF_FAILED(
          ReadTiles(*raster, {column, row, width, height}, raster->view.pixelType, {pieceSide, pieceSide},
                    [&](std::int32_t x, std::int32_t y, PixelBlock& piece) { return sums.Add(*tile, x, y, piece); }));
    }
  // The results are filled only after all tiles have been read, so both stay empty if a step above
  // fails.
  for (const auto& [value, name] : classes) names.push_back(name);
  means = sums.Means();
  return S_OK;
}

}  // namespace tovi
