/*
 * Implements a colour and a tool message as plain objects with getters and setters, and defines
 * the class entries that pair their GUIDs and names with a creating function. The colour can also
 * be stored: Load, Save, Serialize and Deserialize lead to the inherited field functions, for
 * which Persist names the fields. The message holds its values in memory only.
 */
#include "platform/host/Records.h"

#include "platform/host/Persist.h"

namespace tovi {
namespace {

class Colour final : public Object<IColour, IPersistStream, IXMLSerialize>, public PersistedFields {
 public:
  static constexpr GUID clsid = "7EE9C496-D123-11D0-8383-080009B996CC"_guid;

  // The comma operator assigns first and then yields S_OK, so `out` must not be null.
  HRESULT get_RGB(std::int32_t* out) override { return *out = m_rgb, S_OK; }
  HRESULT put_RGB(std::int32_t value) override { return m_rgb = value, S_OK; }
  HRESULT get_NullColor(VARIANT_BOOL* out) override { return *out = m_isNull, S_OK; }
  HRESULT put_NullColor(VARIANT_BOOL value) override { return m_isNull = value, S_OK; }

  HRESULT GetClassID(GUID* out) override { return *out = clsid, S_OK; }
  // In COM, S_OK means changed here, so a host that asks is told to save, even right after Load.
  HRESULT IsDirty() override { return S_OK; }
  HRESULT GetSizeMax(std::uint64_t*) override { return E_NOTIMPL; }
  void Persist(Archive& archive) override {
    // One routine serves reading and writing, which keeps both in the same order: the number, then
    // the flag.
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

class GPMessage final : public Object<IGPMessage> {
 public:
  static constexpr GUID clsid = "FD0BB2D3-6C4E-43AF-B084-A806A6C8E66E"_guid;

  HRESULT get_MessageType(std::int32_t* out) override { return *out = m_type, S_OK; }
  HRESULT put_MessageType(std::int32_t value) override { return m_type = value, S_OK; }
  HRESULT get_ErrorCode(std::int32_t* out) override { return *out = m_code, S_OK; }
  HRESULT put_ErrorCode(std::int32_t value) override { return m_code = value, S_OK; }
  HRESULT get_Description(BSTR* out) override { return HandOut(m_description, out); }
  HRESULT put_Description(const char16_t* text) override { return m_description = View(text), S_OK; }

  HRESULT GetClassID(GUID* out) override { return *out = clsid, S_OK; }

 private:
  std::int32_t m_type = 0, m_code = 0;
  String m_description;
};

}  // namespace

const Class ColourClass{Colour::clsid, u"RgbColor", CreateObject<Colour>};
const Class GPMessageClass{GPMessage::clsid, u"GPMessage", CreateObject<GPMessage>};

}  // namespace tovi
