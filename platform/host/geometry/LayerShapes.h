// Reads the shapes in vector files.
#pragma once

#include "platform/host/geometry/Geometry.h"

class GDALDataset;
class OGRLayer;

namespace tovi {

// Returns the only layer with shapes or, if the file has only tables, the only table with rows; the first layer if all
// are empty. E_FAIL if there are several: the error lists them.
HRESULT FindOnlyLayer(GDALDataset& file, TextView path, OGRLayer*& out);
// Returns an error for a path "file/table" whose file has no such table. It lists the tables of the file.
HRESULT ReportMissingTable(GDALDataset& file, TextView path);

// Adds the shapes of a layer, in its reference; null for a row without one. The path is "file/layer", or a file in
// which only one layer has shapes. E_FAIL for a layer that cannot have any.
HRESULT ReadShapes(const String& path, std::vector<ComPtr<IGeometry>>& shapes);
// Returns all shapes as one geometry; null if there are none. Shapes of a large layer are read when they are needed.
HRESULT OpenShapes(const String& path, ComPtr<IGeometry>& out);
// Whether the file has a shape or, with `needsArea`, an area. Reads only up to the first one. If false, the error says
// why.
bool HasShapes(const String& path, bool needsArea = false);
// Explains that lines and points have no area. For a file, the text names the command that makes areas of them.
String WhyNoAreas(const VARIANT& shapes);

// Finds the extent of all shapes. Reads the outermost ones, because the extent stored in a file may be outdated.
HRESULT FindExtent(OGRLayer& layer, WKSEnvelope& out);

}  // namespace tovi
