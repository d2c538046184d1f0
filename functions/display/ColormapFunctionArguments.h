// Arguments of the colormap function. Named colours and ramps span the input's values, unless these are bytes, or
// classes with a colormap or an attribute table: such pixels keep their values, and each value is the index of its
// colour. A list or file of colours states the value to which each belongs. If colours are given in several ways,
// "Colormap" takes precedence, then "ColormapName", "ColorRampName" and "ColorRamp".
#pragma once

#include "platform/toolkit/binding/ColourArguments.h"

namespace tovi {

struct IColormapFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "1DFF6065-C6CC-4D45-9B06-D59E6CAA6797"_guid;
  ARGUMENT(IUnknown*, Raster,
           .help =
               u"A raster with one band. For elevation and other measurements, use a named colormap or a colour ramp. "
               u"A list of colours is for whole numbers.")
  ARGUMENT(String, ColormapName, .texts = colormapNames, .need = Need::Depends,
           .help = u"The name of a built-in colormap.")
  ARGUMENT(IRasterColormap*, Colormap, .texts = colormapNames, .acceptsCatalogFields = false, .need = Need::Depends,
           .help = u"The colour of each value. It replaces all other colour arguments.")
  ARGUMENT_WITHOUT_ACCESSORS(String, ColormapFile, .acceptsCatalogFields = false, .need = Need::Depends,
                             .help = u"A colormap file, for documents that name one. Colormap accepts a file, too.")
  ARGUMENT_PUT(String, put_ColormapFile, ColormapFile)
  ARGUMENT_WITHOUT_ACCESSORS(String, ColorRampName, .texts = colorRampNames, .acceptsCatalogFields = false,
                             .need = Need::Depends,
                             .help = u"The name of a built-in colour ramp. It replaces ColorRamp.")
};

class ColormapFunctionArguments final : public FunctionArguments<IColormapFunctionArguments, IColorRampSupportImpl> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_ColormapName(BSTR* out) override;  // "Gray" if there is none, but Bind does not use this default
  // Returns the colours, also if they were given as a name, a ramp or a file; null and S_OK if there are none. Colours
  // that had to be created are stored as "Colormap", so that random colours do not change and are saved.
  HRESULT get_Colormap(IRasterColormap** out) override;
  HRESULT get_ColorRamp(IColorRamp** out) override { return GetColorRamp(*this, out); }
  // Returns the name or the ramp from which these colours were created; empty if the colours belong to certain values.
  Variant NameOrRampOf(const ColourTable& colours) const;

  // These setters replace all colours that were given before, except "ColorRampName".
  HRESULT put_ColormapName(const char16_t* name) override;
  HRESULT put_ColormapFile(const char16_t* path) override;  // reads the file; a failure changes nothing
  HRESULT put_ColorRamp(IUnknown* ramp) override;

  HRESULT Resolve(IRow* row, IPropertySet* properties) override;
  // The mapper, which may be null, finds templates by name.
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;

 private:
  void ClearColours();
  ComPtr<IRasterColormap> BuildColormap() const;
  bool HoldsVariable(const char16_t* name) const;
  HRESULT ReadColorRamp(IJSONObject* json);
  HRESULT ReadColorRampObject(IJSONObject* json, IJSONObject* member);
};

}  // namespace tovi
