#include "platform/toolkit/texts/ValuesOfTexts.h"

#include "platform/host/geometry/LayerShapes.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/texts/UserErrors.h"

namespace tovi::texts {

Variant ValueFor(const ArgumentRow& row, const std::string& label, const std::string& text) {
  const Variant written(FromFileName(text));
  const auto templates = Create<IRasterFunctionTemplateMapper>(CLSID_RasterJSONTypeMapper);
  Variant value;
  const HRESULT result = ReadArgument(row, written, templates, value);
  if (result == S_FALSE) ThrowError(label + ": " + ToUtf8(ExplainRefusal(row, written)));
  if (Failed(result)) ThrowError(label + ": " + LibraryError(result));
  return value;
}

Variant ColormapOfFile(const std::string& label, const String& path) {
  ComPtr<IRasterColormap> colormap;
  ClearErrors();
  if (Failed(LoadColormap(path, colormap))) ThrowError(label + ": " + LibraryError());
  return colormap;
}

Variant GuessValue(const std::string& text) {
  const String wide = FromFileName(text);
  if (FileExists(wide)) return wide;
  if (text == "true" || text == "false") return Variant(text == "true");
  for (const ArgumentKind kind : {ArgumentKind::Raster, ArgumentKind::Object})
    if (Variant value;
        ReadArgument({.kind = kind, .acceptsNumbers = true}, Variant(wide), /*mapper=*/nullptr, value) == S_OK)
      return value;
  return Variant(wide);
}

}  // namespace tovi::texts
