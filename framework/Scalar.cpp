// A single value as an object, for places that take objects only.
#include "platform/pelmora/Arguments.h"

namespace tovi {
namespace {

constexpr std::int16_t version = 1;
constexpr std::int16_t versions[] = {-1, -1, -1, -1, version};

class Scalar final : public Object<IScalar, IPersistStream> {
 public:
  HRESULT get_Value(VARIANT* out) override { return out ? VariantCopy(out, m_value) : E_POINTER; }
  HRESULT put_Value(const VARIANT& value) override { return VariantCopy(&m_value, value); }
  HRESULT GetClassID(GUID* out) override {
    if (!out) return E_POINTER;
    *out = CLSID_Scalar;
    return S_OK;
  }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Load(IStream* stream) override {
    if (!stream) return E_POINTER;
    std::int16_t read = 0;
    RETURN_IF_FAILED(Read(stream, read));
    return read > version ? E_FAIL : ReadVariant(stream, m_value);
  }
  HRESULT Save(IStream* stream, bool) override {
    if (!stream) return E_POINTER;
    const std::int16_t written = GetClassVersion(GetDocumentVersion(stream), versions);
    if (written < 1) return E_FAIL;
    RETURN_IF_FAILED(Write(stream, written));
    return WriteVariant(stream, m_value);
  }
  HRESULT GetSizeMax(std::uint64_t*) override { return S_OK; }

 private:
  Variant m_value;
};

}  // namespace

const Class& ScalarClass() {
  static constexpr Class row{CLSID_Scalar, u"Scalar", CreateObject<Scalar>};
  return row;
}

}  // namespace tovi
