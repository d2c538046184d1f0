// A chain of functions is a graph: a dataset, a dataset's name or a template holds a function and its arguments, the
// arguments hold values, and a value may be such a holder again, or a list of them. One walker serves all searches.
#pragma once

#include "platform/pelmora/arguments/FunctionInterfaces.h"

namespace tovi {

struct IRasterFunctionVariable;

// What is done with each object of a chain. S_OK and S_FALSE go on, a failure ends the walk and is its result.
struct ForeachOperator {
  // Before the objects below it; S_FALSE leaves them out.
  std::function<HRESULT(IUnknown*)> beforeOperate = {};
  // After them.
  std::function<HRESULT(IUnknown*)> operate = {};
};

// The root and everything below it, depth first. Nothing is opened. An object that stands in several places is shown
// for each of them; what is below it, once.
HRESULT ForeachDatasetName(IUnknown* root, const ForeachOperator& visitor);

// The objects among the values of arguments, of a property set or of a list, in order; none for anything else.
std::vector<ComPtr<IUnknown>> GetObjects(IUnknown* holder);

// Appends every variable below the object, the outermost first, each once. A template without a function is a variable
// too: its name says which template belongs there.
HRESULT QueryVariables(IUnknown* object, IArray* variables);
ComPtr<IRasterFunctionVariable> MakeVariable(TextView name, bool isDataset = false);

// The chain behind a function dataset, its name object, one of its rasters, or a template.
struct FunctionParts {
  ComPtr<IRasterFunction> function;
  ComPtr<IUnknown> arguments;
  ComPtr<IPropertySet> properties;
};
bool GetFunctionParts(IUnknown* object, FunctionParts& out);            // false and all null for anything else
HRESULT OpenFunction(const FunctionParts& parts, ComPtr<Raster>& out);  // the full raster of a new function dataset

// Functions of a chain, and arguments objects of a class. The outermost comes first; nothing found is an empty array.
HRESULT FindMemberFunctionsByCLSID(IUnknown* root, const GUID& clsid, IArray** out);
HRESULT FindMemberFunctionsByName(IUnknown* root, const char16_t* name, IArray** out);
HRESULT FindMemberFunctionsArgumentsByCLSID(IUnknown* root, const GUID& clsid, IArray** out);

}  // namespace tovi
