// Helpers for functions of radar images. These functions work on an image's native pixels, because the product's keys
// refer to their columns and rows, and pass its transform to the output:
//
//   RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
//   if (FindHistoryStep(m_image, u"TerrainFlatten")) return binding.Refuse(nullptr, E_INVALIDARG, u"…");
//   RETURN_IF_FAILED(DescribePower(binding, m_image));
//   binding.DefineProcessingHistory(m_image, u"TerrainFlatten", MakePropertySet());
//
// The output gets the keys of the product, and a function that changes the grid must redefine those that it changes. In
// Read, RadarUtil::AdjustTLC returns where a block lies in the image. Register the function with RadarObject in its
// FunctionEntry.
#pragma once

#include "platform/radar/RadarUtil.h"
#include "platform/toolkit/binding/RasterFunction.h"
#include "platform/toolkit/binding/SensorImages.h"

namespace tovi {

class RadarFunction : public RasterFunction {
 public:
  const Input& Image() const { return m_image; }  // the output belongs to the same product

 protected:
  Input m_image;
};

// Returns the metadata of the image's product. `bound` is null before Bind.
HRESULT GetRadarPropertiesOf(const RadarFunction* bound, IRadarAdapter** out);

// The function object that hosts use.
template <class Function>
class RadarObject final : public FunctionObject<Function, IRadarRasterFunction> {
 public:
  using FunctionObject<Function, IRadarRasterFunction>::FunctionObject;
  HRESULT GetRadarProperties(IRadarAdapter** out) override { return GetRadarPropertiesOf(this->Bound().get(), out); }
};

// ---- for Bind

// Binding::Describe for an output with the image's native pixels. It is never computed on a reader's grid, and has the
// NoData value of radar rasters.
HRESULT DescribeRadar(Binding& binding, Input& image, Output output);
// Same for an output of power: F32, or complex for a complex image, unless the host has asked for another type. Its
// unit becomes "Intensity" or "Complex", unless the function returns the samples unchanged.
HRESULT DescribePower(Binding& binding, Input& image, bool changesSamples = true);

// Call this after Describe if the output's pixels are not the image's: `transform` places them on the map.
HRESULT PlaceOnMap(Binding& binding, IGeodataXform& transform, const Grid& pixels);
// Marks the output as an interferogram of two images, and records the step by the names of both products.
HRESULT RecordInterferogram(Binding& binding, const Input& image, const Input& reference, ProcessingHistoryNames step,
                            const ComPtr<IPropertySet>& settings);

// Returns whether functions for complex images and their magnitudes support this type.
bool IsSupportedSampleType(rstPixelType type);
// Makes infinite and NaN samples invalid.
void MaskInfinite(PixelBlock& block);
// Returns the type in which samples of a complex image are computed: rstComplexF64 if the image has this type, and
// rstComplexF32 otherwise.
rstPixelType TypeOfSamples(const Input& image);
// For Read: calls compute(block) with a block of this type, and converts the result to the type of `out` if necessary.
HRESULT ComputeSamples(const Input& image, PixelBlock& out, FunctionRef<HRESULT(PixelBlock&)> compute);

String SensorOf(const Input& image);
String FileNameOf(const Raster& raster);  // for the history
// Returns the settings of a step in the image's processing history; null if it is not there.
ComPtr<IPropertySet> FindHistoryStep(const Input& image, const char16_t* step);
std::int32_t CalibrationOf(const Input& image);  // a toviRadarCalibration, from the history

// ---- steps that several functions take

// Refuses an image whose columns and rows are not those of its product's keys, and tells the user what to do.
HRESULT RefuseClippedImage(const Binding& binding, const Input& image, HRESULT code = E_FAIL);
// Refuses an image that is already calibrated.
HRESULT RefuseCalibrated(const Binding& binding, const Input& image);
// Warns that no calibration was requested. `result` says what happens to the pixels.
void WarnOfNoCalibration(const Binding& binding, TextView result = u"stay as they are");
void RecordCalibration(Binding& binding, const Input& image, std::int32_t type);
// Refuses an image whose noise was already removed, by an earlier step or by the producer.
HRESULT RefuseDenoised(const Binding& binding, const Input& image);
void RecordNoiseRemoval(Binding& binding, const Input& image);

// ---- arguments

inline constexpr Choice radarCalibrations[] = {{u"BetaNought", toviBetaNought},
                                               {u"SigmaNought", toviSigmaNought},
                                               {u"GammaNought", toviGammaNought},
                                               {u"None", toviNoCalibration}};

inline constexpr const char16_t* helpOfCalibrationType =
    u"The reference area of the backscatter: in slant range (BetaNought), on the ground (SigmaNought) or perpendicular "
    u"to the beam (GammaNought).";
inline constexpr const char16_t* helpOfOptionalDEM = u"A DEM of the ground, in metres. Default: the ground is level.";

}  // namespace tovi
