/*
 * Walks a chain of raster functions from its output down to its sources, to show their warnings or
 * to stop at a placeholder. Both checks first gather the functions with FunctionsOf, so they meet
 * those closest to the sources first.
 */
#include "platform/toolkit/texts/ChainWarnings.h"

#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/Placeholder.h"
#include "platform/toolkit/catalogs/ListedChains.h"
#include "platform/toolkit/texts/UserErrors.h"

namespace tovi::texts {

// Appends all functions behind a dataset, each once, beginning with the innermost.
static void CollectFunctions(BasicRasterDataset& output, std::set<const BasicRasterDataset*>& seen,
                             std::vector<ComPtr<BasicFunction>>& out) {
  const ComPtr<BasicFunction> function = FunctionOfDataset(output);
  // A dataset without a function ends the descent. Marking a dataset before its inputs are visited
  // means that one used by two branches is collected once.
  if (!function || !seen.insert(&output).second) return;
  for (const ComPtr<Raster>& input : function->Inputs())
    if (BasicRasterDataset* const behind = input->view.Dataset()) CollectFunctions(*behind, seen, out);
  // Chains that the function reads through a catalog, like the items of a mosaic, are not among its inputs.
  if (const auto list = Query<IListedChains>(function->Identity()))
    for (const ComPtr<BasicRasterDataset>& listed : list->ListedChains()) CollectFunctions(*listed, seen, out);
  out.push_back(function);
}
static std::vector<ComPtr<BasicFunction>> FunctionsOf(BasicRasterDataset& output) {
  std::set<const BasicRasterDataset*> seen;
  std::vector<ComPtr<BasicFunction>> functions;
  CollectFunctions(output, seen, functions);
  return functions;
}

void ShowWarnings(BasicRasterDataset& output) {
  for (const ComPtr<BasicFunction>& function : FunctionsOf(output))
    for (const String& warning : function->Warnings()) Warn(ToUtf8(warning));
}

void RefusePlaceholders(BasicRasterDataset& output) {
  for (const ComPtr<BasicFunction>& function : FunctionsOf(output)) {
    const auto placeholder = function.Query<IPlaceholderFunction>();
    BString reason;
    // Only a placeholder that gives a reason is refused. The first one in the list, which is the
    // innermost, provides the message.
    if (placeholder && Succeeded(placeholder->get_Missing(&reason)) && !reason.IsEmpty())
      ThrowError(ToUtf8(reason.Text()));
  }
}

}  // namespace tovi::texts
