// Datasets for files with variables and dimensions.
#pragma once

#include "platform/host/rasters/RasterDataset.h"
#include "platform/host/stored/CubeFile.h"

namespace tovi {

// Opens all slices of a file as one dataset, on the grid of its first variable. E_FAIL if a selected variable has no
// regular grid, except in files that no swath function can read: these are shown in pixel space.
HRESULT OpenCubeDataset(const String& path, const CubeOptions& options, ComPtr<BasicRasterDataset>& out);
// Opens the single slice of a path like MDIM:"a.nc":/sst[3].
HRESULT OpenSliceDataset(const String& path, ComPtr<BasicRasterDataset>& out);

// Whether the file stores its series in chunks, which are the dataset's blocks. Reading a part of a chunk unpacks all
// of it.
bool HasChunks(const BasicRasterDataset& dataset);

bool IsCommonNDPath(TextView path);  // by extension or format: netCDF, HDF, GRIB, …
// Whether the file opens with at least one variable. False for the path of a slice.
bool IsNDPath(const String& path);
bool IsZarr(TextView path);
bool IsVRT(TextView path);
bool IsDatasetURL(TextView name);  // a web address, or a path in one of GDAL's virtual file systems

}  // namespace tovi
