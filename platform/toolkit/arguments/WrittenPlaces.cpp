/*
 * Rewrites the output paths among a function's arguments, one table row at a time. A path is read
 * through any variable, resolved against the document's folder and checked for containment; one
 * that lies elsewhere becomes a digest-named path in the cache folder. A second pass swaps
 * variables for the values they hold at that moment.
 */
#include "platform/toolkit/arguments/WrittenPlaces.h"

#include <cstdlib>
#include <filesystem>

#include "platform/runtime/Digest.h"
#include "platform/runtime/FileNames.h"
#include "platform/runtime/Files.h"
#include "platform/toolkit/arguments/Template.h"

namespace tovi {

static String FolderForCaches() {
  const char* const caches = std::getenv("XDG_CACHE_HOME");
  const char* const home = std::getenv("HOME");
  if (caches && *caches == '/') return JoinPath(FromFileName(caches), u"quarnel");  // XDG ignores relative paths
  return home && *home == '/' ? JoinPath(FromFileName(home), u".cache/quarnel") : JoinPath(TempFolder(), u"quarnel");
}

// Whether the path is in the folder, after resolving symbolic links.
static bool IsInFolder(TextView folder, TextView path) {
  std::error_code ignored;
  const std::filesystem::path outer = std::filesystem::weakly_canonical(ToNative(folder), ignored);
  const std::filesystem::path inner = std::filesystem::weakly_canonical(ToNative(path), ignored);
  // Compares whole path components, so /data/maps contains /data/maps/a.tif but not
  // /data/maps2/a.tif. An empty folder is ruled out first, since it would match every path.
  return !outer.empty() && std::ranges::mismatch(outer, inner).in1 == outer.end();
}

// A relative path starts at the document's folder: with /data, out.tif becomes /data/out.tif.
static String AllowedPath(const String& folder, const String& path) {
  const String whole = IsFullPath(path) ? path : NormalizePath(JoinPath(folder, path)), caches = FolderForCaches();
  constexpr std::size_t digits = 16;
  return IsInFolder(folder, whole) || IsInFolder(caches, whole)
             ? whole
             : JoinPath(caches, GetDigest(ToUtf8(whole)).substr(0, digits));
}

void RestrictOutputPaths(BasicFunctionArguments& arguments) {
  auto* const document = dynamic_cast<DocumentFolder*>(DataPlaces::Current());
  if (!document) return;
  const String here(u"."), folder = document->Find(here, here);  // the folder of the document
  for (const ArgumentRow& row : arguments.About().rows) {
    if (row.kind != ArgumentKind::OutputPath) continue;
    Variant stored;
    arguments.GetValue(row.name, &stored);
    const Variant value = Dereference(stored);
    const auto workspace = ObjectOf<IWorkspaceName>(value);
    const BString name = CallGetter(workspace, &IWorkspaceName::get_PathName);
    const String path = value.vt == VT_BSTR ? String(View(value.bstrVal)) : String(name.Text());
    if (path.empty()) continue;
    const String allowed = AllowedPath(folder, path);
    // A permitted full path stays as stored, while a relative one differs from its full form and
    // is written back.
    if (allowed == path) continue;
    const Variant replacement = workspace ? Variant(MakeWorkspaceName(allowed)) : Variant(allowed);
    // The new path goes into the variable, so the argument itself stays a variable.
    if (const auto variable = ObjectOf<IRasterFunctionVariable>(stored)) variable->put_Value(replacement);
    else arguments.PutValue(row.name, replacement);
  }
}

void FixOutputPaths(BasicFunctionArguments& arguments) {
  for (const ArgumentRow& row : arguments.About().rows) {
    Variant stored;
    if (row.kind == ArgumentKind::OutputPath) arguments.GetValue(row.name, &stored);
    // For other kinds of arguments the value is still empty, so they are skipped here.
    if (!ObjectOf<IRasterFunctionVariable>(stored)) continue;
    // A variable without a value is removed; left in place, it could supply a path later.
    if (const Variant value = Dereference(stored); !IsEmpty(value)) arguments.PutValue(row.name, value);
    else arguments.Remove(row.name);
  }
}

}  // namespace tovi
