/*
 * Turns type names found in documents into objects, and class names back into the names that
 * documents use. A name is looked up among the layer's own classes first, then among the
 * registered classes of the library, and last as a generic array. Each lookup passes through its
 * own alias table, where the two names of a class differ. The error for an unknown type uses the
 * same lookup to test a suggestion.
 */
#include "platform/host/documents/TypeNames.h"

#include "platform/host/documents/Array.h"
#include "platform/runtime/ErrorInfo.h"

namespace tovi {
namespace {

// `type` is the name in documents, `className` the one under which the class is found.
struct Alias {
  TextView type, className;
};
constexpr Alias libraryAliases[] = {
    {u"TasseledCapFunction", u"KauthThomasFunction"},
    {u"MosaicRastersByBandIndicesFunction", u"MosaicByBandIndicesFunction"},
    {u"MosaicRastersByBandIndicesFunctionArguments", u"MosaicByBandIndicesFunctionArguments"},
    {u"PythonAdapterFunctionArguments", u"PythonAdaptorFunctionArguments"},
    {u"ArrayOfArgument", u"ArgumentArray"},
    {u"ArrayOfRasterInfo", u"RasterInfos"},
};
constexpr Alias layerAliases[] = {{u"Properties", u"PropertySet"}, {u"GeodataXform", u"IdentityTransform"}};

// Also finds classes that cannot be used in documents. Reading an object of such a class fails.
const Class* FindLayerType(TextView type) {
  for (const Alias& alias : layerAliases)
    if (type == alias.type) type = alias.className;
  return FindLayerClass(type);
}

}  // namespace

HRESULT CreateByTypeName(TextView type, ComPtr<IUnknown>& out) {
  out = nullptr;
  if (const Class* row = FindLayerType(type)) {
    // Attach adopts the reference that the new object already has, without adding another one.
    out = ComPtr<IUnknown>::Attach(row->create()->Identity());
    return S_OK;
  }
  GUID clsid;
  // No class name in the table is also a type in it, so at most one replacement happens.
  for (const Alias& alias : libraryAliases)
    if (type == alias.type) type = alias.className;
  if (Succeeded(CLSIDFromProgID(u"toviDataSourcesRaster." + String(type), &clsid))) out = Create<IUnknown>(clsid);
  // Only the fallback for arrays without a class of their own. "ArrayOfArgument" has become
  // "ArgumentArray" by now and no longer qualifies.
  if (!out && type.starts_with(u"ArrayOf")) out = MakeObjectArray();
  return out ? S_OK : REGDB_E_CLASSNOTREG;
}

HRESULT ChainUnknownType(TextView type) {
  // Short forms of templates write "Slope" for "SlopeFunction".
  constexpr TextView arguments = u"Arguments";
  const bool isOfArguments = type.ends_with(arguments);
  // "Slope" gives "SlopeFunction", and "SlopeArguments" gives "SlopeFunctionArguments". The
  // suggestion is shown only if such an object can really be created.
  const String function = String(type.substr(0, type.size() - (isOfArguments ? arguments.size() : 0))) + u"Function";
  const String meant = isOfArguments ? function + String(arguments) : function;
  ComPtr<IUnknown> object;
  return ChainError(REGDB_E_CLASSNOTREG, type, {},
                    String(RasterErrorMessage(REGDB_E_CLASSNOTREG)) +
                        (Succeeded(CreateByTypeName(meant, object)) ? u" Did you mean " + meant + u"?" : String()));
}

TextView DocumentTypeName(TextView className) {
  // Array aliases work only for reading: "RasterInfos" keeps its name here, although
  // "ArrayOfRasterInfo" finds it.
  for (const Alias& alias : libraryAliases)
    if (className == alias.className && !alias.type.starts_with(u"ArrayOf")) return alias.type;
  return className;
}

}  // namespace tovi
