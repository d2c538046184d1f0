// Rasters of trends with given coefficients.
#pragma once

#include "platform/host/multidimensional/MultidimensionalInfo.h"
#include "platform/names/Names.h"
#include "tests/Cubes.h"
#include "tests/functions/display/OneRow.h"

namespace tovi::test {

using Properties = std::vector<std::pair<const char16_t*, Variant>>;

// The set converts to a Variant on return, so it can be passed directly as the value of a dataset
// property.
inline Variant SetOf(const Properties& properties) {
  const ComPtr<IPropertySet> set = MakePropertySet();
  for (const auto& [name, value] : properties) set->SetProperty(name, value);
  return set;
}

// A trend along a dimension. The series from 100 to 400 is reduced to a single value of this dimension.
struct Trend {
  // Each inner list has one value per pixel, row after row. There must be at least one band,
  // because the first one determines the number of columns.
  std::vector<Values> coefficients;  // band by band
  Properties parameters;
  const char16_t* dimension = u"StdTime";
  rstPixelType type = rstF64;
  const char16_t* property = c_name_TrendParameters;
  // Must divide the number of values in a band. With six values and two rows, there are three
  // columns.
  std::int32_t rows = 1;
  // Each entry makes one slice, given by its beginning and end.
  std::vector<DimensionValue> dimensionValues = {{100, 400}};
};
inline ComPtr<Raster> MakeTrend(const Trend& trend) {
  CubeDimension dimension{trend.dimension};
  dimension.PutValues(trend.dimensionValues);
  const Picture picture{.columns = static_cast<std::int32_t>(trend.coefficients[0].size()) / trend.rows,
                        .rows = trend.rows,
                        .type = trend.type,
                        .bands = trend.coefficients};
  // Each slice gets the same picture, so slices differ only in their dimension value.
  const ComPtr<Raster> raster =
      MakeCube({.dimensions = {dimension}, .slices = std::vector<Picture>(trend.dimensionValues.size(), picture)});
  Properties parameters = trend.parameters;
  // Taken from the same member as the cube's dimension, so that the two names agree.
  parameters.push_back({u"DimensionName", Variant(trend.dimension)});
  // The trend is described on the dataset, not on the raster. ASSERT_EQ cannot be used here,
  // because it needs a function that returns void.
  EXPECT_EQ(raster->view.Dataset()->SetProperty(trend.property, SetOf(parameters)), S_OK);
  return raster;
}
// Makes trends over time at the depths 10 and 20, with one pixel each.
inline ComPtr<Raster> MakeDeepTrend(const std::vector<double>& upper, const std::vector<double>& lower,
                                    const Properties& parameters) {
  // Time has a single value, so the two slices differ only in depth: the first is at 10, the
  // second at 20.
  CubeDimension time{u"StdTime"}, depth{u"depth"};
  time.PutValues({{100, 400}});
  depth.PutValues({{10, 10}, {20, 20}});
  std::vector<Picture> slices(2, {.columns = 1, .rows = 1});
  // Each coefficient becomes a band of its own with one pixel, so {1, 0} is slope 1 and intercept
  // 0.
  for (const double coefficient : upper) slices[0].bands.push_back({coefficient});
  for (const double coefficient : lower) slices[1].bands.push_back({coefficient});
  const ComPtr<Raster> raster = MakeCube({.dimensions = {time, depth}, .slices = slices});
  Properties all = parameters;
  // The model runs along time. Depth is the dimension that predictions have to keep.
  all.push_back({u"DimensionName", Variant(u"StdTime")});
  EXPECT_EQ(raster->view.Dataset()->SetProperty(c_name_TrendParameters, SetOf(all)), S_OK);
  return raster;
}
// Makes an input for ExpectConsistentReads.
inline ComPtr<Raster> MakeRandomTrendWithHoles(std::int32_t bands, const Properties& parameters) {
  const ComPtr<Raster> speckled = MakeRandomRasterWithHoles(bands);
  // MakeTrend derives the columns from the rows and the number of values, which restores the shape
  // of the random raster.
  Trend trend{.coefficients = {}, .parameters = parameters, .rows = speckled->view.grid.rows};
  for (std::int32_t band = 0; band < bands; ++band) trend.coefficients.push_back(Read(speckled, band));
  return MakeTrend(trend);
}

}  // namespace tovi::test
