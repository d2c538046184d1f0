// Arguments of the colormap function. Named colours and ramps span the input's values, unless these are bytes or have
// colours or names already; a list or file of colours says which value each of them belongs to. Of the ways to give the
// colours, "Colormap" counts first, then "ColormapName", "ColorRampName" and "ColorRamp".
#pragma once

#include "platform/pelmora/binding/ColourArguments.h"

namespace tovi {

struct IColormapFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "1DFF6065-C6CC-4D45-9B06-D59E6CAA6797"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"A raster of one band. Heights and other measurements take colours by name or from a ramp; a list "
               u"of colours is for whole numbers.")
  ARGUMENT(String, ColormapName, .texts = colormapNames, .need = Need::Depends,
           .help = u"The colours by the name of a known colormap.")
  ARGUMENT(IRasterColormap*, Colormap, .texts = colormapNames, .resolves = false, .need = Need::Depends,
           .help = u"The colour of each value; it counts before all other ways to give colours.")
  ARGUMENT_ROW(String, ColormapFile, .resolves = false, .need = Need::Depends,
               .help = u"A file of colours, as some documents name it; Colormap takes a file, too.")
  ARGUMENT_PUT(String, put_ColormapFile, ColormapFile)
  ARGUMENT_ROW(String, ColorRampName, .texts = colorRampNames, .resolves = false, .need = Need::Depends,
               .help = u"The colours by the name of a known ramp; it counts before ColorRamp.")
};

class ColormapFunctionArguments final : public FunctionArguments<IColormapFunctionArguments, IColorRampSupportImpl> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_ColormapName(BSTR* out) override;  // "Gray" when there is none, which Bind does not take
  // The colours, however they were given; null and S_OK when there are none. What had to be built becomes "Colormap",
  // so that random colours stay and are saved.
  HRESULT get_Colormap(IRasterColormap** out) override;
  HRESULT get_ColorRamp(IColorRamp** out) override { return GetColorRamp(*this, out); }
  // The name or the ramp that these colours come from; empty when they belong to values of their own.
  Variant SourceOf(const ColourTable& colours) const;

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
