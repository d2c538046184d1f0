/*
 * Gathers the entries that register themselves on construction into one list ordered by class
 * name.
 */
#include "module/ObjectMap.h"

namespace tovi {

// Built on first use, so entries constructed earlier than this file's own statics still find it.
static std::vector<const ObjectMapEntry*>& Entries() {
  static std::vector<const ObjectMapEntry*> entries;
  return entries;
}

// Sorted, so that nothing depends on the order of linking.
ObjectMapEntry::ObjectMapEntry(const Class& described, const GUID& ofCategory) : info(described), category(ofCategory) {
  const auto name = [](const ObjectMapEntry* entry) { return TextView(entry->info.name); };
  auto& entries = Entries();
  // Equal names end up side by side, where a check of neighbours finds them.
  entries.insert(std::upper_bound(entries.begin(), entries.end(), this,
                                  [&](const auto* a, const auto* b) { return name(a) < name(b); }),
                 this);
}

std::span<const ObjectMapEntry* const> ObjectMap() { return Entries(); }

}  // namespace tovi
