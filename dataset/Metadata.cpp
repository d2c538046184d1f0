// Writes the metadata of a function dataset: its key properties, and the functions of its chain with their arguments.
#include "dataset/FunctionRasterDataset.h"
#include "platform/host/rasters/Colormap.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/Template.h"
#include "platform/toolkit/catalogs/MosaicFunction.h"

namespace tovi {
#define RASTER_PROPERTIES u"Tovi/DataProperties/RasterProperties/"
constexpr const char16_t* functionsPath = RASTER_PROPERTIES u"Functions";
constexpr const char16_t* propertiesPath = RASTER_PROPERTIES u"Properties";
#undef RASTER_PROPERTIES

static String TextOf(const VARIANT& value);

static String ReferenceToOutput(IRasterFunction* function) {
  if (!function) return {};
  String text(CallGetter(function, &IRasterFunction::get_Name).Text());
  std::erase(text, u' ');
  return text + u".OutputRaster";
}

static String TextOfDataset(IDataset* dataset) {
  ComPtr<IRasterFunction> function;
  BString path;
  if (const auto computed = Query<IFunctionRasterDataset>(dataset)) {
    computed->get_Function(&function);
    return ReferenceToOutput(function);
  }
  if (const auto raster = Query<IRasterDataset>(dataset)) raster->get_CompleteName(&path);
  return GetSecurePath(path.Text());
}

static String TextOfObject(IUnknown* object) {
  if (const auto variable = Query<IRasterFunctionVariable>(object))
    return TextOf(CallGetter(variable, &IRasterFunctionVariable::get_Value));
  if (const auto name = Query<IFunctionRasterDatasetName>(object))
    return ReferenceToOutput(CallGetter(name, &IFunctionRasterDatasetName::get_Function));
  if (const auto name = Query<IName>(object)) return GetSecurePath(CallGetter(name, &IName::get_NameString).Text());
  if (const auto raster = Query<Raster>(object)) return TextOfDataset(raster->view.Dataset());
  if (const auto dataset = Query<IDataset>(object)) return TextOfDataset(dataset);
  if (const auto envelope = Query<IEnvelope>(object)) {
    const WKSEnvelope box = CoordsOf(envelope);
    return FormatString(u"%lf %lf %lf %lf", box.xmin, box.ymin, box.xmax, box.ymax);
  }
  if (const auto array = Query<ILongArray>(object))
    return Join(ElementsOf(array.Get()), u" ", [](std::int32_t value) { return FormatString(u"%ld", value); });
  if (const auto array = Query<IDoubleArray>(object))
    return Join(ElementsOf(array.Get()), u" ", [](double value) { return FormatString(u"%lf", value); });
  if (const auto array = Query<IStringArray>(object)) return Join(ElementsOf(array.Get()), u" ");
  if (const auto array = Query<IArray>(object))
    return Join(ElementsOf(array.Get()), u" ", [](const auto& element) { return TextOfObject(element); });
  if (const auto colormap = Query<IRasterColormap>(object))
    return Join(ColourTable(*colormap).colours, u" ",
                [](ColourEntry entry) { return FormatString(u"%ld", static_cast<std::int32_t>(entry)); });
  if (const auto statistics = Query<IRasterStatistics>(object)) {
    const BandStatistics known = CallGetter(statistics, &IRasterStatistics::get_Values);
    if (!known.HasMoments()) return FormatString(u"%lf %lf", known.minimum, known.maximum);
    return FormatString(u"%lf %lf %lf %lf", known.minimum, known.maximum, known.mean, known.standardDeviation);
  }
  return {};
}

static String TextOf(const VARIANT& value) {
  return value.vt == VT_UNKNOWN ? TextOfObject(value.punkVal) : To<String>(value);
}

static HRESULT DescribeFunction(IMetadataDocument& document, IRasterFunction& function, IUnknown* arguments) {
  BString element, name, description;
  RETURN_IF_FAILED(document.AddChild(functionsPath, u"Function", &element));
  const String path(element.Text());
  function.get_Name(&name);
  function.get_Description(&description);
  RETURN_IF_FAILED(document.SetValue((path + u"/Name").c_str(), Variant(name.Text())));
  RETURN_IF_FAILED(document.SetValue((path + u"/Description").c_str(), Variant(description.Text())));
  if (Query<IMosaicFunction>(&function)) return S_OK;  // its catalog says nothing about how the data were made
  const auto describe = [&](const String& argument, const VARIANT& value) {
    return document.SetValue((path + u"/Arguments/" + XmlName(argument)).c_str(), Variant(TextOf(value)));
  };
  const auto named = Query<IRasterFunctionArguments>(arguments);
  if (!named) return describe(u"Raster", Variant(arguments));
  ComPtr<IStringArray> names;
  ComPtr<IVariantArray> values;
  RETURN_IF_FAILED(named->get_Names(&names));
  RETURN_IF_FAILED(named->get_Values(&values));
  for (const auto& [argument, value] : ValuesOf(names, values)) RETURN_IF_FAILED(describe(argument, value));
  return S_OK;
}

HRESULT FunctionRasterDataset::Describe(IMetadataDocument& document) {
  document.Delete(functionsPath);
  document.Delete(propertiesPath);
  // SetValue fails for objects, which have no text. These are left out.
  for (const auto& [name, value] : CollectNamedValues([&](auto n, auto v) { return GetAllProperties(n, v); }))
    document.SetValue(FormatString(u"%s/%s", propertiesPath, XmlName(name)).c_str(), value);
  return ForeachDatasetName(Identity(), {.beforeOperate = [&](IUnknown* object) -> HRESULT {
                              FunctionParts parts;  // a raster is skipped: its dataset comes next
                              if (Query<Raster>(object) || !GetFunctionParts(object, parts) || !parts.function)
                                return S_OK;
                              return DescribeFunction(document, *parts.function, parts.arguments);
                            }});
}

}  // namespace tovi
