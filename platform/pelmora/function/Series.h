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
// A slice without a valid pixel gives NaN. A pixel that is invalid in all slices of an input is invalid, and no formula
// sees it.
#pragma once

#include <array>
#include <utility>

#include "platform/host/multidimensional/CubeInfo.h"
#include "platform/host/pixels/PixelRows.h"
#include "platform/parallel/FunctionRef.h"
#include "platform/pelmora/function/Input.h"

namespace tovi {

// The slices of an input that stand behind one slice of the output, which lacks the dimension.
struct SeriesAxis {
  SliceDefinition slices;
  std::vector<DimensionValue> values;  // on the dimension, one for each slice
  std::vector<double> positions;       // where one number stands for a value

  std::size_t Length() const { return values.size(); }
};
// Of the variable, and at the places on all other dimensions, that the reader asks for first. An input without slices
// gives an axis of no length.
SeriesAxis AxisOf(const Raster& input, TextView dimension, const Raster* reader);
inline SeriesAxis AxisOf(const Input& input, TextView dimension, const Request& request) {
  return AxisOf(*input.raster, dimension, request.output);
}

// All that the raster shows, for a formula to which dimensions don't matter. It has no values on one.
SeriesAxis AllSlicesOf(const Input& input);

struct SeriesInput {
  const Input& input;
  const SeriesAxis& axis;
};

// What one input has for consecutive pixels.
struct PixelSeries {
  const void* values;  // of the first pixel, floats or doubles
  bool isSingle;
  std::size_t length;

  // The values of pixel i, in `room` when they had to be converted.
  std::span<const double> Of(std::int64_t i, std::vector<double>& room) const;
};

// Consecutive pixels with their series. The formula writes results, and clears validity.
struct SeriesRun {
  std::int64_t first, count;            // pixels of the part that is computed
  std::span<const PixelSeries> series;  // one for each input
  std::int32_t outputs;
  double* results;  // of output k and pixel i at k * count + i
  BitMask mask;
};

enum class SeriesBands {
  First,  // the first band of each input makes all bands of the output
  Each,   // each band of the inputs makes the same band of the output
};
HRESULT MapSeriesRuns(std::span<const SeriesInput> inputs, const Request& request, PixelBlock& out, const Store& rule,
                      SeriesBands bands, FunctionRef<void(const SeriesRun&)> formula);
inline HRESULT MapSeriesRuns(const Input& input, const SeriesAxis& axis, const Request& request, PixelBlock& out,
                             const Store& rule, SeriesBands bands, FunctionRef<void(const SeriesRun&)> formula) {
  const SeriesInput one{input, axis};
  return MapSeriesRuns({&one, 1}, request, out, rule, bands, formula);
}

// formula(values…, results) answers whether the pixel is valid; a rule with NaN::Invalid also decides for each band.
// Each run has its own copy of the formula, so a mutable one can keep room to work in.
template <std::size_t n, class Formula>
HRESULT MapSeries(const SeriesInput (&inputs)[n], const Request& request, PixelBlock& out, const Store& rule,
                  const Formula& formula, SeriesBands bands = SeriesBands::First) {
  return MapSeriesRuns(inputs, request, out, rule, bands, [&](const SeriesRun& run) {
    Formula own = formula;
    BitMask mask = run.mask;
    std::array<std::vector<double>, n> rooms;
    for (std::size_t k = 0; k < n; ++k) rooms[k].resize(run.series[k].length);
    std::vector<double> results(static_cast<std::size_t>(run.outputs));
    const auto compute = [&]<std::size_t... k>(std::int64_t i, std::index_sequence<k...>) {
      return own(run.series[k].Of(i, rooms[k])..., std::span<double>(results));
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
                  const Store& rule, const Formula& formula, SeriesBands bands = SeriesBands::First) {
  return MapSeries({{input, axis}}, request, out, rule, formula, bands);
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

// formula(values, results) sees all bands of the input together, and its results may be series too: results[k][s] is
// the output's band k in its slice s. What it leaves NaN is missing: an invalid pixel or, while other slices of the
// band have results, NoData. Pixels that the first band lacks in all slices are invalid without it. Several threads
// call it at once.
HRESULT MapSeriesOfAllBands(const Input& input, const SeriesAxis& axis, const Request& request, PixelBlock& out,
                            const Store& rule,
                            FunctionRef<void(const SeriesTable& values, SeriesTable& results)> formula);

}  // namespace tovi
