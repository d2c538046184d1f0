/*
 * Computes a formula once for each number in the range of a band's values, then replaces the
 * pixels by table entries. MapTabulated decides whether this pays: it needs integers of one or two
 * bytes and a large block, otherwise the formula runs over the pixels themselves. For each band,
 * RangeOf finds which entries are needed, MakeTable fills them, and LookUp copies them to the
 * output in parallel. If a table has an invalid entry, the whole block is computed directly.
 */
#include "platform/toolkit/loops/TabulatedMap.h"

#include "platform/parallel/Threads.h"

namespace tovi {

// Compares the bits as unsigned numbers, even for signed pixels: the signed bytes -1 and 1 count
// as 255 and 1, so the range is 1 to 255. Invalid pixels count, too, because LookUp reads entries
// for them as well.
template <class Index>
static ALSO_FOR_AVX2 std::pair<Index, Index> RangeOf(const Index* values, std::int64_t count) {
  Index low = std::numeric_limits<Index>::max(), high = 0;
  for (std::int64_t i = 0; i < count; ++i) {
    low = std::min(low, values[i]);
    high = std::max(high, values[i]);
  }
  return {low, high};
}

// Creates a table for the range of the band's values. Entry n is the result for the number with the bits of n.
template <class Index>
static ComPtr<PixelBlock> MakeTable(const PixelBlock& source, std::int32_t band, rstPixelType type, const Store& rule,
                                    BandFormula formula) {
  constexpr std::int32_t entries = 1 << 8 * sizeof(Index);
  const bool isSigned = source.Type() == rstS8 || source.Type() == rstS16;
  const auto table = PixelBlock::Create(entries, /*height=*/1, /*bands=*/1, type);
  const auto [low, high] = RangeOf(source.Pixels<Index>(band), source.Count());
  double numbers[pixelsPerRun], results[pixelsPerRun];
  // The counter has 32 bits because one of 16 bits could not pass 65535, and the loop would not
  // end. Entries outside the range are not computed, as no pixel refers to them.
  for (std::int32_t first = low; first <= high; first += pixelsPerRun) {
    const std::int32_t count = std::min<std::int32_t>(pixelsPerRun, high + 1 - first);
    // Turns the bits back into a signed value: for bytes, entry 255 stands for 255 - 256 = -1.
    for (std::int32_t i = 0; i < count; ++i)
      numbers[i] = isSigned && first + i >= entries / 2 ? first + i - entries : first + i;
    formula(band, numbers, results, count);
    StorePixels(results, *table, /*band=*/0, first, count, rule);
  }
  return table;
}

template <class Index, class Value>
static HRESULT LookUp(const PixelBlock& source, const PixelBlock& table, std::int32_t band, PixelBlock& out) {
  const Index* const in = source.Pixels<Index>(band);
  const Value* const entries = table.Pixels<Value>(0);
  Value* const results = out.Pixels<Value>(band);
  constexpr std::int64_t fewest = 1 << 16;
  return ParallelParts(out.Count(), /*step=*/1, fewest, [=](std::int64_t first, std::int64_t end) -> HRESULT {
    for (std::int64_t i = first; i < end; ++i) results[i] = entries[in[i]];
    return IsCancelled() ? E_CANCELLED : S_OK;
  });
}

// Values are only copied, so any type of the same size can be used.
template <class Index>
static HRESULT LookUp(const PixelBlock& source, const PixelBlock& table, std::int32_t band, PixelBlock& out) {
  switch (PixelSize(out.Type())) {
    case 1: return LookUp<Index, std::uint8_t>(source, table, band, out);
    case 2: return LookUp<Index, std::uint16_t>(source, table, band, out);
    case 4: return LookUp<Index, std::uint32_t>(source, table, band, out);
    default: return LookUp<Index, std::uint64_t>(source, table, band, out);
  }
}

HRESULT MapTabulated(const Input& input, const Request& request, PixelBlock& out, const Store& rule,
                     BandFormula formula) {
  // These 262144 pixels are four times the 65536 entries of the largest table, so the formula runs
  // for at most a quarter as many numbers.
  constexpr std::int64_t fewestPixelsForTable = 4 << 16;  // in a block
  const rstPixelType type = input.TypeFor(request, out);
  const bool hasFewValues = IsInteger(type) && PixelSize(type) <= 2;
  const auto computeDirectly = [&] {
    return MapRuns(input, request, out, rule,
                   [&](const Run<double>& run) { formula(run.band, run.In(0), run.Out(), run.count); });
  };
  if (!hasFewValues || out.Count() < fewestPixelsForTable) return computeDirectly();

  ComPtr<PixelBlock> owned;
  const PixelBlock* source = nullptr;
  RETURN_IF_FAILED(detail::ReadOperand(input, request, out, out.Bands(), /*border=*/0, owned, source));
  const bool isByte = PixelSize(source->Type()) == 1;
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    const ComPtr<PixelBlock> table = isByte ? MakeTable<std::uint8_t>(*source, band, out.Type(), rule, formula)
                                            : MakeTable<std::uint16_t>(*source, band, out.Type(), rule, formula);
    // This can happen at a later band, and then the bands that were already looked up are computed
    // again.
    if (!table->Mask(0).AllValid())
      return computeDirectly();  // some results are invalid, so the masks must be computed, too
    out.Mask(band).SetAllValid();
    out.Mask(band).Intersect(source->Mask(band));
    RETURN_IF_FAILED(isByte ? LookUp<std::uint8_t>(*source, *table, band, out)
                            : LookUp<std::uint16_t>(*source, *table, band, out));
  }
  return S_OK;
}

}  // namespace tovi
