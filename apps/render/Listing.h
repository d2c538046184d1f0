// render --list
#pragma once

#include <string>

namespace tovi::render {

void ListFunctions();
// What the function does, and each argument with what it takes and its default.
void ListArguments(const std::string& function);

}  // namespace tovi::render
