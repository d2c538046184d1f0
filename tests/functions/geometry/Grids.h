// Helpers for tests of functions that change the location of rasters.
#pragma once

#include "tests/Support.h"

namespace tovi::test {

inline void ExpectGrid(const Grid& grid, const WKSEnvelope& extent, std::int32_t columns, std::int32_t rows,
                       double tolerance = 1e-9) {
  EXPECT_NEAR(grid.extent.xmin, extent.xmin, tolerance);
  EXPECT_NEAR(grid.extent.ymin, extent.ymin, tolerance);
  EXPECT_NEAR(grid.extent.xmax, extent.xmax, tolerance);
  EXPECT_NEAR(grid.extent.ymax, extent.ymax, tolerance);
  EXPECT_EQ(grid.columns, columns);
  EXPECT_EQ(grid.rows, rows);
}

// Checks that Bind fails with this code, and that its message contains these words.
inline void ExpectRefusal(const char* function, const Named& values, HRESULT code, TextView words) {
  ComPtr<BasicRasterDataset> dataset;
  ClearErrors();
  EXPECT_EQ(Bind(function, values, dataset), code) << ToUtf8(words);
  EXPECT_NE(ErrorText().find(words), String::npos) << ToUtf8(ErrorText());
}

inline Named operator+(Named first, const Named& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

inline Variant Reference(const char* definition) { return Variant(MakeSpatialReference(definition)); }

// Returns the EPSG code of the raster's spatial reference; 0 if it has none.
inline std::int32_t CodeOf(const ComPtr<Raster>& raster) {
  std::int32_t code = 0;
  if (raster->view.grid.reference) raster->view.grid.reference->get_FactoryCode(&code);
  return code;
}

}  // namespace tovi::test
