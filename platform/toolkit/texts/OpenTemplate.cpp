/*
 * Turns one call with texts into a raster that is ready to be read. A plain raster is tried first;
 * a text that does not open as one goes on to BindTemplate. Both ways meet in OpenTemplate, which
 * then sets the view, the pixel type and the slices. The warning listener, the options and the
 * file log live in its scope and must exist before anything is opened. A complaint thrown as
 * runtime_error on the way becomes E_INVALIDARG with the complaint's text.
 */
#include "platform/toolkit/texts/OpenTemplate.h"

#include <mutex>
#include <stdexcept>

#include "platform/host/gdal/GdalSetup.h"
#include "platform/host/gdal/OpenedFileLog.h"
#include "platform/host/rasters/HostOptions.h"
#include "platform/runtime/Class.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/texts/ChainWarnings.h"
#include "platform/toolkit/texts/SliceChoice.h"
#include "platform/toolkit/texts/TemplatesWithTexts.h"
#include "platform/toolkit/texts/UserErrors.h"

namespace tovi {

// Loads the class library, unless the host has done so.
static void LoadClasses() {
  static std::once_flag flag;
  std::call_once(flag, [] {  // the next call tries again if this throws
    // If the class can be created, a library is loaded already, and the file is left alone.
    if (!Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate))
      texts::ThrowIfFailed(LoadClassLibrary(ToFileName(JoinPath(InstallFolder(), u"libquarnel.so"))));
  });
}

// Opens a raster without a function. Null if the text is a template, or names one.
static ComPtr<BasicRasterDataset> OpenPlainRaster(const TemplateCall& call) {
  const String path = FromFileName(call.text);
  // A document starts with { or < after blanks, so such a text is not tried as a path.
  const bool isDocument = path.empty() || Trim(path).find_first_of(u"{<") == 0;
  ComPtr<BasicRasterDataset> dataset;
  if (isDocument || IsFunctionDatasetFile(path) || Failed(OpenRasterDataset(path, dataset))) return nullptr;
  if (!call.values.empty()) texts::ThrowError(call.text + " is a raster, and has no variables.");
  return dataset;
}

HRESULT OpenTemplate(const TemplateCall& call, ComPtr<Raster>& out, std::vector<String>& warnings) {
  out = nullptr;
  warnings.clear();
  ClearErrors();
  const GdalUse gdal{GdalUse::IfStillRunning()};
  if (!gdal) return E_CANCELLED;
  const texts::WarningListener listener([&](const std::string& message) { warnings.push_back(FromUtf8(message)); });
  return Guard([&]() -> HRESULT {
    try {
      LoadClasses();
      const HostOptions host(HostOptions::ShowsClasses | (call.choosesType ? HostOptions::ChoosesTypes : 0));
      RasterOpenOptions options;
      texts::OpenChosenVariables(call.slices, options);
      // Created before the first dataset is opened, because ChooseSlices below needs the files
      // that were read.
      const OpenedFileLog log;
      ComPtr<BasicRasterDataset> dataset = OpenPlainRaster(call);
      if (!dataset) dataset = texts::BindTemplate(call.text, call.values, call.pixelType);
      const ComPtr<Raster> raster = call.isForDisplay ? dataset->FullRaster() : texts::ExactView(*dataset);
      if (call.pixelType != rstUnknown) raster->view.PutPixelType(call.pixelType);
      texts::RefusePlaceholders(*dataset);
      texts::ShowWarnings(*dataset);
      texts::ChooseSlices(call.slices, log.Files(), *raster);
      // Set last, so that `out` stays null if a step above throws. The warnings may hold entries
      // even then.
      out = raster;
      return S_OK;
    } catch (const std::runtime_error& complaint) {
      ClearErrors();  // the message contains them already
      return ChainError(E_INVALIDARG, {}, {}, FromUtf8(complaint.what()));
    }
  });
}

}  // namespace tovi
