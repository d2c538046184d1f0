// Rasters whose bands have names and wavelengths, and other helpers for tests of band functions.
#pragma once

#include "platform/names/Names.h"
#include "tests/Support.h"

namespace tovi::test {

// Makes one row of pixels.
inline ComPtr<Raster> RowOfBands(rstPixelType type, const std::vector<Values>& bands) {
  return MakeRaster({.columns = static_cast<std::int32_t>(bands[0].size()), .rows = 1, .type = type, .bands = bands});
}

// Makes one pixel whose bands contain their own indices, so that the values of an output show which bands it has.
inline ComPtr<Raster> NumberedBands(std::int32_t count) {
  std::vector<Values> bands;
  for (std::int32_t band = 0; band < count; ++band) bands.push_back({band});
  return RowOfBands(rstU8, bands);
}

// Returns the first pixel of each band.
inline Values SpectrumOf(const ComPtr<Raster>& raster) {
  Values spectrum;
  for (std::int32_t band = 0; band < raster->BandCount(); ++band) spectrum.push_back(Read(raster, band)[0]);
  return spectrum;
}

// Returns the same pixels with key properties: of the whole raster, and lists with a value for each band (empty if
// unset).
using BandProperties = std::vector<std::pair<const char16_t*, std::vector<Variant>>>;
inline ComPtr<Raster> Described(const ComPtr<Raster>& raster, const BandProperties& ofBands, const Named& ofAll = {}) {
  const auto described = Apply("IdentityFunction", {{u"Raster", ValueOf(raster)}});
  BasicRasterDataset& dataset = *described->view.Dataset();
  for (const auto& [name, value] : ofAll) EXPECT_EQ(dataset.SetProperty(name, value), S_OK);
  for (const auto& [name, values] : ofBands)
    for (std::size_t band = 0; band < values.size(); ++band)
      if (!IsEmpty(values[band])) dataset.SetBandProperty(name, static_cast<std::int32_t>(band), values[band]);
  return described;
}

// Return lists as values of arguments.
inline Variant Longs(const std::vector<std::int32_t>& list) { return MakeLongArray(list); }
inline Variant Doubles(const std::vector<double>& list) { return MakeDoubleArray(list); }
inline Variant Texts(std::initializer_list<String> list) { return MakeStringArray(std::vector<String>(list)); }

// Returns arguments: "Raster", and more.
inline Named With(const ComPtr<Raster>& raster, Named more = {}) {
  more.emplace_back(u"Raster", ValueOf(raster));
  return more;
}

// Checks that the function fails with this code, and that its message names the argument.
inline void ExpectRefusal(const char* function, const Named& values, HRESULT code, const std::string& argument) {
  ComPtr<BasicRasterDataset> dataset;
  EXPECT_EQ(Bind(function, values, dataset), code) << argument;
  EXPECT_NE(ToUtf8(ErrorText()).find(argument), std::string::npos) << argument << ": " << ToUtf8(ErrorText());
}

// Lets the function compute in this type, and reads the whole raster.
inline ComPtr<PixelBlock> ReadAs(const ComPtr<Raster>& raster, rstPixelType type, HRESULT expected = S_OK) {
  const auto view = ComputedInType(raster, type);
  auto block = PixelBlock::Create(view->view.grid.columns, view->view.grid.rows, view->BandCount(), type);
  EXPECT_EQ(view->Read(0, 0, *block), expected);
  return block;
}

}  // namespace tovi::test
