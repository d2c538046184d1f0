// Paths as texts, without access to the disk. Both "/" and "\" are separators, and drive letters and server names are
// understood, so that documents from other systems can be read.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

bool IsFullPath(TextView path);  // begins with "/", "\\" or a drive letter and ":"
// Returns whether a name is a single path component. Check names that come from data before using them in a path.
bool IsPlainName(TextView name);

TextView FolderOf(TextView path);     // everything before the last element, without the separator; a root is kept
TextView FileOf(TextView path);       // the last element
TextView BaseNameOf(TextView path);   // the last element without its extension
TextView ExtensionOf(TextView path);  // without the dot; a leading dot does not start an extension
bool HasExtension(TextView path, TextView extension);
String WithExtension(TextView path, TextView extension);
String JoinPath(TextView folder, TextView name);

// Removes ".", "..", and doubled and trailing separators, without following links.
String NormalizePath(TextView path);
// Returns a path or URL without its secrets: the user before "@", the query of a URL, and the values after words like
// "password=" and "token=".
String GetSecurePath(TextView path);

// Returns the relative path from the folder to the path, like "../data/a.tif"; empty if they have no common root.
// Case-sensitive.
String RelativePath(TextView path, TextView folder);

}  // namespace tovi
