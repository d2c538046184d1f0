// What render tells its user when something is wrong.
#pragma once

#include <string>
#include <vector>

namespace tovi::render {

void Warn(const std::string& message);
// Ends the command with the message and status 1.
[[noreturn]] void Complain(const std::string& message);
// The library's account of its last failure.
std::string LibraryError();

// "a, b, c"; "none" for an empty list.
std::string Listed(const std::vector<std::string>& items);

}  // namespace tovi::render
