#include "functions/geometry/RasterInfoObject.h"

#include "functions/geometry/RasterInfoFunctionArguments.h"
#include "platform/host/gdal/RasterFiles.h"
#include "platform/host/geometry/Transforms.h"
#include "platform/toolkit/arguments/ArgumentArray.h"

namespace tovi {

constexpr const char16_t* fileList = u"_FileList";

// ---- binding

HRESULT RasterInfoObject::StoreDescription(const ComPtr<Raster>& input) {
  if (m_cachedInfo) return S_OK;
  RETURN_IF_FAILED(CopyOfRasterInfo(Variant(static_cast<IRaster*>(input)), m_cachedInfo));
  m_storesKeyProperties = true;
  if (const BasicRasterDataset* dataset = input->view.Dataset()) {
    const std::vector<String> files = QueryFileList(dataset->About().path);
    m_files = files.empty() ? nullptr : MakeStringArray(files);
  }
  return S_OK;
}

bool RasterInfoObject::IsNewTransform(IGeodataXform* transform) const {
  return transform && m_lastTransform && !IsSameTransform(transform, m_lastTransform);
}

// Stores a copy, because the host may modify the transform before the next Bind.
HRESULT RasterInfoObject::RememberTransform(IGeodataXform* transform) {
  return CopyTransform(transform, m_lastTransform);
}

HRESULT RasterInfoObject::Bind(IUnknown* arguments) {
  return Guard([&]() -> HRESULT {
    const auto values = Query<BasicFunctionArguments>(arguments);
    m_properties = values ? ObjectOf<IPropertySet>(values->Value(cachedProperties)) : nullptr;
    m_storesKeyProperties = false;
    const HRESULT result = BasicFunction::Bind(arguments);
    if (!m_storesKeyProperties) return result;
    if (Failed(result)) {
      m_cachedInfo = nullptr;  // otherwise the next input would get this description
      return result;
    }
    StoreKeyProperties();
    return values->PutValue(cachedProperties, Variant(m_properties));
  });
}

HRESULT RasterInfoObject::Update() {
  m_outdatedInfo = std::exchange(m_cachedInfo, nullptr);
  return BasicFunction::Update();
}

// ---- persistence

void RasterInfoObject::PersistOwnFields(Archive& archive) {
  if (archive.form != Archive::Json) archive(u"_CachedRasterInfo", m_cachedInfo, u"RasterInfo");
}

HRESULT RasterInfoObject::get_FileList(IStringArray** out) {
  return m_files ? CopyToOut(m_files, out) : SetOut(nullptr, out, S_FALSE);
}

HRESULT RasterInfoObject::SaveProperties(IPropertySet* set) {
  if (!set) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    String joined;
    for (const String& file : ElementsOf(m_files.Get())) joined += joined.empty() ? file : u";" + file;
    if (!joined.empty()) RETURN_IF_FAILED(set->SetProperty(fileList, Variant(joined)));
    const auto info = m_cachedInfo.Query<IPersistProperties>();
    return info ? info->SaveProperties(set) : S_FALSE;
  });
}

HRESULT RasterInfoObject::LoadProperties(IPropertySet* set) {
  if (!set) return E_INVALIDARG;
  return Guard([&]() -> HRESULT {
    if (const Variant joined = PropertyOf(set, fileList); joined.vt == VT_BSTR)
      if (const std::vector<String> files = Split(View(joined.bstrVal), u";"); !files.empty())
        m_files = MakeStringArray(files);
    const auto info = m_cachedInfo.Query<IPersistProperties>();
    return info ? info->LoadProperties(set) : S_FALSE;
  });
}

// ---- key properties

// Creates an empty property set for each band of the output.
void RasterInfoObject::MakeBandSets() {
  const auto sets = Create<IArray>(CLSID_ArgumentArray);
  if (!sets) throw ResultError(REGDB_E_CLASSNOTREG);
  ComPtr<IRasterInfo3> info;
  std::int32_t bands = 0;
  if (Succeeded(get_RasterInfo(&info))) info->get_BandCount(&bands);
  for (std::int32_t band = 0; band < bands; ++band) sets->Add(MakePropertySet());
  m_properties->SetProperty(c_name_BandProperties, Variant(sets));
}

void RasterInfoObject::StoreKeyProperties() {
  const auto fill = [&](std::int32_t band, const ComPtr<IPropertySet>& set) {
    for (const auto& [name, value] :
         CollectNamedValues([&](auto... lists) { return BasicFunction::GetAllBandProperties(band, lists...); }))
      set->SetProperty(name.c_str(), value);
  };
  m_properties = MakePropertySet();
  fill(wholeRaster, m_properties);
  MakeBandSets();
  for (std::int32_t band = 0; const ComPtr<IPropertySet> set = StoredPropertiesOf(band); ++band) fill(band, set);
}

// Whether a TIFF file states more overview levels than possible. They are then not stored, but computed by reads.
bool RasterInfoObject::HasNoRealPyramid() const {
  constexpr std::int32_t impossibleLevel = 42;
  std::int32_t level = -1;
  if (!m_cachedInfo) return false;
  m_cachedInfo->get_MaximumPyramidLevel(&level);
  const BString format = CallGetter(m_cachedInfo, &IRasterInfo2::get_Format);
  return level >= impossibleLevel && EqualNoCase(format, u"TIFF");
}

HRESULT RasterInfoObject::GetBandProperty(const char16_t* name, std::int32_t band, VARIANT* out) {
  if (View(name).empty()) return E_INVALIDARG;
  if (!out) return E_POINTER;
  return Guard([&]() -> HRESULT {
    if (const auto set = StoredPropertiesOf(band); set && set->GetProperty(name, out) == S_OK && !IsEmpty(*out))
      return S_OK;
    if (band == wholeRaster && EqualNoCase(name, c_name_RealPyramidLevel) && HasNoRealPyramid())
      return VariantCopy(out, Variant(0));
    return BasicFunction::GetBandProperty(name, band, out);
  });
}

HRESULT RasterInfoObject::SetBandProperty(const char16_t* name, std::int32_t band, const VARIANT& value) {
  if (View(name).empty()) return E_INVALIDARG;
  return Guard([&] {
    if (!m_properties) m_properties = MakePropertySet();
    if (band != wholeRaster && !ObjectOf<IArray>(PropertyOf(m_properties, c_name_BandProperties))) MakeBandSets();
    const ComPtr<IPropertySet> set = StoredPropertiesOf(band);
    return set && Succeeded(set->SetProperty(name, value)) ? S_OK : S_FALSE;
  });
}

HRESULT RasterInfoObject::RemoveBandProperty(const char16_t* name, std::int32_t band) {
  if (View(name).empty()) return E_INVALIDARG;
  return Guard([&] {
    if (const ComPtr<IPropertySet> set = StoredPropertiesOf(band)) set->RemoveProperty(name);
    return BasicFunction::RemoveBandProperty(name, band);
  });
}

HRESULT RasterInfoObject::GetAllBandProperties(std::int32_t band, IStringArray** names, IVariantArray** values) {
  if (!names || !values) return E_POINTER;
  return Guard([&] {
    NamedValues all = ValuesOf(StoredPropertiesOf(band));
    all.Merge(CollectNamedValues([&](auto... lists) { return BasicFunction::GetAllBandProperties(band, lists...); }));
    return CopyToOut(all, names, values);
  });
}

}  // namespace tovi
