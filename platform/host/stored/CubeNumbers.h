// Finds out what the stored numbers of an array mean: scale and offset, missing and invalid numbers.
#pragma once

#include "platform/host/stored/CubeArrays.h"

namespace tovi {

// Returns the number that the format's own library stores for elements that were never written, unless the file states
// another one. Bytes have none.
std::optional<double> UnwrittenNumber(const GDALMDArray& array, std::string_view driver);

// Describes the numbers, also in the variable's attributes. If `unpacks` is true, readers get unpacked values.
void DescribeNumbers(const CubeArrays& file, const GDALMDArray& source, bool unpacks, CubeArray& array,
                     OwnProperties& attributes);

}  // namespace tovi
