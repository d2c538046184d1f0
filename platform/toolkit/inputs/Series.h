// Functions along a dimension: a formula for the values that one pixel has in all slices. The loop reads the series in
// parts that fit a budget of memory, and shares the pixels among threads.
//
//   HRESULT Read(const Request& request, PixelBlock& out) const override {  // the highest value ever, and when it was
//     const SeriesAxis axis = AxisOf(m_input, u"StdTime", request);
//     return MapSeries(m_input, axis, request, out, Store::RoundClamp,
//                      [&](std::span<const double> values, std::span<double> results) {
//       const auto highest = std::ranges::max_element(values, LessIgnoringNaN);
//       results[0] = *highest;
//       results[1] = axis.positions[highest - values.begin()];
//       return true;  // or false, and the pixel is invalid
//     });
//   }
//
// Several inputs, each with its own slices, give the formula a series each:
//   MapSeries({{m_first, …}, {m_second, …}}, request, out, …, [](auto first, auto second, std::span<double> results)
//   {…})
//
// A slice without a valid pixel gives NaN. If a pixel is invalid in all slices of an input, the result is invalid, and
// the formula is not called.
#pragma once

#include "platform/host/multidimensional/Merging.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/FunctionRef.h"
#include "platform/toolkit/inputs/Input.h"

namespace tovi {

// The slices of an input from which one slice of the output is computed. The output lacks the dimension.
struct SeriesAxis {
  SliceDefinition slices;
  std::vector<DimensionValue> values;  // on the dimension, one for each slice
  std::vector<double> positions;       // `values` as single numbers
  std::vector<std::size_t> order;  // if not empty, value i of the formula is `values[order[i]]`, to match other inputs

  std::size_t Length() const { return values.size(); }                           // as it is read
  std::size_t Count() const { return order.empty() ? Length() : order.size(); }  // as a formula sees it
};
// Returns the slices of the first variable that the reader requests, at the requested places of all other dimensions.
// If the input has no slices, the axis has the length 0. Without a reader, the first variable and places are taken.
SeriesAxis AxisOf(const Raster& input, TextView dimension, const Raster* reader);
inline SeriesAxis AxisOf(const Input& input, TextView dimension, const Request& request) {
  return AxisOf(*input.raster, dimension, request.reader);
}

// Returns all slices of the first variable that the reader requests, for formulas that ignore dimensions. The values of
// the axis have no meaning.
SeriesAxis AllSlicesOf(const Input& input, const Request& request);

// For formulas of several series: value k of all inputs has the same time, depth and so on. MergeCubes matches them.
// `variable` receives the first variable that all inputs have, by its name in the first input. Returns no axes if there
// is none, or if an input has no slices.
std::vector<SeriesAxis> SharedSeriesOf(const InputList<const Input>& inputs, const MergeRules& rules, String& variable);

struct SeriesInput {
  const Input& input;
  const SeriesAxis& axis;
};

// The series of consecutive pixels of one input.
struct PixelSeries {
  const void* values;  // of the first pixel
  bool areFloats;      // otherwise, the values are doubles
  std::size_t length;

  // Returns the values of pixel i. If they have to be converted, they are in `buffer`.
  std::span<const double> Of(std::int64_t i, std::vector<double>& buffer) const;
};

// Consecutive pixels with their series. The formula writes the results, and marks invalid pixels in the mask.
struct SeriesRun {
  std::int64_t first, count;            // pixels of the part that is computed
  std::span<const PixelSeries> series;  // one for each input
  std::int32_t outputs;
  double* results;  // of output k and pixel i at k * count + i
  BitMask mask;
};

// Computes all bands of the output from the first band of each input.
HRESULT MapSeriesRuns(std::span<const SeriesInput> inputs, const Request& request, PixelBlock& out, const Store& rule,
                      FunctionRef<void(const SeriesRun&)> formula);
inline HRESULT MapSeriesRuns(const Input& input, const SeriesAxis& axis, const Request& request, PixelBlock& out,
                             const Store& rule, FunctionRef<void(const SeriesRun&)> formula) {
  const SeriesInput one{input, axis};
  return MapSeriesRuns({&one, 1}, request, out, rule, formula);
}

// `formula(values…, results)` returns whether the pixel is valid. If the rule contains NaN::Invalid, a NaN result only
// makes its own band invalid. Each run has its own copy of the formula, so a mutable one can have buffers.
template <std::size_t n, class Formula>
HRESULT MapSeries(const SeriesInput (&inputs)[n], const Request& request, PixelBlock& out, const Store& rule,
                  const Formula& formula) {
  return MapSeriesRuns(inputs, request, out, rule, [&](const SeriesRun& run) {
    Formula copy = formula;
    BitMask mask = run.mask;
    std::array<std::vector<double>, n> buffers, ordered;
    for (std::size_t k = 0; k < n; ++k) buffers[k].resize(run.series[k].length);
    std::vector<double> results(static_cast<std::size_t>(run.outputs));
    const auto valuesOf = [&](std::size_t k, std::int64_t i) {
      const std::span<const double> values = run.series[k].Of(i, buffers[k]);
      const std::vector<std::size_t>& order = inputs[k].axis.order;
      if (order.empty()) return values;
      ordered[k].resize(order.size());
      std::ranges::transform(order, ordered[k].begin(), [&](std::size_t place) { return values[place]; });
      return std::span<const double>(ordered[k]);
    };
    const auto compute = [&]<std::size_t... k>(std::int64_t i, std::index_sequence<k...>) {
      return copy(valuesOf(k, i)..., std::span<double>(results));
    };
    for (std::int64_t i = 0; i < run.count; ++i) {
      if (!mask.IsValid(run.first + i)) continue;
      std::ranges::fill(results, 0.0);
      if (!compute(i, std::make_index_sequence<n>())) mask.SetInvalid(run.first + i);
      for (std::int32_t k = 0; k < run.outputs; ++k)
        run.results[k * run.count + i] = results[static_cast<std::size_t>(k)];
    }
  });
}

template <class Formula>
HRESULT MapSeries(const Input& input, const SeriesAxis& axis, const Request& request, PixelBlock& out,
                  const Store& rule, const Formula& formula) {
  return MapSeries({{input, axis}}, request, out, rule, formula);
}

// The series of all bands of one pixel.
struct SeriesTable {
  SeriesTable(std::int32_t bands, std::size_t lengthOfEach)
      : length(lengthOfEach), numbers(static_cast<std::size_t>(bands) * lengthOfEach) {}
  std::span<double> operator[](std::int32_t band) {
    return {numbers.data() + static_cast<std::size_t>(band) * length, length};
  }
  std::span<const double> operator[](std::int32_t band) const {
    return {numbers.data() + static_cast<std::size_t>(band) * length, length};
  }
  std::int32_t Bands() const { return length == 0 ? 0 : static_cast<std::int32_t>(numbers.size() / length); }

  std::size_t length;
  std::vector<double> numbers;  // band after band
};

// `formula(values, results)` gets all bands of the input together. Its results may be series, too: results[k][s] is the
// output's band k in slice s. Results that stay NaN are missing: an invalid pixel or, if other slices of the band have
// results, NoData. A pixel that is invalid in all slices of the first band is invalid, and the formula is not called.
// Several threads call it at once.
HRESULT MapSeriesOfAllBands(const Input& input, const SeriesAxis& axis, const Request& request, PixelBlock& out,
                            const Store& rule,
                            FunctionRef<void(const SeriesTable& values, SeriesTable& results)> formula);

}  // namespace tovi
