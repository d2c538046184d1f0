// Restricts the places to which functions from a document can write.
#pragma once

#include "platform/pelmora/arguments/Arguments.h"

namespace tovi {

// Users may open documents that they do not know. So the folders and files to which functions write must be next to the
// document, or in the user's cache folder. Any other path is replaced by one in the cache folder, which only depends on
// the original path. Call it after arguments were read; it only affects documents.
void KeepPlacesNear(BasicFunctionArguments& arguments);

// Replaces variables for such paths by their values, so that they cannot be changed later.
void FixPlaces(BasicFunctionArguments& arguments);

}  // namespace tovi
