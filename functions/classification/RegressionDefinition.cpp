/*
 * Turns the JSON document of a trained regression into a RegressionDefinition.
 * ParseRegressionDefinition clears the result, finds the entry of the random trees and hands it to
 * ReadRegressionTrees. That reads the number of bands first, because the packing is read with it,
 * then the optional descriptions of the inputs, and last the bytes of the model. The first failure
 * ends the parse, so the result can then be partly filled.
 */
#include "functions/classification/RegressionDefinition.h"

namespace tovi {
namespace {

HRESULT ReadTexts(IJSONArray* json, std::vector<String>& out) {
  for (const Variant& element : ElementsOf(json)) {
    if (element.vt != VT_BSTR) return E_INVALIDARG;
    out.emplace_back(View(element.bstrVal));
  }
  return S_OK;
}

HRESULT ReadVariables(const std::vector<DocumentPart>& inputs, std::vector<std::vector<String>>& out) {
  for (const DocumentPart& input : inputs) {
    ComPtr<IJSONArray> names;
    RETURN_IF_FAILED(input.Get(u"Variables", names));
    // The row is added before its names are read, so row i belongs to input i even when its list
    // is empty.
    if (Failed(ReadTexts(names.Get(), out.emplace_back()))) return input.Refuse(u"Variables", u"has other than texts");
  }
  return S_OK;
}

HRESULT ReadRegressionTrees(const DocumentPart& entry, RegressionDefinition& out) {
  RETURN_IF_FAILED(entry.Get(u"NumberBands", out.bands));
  RETURN_IF_FAILED(ReadLearntPacking(entry, out.bands, out.packing));
  TryGet(entry.Json(), u"DimensionNameUsed", out.dimension);
  ComPtr<IJSONArray> lines;
  // `lines` only shows that the optional array exists; GetParts reads it again as objects.
  if (TryGet(entry.Json(), u"VariableSignature", lines)) {
    std::vector<DocumentPart> inputs;
    RETURN_IF_FAILED(entry.GetParts(u"VariableSignature", inputs));
    RETURN_IF_FAILED(ReadVariables(inputs, out.variables));
  }
  if (constexpr const char16_t* structure = u"InRasterArrayStructureInfo"; TryGet(entry.Json(), structure, lines)) {
    std::vector<String> texts;
    if (Failed(ReadTexts(lines.Get(), texts))) return entry.Refuse(structure, u"has other than texts");
    // The texts "a" and "b" become "\na\nb".
    for (const String& text : texts) out.structure += u"\n" + text;
  }
  return ReadByteArrayAsStrings(entry, out.model);
}

}  // namespace

HRESULT ParseRegressionDefinition(IJSONObject* json, RegressionDefinition& out, String& fault) {
  out = {};
  std::optional<DocumentPart> entry;
  RETURN_IF_FAILED(FindModelEntry(
      {json, fault}, [](TextView name) { return name == u"RandomTrees"; }, entry));
  return ReadRegressionTrees(*entry, out);
}

}  // namespace tovi
