// The rules that every function keeps to, as checks of one output. A check tells what it found wrong, or nothing. Rules
// about numbers have nothing to say of complex ones.
#pragma once

#include "tests/Images.h"
#include "tests/functions/Examples.h"

namespace tovi::test {

std::string CheckWindow(const ComPtr<Raster>& output);
std::string CheckType(const ComPtr<Raster>& output);
std::string CheckArithmetic(const ComPtr<Raster>& output, rstPixelType asked);
std::string CheckCalculator(const ComPtr<Raster>& output, rstPixelType asked);
std::string CheckAsked(const ComPtr<Raster>& output);
std::string CheckEdge(const ComPtr<Raster>& output);
std::string CheckMemory(const ComPtr<Raster>& output);      // and of the next function
ComPtr<Raster> BelowAnother(const ComPtr<Raster>& raster);  // the same pixels, out of another function's memory
std::string CheckCodes(const ComPtr<Raster>& output);
std::string CheckPlace(const Raster& output);
std::string CheckSizes(const ComPtr<Raster>& output);  // for inputs that are even

// These write a file into the folder that the process works in; `name` lacks its extension.
std::string CheckChain(const ComPtr<BasicRasterDataset>& output, const String& name);
std::string CheckFile(const ComPtr<Raster>& output, const String& name);
std::string CheckStatistics(const ComPtr<Raster>& output, const String& name);
std::string CheckColours(const ComPtr<Raster>& output, const String& name);
// `other` is the output for the same values in another packing.
std::string CheckScale(const ComPtr<Raster>& output, const ComPtr<Raster>& other, const String& name);
std::string CheckFileCodes(const ComPtr<Raster>& output, const String& name);

// Whether all pixels are of the classes that the examples' inputs may have.
bool HandsOnClasses(const Raster& output);

// ---- what inputs may have, beside their pixels

void KeepStatistics(const std::string& path);
// Colours for `classCodes`, which CheckColours knows again: as a colour table, or in the attribute table.
void KeepClassColours(const std::string& path);
void KeepClassTable(const std::string& path);

// A file with variables of one time, each of which has the pixels, the type and the bands of its raster.
struct NamedRaster {
  const char* name;
  ComPtr<Raster> raster;
  std::vector<std::pair<const char*, const char*>> attributes = {};
};
void SaveVariables(const std::string& path, std::span<const NamedRaster> variables);

}  // namespace tovi::test
