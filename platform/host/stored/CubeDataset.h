// Datasets over a file with variables and dimensions.
#pragma once

#include "platform/host/rasters/RasterDataset.h"
#include "platform/host/stored/CubeFile.h"

namespace tovi {

// All slices of a file as one dataset, on the grid of its first variable. E_FAIL when a variable that is kept has no
// even grid; only files that no swath function can take over are then shown in pixel space.
HRESULT OpenCubeDataset(const String& path, const CubeOptions& options, ComPtr<BasicRasterDataset>& out);
// The one slice of a path like MDIM:"a.nc":/sst[3].
HRESULT OpenSliceDataset(const String& path, ComPtr<BasicRasterDataset>& out);

// Whether the file keeps its series in chunks, the blocks of the dataset. Reading a part of a chunk unpacks all of it.
bool HasChunks(const BasicRasterDataset& dataset);

bool IsCommonNDPath(TextView path);  // by its extension or its format: netCDF, HDF, GRIB, …
// Whether it opens with at least one variable. Not for the path of a slice.
bool IsNDPath(const String& path);
bool IsZarr(TextView path);
bool IsVRT(TextView path);
bool IsDatasetURL(TextView name);  // of the web, or one of GDAL's file systems

}  // namespace tovi
