// What radar functions share: their image space, their NoData, names, and the history of a product. Keys are read
// through SARProperties, times and texts through SARTexts.h, bursts through S1Bursts.h.
//
// Image space: x = column, y = -row, in pixels of the full resolution, with centres at whole numbers. A function reads
// the input by which it describes its output there, and the transform passes to the output: Binding::Describe does
// both, unless the function computes on any grid. Further inputs are put there by RemoveGeodataXform.
#pragma once

#include "platform/host/products/SARTexts.h"
#include "platform/pelmora/inputs/Input.h"
#include "platform/sondrel/SARProperties.h"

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

// Whether the dataset carries the metadata of a radar product.
bool HasRadarProperties(BasicRasterDataset& dataset);

// Puts a view on the image's own pixels, without the transform that places them on the map. A view without a transform
// stays where it is. `transform`, when asked for, is a copy of the transform that the caller may change, or null.
void RemoveGeodataXform(RasterView& view, ComPtr<IGeodataXform>* transform = nullptr);

// The value that stands for NoData in radar rasters of the info's pixel type: -9999 where the type holds it, else 0.
void SetRadarNoDataValue(IRasterInfo3* info);
double RadarNoDataValue(rstPixelType type);
HRESULT GetVariantForNoDataValue(double value, rstPixelType type, Variant& out);  // E_INVALIDARG outside the type

// The keys of the files from which a chain of functions started: those of the acquisition, which a coregistered image
// replaces by the reference's. Null when they are out of reach.
SARProperties GetAcquisitionProperties(BasicRasterDataset& dataset);

HRESULT GetProductID(const Raster& raster, String& out);  // may be empty; E_FAIL without a dataset
HRESULT GetProductType(const SARProperties& keys, String& out);
const char16_t* SARIndexToString(std::int32_t index);  // toviRasterSARIndex; empty for others

// A step of the processing that made the dataset, like "Speckle". Its settings are null when it was not taken.
HRESULT IsFunctionInHistory(BasicRasterDataset& dataset, TextView step, bool& found, ComPtr<IPropertySet>& settings);
// The toviRadarCalibration that the dataset's pixels are in; toviNoCalibration when they were never calibrated.
std::int32_t CalibrationInHistory(BasicRasterDataset& dataset);
HRESULT GetFunctionName(ProcessingHistoryNames step, String& out);
// The step's name, with a number behind when the history holds it already.
HRESULT GenerateUniqueName(BasicRasterDataset& dataset, ProcessingHistoryNames step, String& out);
ComPtr<IPropertySet> GetDespeckleProcessingHistory(std::int32_t filterType, std::int32_t sizeCode, std::int32_t looks,
                                                   double dampFactor, double noiseVariance, double additiveMean,
                                                   double multiplicativeMean, std::int32_t noiseModel);

// Whether the columns and rows of the dataset are those that its keys speak of; not so after it was cut or placed on
// the map.
bool HasPixelsOfProduct(BasicRasterDataset& dataset);
WKSPoint CornerOf(const BasicRasterDataset& dataset);  // the upper left one of the whole image
// Column and row, in the whole image at full resolution, of a block's first pixel; also when `output` is a clip of the
// image, whose upper left corner is `corner`.
WKSPoint AdjustTLC(WKSPoint topLeft, const Raster& output, WKSPoint corner);
// The same for the block that a function is asked for.
struct ImagePlace {
  std::int64_t column, row;
};
ImagePlace AdjustTLC(const Request& request, WKSPoint corner);

}  // namespace RadarUtil
}  // namespace tovi
