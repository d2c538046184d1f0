// Arguments of the arg statistics function.
#pragma once

#include "platform/pelmora/function/AggregationFunction.h"
#include "platform/pelmora/function/CommonChoices.h"
#include "platform/pelmora/function/TypedArguments.h"

namespace tovi {

enum toviOccurrenceComparison : std::int32_t { toviEqualTo, toviLessThan, toviGreaterThan };
inline constexpr Choice occurrenceComparisons[] = {
    {u"EqualTo", toviEqualTo}, {u"LessThan", toviLessThan}, {u"GreaterThan", toviGreaterThan}};

inline constexpr double noNumber = std::numeric_limits<double>::quiet_NaN();

struct IArgStatisticsFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "01319911-4C27-4043-B374-47402BAFE762"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters, .alias = u"Raster")
  ARGUMENT(toviArgStatisticsType, ArgStatisticsType, .choices = argStatisticsTypes, .putsAny = true,
           .acceptsNames = true, .whenAbsent = S_OK)
  ARGUMENT(std::int32_t, UndefinedClass, .fallback = 100, .whenAbsent = S_OK)  // of ties and of pixels without a value
  ARGUMENT(double, MinValue, .fallback = noNumber, .whenAbsent = S_OK)
  ARGUMENT(double, MaxValue, .fallback = noNumber, .whenAbsent = S_OK)
  ARGUMENT_ROW(bool, IgnoreNoData)
  ARGUMENT(toviExtentType, ExtentType, .choices = extentTypes, .whenAbsent = S_OK)
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = toviCellsizeSmallest, .choices = cellsizeTypes,
           .whenAbsent = S_OK)
  ARGUMENT_ROW(double, WantedValue, .name = u"Value", .fallback = noNumber, .whenAbsent = S_OK)
  ARGUMENT_GET(double, get_Value, WantedValue)
  ARGUMENT_PUT(double, put_Value, WantedValue)
  ARGUMENT(bool, UseLastOccurrence)
  ARGUMENT(toviOccurrenceComparison, ComparisonType, .choices = occurrenceComparisons, .putsAny = true,
           .whenAbsent = S_OK)
  ARGUMENT_ROW(bool, AllowTies, .fallback = true, .resolves = false, .inJson = false)
  ARGUMENT_ROW(String, Dimension, .resolves = false, .inJson = false)
  // Compares the rasters slice by slice, instead of stacking their slices.
  ARGUMENT_ROW(bool, KeepSlices, .resolves = false, .inJson = false)
};

struct IArgStatisticsFunctionArguments2 : Interface<IArgStatisticsFunctionArguments> {
  static constexpr GUID iid = "DE592077-599E-436D-A66D-1DAE75412399"_guid;
};

class ArgStatisticsFunctionArguments final : public FunctionArguments<IArgStatisticsFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_ArgStatisticsType(toviArgStatisticsType* out) override;  // also of its name
  // Hosts see 1 where nothing is given, whatever the function then takes.
  HRESULT get_UndefinedClass(std::int32_t* out) override { return GivenOr1(UndefinedClass, out); }
  HRESULT get_MinValue(double* out) override { return GivenOr1(MinValue, out); }
  HRESULT get_MaxValue(double* out) override { return GivenOr1(MaxValue, out); }
  HRESULT get_Value(double* out) override { return GivenOr1(WantedValue, out); }
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

 private:
  template <class T>
  HRESULT GivenOr1(const Argument<T>& argument, T* out) const {
    return Guard([&] { return Answer(argument.IfGiven(*this).value_or(1), out); });
  }
};

}  // namespace tovi
