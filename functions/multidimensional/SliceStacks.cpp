#include "functions/multidimensional/SliceStacks.h"

#include <numeric>

#include "platform/host/geometry/Projecting.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/host/rasters/SeriesBlocks.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/binding/CommonPacking.h"
#include "platform/toolkit/catalogs/Composition.h"

namespace tovi {

// A stack consists of all slices of a variable in one file. Their items are consecutive, in the order of the slices.
SliceStacks::SliceStacks(std::shared_ptr<const SliceCatalog> catalog) : m_catalog(std::move(catalog)) {
  for (const CubeVariable& variable : m_catalog->Info().variables)
    m_variables.emplace_back().slices.resize(
        static_cast<std::size_t>(std::max<std::int64_t>(variable.SliceCount(), 1)));
  for (const SliceCatalog::Item& item : m_catalog->Items()) {
    if (m_stacks.empty() || item.path.file != m_stacks.back()->file || item.variable != m_stacks.back()->variable) {
      m_stacks.push_back(std::make_unique<Stack>());
      m_stacks.back()->file = item.path.file;
      m_stacks.back()->variable = item.variable;
    }
    AddSlice(item, {m_stacks.size() - 1, m_stacks.back()->length++});
  }
}

void SliceStacks::AddSlice(const SliceCatalog::Item& item, const SliceInStack& slice) {
  const CubeInfo& cube = m_catalog->Info();
  const CubeVariable* const variable = cube.Find(item.variable);
  if (!variable) return;
  VariableSlices& slicesOfVariable = m_variables[static_cast<std::size_t>(variable - cube.variables.data())];
  std::size_t index = 0;
  for (const CubeDimension& dimension : variable->dimensions) {
    const DimensionValue* const value = item.Find(dimension.name);
    if (!value) {
      slicesOfVariable.isEachInOneFile = false;
      return;
    }
    const std::vector<std::size_t> found = dimension.Match(*value);
    if (found.empty()) return;
    index = index * dimension.values.size() + found.front();
  }
  if (slicesOfVariable.slices[index].index >= 0) slicesOfVariable.isEachInOneFile = false;  // another file has it
  slicesOfVariable.slices[index] = slice;
}

bool SliceStacks::CanRead(const SliceDefinition& slices) const {
  const SliceSelection selection = MatchSlices(m_catalog->Info(), slices);
  return selection.variables.size() == 1 && m_variables[selection.variables[0].variable].isEachInOneFile;
}

// The slices to read from one file are all combinations of some values on each dimension, so one definition selects
// them.
static SliceDefinition DefinitionOf(const CubeVariable& variable, const std::vector<std::int32_t>& indicesInStack) {
  SliceDefinition definition;
  std::size_t step = 1;  // distance from one value of the dimension to the next
  for (std::size_t d = variable.dimensions.size(); d-- > 0;) {
    const CubeDimension& dimension = variable.dimensions[d];
    std::vector<bool> isSelected(dimension.values.size());
    for (const std::int32_t index : indicesInStack)
      isSelected[static_cast<std::size_t>(index) / step % isSelected.size()] = true;
    step *= isSelected.size();
    SliceDefinition::Entry entry{variable.name, dimension.name};
    for (std::size_t i = 0; i < isSelected.size(); ++i)
      if (isSelected[i]) entry.values.push_back(dimension.values[i]);
    definition.entries.push_back(std::move(entry));
  }
  return definition;
}

HRESULT SliceStacks::Open(const Stack& stack, const StackPart& part, const PixelBlock& out, Input& source) const {
  const Input* whole = nullptr;
  const HRESULT opened = stack.input.Get(whole, [&](Input& input) -> HRESULT {
    RETURN_IF_FAILED(m_catalog->OpenStack(stack.file, stack.variable, input.raster));
    if (input.raster->SliceCount() != stack.length) return E_FAIL;  // the file has changed since
    const String firstFile = m_catalog->FilesOf(stack.variable).front();
    if (firstFile == stack.file) return S_OK;
    ComPtr<Raster> first;
    RETURN_IF_FAILED(m_catalog->OpenStack(firstFile, stack.variable, first));
    return ConvertToPackingOf(*first, *input.raster);
  });
  if (Failed(opened)) {
    if (opened == E_CANCELLED) return opened;
    ClearErrors();
    return S_FALSE;
  }
  source = whole->Copy();
  RasterView& view = source.raster->view;
  view.slicesAreFixed = true;  // the reader selects slices of the catalog, not of this file
  if (const ComPtr<MultidimensionalInfo>& info = view.Dataset()->About().slices)
    view.slices = DefinitionOf(info->cube.variables[0], part.indicesInStack);
  if (out.SeriesLength() > 1) {
    view.pixelType = out.Type();
    view.missingSlicesAreNaN = true;
  }
  return S_OK;
}

// Sorts the slices, because the file's dimensions may have another order than the catalog's.
SliceStacks::StackPart SliceStacks::Sorted(const StackPart& part) {
  if (std::ranges::is_sorted(part.indicesInStack)) return part;
  std::vector<std::size_t> order(part.indicesInStack.size());
  std::iota(order.begin(), order.end(), std::size_t{0});
  std::ranges::sort(order, {}, [&](std::size_t i) { return part.indicesInStack[i]; });
  StackPart sorted;
  for (const std::size_t i : order) {
    sorted.indicesInStack.push_back(part.indicesInStack[i]);
    sorted.positionsInSeries.push_back(part.positionsInSeries[i]);
  }
  return sorted;
}

// Fills the block with gaps, which are NaN in series. The type of a series is always floating.
static void FillWithNoData(PixelBlock& out) {
  out.Clear();
  if (out.SeriesLength() == 1) return;
  for (std::int32_t band = 0; band < out.Bands(); ++band)
    VisitPixelType(out.Type(), [&]<class T>(T) {
      std::fill_n(out.Pixels<T>(band), out.Count() * out.SeriesLength(), static_cast<T>(std::nan("")));
    });
}

// Copies some slices of a window into the series of a block.
static void CopySlices(const PixelBlock& from, std::span<const std::int32_t> positionsInSeries,
                       const ItemWindow& window, PixelBlock& out) {
  for (std::int32_t band = 0; band < out.Bands(); ++band)
    VisitPixelType(out.Type(), [&]<class T>(T) {
      const BitMask validPixels = from.Mask(band);
      BitMask mask = out.Mask(band);
      for (std::int64_t i = 0; i < from.Count(); ++i) {
        if (!validPixels.IsValid(i)) continue;
        const std::int64_t pixel = (window.row + i / window.width) * out.Width() + window.column + i % window.width;
        mask.SetValid(pixel);
        const T* const values = from.Pixels<T>(band) + i * from.SeriesLength();
        T* const series = out.Pixels<T>(band) + pixel * out.SeriesLength();
        for (std::size_t k = 0; k < positionsInSeries.size(); ++k) series[positionsInSeries[k]] = values[k];
      }
    });
}

// Like an item of a mosaic, a file provides the pixels that it covers according to PlaceItem.
HRESULT SliceStacks::ReadStackPart(const Input& source, const StackPart& part, bool isFirstPart, const Request& request,
                                   PixelBlock& out) {
  const Grid& fileGrid = source.raster->view.grid;
  WKSEnvelope extent = fileGrid.extent;
  RETURN_IF_FAILED(ProjectVisible(extent, fileGrid.reference, request.grid.reference));
  const WKSEnvelope block = request.Extent(out);
  ItemWindow window;
  const bool hasPixels = PlaceItem(PartOf(block, request.grid.reference, extent), block, request.grid.CellWidth(),
                                   request.grid.CellHeight(), window);
  const auto length = static_cast<std::int32_t>(part.indicesInStack.size());
  if (length == out.SeriesLength() && window.width == out.Width() && window.height == out.Height() &&
      std::ranges::is_sorted(part.positionsInSeries))
    return source.Read(request, out);
  if (isFirstPart) FillWithNoData(out);
  if (!hasPixels) return S_OK;
  const auto pixels = PixelBlock::Create(window.width, window.height, out.Bands(), out.Type(), length);
  RETURN_IF_FAILED(
      source.Read({request.column + window.column, request.row + window.row, request.reader, request.grid}, *pixels));
  if (out.SeriesLength() > 1) CopySlices(*pixels, part.positionsInSeries, window, out);
  else CopyWindow(*pixels, 0, 0, out, window.column, window.row, window.width, window.height);
  return S_OK;
}

HRESULT SliceStacks::Read(const Request& request, PixelBlock& out) const {
  const std::int32_t length = out.SeriesLength();
  const std::vector<Slice> slices =
      MatchSlices(m_catalog->Info(), request.reader->view.slices).Slices(static_cast<std::size_t>(length));
  if (std::ssize(slices) != length) return E_INVALIDARG;
  const Quantities& quantities = m_catalog->Info().variables[slices[0].variable].quantities;
  const bool holdsCodes = !quantities.empty() && CodesIfAll(quantities) == NumberKind::Codes;
  std::map<std::size_t, StackPart> parts;  // by their stacks
  const std::vector<SliceInStack>& stored = m_variables[slices[0].variable].slices;
  for (std::int32_t i = 0; i < length; ++i) {
    // A variable without dimensions has the index -1, and its only layer is stored[0].
    const SliceInStack& slice =
        stored[static_cast<std::size_t>(std::max(slices[static_cast<std::size_t>(i)].index, 0))];
    if (slice.index < 0) continue;
    parts[slice.stack].indicesInStack.push_back(slice.index);
    parts[slice.stack].positionsInSeries.push_back(i);
  }
  if (parts.empty()) FillWithNoData(out);
  for (auto part = parts.begin(); part != parts.end(); ++part) {
    const StackPart sorted = Sorted(part->second);
    Input source;
    const HRESULT opened = Open(*m_stacks[part->first], sorted, out, source);
    if (opened != S_OK) return opened;
    // If one file declares codes, the values of the other files are treated as codes, too.
    if (holdsCodes) source.UseOwnSettings({.means = InputAveraging::None});
    RETURN_IF_FAILED(ReadStackPart(source, sorted, part == parts.begin(), request, out));
  }
  if (length == 1 || request.reader->view.missingSlicesAreNaN) return S_OK;
  for (std::int32_t band = 0; band < out.Bands(); ++band)
    VisitPixelType(out.Type(), [&]<class T>(T) {
      const auto gap = static_cast<T>(ValueOfMissingSlice(request.reader->view, out.Type(), band));
      for (T& value : std::span(out.Pixels<T>(band), static_cast<std::size_t>(out.Count() * length)))
        if (value != value) value = gap;  // NaN differs from itself
    });
  return S_OK;
}

}  // namespace tovi
