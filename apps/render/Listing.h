// Lists functions and their arguments, for --list and --help.
#pragma once

#include <string>

namespace tovi::render {

void ListFunctions();
// Prints what the function does, and for each argument its help, the values that it accepts, and its default. Required
// ones come first.
void ListArguments(const std::string& function);

}  // namespace tovi::render
