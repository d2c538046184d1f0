// A class that stands twice, as when a file was copied and nothing in it changed. No host can load its library.
#include "module/ObjectMap.h"

namespace tovi {
namespace {

constexpr Class twin{GuidOfName(u"TwinFunction"), u"TwinFunction", [] { return static_cast<Unknown*>(nullptr); }};
const ObjectMapEntry one(twin), other(twin);

}  // namespace
}  // namespace tovi
