// Colour ramps: rules that generate any number of colours.
#pragma once

#include "platform/host/colour/Blend.h"

namespace tovi {

inline constexpr std::int32_t usualRampSize = 256;  // one colour for each value of a byte

struct IColorRamp : Interface<> {
  static constexpr GUID iid = "4C1B7D52-8E0A-4F63-B7A9-2D65E3F1C804"_guid;
  virtual HRESULT get_Size(std::int32_t* out) = 0;  // the number of colours
  virtual HRESULT put_Size(std::int32_t size) = 0;
  // Generates the colours. If the size is below 1 or above 65,536, or if the ramp has no parts, `ok` is false, and
  // there are no colours.
  virtual HRESULT CreateRamp(VARIANT_BOOL* ok) = 0;
  virtual HRESULT get_Color(std::int32_t index, IColour** out) = 0;  // from the last CreateRamp, or E_INVALIDARG
};

// A blend of two colours, which are black by default.
struct IAlgorithmicColorRamp : Interface<IColorRamp> {
  static constexpr GUID iid = "9A3E60F7-15C2-4D8B-8F04-B17C52D9E6A3"_guid;
  virtual HRESULT get_FromColor(IColour** out) = 0;
  virtual HRESULT put_FromColor(IColour* colour) = 0;
  virtual HRESULT get_ToColor(IColour** out) = 0;
  virtual HRESULT put_ToColor(IColour* colour) = 0;
  virtual HRESULT get_Algorithm(toviRampAlgorithm* out) = 0;
  virtual HRESULT put_Algorithm(toviRampAlgorithm algorithm) = 0;
};

// Several blends in a row. Their proportions determine how many of the colours each one gets.
struct IMultipartColorRamp : Interface<IColorRamp> {
  static constexpr GUID iid = "E57F2B18-6D94-4A0C-93E1-08A4C6B7D25F"_guid;
  virtual HRESULT Append(IAlgorithmicColorRamp* part) = 0;  // copies its current state, with the proportion 1
  virtual HRESULT put_Proportion(std::int32_t index, double proportion) = 0;
};

inline constexpr GUID CLSID_AlgorithmicColorRamp = "2F8D4A61-B03E-47C5-A6D2-5E19F7083B4C"_guid;
inline constexpr GUID CLSID_MultipartColorRamp = "71C9E5D3-4A27-4B86-8C5F-D3B0A61E9472"_guid;
inline constexpr GUID CLSID_RandomColorRamp = "B6047C9E-F851-4E3A-9D78-6A2C41E5F0D9"_guid;

ComPtr<IColorRamp> MakeAlgorithmicRamp(const RampPart& blend);
ComPtr<IColorRamp> MakeMultipartRamp(std::vector<RampPart> parts);
ComPtr<IColorRamp> MakeRandomRamp();  // strong, bright colours, chosen anew by each CreateRamp

// Generates the colours at the usual size and returns them; none if that fails.
std::vector<ColourEntry> SampleRamp(IColorRamp& ramp);

}  // namespace tovi
