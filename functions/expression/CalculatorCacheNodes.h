// What an expression uses several times is computed once for each block: a buffered function stands in front of it, the
// cache node. It keeps nothing for the next block.
#pragma once

#include <set>

#include "platform/pelmora/arguments/Chain.h"
#include "platform/pelmora/arguments/Template.h"
#include "platform/pelmora/binding/RasterFunction.h"

namespace tovi::RasterCalculator {

// The description of an input or a node that stands several times in one operation.
inline constexpr const char16_t* cacheMeMark = u"[CacheMe]";

// Finds what a template reads from several places.
class CalcCacheNodeInsertor {
 public:
  void Collect(IUnknown* root);

  const std::vector<ComPtr<IUnknown>>& Templates() const { return m_templates; }
  const std::set<String>& VariableNames() const { return m_names; }
  // Appends the names to a function's description, where ReadVariableNames finds them.
  void WriteVariableNames(IRasterFunction& function) const;

 private:
  std::vector<ComPtr<IUnknown>> m_templates;
  std::set<String> m_names;
};

// The cache nodes of one Bind. Their functions bear a name that no other Bind's have.
class CalcCacheNodeTracker {
 public:
  // Chooses a new name, for the cache nodes that the template reads and those that follow.
  HRESULT TagCacheNodes(IRasterFunctionTemplate* algebra);
  HRESULT Track(const FunctionParts& node) const;

 private:
  String m_tag;
};

// False when the description has none, not even an empty list.
bool ReadVariableNames(IRasterFunction& function, std::set<String>& out);

// Puts a cache node in front of a template. The object itself becomes the cache node, and what it was goes behind it,
// so that all who refer to it read the cache. S_FALSE for what is no template or has a cache already.
HRESULT WrapInCacheNode(IUnknown* node);
// Makes a template, a dataset or a dataset's name a cache node over another object.
HRESULT MakeCacheNode(IUnknown* node, IUnknown* holder, CalcCacheNodeTracker* tracker = nullptr);

}  // namespace tovi::RasterCalculator
