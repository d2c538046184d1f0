/*
 * Turns a class name or identifier and a list of named values into the raster of a new function
 * dataset. The NamedArgument constructors first wrap rasters, as copies, in Variants.
 * ApplyFunction then creates the function and its arguments object, stores the values, checks
 * their names, and opens the result. The order matters, because the check may ask the filled
 * arguments object for more rows.
 */
#include "platform/toolkit/arguments/FunctionCall.h"

#include "platform/runtime/ErrorInfo.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/arguments/IdleArguments.h"
#include "platform/toolkit/arguments/TypedArguments.h"

namespace tovi {

// A copy, so that later changes to the caller's view do not affect the chain.
static Variant ValueOf(const ComPtr<Raster>& raster) {
  // A null raster becomes an empty Variant, which ApplyFunction does not store, so an optional
  // input can be passed on unchecked.
  return raster ? Variant(static_cast<IRaster*>(raster->Copy())) : Variant();
}

static std::vector<ComPtr<Raster>> RastersOf(const std::vector<Input>& inputs) {
  return ListOf(inputs, &Input::raster);
}

static String ClassNameOf(const std::variant<const char16_t*, GUID>& function) {
  if (const auto* name = std::get_if<const char16_t*>(&function)) return String(View(*name));
  BString progId;
  ProgIDFromCLSID(std::get<GUID>(function), &progId);
  const TextView text = progId.Text();
  // Keeps what follows the first dot: "Library.SlopeFunction" gives "SlopeFunction". Without a
  // dot, npos + 1 wraps to 0 and the whole text is kept.
  return String(text.substr(text.find(u'.') + 1));
}

// Reports unknown names. Arguments accept values with any name from hosts, so a misspelt one would be ignored.
static HRESULT CheckNames(const FunctionCall& call, TextView className, IRasterFunction* function,
                          BasicFunctionArguments& arguments) {
  // Rows that depend on other arguments, like those of a Python class. Slow to get, so only if a name is unknown.
  std::vector<ArgumentRow> dependentRows;
  // Captures `dependentRows` by reference, so the second search below also sees the rows that are
  // added after the first one.
  const auto isUnknown = [&](const NamedArgument& argument) {
    const auto isMissingIn = [&](std::span<const ArgumentRow> rows) {
      return std::ranges::none_of(rows, [&](const ArgumentRow& row) { return TextView(row.name) == argument.name; });
    };
    return isMissingIn(declaredRows(function, arguments)) && isMissingIn(sliceRules) && isMissingIn(dependentRows);
  };
  if (std::ranges::any_of(call.values, isUnknown)) RETURN_IF_FAILED(arguments.AddDeclaredRows(dependentRows));
  const auto wrong = std::ranges::find_if(call.values, isUnknown);
  if (wrong == call.values.end()) return S_OK;
  return ChainError(E_INVALIDARG, {}, {}, FormatString(u"%s has no argument %s.", className, wrong->name));
}

NamedArgument::NamedArgument(const char16_t* argument, const ComPtr<Raster>& raster)
    : name(argument), value(ValueOf(raster)) {}

NamedArgument::NamedArgument(const char16_t* argument, const std::vector<ComPtr<Raster>>& rasters) : name(argument) {
  const ComPtr<IArray> list = MakeObjectArray();
  for (const ComPtr<Raster>& raster : rasters) list->Add(ObjectOf<IUnknown>(ValueOf(raster)));
  value = Variant(list);
}

NamedArgument::NamedArgument(const char16_t* argument, const std::vector<Input>& inputs)
    : NamedArgument(argument, RastersOf(inputs)) {}

ComPtr<IRasterFunctionArguments> NewArgumentsOf(TextView functionClass) {
  ComPtr<IUnknown> made;
  // "SlopeFunction" leads to "SlopeFunctionArguments". Whether that worked is decided by the query
  // for the interface, not by the result of this call.
  CreateByTypeName(String(functionClass) + u"Arguments", made);
  const auto arguments = made.Query<IRasterFunctionArguments>();
  return arguments ? arguments : CreateNamed<IRasterFunctionArguments>(u"RasterFunctionArguments");
}

HRESULT ApplyFunction(const FunctionCall& call, ComPtr<Raster>& out) {
  const String className = ClassNameOf(call.function);
  const auto function = CreateNamed<IRasterFunction>(className);
  const auto arguments = NewArgumentsOf(className);
  if (!function || !arguments) return REGDB_E_CLASSNOTREG;

  // Null for functions from outside this library, which are then neither marked nor checked for
  // unknown names.
  const auto libraryFunction = function.Query<ILibraryFunction>();
  if (libraryFunction) libraryFunction->MarkAsInnerFunction();
  // Empty values are not stored, but CheckNames still tests their names.
  for (const auto& [name, value] : call.values)
    if (!IsEmpty(value)) RETURN_IF_FAILED(arguments->PutValue(name, value));
  if (libraryFunction)
    RETURN_IF_FAILED(CheckNames(call, className, function, *arguments.Query<BasicFunctionArguments>()));
  // Must precede OpenFunction, since the request applies to the next Bind. With rstUnknown the
  // function keeps its own choice.
  if (call.pixelType != rstUnknown) RETURN_IF_FAILED(function->put_PixelType(call.pixelType));
  return OpenFunction({function, arguments, /*properties=*/{}}, out);
}

}  // namespace tovi
