// Key properties travel up a chain: each function passes on those of its first input.
#include "platform/pelmora/function/RasterFunction.h"
#include "platform/vorlish/Names.h"

namespace tovi {

// Null until a Bind has succeeded, because only then is there a helper with a raster. The methods
// below take that as having no input.
ComPtr<Raster> BasicFunction::BoundRaster() const {
  ComPtr<IRaster> input;
  if (m_helper) m_helper->get_Raster(&input);
  return input.Query<Raster>();
}

namespace {

BasicRasterDataset* DatasetOf(const ComPtr<Raster>& raster) { return raster ? raster->view.Dataset() : nullptr; }

// The band of a dataset behind an output band; its dataset is null when there is none.
BandOf SourceOf(const ComPtr<Raster>& raster, std::int32_t band) {
  const bool exists = raster && band >= 0 && band < raster->BandCount();
  return exists ? raster->view.bands[static_cast<std::size_t>(band)] : BandOf{nullptr, 0};
}

}  // namespace

// Decides which of the input's properties must not be passed on, because they would be wrong for
// the function's results.
bool BasicFunction::IsWithheld(TextView name) const {
  for (const char16_t* withheld : m_about.withheld)
    if (EqualNoCase(withheld, name)) return true;
  const BasicRasterDataset* dataset = EqualNoCase(name, c_name_ABPP) ? DatasetOf(BoundRaster()) : nullptr;
  if (!dataset) return false;
  ComPtr<IRasterInfo3> info;  // the bits in use are those of the input's pixel type
  rstPixelType type = rstUnknown;
  m_helper->get_RasterInfo(&info);
  info->get_PixelType(&type);
  // For example, 12 bits in use out of 16 say nothing about a floating-point output. The helper is
  // there at this point, since the dataset was reached through it.
  return type != dataset->About().pixelType;
}

// The function's own values come first, even for a withheld name. A withheld name answers S_OK
// with an empty value, while S_FALSE means that there is no input dataset to ask.
HRESULT BasicFunction::GetProperty(const char16_t* name, VARIANT* out) {
  if (!out) return E_POINTER;
  VariantClear(out);
  if (const Variant* own = m_keyProperties.Find(View(name))) return VariantCopy(out, *own);
  if (IsWithheld(View(name))) return S_OK;
  BasicRasterDataset* dataset = DatasetOf(BoundRaster());
  return dataset ? dataset->GetProperty(name, out) : S_FALSE;
}
// Writes to the input's dataset, so others who read that dataset are affected too. The function's
// own values, which GetProperty prefers, stay as they are.
HRESULT BasicFunction::SetProperty(const char16_t* name, const VARIANT& value) {
  BasicRasterDataset* dataset = DatasetOf(BoundRaster());
  return dataset ? dataset->SetProperty(name, value) : E_FAIL;
}
HRESULT BasicFunction::RemoveProperty(const char16_t* name) {
  BasicRasterDataset* dataset = DatasetOf(BoundRaster());
  return dataset ? dataset->RemoveProperty(name) : E_FAIL;
}

HRESULT BasicFunction::GetAllProperties(IStringArray** names, IVariantArray** values) {
  return Guard([&] {
    NamedValues all;
    if (BasicRasterDataset* dataset = DatasetOf(BoundRaster())) {
      ComPtr<IStringArray> inputNames;
      ComPtr<IVariantArray> inputValues;
      dataset->GetAllProperties(&inputNames, &inputValues);
      for (const auto& [name, value] : ValuesOf(inputNames, inputValues))
        if (!IsWithheld(name)) all.Put(name, value);
    }
    // Own values are put last, so that they win over the input's values of the same name, as they
    // do in GetProperty.
    for (const auto& [name, value] : m_keyProperties) all.Put(name, value);
    return HandOut(all, names, values);
  });
}

// The band is counted in the output and translated for the dataset: if output band 0 shows the
// dataset's band 3, the dataset is asked for band 3. Bands out of range have no dataset and give
// S_FALSE.
HRESULT BasicFunction::GetBandProperty(const char16_t* name, std::int32_t band, VARIANT* out) {
  if (!out) return E_POINTER;
  VariantClear(out);
  if (IsWithheld(View(name))) return S_OK;
  const BandOf source = SourceOf(BoundRaster(), band);
  return source.dataset ? source.dataset->GetBandProperty(name, source.index, out) : S_FALSE;
}
// Needs a band with a dataset behind it; without one nothing can keep the value, and the call
// fails.
HRESULT BasicFunction::SetBandProperty(const char16_t* name, std::int32_t band, const VARIANT& value) {
  const BandOf source = SourceOf(BoundRaster(), band);
  return source.dataset ? source.dataset->SetBandProperty(name, source.index, value) : E_FAIL;
}
HRESULT BasicFunction::RemoveBandProperty(const char16_t* name, std::int32_t band) {
  const BandOf source = SourceOf(BoundRaster(), band);
  return source.dataset ? source.dataset->RemoveBandProperty(name, source.index) : E_FAIL;
}

// There is always an entry for the band's name: functions that rename bands replace it.
HRESULT BasicFunction::GetAllBandProperties(std::int32_t band, IStringArray** names, IVariantArray** values) {
  return Guard([&] {
    NamedValues all;
    if (const BandOf source = SourceOf(BoundRaster(), band); source.dataset) {
      ComPtr<IStringArray> inputNames;
      ComPtr<IVariantArray> inputValues;
      source.dataset->GetAllBandProperties(source.index, &inputNames, &inputValues);
      for (const auto& [name, value] : ValuesOf(inputNames, inputValues))
        if (!IsWithheld(name)) all.Put(name, value);
    }
    // An input's name for the band is kept. The empty entry is added if the input has none, if its
    // name is withheld, or if there is no input.
    if (!all.Find(c_name_BandName)) all.Put(c_name_BandName, {});
    return HandOut(all, names, values);
  });
}

}  // namespace tovi
