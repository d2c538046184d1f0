// Arguments of the resample function.
#pragma once

#include "functions/geometry/Aggregation.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

// The resampling methods of a raster, and those that aggregate all cells under a pixel.
inline constexpr Choice resampleMethods[] = {
    {u"Nearest", rstNearest},       {u"Bilinear", rstBilinear},       {u"Cubic", rstCubic},
    {u"Majority", rstMajority},     {u"CubicSpline", rstCubicSpline}, {u"Average", aggregateAverage},
    {u"Minimum", aggregateMinimum}, {u"Maximum", aggregateMaximum},   {u"VectorAverage", aggregateVectorAverage},
};

struct IResampleFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "F6E52E07-4AF9-4F64-A204-1B958958A10C"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(
      std::int32_t, ResamplingType, .choices = resampleMethods, .acceptsCatalogFields = false,
      .help =
          u"The resampling method. Nearest (nearest neighbour) selects the cell at the centre of the pixel. The others "
          u"use all cells that the pixel covers; for smaller pixels, Bilinear, Cubic and CubicSpline interpolate. The "
          u"average of whole numbers has fractions, unless the pixel type of the output is a whole number, like U8.")
  ARGUMENT(IPnt*, InputCellsize, .kind = ArgumentKind::DoubleArray, .low = 0,
           .onlyWith = {u"ResamplingType",
                        {aggregateAverage, aggregateMinimum, aggregateMaximum, aggregateVectorAverage}},
           .help =
               u"The cell size at which Average, Minimum, Maximum and VectorAverage read the raster, in map units: one "
               u"number, or width and height. Default: the raster's own. Cells that a pixel covers only partly have "
               u"full weight. To weight them by area, set a size that divides the cell sizes of the raster and the "
               u"output, like 10 for 90 and 250.")
  ARGUMENT(
      IPnt*, OutputCellsize, .kind = ArgumentKind::DoubleArray, .low = 0,
      .help =
          u"The cell size of the output, in map units: one number, or width and height. Default: that of the raster.")
  ARGUMENT_WITHOUT_ACCESSORS(std::int32_t, ResamplingHint, .fallback = 4, .low = 0, .high = 4,
                             .acceptsCatalogFields = false,
                             .onlyWith = {u"ResamplingType", {rstNearest, rstBilinear, rstCubic, rstCubicSpline}},
                             .help =
                                 u"The overview that is read if the cell size of the output lies between two: 0 and 2 "
                                 u"the finer one, 1 and 4 the closer one, 3 the coarser one.")
};

// Returns the cell size from any of its forms; empty for other values.
inline std::optional<NumberPair> CellSizeOf(const Variant& value) {
  if (const auto json = ObjectOf<IJSONObject>(value)) {
    NumberPair size;
    return TryGet(json.Get(), u"x", size.x) && TryGet(json.Get(), u"y", size.y) ? std::optional(size) : std::nullopt;
  }
  const std::vector<double> numbers = NumbersOf(value);
  if (numbers.size() != 1 && numbers.size() != 2) return std::nullopt;
  return NumberPair{numbers.front(), numbers.back()};
}

class ResampleFunctionArguments final : public FunctionArguments<IResampleFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_InputCellsize(IPnt** out) override { return GetCellSize(InputCellsize, out); }
  HRESULT get_OutputCellsize(IPnt** out) override { return GetCellSize(OutputCellsize, out); }

 private:
  HRESULT GetCellSize(const ArgumentRow& row, IPnt** out) const {
    return Guard([&] {
      const Variant value = ValueOf(row);
      if (const auto stored = ObjectOf<IPnt>(value)) return CopyToOut(stored, out);
      const std::optional<NumberPair> size = CellSizeOf(value);
      return size ? CopyToOut(Make<Pnt>(size->x, size->y), out) : SetOut(nullptr, out, S_FALSE);
    });
  }
};

}  // namespace tovi
