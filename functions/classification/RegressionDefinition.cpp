#include "functions/classification/RegressionDefinition.h"

#include "platform/pelmora/kernels/ModelBytes.h"

namespace tovi {
namespace {

constexpr std::int32_t firstVersion = 3;

HRESULT ReadTexts(IJSONArray* json, std::vector<String>& out) {
  for (const Variant& element : ElementsOf(json)) {
    if (element.vt != VT_BSTR) return E_INVALIDARG;
    out.emplace_back(View(element.bstrVal));
  }
  return S_OK;
}

HRESULT ReadVariables(IJSONArray* inputs, std::vector<std::vector<String>>& out) {
  for (const Variant& element : ElementsOf(inputs)) {
    const auto input = ObjectOf<IJSONObject>(element);
    ComPtr<IJSONArray> names;
    if (!input || !TryGet(input, u"Variables", names)) return E_INVALIDARG;
    RETURN_IF_FAILED(ReadTexts(names, out.emplace_back()));
  }
  return S_OK;
}

HRESULT ReadRandomTrees(IJSONObject* json, RegressionDefinition& out) {
  if (!TryGet(json, u"NumberBands", out.bands)) return E_INVALIDARG;
  TryGet(json, u"DimensionNameUsed", out.dimension);
  ComPtr<IJSONArray> inputs, lines;
  if (TryGet(json, u"VariableSignature", inputs)) RETURN_IF_FAILED(ReadVariables(inputs, out.variables));
  if (TryGet(json, u"InRasterArrayStructureInfo", lines)) {
    std::vector<String> texts;
    RETURN_IF_FAILED(ReadTexts(lines, texts));
    for (const String& text : texts) out.structure += u"\n" + text;
  }
  return ReadByteArrayAsStrings(json, out.model);
}

}  // namespace

HRESULT ParseRegressionDefinition(IJSONObject* json, RegressionDefinition& out) {
  out = {};
  std::int32_t version = 0;
  ComPtr<IJSONArray> definitions;
  if (!TryGet(json, u"FileVersion", version) || version < firstVersion) return E_INVALIDARG;
  if (!TryGet(json, u"Definitions", definitions)) return E_INVALIDARG;
  for (const Variant& element : ElementsOf(definitions)) {
    const auto definition = ObjectOf<IJSONObject>(element);
    String classifier;
    if (!definition || !TryGet(definition, u"Classifier", classifier)) return E_INVALIDARG;
    if (classifier == u"RandomTrees") return ReadRandomTrees(definition, out);
  }
  return E_INVALIDARG;
}

}  // namespace tovi
