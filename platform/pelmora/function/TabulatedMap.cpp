/*
 * Maps whole numbers of one or two bytes through a table of results, so that the formula runs once
 * for each possible number instead of once for each pixel. MapTabulated picks the way: other types
 * and small blocks go straight through MapRuns, while the rest get a table per band from
 * MakeTable, from which LookUp copies in parallel. The formula therefore has to depend on nothing
 * but the band and the number. Both ways store results by the same rule.
 */
#include "platform/pelmora/function/TabulatedMap.h"

#include "platform/pelmora/parallel/Threads.h"

namespace tovi {
namespace {

// Entry n is the result for the number with the bits of n.
template <class Index>
ComPtr<PixelBlock> MakeTable(bool isSigned, std::int32_t band, rstPixelType type, const Store& rule,
                             BandFormula formula) {
  constexpr std::int32_t entries = 1 << 8 * sizeof(Index);
  std::vector<double> numbers(entries), results(entries);
  // In a signed type the upper half of the bit patterns is negative: of 256 entries, number 200
  // stands for 200 - 256 = -56.
  for (std::int32_t n = 0; n < entries; ++n)
    numbers[static_cast<std::size_t>(n)] = isSigned && n >= entries / 2 ? n - entries : n;
  formula(band, numbers.data(), results.data(), entries);
  const auto table = PixelBlock::Create(entries, 1, 1, type);
  StorePixels(results.data(), *table, 0, 0, entries, rule);
  return table;
}

template <class Index, class Value>
HRESULT LookUp(const PixelBlock& source, const PixelBlock& table, std::int32_t band, PixelBlock& out) {
  const Index* const in = source.Pixels<Index>(band);
  const Value* const entries = table.Pixels<Value>(0);
  Value* const results = out.Pixels<Value>(band);
  constexpr std::int64_t fewest = 1 << 16;
  return ParallelParts(out.Count(), 1, fewest, [=](std::int64_t first, std::int64_t end) -> HRESULT {
    // Index is unsigned even where the pixels are signed, and the table has an entry for every bit
    // pattern, so pixels that the mask hides need no check either.
    for (std::int64_t i = first; i < end; ++i) results[i] = entries[in[i]];
    return IsCancelled() ? E_CANCELLED : S_OK;
  });
}

// Values are only copied, so any type of their size does.
template <class Index>
HRESULT LookUp(const PixelBlock& source, const PixelBlock& table, std::int32_t band, PixelBlock& out) {
  switch (PixelSize(out.Type())) {
    case 1: return LookUp<Index, std::uint8_t>(source, table, band, out);
    case 2: return LookUp<Index, std::uint16_t>(source, table, band, out);
    case 4: return LookUp<Index, std::uint32_t>(source, table, band, out);
    default: return LookUp<Index, std::uint64_t>(source, table, band, out);
  }
}

}  // namespace

HRESULT MapTabulated(const Input& input, const Request& request, PixelBlock& out, const Store& rule,
                     BandFormula formula) {
  // 262144 pixels, four for each of the 65536 entries of a two-byte table. Byte pixels have to
  // reach the same number, though their table has only 256 entries.
  constexpr std::int64_t worthATable = 4 << 16;
  const rstPixelType type = input.PixelType();
  const bool isSmall = IsInteger(type) && PixelSize(type) <= 2;
  const auto direct = [&] {
    return MapRuns(input, request, out, rule,
                   [&](const Run<double>& run) { formula(run.band, run.In(0), run.Out(), run.count); });
  };
  if (!isSmall || out.Count() < worthATable) return direct();

  ComPtr<PixelBlock> owned;
  const PixelBlock* source = nullptr;
  RETURN_IF_FAILED(detail::ReadOperand(input, request, out, out.Bands(), 0, owned, source));
  const bool isByte = PixelSize(type) == 1, isSigned = type == rstS8 || type == rstS16;
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    const ComPtr<PixelBlock> table = isByte ? MakeTable<std::uint8_t>(isSigned, band, out.Type(), rule, formula)
                                            : MakeTable<std::uint16_t>(isSigned, band, out.Type(), rule, formula);
    // One such entry is enough, even for a number that no pixel has. Bands that are already filled
    // are then computed again.
    if (!table->Mask(0).AllValid()) return direct();  // the rule takes results away, and the masks have to follow
    // The two steps make the mask equal to the source's, whatever it was before.
    out.Mask(band).SetAllValid();
    out.Mask(band).Intersect(source->Mask(band));
    RETURN_IF_FAILED(isByte ? LookUp<std::uint8_t>(*source, *table, band, out)
                            : LookUp<std::uint16_t>(*source, *table, band, out));
  }
  return S_OK;
}

}  // namespace tovi
