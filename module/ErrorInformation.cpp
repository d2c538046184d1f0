#include "module/ErrorInformation.h"

namespace tovi {
namespace {

// The library's messages by number; null when there is none. Titles and descriptions of functions stand with them.
const char16_t* LoadMessage(std::uint32_t identifier) { return identifier == 2706 ? u"Missing raster: [%s]" : nullptr; }

}  // namespace

HRESULT RaiseErrorInfo(const Unknown& object, std::uint32_t message, const char16_t* description) {
  ComPtr<ICreateErrorInfo> error;
  if (!description) description = LoadMessage(message);
  if (!description || Failed(CreateErrorInfo(&error))) return E_CANCELLED;
  error->SetGUID("7ACA3D01-0629-11D2-8D24-0000F8780535"_guid);
  error->SetHelpFile(object.ErrorHelpFile());
  error->SetHelpContext(0);
  error->SetDescription(description);
  error->SetSource(object.ErrorSource());
  if (const auto info = error.Query<IErrorInfo>()) SetErrorInfo(info);
  return E_CANCELLED;
}

}  // namespace tovi
