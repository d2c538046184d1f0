// OpenCV believes what stands in a network's file, and a wrong one can end the process. So each network is first loaded
// and run once in a process of its own.
#pragma once

#include <string>
#include <string_view>

namespace tovi::welmax {

// Why the network cannot be used; empty when it can.
std::string TryInOtherProcess(std::string_view file);

}  // namespace tovi::welmax
