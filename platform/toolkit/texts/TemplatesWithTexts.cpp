/*
 * Loads templates, finds out which arguments their variables stand for, reads the users' texts by
 * the declarations of these arguments, and binds the result to a dataset. BindTemplate runs these
 * steps in order: LoadTemplate, ValuesOfVariables, Bind. Most questions about a chain are answered
 * by one walk, ArgumentValuesIn, which lists every stored argument value with its declaration. A
 * separate pass over the JSON only produces warnings about members that have no effect. The
 * library's error state is shared by all steps, so it is read or cleared at fixed points.
 */
#include "platform/toolkit/texts/TemplatesWithTexts.h"

#include "platform/host/documents/JsonConverter.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/runtime/ShellText.h"
#include "platform/toolkit/arguments/Chain.h"
#include "platform/toolkit/arguments/FunctionDataset.h"
#include "platform/toolkit/texts/NamedFunctions.h"
#include "platform/toolkit/texts/UserErrors.h"

namespace tovi::texts {
namespace {

// A value in the arguments of one function of a chain.
struct ArgumentValue {
  ComPtr<BasicFunctionArguments> arguments;
  const ArgumentRow* row;
  String name;  // the one of the row's names under which the value is stored
  Variant value;

  // Null also for a nested template, although it has the interface of a variable.
  ComPtr<IRasterFunctionVariable> Variable() const {
    return ObjectOf<IRasterFunctionTemplate>(value) ? nullptr : ObjectOf<IRasterFunctionVariable>(value);
  }
};

// Visits the objects of the chain and asks each one that is a set of arguments for every declared
// name, aliases included. An argument without a stored value yields no entry, and one that answers
// to several names yields one entry for each. The entries hold the arguments object itself, so a
// caller can change the chain through them, as LoadColormapFiles does.
std::vector<ArgumentValue> ArgumentValuesIn(IUnknown* chain) {
  std::vector<ArgumentValue> values;
  const auto collect = [&](IUnknown* object) {
    const auto arguments = Query<BasicFunctionArguments>(object);
    if (!arguments) return S_OK;
    for (const ArgumentRow& row : arguments->About().rows)
      for (const String& name : NamesOf(row))
        if (Variant value; arguments->GetValue(name.c_str(), &value) == S_OK)
          values.push_back({arguments, &row, name, value});
    return S_OK;
  };
  ThrowIfFailed(ForeachDatasetName(chain, {.operate = collect}));  // visits all objects, not only names
  return values;
}

// ---- variables

std::vector<String> NamesOfVariable(IRasterFunctionVariable& variable) {
  // The aliases come first and the own name last. Callers use each name as a key of its own, so
  // the order does not matter to them.
  const BString name = CallGetter(&variable, &IRasterFunctionVariable::get_Name);
  const ComPtr<IStringArray> aliases = CallGetter(&variable, &IRasterFunctionVariable::get_Aliases);
  std::vector<String> names = ElementsOf(aliases);
  names.emplace_back(name.Text());
  return names;
}

// A variable has one value, which must suit every argument that it stands for.
Variant ValueOfVariable(const Assignment& assignment, const std::vector<const ArgumentRow*>& rows) {
  // Without an argument there is no declaration to read the text by, so its type is guessed from
  // the text alone.
  if (rows.empty()) return GuessValue(assignment.text);
  // If the text means 1 for the first argument and 3 for another, perhaps because it names a
  // choice in both, no single value suits both, and this throws. If the first argument reads "7"
  // as text and the second as the number 7, the number wins. Results that are not numeric are not
  // compared.
  Variant value = ValueFor(*rows.front(), assignment.name, assignment.text);
  for (const ArgumentRow* row : std::span(rows).subspan(1)) {
    const Variant other = ValueFor(*row, assignment.name, assignment.text);
    if (!IsNumeric(other)) continue;
    if (IsNumeric(value) && To<double>(value) != To<double>(other))
      ThrowError(assignment.name + ": " + assignment.text + " is another number for " + ToUtf8(rows.front()->name) +
                 " than for " + ToUtf8(row->name) + ". Write the number, or use two variables.");
    value = other;
  }
  return value;
}

// ---- what the library ignores in a template's JSON

// In the short form of JSON, names are case-sensitive.
enum class Form { Short, Full };
// Row ignores letter case, so "zfactor" finds the argument ZFactor. That is enough in the full
// form; in the short form the exact spelling must also be among the argument's names, or the
// member counts as ignored.
bool IsReadFromJson(const NamedFunction& function, const String& member, Form form) {
  // Members that some functions read in addition to their arguments.
  static const std::set<String> additional = {u"MatchVariable", u"UnionDimension", u"IsSimpleRATOnlyInit",
                                              u"Values",        u"ClassNames",     u"RGBAColors",
                                              u"SeedPoints",    u"$$RasterValue"};
  if (additional.contains(member)) return true;
  const ArgumentRow* row = function.Row(member);
  return row && (form == Form::Full || std::ranges::count(NamesOf(*row), member) > 0);
}

void WarnOfIgnoredIn(const VARIANT& json);

// Compares the members with the function's declared arguments. A function with a PythonModule gets
// more arguments from its class, so its members are first loaded into the new arguments object,
// from which AddParameters can learn the class. If the function is unknown or was reset, its
// members are not judged, but the values in them still are.
void WarnOfIgnoredArguments(const std::string& functionName, IJSONObject* members, Form form) {
  std::optional<NamedFunction> function = FindFunction(functionName);  // none if it is the name of another template
  if (function && function->Row(u"PythonModule")) {
    const bool isRead = Succeeded(function->arguments->FromJSON(members, /*mapper=*/nullptr));
    if (isRead && !function->arguments->Get<String>(u"PythonModule").empty()) function->AddParameters();
    else function.reset();  // its class is unknown or may not run, so any member may be a parameter
  }
  for (const auto& [name, value] : MembersOf(members)) {
    // A value may itself be a function or a list of functions, so the check descends before it
    // judges the member's name.
    WarnOfIgnoredIn(value);
    if (function && name != u"type" && !IsReadFromJson(*function, name, form)) Warn(function->NoSuchArgument(name));
  }
}

// Warns about unknown members beside the function's name.
void WarnOfUnknownMembers(IJSONObject& shortForm) {
  // The comparison is case-sensitive, so both spellings of the texts are listed. A member such as
  // ZFactor directly beside rasterFunction is not in the list and gets the warning.
  static const std::set<String> known = {
      u"rasterFunction", u"rasterFunctionArguments", u"variableName", u"outputPixelType", u"functionType", u"type",
      // texts for people, in either spelling
      u"tag", u"group", u"definition", u"name", u"description", u"help", u"thumbnail", u"thumbnailEx", u"aliases",
      u"properties", u"Tag", u"Group", u"Definition", u"Name", u"Description", u"Help"};
  for (const JSONMember& member : MembersOf(&shortForm))
    if (!known.contains(member.name))
      Warn("A template has no member " + ToUtf8(member.name) + ". Arguments of its function belong in " +
           "rasterFunctionArguments, and the pixel type in outputPixelType.");
}

// The short form names the function, the full form the class of its arguments.
void WarnOfIgnoredIn(const VARIANT& json) {
  // Descends into lists first, so that a function within an array of rasters is checked like one
  // that stands alone.
  for (const Variant& element : ElementsOf(ObjectOf<IJSONArray>(json).Get())) WarnOfIgnoredIn(element);
  const auto object = ObjectOf<IJSONObject>(json);
  String name, type;
  ComPtr<IJSONObject> members, function;
  if (TryGet(object.Get(), u"rasterFunction", name)) {
    WarnOfUnknownMembers(*object.Get());
    if (TryGet(object.Get(), u"rasterFunctionArguments", members))
      WarnOfIgnoredArguments(ToUtf8(name), members, Form::Short);
    return;
  }
  // The type "SlopeFunction" is cut at the last "Function" and gives "Slope", the name that
  // FindFunction expects. A type without that word stays whole, because rfind then returns npos.
  if (TryGet(object.Get(), u"function", function) && TryGet(function.Get(), u"type", type) &&
      TryGet(object.Get(), u"arguments", members))
    WarnOfIgnoredArguments(ToUtf8(type.substr(0, type.rfind(u"Function"))), members, Form::Full);
}

// ---- colours

void LoadColormapFiles(IUnknown* chain) {
  // Stores the loaded colours in the chain's own arguments, so this must happen before the chain
  // is bound. A Colormap that is already there takes precedence over the file, and a ColormapFile
  // that does not come down to a text is passed over.
  for (const ArgumentValue& argument : ArgumentValuesIn(chain)) {
    const Variant path = Dereference(argument.value);
    if (argument.name != u"ColormapFile" || path.vt != VT_BSTR || argument.arguments->Has(u"Colormap")) continue;
    argument.arguments->PutValue(u"Colormap", ColormapOfFile(ToUtf8(argument.name), To<String>(path)));
  }
}

}  // namespace

void WarnOfIgnoredMembers(const std::string& text) {
  const String json = FromFileName(text);
  // The text may be a list of functions or a single one, so it is parsed as an array first and as
  // an object if that fails. The parsed value serves only for warnings and is then dropped.
  const ComPtr<IJSONArrayEx> list = MakeJSONArray();
  WarnOfIgnoredIn(Succeeded(list->Parse(json.c_str())) ? Variant(list) : Variant(ParseJSONObject(json)));
}

ComPtr<IRasterFunctionTemplate> LoadTemplate(const std::string& textOrPath) {
  ComPtr<IRasterFunctionTemplate> chain;
  const String file = FromFileName(textOrPath);
  const bool isFile = FileExists(file);
  // On failure, the most helpful message is looked for: no error text means that this is no
  // template at all, and a file that opens as a raster gets a hint how to name a function.
  if (const HRESULT result = LoadRasterFunction(file, chain); Failed(result)) {
    if (ErrorText().empty())
      ThrowError((textOrPath.empty() ? "An empty text" : textOrPath) + " is no template, and no file that holds one.");
    // Taken before the file is tried as a raster, because that attempt can leave errors of its
    // own.
    const std::string error = LibraryError(result);
    if (!isFile) ThrowError(error);
    ComPtr<BasicRasterDataset> raster;
    if (Failed(OpenRasterDataset(file, raster))) ThrowError(error);
    ThrowError(textOrPath + " is a raster. Write the function first, as in render Slope DEM=" +
               QuoteForShell(textOrPath) + " -o OUT.");
  }
  String text = file;
  // Declared outside the block below, so that the folder still applies while the JSON is checked.
  // That check may need the class of a Python function.
  std::optional<DocumentFolder> folder;  // where Python modules are looked for
  if (isFile) {
    ThrowIfFailed(ReadFile(file, text));
    folder.emplace(FolderOf(FullPath(file)));
  }
  // The chain is complete by now. The document is parsed a second time because the loaded chain
  // does not show which members were ignored.
  WarnOfIgnoredIn(Variant(ParseJSONObject(text)));
  return chain;
}

VariableRows RowsOfVariables(IRasterFunctionTemplate& chain) {
  VariableRows rows;
  // Enters the variables that the template lists, even those that no argument uses. They keep an
  // empty list, so a user can still set them, and ValueOfVariable then guesses the type.
  for (const auto& element : ElementsOf(CallGetter(&chain, &IRasterFunctionTemplate::get_Variables)))
    for (const String& name : NamesOfVariable(*element.Query<IRasterFunctionVariable>())) rows.try_emplace(name);
  for (const ArgumentValue& argument : ArgumentValuesIn(&chain))
    if (const auto variable = argument.Variable())
      for (const String& name : NamesOfVariable(*variable)) rows[name].push_back(argument.row);
  return rows;
}

// Returns the value as users may write it: numbers separated by blanks, other lists and objects in JSON.
static String WrittenValue(const Variant& value, const ArgumentRow& row) {
  constexpr std::size_t longest = 60;
  String text;
  // The declared kind decides here, before the test for objects, so that lists of numbers are
  // written with blanks and not as JSON. They are also not shortened.
  if (row.kind == ArgumentKind::DoubleArray || row.kind == ArgumentKind::LongArray) return Join(NumbersOf(value), u" ");
  if (const auto object = ObjectOf<IUnknown>(value)) {
    Variant json;
    if (Failed(ValueToJSON(value, json)) || Failed(TextOf(ObjectOf<IUnknown>(json), text))) return {};
    return text.size() > longest ? text.substr(0, longest) + u"…" : text;
  }
  // A number that equals one of the argument's choices is written as the name of that choice. This
  // comes before the test for Boolean, so named choices win over true and false.
  for (const Choice& choice : row.choices)
    if (IsNumeric(value) && choice.value == To<double>(value)) return choice.name;
  if (IsNumeric(value) && row.kind == ArgumentKind::Boolean) return To<bool>(value) ? u"true" : u"false";
  return IsNumeric(value) || value.vt == VT_BSTR ? To<String>(value) : String();
}

std::map<String, String, StringLess> DefaultsOfVariables(IRasterFunctionTemplate& chain) {
  std::map<String, String, StringLess> defaults;
  // If a variable stands for several arguments, the first one with a default that is not empty
  // decides the text, because try_emplace keeps what is there. Each alias gets the same text.
  for (const ArgumentValue& argument : ArgumentValuesIn(&chain)) {
    const auto variable = argument.Variable();
    Variant value;
    if (!variable || Failed(variable->get_Value(&value)) || IsEmpty(value)) continue;
    const String text = WrittenValue(value, *argument.row);
    for (const String& name : NamesOfVariable(*variable)) defaults.try_emplace(name, text);
  }
  return defaults;
}

ComPtr<IRasterFunctionArguments> ValuesOfVariables(IRasterFunctionTemplate& chain,
                                                   const std::vector<Assignment>& assignments) {
  const VariableRows variables = RowsOfVariables(chain);
  const auto values = Create<IRasterFunctionArguments>(CLSID_RasterFunctionTemplateArguments);
  std::set<String> given;
  for (const Assignment& assignment : assignments) {
    const String name = FromUtf8(assignment.name);
    const auto found = variables.find(name);
    if (found == variables.end()) {
      const auto known = ListOf(variables, [](const auto& variable) { return ToUtf8(variable.first); });
      ThrowError("The template has no variable " + assignment.name + ". It has " + JoinNames(known) + ".");
    }
    // Remembers the name as the map spells it, so spellings that the map treats as equal count as
    // the same name.
    if (!given.insert(found->first).second) ThrowError(assignment.name + " is given twice.");
    values->PutValue(name.c_str(), ValueOfVariable(assignment, found->second));
    WarnOfIgnoredMembers(assignment.text);
  }
  return values;
}

// The order matters: the pixel type and the colours must be set before MakeFunctionDataset binds
// the function, and the errors are cleared just before it, so that a failure reports only what
// went wrong in binding.
ComPtr<BasicRasterDataset> Bind(IRasterFunction* function, IUnknown* values, IUnknown* chain, rstPixelType type) {
  if (type != rstUnknown) function->put_PixelType(type);  // so that 7 / 2 has a fraction
  LoadColormapFiles(chain);
  ClearErrors();  // attempts to parse a text may have left some
  ComPtr<BasicRasterDataset> dataset;
  ThrowIfFailed(MakeFunctionDataset(function, values, dataset));
  return dataset;
}

static ComPtr<BasicRasterDataset> OpenChain(const std::string& path, const std::vector<Assignment>& values,
                                            rstPixelType type) {
  // A saved chain accepts no values, so the names are collected just to list them in the error.
  const std::vector<std::string> names = ListOf(values, &Assignment::name);
  if (!names.empty())
    ThrowError(path + " keeps the values that it was saved with, and has no arguments: " + JoinNames(names) +
               ". Render the function or the template again to change them.");
  ComPtr<BasicRasterDataset> dataset;
  ThrowIfFailed(OpenRasterDataset(FromFileName(path), dataset));
  // Null if the dataset has no function. A requested type is then not applied.
  const ComPtr<IRasterFunction> function =
      CallGetter(dataset.Query<IFunctionRasterDataset>(), &IFunctionRasterDataset::get_Function);
  if (type != rstUnknown && function &&  // Init binds the function again
      (Failed(function->put_PixelType(type)) || Failed(dataset.Query<IRasterDatasetPrivate>()->Init())))
    ThrowError(LibraryError());
  return dataset;
}

ComPtr<BasicRasterDataset> BindTemplate(const std::string& textOrPath, const std::vector<Assignment>& values,
                                        rstPixelType type) {
  // Tested first, because a saved chain is opened as a dataset and is not loaded as a template.
  if (IsFunctionDatasetFile(FromFileName(textOrPath))) return OpenChain(textOrPath, values, type);
  const ComPtr<IRasterFunctionTemplate> chain = LoadTemplate(textOrPath);
  // The template serves both as the function to bind and as the chain whose colour files are
  // loaded.
  return Bind(chain.Query<IRasterFunction>(), ValuesOfVariables(*chain, values), chain, type);
}

ComPtr<Raster> ExactView(BasicRasterDataset& dataset) {
  const ComPtr<Raster> raster = dataset.FullRaster();
  // Both flags belong to the view of this raster, so they are set after FullRaster has made it.
  raster->view.hasDefaultResampling = raster->view.readsAllMosaicItems = true;
  return raster;
}

}  // namespace tovi::texts
