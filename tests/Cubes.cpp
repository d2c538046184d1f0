/*
 * Joins separate rasters into one multidimensional raster that stays in memory. The overloads
 * gather the slices and describe their dimensions, then hand both to a dataset that forwards a
 * read to the slice selected by the raster's view. Slices are found purely by position, so their
 * order must match the cube's description: one variable after the other, the last dimension
 * varying fastest.
 */
#include "tests/Cubes.h"

namespace tovi::test {
namespace {

class CubeInMemory final : public BasicRasterDataset {
 public:
  // At least one slice is required, because the general description comes from the first. The body
  // uses m_slices, since the parameter has already been moved from.
  CubeInMemory(std::vector<ComPtr<Raster>> slices, CubeInfo cube) : m_slices(std::move(slices)) {
    m_about = m_slices.front()->view.Dataset()->About();
    m_about.isComputed = true;
    if (!MovesPixels(m_about.transform)) m_about.cells = Cells::OfReaderOnAnyMap;
    m_about.slices = Make<MultidimensionalInfo>(std::move(cube));
  }

  HRESULT ReadPixels(std::int64_t column, std::int64_t row, const Raster& raster, PixelBlock& block) override {
    // If the view selects several slices, the first one is read. A selection that matches nothing
    // gives a cleared block and still counts as success.
    const std::vector<Slice> first = MatchSlices(m_about.slices->cube, raster.view.slices).Slices(/*limit=*/1);
    if (first.empty()) {
      block.Clear();
      return S_OK;
    }
    // The index counts within its variable, so the slices of earlier variables are added. With
    // variables of 3 and 2 slices, index 1 of the second variable is position 3 + 1 = 4.
    std::int64_t position = first[0].index;
    for (std::size_t i = 0; i < first[0].variable; ++i) position += m_about.slices->cube.variables[i].SliceCount();
    const ComPtr<Raster>& slice = m_slices[static_cast<std::size_t>(position)];
    RasterView view = raster.view;
    // The slice is an ordinary raster, so the selection is dropped. Bands keep their order and
    // index, and just their source changes to the dataset of that slice.
    view.slices = {};
    for (BandOf& band : view.bands) band.dataset = slice->view.bands[static_cast<std::size_t>(band.index)].dataset;
    return Make<Raster>(std::move(view))->Read(column, row, block, /*readsOutside=*/true);
  }

  // All other properties are those of the first slice.
  HRESULT GetBandProperty(const char16_t* name, std::int32_t band, VARIANT* out) override {
    // A property set on the whole cube hides the first slice's property of the same name.
    const Variant* const own = band == wholeRaster ? m_properties.Find(View(name)) : nullptr;
    return own ? VariantCopy(out, *own) : First().GetBandProperty(name, band, out);
  }
  HRESULT GetAllBandProperties(std::int32_t band, IStringArray** names, IVariantArray** values) override {
    return First().GetAllBandProperties(band, names, values);
  }
  String BandName(std::int32_t index) const override { return First().BandName(index); }
  ComPtr<IUnknown> AttributeTable() const override { return First().AttributeTable(); }
  ComPtr<IUnknown> Colormap() const override { return First().Colormap(); }
  HRESULT SetBandProperty(const char16_t* name, std::int32_t band, const VARIANT& value) override {
    if (band != wholeRaster) return E_NOTIMPL;
    m_properties.Put(View(name), value);
    return S_OK;
  }

 private:
  BasicRasterDataset& First() const { return *m_slices.front()->view.bands.front().dataset; }

  NamedValues m_properties;
  const std::vector<ComPtr<Raster>> m_slices;
};

ComPtr<Raster> Join(std::vector<ComPtr<Raster>> slices, const String& variable, std::vector<CubeDimension> dimensions) {
  return MakeCube(std::move(slices), {.variables = {{variable, std::move(dimensions)}}});
}

}  // namespace

ComPtr<Raster> MakeCube(std::vector<ComPtr<Raster>> slices, CubeInfo cube) {
  return Make<CubeInMemory>(std::move(slices), std::move(cube))->FullRaster();
}

ComPtr<Raster> MakeCube(const CubePicture& picture) {
  std::vector<ComPtr<Raster>> slices;
  for (const Picture& slice : picture.slices) slices.push_back(MakeRaster(slice));
  return Join(std::move(slices), picture.variable, picture.dimensions);
}

ComPtr<Raster> MakeCube(std::vector<ComPtr<Raster>> days) {
  CubeDimension time{u"StdTime"};
  // Three rasters get the pairs (1, 1), (2, 2) and (3, 3). The size is read here, before the
  // vector is moved away below.
  for (double day = 1; day <= static_cast<double>(days.size()); ++day) time.values.push_back({day, day});
  return Join(std::move(days), u"sst", {time});
}

ComPtr<Raster> MakeRandomCubeWithHoles(std::int32_t times, rstPixelType type, double days) {
  std::vector<ComPtr<Raster>> slices;
  CubeDimension time{u"StdTime"};
  for (std::int32_t i = 1; i <= times; ++i) {
    slices.push_back(MakeRandomRasterWithHoles(1, type, static_cast<std::uint32_t>(i)));
    // Times that are 7 days apart become 1, 8, 15 and so on.
    time.values.push_back({1 + days * (i - 1), 1 + days * (i - 1)});
  }
  return Join(std::move(slices), u"sst", {time});
}

ComPtr<Raster> At(const ComPtr<Raster>& raster, const char16_t* dimension, double value) {
  const ComPtr<Raster> chosen = raster->Copy();
  // The assignment replaces an earlier selection, so nested calls don't combine: the outer one
  // wins. The caller's raster keeps its own selection.
  chosen->view.slices.entries = {{/*variable=*/u"", dimension, {{value, value}}}};
  return chosen;
}

}  // namespace tovi::test
