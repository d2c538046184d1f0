/*
 * Overrides GDAL's options on the current thread and puts the earlier values back at destruction,
 * so an object must end on the thread that used it.
 */
#include "platform/host/gdal/RasterOpenOptions.h"

#include <cpl_conv.h>

namespace tovi {

RasterOpenOptions::~RasterOpenOptions() {
  for (const auto& [name, text] : m_replaced)
    CPLSetThreadLocalConfigOption(name.c_str(), text ? text->c_str() : nullptr);
}

void RasterOpenOptions::SetOption(TextView name, TextView text) {
  Replaced replaced{ToUtf8(name), std::nullopt};
  if (const char* before = CPLGetThreadLocalConfigOption(replaced.name.c_str(), nullptr)) replaced.text = before;
  // After setting A to 1 and then 2, the destructor restores 1 first, then the original.
  m_replaced.insert(m_replaced.begin(), replaced);
  CPLSetThreadLocalConfigOption(replaced.name.c_str(), ToUtf8(text).c_str());
}

String RasterOpenOptions::GetCurrent(const char* name) {
  const char* const text = CPLGetThreadLocalConfigOption(name, nullptr);
  return FromUtf8(text ? text : "");
}

}  // namespace tovi
