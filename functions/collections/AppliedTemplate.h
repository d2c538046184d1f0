// Applies function templates to a raster or to a list of rasters.
#pragma once

#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/binding/RasterFunction.h"

namespace tovi {

// Loads a function template by its name or file, or from its XML or JSON. The error message quotes the text.
HRESULT LoadTemplate(TextView text, ComPtr<IRasterFunction>& out);
// Accepts a function, or a template's JSON, name or file. Returns null for any other value.
HRESULT ReadTemplate(const Variant& value, ComPtr<IRasterFunction>& out);

// Replaces a text like "@-1", which means the slice before the current one, with the raster of that slice. Returns
// S_FALSE for all other texts.
using SliceReferenceResolver = std::function<HRESULT(Variant& text)>;

struct TemplateApplication {
  IRasterFunction* function;  // not modified; E_FAIL if it is not a template
  const char16_t* argument;   // the name of the argument that gets `value`
  Variant value;
  IUnknown* arguments = nullptr;  // the template's variables take their values from here first
  SliceReferenceResolver resolveReference = {};
  std::function<void(IRasterFunctionTemplate&)> prepareCopy = {};  // called before the copy is applied
  rstPixelType pixelType = rstUnknown;                             // for templates without an output pixel type
};
// S_FALSE and null if there is no function.
HRESULT ApplyTemplate(const TemplateApplication& call, ComPtr<BasicRasterDataset>& out);

// Returns the number in a text like "@-1"; nothing for a text without "@".
std::optional<std::int32_t> ParseSliceReference(TextView text);

}  // namespace tovi
