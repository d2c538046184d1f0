// Shared by radar functions: image space, NoData, names and the processing history of a product. SARProperties reads
// keys, SARTexts.h has times and texts, and S1Bursts.h has bursts.
//
// Image space: x = column, y = -row, in pixels of the full resolution, with centres at whole numbers. Binding::Describe
// puts the main input into image space and its transform on the output, except if the function computes on any grid.
// RemoveGeodataXform does it for further inputs.
#pragma once

#include "platform/host/products/SARTexts.h"
#include "platform/radar/SARProperties.h"
#include "platform/toolkit/inputs/Input.h"

namespace tovi {

enum toviRasterSARIndex : std::int32_t {
  toviRadarVegetationIndex = 0,
  toviRadarForestDegradationIndex = 1,
  toviCopolarisedNormalisedDifference = 2
};
enum class ProcessingHistoryNames : std::int32_t {
  GenerateInterferogram = 6,
  RampAndModulate = 8,
  RemoveTopographicPhase = 9,
  SubtractFlatEarthPhase = 12
};

namespace RadarUtil {

bool HasRadarProperties(BasicRasterDataset& dataset);

// Puts a view on the image's own pixels, without the transform that georeferences them. A view without a transform is
// not changed. `transform` gets a copy that the caller may modify, or null if there is none.
void RemoveGeodataXform(RasterView& view, ComPtr<IGeodataXform>* transform = nullptr);

// The NoData value of radar rasters: -9999 for real types that are signed and have at least 16 bits, otherwise 0.
void SetRadarNoDataValue(IRasterInfo3* info);
double RadarNoDataValue(rstPixelType type);
// Returns E_INVALIDARG if the type cannot hold the value.
HRESULT GetVariantForNoDataValue(double value, rstPixelType type, Variant& out);

// Returns the keys of the original acquisition, from the file at the start of a function chain. The keys of a
// coregistered image are those of the reference. Empty if the file cannot be found.
SARProperties GetAcquisitionProperties(BasicRasterDataset& dataset);

HRESULT GetProductID(const Raster& raster, String& out);  // may be empty; E_FAIL without a dataset
HRESULT GetProductType(const SARProperties& keys, String& out);
const char16_t* SARIndexToString(std::int32_t index);  // toviRasterSARIndex; empty for others

// Searches the processing history of the dataset for a step, like "Speckle". `settings` are null if it is not there.
HRESULT IsFunctionInHistory(BasicRasterDataset& dataset, TextView step, bool& found, ComPtr<IPropertySet>& settings);
// Returns the toviRadarCalibration of the dataset's pixels, or toviNoCalibration if they were never calibrated.
std::int32_t CalibrationInHistory(BasicRasterDataset& dataset);
HRESULT GetFunctionName(ProcessingHistoryNames step, String& out);
// Returns the name of the step, with a number appended if the history already contains it.
HRESULT GenerateUniqueName(BasicRasterDataset& dataset, ProcessingHistoryNames step, String& out);
// Returns the settings of a speckle filter for the history. `sizeCode` is 0 for 3 × 3 pixels, 1 for 5 × 5, and so on.
ComPtr<IPropertySet> GetDespeckleProcessingHistory(std::int32_t filterType, std::int32_t sizeCode, std::int32_t looks,
                                                   double dampFactor, double noiseVariance, double additiveMean,
                                                   double multiplicativeMean, std::int32_t noiseModel);

// Returns whether the columns and rows of the dataset are those of its keys. They are not after clipping or
// reprojection.
bool HasPixelsOfProduct(BasicRasterDataset& dataset);
WKSPoint CornerInWholeImage(const BasicRasterDataset& dataset);  // the upper left one, which AdjustTLC needs
// Returns column and row of a block's first pixel in the whole image at full resolution, even if `output` is a clip of
// it. `corner` is the upper left corner of the whole image. "TLC" is the top left corner of the block.
WKSPoint AdjustTLC(WKSPoint topLeft, const Raster& output, WKSPoint corner);
// Does the same for the block that a function has to compute.
struct ImagePlace {
  std::int64_t column, row;
};
ImagePlace AdjustTLC(const Request& request, WKSPoint corner);

}  // namespace RadarUtil
}  // namespace tovi
