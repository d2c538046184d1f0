// What render tells its user when something is wrong.
#pragma once

#include <string>
#include <vector>

#include "platform/runtime/Result.h"

namespace tovi::render {

void Warn(const std::string& message);
// Ends the command with the message and status 1.
[[noreturn]] void Complain(const std::string& message);
// The library's account of its last failure, or without one what the result means.
std::string LibraryError(HRESULT result = E_FAIL);
// Complains of what the library could not do.
void Require(HRESULT result);

// "a, b, c"; "none" for an empty list.
std::string Listed(const std::vector<std::string>& items);

}  // namespace tovi::render
