// Arguments of the shaded relief function. The colours come from "RGB", else from the ramp, else from the colormap.
#pragma once

#include "functions/terrain/HillshadeFunctionArguments.h"
#include "platform/toolkit/binding/ColourArguments.h"

namespace tovi {

// ShadedReliefFunction passes ZFactor, Azimuth and Altitude on under the names they have here, and
// NamedHillshadeArgument compares them with the limits given here. Changing a limit therefore also
// changes which numbers reach the hillshade.
struct IShadedReliefFunctionArguments : ArgumentsInterface {
  // COM clients ask for the interface by this ID, so a changed list or order of methods needs a
  // new one.
  static constexpr GUID iid = "9604BBDB-CEA1-4F79-AA62-CEA3A0A50853"_guid;
  ARGUMENT(IUnknown*, Raster, .help = u"A DEM. Only its first band is used.")
  ARGUMENT(IUnknown*, RGB, .acceptsCatalogFields = false, .need = Need::Never,
           .help =
               u"An RGB image that sets the hues, instead of elevation colours. Its brightness is lost. To keep it, "
               u"multiply the image with a Hillshade in RasterCalculator, with --type U8: \"picture * shade / 255\". "
               u"First repeat the band of the hillshade by ExtractBand with BandIDs=0,0,0. For classes, convert the "
               u"raster with ColormapToRGB.")
  ARGUMENT(IRasterColormap*, Colormap, .texts = colormapNames, .acceptsCatalogFields = false, .need = Need::Depends,
           .onlyWithout = u"ColorRamp",
           .help =
               u"The colours of the values from 0 for the lowest elevation to 255 for the highest, not of heights in "
               u"metres.")
  ARGUMENT(double, ZFactor, .fallback = 1, .low = 0, .help = helpOfZFactor)
  ARGUMENT(double, Azimuth, .fallback = 315, .low = 0, .high = 360,
           .onlyWith = {u"HillshadeType", {toviHillshadeTraditional}}, .help = helpOfAzimuth)
  ARGUMENT(double, Altitude, .fallback = 45, .low = -90, .high = 90,
           .onlyWith = {u"HillshadeType", {toviHillshadeTraditional}}, .help = helpOfAltitude)
  ARGUMENT_WITHOUT_ACCESSORS(String, ColormapName, .texts = colormapNames, .acceptsCatalogFields = false,
                             .need = Need::Depends, .onlyWithout = u"ColorRamp",
                             .help = u"The name of a built-in colormap, if Colormap is not given.")
  // Used only if it refers to a field of a catalog.
  ARGUMENT_WITHOUT_ACCESSORS(String, ColormapFile, .acceptsCatalogFields = false,
                             .help = u"A colormap file, for catalogs whose rows name one.")
  ARGUMENT_WITHOUT_ACCESSORS(String, ColorRampName, .texts = colorRampNames, .acceptsCatalogFields = false,
                             .need = Need::Depends, .onlyWithout = u"ColorRamp",
                             .help = u"The name of a built-in colour ramp.")
};

// Joins the settings of colours, hillshade and slope in one object, so that the function can read
// them through one binding. PSZFactor, PSPower, SlopeType and RemoveEdgeEffect, for example, come
// from ISlopeScalingArguments. Only accessors of colours are overridden here, because setting one
// has to clear the others.
class ShadedReliefFunctionArguments final
    : public FunctionArguments<IShadedReliefFunctionArguments, IColorRampSupportImpl,
                               IMultidirectionalHillshadeArguments, ISlopeScalingArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  // Null and S_FALSE if none is given.
  HRESULT get_Colormap(IRasterColormap** out) override;
  // ChooseColormap relies on S_FALSE for a ramp that is not given. After another result without a
  // ramp, it refuses ColorRamp if there is no colormap either.
  HRESULT get_ColorRamp(IColorRamp** out) override { return GetColorRamp(*this, out); }
  // Each replaces "Colormap", "ColorRamp" and "ColormapFile", but neither "ColormapName" nor "ColorRampName".
  HRESULT put_Colormap(IRasterColormap* colormap) override { return ReplaceColours(Colormap, Variant(colormap)); }
  HRESULT put_ColorRamp(IUnknown* ramp) override { return ReplaceColours(ColorRamp, Variant(ramp)); }

  // A colormap file that loads replaces even a ramp, so a catalog row can bring its own colours.
  HRESULT Resolve(IRow* row, IPropertySet* properties) override;
  // The colours are read without the mapper, the other arguments with it. A null `json` gives
  // E_INVALIDARG.
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override;
  // Hosts expect this name as the source of errors.
  const char16_t* ErrorSource() const noexcept override { return u"\"toviDataSourcesRaster.ShadedReliefFunction\""; }

 private:
  // The earlier value of `name` itself is removed too. If storing the new one fails, the earlier
  // colours are already gone.
  HRESULT ReplaceColours(const char16_t* name, const Variant& value);
  HRESULT ReadColorRamp(IJSONObject* json);
  HRESULT ReadColormap(IJSONObject* json);
};

}  // namespace tovi
