// The shapes that a file holds.
#pragma once

#include "platform/host/geometry/Geometry.h"

class GDALDataset;
class OGRLayer;

namespace tovi {

// GeoJSON that names no reference means degrees. Where the first coordinates cannot be any, their reference is unknown,
// and the file's layers lose it.
void ForgetFalseDegrees(GDALDataset& file);

// The only layer with shapes, or where none can hold any, the only table with rows; the first layer of an empty file.
// E_FAIL when there are several, of which the path names none. The error lists them.
HRESULT FindOnlyLayer(GDALDataset& file, TextView path, OGRLayer*& out);
// For a path "file/table" whose file has no such table: says which ones there are.
HRESULT RefuseTable(GDALDataset& file, TextView path);

// Adds the shapes of a layer in its reference, null for a row without one. The path is that of a table file or
// "file/layer"; without a layer only one may hold shapes. E_FAIL for a layer that cannot hold any.
HRESULT ReadShapes(const String& path, std::vector<ComPtr<IGeometry>>& shapes);
// All of them as one geometry, null when there are none. Those of a large layer are read where somebody needs them.
HRESULT OpenShapes(const String& path, ComPtr<IGeometry>& out);
// Whether it reads any, or any area, told by the first one. Otherwise the error says why.
bool HasShapes(const String& path, bool areAreas = false);
// For people whose lines and points have no inside; names the command that makes areas of those in a file.
String WhyNoAreas(const VARIANT& shapes);

// The extent of all shapes. That which a file states may be older than they are, so the outermost ones are looked at.
HRESULT FindExtent(OGRLayer& layer, WKSEnvelope& out);

}  // namespace tovi
