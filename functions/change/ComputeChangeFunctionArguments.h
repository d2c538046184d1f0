// Arguments of the function that computes the change between two rasters.
#pragma once

#include "platform/toolkit/arguments/CommonChoices.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

enum class ComputeChangeMethod : std::int32_t {
  Difference = 0,
  RelativeDifference,  // relative to the larger of the two values
  ClassTransition,
  EuclideanDistance,  // this and the next two compare all bands
  Angle,              // in radians
  BandOfLargestChange,
};
inline constexpr Choice computeChangeMethods[] = {
    {u"Difference", 0, u"the later value of the first band minus the earlier one"},
    {u"RelativeDifference", 1, u"the difference of the first bands, divided by the larger value"},
    {u"ClassTransition", 2, u"from which class to which class"},
    {u"EuclideanDistance", 3, u"the distance between the values of all bands"},
    {u"Angle", 4, u"the angle between the spectra, in radians"},
    {u"BandOfLargestChange", 5, u"the number of the band that changed most, counted from 0"},
};

// Which pairs of classes have an output class of their own. All others share one.
enum class KeptTransitions : std::int32_t { All = 0, Changed, Unchanged };
inline constexpr Choice keptTransitions[] = {{u"All", 0}, {u"Changed", 1}, {u"Unchanged", 2}};

// The colour of a transition between two different classes.
enum class TransitionColour : std::int32_t { Average = 0, From, To };
inline constexpr Choice transitionColours[] = {{u"Average", 0}, {u"From", 1}, {u"To", 2}};

inline constexpr OtherArgument ofTransitions{u"Method",
                                             {static_cast<std::int32_t>(ComputeChangeMethod::ClassTransition)}};

struct IComputeChangeFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "15EEFED5-7E6A-4055-9B2A-5DD84435CBFC"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"The earlier raster.")
  ARGUMENT(IUnknown*, Raster2, .help = u"The later raster.")
  ARGUMENT(ComputeChangeMethod, Method, .choices = computeChangeMethods, .help = u"The comparison of the two rasters.")
  ARGUMENT(ILongArray*, FromClassValues, .onlyWith = ofTransitions,
           .help = u"The classes of the earlier raster whose transitions are shown. Default: all classes.")
  ARGUMENT(ILongArray*, ToClassValues, .onlyWith = ofTransitions,
           .help = u"The classes of the later raster whose transitions are shown. Default: all classes.")
  ARGUMENT(KeptTransitions, KeepMethod, .fallback = 1, .choices = keptTransitions, .onlyWith = ofTransitions,
           .help = u"Which transitions get an output class of their own. All others share one class.")
  ARGUMENT(TransitionColour, UseColorMethod, .choices = transitionColours, .onlyWith = ofTransitions,
           .help = u"The colour of a transition: that of the earlier class, that of the later class, or their average.")
  ARGUMENT(toviExtentType, ExtentType, .fallback = toviExtentIntersection, .choices = extentTypes, .codeIfAbsent = S_OK)
  ARGUMENT(toviCellsizeType, CellsizeType, .fallback = toviCellsizeLargest, .choices = cellsizeTypes,
           .codeIfAbsent = S_OK)
};
struct IComputeChangeFunctionArguments2 : Interface<IComputeChangeFunctionArguments> {
  static constexpr GUID iid = "FFEB7F86-181E-4029-B36B-C5DC5F3D1DAF"_guid;
  ARGUMENT_SETTER_FIRST(
      String, FromClassNameFieldName, .onlyWith = ofTransitions,
      .help = u"The field with the names of the classes in the attribute table of the earlier raster.")
};
struct IComputeChangeFunctionArguments3 : Interface<IComputeChangeFunctionArguments2> {
  static constexpr GUID iid = "1949C314-0B16-45DA-8B22-FAC76C1D3474"_guid;
  ARGUMENT_SETTER_FIRST(String, ToClassNameFieldName, .onlyWith = ofTransitions,
                        .help = u"The field with the names of the classes in the attribute table of the later raster.")
};

}  // namespace tovi
