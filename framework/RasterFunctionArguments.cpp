// Named arguments that belong to no particular function: for functions without their own class of arguments, and for
// templates.
#include "module/ObjectMap.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {
namespace {

constexpr ArgumentRow rows[] = {{.name = u"Raster", .kind = ArgumentKind::Raster}};

constexpr ArgumentsClass about{
    .clsid = "D553E917-028A-4760-A86E-447CCFCDBB80"_guid,
    .name = u"RasterFunctionArguments",
    // That of BufferedRasterFunction: `Update` copies the values of this function's arguments in a template.
    .function = "5D90799F-8EBB-46CE-84C9-17EDBD733D7E"_guid,
    .rows = rows,
    .firstDocumentVersion = 8,
};

class RasterFunctionArguments final : public BasicFunctionArguments {
 public:
  RasterFunctionArguments() : BasicFunctionArguments(about) {}

 protected:
  // Hosts recognise a property set by these interfaces, so arguments do not have them.
  void* Find(const GUID& wanted) noexcept override {
    return wanted == IPropertySet::iid || wanted == IPropertySet2::iid ? nullptr : BasicFunctionArguments::Find(wanted);
  }
};

// A template that only wraps a raster value stores it under a name that no function uses for an argument.
constexpr ArgumentRow templateRows[] = {
    {.name = u"Raster", .kind = ArgumentKind::Raster, .alias = u"$$RasterValue", .acceptsCatalogFields = false}};

constexpr ArgumentsClass aboutTemplate{
    .clsid = CLSID_RasterFunctionTemplateArguments,
    .name = u"RasterFunctionTemplateArguments",
    .function = {},
    .rows = templateRows,
    .firstDocumentVersion = 4,
};

class RasterFunctionTemplateArguments final : public BasicFunctionArguments {
 public:
  RasterFunctionTemplateArguments() : BasicFunctionArguments(aboutTemplate) {}

  // Every member of the JSON is an argument. "$$RasterVariable" contains the name of the raster argument.
  HRESULT FromJSON(IJSONObject* json, IRasterFunctionTemplateMapper* mapper) override {
    if (!json) return E_INVALIDARG;
    return Guard([&]() -> HRESULT {
      String rasterName;
      TryGet(json, u"$$RasterVariable", rasterName);
      for (const auto& [name, member] : MembersOf(json)) {
        const auto array = ObjectOf<IJSONArray>(member);
        if (name == u"$$RasterVariable" || (array && ElementsOf(array).empty())) continue;
        const ArgumentKind kind = KindOf(name);
        Variant value;
        if (name == rasterName || StandsForRaster(member))
          RETURN_IF_FAILED(GetRasterValue(member, mapper, /*acceptsNumbers=*/true, value));
        else if (kind == ArgumentKind::Object && IsPlainJSON(member)) value = member;
        else value = GetPlainValue(kind, member);
        PutValue(name.c_str(), value);
      }
      Variant value;  // without a value, the argument is the raster that the template is applied to
      if (rasterName.empty() || GetValue(rasterName.c_str(), &value) == S_OK) return S_OK;
      RETURN_IF_FAILED(GetRasterValue(Variant(u"$$"), mapper, /*acceptsNumbers=*/false, value));
      return PutValue(rasterName.c_str(), value);
    });
  }

 private:
  // Only the template knows the types of its arguments, but "$$" and functions are always rasters.
  static bool StandsForRaster(const VARIANT& json) {
    Variant function;
    return (json.vt == VT_BSTR && View(json.bstrVal) == u"$$") ||
           TryGet(ObjectOf<IJSONObject>(json).Get(), u"rasterFunction", function);
  }
  // An object without a type stays JSON.
  static bool IsPlainJSON(const VARIANT& json) {
    const auto object = ObjectOf<IJSONObject>(json);
    Variant type;
    return object && !TryGet(object.Get(), u"type", type);
  }
  static ArgumentKind KindOf(TextView name) {
    return name == u"ClippingGeometry"    ? ArgumentKind::Geometry
           : name == u"Extent"            ? ArgumentKind::Envelope
           : name == u"Colormap"          ? ArgumentKind::Colormap
           : name == u"Statistics"        ? ArgumentKind::Statistics
           : name == u"GeodataTransforms" ? ArgumentKind::Transforms
                                          : ArgumentKind::Object;
  }
};

const ObjectMapEntry rasterFunctionArgumentsEntry(SharedArgumentsClass<RasterFunctionArguments, about>);
const ObjectMapEntry rasterFunctionTemplateArgumentsEntry(
    SharedArgumentsClass<RasterFunctionTemplateArguments, aboutTemplate>);

}  // namespace
}  // namespace tovi
