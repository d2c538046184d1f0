/*
 * Finds raster functions and their arguments by the names a user types, and words the errors for
 * names that do not match. FindFunction creates a function together with its arguments;
 * RequireFunction is for callers that cannot go on without one, and throws with the best
 * suggestion it can find. For that it searches AllFunctions, which in turn tries the known classes
 * with FindFunction. Row and NoSuchArgument both work on the arguments that Rows returns, and
 * AddParameters extends these.
 */
#include "platform/toolkit/texts/NamedFunctions.h"

#include "platform/runtime/Similar.h"
#include "platform/toolkit/arguments/IdleArguments.h"
#include "platform/toolkit/arguments/TypedArguments.h"
#include "platform/toolkit/texts/UserErrors.h"

namespace tovi::texts {

constexpr TextView classPrefix = u"toviDataSourcesRaster.", classEnding = u"Function";

// Tries the class name as a ProgID of the library first, such as
// toviDataSourcesRaster.SlopeFunction; other names go to CreateNamed.
template <class I>
static ComPtr<I> CreateClass(const String& className) {
  GUID clsid;
  const bool isOfLibrary = Succeeded(CLSIDFromProgID(String(classPrefix) + className, &clsid));
  return isOfLibrary ? Create<I>(clsid) : CreateNamed<I>(className);
}

// The main name comes first. An alias or JSON name that repeats an earlier name is left out.
std::vector<String> NamesOf(const ArgumentRow& row) {
  std::vector<String> names;
  for (const char16_t* name : {row.name, row.alias, row.jsonName})
    if (name && std::ranges::find(names, name) == names.end()) names.emplace_back(name);
  return names;
}

std::string NamedFunction::Help() const {
  const auto basic = function.Query<BasicFunction>();
  if (basic && basic->About().help) return ToUtf8(basic->About().help);
  return ToUtf8(CallGetter(function, &IRasterFunction::get_Description));
}

// m_rows is empty until AddParameters fills it; until then, the rows declared for the function
// apply.
std::span<const ArgumentRow> NamedFunction::OwnRows() const {
  return m_rows.empty() ? declaredRows(function, *arguments) : m_rows;
}

// The pointers refer to rows stored elsewhere, so those into m_rows dangle once AddParameters
// replaces it.
std::vector<const ArgumentRow*> NamedFunction::Rows() const {
  std::vector<const ArgumentRow*> rows;
  int rasters = 0;  // a list counts as two
  for (const ArgumentRow& row : OwnRows()) {
    rows.push_back(&row);
    rasters += row.kind == ArgumentKind::Raster ? 1 : row.kind == ArgumentKind::Rasters ? 2 : 0;
  }
  // The slice rules need more than one raster: a single Raster argument adds none of them, but two
  // such arguments, or one list, add them all.
  for (const ArgumentRow& rule : sliceRules)
    if (rasters > 1) rows.push_back(&rule);
  return rows;
}

void NamedFunction::AddParameters() {
  std::vector<ArgumentRow> declared;
  ThrowIfFailed(arguments->AddDeclaredRows(declared));
  // OwnRows may be a view of m_rows, so the joined rows are built in a separate vector before
  // m_rows is replaced.
  const std::span<const ArgumentRow> ownRows = OwnRows();
  std::vector<ArgumentRow> rows(ownRows.begin(), ownRows.end());
  rows.insert(rows.end(), declared.begin(), declared.end());
  m_rows = std::move(rows);
}

const ArgumentRow* NamedFunction::Row(TextView argument) const {
  // Main names get a pass of their own, so a row called X wins over an earlier row that has X only
  // as an alias.
  const std::vector<const ArgumentRow*> rows = Rows();
  for (const ArgumentRow* row : rows)
    if (EqualNoCase(row->name, argument)) return row;
  for (const ArgumentRow* row : rows)
    for (const String& other : NamesOf(*row))
      if (EqualNoCase(other, argument)) return row;
  return nullptr;
}

std::string NamedFunction::NoSuchArgument(TextView argument) const {
  std::vector<String> names;
  std::vector<std::string> known;
  // Aliases can be suggested, too, but the list at the end of the message has only the main names.
  for (const ArgumentRow* row : Rows()) {
    std::ranges::copy(NamesOf(*row), std::back_inserter(names));
    known.push_back(ToUtf8(row->name));
  }
  const String meant = MostSimilar(argument, names);
  return name + " has no argument " + ToUtf8(argument) + ". " +
         (meant.empty() ? "" : "Did you mean " + ToUtf8(meant) + "? ") + "It has " + JoinNames(known) + ".";
}

std::optional<NamedFunction> FindFunction(const std::string& name) {
  // The name with the ending goes first: Slope is tried as SlopeFunction, then as Slope. The
  // result keeps the name that was asked for, without the added ending.
  for (const String& className : {FromUtf8(name) + String(classEnding), FromUtf8(name)}) {
    const auto function = CreateClass<IRasterFunction>(className);
    if (!function) continue;
    return NamedFunction(name, function, NewArgumentsOf(className).Query<BasicFunctionArguments>());
  }
  return std::nullopt;
}

// Common tasks for which there is no function: a part of their name in other programs, and the tool that does them.
constexpr struct {
  // It may match anywhere in the wanted name, ignoring case, and the first matching row wins. A
  // longer text must therefore stand before one that it contains: FillNoData would otherwise match
  // "fill".
  const char16_t* name;
  const char* tool;
} tasksOfOtherTools[] = {
    {u"distance", "gdal_proximity.py"},
    {u"proximity", "gdal_proximity.py"},
    {u"buffer", "gdal_proximity.py"},
    {u"viewshed", "gdal_viewshed"},
    {u"contourline", "gdal_contour"},
    {u"isoline", "gdal_contour"},
    {u"polygonize", "gdal_polygonize.py"},
    {u"topolygon", "gdal_polygonize.py"},
    {u"valuestopoint", "gdallocationinfo"},
    {u"extractvalues", "gdallocationinfo"},
    {u"pointsampling", "gdallocationinfo"},
    {u"zonal", "numpy"},
    {u"tabulatearea", "numpy"},
    {u"kmeans", "scipy"},
    {u"k-means", "scipy"},
    {u"cluster", "scipy"},
    {u"fillnodata", "Statistics with FillNoDataOnly=true"},
    {u"fill", "GRASS"},
    {u"sink", "GRASS"},
    {u"depression", "GRASS"},
    {u"watershed", "GRASS"},
    {u"basin", "GRASS"},
    {u"accumulation", "GRASS"},
};

NamedFunction RequireFunction(const std::string& name) {
  if (const std::optional<NamedFunction> found = FindFunction(name)) return *found;
  if (name.find_first_of("./") != std::string::npos) ThrowError(name + ": There is no such file.");
  const String wantedName = FromUtf8(name);
  for (const auto& task : tasksOfOtherTools)
    if (FindNoCase(wantedName, task.name) >= 0)
      ThrowError("There is no function " + name + ", but " + task.tool + " does it: docs/jobs.md has the command.");
  constexpr std::size_t shortestWithEnding = 6;  // "Reclassify" stands for "Reclassifies", too
  // Names of up to 6 characters stay whole, and longer ones lose their last: Reclassify becomes
  // Reclassif, which is also part of Reclassifies.
  const String stem =
      wantedName.substr(0, std::max(wantedName.size() - 1, std::min(wantedName.size(), shortestWithEnding)));
  // The name may also be a word of a function's description, or a choice of an argument.
  std::vector<String> names;
  std::vector<std::string> meant, choices;
  for (const NamedFunction& each : AllFunctions()) {
    names.push_back(FromUtf8(each.name));
    if (FindNoCase(FromUtf8(each.Summary()), stem) >= 0) meant.push_back(each.name);
    for (const ArgumentRow* row : each.Rows())
      for (const Choice& choice : row->choices)
        if (EqualNoCase(choice.name, wantedName))
          choices.push_back(each.name + " " + ToUtf8(row->name) + "=" + ToUtf8(choice.name));
  }
  // A name with another first letter is a worse suggestion than a match in a description.
  if (const String similar = MostSimilar(wantedName, names);
      !similar.empty() && (meant.empty() || EqualNoCase(similar.substr(0, 1), wantedName.substr(0, 1))))
    meant = {ToUtf8(similar)};
  // A single exact match with a choice replaces the other suggestions; several would be ambiguous,
  // so they are ignored.
  if (choices.size() == 1) meant = choices;
  ThrowError("There is no function " + name + ". " +
             (meant.empty() ? "render --list names them all." : "Did you mean " + JoinNames(meant) + "?"));
}

// Not all functions are registered in the category of functions, so this tries the classes themselves.
std::vector<NamedFunction> AllFunctions() {
  std::vector<NamedFunction> functions;
  const auto add = [&](TextView className) {
    if (!className.ends_with(classEnding)) return;
    className.remove_suffix(classEnding.size());
    // FindFunction adds the ending again, so the functions are named without it. Classes that
    // cannot be created are left out.
    if (const auto function = FindFunction(ToUtf8(className))) functions.push_back(*function);
  };
  for (const GUID& clsid : ClassesOfCategory(CATID_Programmable)) {
    BString progId;
    ProgIDFromCLSID(clsid, &progId);
    if (progId.Text().starts_with(classPrefix)) add(progId.Text().substr(classPrefix.size()));
  }
  for (const TextView name : LayerClassNames()) add(name);
  std::ranges::sort(functions, {}, &NamedFunction::name);
  return functions;
}

}  // namespace tovi::texts
