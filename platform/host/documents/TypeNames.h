// What a document can create: the type names of the layer's own classes, and the class names of the loaded library.
#pragma once

#include "platform/runtime/Class.h"

namespace tovi {

// A new object of the type that JSON's "type" or XML's "xsi:type" names. Unknown: null and REGDB_E_CLASSNOTREG.
HRESULT CreateByTypeName(TextView type, ComPtr<IUnknown>& out);
// Empty when it fails, or does not answer the interface.
template <class I>
ComPtr<I> CreateNamed(TextView type) {
  ComPtr<IUnknown> object;
  CreateByTypeName(type, object);
  return object.Query<I>();
}
// Adds to the thread's error that a document names an unknown type, and which one may be meant.
HRESULT ChainUnknownType(TextView type);

// The type name of a class of the library, where it is not the class name: "KauthThomasFunction" is
// "TasseledCapFunction" in documents.
TextView DocumentTypeName(TextView className);

}  // namespace tovi
