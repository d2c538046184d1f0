// render --list
#pragma once

#include <string>

namespace tovi::render {

void ListFunctions();
// What the function does, and for each argument what that does, what it takes and its default. Required ones come
// first.
void ListArguments(const std::string& function);

}  // namespace tovi::render
