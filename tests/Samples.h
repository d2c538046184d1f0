// Objects of every persisted class, for tests of documents and as seeds of the fuzzers.
#pragma once

#include "platform/host/rasters/RasterInfo.h"
#include "platform/pelmora/arguments/Arguments.h"

namespace tovi::test {

ComPtr<IRasterInfo3> MakeRasterInfo();  // with everything set

// Every class of arguments, with a value for each row of its table that suits the row and is not its default.
std::vector<ComPtr<BasicFunctionArguments>> FilledArguments();

// Values of the row's kind that documents lose easily: empty lists, infinite numbers, points without a reference.
std::vector<Variant> EdgeValues(const ArgumentRow& row);

// Each class with its fields set, then as it is when new.
std::vector<ComPtr<IUnknown>> PersistedObjects();

}  // namespace tovi::test
