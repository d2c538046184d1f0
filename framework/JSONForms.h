// The JSON forms of objects that do not write themselves.
#pragma once

#include "platform/host/colour/Colour.h"
#include "platform/host/datasets/Names.h"
#include "platform/host/documents/GPMessage.h"
#include "platform/host/documents/JsonConverter.h"

namespace tovi {

// Numbers and booleans become texts; objects go through the converter. "type" comes last.
HRESULT WritePropertySet(IRasterJSONConverter& converter, IPropertySet* set, IJSONObject* json);
// Every member becomes a property, "type" too. An object that cannot be read stays as its text.
HRESULT ReadPropertySet(IRasterJSONConverter& converter, IUnknown* json, ComPtr<IUnknown>& out);

HRESULT WriteWorkspaceName(IRasterJSONConverter& converter, IWorkspaceName* name, IJSONObject* json);
HRESULT ReadWorkspaceName(IRasterJSONConverter& converter, IJSONObject* json, ComPtr<IUnknown>& out);

HRESULT WriteColour(IColour* colour, IJSONObject* json);
HRESULT ReadColour(IJSONObject* json, ComPtr<IUnknown>& out);

HRESULT WriteMessage(IGPMessage* message, IJSONObject* json);
HRESULT ReadMessage(IJSONObject* json, ComPtr<IUnknown>& out);

HRESULT ReadRecordSet(IJSONObject* json, ComPtr<IUnknown>& out);
// A list; all of its histograms must be readable.
HRESULT ReadHistograms(IRasterJSONConverter& converter, IJSONObject* json, ComPtr<IUnknown>& out);

// One element for each object; null elements are left out.
HRESULT WriteArray(IRasterJSONConverter& converter, IArray* array, IJSONArray* json);
// Texts and numbers become arrays of their kind; any other array stays JSON.
ComPtr<IUnknown> ReadArray(IJSONArray* json);

}  // namespace tovi
