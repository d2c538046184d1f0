// Items of the portal that the host is connected to.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi::PortalHelper {

// For the host: "https://maps.example.org", and the token that it was given, if any. An empty address disconnects.
void Connect(TextView address, TextView token);

// What the portal says about an item: "modified" and "created" are milliseconds since 1970. E_FAIL without a portal,
// E_INVALIDARG for what is no identifier.
HRESULT GetItem(TextView id, ComPtr<IJSONObject>& out);
HRESULT GetItemDataAsFile(TextView id, TextView path);

}  // namespace tovi::PortalHelper
