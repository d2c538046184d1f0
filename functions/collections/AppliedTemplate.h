// Templates applied to one raster, or to a list of them.
#pragma once

#include "platform/pelmora/arguments/Template.h"
#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi {

// See LoadRasterFunction; the message of a failure names the text.
HRESULT LoadTemplate(TextView text, ComPtr<IRasterFunction>& out);
// From a function, or from a template's JSON, name or file. Null for any other value.
HRESULT ReadTemplate(const Variant& value, ComPtr<IRasterFunction>& out);

// References like "@-1" in a template, which name the slice before the current one. `resolve` puts the raster of that
// slice in the text's place, and answers S_FALSE for all other texts.
using SliceReferences = std::function<HRESULT(Variant& text)>;

struct TemplateCall {
  IRasterFunction* function;  // stays as it is; E_FAIL when it is no template
  const char16_t* argument;   // under which the template finds `value`
  Variant value;
  IUnknown* arguments = nullptr;  // the template's variables take their values from here first
  SliceReferences references = {};
  std::function<void(IRasterFunctionTemplate&)> prepare = {};  // of the copy that is applied
  rstPixelType pixelType = rstUnknown;                         // for a template that states none itself
};
HRESULT ApplyTemplate(const TemplateCall& call, ComPtr<BasicRasterDataset>& out);

// Of a text like "@-1": the number; nothing for a text without "@".
std::optional<std::int32_t> ParseSliceReference(TextView text);

}  // namespace tovi
