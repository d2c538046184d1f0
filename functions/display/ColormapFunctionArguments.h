// Arguments of the colormap function. Of the ways to give the colours, "Colormap" counts first, then "ColormapName",
// "ColorRampName" and "ColorRamp".
#pragma once

#include "platform/pelmora/function/ColourArguments.h"

namespace tovi {

struct IColormapFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "1DFF6065-C6CC-4D45-9B06-D59E6CAA6797"_guid;
  ARGUMENT(IUnknown*, Raster)
  ARGUMENT(String, ColormapName, .texts = colormapNames)
  ARGUMENT(IRasterColormap*, Colormap, .texts = colormapNames, .resolves = false)
  ARGUMENT_ROW(String, ColormapFile, .resolves = false)  // where "Colormap" came from; Bind reads no file
  ARGUMENT_PUT(String, put_ColormapFile, ColormapFile)
  ARGUMENT_ROW(String, ColorRampName, .texts = colorRampNames, .resolves = false)
};

class ColormapFunctionArguments final : public FunctionArguments<IColormapFunctionArguments, IColorRampSupportImpl> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_ColormapName(BSTR* out) override;  // "Gray" when there is none, which Bind does not take
  // The colours, however they were given; null and S_OK when there are none. What had to be built becomes "Colormap",
  // so that random colours stay and are saved.
  HRESULT get_Colormap(IRasterColormap** out) override;
  HRESULT get_ColorRamp(IColorRamp** out) override { return GetColorRamp(*this, out); }

  // These three replace the colours that were given before, but for "ColorRampName".
  HRESULT put_ColormapName(const char16_t* name) override;
  HRESULT put_ColormapFile(const char16_t* path) override;  // reads the file; a failure changes nothing
  HRESULT put_ColorRamp(IUnknown* ramp) override;

  HRESULT Resolve(IRow* row, IPropertySet* properties) override;
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

 private:
  void ClearColours();
  ComPtr<IRasterColormap> BuildColormap() const;
  bool HoldsVariable(const char16_t* name) const;
  HRESULT ReadColorRamp(IJSONObject* json);
  HRESULT ReadColorRampObject(IJSONObject* json, IJSONObject* member);
};

}  // namespace tovi
