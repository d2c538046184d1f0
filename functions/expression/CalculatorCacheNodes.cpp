/*
 * Finds the parts of a function tree that are used more than once, and puts cache nodes in front
 * of functions. Collect walks the tree and gathers shared templates and the names of shared
 * variables, which WriteVariableNames stores in a function's description and ReadVariableNames
 * gets back. MakeCacheNode builds a buffered function around a node, and WrapInCacheNode does so
 * in place. The tracker gives cache nodes a common tag as their name.
 */
#include "functions/expression/CalculatorCacheNodes.h"

#include <algorithm>
#include <map>

#include "dataset/BufferedRasterFunctionArguments.h"
#include "platform/pelmora/arguments/Chain.h"
#include "platform/pelmora/arguments/FunctionDataset.h"
#include "platform/runtime/Guid.h"

namespace tovi::RasterCalculator {
namespace {

constexpr TextView namesMark = u"RCRVN:= ";

// The description has to equal the mark entirely; containing it is not enough.
bool IsCacheMeMarked(const ComPtr<IRasterFunctionVariable>& variable) {
  BString description;
  return variable && Succeeded(variable->get_Description(&description)) && description.Text() == cacheMeMark;
}

// Recognizes the function by its class and not by its name, because Track changes the name.
bool IsCacheNode(IUnknown* object) {
  FunctionParts parts;
  GUID clsid;
  const auto function = GetFunctionParts(object, parts) ? parts.function.Query<IPersistStream>() : nullptr;
  return function && Succeeded(function->GetClassID(&clsid)) && clsid == CLSID_BufferedRasterFunction;
}

template <class Holder>
bool PutParts(const ComPtr<Holder>& holder, const FunctionParts& parts) {
  if (!holder) return false;
  holder->putref_Function(parts.function);
  holder->putref_Arguments(parts.arguments);
  holder->putref_Properties(parts.properties);
  return true;
}

// Templates take the parts by put_ methods, datasets and their names by putref_ methods. True
// means that the object has one of the three interfaces; the results of the setters are not part
// of it.
bool SetFunctionParts(IUnknown* object, const FunctionParts& parts) {
  if (const auto holder = Query<IRasterFunctionTemplate>(object)) {
    holder->put_Function(parts.function);
    holder->put_Arguments(parts.arguments);
    holder->put_Properties(parts.properties);
    return true;
  }
  return PutParts(Query<IFunctionRasterDataset>(object), parts) ||
         PutParts(Query<IFunctionRasterDatasetName>(object), parts);
}

}  // namespace

void CalcCacheNodeInsertor::Collect(IUnknown* root) {
  std::map<ComPtr<IUnknown>, ComPtr<IUnknown>> parents;  // the template where an object was first met
  std::vector<ComPtr<IUnknown>> open;                    // templates that are being walked, the innermost last
  // An object counts as shared if it is met under a second template. If A is used by B and then by
  // C, B is recorded first and C differs from it. Two uses within B count only for a marked
  // object. The root has no parent and is never counted.
  const auto isMetAgain = [&](const ComPtr<IUnknown>& object, bool isMarked) {
    if (open.empty()) return false;
    const auto [known, isNew] = parents.emplace(object, open.back());
    return !isNew && (isMarked || known->second != open.back());
  };
  const auto collect = [&](const ComPtr<IUnknown>& node) {
    if (std::ranges::find(m_templates, node) == m_templates.end()) m_templates.push_back(node);
  };
  const auto enter = [&](IUnknown* object) {
    if (!Query<IRasterFunctionTemplate>(object)) return S_OK;
    // COM guarantees that an object returns the same IUnknown pointer each time, so these pointers
    // can be compared and used as keys.
    const auto node = Query<IUnknown>(object);
    // Must come before the push, while the innermost open template is still the parent of this
    // one.
    if (isMetAgain(node, false)) collect(node);
    open.push_back(node);
    return S_OK;
  };
  const auto leave = [&](IUnknown* object) {
    const auto variable = Query<IRasterFunctionVariable>(object);
    const bool isMarked = IsCacheMeMarked(variable);
    if (Query<IRasterFunctionTemplate>(object)) {
      if (isMarked) collect(Query<IUnknown>(object));
      // Balances the push in `enter`. Both depend on the same query, so the stack returns to the
      // parent's level after each template.
      open.pop_back();
    } else if (variable && isMetAgain(Query<IUnknown>(object), isMarked)) {
      BString name;
      variable->get_Name(&name);
      m_names.emplace(name.Text());
    }
    return S_OK;
  };
  ForeachDatasetName(root, {.beforeOperate = enter, .operate = leave});
}

void CalcCacheNodeInsertor::WriteVariableNames(IRasterFunction& function) const {
  BString description;
  function.get_Description(&description);
  String list;
  for (const String& name : m_names) list.append(list.empty() ? u"" : u",").append(name);
  String text(description.Text());
  // The list goes last because the reader takes everything after the mark as names. The names a
  // and b after the description "x" give "x RCRVN:= a,b". Names must not contain commas, and a
  // description should get only one list.
  text.append(text.empty() ? u"" : u" ").append(namesMark).append(list);
  function.put_Description(text.c_str());
}

bool ReadVariableNames(IRasterFunction& function, std::set<String>& out) {
  BString description;
  function.get_Description(&description);
  const std::size_t mark = description.Text().find(namesMark);
  if (mark == TextView::npos) return false;
  // Adds to `out` without clearing it, so names from several functions can be gathered in one set.
  for (const String& name : Split(description.Text().substr(mark + namesMark.size()), u",")) out.insert(name);
  return true;
}

HRESULT CalcCacheNodeTracker::TagCacheNodes(IRasterFunctionTemplate* algebra) {
  ComPtr<IUnknown> arguments;
  if (algebra) algebra->get_Arguments(&arguments);
  if (!arguments) return E_INVALIDARG;
  // A new GUID for each call keeps the tags of different calls apart.
  m_tag = u"_cache_" + StringFromGUID(CreateGuid());
  // The root is a cache node too.
  return ForeachDatasetName(Query<IUnknown>(algebra), {.operate = [&](IUnknown* object) {
                              FunctionParts parts;
                              if (IsCacheNode(object) && GetFunctionParts(object, parts)) Track(parts);
                              return S_OK;
                            }});
}

HRESULT CalcCacheNodeTracker::Track(const FunctionParts& node) const {
  const auto arguments = node.arguments.Query<IRasterFunctionArguments>();
  if (!node.function || !arguments) return E_INVALIDARG;
  RETURN_IF_FAILED(arguments->PutValue(u"KeepsBlocks", Variant(false)));
  // Replaces any earlier name, also the one that MakeCacheNode has just given.
  return node.function->put_Name(m_tag.c_str());
}

HRESULT WrapInCacheNode(IUnknown* node) {
  FunctionParts parts;
  if (!GetFunctionParts(node, parts) || IsCacheNode(node)) return S_FALSE;
  // The parts move to a new template, and `node` itself becomes the cache. Whoever refers to
  // `node` then gets the cache without being changed, and the cache does not become its own input.
  const auto inner = Create<IRasterFunctionTemplate>(CLSID_RasterFunctionTemplate);
  if (!inner) return REGDB_E_CLASSNOTREG;
  SetFunctionParts(inner, parts);
  return MakeCacheNode(inner, node);
}

HRESULT MakeCacheNode(IUnknown* node, IUnknown* holder, CalcCacheNodeTracker* tracker) {
  if (!node || Query<IScalar>(node)) return E_INVALIDARG;
  // Prevents a cache of a cache. The holder is left as it was.
  if (IsCacheNode(node)) return S_FALSE;
  const auto function = Create<IRasterFunction>(CLSID_BufferedRasterFunction);
  const auto arguments = Create<IRasterFunctionArguments>(CLSID_BufferedRasterFunctionArguments);
  if (!function || !arguments) return REGDB_E_CLASSNOTREG;
  function->put_Name(u"_Cache");
  if (FunctionParts behind; GetFunctionParts(node, behind) && behind.function) {
    BString description;  // says what is computed, so it serves for both
    behind.function->get_Description(&description);
    function->put_Description(description.Get());
  }
  arguments->PutValue(u"Raster", Variant(node));
  const FunctionParts parts{function, arguments.Query<IUnknown>(), MakePropertySet()};
  // Uses the tag that the tracker has at this moment, so nodes made after TagCacheNodes share the
  // tag of those it found.
  if (tracker) tracker->Track(parts);
  return SetFunctionParts(holder, parts) ? S_OK : S_FALSE;
}

}  // namespace tovi::RasterCalculator
