#include "module/ErrorInformation.h"

#include "module/Messages.h"

namespace tovi {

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
