#include "functions/expression/CalculatorTemplateCache.h"

#include <algorithm>
#include <map>

#include "platform/host/gdal/Compression.h"
#include "platform/pelmora/arguments/Chain.h"

namespace tovi::RasterCalculator {
namespace {

constexpr const char16_t* templateName = u"__xpressiontemplate__";
constexpr const char16_t* namesHashName = u"__varnameshashcode__";
constexpr const char16_t* expressionHashName = u"__xpressionhashcode__";

// The rule by which boost combines hashes.
std::uint64_t Mix(std::uint64_t x) {
  constexpr std::uint64_t factor = 0x0E9846AF9B1A615D;
  x = (x ^ (x >> 32)) * factor;
  x = (x ^ (x >> 32)) * factor;
  return x ^ (x >> 28);
}
std::uint64_t Combine(std::uint64_t hash, std::uint64_t next) { return Mix(next + 0x9E3779B9 + hash); }

// A stream holds a node once for each place where it stands. Nodes of equal names and descriptions are one node
// again.
class NodeSharing {
 public:
  ComPtr<IUnknown> Share(const ComPtr<IUnknown>& object) {
    if (const auto node = object.Query<IRasterFunctionTemplate>()) return ShareNode(object, *node);
    if (const auto list = object.Query<IArray>()) {
      std::int32_t i = 0;
      for (const auto& element : ElementsOf(list)) list->put_Element(i++, Share(element));
    } else if (const auto arguments = object.Query<IRasterFunctionArguments>()) {
      ComPtr<IStringArray> names;
      arguments->get_Names(&names);
      for (const String& name : ElementsOf(names)) {
        Variant value;
        arguments->GetValue(name.c_str(), &value);
        if (const auto held = ObjectOf<IUnknown>(value)) arguments->PutValue(name.c_str(), Variant(Share(held)));
      }
    }
    return object;
  }

 private:
  ComPtr<IUnknown> ShareNode(const ComPtr<IUnknown>& object, IRasterFunctionTemplate& node) {
    FunctionParts parts;
    BString name, description;
    GetFunctionParts(object, parts);
    if (parts.function) {
      parts.function->get_Name(&name);
      parts.function->get_Description(&description);
    }
    if (description.Text().starts_with(u'{')) {  // a cache node has the description of what it buffers
      const auto [known, isNew] = m_nodes.emplace(std::pair(name.Text(), description.Text()), object);
      if (!isNew) return known->second;
    }
    if (parts.arguments) node.put_Arguments(Share(parts.arguments));
    return object;
  }

  std::map<std::pair<String, String>, ComPtr<IUnknown>> m_nodes;
};

}  // namespace

// FNV-1a over the bytes.
double HashExpression(TextView expression) {
  std::uint64_t hash = 0xCBF29CE484222325;
  for (const char16_t c : expression.substr(0, expression.find(u'\0')))
    for (const std::uint32_t byte : {c & 0xFFu, static_cast<std::uint32_t>(c) >> 8})
      hash = (hash ^ byte) * 0x100000001B3;
  return static_cast<double>(hash);
}

double HashVariableNames(std::span<const String> names) {
  std::vector<String> sorted(names.begin(), names.end());
  std::ranges::sort(sorted);
  std::uint64_t all = 0;
  for (const String& name : sorted) {
    std::uint64_t hash = 0;
    for (const char16_t c : name) hash = Combine(hash, c);
    all = Combine(all, hash);
  }
  return static_cast<double>(all);
}

HRESULT PackTemplate(IRasterFunctionTemplate& algebra, TextView expression, std::span<const String> inputNames,
                     Variant& out) {
  const ComPtr<IPropertySet> entry = MakePropertySet({{templateName, &algebra},
                                                      {namesHashName, HashVariableNames(inputNames)},
                                                      {expressionHashName, HashExpression(expression)}});
  const ComPtr<IStream> stream = CreateMemoryStream();
  RETURN_IF_FAILED(SaveObject(entry, stream));
  return CompressBuffer(stream, out);
}

HRESULT FindCachedTemplate(const VARIANT& packed, TextView expression, std::span<const String> inputNames,
                           ComPtr<IRasterFunctionTemplate>& out) {
  ComPtr<IStream> stream;
  ComPtr<IPropertySet> entry;
  RETURN_IF_FAILED(UncompressBuffer(packed, stream));
  RETURN_IF_FAILED(LoadObject(entry, stream));
  const auto isHash = [&](const char16_t* name, double hash) {
    const Variant stored = PropertyOf(entry, name);
    return stored.vt == VT_R8 && stored.dblVal == hash;
  };
  if (!isHash(expressionHashName, HashExpression(expression)) || !isHash(namesHashName, HashVariableNames(inputNames)))
    return E_FAIL;
  out = ObjectOf<IRasterFunctionTemplate>(PropertyOf(entry, templateName));
  if (!out) return E_FAIL;
  NodeSharing().Share(out.Query<IUnknown>());
  return S_OK;
}

}  // namespace tovi::RasterCalculator
