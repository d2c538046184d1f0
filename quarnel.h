// Everything that a program needs to read rasters, and the results of functions:
//
//   ComPtr<Raster> raster;
//   std::vector<String> warnings;
//   if (Failed(OpenTemplate({"elevation.tif"}, raster, warnings))) return Show(texts::LibraryError());
//   const ComPtr<PixelBlock> block = PixelBlock::Create(256, 256, raster->BandCount(), rstF32);
//   if (Failed(raster->Read(0, 0, *block))) return Show(texts::LibraryError());
//   const float first = block->Pixels<float>(0)[0];  // only valid if block->Mask(0).IsValid(0)
//
// The same lines read the result of a template, with values for its variables. With `choosesType`, quotients and means
// of whole numbers have fractions, like in the files of `render`:
//
//   OpenTemplate({.text = "steep.json",
//                 .values = {{"Height", "elevation.tif"}, {"Limit", "30"}},
//                 .choosesType = true}, raster, warnings)
//
// Any number of threads may read the same raster. Each thread has its own errors. Destructors of global objects must
// not read or save rasters, because the libraries behind them may have ended by then.
#pragma once

// Loads a library with functions of your own. InstallFolder() is the folder of this one.
#include "platform/runtime/Class.h"
#include "platform/runtime/Files.h"

// Converts file names to the library's texts and back.
#include "platform/runtime/FileNames.h"

// Opens a raster or a template.
#include "platform/toolkit/texts/OpenTemplate.h"

// The raster, with its bands, its cells and Read.
#include "platform/host/rasters/Raster.h"

// Error messages.
#include "platform/toolkit/texts/UserErrors.h"

// Limits the number of threads, and cancels reads.
#include "platform/parallel/Threads.h"

// Allows functions in Python to run, with TrustPythonFolder. A host that runs Python itself must release Python's lock
// while it calls the library, because other threads need it.
#include "platform/python/PythonModules.h"

// Saves a raster as a file.
#include "platform/toolkit/writing/Saving.h"
