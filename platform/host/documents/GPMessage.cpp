/*
 * Implements a small message object with two integers and a text, which callers set and read
 * independently and in any order. Setters apply no range check to the numbers, and both are 0
 * until set. The class is registered under its class ID together with the function that creates
 * it.
 */
#include "platform/host/documents/GPMessage.h"

namespace tovi {
namespace {

class GPMessage final : public Object<IGPMessage> {
 public:
  static constexpr GUID clsid = CLSID_GPMessage;

  HRESULT get_MessageType(std::int32_t* out) override { return SetOut(m_type, out); }
  HRESULT put_MessageType(std::int32_t value) override { return SetMember(m_type, value); }
  HRESULT get_ErrorCode(std::int32_t* out) override { return SetOut(m_code, out); }
  HRESULT put_ErrorCode(std::int32_t value) override { return SetMember(m_code, value); }
  HRESULT get_Description(BSTR* out) override { return CopyToOut(m_description, out); }
  HRESULT put_Description(const char16_t* text) override { return SetMember(m_description, View(text)); }

  HRESULT GetClassID(GUID* out) override { return SetOut(clsid, out); }

 private:
  std::int32_t m_type = 0, m_code = 0;
  String m_description;
};

const ClassRegistration GPMessageClass{GPMessage::clsid, u"GPMessage", CreateObject<GPMessage>};

}  // namespace
}  // namespace tovi
