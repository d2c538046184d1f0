#include "platform/toolkit/loops/Maps.h"

#include "platform/host/rasters/ComputeOnce.h"
#include "platform/parallel/Threads.h"
#include "platform/toolkit/inputs/ConstantRaster.h"

namespace tovi {
namespace {

// The pixels of the operands under one block.
class OperandBlocks {
 public:
  // Reads `bands` bands of each operand, or all if there is no number. If possible, an operand is read into the
  // output's own block, where the results then replace its pixels run by run. So a long chain needs no more memory than
  // a short one, and its pixels stay in the processor's caches.
  HRESULT Read(std::span<const Operand> operands, const Request& request, PixelBlock& out,
               std::optional<std::int32_t> bands) {
    if (!detail::HasPlainNumbers(out)) return E_NOTIMPL;
    bool isOutputUnused = std::ranges::none_of(operands, [&](const Operand& operand) { return operand.block == &out; });
    for (Operand operand : operands) {
      if (const ComPtr<PixelBlock> constant = ReadConstant(operand, request, out, bands)) {
        m_owned.push_back(constant);
        operand.block = constant;
      } else if (isOutputUnused && CanReadIntoOutput(operand, request, out, bands)) {
        const ComPtr<PixelBlock> output(&out);
        const SharedRead read(output);  // returns another block if it already contains these pixels
        RETURN_IF_FAILED(operand.input->Read(request, out));
        operand.block = m_owned.emplace_back(read.Pixels());
        isOutputUnused = operand.block != &out;
      } else {
        RETURN_IF_FAILED(
            detail::ReadOperand(operand, request, out, bands, /*border=*/0, m_owned.emplace_back(), operand.block));
      }
      all.push_back(operand);
    }
    return S_OK;
  }

  std::vector<Operand> all;  // each with its block, which is a single pixel if the operand is constant

 private:
  // Returns null unless the operand has the same valid pixel everywhere.
  static ComPtr<PixelBlock> ReadConstant(const Operand& operand, const Request& request, const PixelBlock& out,
                                         std::optional<std::int32_t> bands) {
    const Input* const input = operand.input;
    if (!input || !request.reader || out.Count() < 2 || !IsReal(input->PixelType()) ||
        !IsConstantRaster(*input->raster))
      return nullptr;
    const std::int32_t count = operand.usesFirstBand ? 1 : bands.value_or(input->BandCount());
    auto pixel = PixelBlock::ForReading(/*width=*/1, /*height=*/1, count, input->PixelType());
    if (input->Read(request, *pixel) != S_OK) return nullptr;
    for (std::int32_t band = 0; band < count; ++band)
      if (!pixel->Mask(band).IsValid(0)) return nullptr;
    return pixel;
  }

  // Whether an operand can be read into the output's block. This is not possible if its pixels or masks are still
  // needed after a run was computed: if the formula fills gaps, if one band is used for several bands of the output, or
  // if the chain uses the input's dataset in several places.
  static bool CanReadIntoOutput(const Operand& operand, const Request& request, const PixelBlock& out,
                                std::optional<std::int32_t> bands) {
    if (!operand.input || operand.passesInvalidAsNaN || operand.usesFirstBand ||
        operand.input->TypeFor(request, out) != out.Type())
      return false;
    const BasicRasterDataset* const dataset = operand.input->raster->view.Dataset();
    return dataset && !dataset->hasSeveralReaders && bands.value_or(operand.input->BandCount()) == out.Bands();
  }

  std::vector<ComPtr<PixelBlock>> m_owned;
};

// Whether the operand is constant, so that its block is a single pixel.
bool IsConstantOperand(const Operand& operand, const PixelBlock& out) { return operand.block->Count() < out.Count(); }

// An input of a formula: one band of an operand.
struct Source {
  const PixelBlock* block;
  std::int32_t band;
  bool passesInvalidAsNaN, isConstant;
};

// Computes `outputs` bands, beginning with `firstBand`, as far as the block has them. Across bands, the values of the
// inputs have a constant stride.
template <class T>
class BandsComputation {
 public:
  BandsComputation(std::span<const Source> sources, PixelBlock& out, std::int32_t firstBand, std::int32_t outputs,
                   bool isAcrossBands)
      : m_sources(sources),
        m_out(out),
        m_firstBand(firstBand),
        m_outputCount(outputs),
        m_isAcrossBands(isAcrossBands) {}

  HRESULT Compute(const Store& rule, RunFormula<T> formula) const {
    BitMask mask = m_out.Mask(m_firstBand);
    const auto isInOutput = [&](const Source& source) { return source.block == &m_out && source.band == m_firstBand; };
    if (std::ranges::none_of(m_sources, isInOutput)) mask.SetAllValid();
    for (const Source& source : m_sources)
      if (!source.passesInvalidAsNaN && !source.isConstant && !isInOutput(source))
        mask.Intersect(source.block->Mask(source.band));

    // The more values a pixel has, the longer a formula takes.
    constexpr std::int64_t fewestValues = 1 << 18;  // fewer are not worth another thread
    return ParallelParts(m_out.Count(), m_runLength, std::max(fewestValues / m_valuesPerPixel, std::int64_t{1}),
                         [&](std::int64_t first, std::int64_t end) -> HRESULT {
                           const auto buffer = std::make_unique_for_overwrite<T[]>(
                               static_cast<std::size_t>(m_valuesPerPixel * m_stride));
                           T* const results = buffer.get() + m_inputCount * m_stride;
                           std::vector<const T*> values(m_sources.size());
                           LoadConstants(buffer.get());
                           for (; first < end; first += m_runLength) {
                             if (IsCancelled()) return E_CANCELLED;
                             const std::int64_t count = std::min(m_runLength, end - first);
                             const Run<T> run{m_firstBand,   first,         count,   m_out.Width(), m_inputCount,
                                              m_outputCount, values.data(), results, m_stride,      mask};
                             if (AnyValid(run)) {
                               Load(run, buffer.get(), values);
                               formula(run);
                             }
                             Save(run, rule);
                           }
                           return S_OK;
                         });
  }

 private:
  static bool AnyValid(const Run<T>& run) {
    return BitMask(run.mask.GetBits() + run.first / 8, static_cast<std::int32_t>(run.count), 1).AnyValid();
  }

  void LoadConstants(T* buffer) const {
    for (const Source& source : m_sources) {
      if (source.isConstant) {
        LoadPixels(*source.block, source.band, /*first=*/0, /*count=*/1, buffer);
        std::fill_n(buffer, m_runLength, *buffer);
      }
      buffer += m_stride;
    }
  }

  // Pixels that already have the formula's type are not copied.
  void Load(const Run<T>& run, T* buffer, std::vector<const T*>& values) const {
    constexpr rstPixelType type = std::is_same_v<T, float> ? rstF32 : rstF64;
    for (std::size_t i = 0; i < m_sources.size(); ++i, buffer += m_stride) {
      const Source& source = m_sources[i];
      values[i] = buffer;
      if (source.isConstant) continue;
      if (source.passesInvalidAsNaN) LoadPixelsOrNaN(*source.block, source.band, run.first, run.count, buffer);
      else if (source.block->Type() == type && !m_isAcrossBands)
        values[i] = source.block->Pixels<T>(source.band) + run.first;
      else LoadPixels(*source.block, source.band, run.first, run.count, buffer);
    }
  }

  // The first band is stored last, because storing may change its mask, which the others copy.
  void Save(const Run<T>& run, const Store& rule) const {
    for (std::int32_t output = std::min(m_outputCount, m_out.Bands() - m_firstBand) - 1; output >= 0; --output) {
      const std::int32_t band = m_firstBand + output;
      if (output > 0)
        std::memcpy(m_out.Mask(band).GetBits() + run.first / 8, run.mask.GetBits() + run.first / 8,
                    MaskBytes(run.count));
      if (AnyValid(run)) StorePixels(run.Out(output), m_out, band, run.first, run.count, rule);
    }
  }

  // Runs consist of whole words of the mask. If possible, the buffers of a run together fit into the first-level cache.
  static std::int64_t RunLengthFor(std::int64_t valuesPerPixel) {
    constexpr std::int64_t word = 64, cacheBytes = 24 << 10;
    return std::clamp(cacheBytes / std::int64_t{sizeof(T)} / valuesPerPixel / word * word, 2 * word, pixelsPerRun);
  }
  static constexpr std::int64_t padding = 16;  // prevents that all buffers are mapped to the same cache lines

  const std::span<const Source> m_sources;
  PixelBlock& m_out;
  const std::int32_t m_firstBand, m_outputCount;
  const bool m_isAcrossBands;
  const std::int32_t m_inputCount = static_cast<std::int32_t>(m_sources.size());
  // A run has a buffer of m_runLength values for each input and output.
  const std::int64_t m_valuesPerPixel = m_inputCount + m_outputCount, m_runLength = RunLengthFor(m_valuesPerPixel),
                     m_stride = m_runLength + padding;
};

template <class T>
ALSO_FOR_AVX2 void MaskZerosOf(const T* flags, std::int64_t first, std::int64_t count, BitMask mask) {
  std::int64_t zeros = 0;  // most runs have none, and this loop is fast
  for (std::int64_t i = 0; i < count; ++i) zeros += flags[i] == 0;
  if (zeros == 0) return;
  std::uint8_t* const bits = mask.GetBits();
  for (std::int64_t i = 0, pixel = first; i < count; ++i, ++pixel)
    bits[pixel >> 3] &= static_cast<std::uint8_t>(~((flags[i] == 0) << (7 - (pixel & 7))));
}

}  // namespace

std::int32_t Operands::BandCount() const {
  std::int32_t count = 0;
  for (const Operand& operand : m_list)
    count += operand.usesFirstBand ? 1 : operand.input ? operand.input->BandCount() : operand.block->Bands();
  return count;
}

HRESULT detail::ReadOperand(const Operand& operand, const Request& request, const PixelBlock& out,
                            std::optional<std::int32_t> bands, Border border, ComPtr<PixelBlock>& owned,
                            const PixelBlock*& pixels) {
  if (!HasPlainNumbers(out)) return E_NOTIMPL;
  if (operand.usesFirstBand) bands = 1;
  pixels = operand.block;
  if (const Input* input = operand.input) {
    if (!IsReal(input->PixelType())) return input->raster ? E_NOTIMPL : E_PENDING;
    const SharedRead read(owned);
    RETURN_IF_FAILED(input->ReadNewBlock(request, out, bands.value_or(input->BandCount()), owned, border));
    owned = read.Pixels();
    pixels = owned;
  }
  if (!HasPlainNumbers(*pixels)) return E_NOTIMPL;
  if (pixels->Width() != out.Width() + border.Columns() || pixels->Height() != out.Height() + border.Rows())
    return E_INVALIDARG;
  return pixels->Bands() < bands.value_or(0) ? E_BAND_COUNT : S_OK;
}

void detail::MaskZeros(const double* flags, std::int64_t first, std::int64_t count, BitMask mask) {
  MaskZerosOf(flags, first, count, mask);
}
void detail::MaskZeros(const float* flags, std::int64_t first, std::int64_t count, BitMask mask) {
  MaskZerosOf(flags, first, count, mask);
}

template <class T>
HRESULT MapRuns(const Operands& operands, const Request& request, PixelBlock& out, const Store& rule,
                std::type_identity_t<RunFormula<T>> formula) {
  OperandBlocks blocks;
  RETURN_IF_FAILED(blocks.Read(operands, request, out, out.Bands()));
  for (std::int32_t band = 0; band < out.Bands(); ++band) {
    std::vector<Source> sources;
    for (const Operand& operand : blocks.all)
      sources.push_back({operand.block, operand.usesFirstBand ? 0 : band, operand.passesInvalidAsNaN,
                         IsConstantOperand(operand, out)});
    constexpr bool isAcrossBands = false;
    RETURN_IF_FAILED(BandsComputation<T>(sources, out, band, /*outputs=*/1, isAcrossBands).Compute(rule, formula));
  }
  return S_OK;
}

template <class T>
HRESULT MapRunsAcrossBands(const Operands& operands, const Request& request, PixelBlock& out, std::int32_t outputs,
                           const Store& rule, std::type_identity_t<RunFormula<T>> formula) {
  OperandBlocks blocks;
  RETURN_IF_FAILED(blocks.Read(operands, request, out, /*bands=*/std::nullopt));
  std::vector<Source> sources;
  for (const Operand& operand : blocks.all)
    for (std::int32_t band = 0; band < (operand.usesFirstBand ? 1 : operand.block->Bands()); ++band)
      sources.push_back({operand.block, band, operand.passesInvalidAsNaN, IsConstantOperand(operand, out)});
  constexpr bool isAcrossBands = true;
  if (outputs > 0 && out.Bands() > 0)
    RETURN_IF_FAILED(BandsComputation<T>(sources, out, /*firstBand=*/0, outputs, isAcrossBands).Compute(rule, formula));
  for (std::int32_t band = outputs; band < out.Bands(); ++band) out.Mask(band).SetAllInvalid();
  return S_OK;
}

template HRESULT MapRuns<double>(const Operands&, const Request&, PixelBlock&, const Store&, RunFormula<double>);
template HRESULT MapRuns<float>(const Operands&, const Request&, PixelBlock&, const Store&, RunFormula<float>);
template HRESULT MapRunsAcrossBands<double>(const Operands&, const Request&, PixelBlock&, std::int32_t, const Store&,
                                            RunFormula<double>);
template HRESULT MapRunsAcrossBands<float>(const Operands&, const Request&, PixelBlock&, std::int32_t, const Store&,
                                           RunFormula<float>);

}  // namespace tovi
