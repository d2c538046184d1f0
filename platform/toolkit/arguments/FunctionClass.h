// The description of a class of functions.
#pragma once

#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

class RasterFunction;

// The version of the class in streams, for documents of at least the version `sinceDocumentVersion`.
struct ClassVersion {
  std::int32_t sinceDocumentVersion = 0;  // 0 ends a list
  std::int16_t version = 1;
};

// A named fact about the output (IRasterKeyProperties) that is always the same.
struct ConstantKeyProperty {
  const char16_t* name;
  const char16_t* text = nullptr;  // null: the property is true
};

// Whether a function reads stored or measured values, if rasters have a scale and an offset.
enum class Reads {
  Automatic,     // stored ones if it passes pixels on or averages them, otherwise measured ones
  StoredValues,  // it handles scale and offset itself, or processes bits
  UnpackedValues,
};

struct FunctionClass {
  // Computed from the name unless it is given. If a class is renamed, its old identifier must be given, so that stored
  // chains can be opened.
  GUID clsid = {};
  const char16_t* name;             // "SlopeFunction"
  const char16_t* title = nullptr;  // null: "Slope Function"
  const char16_t* description;
  const char16_t* help = nullptr;  // what it does, in one line with the words that users search for; then details
  // By default, creates the class that the FunctionEntry names (ObjectMap.h).
  std::unique_ptr<RasterFunction> (*make)() = nullptr;
  // The interface that its arguments must implement. By default, it is the first interface of its class of arguments.
  GUID arguments = {};
  // Also accepts a raster or a list instead of arguments, as if it had no class of arguments.
  bool acceptsRasterAsArguments = false;
  std::span<const ArgumentRow> rows = {};  // for a function without a class of arguments; set by its FunctionEntry
  bool readsJsonAsRasters = false;        // JSON in place of its arguments is read as a raster, or as a list of rasters
  std::int32_t firstDocumentVersion = 4;  // the first for which `IsSupportedAtVersion` returns true
  // The versions of saved chains that can contain the class, ascending. The first may be lower than
  // `firstDocumentVersion`. Empty: all from `firstDocumentVersion` on.
  ClassVersion streamVersions[3] = {};
  // Key properties of the input that do not apply to the output.
  std::span<const char16_t* const> inputPropertiesNotPassedOn = {};
  // Key properties that the function has before Bind.
  const char16_t* dataTypeProperty = nullptr;  // the value of "DataType", like "Thematic"
  std::span<const ConstantKeyProperty> keyProperties = {};
  rstPixelType pixelType = rstUnknown;  // of a new function's output, until a host requests another one
  double processingCost = 1;            // per pixel, relative to an ordinary function
  // Columns and rows of the blocks that it computes most efficiently; 0 if it does not matter.
  NumberPair workingBlockSize = {};
  // Whether pixels depend on the block in which they are computed. Datasets then compute whole blocks of that size,
  // counted from the raster's corner, so that every reader gets the same pixels.
  bool worksByBlock = false;
  Reads reads = Reads::Automatic;
  // Whether hosts, which look for registered functions, offer it to their users. `render --list` ignores this.
  bool isListedForUsers = true;
};

}  // namespace tovi
