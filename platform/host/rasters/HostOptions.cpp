/*
 * Options are kept per thread; a nested object replaces them entirely, and its destructor restores
 * the previous ones.
 */
#include "platform/host/rasters/HostOptions.h"

namespace tovi {

static thread_local int current = 0;

HostOptions::HostOptions(int options) noexcept : m_before(std::exchange(current, options)) {}
HostOptions::~HostOptions() { current = m_before; }
int HostOptions::Current() noexcept { return current; }

}  // namespace tovi
