// Arguments of the Gram-Schmidt pan-sharpening function.
#pragma once

#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

struct IPanSharpenGramSchmidtFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "88BCA949-23FB-432C-9375-F35C75EDC335"_guid;
  ARGUMENT(IUnknown*, MSImage)
  ARGUMENT(IUnknown*, PanImage)
  // The share of each band in the panchromatic one. Without them the first read estimates them and puts them here.
  ARGUMENT(IDoubleArray*, Weights)
};

}  // namespace tovi
