// A chain of functions is a graph: a dataset, a dataset's name or a template holds a function and its arguments. The
// values of arguments may be such holders again, or lists of them. All searches use the same traversal.
#pragma once

#include "platform/toolkit/arguments/FunctionInterfaces.h"

namespace tovi {

struct IRasterFunctionVariable;

// Called for each object of a chain. Failures stop the traversal and are returned; S_OK and S_FALSE continue.
struct ForeachOperator {
  // Called before the objects below it; S_FALSE skips these.
  std::function<HRESULT(IUnknown*)> beforeOperate = {};
  // Called after the objects below it.
  std::function<HRESULT(IUnknown*)> operate = {};
};

// Visits the root and all objects below it, not only names, depth first and without opening anything. An object that is
// used several times is visited each time, but the objects below it only once.
HRESULT ForeachDatasetName(IUnknown* root, const ForeachOperator& visitor);

// Returns the objects among the values of arguments, of a property set or of a list, in order; empty for anything else.
std::vector<ComPtr<IUnknown>> GetObjects(IUnknown* holder);

// Appends every variable below the object, the outermost first, without duplicates. A template without a function is a
// variable, too: its name tells which template belongs there.
HRESULT QueryVariables(IUnknown* object, IArray* variables);
ComPtr<IRasterFunctionVariable> MakeVariable(TextView name, bool isDataset = false);

// The function of a function dataset, of its name object, of one of its rasters, or of a template.
struct FunctionParts {
  ComPtr<IRasterFunction> function;
  ComPtr<IUnknown> arguments;
  ComPtr<IPropertySet> properties;
};
bool GetFunctionParts(IUnknown* object, FunctionParts& out);            // false and all null for anything else
HRESULT OpenFunction(const FunctionParts& parts, ComPtr<Raster>& out);  // the full raster of a new function dataset

// Search a chain for functions, or for arguments objects of a class. The array begins with the outermost result.
HRESULT FindMemberFunctionsByCLSID(IUnknown* root, const GUID& clsid, IArray** out);
HRESULT FindMemberFunctionsByName(IUnknown* root, const char16_t* name, IArray** out);
HRESULT FindMemberFunctionsArgumentsByCLSID(IUnknown* root, const GUID& clsid, IArray** out);

}  // namespace tovi
