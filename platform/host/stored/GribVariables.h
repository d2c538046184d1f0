// Finds the variables of a GRIB file, and their times. Such a file is a list of messages, each with one layer.
#pragma once

#include "platform/host/stored/CubeArrays.h"

namespace tovi {

// `arrays` are those in which GDAL shows all messages of the file at `path`, in their order.
std::vector<SourceVariable> FindGribVariables(const std::vector<Array>& arrays, const char* path);
// Returns the time of an array with a single message, or of its copy in another format. NaN for all other arrays.
double TimeOfMessage(const Array& array);

}  // namespace tovi
