// Objects of every persisted class, for tests of documents and as seeds of the fuzzers.
#pragma once

#include "platform/pelmora/function/RasterInfo.h"

namespace tovi::test {

ComPtr<IRasterInfo3> MakeRasterInfo();  // with everything set

// Each class with its fields set, then as it is when new.
std::vector<ComPtr<IUnknown>> PersistedObjects();

}  // namespace tovi::test
