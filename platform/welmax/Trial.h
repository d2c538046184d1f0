// OpenCV believes what stands in a network's file, and a wrong one can end the process. So each network is first loaded
// and run once in a process of its own.
#pragma once

#include <string>
#include <string_view>

#include "platform/welmax/Network.h"

namespace tovi::welmax {

// Throws what tells why the network cannot be used.
Findings TryInOtherProcess(std::string_view file);

// How that process tells its findings.
std::string TextOf(const Findings& findings);

}  // namespace tovi::welmax
