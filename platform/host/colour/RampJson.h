// Ramps in JSON, as written by users and web clients:
//   {"type": "algorithmic", "fromColor": [255, 0, 0, 255], "toColor": [0, 0, 255, 255],
//    "algorithm": "toviCIELabAlgorithm"}
//   {"type": "multipart", "colorRamps": [{…, "start": 0, "stop": 30}, {…, "start": 30, "stop": 100}]}
//   {"type": "RandomColorRamp"}
#pragma once

#include "platform/host/colour/ColorRamp.h"
#include "platform/host/documents/Json.h"

namespace tovi {

enum class RampType { Unknown, Algorithmic, Multipart, Random };
RampType RampTypeOf(TextView type);  // for the member "type", ignoring letter case

// Returns E_INVALIDARG for an unknown type, and E_FAIL for a blend without "algorithm". Codes E_RAMP_… are added to the
// error chain.
HRESULT CreateRampFromJSON(IJSONObject* json, ComPtr<IColorRamp>& out);
HRESULT ChainRampError(HRESULT code);

// Read or write the members except "type". A failed read leaves `out` unchanged.
HRESULT ReadBlend(IJSONObject* json, RampPart& out);
HRESULT ReadParts(IJSONObject* json, std::vector<RampPart>& out);
HRESULT WriteBlend(const RampPart& blend, IJSONObject& json);
HRESULT WriteParts(const std::vector<RampPart>& parts, IJSONObject& json);

}  // namespace tovi
