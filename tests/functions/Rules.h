// Checks of one output for the rules in Examples.h. Each check describes what is wrong, or returns an empty text. Rules
// about values do not apply to complex numbers.
#pragma once

#include "tests/Images.h"
#include "tests/functions/Examples.h"

namespace tovi::test {

std::string CheckWindow(const ComPtr<Raster>& output);
std::string CheckType(const ComPtr<Raster>& output);
std::string CheckArithmetic(const ComPtr<Raster>& output, rstPixelType requestedType);
std::string CheckCalculator(const ComPtr<Raster>& output, rstPixelType requestedType);
std::string CheckAsked(const ComPtr<Raster>& output);
std::string CheckEdge(const ComPtr<Raster>& output);
std::string CheckMemory(const ComPtr<Raster>& output);                // also if another function reads the output
ComPtr<Raster> ThroughAnotherFunction(const ComPtr<Raster>& raster);  // the same pixels, read through another function
std::string CheckCodes(const ComPtr<Raster>& output);
std::string CheckPlace(const Raster& output);
std::string CheckSizes(const ComPtr<Raster>& output);  // for inputs that increase evenly

// These write a file to the current folder; `name` has no extension.
std::string CheckChain(const ComPtr<BasicRasterDataset>& output, const String& name);
std::string CheckFile(const ComPtr<Raster>& output, const String& name);
std::string CheckStatistics(const ComPtr<Raster>& output, const String& name);
std::string CheckColours(const ComPtr<Raster>& output, const String& name);
// `other` is the output for the same values with another scale and offset.
std::string CheckScale(const ComPtr<Raster>& output, const ComPtr<Raster>& other, const String& name);
std::string CheckFileCodes(const ComPtr<Raster>& output, const String& name);

// Returns whether all pixels have values of `classCodes`.
bool ContainsOnlyClassCodes(const Raster& output);

// ---- metadata of inputs

void AddStatistics(const std::string& path);  // computes them, and stores them with the file
// Adds colours for `classCodes`, which CheckColours recognises: as a colour table, or in the attribute table.
void AddClassColours(const std::string& path);
void AddClassTable(const std::string& path);

// A file with variables for a single time, each with the pixels, type and bands of its raster.
struct NamedRaster {
  const char* name;
  ComPtr<Raster> raster;
  std::vector<std::pair<const char*, const char*>> attributes = {};
};
void SaveVariables(const std::string& path, std::span<const NamedRaster> variables);

}  // namespace tovi::test
