// The colour in which a host fills the footprints of a mosaic's items.
#include "platform/toolkit/catalogs/MosaicFunction.h"

namespace tovi {
namespace {

// The class version for each document version; -1 if the document cannot store the class.
constexpr std::int16_t versions[] = {-1, -1, -1, -1, 1};
constexpr PersistedClass about{CLSID_FillStyle, u"FillStyle", versions};

class FillStyle final : public Persisted<IFillStyle> {
 public:
  FillStyle() : Persisted(about) {}
  HRESULT get_Color(std::uint32_t* out) override { return SetOut(static_cast<std::uint32_t>(m_colour), out); }
  HRESULT put_Color(std::uint32_t colour) override {
    return SetMember(m_colour, static_cast<std::int32_t>(colour & 0xFFFFFF));
  }
  void Persist(Archive& archive) override { archive(u"Color", m_colour); }

 private:
  std::int32_t m_colour = 0;
};

const ClassRegistration styleClass(CLSID_FillStyle, u"FillStyle", CreateObject<FillStyle>);

}  // namespace
}  // namespace tovi
