// The arrays of a file that GDAL has opened, with their attributes and numbers.
#pragma once

#include <gdal_priv.h>

#include <set>

#include "platform/host/stored/CubeFile.h"

namespace tovi {

using Array = std::shared_ptr<GDALMDArray>;
using Dimension = std::shared_ptr<GDALDimension>;
using Attribute = std::shared_ptr<GDALAttribute>;

// A variable as the file has it: an array or, in GRIB files, messages that differ only in their time.
struct SourceVariable {
  String name;
  Array array;  // if there are messages, that of the first one, which has the cells, type and unit of all
  OwnProperties attributes = {};
  std::vector<CubeArray::PixelSource> messages = {};  // empty if all pixels are in the array
  std::vector<DimensionValue> times = {};             // of the messages
};

enum class CoordinateKind { None, Longitude, Latitude };
enum class CellPositions { Unknown, Fixed, Moving };  // moving ones differ between slices
struct GeographicArray {
  Array array;
  CoordinateKind kind;
  CellPositions cells;  // unknown if the array has no value for each cell
};

struct CubeArrays {
  std::shared_ptr<GDALGroup> root;
  std::vector<Array> all;
  std::set<std::string> coordinates;        // paths of arrays that only describe others
  std::vector<GeographicArray> geographic;  // arrays of longitudes or latitudes
  std::vector<Array> arraysWithMapping;     // they refer to an array that describes their map
  std::vector<SourceVariable> variables;
  std::string driver, conventions, product;  // of the file
  bool isWrittenFromRaster = false;          // GDAL has copied an ordinary raster
  bool hasBandsLast = false;                 // GDAL wrote this HDF4 file, with bands as the last axis
  bool hasTimes = false;                     // of any variable
};

bool IsOneOf(std::string_view text, std::initializer_list<const char16_t*> names);  // ignoring case
Variant InBraces(std::span<const double> numbers);  // a text like "{1,2}"; empty if there are no numbers

// ---- attributes

inline constexpr const char* allAttributes[] = {"SHOW_ALL=YES", nullptr};  // also those that GDAL interprets itself
std::string TextOf(const GDALIHasAttribute& object, const char* name);     // "" if it is missing
void PutAttributes(const GDALIHasAttribute& object, OwnProperties& out);

// ---- axes

std::optional<std::size_t> AxisOf(const GDALMDArray& array, const Dimension& wanted);
// Whether the array has a value for each position on the dimension, and no other dimension.
bool LiesAlong(const GDALMDArray& array, const Dimension& dimension);

// ---- values

bool IsNumeric(const GDALMDArray& array);  // false for a single number
std::vector<std::size_t> SizesOf(const GDALMDArray& array);
// Reads the numbers of a box with `count` elements on each axis.
bool ReadNumbers(const GDALMDArray& array, const std::vector<GUInt64>& start, const std::vector<std::size_t>& count,
                 std::vector<double>& out);
std::vector<double> NumbersOf(const GDALMDArray& array);  // all of them, unpacked; for coordinates and bounds
// Returns the texts in an array, or in one whose rows consist of letters. Empty for other arrays.
std::vector<String> TextsIn(const Array& array);

}  // namespace tovi
