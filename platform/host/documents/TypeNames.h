// Creates objects by type name, for documents: classes of the platform layer by their type, and those of the class
// library by their class name.
#pragma once

#include "platform/runtime/Class.h"

namespace tovi {

// Creates an object by the type name in JSON's "type" or XML's "xsi:type". Null and REGDB_E_CLASSNOTREG if unknown.
HRESULT CreateByTypeName(TextView type, ComPtr<IUnknown>& out);
// Returns null if the type is unknown, or if the object does not support the interface.
template <class I>
ComPtr<I> CreateNamed(TextView type) {
  ComPtr<IUnknown> object;
  CreateByTypeName(type, object);
  return object.Query<I>();
}
// Adds an error about an unknown type in a document, with a suggestion if a similar type exists.
HRESULT ChainUnknownType(TextView type);

// Returns the type name of a library class in documents, which differs from some class names: "KauthThomasFunction" is
// "TasseledCapFunction" in documents.
TextView DocumentTypeName(TextView className);

}  // namespace tovi
