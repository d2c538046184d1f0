// Arguments of the convolution function.
#pragma once

#include "platform/pelmora/arguments/TypedArguments.h"
#include "platform/pelmora/kernels/KernelFilter.h"

namespace tovi {

// Pairs a name with each kernel type, as the choices of the argument Type. Own is the entry that
// depends on further arguments: its weights come from Kernel and its size from Columns and Rows.
inline constexpr Choice kernelTypes[] = {
    {u"Own", toviKernelOwn},
    {u"GradientEast", toviKernelGradientEast},
    {u"GradientSouthEast", toviKernelGradientSouthEast},
    {u"GradientSouth", toviKernelGradientSouth},
    {u"GradientSouthWest", toviKernelGradientSouthWest},
    {u"GradientWest", toviKernelGradientWest},
    {u"GradientNorthWest", toviKernelGradientNorthWest},
    {u"GradientNorth", toviKernelGradientNorth},
    {u"GradientNorthEast", toviKernelGradientNorthEast},
    {u"LineHorizontal", toviKernelLineHorizontal},
    {u"LineVertical", toviKernelLineVertical},
    {u"LineRising", toviKernelLineRising},
    {u"LineFalling", toviKernelLineFalling},
    {u"Laplacian4", toviKernelLaplacian4},
    {u"Mean3x3", toviKernelMean3x3},
    {u"Mean5x5", toviKernelMean5x5},
    {u"Laplacian8", toviKernelLaplacian8},
    {u"SobelEast", toviKernelSobelEast},
    {u"SobelSouth", toviKernelSobelSouth},
    {u"Binomial5x5", toviKernelBinomial5x5},
    {u"Sharpen", toviKernelSharpen},
    {u"SharpenMore", toviKernelSharpenMore},
    {u"None", toviKernelNone},
};

// Bounds both sides alike, so the largest kernel within the limits has 1000 · 1000 = 1,000,000
// weights.
inline constexpr std::int32_t longestKernelSide = 1000;  // in cells; each block is read that much larger

// The order of these lines is part of the binary interface, as COM clients call methods by their
// position. The implementing class shows what the second macro changes: put_Type comes before
// get_Type, but get_Raster before put_Raster.
struct IConvolutionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "C99E8C28-55EE-4C9C-8E6D-B6624B925878"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT_PUT_FIRST(
      toviKernelType, Type, .fallback = toviKernelSharpen, .alias = u"ConvolutionType", .choices = kernelTypes,
      .jsonName = u"ConvolutionType", .whenAbsent = S_OK,
      .help =
          u"Which filter is applied; Own takes the weights in Kernel, as does a missing type when there are some, and "
          u"None leaves the raster as it is.")
  ARGUMENT_PUT_FIRST(std::int32_t, Columns, .low = 1, .high = longestKernelSide, .putsAny = true,
                     .help = u"Width in pixels of a kernel of type Own; missing: 3.")
  ARGUMENT_PUT_FIRST(std::int32_t, Rows, .low = 1, .high = longestKernelSide, .putsAny = true,
                     .help = u"Height in pixels of a kernel of type Own; missing: 3.")
  ARGUMENT(IDoubleArray*, Kernel, .help = u"Weights of a kernel of type Own, row by row from the upper left.")
};

// A second interface on the same object, with an ID of its own. A client that holds the other one
// gets here through QueryInterface.
struct IConvolutionFunctionArgumentsImpl : ArgumentsInterface {
  static constexpr GUID iid = "CC5D9B54-80B1-4CD3-9002-CBE20DE74D37"_guid;
  // On an even slope with the heights 6, 10 and 14, the difference across the middle pixel is 8.
  // If the 6 is missing, it counts as 10 and the difference shrinks to 4.
  ARGUMENT_PUT_FIRST(
      bool, MirrorEdges,
      .help =
          u"Continues the raster beyond its edges with its mirror image. Otherwise cells that are missing there, like "
          u"those in gaps, count as equal to the pixel itself, so gradients come out too small beside them.")
};

}  // namespace tovi
