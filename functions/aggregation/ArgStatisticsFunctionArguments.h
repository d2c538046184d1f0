// Arguments of the arg statistics function, which returns where the maximum and so on occurs in a series.
#pragma once

#include "platform/toolkit/arguments/AggregationFunction.h"
#include "platform/toolkit/arguments/CommonChoices.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

enum toviOccurrenceComparison : std::int32_t { toviEqualTo, toviLessThan, toviGreaterThan };
inline constexpr Choice occurrenceComparisons[] = {
    {u"EqualTo", toviEqualTo}, {u"LessThan", toviLessThan}, {u"GreaterThan", toviGreaterThan}};

inline constexpr double noNumber = std::numeric_limits<double>::quiet_NaN();

struct IArgStatisticsFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "01319911-4C27-4043-B374-47402BAFE762"_guid;
  ARGUMENT(IUnknown*, Rasters, .kind = ArgumentKind::Rasters, .alias = u"Raster",
           .help = u"The rasters whose bands are compared, or a multidimensional raster whose slices are compared.")
  ARGUMENT(toviArgStatisticsType, ArgStatisticsType, .choices = argStatisticsTypes, .settersAcceptAnyNumber = true,
           .acceptsUnknownNames = true, .codeIfAbsent = S_OK,
           .help =
               u"What the output contains. Positions count from 0, in the order of the rasters or slices. Types ending "
               u"with Value return dates or depths, or positions if the series has none. If several positions tie, "
               u"the pixel gets UndefinedClass; AllowTies=false selects the first.")
  ARGUMENT(std::int32_t, UndefinedClass, .fallback = 100, .codeIfAbsent = S_OK,
           .help =
               u"The value of pixels where several positions tie, or where all values are NoData. A negative number "
               u"makes them NoData.")
  ARGUMENT(double, MinValue, .fallback = noNumber, .codeIfAbsent = S_OK,
           .onlyWith = {u"ArgStatisticsType", {toviLongestRun, toviRangeCount}},
           .help = u"The lowest value of the range. Default: no limit.")
  ARGUMENT(double, MaxValue, .fallback = noNumber, .codeIfAbsent = S_OK,
           .onlyWith = {u"ArgStatisticsType", {toviLongestRun, toviRangeCount}},
           .help = u"The highest value of the range. Default: no limit.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, IgnoreNoData,
      .help = u"Whether NoData values are ignored. Otherwise, one NoData value makes the pixel NoData.")
  ARGUMENT(toviExtentType, ExtentType, .choices = extentTypes, .codeIfAbsent = S_OK)
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = toviCellsizeSmallest, .choices = cellsizeTypes,
           .codeIfAbsent = S_OK)
  ARGUMENT_WITHOUT_ACCESSORS(double, WantedValue, .name = u"Value", .fallback = noNumber, .codeIfAbsent = S_OK,
                             .onlyWith = {u"ArgStatisticsType", {toviOccurrence, toviOccurrenceValue}},
                             .help = u"The value that Occurrence searches for, see ComparisonType.")
  ARGUMENT_GET(double, get_Value, WantedValue)
  ARGUMENT_PUT(double, put_Value, WantedValue)
  ARGUMENT(bool, UseLastOccurrence, .onlyWith = {u"AllowTies", {false}},
           .help = u"Whether the last of several equal values counts, instead of the first.")
  ARGUMENT(toviOccurrenceComparison, ComparisonType, .choices = occurrenceComparisons, .settersAcceptAnyNumber = true,
           .codeIfAbsent = S_OK, .onlyWith = {u"ArgStatisticsType", {toviOccurrence, toviOccurrenceValue}},
           .help = u"How Occurrence compares pixels with Value.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, AllowTies, .fallback = true, .acceptsCatalogFields = false,
      .help = u"Whether ties get UndefinedClass. Otherwise, one of the equal values counts, see UseLastOccurrence.")
  ARGUMENT_WITHOUT_ACCESSORS(
      String, Dimension, .acceptsCatalogFields = false,
      .help = u"The dimension along which slices are compared, such as StdTime. Default: all slices are compared.")
  ARGUMENT_WITHOUT_ACCESSORS(
      bool, KeepSlices, .acceptsCatalogFields = false,
      .help =
          u"Whether rasters are compared slice by slice. Otherwise, all slices of all rasters are compared together.")
};

struct IArgStatisticsFunctionArguments2 : Interface<IArgStatisticsFunctionArguments> {  // adds nothing; hosts query it
  static constexpr GUID iid = "DE592077-599E-436D-A66D-1DAE75412399"_guid;
};

class ArgStatisticsFunctionArguments final : public FunctionArguments<IArgStatisticsFunctionArguments2> {
 public:
  using FunctionArguments::FunctionArguments;

  // Also converts the name, if the value is a text.
  HRESULT get_ArgStatisticsType(toviArgStatisticsType* out) override {
    const Variant value = ArgStatisticsType.Value(*this);
    if (value.vt == VT_BSTR) return SetOut(StringToArgStatisticsType(View(value.bstrVal)), out);
    return SetOut(ArgStatisticsType(*this), out);
  }
  // Hosts expect 1 if the argument is not set, regardless of the function's own default.
  HRESULT get_UndefinedClass(std::int32_t* out) override { return GivenOr1(UndefinedClass, out); }
  HRESULT get_MinValue(double* out) override { return GivenOr1(MinValue, out); }
  HRESULT get_MaxValue(double* out) override { return GivenOr1(MaxValue, out); }
  HRESULT get_Value(double* out) override { return GivenOr1(WantedValue, out); }
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override {
    RETURN_IF_FAILED(FunctionArguments::FromJSON(json, mapper));
    for (const char16_t* const name : {IgnoreNoData.name, UseLastOccurrence.name}) {
      bool isSet = false;  // hosts read these two as 16-bit integers
      if (TryGet(json, name, isSet)) RETURN_IF_FAILED(PutValue(name, Variant(ToVariantBool(isSet))));
    }
    return S_OK;
  }

 private:
  template <class T>
  HRESULT GivenOr1(const Argument<T>& argument, T* out) const {
    return Guard([&] { return SetOut(argument.IfGiven(*this).value_or(1), out); });
  }
};

}  // namespace tovi
