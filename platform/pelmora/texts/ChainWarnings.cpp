#include "platform/pelmora/texts/ChainWarnings.h"

#include <ranges>

#include "platform/host/pixels/MarksOfGaps.h"
#include "platform/host/pixels/PixelRows.h"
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
  auto Outermost() const { return m_steps.rbegin(); }
  auto BeforeInnermost() const { return m_steps.rend(); }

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

// Functions that pass on pixels leave each variable on its own grid.
void WarnOfMovedVariables(const Steps& steps, BasicRasterDataset& output) {
  std::set<const BasicRasterDataset*> seen;
  const auto handsOn = [](BasicFunction& function) { return Query<IVariableRasters>(function.Identity()); };
  for (const Step& step : steps) {
    if (handsOn(step.function)) continue;
    for (BasicRasterDataset* const input : step.inputs) {
      const auto function = FunctionBehind(*input);
      if ((function && !handsOn(*function)) || !seen.insert(input).second) continue;
      WarnOfOtherGrids(*input, output);
      if (step.hasList) break;  // the other rasters of the list are like it
    }
  }
}

// Searches a few parts of the first band, including its edges, where pixels are often missing.
std::optional<double> FindMarkOfGaps(const Raster& file) {
  constexpr std::int32_t partsAcross = 4, mostColumns = 256, mostRows = 64;
  const Grid& grid = file.view.grid;
  if (!IsReal(file.view.pixelType) || QueryMinMax(file.view.pixelType).low == 0) return std::nullopt;
  const auto block =
      PixelBlock::ForReading(std::min(grid.columns, mostColumns), std::min(grid.rows, mostRows), 1, rstF64);
  MarksOfGaps marks;
  for (std::int64_t part = 0; part < partsAcross * partsAcross; ++part) {
    const std::int64_t column = (grid.columns - block->Width()) * (part % partsAcross) / (partsAcross - 1);
    const std::int64_t row = (grid.rows - block->Height()) * (part / partsAcross) / (partsAcross - 1);
    // the caller that needs these pixels gets the error
    if (Failed(file.Read(column, row, *block))) return std::nullopt;
    for (std::int64_t i = 0; i < block->Count(); ++i)
      if (block->Mask(0).IsValid(i)) marks.Take(block->Pixels<double>(0)[i]);
  }
  return marks.Found();
}

// Warns about values like -9999 that no file declares as NoData, if functions compute with them, or if resampling
// averages them. If the chain compares or masks values, the user knows them, and there is no warning.
void WarnOfGaps(const Steps& steps, const Raster& shown) {
  constexpr std::size_t mostFiles = 16;  // to inspect
  std::vector<BasicRasterDataset*> files;
  std::set<const BasicRasterDataset*> computed, judged;
  std::set<double> declared;
  const auto takeMeans = [&](const RasterView& view) {
    if (view.resampling == rstNearest || view.HasOwnCells() || !view.HasMeans()) return;
    for (const BandOf& band : view.bands) computed.insert(band.dataset.Get());
  };
  const auto takeDeclared = [&](const Variant& noData) {
    if (double gap = 0; NoDataOfBand(noData, 0, gap)) declared.insert(gap);
  };
  takeMeans(shown.view);
  for (auto outer = steps.Outermost(); outer != steps.BeforeInnermost(); ++outer) {
    const Step& step = *outer;
    const Promise& promise = step.function.Promised();
    const bool handsOn = AreOfInput(promise.numbers);
    const bool areSeveral = std::set(step.inputs.begin(), step.inputs.end()).size() > 1;
    bool declares = false;  // the function sets another NoData value than its input declares
    for (const ComPtr<Raster>& input : step.function.Inputs()) {
      takeMeans(input->view);
      takeDeclared(input->view.noData);
      const BasicRasterDataset* const dataset = input->view.Dataset();
      declares = declares || (dataset && !IsEqual(input->view.noData, dataset->About().noData));
    }
    const bool judges = (promise.judges == Judges::Validity && !declares) || promise.numbers == Numbers::Given ||
                        (handsOn && judged.contains(&step.output));
    const bool computes =
        !handsOn || step.hasList || (promise.numbers == Numbers::Some && areSeveral) || computed.contains(&step.output);
    if (handsOn) takeDeclared(step.output.About().noData);
    for (BasicRasterDataset* const input : step.inputs) {
      if (judges) judged.insert(input);
      if (computes) computed.insert(input);
      const ComPtr<BasicFunction> function = FunctionBehind(*input);
      const bool isRead = !function || (function->Inputs().empty() && Query<IVariableRasters>(function->Identity()));
      const bool isFile = isRead && !input->About().path.empty();  // not a number that the user typed
      if (isFile && std::ranges::find(files, input) == files.end()) files.push_back(input);
    }
  }
  for (const BasicRasterDataset* const file : files) takeDeclared(file->About().noData);
  std::erase_if(files, [&](const auto* file) { return !computed.contains(file) || judged.contains(file); });
  std::map<double, std::vector<String>> found;
  files.resize(std::min(files.size(), mostFiles));
  for (BasicRasterDataset* const file : files)
    if (const std::optional<double> mark = FindMarkOfGaps(*file->FullRaster()); mark && !declared.contains(*mark))
      found[*mark].push_back(file->About().path);
  for (const auto& [mark, paths] : found) {
    const std::string number = ToUtf8(NumberToText(mark));
    Warn(ToUtf8(paths.front()) + (paths.size() > 1 ? " and others have" : " has") + " pixels of " + number +
         ", which count as values. If they mean NoData, use Mask with NoDataValues=" + number + " drops them.");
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

void CheckChain(BasicRasterDataset& output, const Raster& shown, const std::vector<String>& inputs) {
  const Steps steps(output);
  RefusePlaceholders(steps);
  WarnOfGaps(steps, shown);
  WarnOfCubes(inputs);
  WarnOfMovedVariables(steps, output);
  ShowWarningsOf(steps);
  ClearErrors();  // of paths that are no rasters
}

}  // namespace tovi::texts
