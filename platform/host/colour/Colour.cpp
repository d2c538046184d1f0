/*
 * Implements the colour object and converts between it and the packed ColourEntry that the ramps
 * calculate with. The object keeps red, green and blue in one number, with the transparency and
 * the null flag beside it. Persist handles these as separate fields, except that a stream gets a
 * tail of its own after the number.
 */
#include "platform/host/colour/Colour.h"

#include "platform/host/documents/Persist.h"

namespace tovi {
namespace {

class Colour final : public Object<IColour, IPersistStream, IXMLSerialize>, public PersistedFields {
 public:
  static constexpr GUID clsid = CLSID_RgbColor;

  HRESULT get_RGB(std::int32_t* out) override { return SetOut(m_rgb, out); }
  HRESULT put_RGB(std::int32_t value) override { return SetMember(m_rgb, value); }
  HRESULT get_NullColor(VARIANT_BOOL* out) override { return SetOut(m_isNull, out); }
  HRESULT put_NullColor(VARIANT_BOOL value) override { return SetMember(m_isNull, value); }
  HRESULT get_Transparency(std::uint8_t* out) override { return SetOut(static_cast<std::uint8_t>(m_alpha), out); }
  HRESULT put_Transparency(std::uint8_t value) override { return SetMember(m_alpha, value); }

  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }
  void Persist(Archive& archive) override {
    archive(u"RGB", m_rgb);
    if (archive.form == Archive::Stream) return PersistStreamTail(archive);
    archive.Flag(u"Null", m_isNull);
    archive(u"Transparency", m_alpha);
  }
  HRESULT Load(IStream* stream) override { return ReadFields(stream); }
  HRESULT Save(IStream* stream, bool) override { return WriteFields(stream); }
  HRESULT Serialize(IXMLSerializeData* data) override { return WriteFields(data, u"RgbColor"); }
  HRESULT Deserialize(IXMLSerializeData* data) override { return ReadFields(data); }

 private:
  // The stream of a colour has no version, and older streams end with the null flag. So opaque colours keep that
  // format. For other colours, a number that is not a valid flag comes first, then the transparency and the flag.
  void PersistStreamTail(Archive& archive) {
    constexpr std::int16_t transparencyFollows = 0x7FFF;
    // Reduced to true or false, so that a flag set to some other value can never equal
    // transparencyFollows.
    VARIANT_BOOL isNull = ToVariantBool(m_isNull != VARIANT_FALSE);
    std::int16_t first = m_alpha == opaque ? isNull : transparencyFollows;
    // When reading, this replaces `first`, so the test below follows what the stream says and not
    // the object's state.
    archive(u"Null", first);
    if (first == transparencyFollows) {
      archive(u"Transparency", m_alpha);
      archive(u"Null", isNull);
      if (archive.reads) m_isNull = isNull;
    } else if (archive.reads) {
      // Reset, because the object may hold a transparency from before the load.
      m_alpha = opaque;
      m_isNull = first;
    }
  }

  std::int32_t m_rgb = 0, m_alpha = opaque;
  VARIANT_BOOL m_isNull = VARIANT_FALSE;
};

}  // namespace

ColourEntry EntryOf(IColour& colour) {
  // The result of get_Transparency is ignored: if it fails without writing, the colour counts as
  // opaque.
  std::uint8_t alpha = opaque;
  const std::int32_t rgb = CallGetter(&colour, &IColour::get_RGB);
  colour.get_Transparency(&alpha);
  const VARIANT_BOOL isNull = CallGetter(&colour, &IColour::get_NullColor);
  const auto parts = static_cast<ColourEntry>(rgb);
  // An entry has no null flag, so a null colour becomes one with alpha 0.
  return MakeEntry(RedOf(parts), GreenOf(parts), BlueOf(parts), isNull ? 0 : alpha);
}

ComPtr<IColour> MakeColour(ColourEntry entry) {
  const auto colour = Make<Colour>();
  // Alpha is left out of the number and passed on separately. The null flag stays false, even for
  // alpha 0.
  colour->put_RGB(static_cast<std::int32_t>(MakeEntry(RedOf(entry), GreenOf(entry), BlueOf(entry), 0)));
  colour->put_Transparency(AlphaOf(entry));
  return colour;
}

const ClassRegistration ColourClass{Colour::clsid, u"RgbColor", CreateObject<Colour>};

}  // namespace tovi
