// Shows a collection of rasters as one multidimensional raster.
#include "platform/pelmora/catalogs/SimpleCollectionFunction.h"
#include "functions/multidimensional/SimpleCollectionFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/pelmora/arguments/Template.h"
#include "platform/vorlish/Names.h"

namespace tovi {
namespace {

using Args = SimpleCollectionFunctionArguments;

class SimpleCollectionFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override {
    RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
    const auto arguments = binding.Typed<ISimpleCollectionFunctionArguments>();
    if (m_input.raster.Query<IRasterCollectionMarker>()) RETURN_IF_FAILED(KeepOpened(*arguments));
    ComPtr<IMultidimensionalInfo> given;
    if (const HRESULT result = arguments->get_MultidimensionalInfo(&given); Failed(result))
      return binding.Refuse(Args::MultidimensionalInfo, result);
    ComPtr<MultidimensionalInfo> info = InformationOf(given);
    if (!info) info = m_input.raster->Slices();
    if (const HRESULT result = info ? S_OK : DescribeItems(m_input.raster, info); Failed(result))
      return binding.Refuse(Args::Raster, result);
    if (!info) return binding.Describe(m_input, {.numbers = Numbers::All, .picksBands = true});
    info = Make<MultidimensionalInfo>(info->cube);
    RETURN_IF_FAILED(RenameDimensions(binding, info));
    RETURN_IF_FAILED(binding.Describe(m_input, {.numbers = Numbers::All, .picksBands = true}));
    return binding.info->put_MdInfo(info->Identity());
  }

  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }
  BasicRasterDataset* InputDataset() const { return m_input.raster->view.Dataset(); }

 private:
  // The arguments keep the opened collection for hosts. A variable stays: it will stand for other rasters too.
  HRESULT KeepOpened(ISimpleCollectionFunctionArguments& arguments) const {
    Variant given;
    Query<IRasterFunctionArguments>(&arguments)->GetValue(Args::Raster, &given);
    if (ObjectOf<IRasterFunctionVariable>(given)) return S_OK;
    return arguments.put_Raster(m_input.raster->Copy()->Identity());
  }

  // Variables can say under which names their dimensions are shown. Each such variable gets a filter of its own.
  HRESULT RenameDimensions(const Binding& binding, ComPtr<MultidimensionalInfo>& info) {
    for (const CubeVariable& variable : CubeInfo(info->cube).variables) {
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
    .title = u"Simple Collection Function",
    .description = u"Converts a raster collection to a multidimensional raster.",
    .help = u"Turns a collection of rasters into a series with dimensions.",
    .make = MakeFunction<SimpleCollectionFunction>,
    .arguments = ISimpleCollectionFunctionArguments::iid,
    .documentVersion = 11,
    .isOffered = false,
};

const FunctionEntry<about, Args, CatalogFunctionObject<SimpleCollectionFunction>> entry(
    {.clsid = "7DB35841-5563-4F43-8248-1FBFE10FD4FE"_guid});

}  // namespace
}  // namespace tovi
