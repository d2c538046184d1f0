// Everything that a program needs to read the results of functions:
//
//   ComPtr<Raster> raster;
//   std::vector<String> warnings;
//   if (Failed(OpenTemplate({"steep.json", {{"Height", "elevation.tif"}, {"Limit", "30"}}}, raster, warnings)))
//     return Show(texts::LibraryError());
//   const ComPtr<PixelBlock> block = PixelBlock::Create(256, 256, raster->BandCount(), rstF32);
//   if (Failed(raster->Read(0, 0, *block))) return Show(texts::LibraryError());
//   const float first = block->Pixels<float>(0)[0];  // only valid if block->Mask(0).IsValid(0)
//
// Any number of threads may read the same raster. Each thread has its own errors.
#pragma once

// The folder of the libraries.
#include "platform/runtime/Files.h"

// Converts file names to the library's texts and back.
#include "platform/runtime/FileNames.h"

// Opens a template as a raster.
#include "platform/pelmora/texts/OpenTemplate.h"

// The raster, with its bands, its cells and Read.
#include "platform/host/rasters/Raster.h"

// Error messages.
#include "platform/pelmora/texts/UserErrors.h"

// Limits the number of threads, and cancels reads.
#include "platform/parallel/Threads.h"

// Allows functions in Python to run, with TrustPythonFolder.
#include "platform/python/PythonModules.h"

// Saves a raster as a file.
#include "platform/pelmora/writing/Saving.h"
