/*
 * Keeps the error of each thread as an object with a chain of steps. ChainError builds a new
 * object from the added step and the steps so far, and makes it the thread's error; the
 * description is put together from the steps when it is asked for. Objects set through
 * SetErrorInfo can come from elsewhere, and ChainError takes over just their description.
 */
#include "platform/runtime/ErrorInfo.h"

#include "platform/runtime/Path.h"

namespace tovi {
namespace {

// Tells the error objects of this class from foreign ones: ErrorSteps queries for it, and gets the
// steps without turning them into text and back.
struct IErrorSteps : Interface<> {
  static constexpr GUID iid = "5E0B7C6D-3A0C-4B57-9C55-6E1B9D1F4A27"_guid;
  virtual const std::vector<ErrorStep>& Steps() const noexcept = 0;
};

class ErrorObject final : public Object<ICreateErrorInfo, IErrorInfo, IErrorSteps> {
 public:
  GUID guid;
  String source, helpFile;
  std::vector<ErrorStep> steps;  // newest first; SetDescription replaces them by one
  std::uint32_t helpContext = 0;

  const std::vector<ErrorStep>& Steps() const noexcept override { return steps; }

  HRESULT SetGUID(const GUID& value) override { return SetMember(guid, value); }
  HRESULT SetSource(const char16_t* text) override { return SetMember(source, View(text)); }
  HRESULT SetDescription(const char16_t* text) override {
    steps = {ErrorStep{.message = String(View(text))}};
    return S_OK;
  }
  HRESULT SetHelpFile(const char16_t* text) override { return SetMember(helpFile, View(text)); }
  HRESULT SetHelpContext(std::uint32_t context) override { return SetMember(helpContext, context); }
  HRESULT GetGUID(GUID* out) override { return SetOut(guid, out); }
  HRESULT GetSource(BSTR* out) override { return CopyToOut(source, out); }
  HRESULT GetDescription(BSTR* out) override {
    return Guard([&] { return CopyToOut(Join(steps, u"\n", &ErrorStep::Text), out); });
  }
  HRESULT GetHelpFile(BSTR* out) override { return CopyToOut(helpFile, out); }
  HRESULT GetHelpContext(std::uint32_t* out) override { return SetOut(helpContext, out); }
};

thread_local ComPtr<IErrorInfo> threadError;

}  // namespace

HRESULT CreateErrorInfo(ICreateErrorInfo** out) {
  // The new object is not the thread's error until it is passed to SetErrorInfo.
  return Guard([&] { return CopyToOut(Make<ErrorObject>(), out); });
}

HRESULT SetErrorInfo(IErrorInfo* info) {
  threadError = info;
  return S_OK;
}

HRESULT GetErrorInfo(IErrorInfo** out) {
  *out = threadError.Detach();
  return *out ? S_OK : S_FALSE;
}

String ErrorStep::Place() const { return Join({context, argument, file}, u": "); }

String ErrorStep::Text() const {
  TextView meaning = message.empty() ? View(RasterErrorMessage(code)) : TextView(message);
  // Some messages end with placeholders that are not filled in here.
  if (message.empty()) meaning = meaning.substr(0, meaning.find(u": [%"));
  return Join({Place(), meaning}, u": ");
}

HRESULT ChainError(const ErrorStep& step) {
  return Guard([&] {
    auto error = Make<ErrorObject>();
    // The step is copied first, so that hiding and shortening parts of its texts leaves the
    // caller's step as it is.
    error->steps.push_back(step);
    ErrorStep& added = error->steps.back();
    constexpr std::size_t longest = 16000;  // characters; a message may quote a whole document
    for (String* part : {&added.context, &added.argument, &added.file, &added.message}) {
      *part = GetSecurePath(*part);  // addresses and names of databases may contain passwords, also in GDAL's messages
      if (part->size() > longest) part->resize(longest);
    }
    constexpr std::size_t most = 300;  // if the errors are never cleared, the oldest are dropped
    std::vector<ErrorStep> earlier = ErrorSteps();
    // With 300 earlier steps, the newest 299 are kept, so that the added one makes 300 again.
    if (earlier.size() >= most) earlier.resize(most - 1);
    std::ranges::move(earlier, std::back_inserter(error->steps));
    // Replaced only now, because ErrorSteps above still reads the former object.
    threadError = error;
    return step.code;
  });
}

HRESULT ChainError(HRESULT code, TextView context, TextView argument, TextView message) {
  // The texts are copied before the other overload runs, so a failure to copy them needs a Guard
  // of its own.
  return Guard([&] {
    return ChainError(
        {.code = code, .context = String(context), .argument = String(argument), .message = String(message)});
  });
}

HRESULT ResultFromException(const std::exception& exception) noexcept {
  return Guard([&] { return ChainError(E_FAIL, {}, {}, FromUtf8(exception.what())); });
}

// The text comes from the code alone; no step is added to the thread's error.
ResultError::ResultError(HRESULT code) : m_code(code), m_text(ToUtf8(ErrorStep{.code = code}.Text())) {}

void ClearErrors() { threadError = nullptr; }

std::vector<ErrorStep> ErrorSteps() {
  if (const auto own = threadError.Query<IErrorSteps>()) return own->Steps();
  const String text = ErrorText();  // from an error object that the host created
  // A foreign description becomes a single step with the default code E_FAIL, so that ChainError
  // can put new steps before it.
  return text.empty() ? std::vector<ErrorStep>() : std::vector<ErrorStep>{{.message = text}};
}

String ErrorText() {
  BString text;
  if (threadError) threadError->GetDescription(&text);
  return String(text.Text());
}

}  // namespace tovi
