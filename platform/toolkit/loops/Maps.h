// Helpers for a Read that computes a formula. Each map reads its inputs in their own types, determines the masks,
// computes in double (or, with MapValues<float>, in float) on as many threads as the read may use, and stores the
// results by the rule. All pixels and masks of the block are set. Complex pixels and series return E_NOTIMPL.
//
//   MapValues(m_input, request, out, Store::RoundClamp, [](double v) { return 255 - v; });
//   MapValues({m_a, m_b}, request, out, rule, [](double a, double b) { return ValidIf(b != 0, a / b); });
//   MapValues(m_input, request, out, rule, [&](double v, At at) { return v * m_gains[at.band]; });
//   MapBands<3>(m_input, request, out, rule, [](double r, double g, double b) { return std::array{r - g, g - b}; });
//   MapSpectra(m_input, request, out, rule, [](std::span<const double> bands, std::span<double> results) { … });
//
// MapValues and MapBands also call the formula for invalid pixels, and ignore the results, so that the loop can be
// vectorised. So formulas must accept any value; one that indexes a table must clamp the index. Capture constants by
// value, which is fastest.
#pragma once

#include "platform/host/pixels/PixelRows.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {

// The source of a map's values: an input, or a block that the function has already read.
struct Operand {
  Operand(const Input& source) : input(&source) {}
  Operand(const PixelBlock& pixels) : block(&pixels) {}

  const Input* input = nullptr;
  const PixelBlock* block = nullptr;
  bool usesFirstBand = false, passesInvalidAsNaN = false;  // set by FirstBandOf and InvalidAsNaN
};
// Uses the operand's first band for all bands of the output. Not for functions that only compute the requested bands.
inline Operand FirstBandOf(Operand operand) {
  operand.usesFirstBand = true;
  return operand;
}
// Passes the operand's invalid pixels to the formula as NaN, instead of making the output invalid, to fill gaps.
inline Operand InvalidAsNaN(Operand operand) {
  operand.passesInvalidAsNaN = true;
  return operand;
}

// One operand, a list of them in braces, or a vector.
class Operands {
 public:
  Operands(const Operand& one) : m_list{one} {}
  Operands(const Input& one) : m_list{one} {}
  Operands(const PixelBlock& one) : m_list{one} {}
  Operands(std::initializer_list<Operand> list) : m_list(list) {}
  Operands(std::vector<Operand> list) : m_list(std::move(list)) {}
  Operands(const std::vector<Input>& inputs) : m_list(inputs.begin(), inputs.end()) {}
  Operands(std::span<const Operand> list) : m_list(list.begin(), list.end()) {}
  operator std::span<const Operand>() const { return m_list; }
  std::int32_t BandCount() const;  // of all operands together

 private:
  std::vector<Operand> m_list;
};

// An optional last parameter of formulas: the band of the block (0 across bands), and the position in the block.
// request.OutputBand(at.band) is the band of the output.
struct At {
  std::int32_t band, column, row;
};

// The result of a formula that is undefined for some values.
template <class Value>
struct Maybe {
  Value value;
  bool isValid;
};
template <class Value>
constexpr Maybe<Value> ValidIf(bool isValid, Value value) {
  return {value, isValid};
}

// Up to pixelsPerRun consecutive pixels, which may extend over several rows, for formulas that process many at once.
template <class T>
struct Run {
  std::int32_t band;             // of the block; 0 across bands
  std::int64_t first, count;     // pixels of the block
  std::int32_t width;            // of the block
  std::int32_t inputs, outputs;  // how many there are
  const T* const* values;        // one pointer for each input
  T* results;
  std::int64_t stride;  // distance between the results of two outputs; across bands, also between the inputs
  BitMask mask;  // of the block, initialised from the inputs; pixels that the formula clears are invalid in all outputs

  const T* In(std::int32_t input) const { return values[input]; }
  T* Out(std::int32_t output = 0) const { return results + output * stride; }
  At PlaceOf(std::int64_t i) const {
    return {band, static_cast<std::int32_t>((first + i) % width), static_cast<std::int32_t>((first + i) / width)};
  }
};
template <class T>
using RunFormula = FunctionRef<void(const Run<T>&)>;

// Band by band: input i of a run is operand i, and there is one output.
template <class T = double>
HRESULT MapRuns(const Operands& operands, const Request& request, PixelBlock& out, const Store& rule,
                std::type_identity_t<RunFormula<T>> formula);
// Across bands: the inputs of a run are all bands of all operands, and a pixel is only valid if it is valid in all of
// them. Bands of the block beyond the formula's `outputs` are invalid. Not for functions that only compute the
// requested bands.
template <class T = double>
HRESULT MapRunsAcrossBands(const Operands& operands, const Request& request, PixelBlock& out, std::int32_t outputs,
                           const Store& rule, std::type_identity_t<RunFormula<T>> formula);

namespace detail {

inline bool HasPlainNumbers(const PixelBlock& block) { return IsReal(block.Type()) && block.SeriesLength() == 1; }

// Returns the pixels of an operand for the block and its border, with this number of bands, or all. `owned` keeps them
// alive if they had to be read.
HRESULT ReadOperand(const Operand& operand, const Request& request, const PixelBlock& out,
                    std::optional<std::int32_t> bands, Border border, ComPtr<PixelBlock>& owned,
                    const PixelBlock*& pixels);

// Derives the number of outputs and the validity from the type of a formula's result.
template <class Result>
struct ResultShape {
  static constexpr std::int32_t outputs = 1;
  static constexpr bool decidesValidity = false;
  template <class T>
  static void Put(Result result, T* results, std::int64_t, T*) {
    *results = static_cast<T>(result);
  }
};
template <class Value, std::size_t count>
struct ResultShape<std::array<Value, count>> {
  static constexpr std::int32_t outputs = count;
  static constexpr bool decidesValidity = false;
  template <class T>
  static void Put(const std::array<Value, count>& result, T* results, std::int64_t stride, T*) {
    for (std::int32_t i = 0; i < outputs; ++i)
      results[i * stride] = static_cast<T>(result[static_cast<std::size_t>(i)]);
  }
};
template <class Value>
struct ResultShape<Maybe<Value>> {
  static constexpr std::int32_t outputs = ResultShape<Value>::outputs;
  static constexpr bool decidesValidity = true;
  template <class T>
  static void Put(const Maybe<Value>& result, T* results, std::int64_t stride, T* isValid) {
    ResultShape<Value>::Put(result.value, results, stride, isValid);
    *isValid = result.isValid ? 1 : 0;  // of the same size as the values, so that both fit into one vectorised loop
  }
};

// Makes pixel first + i invalid if flags[i] is 0.
void MaskZeros(const double* flags, std::int64_t first, std::int64_t count, BitMask mask);
void MaskZeros(const float* flags, std::int64_t first, std::int64_t count, BitMask mask);

// The loop over the pixels for a formula of single values: the only part that is compiled for each formula.
template <class T, class Formula, class Indices>
struct PixelLoop;
template <class T, class Formula, std::size_t... input>
struct PixelLoop<T, Formula, std::index_sequence<input...>> {
  template <std::size_t>
  using Value = T;
  static constexpr bool takesPosition = !std::is_invocable_v<const Formula&, Value<input>...>;

  static auto Call(const Formula& formula, [[maybe_unused]] At at, Value<input>... values) {
    if constexpr (takesPosition) return formula(values..., at);
    else return formula(values...);
  }
  using Shape = ResultShape<decltype(Call(std::declval<const Formula&>(), {}, Value<input>{}...))>;

  [[gnu::flatten]] ALSO_FOR_AVX2 static void Line(const Formula& __restrict formula, T* __restrict results,
                                                  T* __restrict isValid, std::int64_t stride, std::int64_t count, At at,
                                                  const Value<input>* __restrict... values) {
    for (std::int64_t i = 0; i < count; ++i, ++at.column)
      Shape::Put(Call(formula, at, values[i]...), results + i, stride, isValid + i);
  }

  void operator()(const Run<T>& run) const {
    T isValid[pixelsPerRun];
    for (std::int64_t done = 0, count = 0; done < run.count; done += count) {
      const At at = run.PlaceOf(done);
      count = takesPosition ? std::min<std::int64_t>(run.count - done, run.width - at.column) : run.count;
      Line(m_formula, run.results + done, isValid + done, run.stride, count, at, run.values[input] + done...);
    }
    if constexpr (Shape::decidesValidity) MaskZeros(isValid, run.first, run.count, run.mask);
  }

  const Formula& m_formula;
};

}  // namespace detail

// Band by band, formula(one value of each operand [, At]) returns a number or ValidIf(…, number).
template <class T = double, std::size_t count, class Formula>
HRESULT MapValues(const Operand (&operands)[count], const Request& request, PixelBlock& out, const Store& rule,
                  const Formula& formula) {
  using Loop = detail::PixelLoop<T, Formula, std::make_index_sequence<count>>;
  static_assert(Loop::Shape::outputs == 1, "MapBands makes several bands at once");
  return MapRuns<T>(std::span<const Operand>(operands), request, out, rule, Loop{formula});
}
template <class T = double, class Formula>
HRESULT MapValues(const Operand& operand, const Request& request, PixelBlock& out, const Store& rule,
                  const Formula& formula) {
  const Operand operands[] = {operand};
  return MapValues<T>(operands, request, out, rule, formula);
}

// Across bands, formula(the first `bands` bands of the operands [, At]) returns a number, a std::array with one number
// for each band of the output, or ValidIf(…, either). E_BAND_COUNT if there are fewer bands.
template <std::int32_t bands, class T = double, class Formula>
HRESULT MapBands(const Operands& operands, const Request& request, PixelBlock& out, const Store& rule,
                 const Formula& formula) {
  using Loop = detail::PixelLoop<T, Formula, std::make_index_sequence<bands>>;
  if (operands.BandCount() < bands) return E_BAND_COUNT;
  return MapRunsAcrossBands<T>(operands, request, out, Loop::Shape::outputs, rule, Loop{formula});
}

// Across any number of bands, and only for valid pixels: formula(all bands of the operands, one result for each band of
// the block) returns whether the pixel is valid. Each run has its own copy of the formula, so a mutable one can contain
// buffers.
template <class T = double, class Formula>
HRESULT MapSpectra(const Operands& operands, const Request& request, PixelBlock& out, const Store& rule,
                   const Formula& formula) {
  return MapRunsAcrossBands<T>(operands, request, out, out.Bands(), rule, [&](const Run<T>& run) {
    Formula copy = formula;
    BitMask mask = run.mask;
    std::vector<T> buffer(static_cast<std::size_t>(run.inputs + run.outputs));
    T *const values = buffer.data(), *const results = values + run.inputs;
    for (std::int64_t i = 0; i < run.count; ++i) {
      if (!mask.IsValid(run.first + i)) continue;
      for (std::int32_t k = 0; k < run.inputs; ++k) values[k] = run.In(k)[i];
      std::fill_n(results, run.outputs, T{0});
      if (!copy(std::span<const T>(values, results), std::span<T>(results, results + run.outputs)))
        mask.SetInvalid(run.first + i);
      for (std::int32_t k = 0; k < run.outputs; ++k) run.Out(k)[i] = results[k];
    }
  });
}

}  // namespace tovi
