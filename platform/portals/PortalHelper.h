// Items of the portal that the host is connected to.
#pragma once

#include "platform/host/documents/Json.h"

namespace tovi::PortalHelper {

// Connects the host to the portal at an address like "https://maps.example.org", with the user's token, which may be
// empty. An empty address disconnects.
void Connect(TextView address, TextView token);

// Returns the portal's description of an item, in which "modified" and "created" are milliseconds since 1970. Fails
// with E_FAIL if no portal is connected, and with E_INVALIDARG if `id` is no valid identifier.
HRESULT GetItem(TextView id, ComPtr<IJSONObject>& out);
HRESULT GetItemDataAsFile(TextView id, TextView path);  // downloads the item's own file

}  // namespace tovi::PortalHelper
