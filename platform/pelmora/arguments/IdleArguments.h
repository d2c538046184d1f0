// Arguments that have no effect beside the others, or on the raster at hand. Each row says what its argument depends
// on.
#pragma once

#include "platform/pelmora/arguments/Arguments.h"

namespace tovi {

struct IRasterFunction;

// What a function declares: its own arguments, or those of their class. RasterFunction.cpp knows.
extern Provided<std::span<const ArgumentRow>(IRasterFunction* function, const BasicFunctionArguments& arguments)>
    declaredRows;

// Whether the argument has a value that differs from its default. Documents may state all defaults.
bool IsSaid(const BasicFunctionArguments& arguments, const ArgumentRow& row);

// A sentence for each argument that was said in vain: "Invert does nothing unless ConstantFillCheck is false." The
// settings are what counts: the arguments, perhaps with others. `input` may be null.
std::vector<String> FindIdleArguments(const BasicFunctionArguments& arguments, const BasicFunctionArguments& settings,
                                      std::span<const ArgumentRow> rows, const Raster* input);

// How often this thread has brought the slices of several rasters together.
std::int64_t& MergesOfSlices();

// The first argument that is missing although it would have an effect, and must be there then; null when there is none.
const ArgumentRow* FindMissingArgument(const BasicFunctionArguments& arguments, std::span<const ArgumentRow> rows);
// "MosaicMethod Seamline needs it."
String WhyNeeded(const ArgumentRow& missing, std::span<const ArgumentRow> rows);

// For the help of an argument: "Only with ConstantFillCheck false." Empty for one that always has an effect. `other` is
// the row of the argument that it depends on, or null.
String DependenceOf(const ArgumentRow& row, const ArgumentRow* other);

}  // namespace tovi
