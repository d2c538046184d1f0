// Binds a function dataset again, with new values for the variables of its chain, and shows the result unchanged.
#include "functions/local/RecastFunctionArguments.h"
#include "module/ObjectMap.h"
#include "platform/pelmora/chains/Chain.h"
#include "platform/pelmora/chains/FunctionDataset.h"
#include "platform/pelmora/function/RasterFunction.h"
#include "platform/pelmora/function/Template.h"

namespace tovi {
namespace {

using Args = RecastFunctionArguments;

// Without a set of their own, all other arguments are the new values.
ComPtr<IPropertySet> NewValues(const Binding& binding) {
  const auto typed = binding.Typed<IRecastFunctionArguments>();
  ComPtr<IUnknown> given;
  if (typed->get_Arguments(&given) == S_OK) return given.Query<IPropertySet>();
  ComPtr<IPropertySet> set = MakePropertySet();
  for (const auto& [name, value] : ValuesOf(binding.Typed<IPropertySet>()))
    if (!EqualNoCase(name, Args::Raster)) set->SetProperty(name.c_str(), value);
  return set;
}

// Gives the variables below an object the values of their names, and keeps them from taking others later. True when
// there was one.
bool PutValues(IUnknown* chain, IPropertySet* values) {
  const ComPtr<IArray> variables = MakeObjectArray();
  QueryVariables(chain, variables);
  bool found = false;
  for (const auto& element : ElementsOf(variables)) {
    const auto variable = element.Query<IRasterFunctionVariable2>();
    if (!variable) continue;
    BString name;
    variable->get_Name(&name);
    const Variant value = Dereference(PropertyOf(values, name.Get()));
    if (IsEmpty(value)) continue;
    variable->put_Value(value);
    variable->put_IsFixed(VARIANT_TRUE);
    found = true;
  }
  return found;
}

bool HasVariables(IUnknown* chain) {
  const ComPtr<IArray> variables = MakeObjectArray();
  QueryVariables(chain, variables);
  return !ElementsOf(variables).empty();
}

class RecastFunction final : public RasterFunction {
 public:
  HRESULT Bind(Binding& binding) override;
  HRESULT Read(const Request& request, PixelBlock& out) const override { return m_input.Read(request, out); }

 private:
  Input m_input;
};

HRESULT RecastFunction::Bind(Binding& binding) {
  const ComPtr<IPropertySet> values = NewValues(binding);
  const auto given = ObjectOf<IUnknown>(Args::Raster(binding.arguments));
  FunctionParts chain;
  // What is not open yet may need the new values to open.
  bool isRecast = GetFunctionParts(given, chain) && PutValues(given, values);
  RETURN_IF_FAILED(binding.Open(Args::Raster, m_input));
  BasicRasterDataset* dataset = m_input.raster->view.Dataset();
  auto functionDataset = Query<IFunctionRasterDataset>(dataset);
  // A file shows its chain only now. Others that read the file share what was opened, so the new values go into a
  // dataset of its own.
  ComPtr<BasicRasterDataset> own;
  if (functionDataset && !chain.function && HasVariables(functionDataset)) {
    RETURN_IF_FAILED(OpenRasterDataset(dataset->About().path, own));
    dataset = own;
    functionDataset = own.Query<IFunctionRasterDataset>();
  }
  if (functionDataset && !chain.function)
    isRecast = GetFunctionParts(functionDataset, chain) && PutValues(functionDataset, values);
  if (functionDataset && isRecast) {
    // Types that were chosen for the former values may be too small for the new ones.
    ForeachDatasetName(functionDataset, {.operate = [](IUnknown* member) {
                         if (const auto function = Query<BasicFunction>(member)) function->ForgetChosenType();
                         return S_OK;
                       }});
    const HRESULT result = functionDataset->Init(chain.function, chain.arguments);
    if (Failed(result)) return binding.Refuse(Args::Raster, result);
    m_input.raster = dataset->FullRaster();
  }
  return binding.Describe(m_input, {.picksBands = true});
}

constexpr FunctionClass about{
    .clsid = "F8928696-FD8A-4195-9037-E93E490D7E2A"_guid,
    .name = u"RecastFunction",
    .title = u"Recast Function",
    .description = u"Recast a function raster dataset with a given set of new arguments.",
    .make = MakeFunction<RecastFunction>,
    .arguments = IRecastFunctionArguments::iid,
    .documentVersion = 6,
};

const ObjectMapEntry entry(FunctionRow<about>, CATID_RasterFunction);
const ObjectMapEntry argumentsEntry(ArgumentsOf<about, Args>({.clsid = "F7F08102-607E-4953-9CE8-644F89A2F8E6"_guid,
                                                              .documentVersion = 6}));

}  // namespace
}  // namespace tovi
