#include "platform/runtime/ErrorInfo.h"

#include "platform/runtime/Path.h"

namespace tovi {
namespace {

class ErrorObject final : public Object<ICreateErrorInfo, IErrorInfo> {
 public:
  GUID guid;
  String source, description, helpFile;
  std::uint32_t helpContext = 0;

  HRESULT SetGUID(const GUID& value) override {
    guid = value;
    return S_OK;
  }
  HRESULT SetSource(const char16_t* text) override {
    source = View(text);
    return S_OK;
  }
  HRESULT SetDescription(const char16_t* text) override {
    description = View(text);
    return S_OK;
  }
  HRESULT SetHelpFile(const char16_t* text) override {
    helpFile = View(text);
    return S_OK;
  }
  HRESULT SetHelpContext(std::uint32_t context) override {
    helpContext = context;
    return S_OK;
  }
  HRESULT GetGUID(GUID* out) override { return Answer(guid, out); }
  HRESULT GetSource(BSTR* out) override { return HandOut(source, out); }
  HRESULT GetDescription(BSTR* out) override { return HandOut(description, out); }
  HRESULT GetHelpFile(BSTR* out) override { return HandOut(helpFile, out); }
  HRESULT GetHelpContext(std::uint32_t* out) override { return Answer(helpContext, out); }
};

thread_local ComPtr<IErrorInfo> threadError;

}  // namespace

HRESULT CreateErrorInfo(ICreateErrorInfo** out) {
  return Guard([&] { return HandOut(Make<ErrorObject>(), out); });
}

HRESULT SetErrorInfo(IErrorInfo* info) {
  threadError = info;
  return S_OK;
}

HRESULT GetErrorInfo(IErrorInfo** out) {
  *out = threadError.Detach();
  return *out ? S_OK : S_FALSE;
}

HRESULT ChainError(HRESULT code, TextView context, TextView argument, TextView message) {
  return Guard([&] {
    if (message.empty()) message = View(RasterErrorMessage(code));
    if (const std::size_t place = message.find(u": [%"); place != TextView::npos) message = message.substr(0, place);
    String line;
    for (const TextView part : {context, argument, message}) {
      if (part.empty()) continue;
      if (!line.empty()) line += u": ";
      // Addresses may carry signatures and passwords, also in what GDAL says about them.
      const bool hasAddress = part.find(u"://") != TextView::npos || part.find(u"/vsi") != TextView::npos;
      line += hasAddress ? GetSecurePath(part) : String(part);
    }
    const String earlier = ErrorText();
    auto error = Make<ErrorObject>();
    error->description = earlier.empty() ? line : line + u"\n" + earlier;
    // Where nobody clears the errors, the oldest go.
    constexpr std::size_t longest = 16000;
    if (error->description.size() > longest) error->description.resize(longest);
    threadError = error;
    return code;
  });
}

void ClearErrors() { threadError = nullptr; }

String ErrorText() {
  BString text;
  if (threadError) threadError->GetDescription(&text);
  return String(text.Text());
}

}  // namespace tovi
