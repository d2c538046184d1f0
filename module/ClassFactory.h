// Factories of the library's classes.
#pragma once

#include "platform/runtime/Class.h"

namespace tovi {

// A new object on every request, or, for a class with one instance a thread, that thread's.
ComPtr<IClassFactory> MakeClassFactory(const Class& row);

}  // namespace tovi
