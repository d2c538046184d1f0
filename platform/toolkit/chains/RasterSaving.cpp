/*
 * Supplies the code behind two functions that are declared elsewhere: one saves a raster and opens
 * the result, the other finds a raster's source files.
 */
#include "platform/host/stored/StoredRasterDataset.h"
#include "platform/toolkit/chains/DatasetPaths.h"
#include "platform/toolkit/writing/Saving.h"

namespace tovi {

// Functions that are declared in folders which cannot include this one.
const FunctionProvider rasterSaving(saveRasterAt,
                                    [](const Raster& raster, const String& path, TextView format,
                                       ComPtr<BasicRasterDataset>& out) -> HRESULT {
                                      RETURN_IF_FAILED(SaveRaster(raster, path, {.format = String(format)}));
                                      // The caller gets the stored file, not the raster that was
                                      // passed in.
                                      return OpenStoredRasterDataset(path, out);
                                    });
static const FunctionProvider sourceFiles(sourceFilesOfRaster, SourceFilesOf);

}  // namespace tovi
