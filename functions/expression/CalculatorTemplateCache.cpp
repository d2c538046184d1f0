#include "functions/expression/CalculatorTemplateCache.h"

#include <algorithm>

#include "platform/host/gdal/Compression.h"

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

// FNV-1a over the bytes.
double HashExpression(TextView expression) {
  std::uint64_t hash = 0xCBF29CE484222325;
  for (const char16_t c : expression.substr(0, expression.find(u'\0')))
    for (const std::uint32_t byte : {c & 0xFFu, static_cast<std::uint32_t>(c) >> 8})
      hash = (hash ^ byte) * 0x100000001B3;
  return static_cast<double>(hash);
}

// In any order.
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

}  // namespace

HRESULT PackTemplate(IRasterFunctionTemplate& algebra, TextView expression, std::span<const String> inputNames,
                     Variant& out) {
  const ComPtr<IPropertySet> entry = MakePropertySet({{templateName, &algebra},
                                                      {namesHashName, HashVariableNames(inputNames)},
                                                      {expressionHashName, HashExpression(expression)}});
  const ComPtr<IStream> stream = CreateMemoryStream();
  RETURN_IF_FAILED(SaveObject(entry, stream));
  return CompressBuffer(stream, out);
}

}  // namespace tovi::RasterCalculator
