// Paths as texts: nothing here looks at the disk. "/" and "\" both separate, and drives and servers are understood, so
// that documents keep their sense wherever they were written.
#pragma once

#include "platform/runtime/Text.h"

namespace tovi {

bool IsFullPath(TextView path);  // begins with "/", "\\" or a drive letter and ":"
// One component of a path: what names that come from data must be before they become part of one.
bool IsPlainName(TextView name);

TextView FolderOf(TextView path);     // all before the last element, without its separator; a root stays
TextView FileOf(TextView path);       // the last element
TextView BaseNameOf(TextView path);   // the last element without its extension
TextView ExtensionOf(TextView path);  // without the point; a leading point begins no extension
bool HasExtension(TextView path, TextView extension);
String WithExtension(TextView path, TextView extension);
String JoinPath(TextView folder, TextView name);

// Without ".", "..", doubled and trailing separators, as far as the text tells.
String NormalizePath(TextView path);
// A path or URL as others may see it: without the user before "@", the query of a URL, and the values of words like
// "password" and "token".
String GetSecurePath(TextView path);

// The way from the folder to the path, like "../data/a.tif"; empty when the two have no common root. Letter case
// counts.
String RelativePath(TextView path, TextView folder);

}  // namespace tovi
