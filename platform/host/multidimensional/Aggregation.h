// Groups the values of one dimension, and computes the new values.
#pragma once

#include <bit>

#include "platform/host/multidimensional/CubeInfo.h"
#include "platform/host/multidimensional/SourceTime.h"

namespace tovi {

struct IMultidimensionalInfo;

inline constexpr double longestYear = 366;

// The exact bits matter, because stored definitions contain them.
inline constexpr double unsetBound = std::bit_cast<double>(std::uint64_t{0x7FF8000000000001});

struct Aggregation {
  String dimension;
  toviTimeUnits units = toviTimeUnknown;
  double interval = 0;  // from one start to the next, in `units`; 0 combines all values between the bounds
  // The first start, and the bound of all starts, as positions on the dimension. A maximum of 0 without a minimum
  // requests seasons, see MakesSeasons.
  double minimum = unsetBound, maximum = unsetBound;
  double duration = -1;  // from start to end, in `units`; if it is not positive, each interval ends at the next start
  std::vector<double> starts = {}, ends = {};  // explicit intervals; one of the lists may be empty
  String fault = {};                           // a sentence about a part of the document that was not understood
  bool isSum = false;                          // values are summed, so the result is too small if some are missing
};

struct IAggregationDefinition : Interface<> {
  static constexpr GUID iid = "C21DAC9F-7BD8-41CB-B7CF-A70A3AAE1E2A"_guid;
  virtual HRESULT get_Dimension(BSTR* out) = 0;
  virtual HRESULT put_Dimension(const char16_t* text) = 0;
  virtual HRESULT get_IntervalUnits(toviTimeUnits* out) = 0;
  virtual HRESULT put_IntervalUnits(toviTimeUnits units) = 0;
  virtual HRESULT get_IntervalValue(double* out) = 0;
  virtual HRESULT put_IntervalValue(double value) = 0;
  virtual HRESULT get_Minimum(double* out) = 0;  // NaN when not set
  virtual HRESULT put_Minimum(double value) = 0;
  virtual HRESULT get_Maximum(double* out) = 0;  // NaN when not set
  virtual HRESULT put_Maximum(double value) = 0;
  virtual HRESULT get_Duration(double* out) = 0;  // -1 when not set
  virtual HRESULT put_Duration(double value) = 0;
  // The explicit intervals, if there are any.
  virtual HRESULT GetMinMaxValues(IDoubleArray** starts, IDoubleArray** ends) = 0;
  virtual HRESULT SetMinMaxValues(IDoubleArray* starts, IDoubleArray* ends) = 0;
};
struct IAggregationDefinition2 : Interface<IAggregationDefinition> {
  static constexpr GUID iid = "51D75852-382D-4F36-9797-424E6EB819A2"_guid;
  virtual HRESULT AggregateMultidimensionalInfo(IMultidimensionalInfo* source, IMultidimensionalInfo** out) = 0;
};
// Implemented by definitions that were read from a document, which may contain unknown units or invalid dates. These
// count as not set.
struct IDocumentFault : Interface<> {
  static constexpr GUID iid = "8E1B7C52-5B0D-4E0B-9C39-6E0A4D0F7A31"_guid;
  virtual HRESULT get_Fault(BSTR* out) = 0;  // a sentence; empty if everything was understood
};
// The library implements the class.
inline constexpr GUID CLSID_AggregationDefinition = "DE5E388C-9132-43CE-858B-9A811C7A1DB6"_guid;

Aggregation ValuesOf(IAggregationDefinition* definition);
// Creates the library's object and lets it read a JSON document.
HRESULT ToAggregationDefinition(TextView text, ComPtr<IAggregationDefinition>& out);

// Returns a function that converts a value of the dimension to its position. A level is at the depth or height that its
// file states, which is seldom the middle of its layer. Seasons of a climatology share their years, so only the date
// stated by the file tells them apart. Other times last from their start to their end.
inline auto PlaceFunctionOf(const CubeDimension& dimension) {
  return [isStated = !dimension.IsTime() || dimension.IsClimatology()](const DimensionValue& value) {
    const bool hasPlace = isStated && !RECURRING(value.start) && !std::isnan(value.centre);
    return hasPlace ? DimensionValue{value.centre, value.centre} : value;
  };
}

// Like PlaceFunctionOf, but returns one number: a level, the number of a recurring season, or the start of a time.
inline auto StartsOf(const CubeDimension& dimension) {
  return [placeOf = PlaceFunctionOf(dimension)](const DimensionValue& value) {
    const DimensionValue place = placeOf(value);
    return RECURRING(place.start) ? place.end : place.start;
  };
}

std::vector<double> PositionsOf(const CubeDimension& dimension);  // each as one number

// Whether the values are to become seasons that recur every year or every day.
bool MakesSeasons(const Aggregation& how);

// Replaces the dimension's values in every variable that has it. Each new value selects the slices that it combines.
// E_INVALIDARG for an empty or unknown dimension, and for seasons that cannot recur. `warning` gets a sentence if the
// series begins or ends within an interval, like a year, so that slices of it are missing.
HRESULT Aggregate(const CubeInfo& cube, const Aggregation& how, CubeInfo& out, String* warning = nullptr);

// Returns the months, years or other steps to which a time was aggregated: the mean of a few images in May stands for
// all of May. Empty if the steps are unknown, or if the values have changed since.
std::vector<DimensionValue> IntervalsOf(const CubeDimension& dimension);

// Describes a series of values. Value k starts at the minimum plus k intervals; the last one at the maximum or before.
// It ends a duration later, or at the next start if the duration is negative. Without `ranges`, all values are points.
struct GeneratedValues {
  double minimum, maximum, duration, interval;
  toviTimeUnits unit = toviTimeUnknown;  // unknown: plain numbers
  bool ranges = false;

  void TakeBoundsFrom(const CubeDimension& dimension);  // replaces bounds that are NaN
};
HRESULT GenerateDimensionValues(const GeneratedValues& how, std::vector<DimensionValue>& out);

// Returns a recurring season as a value of a dimension: the start encodes the kind, and the end is the number. Months
// and days are counted within the year, and hours within the day.
DimensionValue RecurringValue(toviTimeUnits unit, std::int32_t interval, std::int32_t season);
toviTimeUnits UnitOfSeason(double recurringStart);
// Converts whole numbers from 1 to 12 that are months of no particular year to recurring seasons. Returns any other
// dimension unchanged.
CubeDimension AsSeasons(const CubeDimension& dimension);
// Converts recurring seasons to the times that they combine, like all Januaries from 1991 to 2020. Returns any other
// dimension unchanged, and seasons of unknown years.
CubeDimension AsClimatology(const CubeDimension& dimension);
// Returns the mean length of a recurring season in days.
double LengthOfSeason(double recurringStart);
// Returns the number of the season that contains the middle of a period. The recurring start tells the kind of season;
// 0 for an unknown kind.
std::int32_t SeasonOf(const DimensionValue& period, double recurringStart, const SourceTime& calendar = {});

}  // namespace tovi
