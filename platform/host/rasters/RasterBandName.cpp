// The name of a band: the complete name of its dataset, "\" and the name of the band.
#include "platform/host/rasters/RasterBand.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// Finds a band by its name. "Band_3" finds the third one even if it was renamed. -1 if there is none.
std::int32_t FindBand(BasicRasterDataset& dataset, const String& name) {
  std::int32_t found = -1;
  dataset.get_BandIndex(name.c_str(), &found);
  for (std::int32_t band = 0; found < 0 && band < dataset.About().bandCount; ++band)
    if (dataset.BasicRasterDataset::BandName(band) == name) found = band;  // the default name
  return found;
}

class RasterBandName final : public StoredName<IRasterBandName> {
 public:
  static constexpr const char16_t* typeName = u"RasterBandName";
  RasterBandName() : StoredName(typeName) { m_category = u"Raster Band"; }

  HRESULT get_DatasetName(IDatasetName** out) override { return CopyToOut(m_dataset, out); }
  HRESULT putref_DatasetName(IDatasetName* name) override { return SetMember(m_dataset, name); }

  HRESULT Open(IUnknown** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      const auto name = m_dataset.Query<IName>();
      if (!name) return E_FAIL;
      ComPtr<IUnknown> opened;
      RETURN_IF_FAILED(name->Open(&opened));
      const auto dataset = opened.Query<BasicRasterDataset>();
      const String bandName = m_name.substr(m_name.rfind(u'\\') + 1);
      const ComPtr<IRasterBand> band = dataset ? dataset->Band(FindBand(*dataset, bandName)) : nullptr;
      return band ? CopyToOut(band.Query<IUnknown>(), out) : ChainError(E_BAND_MISSING, m_name, {});
    });
  }

  void Persist(Archive& archive) override {
    archive(u"Name", m_name);
    archive(u"Category", m_category);
    archive(u"DatasetName", m_dataset);
  }
  HRESULT GetClassID(GUID* out) override { return SetOut(CLSID_RasterBandName, out); }
  HRESULT Load(IStream* stream) override { return ReadFields(stream); }
  HRESULT Save(IStream* stream, bool) override { return WriteFields(stream); }

 private:
  ComPtr<IDatasetName> m_dataset;
};

const ClassRegistration RasterBandNameClass{CLSID_RasterBandName, RasterBandName::typeName,
                                            CreateObject<RasterBandName>};

}  // namespace
}  // namespace tovi
