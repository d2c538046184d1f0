// All that a program needs to read what functions compute:
//
//   LoadClassLibrary(ToFileName(JoinPath(InstallFolder(), u"libquarnel.so")));  // once
//   ComPtr<Raster> raster;
//   std::vector<String> warnings;
//   if (Failed(OpenTemplate({"steep.json", {{"Height", "elevation.tif"}, {"Limit", "30"}}}, raster, warnings)))
//     return Show(texts::LibraryError());
//   const ComPtr<PixelBlock> block = PixelBlock::Create(256, 256, raster->BandCount(), rstF32);
//   if (Failed(raster->Read(0, 0, *block))) return Show(texts::LibraryError());
//   const float first = block->Pixels<float>(0)[0];  // where block->Mask(0).IsValid(0)
//
// Any number of threads may read one raster. Each has its own errors.
#pragma once

// Where the libraries are.
#include "platform/runtime/Files.h"

// Names of files as texts of the library, and back.
#include "platform/runtime/FileNames.h"

// From a template to a raster.
#include "platform/pelmora/texts/OpenTemplate.h"

// The raster: its bands, its cells or others, and Read.
#include "platform/host/rasters/Raster.h"

// What went wrong, in sentences.
#include "platform/pelmora/texts/Complaints.h"

// How many threads a read takes, and how it is stopped.
#include "platform/parallel/Threads.h"

// The raster as a file.
#include "platform/pelmora/writing/Saving.h"
