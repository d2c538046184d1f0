// Restricts the folders and files to which functions from a document can write.
#pragma once

#include "platform/toolkit/arguments/Arguments.h"

namespace tovi {

// Users may open documents from unknown sources. So the folders and files to which functions write must be next to the
// document, or in the user's cache folder. Any other path is replaced by one in the cache folder, which only depends on
// the original path. Call it after arguments were read; it only affects documents.
void RestrictOutputPaths(BasicFunctionArguments& arguments);

// Replaces variables in the arguments for these paths by their values, so that the paths cannot be changed later.
void FixOutputPaths(BasicFunctionArguments& arguments);

}  // namespace tovi
