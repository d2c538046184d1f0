// A class that is registered twice, like after copying a file without changing it. Hosts cannot load this library.
#include "module/ObjectMap.h"

namespace tovi {
namespace {

constexpr Class twin{GuidOfName(u"TwinFunction"), u"TwinFunction", [] { return static_cast<Unknown*>(nullptr); }};
const ObjectMapEntry one(twin), other(twin);

}  // namespace
}  // namespace tovi
