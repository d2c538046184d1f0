// Where functions write that were read from a document.
#pragma once

#include "platform/pelmora/arguments/Arguments.h"

namespace tovi {

// Whoever opens a document need not know it, so a folder or file that its functions write to lies beside the document
// or in the user's folder for caches. Any other place becomes one there, always the same. To be called when arguments
// have been read; changes nothing outside of documents.
void KeepPlacesNear(BasicFunctionArguments& arguments);

// A variable among such places becomes the value that it has, so that nobody can put another one into it.
void FixPlaces(BasicFunctionArguments& arguments);

}  // namespace tovi
