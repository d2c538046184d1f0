#include "platform/pelmora/function/Binding.h"

#include "platform/pelmora/function/Opening.h"
#include "platform/pelmora/function/RasterFunction.h"
#include "platform/pelmora/function/Template.h"
#include "platform/pelmora/kernels/CommonGrid.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {

Binding::Binding(const BasicFunctionArguments& a, BasicFunction& function)
    : arguments(a),
      pixelType(function.m_pixelType),
      m_function(function),
      m_helper(Create<IRasterFunctionHelper>(CLSID_RasterFunctionHelper)) {
  if (!m_helper) throw ResultError(REGDB_E_CLASSNOTREG);
  m_helper->get_RasterInfo(&info);
}

HRESULT Binding::Open(const char16_t* name, Input& out) {
  const Variant value = arguments.Value(name);
  if (IsEmpty(value)) return Refuse(name, E_INVALIDARG);
  out.argument = name;
  const HRESULT result = OpenRaster(value, out.raster);
  return Failed(result) ? Refuse(name, result) : S_OK;
}

HRESULT Binding::ShareGrid(std::initializer_list<Input*> inputs) {
  std::vector<ComPtr<Raster>> rasters;
  for (const Input* input : inputs) {
    if (input->BandCount() == 0) return Refuse(input->argument, E_BAND_COUNT);
    rasters.push_back(input->raster);
  }
  Grid grid;
  const HRESULT result = ComputeCommonGrid(rasters, arguments.Get<std::int32_t>(u"ExtentType"),
                                           arguments.Get<std::int32_t>(u"CellsizeType"), 0.5, grid);
  if (Failed(result)) return Refuse(nullptr, result);
  for (Input* input : inputs) {
    input->raster = input->raster->Copy();
    input->raster->view.grid = grid;
  }
  computesOnAnyGrid = picksBands = true;
  return S_OK;
}

HRESULT Binding::Describe(Input& input) {
  m_helper->put_KeepTransform(ToVariantBool(computesOnAnyGrid));
  m_helper->put_PropertyMask(readOptions);
  m_helper->put_RasterInfoFlag(ToVariantBool(picksBands));
  const HRESULT result = m_helper->Init(static_cast<IRaster*>(input.raster));
  if (Failed(result)) return Refuse(nullptr, result);
  m_helper->get_RasterInfo(&info);
  // The helper may have set the raster's own transform aside, and knows whether classes forbid resampling.
  ComPtr<IRaster> bound;
  m_helper->get_Raster(&bound);
  input.raster = bound.Query<Raster>();
  m_helper->get_PropertyMask(&readOptions);
  Join(input);
  return S_OK;
}

void Binding::DescribeNewValues() {
  RemoveColormapStatsHistograms(info);
  info->put_NoData(Variant());
}

HRESULT Binding::DescribePixelType(rstPixelType own) {
  if (pixelType == rstUnknown) pixelType = own;
  return info->put_PixelType(pixelType);
}

void Binding::Join(Input& input) const {
  input.m_options = readOptions;
  input.m_matchesBands = picksBands;
}

String Binding::FunctionName() const { return m_function.m_name; }

HRESULT Binding::Refuse(const char16_t* name, HRESULT code, TextView message) const {
  ComPtr<IUnknown> stored;
  if (name && message.empty() && IsEmpty(arguments.Value(name))) arguments.GetObject(name, &stored);
  BString variable;
  if (const auto unfilled = stored.Query<IRasterFunctionVariable>()) unfilled->get_Name(&variable);
  const String reason = variable.IsEmpty() ? String(message) : FormatString(u"The variable %s has no value.", variable);
  return ChainError(code, m_function.m_name, View(name), reason);
}

}  // namespace tovi
