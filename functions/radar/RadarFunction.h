// What functions of radar images share. They work on an image's own pixels, whose columns and rows are those of the
// product's keys, and hand its transform on to their output:
//
//   RETURN_IF_FAILED(binding.Open(Args::Raster, m_image));
//   if (StepTaken(m_image, u"TerrainFlatten")) return binding.Refuse(nullptr, E_INVALIDARG, u"…");
//   RETURN_IF_FAILED(DescribeRadar(binding, m_image, PowerOf(m_image)));
//   NamePowerUnit(binding);
//   binding.DefineProcessingHistory(m_image, u"TerrainFlatten", MakePropertySet());
//
// Keys of the product pass to the output; a function that changes the grid defines those that it changes. In Read,
// RadarUtil::AdjustTLC tells where in the image a block lies. RadarObject is for the function's FunctionEntry.
#pragma once

#include "platform/pelmora/binding/RasterFunction.h"
#include "platform/pelmora/binding/SensorImages.h"
#include "platform/sondrel/RadarUtil.h"

namespace tovi {

class RadarFunction : public RasterFunction {
 public:
  const Input& Image() const { return m_image; }  // whose product is also the output's

 protected:
  Input m_image;
};

// The metadata of the image's product.
HRESULT GetRadarPropertiesOf(const RadarFunction* bound, IRadarAdapter** out);

// The object that a host holds of one of them.
template <class Function>
class RadarObject final : public FunctionObject<Function, IRadarRasterFunction> {
 public:
  using FunctionObject<Function, IRadarRasterFunction>::FunctionObject;
  HRESULT GetRadarProperties(IRadarAdapter** out) override { return GetRadarPropertiesOf(this->Bound().get(), out); }
};

// ---- for Bind

// Binding::Describe for an output in the image's own pixels. It is never computed on a reader's grid, and its NoData is
// that of radar rasters.
HRESULT DescribeRadar(Binding& binding, Input& image, Output output);

// After Describe, for an output whose pixels are not the image's: where `transform` places them.
HRESULT PlaceOnMap(Binding& binding, IGeodataXform& transform, const Grid& pixels);
// Marks the output as an interferogram of two images, and records the step by the names of both products.
HRESULT RecordInterferogram(Binding& binding, const Input& image, const Input& reference, ProcessingHistoryNames step,
                            const ComPtr<IPropertySet>& settings);

// The types that kernels of complex images and their magnitudes take.
bool HasSamples(rstPixelType type);
// Makes samples invalid that are infinite or no number.
void DropInfinite(PixelBlock& block);
// In which the samples of a complex image are computed: pairs of F64 when it has such, else of F32.
rstPixelType TypeOfSamples(const Input& image);
// For Read: calls compute(block) with a block of such pairs. It is `out` itself, or `out` gets the result in its own
// type.
HRESULT ComputeSamples(const Input& image, PixelBlock& out, FunctionRef<HRESULT(PixelBlock&)> compute);

// An output of power: F32, or complex for a complex image, unless the host has asked for another type.
Output PowerOf(const Input& image);
// After Describe: "Complex" or "Intensity", as the output's type is.
void NamePowerUnit(Binding& binding);

String SensorOf(const Input& image);
String FileNameOf(const Raster& raster);  // for the history
// The settings of a step in the image's history; null when it was not taken.
ComPtr<IPropertySet> StepTaken(const Input& image, const char16_t* step);
std::int32_t CalibrationOf(const Input& image);  // a toviRadarCalibration, by the history

// ---- steps that several functions take

// Refuses an image whose columns and rows are not those that its product speaks of, and says what to do about it.
HRESULT RefuseCutImage(const Binding& binding, const Input& image, HRESULT code = E_FAIL);
// E_INVALIDARG, with its message, for an image that is calibrated already.
HRESULT RefuseCalibrated(const Binding& binding, const Input& image);
// When none is asked for; `result` says what the pixels do.
void WarnOfNoCalibration(const Binding& binding, TextView result = u"stay as they are");
void RecordCalibration(Binding& binding, const Input& image, std::int32_t type);
// The same for an image without its noise, which its product may tell too.
HRESULT RefuseDenoised(const Binding& binding, const Input& image);
void RecordNoiseRemoval(Binding& binding, const Input& image);

// ---- arguments

inline constexpr Choice radarCalibrations[] = {{u"BetaNought", toviBetaNought},
                                               {u"SigmaNought", toviSigmaNought},
                                               {u"GammaNought", toviGammaNought},
                                               {u"None", toviNoCalibration}};

inline constexpr const char16_t* helpOfCalibrationType =
    u"What backscatter is related to: the area in slant range (BetaNought), on the ground (SigmaNought) or across the "
    u"beam (GammaNought).";
inline constexpr const char16_t* helpOfOptionalDEM =
    u"Heights of the ground in metres; without them the ground counts as level.";

}  // namespace tovi
