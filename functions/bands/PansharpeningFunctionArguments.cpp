/*
 * Drops a separate infrared image after reading JSON if the fourth colour band takes its place,
 * and saves Gram-Schmidt arguments to version 4 documents under another type.
 */
#include "functions/bands/PansharpeningFunctionArguments.h"

namespace tovi {

HRESULT PansharpeningFunctionArguments::FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) {
  RETURN_IF_FAILED(PansharpeningArguments::FromJSON(json, mapper));
  if (UseFourthBandOfMSAsIR(*this)) Remove(InfraredImage);
  return S_OK;
}

// The oldest documents know no Gram-Schmidt; they get the default type.
HRESULT PansharpeningFunctionArguments::Save(IStream* stream, bool clearDirty) {
  constexpr std::int32_t oldestDocument = 4;
  if (!stream || GetDocumentVersion(stream) != oldestDocument ||
      PansharpeningType(*this) != toviPansharpeningGramSchmidt)
    return PansharpeningArguments::Save(stream, clearDirty);
  return Guard([&] {
    // The type is replaced in a copy, so that this object still has Gram-Schmidt after saving.
    const ComPtr<BasicFunctionArguments> older = Copy();
    static_cast<PansharpeningFunctionArguments&>(*older).PutUsualType();
    return older->Save(stream, clearDirty);
  });
}

}  // namespace tovi
