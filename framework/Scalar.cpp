// A single value as an object, for interfaces that accept only objects.
#include "module/ObjectMap.h"

namespace tovi {
namespace {

constexpr std::int16_t versions[] = {-1, -1, -1, -1, 1};  // one for each document version; -1: not supported
constexpr PersistedClass about{CLSID_Scalar, u"Scalar", versions};

class Scalar final : public Persisted<IScalar> {
 public:
  Scalar() : Persisted(about) {}

  HRESULT get_Value(VARIANT* out) override { return out ? VariantCopy(out, m_value) : E_POINTER; }
  HRESULT put_Value(const VARIANT& value) override { return VariantCopy(&m_value, value); }

  void Persist(Archive& archive) override {
    archive(u"Value", m_value);
    // JSON has only one type of number.
    if (archive.reads && archive.form == Archive::Json && !IsEmpty(m_value)) m_value.ChangeType(VT_R8);
  }

 private:
  Variant m_value;
};

const ObjectMapEntry entry({CLSID_Scalar, u"Scalar", CreateObject<Scalar>});

}  // namespace
}  // namespace tovi
