// Shows a collection of rasters as one multidimensional raster.
#include "platform/toolkit/catalogs/SimpleCollectionFunction.h"
#include "module/ObjectMap.h"
#include "platform/host/documents/JsonConverter.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {
namespace {

struct ISimpleCollectionFunctionArguments : ArgumentsInterface {
  static constexpr GUID iid = "5929501D-EF75-4999-84AB-0804511A53C3"_guid;
  ARGUMENT(IUnknown*, Raster)
  // An object or its JSON.
  ARGUMENT_WITHOUT_ACCESSORS(Variant, MultidimensionalInfo, .objectClass = u"MultidimensionalInfo",
                             .acceptsCatalogFields = false,
                             .help = u"The variables and dimensions of the output. Default: those of the collection.")
  virtual HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** out) = 0;  // S_FALSE and null when there is none
  ARGUMENT_PUT(Variant, put_MultidimensionalInfo, MultidimensionalInfo)
};

class SimpleCollectionFunctionArguments final : public FunctionArguments<ISimpleCollectionFunctionArguments> {
 public:
  using FunctionArguments::FunctionArguments;

  HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** out) override {
    return GuardOut(out, [&]() -> HRESULT {
      const Variant value = MultidimensionalInfo(*this);
      auto json = ObjectOf<IJSONObjectEx>(value);
      if (value.vt == VT_UNKNOWN && !json) return CopyToOut(ObjectOf<IMultidimensionalInfo>(value), out);
      if (value.vt == VT_BSTR) json = ParseJSONObject(View(value.bstrVal));
      else if (!json) return S_FALSE;
      if (!json) return E_INVALIDARG;
      const auto info = Make<tovi::MultidimensionalInfo>();
      RETURN_IF_FAILED(info->DeserializeJSONObject(/*options=*/nullptr, json));
      return CopyToOut(info, out);
    });
  }
};

using Args = SimpleCollectionFunctionArguments;

class SimpleCollectionFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    const auto arguments = binding.Typed<ISimpleCollectionFunctionArguments>();
    if (m_input.raster.Query<IRasterCollectionMarker>()) RETURN_IF_FAILED(StoreOpenedCollection(*arguments));
    ComPtr<IMultidimensionalInfo> given;
    RETURN_IF_FAILED(binding.Check(Args::MultidimensionalInfo, arguments->get_MultidimensionalInfo(&given)));
    ComPtr<MultidimensionalInfo> info = InformationOf(given);
    if (!info) info = m_input.raster->Slices();
    RETURN_IF_FAILED(binding.Check(Args::Raster, info ? S_OK : DescribeItems(m_input.raster, info)));
    if (!info) return binding.Describe(m_input, {.values = ResultValues::AllFromInput, .onlyRequestedBands = true});
    info = Make<MultidimensionalInfo>(info->cube);
    RETURN_IF_FAILED(RenameDimensions(binding, info));
    return binding.Describe(m_input,
                            {.values = ResultValues::AllFromInput, .slices = info, .onlyRequestedBands = true});
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }
  BasicRasterDataset* InputDataset() const { return m_input.raster->view.Dataset(); }

 private:
  // Stores the opened collection in the arguments, for hosts. A variable is not replaced, because it will be used for
  // other rasters, too.
  HRESULT StoreOpenedCollection(ISimpleCollectionFunctionArguments& arguments) const {
    Variant given;
    Query<IRasterFunctionArguments>(&arguments)->GetValue(Args::Raster, &given);
    if (ObjectOf<IRasterFunctionVariable>(given)) return S_OK;
    return arguments.put_Raster(m_input.raster->Copy()->Identity());
  }

  // Variables can have a property that renames their dimensions. Each such variable gets a filter of its own.
  HRESULT RenameDimensions(const Binding& binding, ComPtr<MultidimensionalInfo>& info) {
    for (const CubeVariable& variable : CubeInfo(info->cube).variables) {  // a copy, because `info` is replaced
      CubeVariable* const own = info->cube.Find(variable.name);
      const Variant names = own ? own->properties.Get(c_name_MdInfo_RenameDimensionMap) : Variant();
      if (names.vt != VT_UNKNOWN) continue;
      own->properties.Set()->RemoveProperty(c_name_MdInfo_RenameDimensionMap);
      RETURN_IF_FAILED(binding.OpenResult(Args::Raster,
                                          {u"MultidimensionalFilterFunction",
                                           {{u"Raster", m_input},
                                            {c_name_MdInfo_RenameDimensionMap, names},
                                            {u"MultidimensionalInfo", Variant(info->Identity())}}},
                                          m_input));
      if (const ComPtr<MultidimensionalInfo> renamed = m_input.raster->Slices())
        info = Make<MultidimensionalInfo>(renamed->cube);
    }
    return S_OK;
  }

  Input m_input;
};

constexpr FunctionClass about{
    .clsid = "36442D0E-65AB-4C44-BFF7-ACF67E021E6F"_guid,
    .name = u"SimpleCollectionFunction",
    .description = u"Converts a raster collection to a multidimensional raster.",
    .help = u"Converts a collection of rasters to a multidimensional raster.",
    .firstDocumentVersion = 11,
    .isListedForUsers = false,
};

const FunctionEntry<about, Args, CatalogFunctionObject<SimpleCollectionFunction>> entry(
    {.clsid = "7DB35841-5563-4F43-8248-1FBFE10FD4FE"_guid});

}  // namespace
}  // namespace tovi
