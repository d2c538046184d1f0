// The smallest host: binds one raster function to its arguments and writes its output to a file.
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <map>
#include <set>
#include <stdexcept>

#include "platform/host/documents/JsonConverter.h"
#include "platform/pelmora/chains/FunctionDataset.h"
#include "platform/pelmora/function/Arguments.h"
#include "platform/pelmora/function/Template.h"
#include "platform/pelmora/writing/Saving.h"
#include "platform/runtime/ErrorInfo.h"
#include "platform/runtime/Files.h"

using namespace tovi;

namespace {

constexpr char usage[] =
    "render FUNCTION [NAME=VALUE …] -o OUT [--size W H] [--window X Y W H] [--type T] [--threads N]\n"
    "render TEMPLATE [NAME=VALUE …] -o OUT …\n"
    "render CHAIN.zfr -o OUT …\n"
    "render --list [FUNCTION]\n\n"
    "--list shows all functions, or the arguments of one. TEMPLATE is a JSON or XML file of nested functions, and\n"
    "NAME one of its variables. A VALUE that names a file is a raster; else a number, true or false, JSON, or text.\n"
    "The extension of OUT chooses the format; \"zfr\" keeps the chain of functions itself, which renders again\n"
    "later.\n";

struct Settings {
  std::string function, out;
  std::vector<std::pair<std::string, std::string>> arguments;
  std::int32_t width = 0, height = 0;  // 0: the function's own size
  std::int32_t window[4] = {};         // no width: all
  rstPixelType type = rstUnknown;
  std::int32_t threads = GetProcessorCount();
  bool list = false;
};

void Warn(const std::string& message) { std::fprintf(stderr, "render: Warning: %s\n", message.c_str()); }
[[noreturn]] void Complain(const std::string& message) { throw std::runtime_error(message); }

[[noreturn]] void FailWithChain() {
  const std::string text = ToUtf8(ErrorText());
  Complain(text.empty() ? "The operation failed." : text);
}

Settings ParseCommandLine(int count, char** words) {
  Settings settings;
  int next = 1;
  const auto word = [&](const char* option) -> std::string {
    if (next == count) Complain(std::string(option) + " needs more values.\n\n" + usage);
    return words[next++];
  };
  const auto number = [&](const char* option, std::int32_t least) {
    const std::string text = word(option);
    std::int32_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size() || value < least)
      Complain(std::string(option) + ": " + text + " is no number that fits.");
    return value;
  };
  while (next < count) {
    const std::string item = words[next++];
    if (item == "--list") settings.list = true;
    else if (item == "-h" || item == "--help") std::fputs(usage, stdout), std::exit(0);
    else if (item == "-o") settings.out = word("-o");
    else if (item == "--size") settings.width = number("--size", 1), settings.height = number("--size", 1);
    else if (item == "--window")
      for (int i = 0; i < 4; ++i) settings.window[i] = number("--window", i < 2 ? 0 : 1);
    else if (item == "--threads") settings.threads = number("--threads", 1);
    else if (item == "--type") {
      const std::string name = word("--type");
      settings.type = PixelTypeFromName(FromUtf8(name));
      if (settings.type == rstUnknown) Complain("--type: there is no pixel type " + name + ".");
    } else if (const std::size_t equal = item.find('=');
               equal != std::string::npos && equal > 0 && !settings.function.empty())
      settings.arguments.emplace_back(item.substr(0, equal), item.substr(equal + 1));
    else if (settings.function.empty() && item[0] != '-') settings.function = item;
    else Complain("What is " + item + "?\n\n" + usage);
  }
  if (!settings.list && (settings.function.empty() || settings.out.empty())) Complain(usage);
  return settings;
}

// A file, and whatever else GDAL opens, stays a text that the function opens: so a failure names its argument.
Variant ValueOf(const std::string& text) {
  std::error_code ignored;
  if (!std::filesystem::exists(text, ignored)) {
    if (double number = 0; ParseNumber(FromUtf8(text), number)) {
      const auto whole = static_cast<std::int32_t>(std::clamp(number, -2147483648.0, 2147483647.0));
      return whole == number ? Variant(whole) : Variant(number);
    }
    if (text == "true" || text == "false") return Variant(text == "true");
    if (const auto json = ParseJSONObject(FromUtf8(text))) return ValueFromJSON(Variant(json));
    if (const auto json = MakeJSONArray(); Succeeded(json->Parse(FromUtf8(text).c_str())))
      return ValueFromJSON(Variant(json));
  }
  return Variant(FromUtf8(text));
}

GUID FindClass(const std::string& name) {
  GUID clsid;
  for (const char* ending : {"Function", ""})
    if (Succeeded(CLSIDFromProgID(u"toviDataSourcesRaster." + FromUtf8(name + ending), &clsid))) return clsid;
  Complain("There is no function " + name + ". See render --list.");
}

// The arguments class of a function is called like it; functions without one take any named values.
ComPtr<IRasterFunctionArguments> MakeArguments(const GUID& function) {
  BString name;
  ProgIDFromCLSID(function, &name);
  GUID clsid;
  if (Failed(CLSIDFromProgID(String(name.Text()) + u"Arguments", &clsid)))
    CLSIDFromProgID(u"toviDataSourcesRaster.RasterFunctionArguments", &clsid);
  return Create<IRasterFunctionArguments>(clsid);
}

std::span<const ArgumentRow> ArgumentsOf(const GUID& function) {
  return MakeArguments(function).Query<BasicFunctionArguments>()->About().rows;
}

using Names = std::set<String>;

Names ArgumentNames(const GUID& function) {
  Names names;
  const auto rows = ArgumentsOf(function);
  if (rows.size() == 1) names.insert(u"DEM");  // the raster alone, by either name
  for (const ArgumentRow& row : rows)
    for (const char16_t* name : {row.name, row.alias})
      if (name) names.insert(name);
  return names;
}

std::string Unknown(const std::string& complaint, TextView name, const Names& known) {
  std::string list;
  for (const String& each : known) list += (list.empty() ? "" : ", ") + ToUtf8(each);
  return complaint + " " + ToUtf8(name) + ". It has " + (list.empty() ? "none" : list) + ".";
}

// A value for a name that a function or template does not have is a slip of the pen.
void CheckNames(const Settings& settings, const std::string& complaint, const Names& known) {
  for (const auto& argument : settings.arguments) {
    const String name = FromUtf8(argument.first);
    if (std::ranges::none_of(known, [&](const String& each) { return EqualNoCase(each, name); }))
      Complain(Unknown(complaint, name, known));
  }
}

// In a template's JSON, where capitals count, the library passes over such names.
void WarnOfNames(const VARIANT& json) {
  // Read for some functions besides their arguments.
  static const Names others = {u"MatchVariable", u"UnionDimension", u"IsSimpleRATOnlyInit",
                               u"Values",        u"ClassNames",     u"RGBAColors"};
  for (const Variant& element : ElementsOf(ObjectOf<IJSONArray>(json).Get())) WarnOfNames(element);
  const auto object = ObjectOf<IJSONObject>(json);
  String function;
  ComPtr<IJSONObject> members;
  if (!TryGet(object.Get(), u"rasterFunction", function) || !TryGet(object.Get(), u"rasterFunctionArguments", members))
    return;
  GUID clsid;
  const bool isTemplate = Failed(CLSIDFromProgID(u"toviDataSourcesRaster." + function + u"Function", &clsid));
  const Names known = isTemplate ? Names() : ArgumentNames(clsid);
  std::int32_t count = 0;
  members->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    BString member;
    Variant value;
    members->get_Member(i, &member, &value);
    WarnOfNames(value);
    const String name(member.Text());
    if (!isTemplate && !known.contains(name) && !others.contains(name))
      Warn(Unknown(ToUtf8(function) + " has no argument", name, known));
  }
}

Names VariableNames(const ComPtr<IRasterFunctionTemplate>& chain) {
  ComPtr<IArray> variables;
  chain->get_Variables(&variables);
  Names known;
  for (const auto& element : ElementsOf(variables)) {
    const auto variable = element.Query<IRasterFunctionVariable>();
    BString name;
    ComPtr<IStringArray> aliases;
    variable->get_Name(&name);
    variable->get_Aliases(&aliases);
    known.emplace(name.Text());
    for (const String& alias : ElementsOf(aliases)) known.insert(alias);
  }
  return known;
}

ComPtr<BasicRasterDataset> BindTemplate(const Settings& settings) {
  ComPtr<IRasterFunctionTemplate> chain;
  ComPtr<BasicRasterDataset> dataset;
  if (Failed(LoadRasterFunction(FromUtf8(settings.function), chain))) FailWithChain();
  const auto values = Create<IRasterFunctionArguments>(CLSID_RasterFunctionTemplateArguments);
  CheckNames(settings, "The template has no variable", VariableNames(chain));
  std::vector<char> bytes;
  ReadFile(FromUtf8(settings.function), bytes);
  WarnOfNames(Variant(ParseJSONObject(FromUtf8({bytes.data(), bytes.size()}))));
  for (const auto& [name, text] : settings.arguments) values->PutValue(FromUtf8(name).c_str(), ValueOf(text));
  if (Failed(MakeFunctionDataset(chain.Query<IRasterFunction>(), values, dataset))) FailWithChain();
  return dataset;
}

ComPtr<BasicRasterDataset> OpenDataset(const Settings& settings) {
  ComPtr<BasicRasterDataset> dataset;
  if (IsFunctionDatasetFile(FromUtf8(settings.function))) {
    if (Failed(OpenRasterDataset(FromUtf8(settings.function), dataset))) FailWithChain();
    return dataset;
  }
  if (std::filesystem::is_regular_file(settings.function)) return BindTemplate(settings);
  const GUID clsid = FindClass(settings.function);
  const auto function = Create<IRasterFunction>(clsid);
  const auto arguments = MakeArguments(clsid);
  if (!function || !arguments) Complain(settings.function + " is no raster function.");
  CheckNames(settings, settings.function + " has no argument", ArgumentNames(clsid));
  for (const auto& [name, text] : settings.arguments) arguments->PutValue(FromUtf8(name).c_str(), ValueOf(text));
  if (Failed(MakeFunctionDataset(function, arguments, dataset))) FailWithChain();
  return dataset;
}

// Keeps the chain instead of its pixels.
void SaveChain(const ComPtr<BasicRasterDataset>& dataset, const std::filesystem::path& target) {
  ComPtr<IWorkspace> folder;
  ComPtr<IDataset> saved;
  if (Failed(OpenFolderWorkspace(FolderOf(FullPath(FromUtf8(target.string()))), folder)) ||
      Failed(dataset.Query<ITemporaryDataset>()->MakePermanentAs(target.filename().u16string().c_str(), folder, nullptr,
                                                                 &saved)))
    FailWithChain();
}

ComPtr<Raster> ChooseOutput(const Settings& settings, BasicRasterDataset& dataset) {
  const ComPtr<Raster> raster = dataset.FullRaster();
  Grid& grid = raster->view.grid;
  if (settings.type != rstUnknown) raster->view.pixelType = settings.type;
  if (settings.width > 0) grid.columns = settings.width, grid.rows = settings.height;
  if (settings.window[0] >= grid.columns || settings.window[1] >= grid.rows)
    Complain("The window lies outside the output, which has " + std::to_string(grid.columns) + " columns and " +
             std::to_string(grid.rows) + " rows.");
  return raster;
}

std::atomic<bool> stopped{false};

void ShowProgress(double done) {
  const int percent = static_cast<int>(done * 100);
  char bar[41] = "                                        ";
  std::memset(bar, '=', static_cast<std::size_t>(percent * 2 / 5));
  std::fprintf(stderr, "\r[%s] %3d %%%s", bar, percent, percent == 100 ? "\n" : "");
}

// Not every function is registered in the functions' category, so the classes themselves are asked.
void ListFunctions() {
  std::map<std::string, std::string> titles;
  for (const GUID& clsid : ClassesOfCategory(CATID_Programmable)) {
    BString progId, title;
    ProgIDFromCLSID(clsid, &progId);
    const std::string name = ToUtf8(progId.Text().substr(progId.Text().find(u'.') + 1));
    if (!name.ends_with("Function")) continue;
    if (const auto function = Create<IRasterFunction>(clsid); function && Succeeded(function->get_Name(&title)))
      titles[name.substr(0, name.size() - 8)] = ToUtf8(title);  // as people and templates call it
  }
  for (const auto& [name, title] : titles) std::printf("%-28s %s\n", name.c_str(), title.c_str());
}

void ListArguments(const std::string& function) {
  constexpr const char* kinds[] = {"raster",  "list of rasters", "whole number", "whole number",
                                   "number",  "true or false",   "text",         "object",
                                   "numbers", "whole numbers",   "texts",        "geometry",
                                   "extent",  "colormap",        "statistics",   "transforms"};
  for (const ArgumentRow& row : ArgumentsOf(FindClass(function))) {
    std::printf("%-28s %s", ToUtf8(row.name).c_str(), kinds[static_cast<int>(row.kind)]);
    if (row.kind >= ArgumentKind::Long && row.kind <= ArgumentKind::Double) std::printf(", else %g", row.fallback);
    std::printf("\n");
  }
}

}  // namespace

int main(int count, char** words) {
  try {
    const Settings settings = ParseCommandLine(count, words);
    const auto library = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "libquarnel.so";
    if (Failed(LoadClassLibrary(library))) FailWithChain();
    if (settings.list) {
      settings.function.empty() ? ListFunctions() : ListArguments(settings.function);
      return 0;
    }
    signal(SIGINT, [](int) { stopped = true; });
    signal(SIGTERM, [](int) { stopped = true; });
    const ComPtr<BasicRasterDataset> dataset = OpenDataset(settings);
    if (IsFunctionDatasetFile(FromUtf8(settings.out))) {
      if (settings.width > 0 || settings.window[2] > 0 || settings.type != rstUnknown)
        Complain("A chain keeps no pixels: --size, --window and --type belong to its rendering.");
      SaveChain(dataset, settings.out);
      return 0;
    }
    const ComPtr<Raster> raster = ChooseOutput(settings, *dataset);
    SetCancelCallback([](void*) { return stopped.load(); }, nullptr);
    const auto [x, y, width, height] = settings.window;
    SaveOptions options{.window = {x, y, width, height}, .threads = settings.threads};
    if (isatty(STDERR_FILENO)) options.showProgress = ShowProgress;
    options.tellOfLoss = [] {
      Warn(
          "Pixels that are invalid in some bands became invalid in all, as the file has one mask. --type F32 keeps "
          "them apart.");
    };
    if (Failed(SaveRaster(*raster, FromUtf8(settings.out), options))) FailWithChain();
    return 0;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "render: %s\n", stopped ? "Stopped. Nothing was written." : error.what());
    return 1;
  }
}
