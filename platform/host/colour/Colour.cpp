#include "platform/host/colour/Colour.h"

#include "platform/host/documents/Persist.h"

namespace tovi {
namespace {

class Colour final : public Object<IColour, IPersistStream, IXMLSerialize>, public PersistedFields {
 public:
  static constexpr GUID clsid = CLSID_RgbColor;

  HRESULT get_RGB(std::int32_t* out) override { return *out = m_rgb, S_OK; }
  HRESULT put_RGB(std::int32_t value) override { return m_rgb = value, S_OK; }
  HRESULT get_NullColor(VARIANT_BOOL* out) override { return *out = m_isNull, S_OK; }
  HRESULT put_NullColor(VARIANT_BOOL value) override { return m_isNull = value, S_OK; }

  HRESULT GetClassID(GUID* out) override { return *out = clsid, S_OK; }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT GetSizeMax(std::uint64_t*) override { return E_NOTIMPL; }
  void Persist(Archive& archive) override {
    archive(u"RGB", m_rgb);
    archive.Flag(u"Null", m_isNull);
  }
  HRESULT Load(IStream* stream) override { return ReadFields(stream); }
  HRESULT Save(IStream* stream, bool) override { return WriteFields(stream); }
  HRESULT Serialize(IXMLSerializeData* data) override { return WriteFields(data, u"RgbColor"); }
  HRESULT Deserialize(IXMLSerializeData* data) override { return ReadFields(data); }

 private:
  std::int32_t m_rgb = 0;
  VARIANT_BOOL m_isNull = VARIANT_FALSE;
};

}  // namespace

const LayerClass ColourClass{Colour::clsid, u"RgbColor", CreateObject<Colour>};

}  // namespace tovi
