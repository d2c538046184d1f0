// For functions whose formula is true of what was measured, but not of the numbers that stand for it in a file.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/pelmora/binding/Binding.h"

namespace tovi {

enum class Formula {
  OfValues,        // other numbers give another result
  OfReflectances,  // with constants beside these, so that the result for other numbers means nothing
  OfQuotients,     // of sums, which are the same for packed values that have no offset
  OfDifferences,   // which people know as they are stored, if the scale is a power of ten
};
// Replaces an input by the values that its bands' scale and offset lead to or, for numbers of a known product, by their
// reflectances. The output's bands then state that they are no packed numbers. Where nothing tells what whole numbers
// stand for, they count as they are, and the user hears what to do.
HRESULT Unpack(Binding& binding, Formula formula, std::int32_t outputBands, Input& input);
// For an output that is the input's image in the same numbers: states what these stand for. Functions that take haze
// off the first bands leave numbers from 0 there.
void KeepPacking(Binding& binding, const Input& input, std::int32_t bandsFromZero = 0);
// The number that an image's pixels hold where it sees no light.
double NumberOfDarkness(const Raster& image);
// Replaces a raster by the values that the scale and offset of its bands lead to, where all of them state these.
HRESULT OpenValues(ComPtr<Raster>& raster);

// For users' own formulas, which get the numbers of satellites' products as they are stored: the packing of each band
// whose offset counts there. None for others.
std::vector<std::optional<Packing>> StoredPackings(const Raster& raster);
// A part of such a formula: a number, or pixels with the packing whose offset still counts.
struct FormulaPart {
  std::optional<double> number = {};
  std::optional<Packing> packing = {};
  bool isSum = false;  // of several bands, from which a number may still take their offsets

  bool LacksOffset() const { return isSum || (packing && packing->scale == 1); }  // as in B4 / 10000
};
// The first part becomes what the sign makes of both. False where that takes measured pixels, and these are stored.
bool Combine(char16_t sign, FormulaPart& first, const FormulaPart& second);
inline constexpr const char16_t* howToMeasure =
    u"The formula takes packed numbers, whose offset counts, too. Reflectance with Albedo=true unpacks them.";
// What the pixels of a band hold for a number that was measured. One that they cannot hold is a stored number itself.
double StoredNumber(const Raster& raster, std::int32_t band, double measured);
// The pairs of limits that an argument lists, as the input holds such numbers: stored ones, where it shows these. Users
// are told of pairs in which no pixel can lie.
std::vector<double> RangesFor(const Binding& binding, const Argument<IDoubleArray*>& argument, const Input& input);
// Of numbers of the user's that are meant for the stored pixels, where these are unpacked: a factor that is their
// scale, and limits, in other numbers than a type of pixels can stand for. Also of limits that were measured, where the
// pixels are read as they are stored, and of those in degrees Celsius for kelvins.
void WarnOfSecondScale(const Binding& binding, const Raster& raster, double factor);
void WarnOfStoredLimits(const Binding& binding, const Raster& raster, std::span<const double> limits,
                        std::span<const double> highest = {});
bool IsOfSentinel2(const Raster& raster);  // as SensorName tells
// Of Sentinel-2's numbers of which nothing tells but the names of their bands; none for all others.
std::optional<Packing> PackingOfNames(const Raster& raster);
// Of several images that are compared, where only the pixels of these tell that some have an offset and others none.
void WarnOfOtherOffsets(const Binding& binding, const InputList<const Input>& images);
// Of an offset that only names tell, if only this one: copies keep these, and many have none.
void WarnOfNames(const Binding& binding, const Raster& raster, Packing ofNames);

}  // namespace tovi
