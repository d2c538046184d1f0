// Converts texts that users write to the values of arguments. Errors are for users, too.
#pragma once

#include "platform/toolkit/arguments/ArgumentValues.h"

namespace tovi::texts {

// NAME=VALUE, in the bytes of a command line: UTF-8, except for the names of old files.
struct Assignment {
  std::string name, text;
};

// Returns a value of the row's kind. For other texts, throws an error that begins with `label` and says what is
// allowed.
Variant ValueFor(const ArgumentRow& row, const std::string& label, const std::string& text);
// Returns the colormap in a file. If it cannot be read, throws an error that begins with `label`.
Variant ColormapOfFile(const std::string& label, const String& path);
// For texts without a declared argument. The name of an existing file stays a text. Others are read as a number, a
// truth value or JSON, if possible.
Variant GuessValue(const std::string& text);

}  // namespace tovi::texts
