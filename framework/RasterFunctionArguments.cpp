// The generic set of named arguments, for functions without a class of their own and for templates.
#include "platform/pelmora/Arguments.h"

namespace tovi {
namespace {

constexpr ArgumentsClass about{
    .clsid = "D553E917-028A-4760-A86E-447CCFCDBB80"_guid,
    .name = u"RasterFunctionArguments",
    .function = {},
    .rows = {},
};

class RasterFunctionArguments final : public BasicFunctionArguments {
 public:
  RasterFunctionArguments() : BasicFunctionArguments(about) {}
};

}  // namespace

const Class& RasterFunctionArgumentsClass() { return ArgumentsRow<RasterFunctionArguments, about>; }

}  // namespace tovi
