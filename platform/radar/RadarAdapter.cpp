// Provides the metadata of a radar product.
#include "platform/host/rasters/RasterDataset.h"
#include "platform/radar/SARProperties.h"

namespace tovi {
namespace {

constexpr TextView productPrefix = u"SAR_Product_";

class RadarAdapter final : public Object<IRadarAdapter, IRadarAdapter2> {
 public:
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override {
    if (!out) return E_POINTER;
    VariantClear(out);
    // The dataset ignores the letter case of names, but keys of radar products are only found as they are spelt.
    if (View(name).empty() || !m_keys || IsMisspeltSARKey(View(name))) return E_FAIL;
    if (m_input && m_input->GetProperty(name, out) == S_OK && !tovi::IsEmpty(*out)) return S_OK;
    if (m_keys->GetProperty(name, out) == S_OK && !tovi::IsEmpty(*out)) return S_OK;
    VariantClear(out);
    return E_FAIL;
  }

  HRESULT GetNames(IStringArray** out) override {
    return GuardOut(out, [&] {
      std::vector<String> found = NamesOf(m_keys);
      std::erase_if(found, [](const String& name) { return !IsSARKey(name); });
      return CopyToOut(MakeStringArray(found), out);
    });
  }

  HRESULT get_Dataset(IRasterDataset3** out) override { return CopyToOut(m_dataset, out); }

  HRESULT Initialize(IRasterDataset3* dataset, IUnknown*) override {
    return InitializeWithInput(dataset, /*input=*/nullptr);
  }
  HRESULT InitializeAny(IRasterDataset3* dataset, IUnknown*) override {
    return InitializeWithInput(dataset, /*input=*/nullptr);
  }
  HRESULT InitializeWithInput(IRasterDataset3* dataset, IUnknown* input) override {
    if (!dataset) return E_INVALIDARG;
    return Guard([&] {
      m_dataset = dataset;
      m_keys = Query<IRasterKeyProperties>(dataset);
      m_input = Query<IPropertySet>(input);
      return HasProduct() ? S_OK : S_FALSE;
    });
  }

 private:
  static std::vector<String> NamesOf(IRasterKeyProperties* keys) {
    ComPtr<IStringArray> names;
    ComPtr<IVariantArray> values;
    if (keys) keys->GetAllProperties(&names, &values);
    return ElementsOf(names);
  }

  // Most products have one of these usual keys. A search through all names is slow, because it reads all values.
  bool HasProduct() {
    for (const char16_t* usual : {u"SAR_Product_Rows", u"SAR_Product_ProductType", u"SAR_Product_FirstLineUtcTime"})
      if (Variant value; Succeeded(GetProperty(usual, &value))) return true;
    return std::ranges::any_of(NamesOf(m_keys), [](const String& name) { return name.starts_with(productPrefix); });
  }

  ComPtr<IRasterDataset3> m_dataset;
  ComPtr<IRasterKeyProperties> m_keys;
  ComPtr<IPropertySet> m_input;  // values that take precedence over `m_keys`; may be null
};

const ClassRegistration radarAdapter(CLSID_RadarAdapter, u"RadarAdapter", CreateObject<RadarAdapter>);

}  // namespace
}  // namespace tovi
