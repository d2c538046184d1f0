// Arguments of the recast function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"

namespace tovi {

struct IRecastFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "8D988129-4711-47BB-AC48-D70EF1F38AD4"_guid;
  ARGUMENT(IUnknown*, Raster, .resolves = false,
           .help =
               u"The output of another function, or a chain of them, in which variables like \"$ZFactor\" stand for "
               u"values.")
  ARGUMENT(IUnknown*, Arguments, .kind = ArgumentKind::Object, .resolves = false, .form = uR"({"ZFactor": 2})",
           .help = u"The new values of these variables, by their names. What is no variable there stays as it is.")
};

class RecastFunctionArguments final : public FunctionArguments<IRecastFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // The new values as a set of properties; S_FALSE and null when none are given.
  HRESULT get_Arguments(IUnknown** out) override;
};

}  // namespace tovi
