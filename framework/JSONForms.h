// The JSON forms of objects that do not write themselves.
#pragma once

#include "platform/host/colour/Colour.h"
#include "platform/host/datasets/Names.h"
#include "platform/host/documents/GPMessage.h"
#include "platform/host/documents/JsonConverter.h"

namespace tovi {

// Writes numbers and booleans as texts, and objects with the converter. "type" comes last.
HRESULT WritePropertySet(IRasterJSONConverter& converter, IPropertySet* set, IJSONObject* json);
// Every member becomes a property, even "type". An object that cannot be read becomes a text.
HRESULT ReadPropertySet(IRasterJSONConverter& converter, IUnknown* json, ComPtr<IUnknown>& out);

HRESULT WriteWorkspaceName(IRasterJSONConverter& converter, IWorkspaceName* name, IJSONObject* json);
HRESULT ReadWorkspaceName(IRasterJSONConverter& converter, IJSONObject* json, ComPtr<IUnknown>& out);

HRESULT WriteColour(IColour* colour, IJSONObject* json);
HRESULT ReadColour(IJSONObject* json, ComPtr<IUnknown>& out);

HRESULT WriteMessage(IGPMessage* message, IJSONObject* json);
HRESULT ReadMessage(IJSONObject* json, ComPtr<IUnknown>& out);

HRESULT ReadRecordSet(IJSONObject* json, ComPtr<IUnknown>& out);
// Reads a list; all of its histograms must be readable.
HRESULT ReadHistograms(IRasterJSONConverter& converter, IJSONObject* json, ComPtr<IUnknown>& out);

// Writes one element for each object, and leaves out null elements.
HRESULT WriteArray(IRasterJSONConverter& converter, IArray* array, IJSONArray* json);
// Converts texts and numbers to arrays of their type; any other array stays JSON.
ComPtr<IUnknown> ReadArray(IJSONArray* json);

}  // namespace tovi
