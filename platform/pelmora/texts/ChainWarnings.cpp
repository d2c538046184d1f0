#include "platform/pelmora/texts/ChainWarnings.h"

#include "platform/host/rasters/VariableRasters.h"
#include "platform/host/stored/CubeDataset.h"
#include "platform/pelmora/arguments/FunctionDataset.h"
#include "platform/pelmora/arguments/Placeholder.h"
#include "platform/pelmora/catalogs/ListedChains.h"
#include "platform/pelmora/texts/Complaints.h"
#include "platform/pelmora/texts/SliceChoice.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi::texts {

namespace {

// A bound function of the chain, with its output and its inputs.
struct Step {
  BasicFunction& function;
  BasicRasterDataset& output;
  std::vector<BasicRasterDataset*> inputs;
  bool hasList = false;
};

// All functions behind a dataset, each once, beginning with the innermost.
class Steps {
 public:
  explicit Steps(BasicRasterDataset& output) { Collect(output); }
  auto begin() const { return m_steps.begin(); }
  auto end() const { return m_steps.end(); }

 private:
  void Collect(BasicRasterDataset& output) {
    const ComPtr<BasicFunction> function = FunctionBehind(output);
    if (!function || !m_seen.insert(&output).second) return;
    Step step{*function, output, {}};
    for (const ComPtr<Raster>& input : function->Inputs())
      if (BasicRasterDataset* const behind = input->view.Dataset()) {
        Collect(*behind);
        step.inputs.push_back(behind);
      }
    if (const auto list = Query<IListedChains>(function->Identity()))
      for (const ComPtr<BasicRasterDataset>& listed : list->ListedChains()) {
        Collect(*listed);
        step.inputs.push_back(listed.Get());
        step.hasList = true;
      }
    m_steps.push_back(std::move(step));
  }

  std::vector<Step> m_steps;
  std::set<const BasicRasterDataset*> m_seen;
};

void WarnOfCubes(const std::vector<String>& inputs) {
  for (const String& path : inputs) {
    ComPtr<BasicRasterDataset> input;
    if (IsFunctionDatasetFile(path) || !IsCommonNDPath(path) || Failed(OpenRasterDataset(path, input))) continue;
    WarnOfUnknownTimes(path, *input);
  }
}

// Functions that pass on pixels unchanged keep each variable on its own grid.
void WarnOfMovedVariables(const Steps& steps, BasicRasterDataset& output) {
  std::set<const BasicRasterDataset*> seen;
  const auto handsOn = [](BasicFunction& function) { return Query<IVariableRasters>(function.Identity()); };
  for (const Step& step : steps) {
    if (handsOn(step.function)) continue;
    for (BasicRasterDataset* const input : step.inputs) {
      const auto function = FunctionBehind(*input);
      if ((function && !handsOn(*function)) || !seen.insert(input).second) continue;
      WarnOfOtherGrids(*input, output);
      if (step.hasList) break;  // the other rasters of the list have the same variables
    }
  }
}

// Shows the warnings of the functions in the chain.
void ShowWarningsOf(const Steps& steps) {
  for (const Step& step : steps)
    for (const String& warning : step.function.Warnings()) Warn(ToUtf8(warning));
}

void RefusePlaceholders(const Steps& steps) {
  for (const Step& step : steps) {
    const auto function = Query<IPlaceholderFunction>(step.function.Identity());
    BString missing;
    if (function && Succeeded(function->get_Missing(&missing)) && !missing.IsEmpty()) Complain(ToUtf8(missing.Text()));
  }
}

}  // namespace

void ShowWarnings(BasicRasterDataset& output) { ShowWarningsOf(Steps(output)); }

void CheckChain(BasicRasterDataset& output, const std::vector<String>& inputs) {
  const Steps steps(output);
  RefusePlaceholders(steps);
  WarnOfCubes(inputs);
  WarnOfMovedVariables(steps, output);
  ShowWarningsOf(steps);
  ClearErrors();  // of paths that are no rasters
}

}  // namespace tovi::texts
