// From a text that somebody wrote to the value that an argument needs, with complaints for people.
#pragma once

#include "platform/pelmora/arguments/ArgumentValues.h"

namespace tovi::texts {

// NAME=VALUE, in the bytes of a command line: UTF-8, but for the names of old files.
struct Assignment {
  std::string name, text;
};

// The value of the row's kind. Complains, under `label`, of a text that is none, and says what is allowed.
Variant ValueFor(const ArgumentRow& row, const std::string& label, const std::string& text);
// The colormap in a file. Complains, under `label`, of one that cannot be read.
Variant ColormapOfFile(const std::string& label, const String& path);
// Where no row tells, the look of the text does: a file's name stays a text; else a number, true or false, JSON, text.
Variant GuessValue(const std::string& text);

}  // namespace tovi::texts
