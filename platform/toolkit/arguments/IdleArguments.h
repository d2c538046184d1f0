// Finds arguments that have no effect because of other arguments or the current raster, by the conditions in their
// rows.
#pragma once

#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

struct IRasterFunction;

// Returns the arguments that a function declares: its own, or those of its class of arguments. Implemented in
// RasterFunction.cpp.
extern ProvidedFunction<std::span<const ArgumentRow>(IRasterFunction* function,
                                                     const BasicFunctionArguments& arguments)>
    declaredRows;

// Whether the value of the argument differs from its default. Documents may contain all defaults.
bool DiffersFromDefault(const BasicFunctionArguments& arguments, const ArgumentRow& row);

// Returns a sentence for each argument that was set without an effect: "Invert does nothing unless ConstantFillCheck is
// false." `settings` are the same arguments, completed by the settings of the function object. `input` may be null.
std::vector<String> FindIdleArguments(const BasicFunctionArguments& arguments, const BasicFunctionArguments& settings,
                                      std::span<const ArgumentRow> rows, const Raster* input);

// Returns how often this thread has merged the slices of several rasters. If a Bind does not increase it, the arguments
// for merging slices have no effect.
std::int64_t& SliceMergeCount();

// Returns the first missing argument with this need; null if there is none. Ignores arguments without an effect.
const ArgumentRow* FindMissing(Need need, const BasicFunctionArguments& arguments, std::span<const ArgumentRow> rows);
// Returns a text like "MosaicMethod Seamline needs it."
String WhyNeeded(const ArgumentRow& missing, std::span<const ArgumentRow> rows);

// Returns a sentence for the help of an argument: "Only with ConstantFillCheck false." Empty if it always has an
// effect. `other`, which may be null, is the row of the argument on which it depends.
String DependenceOf(const ArgumentRow& row, const ArgumentRow* other);

}  // namespace tovi
