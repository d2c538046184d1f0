// Objects of every persisted class, for tests of documents and as fuzzing seeds.
#pragma once

#include "platform/host/rasters/RasterInfo.h"
#include "platform/toolkit/arguments/Arguments.h"

namespace tovi::test {

ComPtr<IRasterInfo3> MakeRasterInfo();  // with all members set

// Returns each arguments class, with a suitable value for each row of its table that is not the default.
std::vector<ComPtr<BasicFunctionArguments>> FilledArguments();

// Returns values of the row's type that documents lose easily: empty lists, infinite numbers, points without a spatial
// reference.
std::vector<Variant> EdgeValues(const ArgumentRow& row);

// Returns each class twice: with its fields set, and new.
std::vector<ComPtr<IUnknown>> PersistedObjects();

}  // namespace tovi::test
